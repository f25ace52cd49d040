/*
 * Runs the packer against scripted servers and temporary files and checks what ends up in the MHT
 * or EML message. Most tests map paths to responses, start a server on them, fetch a page and
 * examine the parsed result: the page's HTML, the parts found by address or content id, and the
 * raw message. What the server received also shows what was left alone. Settings stay on the
 * ClsMht object between calls, so the order of setters and fetches within a test matters.
 */
#include "archive/zip/BasicZip.h"
#include "core/files/DirAutoCreate.h"
#include "core/progress/ProgressEvent.h"
#include "mail/mht/Packed.h"

namespace {

TEST(MhtPack, APageWithAllKindsOfResources) {
    const string script = "if (a<b) s = '<img src=no.png>';\n\xe9";
    // /start redirects, so relative addresses count from /d/; the slash in the query x=a/b must
    // not be taken for a folder. The two style sheets import each other and the frame names
    // itself, so both need a stop. no.png stands only where it is no reference: in scripts, in a
    // plain comment and in a body declared as an image. The conditional comment differs: its v is
    // fetched.
    const std::map<string, string> pages = {
        {"/start", response("302 There", "Location: /d/page?x=a/b\r\n")},
        {"/d/page?x=a/b",
         response(
             "200 OK", "Content-Type: text/html; charset=iso-8859-1\r\n",
             "<title>\xe9</title><link rel=stylesheet href=css/s.css><link rel=stylesheet media=print href=p.css>"
             "<script src=s.js><img src=no.png></script><!-- <img src=no.png> --><!--[if x]><v:image src=v><![endif]-->"
             "<IMG SRC=a.png><img src='A.png'><img src=\"w?a=1&amp;b=2\"><img src=gone.png><img src=data:,x>"
             "<iframe src=f/frame></iframe><a href=../up>u</a><a href=tel:1>t</a><td background=a.png>")},
        {"/d/css/s.css", "@import url(i/i.css);@import 'i/i.css';a{background:red url(../a.png),url('#f')}"},
        {"/d/css/i/i.css", "@import '../s.css';i{background-image : url(\"b.png\")}"},
        {"/d/css/i/b.png", kPng + "b"},
        {"/d/a.png", kPng + "a"},
        {"/d/A.png", kPng + "A"},
        {"/d/v", kPng + "v"},
        {"/d/s.js", script},
        {"/d/w?a=1&b=2", response("200 OK", "Content-Type: image/webp\r\n", "RIFF<img src=no.png>\n")},
        {"/d/f/frame", "<meta charset=koi8-r>\xf6<img src=../a.png><frame src=frame>"},
    };
    ScriptedServer server(site(pages));
    const string d = server.url("/d/");
    ClsMht mht;
    Packed packed = fetchMht(mht, server.url("/start#x"));
    EXPECT_EQ(packed.parts[d + "a.png"] + packed.parts[d + "A.png"], "image/png " + kPng + "aimage/png " + kPng + "A");
    EXPECT_EQ(packed.parts[d + "w?a=1&b=2"], "image/webp RIFF<img src=no.png>\n");
    EXPECT_EQ(packed.parts[d + "f/frame"],
              "text/html <meta charset=koi8-r>\xf6<img src=\"" + d + "a.png\"><frame src=\"" + d + "f/frame\">");
    EXPECT_EQ(between(packed.parts[d + "s.js"], " ", ""), script);
    // These are a.png, A.png, w, v, css/i/b.png, s.js and f/frame. Style sheets are inlined
    // instead of becoming parts, and gone.png cannot be fetched.
    EXPECT_EQ(packed.parts.size(), 7u);
    // The Latin-1 title arrives as UTF-8. Addresses in a style sheet resolve against that sheet,
    // not the page: b.png in i.css gives css/i/b.png. Fragments, data and tel addresses keep their
    // value.
    for (const string& piece :
         {string("<title>é</title><META"), "i{background-image : url(\"" + d + "css/i/b.png\")}",
          "a{background:red url(" + d + "a.png),url('#f')}", "<a href=\"" + server.url("/up") + "\">",
          string("\"tel:1\""), string("<img src=data:,x>")})
        EXPECT_TRUE(has(packed.html, piece)) << piece << "\n" << packed.html;
    EXPECT_FALSE(has(packed.html, "@import"));
    EXPECT_FALSE(has(packed.html, "p.css"));
    EXPECT_FALSE(has(server.received(), "no.png"));
    EXPECT_FALSE(has(packed.mime, "Date:"));
    // The redirect, the page and its resources take more than ten requests, so two connections
    // mean that they are reused.
    EXPECT_EQ(server.connectionCount(), 2);

    mht.put_UseCids(true);
    // The pattern has to match /d/v despite the different case; the excluded image then keeps its
    // web address in the page.
    mht.ExcludeImagesMatching(X("*/V"));
    packed = fetchMht(mht, server.url("/start"));
    // The attribute's value is also the key of the part. The frame must contain the same value, so
    // page and frame refer to one copy of a.png.
    const string cid = between(packed.html, "background=\"", "\"");
    EXPECT_EQ(packed.parts[cid], "image/png " + kPng + "a");
    EXPECT_TRUE(has(packed.parts[d + "f/frame"], cid));
    EXPECT_TRUE(has(packed.html, d + "gone.png"));
    EXPECT_TRUE(has(packed.html, d + "v\""));
}

// One address each is enough: further sizes of a picture stay in the web, as do posters and style attributes.
TEST(MhtPack, PicturesOfSourcesAndStyles) {
    std::map<string, string> pages = {
        {"/",
         "<base href=/d/><img src=&#97; srcset='b 1x,data:,x 2x, w_1,h_2 3x'><picture><source srcset=c></picture>"
         "<video poster=e src=no.mp4></video><p style=\"background-image:url(&quot;f&quot;)\"><p style='cursor:url(g)'>"
         "<style>/* url(no) @import 'no'; */li{/**/list-style-image:url(h)}@font-face{src:url(no.woff)}"
         "@import 'print' print;"
         "@namespace url(no-picture);</style>"},
        {"/d/print", "i{mask:url(i)}"}};
    // All these names are served, so a picture fetched needlessly would raise the count above the
    // three expected parts: a (written as an entity in the page), h and i.
    for (const char* name : {"a", "b", "c", "e", "f", "g", "h", "i"}) pages["/d/" + string(name)] = kPng + name;
    ScriptedServer server(site(pages));
    for (const bool useCids : {false, true}) {
        TempDir dir;
        ClsMht mht;
        mht.put_UseCids(useCids);
        const Packed packed = fetchMht(mht, server.url("/"));
        EXPECT_EQ(packed.parts.size(), 3u);
        ASSERT_TRUE(mht.UnpackMHTString(X(packed.mime), X(dir.dir()), X("page"), X("x")));
        string page = TempDir::read(dir.path("page"));
        const string folder = server.url("/d/");
        // Shortening the server's address keeps the expected text independent of it. The loop ends
        // because the replacement does not contain the text searched for.
        for (size_t at; (at = page.find(folder)) != page.npos;) page.replace(at, folder.size(), "~/");
        // The third literal needs its own delimiter because its text contains a closing
        // parenthesis followed by a quote, which would end a plain raw string. The sheet imported
        // for print comes back inside @media print, so it keeps its restriction.
        EXPECT_TRUE(has(page, R"(<img src="x/a.png" srcset='b 1x,data:,x 2x, w_1,h_2 3x'>)"
                              R"(<picture><source srcset=c></picture><video poster="e" src="~/no.mp4"></video>)"
                              R"-(<p style="background-image:url(&quot;f&quot;)"><p style='cursor:url(g)'>)-"
                              "<style>/* url(no) @import 'no'; */li{/**/list-style-image:url(x/h.png)}"
                              "@font-face{src:url(~/no.woff)}@media print{\r\ni{mask:url(x/i.png)}\r\n}\r\n"
                              "@namespace url(no-picture);</style>"))
            << page;
        EXPECT_FALSE(has(page, "<base"));
    }
}

TEST(MhtPack, SaysWhatIsMissing) {
    // The body outweighs the declared type: a PNG sent as text/html is still refused as a page.
    // The length 6 is needed for the zip, since the NUL would otherwise end the string after PK
    // and drop the part that looks like markup.
    const std::map<string, string> pages = {
        {"/page", "<img src=/gone?password=x>"},
        {"/picture", response("200 OK", "Content-Type: text/html\r\n", kPng)},
        {"/zip", response("200 OK", "Content-Type: application/octet-stream\r\n", string("PK\0<a>", 6))}};
    ScriptedServer server(site(pages));
    // ok is used twice: as the expected result, and as whether the log mentions failed external
    // content. Only /page gets far enough to miss a picture.
    const struct {
        const char* path;
        bool ok;
        string lastLine;
    } cases[] = {
        {"/page", true, "Missing: " + server.url("/gone?password=***") + " (404 No)\n"},
        {"/none", false, "cause: The server has answered: 404 No\n"},
        {"/picture", false, "cause: This is no web page, but image/png.\n"},
        {"/zip", false, "cause: This is no web page, but application/octet-stream.\n"},
    };
    for (const auto& c : cases) {
        ClsMht mht;
        X text;
        EXPECT_EQ(mht.GetMHT(X(server.url(c.path)), text, nullptr), c.ok);
        EXPECT_TRUE(has(lastErrorText(mht), c.lastLine)) << lastErrorText(mht);
        EXPECT_EQ(has(lastErrorText(mht), "Failed to download or include external content."), c.ok);
    }
}

TEST(MhtPack, LocalFilesWithIncludesAndFrames) {
    TempDir dir;
    LogNull log;
    DirAutoCreate::ensureDirUtf8(dir.path("sub").c_str(), log);
    dir.write("a b.png", kPng + "top");
    dir.write("sub/a b.png", kPng + "sub");
    dir.write("grün 1.png", kPng + "green");
    dir.write("sub/c.png", kPng + "css");
    dir.write("sub/s.css", "p{background:url(c.png?v=2)}");
    dir.write("sub/f.htm", "<img src='a b.png'>");
    // The file includes itself. Expansion has to stop by itself, and the test expects exactly 16
    // plus signs between two tags.
    dir.write("inc", "+<!--#include file=\"inc\"-->");
    // Different spellings must reach the files: %20 and a plain space name the same one, %C3%BC is
    // ü in UTF-8, and the backslash before f.htm separates folders. Inside the frame, 'a b.png'
    // means the file next to f.htm, not the one next to the page.
    const string page = dir.write("page.htm",
                                  "<HEAD></HEAD><!--#INCLUDE file=inc --><img src=a%20b.png><img src='a b.png'>"
                                  "<img src=gr%C3%BCn%201.png><frame src=sub\\f.htm>");
    ClsMht mht;
    mht.put_UseCids(true);
    mht.AddExternalStyleSheet(X("sub/s.css"));
    const Packed packed = fetchMht(mht, "file:///" + page.substr(page[0] == '/'));
    for (const string& piece : {kPng + "top", kPng + "green", kPng + "sub", kPng + "css", ">" + string(16, '+') + "<",
                                string("</style>\n\n</HEAD>")})
        EXPECT_TRUE(has(packed.all, piece)) << piece << packed.all;

    // UTF-16LE with its byte order mark: a zero after each byte widens it, so E9 becomes U+00E9,
    // é. This page names no resources, hence no multipart message.
    string wide = "\xff\xfe";
    for (const char c : string("<head></head>\xe9")) wide += {c, 0};
    mht.RestoreDefaults();
    const Packed single = fetchMht(mht, dir.write("wide.htm", wide));
    EXPECT_TRUE(has(single.html, "utf-8")) << single.mime;
    EXPECT_TRUE(has(single.html, ">é<")) << single.mime;
    EXPECT_FALSE(has(single.mime, "multipart")) << single.mime;

    const X zipPath(dir.path("a.zip")), damaged(dir.write("damaged.zip", "precious"));
    EXPECT_TRUE(mht.GetAndZipMHT(X(page), X("1.mht"), zipPath, nullptr));
    // Goes into the archive written by the call above, which is why two entries are expected.
    EXPECT_TRUE(mht.GetAndZipEML(X(page), X("2.eml"), zipPath, nullptr));
    const std::unique_ptr<BasicZip> zip(BasicZip::createNewObject());
    EXPECT_TRUE(zip->openZip(zipPath, log));
    EXPECT_TRUE(zip->get_NumEntries() == 2);
    // An existing file that is no zip must make the call fail and must keep its content.
    EXPECT_FALSE(mht.GetAndZipMHT(X(page), X("1.mht"), damaged, nullptr));
    EXPECT_TRUE(TempDir::read(damaged.str()) == "precious");
}

TEST(MhtPack, AWebPageGetsNoLocalFile) {
    TempDir dir;
    const string secret = dir.write("secret.png", "classified");
    std::map<string, string> pages;
    ScriptedServer server(site(pages));
    ClsMht mht;
    // Cuts the ten characters of secret.png and spells the name again with %73 for s, plus a
    // query.
    const string encoded = secret.substr(0, secret.size() - 10) + "%73ecret.png?v=2";
    for (const string& name : {secret, encoded, "file:" + secret, "file:///" + encoded, "FILE://" + secret}) {
        pages["/s.css"] = "@import '" + name + "';a{background:url(" + name + ")}";
        pages["/f"] = "<img src='" + name + "'><link rel=stylesheet href='" + name + "'><style>" + pages["/s.css"] +
                      "</style><frame src='" + name + "'><input src='" + name + "'><body background='" + name +
                      "'><a onmouseover=\"f('" + name + "')\"><link rel=stylesheet href=/s.css>";
        pages["/base"] = "<base href='" + name.substr(0, name.size() - 11) + "'><img src=secret.png>";
        for (const char* path : {"/f", "/base"})
            EXPECT_FALSE(has(fetchMht(mht, server.url(path)).all, "classified")) << name;
        // Even when the outer page is local, a sheet or frame that comes from the web must not
        // bring in the file.
        const string own =
            "<link rel=stylesheet href=" + server.url("/s.css") + "><frame src=" + server.url("/f") + ">";
        EXPECT_FALSE(has(fetchMht(mht, dir.write("own.htm", own)).all, "classified")) << name;
        // The counterpart: the same markup in a local page does get the file, so the checks above
        // cannot pass merely because the names lead nowhere.
        EXPECT_TRUE(has(fetchMht(mht, dir.write("own.htm", pages["/f"])).all, "classified")) << name;
    }
}

TEST(MhtPack, TheLoginStaysAtHome) {
    const auto guarded = [](const string& page) {
        // page is captured by value because the handler still runs after guarded has returned.
        return serving([page](const string& request) {
            return has(request, "Authorization")
                       ? response("200 OK", "", page)
                       : response("401 No", "WWW-Authenticate: Digest realm=\"r\", nonce=\"n\"\r\n");
        });
    };
    ScriptedServer foreign(guarded("x"));
    ScriptedServer home(
        guarded("<img src=" + foreign.url("/1") + "><img src=http://guest:pw@" + foreign.address() + "/2><img src=3>"));
    ClsMht mht;
    mht.put_WebSiteLogin(X("owner"));
    mht.put_WebSitePassword(X("sesame"));
    mht.AddCustomHeader(X("Cookie"), X("owner"));
    // Packed are the foreign /2, opened with the login in its own address, and 3 from the home
    // server. The foreign /1 is sent no login, so its 401 stands.
    EXPECT_EQ(fetchMht(mht, home.url()).parts.size(), 2u);
    string seen;
    for (int i = 0; i < foreign.connectionCount(); ++i) seen += foreign.received(i);
    EXPECT_TRUE(has(seen, "username=\"guest\"")) << seen;
    // The same word is login name and cookie value, so one search covers both. Digest sends the
    // user name readably, as the guest check shows.
    EXPECT_FALSE(has(seen, "owner")) << seen;
    // The login taken from one address must not replace the configured one.
    EXPECT_TRUE(get(mht, &ClsMht::get_WebSiteLogin) == "owner");
    EXPECT_TRUE(get(mht, &ClsMht::get_WebSitePassword) == "sesame");
}

TEST(MhtPack, EndlessSitesAndAborts) {
    ScriptedServer server(serving([](const string& request) {
        // Takes the path from the request line and adds an x, so the chain has no end: / leads to
        // the frame /x, and /css imports /cssx.
        const string next = between(request, " ", " ") + "x";
        return response(
            "200 OK", "",
            has(next, "/css") ? "@import '" + next + "';" : "<link rel=stylesheet href=/css><frame src=" + next + ">");
    }));
    ClsMht mht;
    const Packed packed = fetchMht(mht, server.url());
    // Frames end with the path of 16 x. Sheets are inlined up to /css with 16 x as well; the
    // import of the next one, with 17, stays in the page as text.
    EXPECT_EQ(packed.parts.size(), 16u);
    EXPECT_TRUE(has(packed.html, "@import '/css" + string(17, 'x') + "';"));

    // The counter moves only on DownloadingUrl events because of the short-circuit. If it is still
    // 3 afterwards, no further download was announced after the abort.
    struct : ProgressEvent {
        void pevProgressInfo(const char* name, const char*) override {
            if (string(name) == "DownloadingUrl" && ++numFetches == 3) m_abortRequested = true;
        }
        int numFetches = 0;
    } stopper;
    X text;
    EXPECT_FALSE(mht.GetMHT(X(server.url()), text, &stopper));
    EXPECT_TRUE(stopper.numFetches == 3);
}

TEST(MhtPack, EmailHasNoActiveContent) {
    // Removing one piece can join its neighbours into a new tag. In the third case, dropping the
    // empty comment and the noscript tag forms a complete script element, which must go too,
    // leaving y. In the fourth, the remainder keeps a space after the bracket and so forms no tag.
    // Attribute values are judged with entities decoded, and an unclosed tag has its bracket
    // escaped.
    const struct {
        const char *given, *left;
    } cases[] = {
        {"a<SCRIPT>x</script >b<iframe src=x></iframe><noscript>c</noscript>", "abc"},
        {"<p ontoggle = x id='a' OnX='>'>versionStart=5", "<p  id='a' >versionStart=5"},
        {"<<!---->script>x<<noscript>/script>y", "y"},
        {"<<noscript><<!---->script></script>script>", "< script>"},
        {"<scr<!---->ipt>x", "x"},
        {"<svg/id=a /onload=x>", "<svg/id=a />"},
        {"<q cite=' j&#x61;va&Tab;script&colon;x'>", "<q >"},
        {"<q cite onx=''='javascript:x'>", "<q cite >"},
        {"<title><q id='</title><q onx=y>'>", "<title><q id='&lt;/title>&lt;q onx=y>'>"},
        {"<!--[if x]><!--><q onx=y>-->", "<!--[if x]><!--><q >-->"},
        {"<q onx=y ", "&lt;q onx=y"},
    };
    ClsMht mht;
    for (const auto& c : cases) {
        X text;
        // The bar marks where the case starts behind the meta tag. The CRLF appended below gives
        // the search an end even if the HTML has none.
        EXPECT_TRUE(mht.HtmlToEML(X(string("<meta charset=utf-8>|") + c.given), text, nullptr));
        const Packed packed(text);
        EXPECT_EQ(between(packed.html + "\r\n", "|", "\r\n"), c.left);
        EXPECT_TRUE(has(packed.mime, "X-Unsent: 1"));
        EXPECT_TRUE(has(packed.mime, "Date: "));
    }
    TempDir dir;
    X text;
    // The sheet contains an end tag for style, which would close the element early and turn the
    // rest into markup, so it must not reach the page. Event attributes, in contrast, stay in an
    // MHT; only the EML conversion above drops them.
    mht.AddExternalStyleSheet(X(dir.write("s.css", "a{}</style x='><q>")));
    EXPECT_TRUE(mht.HtmlToMHT(X("<head></head><q onx=y>→"), text, nullptr));
    EXPECT_TRUE(has(Packed(text).html, "<q onx=y>→"));
    EXPECT_FALSE(has(Packed(text).html, "</style x"));
    EXPECT_FALSE(has(text.str(), "X-Unsent"));
}

}  // namespace
