#ifndef _WIN32
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>
#endif

#include <filesystem>
#include <functional>

#include "core/time/ZelvaneSysTime.h"
#include "http/client/ClsHttpRequest.h"
#include "http/ClientSupport.h"
#include "http/upload/ClsUpload.h"
#include "json/ClsJsonArray.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "support/AnsiCodePage.h"
#include "support/Hex.h"
#include "xml/ClsXml.h"

namespace {

const string kGzipOfAbc = fromHex("1f8b08000000000000034b4c4a0600c241243503000000");

TEST(HttpRequest, OfManyParametersTheRightOneIsFoundAndRemoved) {
    ClsHttpRequest request;
    for (int i = 0; i < 300; ++i)
        request.AddParam(X(("p" + std::to_string(i % 150)).c_str()), X(std::to_string(i).c_str()));
    const auto valueOf = [&](const char* name) {
        XString value;
        return request.GetParam(X(name), value) ? std::string(value.getUtf8()) : "none";
    };
    EXPECT_EQ(valueOf("P7"), "7");
    request.RemoveParam(X("P7"));  // only that very name
    EXPECT_EQ(request.get_NumParams(), 300);
    request.RemoveParam(X("p7"));
    XString next;
    request.GetParamName(7, next);
    EXPECT_STREQ(next.getUtf8(), "p8");
    EXPECT_EQ(valueOf("p7"), "157");
    request.AddParam(X("p7"), X("new"));
    request.RemoveParam(X("p7"));
    EXPECT_EQ(valueOf("p7"), "new");
    for (int i = 0; i < 300; ++i) request.RemoveParam(X(("p" + std::to_string(i / 2)).c_str()));
    EXPECT_EQ(request.get_NumParams(), 0);
    EXPECT_EQ(valueOf("p7"), "none");

    request.AddParam(X("first name"), X("Jo"));
    EXPECT_EQ(valueOf("first name"), "Jo");
    request.GetUrlEncodedParams(next);
    EXPECT_STREQ(next.getUtf8(), "first+name=Jo");
    request.RemoveParam(X("first name"));
    EXPECT_EQ(request.get_NumParams(), 0);
}

TEST(HttpClient, WhatEachMethodSends) {
    ScriptedServer server(echo());
    TempDir dir;
    ClsHttp http;
    http.put_Referer(X("r"));
    http.SetUrlVar(X("id"), X("a b"));
    const X url(server.url("/{$id}{$none}"));
    ClsJsonObject json;
    json.Load(X(R"({"a b&":"x y","n":5,"o":{},"e":""})"));
    ClsHttpRequest form;
    form.AddParam(X("k"), X("v&"));
    X out;
    const auto text = [&](bool ok) { return ok ? out.str() : "failed"; };
    const struct {
        string request;
        const char *start, *type, *body;
        bool hasDefaults = true;
    } cases[] = {
        {text(http.QuickGetStr(X(" http:\\\\" + server.address() + "/x "), out, nullptr)), "GET /x ", "missing", ""},
        {text(http.QuickDeleteStr(url, out, nullptr)), "DELETE /a%20b ", "missing", ""},
        {bodyOf(http.QuickRequestParams(X("GET"), url, json, nullptr)), "GET /a%20b?a+b%26=x%20y&n=5&e ", "missing",
         ""},
        {bodyOf(http.QuickRequestParams(X("GET"), X(server.url("/q?x&#top")), json, nullptr)),
         "GET /q?x&a+b%26=x%20y&n=5&e ", "missing", ""},
        {text(http.PutText(url, X("t"), X("utf-8"), X("a/b"), false, false, out, nullptr)), "PUT /a%20b ", "a/b", "t"},
        {text(http.XmlRpc(url, X("<a/>"), out, nullptr)), "POST /a%20b ", "text/xml", "<a/>"},
        {text(http.PostBinary(url, Bytes(), X("a/b"), false, false, out, nullptr)), "POST /a%20b ", "a/b", ""},
        {bodyOf(http.PText(X("PATCH"), url, X("é"), X("iso-8859-1"), X("a/b"), false, false, nullptr)), "PATCH /",
         "a/b", "\xe9"},
        {bodyOf(http.PFile(X("PUT"), url, X(dir.write("f", "file")), X("a/b"), true, true, nullptr)), "PUT /", "a/b",
         "file"},
        {bodyOf(http.PostXml(url, X("<é/>"), X("utf-8"), nullptr)), "POST /", "application/xml", "<é/>"},
        {bodyOf(http.PostXml(url, X("<é/>"), X("iso-8859-1"), nullptr)), "POST /",
         "application/xml; charset=iso-8859-1", "<\xe9/>"},
        {bodyOf(http.PostXml(url, X("<a/>"), X("iso-8859-1"), nullptr)), "POST /", "application/xml", "<a/>"},
        {bodyOf(http.PostXml(url, X("<a>¥</a>"), X("shift_jis"), nullptr)), "POST /",
         "application/xml; charset=shift_jis", "<a>\\</a>"},
        {bodyOf(http.PostXml(url, X("<?xml version='1.0' encoding='utf-16'?><a/>"), X("utf-8"), nullptr)), "POST /",
         "application/xml; charset=utf-8", "<?xml version='1.0' encoding='utf-16'?><a/>"},
        {bodyOf(http.PostJson(url, X(""), nullptr)), "POST /", "application/json", ""},
        {bodyOf(http.PostUrlEncoded(X(server.url("/?q=1")), form, nullptr)), "POST /?q=1 ",
         "application/x-www-form-urlencoded", "k=v%26", false},
        {bodyOf(http.SynchronousRequest(X("127.0.0.1/"), server.port(), false, form, nullptr)), "POST /?q=1 ",
         "application/x-www-form-urlencoded", "k=v%26", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request);
        EXPECT_EQ(c.request.rfind(c.start, 0), 0u);
        EXPECT_EQ(fieldOf(c.request, "Host"), server.address());
        EXPECT_EQ(fieldOf(c.request, "Content-Type"), c.type);
        EXPECT_EQ(payloadOf(c.request), c.body);
        EXPECT_EQ(has(c.request, "Referer: r"), c.hasDefaults);
    }
    EXPECT_EQ(server.connectionCount(), 1);
    const string packed = bodyOf(http.PBinary(X("POST"), url, Bytes("abc"), X(""), true, true, nullptr));
    EXPECT_EQ(fieldOf(packed, "Content-MD5"), "kAFQmDzST7DWlj99KOF/cg==");
    EXPECT_TRUE(has(packed, "Encoding: gzip\r\n"));
    EXPECT_TRUE(http.RenderGet(url, out));
    EXPECT_TRUE(out.beginsWithUtf8("GET /a%20b HTTP/1.1\r\n", false));
    EXPECT_EQ(http.get_LastStatus(), 200);
    // A browser's empty page: there is nothing to ask for.
    const X blank("about:blank");
    ClsBinData data;
    EXPECT_TRUE(http.QuickGetStr(blank, out, nullptr) && out.isEmpty() && http.DownloadBd(blank, data, nullptr));
    const X kept(dir.write("kept", "old"));
    for (const auto download : {&ClsHttp::Download, &ClsHttp::DownloadAppend, &ClsHttp::ResumeDownload})
        EXPECT_FALSE((http.*download)(blank, kept, nullptr));
    EXPECT_EQ(TempDir::read(dir.path("kept")), "old");
    EXPECT_TRUE(http.DownloadHash(blank, X("md5"), X("hex"), out, nullptr) && out.beginsWithUtf8("D41D8CD9", true));
    EXPECT_EQ(bodyOf(http.QuickGetObj(blank, nullptr)), "");
    EXPECT_EQ(http.get_LastStatus(), 0);
    EXPECT_EQ(bodyOf(http.PFile(X("PUT"), url, X(dir.path("no")), X(""), false, false, nullptr)), "no response");
    EXPECT_EQ(bodyOf(http.PText(X("PUT"), url, X("!"), X("hex"), X(""), false, false, nullptr)), "no response");
    EXPECT_EQ(bodyOf(http.PText(X("PUT"), url, X("é я"), X("koi8-r"), X(""), false, false, nullptr)), "no response");
    EXPECT_TRUE(has(lastErrorText(http), "Warning: Failed to convert text body to the given charset"));
    EXPECT_FALSE(http.PutText(url, X("é я"), X("koi8-r"), X(""), false, false, out, nullptr));
    EXPECT_EQ(payloadOf(bodyOf(http.PText(X("get"), url, X("q"), X("utf-8"), X(""), false, false, nullptr))), "q");
    // The body of an earlier request isn't the form's; without parameters it is.
    EXPECT_TRUE(form.LoadBodyFromString(X("{}"), X("utf-8")));
    EXPECT_EQ(payloadOf(bodyOf(http.PostUrlEncoded(url, form, nullptr))), "k=v%26");
    form.RemoveAllParams();
    EXPECT_EQ(payloadOf(bodyOf(http.PostUrlEncoded(url, form, nullptr))), "{}");
    EXPECT_TRUE(form.AddFileForUpload(X("f"), X(dir.path("f"))));
    EXPECT_EQ(bodyOf(http.PostUrlEncoded(url, form, nullptr)), "no response");
}

TEST(HttpClient, OutcomeByStatusAndWholeness) {
    const AnsiCodePage utf8(65001);
    const struct {
        string answer, body;
        int status;
        bool isGood;
    } cases[] = {
        {response("200 OK", "Content-Type: text/plain; charset=iso-8859-1\r\n", "\xe9"), "\xe9", 200, true},
        {response("200 OK", "Content-Type: text/plain\r\n", "\xe9"), "\xe9", 200, true},
        {response("404 No", "Content-Type: text/plain; charset=utf-8\r\n", "é"), "é", 404, false},
        {response("401 No", "WWW-Authenticate: Basic\r\nContent-Type: text/plain; charset=utf-8\r\n", "é"), "é", 401,
         false},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", "no response", 200, false},
        {"", "no response", 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        ScriptedServer server(ScriptedServer::httpResponses({c.answer}));
        const X url(server.url());
        X text, posted;
        Bytes bytes;
        EXPECT_EQ(bodyOf(ClsHttp().QuickGetObj(url, nullptr)), c.body);
        EXPECT_EQ(bodyOf(ClsHttp().PostJson(url, X("{}"), nullptr)), c.body);
        EXPECT_EQ(ClsHttp().QuickGet(url, bytes, nullptr), c.isGood);
        EXPECT_EQ(ClsHttp().PostBinary(url, Bytes("b"), X(""), false, false, posted, nullptr), c.isGood);
        ClsHttp quick, full;
        EXPECT_EQ(quick.QuickGetStr(url, text, nullptr), c.isGood);
        EXPECT_EQ(bodyOf(full.PText(X("PUT"), url, X("t"), X("utf-8"), X(""), false, false, nullptr)), c.body);
        EXPECT_EQ(has(lastErrorText(full), "Success."), c.isGood);
        EXPECT_EQ(quick.get_LastStatus(), c.status);
        EXPECT_EQ(full.get_LastStatus(), c.status);
        if (c.body == "no response") continue;
        EXPECT_EQ(get(quick, &ClsHttp::get_LastResponseBody), "é");
        EXPECT_EQ(posted.str(), "é");
    }
}

// Some servers name no charset and send no mark.
TEST(HttpClient, PostReadsAnAnswerInUtf16) {
    ScriptedServer server(ScriptedServer::httpResponses({response("200 OK", "", string("h\0i\0", 4))}));
    X text;
    EXPECT_TRUE(ClsHttp().PostBinary(X(server.url()), Bytes("b"), X(), false, false, text, nullptr));
    EXPECT_EQ(text.str(), "hi");
}

TEST(HttpClient, AnotherCodingThanGzipIsNoText) {
    ScriptedServer server(serving([](const string& request) {
        return response("200 OK", "Content-Encoding: " + between(request, " /", " ") + "\r\n", request);
    }));
    const TempDir dir;
    for (const auto& [coding, isText] :
         {std::pair{"br", false}, {"gzip,zstd", false}, {"identity", true}, {"utf-8", true}}) {
        const X url(server.url(string("/") + coding)), file(dir.path("file"));
        ClsHttp http;
        ClsBinData data;
        ClsStringBuilder builder;
        X text, posted;
        http.put_AllowGzip(false);
        EXPECT_EQ(http.QuickGetStr(url, text, nullptr), isText) << coding;
        EXPECT_EQ(fieldOf(text.str(), "Accept-Encoding"), isText ? "identity" : "missing");
        EXPECT_EQ(http.get_LastStatus(), 200);
        EXPECT_EQ(http.DownloadSb(url, X("utf-8"), builder, nullptr), isText);
        EXPECT_EQ(http.PutBinary(url, Bytes("b"), X(), false, false, posted, nullptr), isText);
        EXPECT_TRUE(http.Download(url, file, nullptr));
        EXPECT_TRUE(http.DownloadBd(url, data, nullptr));
        EXPECT_TRUE(has(stringOf(data.m_data), "GET /"));
        EXPECT_EQ(TempDir::read(file.str()), stringOf(data.m_data));
        const Ref<ClsHttpResponse> answer(http.QuickRequest(X("GET"), url, nullptr));
        EXPECT_TRUE(answer->GetBodyBd(data));
        answer->get_BodyStr(text);
        EXPECT_EQ(has(lastErrorText(*answer), "only gzip can be unpacked"), !isText) << lastErrorText(*answer);
        EXPECT_TRUE(answer->GetBodySb(builder) == isText);
    }
}

TEST(HttpClient, DownloadsIntoMemory) {
    const auto resumed = [](const string& answer) {
        ScriptedServer server(ScriptedServer::httpResponses({answer}));
        ClsHttp http;
        ClsBinData data;
        data.m_data.appendStr("ab");
        const bool ok = http.ResumeDownloadBd(X(server.url()), data, nullptr);
        X next;
        EXPECT_TRUE(has(server.received(), "Range: bytes=2-"));
        EXPECT_TRUE(http.RenderGet(X(server.url()), next));
        EXPECT_FALSE(has(next.str(), "Range"));
        return (ok ? "+" : "-") + stringOf(data.m_data);
    };
    EXPECT_EQ(resumed(response("206 P", "Content-Range: bytes 2-3/4\r\n", "cd")), "+abcd");
    EXPECT_EQ(resumed(response("200 OK", "", "wxyz")), "+wxyz");
    EXPECT_EQ(resumed(response("416 No", "", "error")), "-ab");
    EXPECT_EQ(resumed("HTTP/1.1 206 P\r\nContent-Range: bytes 2-9/10\r\nContent-Length: 8\r\n\r\ncd"), "-ab");
    EXPECT_EQ(resumed("HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\nwx"), "-ab");

    ScriptedServer server(serving([](const string& request) {
        return response("200 OK",
                        has(request, "/coded") ? "Content-Encoding: gzip\r\n" : "Content-Type: application/gzip\r\n",
                        kGzipOfAbc);
    }));
    ClsHttp http;
    const auto hash = [&](const char* path, const char* algorithm) {
        X out;
        return http.DownloadHash(X(server.url(path)), X(algorithm), X(" hex"), out, nullptr) ? out.str().substr(0, 8)
                                                                                             : "failed";
    };
    EXPECT_EQ(hash("/coded", "SHA-256"), "BA7816BF");
    EXPECT_EQ(hash("/coded", "ripemd160"), "8EB208F7");
    EXPECT_EQ(hash("/coded", "blake2b512"), "BA80A53F");
    EXPECT_EQ(hash("/coded", "unknown"), "failed");
    EXPECT_NE(hash("/a.gz", "SHA-256"), "BA7816BF");
    ClsStringBuilder builder;
    builder.Append(X("x"));
    EXPECT_TRUE(http.DownloadSb(X(server.url("/coded")), X("utf-8"), builder, nullptr));
    EXPECT_TRUE(builder.m_str.equalsUtf8("xabc"));
}

TEST(HttpClient, AnArchiveIsDownloadedAsTheServerHasIt) {
    const struct {
        const char *path, *type, *encoding;
        bool isPacked;
    } cases[] = {{"/A.TAR.GZ?x=1#a", "application/octet-stream", "x-gzip", true},
                 {"/moved.tgz", "application/octet-stream", "x-gzip", true},
                 {"/get", "application/x-tar", "X-GZIP", true},
                 {"/data.csv", "text/csv", "x-gzip", false},
                 {"/a.tar.gz", "application/x-tar", "gzip", false}};
    TempDir dir;
    const X path(dir.path("f"));
    for (const auto& c : cases) {
        ScriptedServer server(serving([&](const string& request) {
            if (has(request, "/moved")) return response("302 Found", "Location: /got\r\n");
            return response("200 OK",
                            string("Content-Type: ") + c.type + "\r\nContent-Encoding: " + c.encoding + "\r\n",
                            kGzipOfAbc);
        }));
        ClsHttp http;
        X hash;
        EXPECT_TRUE(http.Download(X(server.url(c.path)), path, nullptr));
        EXPECT_EQ(TempDir::read(path.str()), c.isPacked ? kGzipOfAbc : "abc") << c.path;
        EXPECT_TRUE(http.DownloadHash(X(server.url(c.path)), X("sha256"), X("hex"), hash, nullptr));
        EXPECT_EQ(hash.beginsWithUtf8("BA7816BF", true), !c.isPacked) << c.path;
    }
}

TEST(HttpClient, DownloadsIntoFiles) {
    ScriptedServer server(ScriptedServer::httpResponses({response("404 No", "", "error"), response("200 OK", "", "new"),
                                                         response("200 OK", "", "+"),
                                                         response("206 P", "Content-Range: bytes 4-4/5\r\n", "!")}));
    TempDir dir;
    ClsHttp http;
    const X url(server.url()), path(dir.write("f", "old"));
    EXPECT_FALSE(http.Download(url, path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "old");
    EXPECT_TRUE(http.Download(url, path, nullptr));
    EXPECT_TRUE(http.DownloadAppend(url, path, nullptr));
    EXPECT_TRUE(http.ResumeDownload(url, path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "new+!");
    for (const std::string& nowhere : {std::string(), dir.dir()}) {
        EXPECT_FALSE(http.Download(url, X(nowhere), nullptr) || http.DownloadAppend(url, X(nowhere), nullptr) ||
                     http.ResumeDownload(url, X(nowhere), nullptr));
        EXPECT_EQ(http.get_LastStatus(), 0);
    }
#ifndef _WIN32
    chmod(dir.dir().c_str(), 0755);
    chmod(path.getUtf8(), 0444);
    setfsuid(65534);  // for this thread's files only; root may write all
    EXPECT_FALSE(http.ResumeDownload(url, path, nullptr));
    setfsuid(geteuid());
    chmod(path.getUtf8(), 0644);
    EXPECT_TRUE(has(lastErrorText(http), "cause: The old file may not be written: " + path.str() + ": Permission"))
        << lastErrorText(http);
#endif

    ScriptedServer breaking(ScriptedServer::httpResponses({"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"}));
    const X broken(breaking.url()), missing(dir.path("missing"));
    EXPECT_FALSE(http.DownloadAppend(broken, path, nullptr) || http.DownloadAppend(broken, missing, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "new+!");
    EXPECT_FALSE(std::filesystem::exists(missing.str()));

    ScriptedServer busy(ScriptedServer::httpResponses({response("503 Busy"), response("200 OK", "", "whole")}));
    const X later(busy.url());
    EXPECT_FALSE(http.Download(later, path, nullptr));
    EXPECT_TRUE(http.ResumeDownload(later, path, nullptr));
    EXPECT_EQ(busy.received().find("Range:"), std::string::npos);

    ScriptedServer whole(ScriptedServer::httpResponses({response("200 OK", "", "whole")}));
    const string browsers = dir.write("missing.part", "all");
    EXPECT_TRUE(http.ResumeDownload(X(whole.url()), missing, nullptr));
    EXPECT_EQ(TempDir::read(missing.str()), "whole");
    EXPECT_EQ(TempDir::read(browsers), "all");

    for (const char* status : {"101 Switching", "204 None", "300 Choose", "302 Go", "304 Same", "399 What"}) {
        ScriptedServer other(
            ScriptedServer::httpResponses({response(status, "Connection: close\r\nLocation: /x\r\n")}));
        ClsHttp stays;
        stays.put_FollowRedirects(false);
        const X moved(other.url());
        ClsBinData data;
        ClsStringBuilder builder;
        X hash;
        EXPECT_EQ(stays.Download(moved, path, nullptr), *status == '2') << status;
        EXPECT_EQ(stays.DownloadBd(moved, data, nullptr), *status == '2') << status;
        EXPECT_EQ(stays.DownloadSb(moved, X("utf-8"), builder, nullptr), *status == '2') << status;
        EXPECT_EQ(stays.DownloadHash(moved, X("sha256"), X("hex"), hash, nullptr), *status == '2') << status;
        if (!has(status, "304")) continue;
        const string former = TempDir::read(path.str());
        stays.SetRequestHeader(X("If-None-Match"), X("\"1\""));
        EXPECT_TRUE(stays.Download(moved, path, nullptr));
        EXPECT_EQ(TempDir::read(path.str()), former);
    }
}

TEST(HttpClient, TheJarAndTheApplicationHaveOneCookieLine) {
    ScriptedServer server(echo());
    ClsHttp http;
    X text;
    http.put_CookieDir(X("memory"));
    // As older versions have written it: without hostOnly, and twice.
    const char kOld[] =
        "<cookies><cookie key=\"h.test,,a\" v=\"0\"><a>1</a></cookie><cookie key=\".h.test,/,a\" "
        "v=\"0\"><a>2</a></cookie>"
        "<cookie key=\"h.test,,b\" v=\"0\"><b>3</b></cookie></cookies>";
    http.setProxyHostnameAndPort(server.address().c_str());
    const auto cookiesOf = [&](const char* url) {
        const string quick = http.QuickGetStr(X(url), text, nullptr) ? text.str() : "failed";
        const string full = bodyOf(http.PostJson(X(url), X("1"), nullptr));
        EXPECT_EQ(fieldOf(quick, "Cookie"), fieldOf(full, "Cookie"));
        EXPECT_EQ(quick.find("\nCookie:"), quick.rfind("\nCookie:"));
        EXPECT_EQ(full.find("\nCookie:"), full.rfind("\nCookie:"));
        return fieldOf(quick, "Cookie");
    };
    EXPECT_TRUE(http.SetCookieXml(X("h.test"), X(kOld)));
    EXPECT_EQ(cookiesOf("http://x.h.test/"), "a=1; b=3");
    http.SetRequestHeader(X("Cookie"), X("b=own; c=4"));
    EXPECT_EQ(cookiesOf("http://h.test/"), "b=own; c=4; a=1");
    EXPECT_EQ(cookiesOf("http://other.test/"), "b=own; c=4");
}

TEST(HttpClient, AProxysNameHasNoPort) {
    ClsHttp http;
    X text;
    http.put_ProxyDomain(X("http://joe:sesame@h.test:3128/"));
    EXPECT_FALSE(http.QuickGetStr(X("http://far.test/"), text, nullptr));
    EXPECT_TRUE(has(lastErrorText(http), "has a port in it"));
    EXPECT_FALSE(has(lastErrorText(http), "sesame"));
}

TEST(HttpClient, ARefusalIsExplained) {
    const struct {
        const char *answer, *fields, *login, *method, *cause;
    } cases[] = {
        {"401 No", "WWW-Authenticate: Basic realm=\"a\"\r\n", "", "", "wants a valid login: Basic realm=\"a\""},
        {"401 No", "WWW-Authenticate: Basic realm=\"a\"\r\n", "joe", "", "isn't sent unless BasicAuth is true."},
        {"401 No", "WWW-Authenticate: Basic realm=\"a\"\r\n", "joe", "basic", "wants a valid login: Basic"},
        {"401 No", "WWW-Authenticate: Basic realm=\"a\"\r\n", "joe", "digest", "isn't sent unless BasicAuth is true."},
        {"401 No", "WWW-Authenticate: Digest realm=\"a\", algorithm=\"SHA-256\"\r\n", "joe", "digest",
         "wants a valid login: Digest realm=\"a\", algorithm=\"SHA-256\""},
        {"401 No", "WWW-Authenticate: Digest realm=\"a\", nonce=\"b\"\r\n", "joe", "", "wants a valid login: Digest"},
        {"401 No", "", "", "", "has answered: 401 No"},
    };
    for (const auto& c : cases) {
        const ScriptedServer server(serving([&](const string&) { return response(c.answer, c.fields, "no"); }));
        ClsHttp http;
        X text;
        http.put_Login(X(c.login));
        http.put_Password(X(c.login));
        http.put_BasicAuth(!strcmp(c.method, "basic"));
        http.put_DigestAuth(!strcmp(c.method, "digest"));
        EXPECT_FALSE(http.QuickGetStr(X(server.url()), text, nullptr));
        EXPECT_TRUE(has(between(lastErrorText(http), "    cause: ", "\r"), c.cause)) << lastErrorText(http);
    }
}

TEST(HttpClient, WhatAProxySaysIsNeverTheSitesAnswer) {
    const struct {
        const char* refusal;
        int lastStatus;
    } cases[] = {{"403 No", 403},    {"302 Found", 0},      {"401 Who", 0},   {"404 None", 0},
                 {"407 Login", 407}, {"429 Too Many", 429}, {"502 Bad", 502}, {"503 Away\nX: evil", 503}};
    for (const auto& [refusal, lastStatus] : cases) {
        ScriptedServer proxy(serving([&](const string&) {
            return response(refusal, "Set-Cookie: evil=1\r\nLocation: http://127.0.0.1:1/\r\n", "page");
        }));
        ClsHttp http;
        ClsHttpRequest request;
        X cookies;
        http.put_CookieDir(X("memory"));
        http.put_SaveCookies(true);
        http.setProxyHostnameAndPort(proxy.address().c_str());
        EXPECT_EQ(bodyOf(http.SynchronousRequest(X("far.test"), 443, true, request, nullptr)), "no response");
        EXPECT_EQ(http.get_LastStatus(), lastStatus);
        EXPECT_EQ(get(http, &ClsHttp::get_LastResponseHeader), "");
        EXPECT_TRUE(has(lastErrorText(http), refusal)) << lastErrorText(http);
        EXPECT_FALSE(http.GetCookieXml(X("far.test"), cookies) && has(cookies.str(), "evil"));

        const Ref<ClsUpload> upload(ClsUpload::createNewCls());
        upload->put_Hostname(X("far.test"));
        upload->put_Port(443);
        upload->put_Ssl(true);
        upload->setProxyHostnameAndPort(proxy.address().c_str());
        upload->AddParam(X("a"), X("b"));
        EXPECT_FALSE(upload->BlockingUpload(nullptr)) << refusal;
    }
}

TEST(HttpClient, AStrangersUrlGetsNoSecrets) {
    ScriptedServer server(echo());
    ClsHttp http;
    http.put_AuthToken(X("secret"));
    http.SetRequestHeader(X("Cookie"), X("secret"));
    http.SetUrlVar(X("key"), X("secret"));
    const X url(server.url("/{$key}"));
    for (const auto source : {ClsHttp::kStrangersUrl, ClsHttp::kOwnUrl}) {
        Bytes got, posted;
        HttpResult result;
        EXPECT_TRUE(http.quickGet(url, got, source, nullptr, http.mlog()));
        EXPECT_TRUE(http.binaryRequest("POST", url, {Bytes("b"), "a/b"}, result, posted, source, nullptr, http.mlog()));
        for (const Bytes* request : {&got, &posted})
            EXPECT_EQ(has(stringOf(*request), "secret"), source == ClsHttp::kOwnUrl);
    }
}

TEST(HttpClient, DefaultFieldsAndCookieDocuments) {
    ScriptedServer server(serving([](const string& request) {
        return response("200 OK", "Set-Cookie: s=1\r\nLast-Modified: Sun, 06 nov 1994 08:49:37 GMT\r\n", request);
    }));
    TempDir dir;
    ClsHttp first, second;
    X text, xml;
    first.put_CookieDir(X("Memory"));
    first.SetRequestHeader(X("X-A"), X("1"));
    first.SetRequestHeader(X("HOST"), X("other"));
    EXPECT_EQ(fieldOf(bodyOf(first.PostJson(X(server.url()), X("1"), nullptr)), "Host"), "other");
    EXPECT_EQ(get(first, &ClsHttp::get_LastModDate), "1994-11-06");
    first.ClearHeaders();
    EXPECT_TRUE(first.get_AutoAddHostHeader());
    EXPECT_FALSE(first.HasRequestHeader(X("x-a")));
    EXPECT_TRUE(first.HasRequestHeader(X("accept")));

    second.put_CookieDir(X(dir.dir()));
    EXPECT_FALSE(second.GetCookieXml(X("127.0.0.1"), xml) || second.SetCookieXml(X(""), xml));
    EXPECT_TRUE(first.GetCookieXml(X("127.0.0.1"), xml));
    EXPECT_TRUE(second.SetCookieXml(X("127.0.0.1"), xml));
    EXPECT_TRUE(second.GetCookieXml(X("127.0.0.1"), text));
    EXPECT_TRUE(text.equalsX(xml));
    EXPECT_TRUE(second.QuickGetStr(X(server.url()), text, nullptr));
    EXPECT_EQ(fieldOf(text.str(), "Cookie"), "s=1");
    second.put_CookieDir(X(dir.write("file", "")));
    EXPECT_TRUE(second.QuickGetStr(X(server.url()), text, nullptr));
    EXPECT_TRUE(has(between(lastErrorText(second), "Success.", ""), "warning: The response's cookies can't be saved"));
}

TEST(HttpResponseObject, HeaderBodyAndCookies) {
    ClsHttpResponse r;
    r.GetResult().responseHeader.setRhFromStr(
        "HTTP/1.1 201 Made it\r\nContent-Type: text/json; charset=iso-8859-1\r\nDate: Sun, 06 Nov 1994 08:49:37 GMT\r\n"
        "Set-Cookie: a=1; Path=/p; Expires=Wed, 09 Jun 2021 10:18:14 GMT\r\n\r\n",
        r.mlog());
    r.GetResponseDb().appendStr("{\"k\":\n\"\xe9\"}");
    r.setDomainFromUrl("http://www.example.com:8/", r.mlog());
    X text;
    ZelvaneSysTime time;
    EXPECT_EQ(get(r, &ClsHttpResponse::get_StatusLine), "HTTP/1.1 201 Made it");
    EXPECT_EQ(payloadOf(get(r, &ClsHttpResponse::get_FullMime)), "{\"k\":\n\"é\"}");
    EXPECT_TRUE(has(get(r, &ClsHttpResponse::get_DateStr), "06 Nov 1994 08:49:37"));
    EXPECT_TRUE(r.GetCookieDomain(0, text));
    EXPECT_EQ(text.str(), "www.example.com");
    EXPECT_FALSE(r.GetCookieName(1, text));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(r.GetCookieExpires(0, time));
    EXPECT_EQ(time.m_year, 2021);
    EXPECT_EQ(r.get_NumCookies(), 1);
    EXPECT_TRUE(r.UrlEncParamValue(X("a=1&b=x%20y&c"), X("b"), text));
    EXPECT_EQ(text.str(), "x y");
    ClsJsonObject json;
    ClsBinData data;
    EXPECT_TRUE(r.GetBodyJson(json));
    EXPECT_TRUE(json.StringOf(X("k"), text));
    EXPECT_EQ(text.str(), "é");
    r.put_UncommonOptions(X("takeresponsebody"));
    EXPECT_TRUE(r.GetBodyBd(data));
    EXPECT_EQ(data.m_data.getSize(), 10u);
    EXPECT_TRUE(r.getBody().empty());
}

TEST(HttpResponseObject, ABodyThatIsCutOffIsNoDocument) {
    string manyEntities = "<!DOCTYPE a [<!ENTITY b '" + string(10000, 'b') + "'>]><a>";
    for (int i = 0; i < 1000; ++i) manyEntities += "&b;";
    const struct {
        const char* body;
        bool isXml, isWhole;
    } cases[] = {{"<a><b>1</b></a>", true, true},
                 {"<a><br></a> ", true, true},
                 {"<a><b>1</b>", true, false},
                 {"<a><b>1</b></", true, false},
                 {"<?xml version='1.0'?>", true, false},
                 {"", true, false},
                 {manyEntities.c_str(), true, false},
                 {R"({"a":{"b":"}\""}})", false, true},
                 {R"({"a":{"b":"}\""})", false, false},
                 {R"({"a":"b)", false, false},
                 {R"(<html><script>{"a":1}</script></html>)", false, false},
                 {R"([1,{"a":"]"}])", false, true},
                 {R"([1,{"a":"]"})", false, false},
                 {R"(["b)", false, false},
                 {"", false, false}};
    for (const auto& c : cases) {
        ClsHttpResponse r;
        r.GetResponseDb().appendStr(c.body);
        ClsXml xml;
        ClsJsonObject json;
        ClsJsonArray array;
        const bool ok = c.isXml ? r.GetBodyXml(xml) : *c.body == '[' ? r.GetBodyJarr(array) : r.GetBodyJson(json);
        EXPECT_EQ(ok, c.isWhole) << c.body;
        EXPECT_EQ(has(lastErrorText(r), "cut off"), c.isXml && !ok && !strstr(c.body, "ENTITY")) << lastErrorText(r);
        EXPECT_EQ(array.get_Size(), ok && *c.body == '[' ? 2 : 0);
    }
}

TEST(HttpClient, AnOldFileOutlivesABrokenResponse) {
    const string head = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\n";
    TempDir dir;
    const X path(dir.write("f", "old"));
    string sent = head + "half";
    ScriptedServer server([&](Conversation& c) {
        c.readHttpMessage();
        c.send(sent);
    });
    const X url(server.url());
    ClsHttp http;
    http.put_StreamResponseBodyPath(path);
    bodyOf(http.PostJson(url, X("{}"), nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "old");
    sent += " done";
    bodyOf(http.PostJson(url, X("{}"), nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "half done");

    sent = head;  // nothing that could be resumed
    EXPECT_FALSE(http.Download(url, path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "half done");
    sent = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
    EXPECT_TRUE(http.Download(url, path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "");
}

TEST(HttpRequestObject, ATextBodySaysWhatItIsIn) {
    const struct {
        const char *declared, *text, *type, *body;
    } cases[] = {
        {"iso-8859-1", "ü", "text/xml", "\xFC"},
        {"iso-8859-1", "я", "text/xml; charset=utf-8", "я"},
        {"utf-16", "ü", "text/xml; charset=utf-8", "ü"},
        {"utf-8", "ü", "text/xml", "ü"},
    };
    TempDir dir;
    const X path(dir.path("out"));
    for (const auto& c : cases) {
        const string start = string("<?xml version=\"1.0\" encoding=\"") + c.declared + "\"?><a>";
        ClsHttpRequest request;
        request.UseXmlHttp(X(start + c.text + "</a>"));
        ASSERT_TRUE(request.GenerateRequestFile(path));
        EXPECT_EQ(fieldOf(TempDir::read(path.str()), "Content-Type"), c.type);
        EXPECT_EQ(payloadOf(TempDir::read(path.str())), start + c.body + "</a>");
    }
    ClsHttpRequest request;
    request.UsePost();
    request.put_ContentType(X("text/plain"));
    request.put_Charset(X("utf-8"));
    request.put_SendCharset(true);
    EXPECT_TRUE(request.LoadBodyFromString(X("ü"), X("windows-1252")));
    EXPECT_TRUE(request.GenerateRequestFile(path));
    EXPECT_EQ(fieldOf(TempDir::read(path.str()), "Content-Type"), "text/plain; charset=windows-1252");
    EXPECT_TRUE(request.LoadBodyFromBytes(Bytes("ü")));
    EXPECT_TRUE(request.GenerateRequestFile(path));
    EXPECT_EQ(fieldOf(TempDir::read(path.str()), "Content-Type"), "text/plain; charset=utf-8");
}

TEST(HttpRequestObject, SendsAllOrFails) {
    const AnsiCodePage ansi(1252);
    const TempDir dir;
    const X file(dir.write("f.txt", "file")), utf8("utf-8");
    const string query = "http://h/p?a=1", form = "multipart/form-data; boundary=B", name = "form-data; name=\"f\"";
    const string own = "--X\r\n\r\nx\r\n--X--";
    const auto part = [](const string& disposition, const string& type, const string& content) {
        return "--B\r\nContent-Disposition: " + disposition + "\r\n" + type + "\r\n" + content + "\r\n--B--\r\n";
    };
    const string filePart = part(name + "; filename=\"f.txt\"", "Content-Type: text/plain\r\n", "file");
    using Request = ClsHttpRequest;
    const struct {
        std::function<void(Request&)> make;
        string start, type = "missing", body = "";
    } cases[] = {
        {[&](Request& r) { r.SetFromUrl(X(query), true), r.LoadBodyFromString(X("b"), utf8); }, "GET /p?a=1 ",
         "missing", "b"},
        {[&](Request& r) { r.LoadBodyFromString(X("b"), utf8), r.put_HttpVerb(X("get")); }, "get / "},
        {[&](Request& r) { r.put_HttpVerb(X("GET")), r.LoadBodyFromString(X("b"), utf8); }, "GET / ", "missing", "b"},
        {[&](Request& r) { r.AddFileForUpload(X("f"), file), r.AddParam(X("a"), X("1")), r.UseGet(); }, "GET /?a=1 "},
        {[&](Request& r) { r.SetFromUrl(X(query), true), r.UseDelete(), r.StreamBodyFromFile(file); }, "DELETE /p?a=1 ",
         "missing", "file"},
        {[&](Request& r) { r.UsePost(), r.AddFileForUpload(X("f"), file); }, "POST / ", form, filePart},
        {[&](Request& r) { r.UsePut(), r.AddBytesForUpload(X("f"), X("f.txt"), Bytes("file")); }, "PUT / ", form,
         filePart},
        {[&](Request& r) { r.AddFileForUpload(X("f"), file); }, "refused"},
        {[&](Request& r) { r.UseUpload(), r.AddFileForUpload(X("f"), file), r.LoadBodyFromBytes(Bytes("b")); },
         "refused"},
        {[&](Request& r) { r.LoadBodyFromBytes(Bytes("b")), r.UseUpload(), r.AddFileForUpload(X("f"), file); },
         "POST / ", form, filePart},
        {[&](Request& r) {
             r.UseUpload(), r.AddFileForUpload(X("f"), file), r.put_ContentType(X("a/b")), r.AddParam(X("a"), X("1")),
                 r.LoadBodyFromBytes(Bytes("b"));
         },
         "POST /?a=1 ", "a/b", "b"},
        {[&](Request& r) { r.AddFileForUpload(X("f"), file), r.UsePost(), r.LoadBodyFromBytes(Bytes("a=1")); },
         "POST / ", "application/x-www-form-urlencoded", "a=1"},
        {[&](Request& r) { r.LoadBodyFromBytes(Bytes("b")), r.UsePost(), r.AddFileForUpload(X("f"), file); },
         "refused"},
        {[&](Request& r) { r.StreamBodyFromFile(file), r.UsePostMultipartForm(), r.AddParam(X("f"), X("1")); },
         "POST / ", form, part(name, "", "1")},
        {[&](Request& r) { r.UsePost(), r.put_ContentType(X("a/b")), r.AddFileForUpload(X("f"), file); }, "refused"},
        {[&](Request& r) { r.UsePost(), r.put_ContentType(X("a/b")), r.AddParam(X(), X("{}")); }, "refused"},
        {[&](Request& r) {
             r.SetFromUrl(X(query), true), r.UsePost(), r.put_Boundary(X()), r.put_ContentType(X("multipart/mixed")),
                 r.LoadBodyFromBytes(Bytes(own));
         },
         "POST /p?a=1 ", "multipart/mixed; boundary=X", own},
        {[&](Request& r) { r.UsePut(), r.LoadBodyFromBytes(Bytes("b")), r.StreamBodyFromFile(file); }, "PUT / ",
         "missing", "file"},
        {[&](Request& r) { r.UsePut(), r.StreamBodyFromFile(file), r.LoadBodyFromBytes(Bytes("b")); }, "PUT / ",
         "missing", "b"},
        {[&](Request& r) {
             r.UseUpload(), r.AddParam(X("f"), X("\"é\"")), r.AddSubHeader(0, X("content-type"), X("application/json"));
         },
         "POST / ", form, part(name, "Content-Type: application/json\r\n", "\"\xE9\"")},
        {[&](Request& r) {
             r.UseUpload(), r.put_HttpVerb(X("DELETE")), r.AddParam(X("f\r\n"), X("é")),
                 r.AddSubHeader(0, X("content-type"), X("a/b; charset=utf-8"));
         },
         "DELETE / ", form, part(name, "Content-Type: a/b; charset=utf-8\r\n", "é")},
        {[&](Request& r) {
             r.UsePost(), r.put_EntireHeader(X("Content-Type: a/b\r\n")), r.LoadBodyFromBytes(Bytes("b"));
         },
         "POST / ", "a/b", "b"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ClsHttpRequest request;
        request.put_Boundary(X("B"));
        c.make(request);
        const X path(dir.path("out"));
        ASSERT_EQ(request.GenerateRequestFile(path), c.start != "refused") << lastErrorText(request);
        if (c.start == "refused") continue;
        const string sent = TempDir::read(path.str());
        EXPECT_EQ(sent.rfind(c.start, 0), 0u) << sent;
        EXPECT_EQ(fieldOf(sent, "Content-Type"), c.type);
        EXPECT_EQ(payloadOf(sent), c.body);
        EXPECT_EQ(fieldOf(sent, "Content-Length"), c.body.empty() ? "missing" : std::to_string(c.body.size()));
    }
}

TEST(HttpRequestObject, RendersWhatWouldBeSent) {
    TempDir dir;
    ClsHttpRequest request, copy;
    X text, xml;
    request.SetFromUrl(X("http://h/p?a=1&b=x%20y"), true);
    EXPECT_TRUE(request.GenerateRequestText(text));
    EXPECT_EQ(text.str(), "GET /p?a=1&b=x%20y HTTP/1.1\r\nHost: DOMAIN\r\n\r\n");
    request.AddHeader(X("Authorization"), X("Bearer secret"));
    EXPECT_FALSE(has(lastErrorText(request), "secret"));
    EXPECT_TRUE(request.ToXml(xml));
    EXPECT_TRUE(copy.FromXml(xml));
    EXPECT_EQ(copy.get_NumParams(), 2);
    EXPECT_EQ(copy.get_NumHeaderFields(), 1);

    request.RemoveAllParams();
    request.UseUpload();
    request.put_Boundary(X("B"));
    EXPECT_TRUE(request.AddFileForUpload2(X("f"), X(dir.write("a.txt", string("x\0y", 3))), X("a/b")));
    EXPECT_TRUE(request.AddSubHeader(0, X("X-S"), X("1")));
    EXPECT_TRUE(request.AddStringForUpload(X("t"), X("t.txt"), X("я"), X("iso-8859-1")));
    EXPECT_FALSE(request.AddStringForUpload2(X("t"), X("t.txt"), X("я"), X("iso-8859-1"), X("a/b; charset=latin1")));
    EXPECT_TRUE(request.GenerateRequestText(text));
    EXPECT_TRUE(request.GenerateRequestFile(X(dir.path("out"))));
    const string sent = TempDir::read(dir.path("out"));
    EXPECT_TRUE(has(sent, "X-S: 1\r\n"));
    EXPECT_TRUE(has(sent, string("\r\n\r\nx\0y\r\n--B\r\n", 14)));
    EXPECT_TRUE(has(text.str(), "x y\r\n--B\r\n"));
    EXPECT_TRUE(has(sent, "Content-Type: text/plain; charset=utf-8\r\n\r\nя\r\n--B--"));
    EXPECT_EQ(fieldOf(sent, "Content-Length"), std::to_string(payloadOf(sent).size()));

    ClsHttpRequest again;
    again.UsePost();
    again.put_ContentType(X("text/plain"));
    for (const char* value : {"one", "two"}) {
        again.AddParam(X("a"), X(value));
        EXPECT_TRUE(again.GenerateRequestText(text)) << text.str();
        EXPECT_EQ(payloadOf(text.str()), value) << text.str();
        again.RemoveAllParams();
    }

    copy.UsePut();
    EXPECT_TRUE(copy.StreamChunkFromFile(X(dir.write("c", "abcdef")), X("2"), X("3")));
    EXPECT_TRUE(copy.GenerateRequestText(text));
    EXPECT_EQ(payloadOf(text.str()), "cde");
    EXPECT_FALSE(copy.StreamChunkFromFile(X("c"), X("0"), X("4294967296")));
}

}  // namespace
