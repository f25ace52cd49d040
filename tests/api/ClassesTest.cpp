/*
 * Tests what the classes have in common through their C and C++ interfaces: null and hollow
 * objects, failure values, background tasks, error logs and disposal from within handlers. Many
 * cases stand in tables whose rows hold a call and what it should give, and one loop runs them
 * all. The C handlers are plain function pointers, so they share state with their tests through
 * globals. Network cases talk to a scripted server on this machine.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "api/frame/SampleU.h"
#include "peers/ScriptedServer.h"
#include "support/TempDir.h"
#include "support/Waiting.h"
#include "zelvane/c/ZvBz2U.h"
#include "zelvane/c/ZvDateTimeU.h"
#include "zelvane/c/ZvStringBuilderU.h"
#include "zelvane/c/ZvTarU.h"
#include "zelvane/c/ZvTaskChainU.h"
#include "zelvane/c/ZvTaskU.h"
#include "zelvane/c/ZvTrustedRootsU.h"
#include "zelvane/c/ZvZipCrcU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCacheU.h"
#include "zelvane/ZvCompressionU.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvDateTimeU.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvFileAccessU.h"
#include "zelvane/ZvFtp2U.h"
#include "zelvane/ZvGzipU.h"
#include "zelvane/ZvHttpU.h"
#include "zelvane/ZvPfxU.h"
#include "zelvane/ZvRadiZivU.h"
#include "zelvane/ZvRsaU.h"
#include "zelvane/ZvRssU.h"
#include "zelvane/ZvSocketU.h"
#include "zelvane/ZvStreamU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArrayU.h"
#include "zelvane/ZvStringBuilderU.h"
#include "zelvane/ZvTarU.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUnixCompressU.h"
#include "zelvane/ZvXmlCertVaultU.h"
#include "zelvane/ZvXmlU.h"
#include "zelvane/ZvZipCrcU.h"

#ifdef _WIN32
#include "support/TimeRecords.h"
// A null module name means the running program itself, so the functions must be exported from it
// to be found.
static void* ownFunction(const char* name) {
    return reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(nullptr), name));
}
#else
#include <dlfcn.h>
// With glibc a null handle is RTLD_DEFAULT, which searches the program and its loaded libraries.
// The result is null for an unknown name.
static void* ownFunction(const char* name) { return dlsym(nullptr, name); }
#endif

namespace {

// Gives null a text of its own, so that a comparison fails instead of reading from null.
std::u16string text(const uint16_t* s) { return s ? reinterpret_cast<const char16_t*>(s) : u"(null)"; }

// Every C function takes a null object, and an object that holds nothing, with null for all else.
TEST(Classes, NothingCrashesWithoutAnObject) {
    using Function = uintptr_t(void* self, ...);
    const auto find = [](const std::string& name) { return reinterpret_cast<Function*>(ownFunction(name.c_str())); };
    const auto call = [](Function* function, void* self) {
        // Has the width of a pointer. A plain 0 would go through the variable arguments as an int,
        // and the rest of the slot might be undefined where the function reads a pointer.
        constexpr uintptr_t z = 0;
        return function(self, z, z, z, z, z, z, z, z, z, z, z, z, z, z, z);
    };
    std::ifstream list(API_TEST_DIR "/c-functions.txt");
    std::string current;
    void* empty = nullptr;
    int called = 0;
    for (std::string name; std::getline(list, name);) {
        // Cuts off a mark after a tab, if there is one: "A_BW\twindows" becomes "A_BW". Without a
        // mark, find gives npos and the whole line stays.
        name = name.substr(0, name.find("\twindows"));
        const std::string cls = name.substr(0, name.find('_'));
        Function* function = find(name);
        // Names that this program doesn't have are passed over, as are the functions that create,
        // whose new objects nobody would dispose of.
        if (!function || name.find("_Create") != std::string::npos) continue;
        // One hollow object serves for all successive functions of a class. When the class
        // changes, it is disposed of and the next one made.
        if (cls != current) {
            if (empty) call(find(current + "_DisposeW"), empty);
            current = cls;
            Function* create = find(cls + "_CreateW");  // texts and bytes have none
            empty = create ? reinterpret_cast<void*>(call(create, nullptr)) : nullptr;
            if (empty) makeHollow(*static_cast<ZvHandle*>(empty));
        }
        call(function, nullptr);
        // Disposing is left out here, because the functions that follow still need the object. It
        // comes when the class changes, or after the loop for the last one.
        if (empty && name != cls + "_DisposeW") call(function, empty);
        ++called;
    }
    if (empty) call(find(current + "_DisposeW"), empty);
    // Without this the test would also pass if the list couldn't be opened or hardly any function
    // were found.
    EXPECT_GT(called, 800);
}

TEST(Classes, FailureValues) {
    ZvDateTimeU* none = nullptr;
    ZvDateTimeU hollow;
    makeHollow(hollow);
    // The first round passes a null pointer, the second an object that holds nothing. Both must
    // give the same values, but for GetAsUnixTimeW.
    for (ZvDateTimeU* empty : {none, &hollow}) {
        EXPECT_EQ(ZvDateTimeU_getIsDstW(empty), -1);
        // Here null gives 0 and the hollow object -1, while the 64-bit function below gives -1 for
        // both.
        EXPECT_EQ(ZvDateTimeU_GetAsUnixTimeW(empty, 0), empty ? -1 : 0);
        EXPECT_EQ(ZvDateTimeU_GetAsUnixTime64W(empty, 0), -1);
        EXPECT_EQ(ZvDateTimeU_GetAsOleDateW(empty, 0), 0.0);
        EXPECT_EQ(ZvDateTimeU_SetFromCurrentSystemTimeW(empty), 0);
        EXPECT_EQ(ZvDateTimeU_getAsRfc822W(empty, 0), nullptr);
        EXPECT_EQ(ZvDateTimeU_GetDtObjW(empty, 0), nullptr);
    }
    EXPECT_EQ(ZvZipCrcU_EndStreamW(nullptr), 0u);
    EXPECT_EQ(ZvZipCrcU_FileCrcAsyncW(nullptr, zvText(u"x")), nullptr);
}

TEST(Classes, LastMethodSuccess) {
    ZvStringBuilderU text;
    ZvString out;
    EXPECT_FALSE(text.GetBetween(zvText(u"a"), zvText(u"b"), out));
    EXPECT_FALSE(text.get_LastMethodSuccess());
    // The variant that returns the text itself has only null to tell of a failure.
    EXPECT_EQ(text.getBetween(zvText(u"a"), zvText(u"b")), nullptr);
    EXPECT_EQ(text.get_Length(), 0);  // properties leave it alone
    EXPECT_FALSE(text.get_LastMethodSuccess());
    text.Clear();
    EXPECT_TRUE(text.get_LastMethodSuccess());
    // Set to false by hand, so that the true after Append can only come from Append.
    text.put_LastMethodSuccess(false);
    EXPECT_TRUE(text.Append(zvText(u"x")));
    EXPECT_TRUE(text.get_LastMethodSuccess());

    ZvStringArrayU list, hollow;
    makeHollow(hollow);
    list.Union(list);
    EXPECT_TRUE(list.get_LastMethodSuccess());
    // The list itself is fine here. A hollow argument is enough to make the call fail.
    list.Union(hollow);
    EXPECT_FALSE(list.get_LastMethodSuccess());

    ZvDateTimeU date;
    date.OlderThan(1, zvText(u"days"));
    EXPECT_FALSE(date.get_LastMethodSuccess());
}

TEST(Classes, DatesAsTheirRecords) {
    ZvDateTimeU date;
    struct tm parts = {};
    // 86400 seconds are one day after the start of 1970, so the day of the month is 2.
    EXPECT_TRUE(date.SetFromUnixTime(false, 86400));
    EXPECT_TRUE(date.GetAsTmStruct(false, parts));
    EXPECT_EQ(parts.tm_mday, 2);
    EXPECT_TRUE(text(date.getAsIso8601(zvText(u"YYYY-MM-DD"), false)) == u"1970-01-02");
}

// Global because a lambda that captures can't become a C function pointer. They are read after the
// tasks have been waited for.
int lastPercent, completed;

// From C, in the background, with events and bytes in both directions.
TEST(Classes, Background) {
    const TempDir dir;
    // Appends its own length over and over, "0123456789101214" and so on, which gives two million
    // bytes that aren't all alike.
    std::string plain;
    while (plain.size() < 2000000) plain += std::to_string(plain.size());
    const std::string path = dir.write("plain", plain);
    // Widens byte by byte, which is right only for a path in ASCII.
    const std::u16string path16(path.begin(), path.end());
    ZvByteData packed, unpacked;

    ZvBz2U* bz2 = ZvBz2U_Create2W(1);
    ZvBz2U_setFnPercentDoneW(bz2, [](int percent, int*) { lastPercent = percent; });
    ZvBz2U_setFnTaskIdCompletedW(bz2, [](int id) { completed = id; });
    ZvTaskU* task = ZvBz2U_CompressFileToMemAsyncW(bz2, zvText(path16.c_str()));
    // Tells only that the task could be made. How the compression went is known from the task,
    // after Run and Wait.
    EXPECT_TRUE(ZvBz2U_getLastMethodSuccessW(bz2));
    EXPECT_TRUE(ZvTaskU_RunW(task) && ZvTaskU_WaitW(task, 60000) && ZvTaskU_getTaskSuccessW(task));
    EXPECT_EQ(lastPercent, 100);
    EXPECT_TRUE(text(ZvTaskU_resultTypeW(task)) == u"bytes");
    EXPECT_TRUE(ZvTaskU_GetResultBytesW(task, &packed));

    ZvTaskU* back = ZvBz2U_UncompressMemoryAsyncW(bz2, &packed);
    // The call has taken the bytes out of the caller's buffer, so a caller who still needs them
    // has to copy them before.
    EXPECT_EQ(packed.getSize(), 0u);
    EXPECT_TRUE(ZvTaskU_RunSynchronouslyW(back) && ZvTaskU_GetResultBytesW(back, &unpacked));
    EXPECT_TRUE(unpacked.equals2(plain.data(), static_cast<uint32_t>(plain.size())));
    // The event comes for a task that runs synchronously too, and the later task has overwritten
    // the number of the first.
    EXPECT_EQ(completed, ZvTaskU_getTaskIdW(back));
    ZvTaskU_DisposeW(back);

    ZvBz2U* sharing = ZvBz2U_CreateW();
    // The task lets another object take over the one that started it, if the class is the same.
    // The ZipCrc object below is therefore refused. The task must not be disposed of before both
    // attempts.
    EXPECT_TRUE(ZvBz2U_LoadTaskCallerW(sharing, task));
    ZvZipCrcU* other = ZvZipCrcU_CreateW();
    EXPECT_FALSE(ZvZipCrcU_LoadTaskCallerW(other, task));
    ZvTaskU_DisposeW(task);

    task = ZvZipCrcU_FileCrcAsyncW(other, zvText(u"/dev/null"));
    EXPECT_TRUE(ZvTaskU_RunSynchronouslyW(task));
    EXPECT_TRUE(text(ZvTaskU_resultTypeW(task)) == u"ulong");
    ZvTaskU_DisposeW(task);
    ZvZipCrcU_DisposeW(other);
    ZvBz2U_DisposeW(sharing);
    ZvBz2U_DisposeW(bz2);
}

TEST(Classes, TasksKnowWhatMeansFailure) {
    const TempDir dir;
    const std::string path = dir.write("check", "123456789");
    const std::u16string path16(path.begin(), path.end());
    ZvTarU* tar = ZvTarU_CreateW();
    ZvZipCrcU* crc = ZvZipCrcU_CreateW();
    ZvTrustedRootsU* roots = ZvTrustedRootsU_CreateW();
    // The result alone doesn't tell a failure: a missing file and an empty one both give the CRC
    // 0, and only the success flag differs. The last row is the well-known CRC-32 of "123456789",
    // which as a signed int is -873187034.
    const struct {
        ZvTaskU* task;
        int result;
        bool succeeds;
    } cases[] = {{ZvTarU_UntarAsyncW(tar, zvText(u"none")), -1, false},
                 {ZvTrustedRootsU_LoadCaCertsPemAsyncW(roots, zvText(u"none")), 0, false},
                 {ZvZipCrcU_FileCrcAsyncW(crc, zvText(u"none")), 0, false},
                 {ZvZipCrcU_FileCrcAsyncW(crc, zvText(u"/dev/null")), 0, true},
                 {ZvZipCrcU_FileCrcAsyncW(crc, zvText(path16.c_str())), static_cast<int>(0xCBF43926), true}};
    for (const auto& c : cases) {
        // Every task gets a chain of its own, so the result of the chain shows the outcome of just
        // this task.
        ZvTaskChainU* chain = ZvTaskChainU_CreateW();
        EXPECT_TRUE(ZvTaskChainU_AppendW(chain, c.task));
        EXPECT_EQ(ZvTaskChainU_RunSynchronouslyW(chain) != 0, c.succeeds);
        EXPECT_EQ(ZvTaskU_getTaskSuccessW(c.task) != 0, c.succeeds);
        EXPECT_EQ(ZvTaskU_GetResultIntW(c.task), c.result);
        ZvTaskChainU_DisposeW(chain);
        ZvTaskU_DisposeW(c.task);
    }
    ZvTrustedRootsU_DisposeW(roots);
    ZvZipCrcU_DisposeW(crc);
    ZvTarU_DisposeW(tar);

    ZvByteData damaged, out;
    damaged.appendStr("no archive");
    ZvBz2U* bz2 = ZvBz2U_CreateW();
    ZvTaskU* task = ZvBz2U_UncompressMemoryAsyncW(bz2, &damaged);
    // Running succeeds although the task fails: it tells that the task was run, not that the data
    // could be unpacked. There are then no bytes to copy or to get.
    EXPECT_TRUE(ZvTaskU_RunSynchronouslyW(task));
    EXPECT_FALSE(ZvTaskU_CopyResultBytesW(task, &out));
    EXPECT_FALSE(ZvTaskU_GetResultBytesW(task, &out));
    ZvTaskU_DisposeW(task);
    ZvBz2U_DisposeW(bz2);
}

// Lets UTF-8 literals be passed where UTF-16 is wanted. The pointer belongs to the object, and a
// temporary one lives until the end of the full expression, thus through the call it is made for.
struct Text : ZvString {
    explicit Text(const std::string& utf8) { setStringUtf8(utf8.c_str()); }
    operator const uint16_t*() const { return getUtf16(); }
};

// A call on an object of its own, with one argument, that also returns the object's log.
template <typename Argument>
using Call = std::function<bool(Argument, ZvString& log)>;
// Wraps a body in a function that fits Call. Object is named by the caller and Body is deduced,
// and auto&& lets the same wrapper take a port or a Text.
template <typename Object, typename Body>
auto on(Body body) {
    return [body](auto&& argument, ZvString& log) {
        Object object;
        const bool ok = body(object, argument);
        // Has to be read before the return, since the object and its log end with the call.
        object.LastErrorText(log);
        return ok;
    };
}

// Near the end of the log, in one sentence, and without the password.
TEST(Classes, FailuresNameTheirCause) {
    // Also serves as the plain text for RSA, so the check at the end covers more than passwords.
    static const Text kSecret("open sesame"), kHost("127.0.0.1");
    using Texts = std::vector<std::string>;
    // Each row gives the start of the expected cause, the replies of the server and the call. The
    // server listens in every row, even without replies. The row with BindAndListen needs that, as
    // it fails because the port is taken.
    const struct {
        const char* cause;
        Texts replies;   // of the server, if it needs one
        Call<int> call;  // with its port
    } kCases[] = {
        {"Failed to open file: no/such.pfx: ", {}, on<ZvPfxU>([](auto& pfx, int) {
             return pfx.LoadPfxFile(Text("no/such.pfx"), kSecret);
         })},
        {"Failed to open file: no/such.txt: ", {}, on<ZvStringBuilderU>([](auto& builder, int) {
             return builder.WriteFile(Text("no/such.txt"), Text("utf-8"), false);
         })},
        {"Failed to get the size of the file: no/such.txt: ", {}, on<ZvFileAccessU>([](auto& file, int) {
             // The comparison turns the size into the success that Call returns, so a negative
             // size counts as failure.
             return file.FileSize(Text("no/such.txt")) > 0;
         })},
        {"There is no element named title at index 2.", {}, on<ZvRssU>([](auto& rss, int) {
             ZvString title;
             return rss.MGetString(Text("title"), 2, title);
         })},
        {"Failed to open file: the path is empty.", {}, on<ZvXmlU>([](auto& xml, int) {
             return xml.LoadXmlFile(Text(""));
         })},
        {"No RSA key has been imported.", {}, on<ZvRsaU>([](auto& rsa, int) {
             ZvString encrypted;
             return rsa.EncryptStringENC(kSecret, false, encrypted);
         })},
        {"The text is no date such as ", {}, on<ZvCacheU>([](auto& cache, int) {
             return cache.UpdateExpirationStr(kHost, Text("soon"));
         })},
        {"The data are cut off, or there are none.", {}, on<ZvGzipU>([](auto& gzip, int) {
             ZvByteData data, out;
             // Three bytes are the beginning of a gzip header and not yet a whole one.
             data.append2("\x1F\x8B\x08", 3);
             return gzip.UncompressMemory(data, out);
         })},
        {"The LZW data end early.", {}, on<ZvUnixCompressU>([](auto& compress, int) {
             ZvByteData data, out;
             // After the header of three bytes only "x" follows, 8 bits, while the first LZW code
             // needs 9. As x is no hexadecimal digit, it also ends the escape before it.
             data.append2("\x1F\x9D\x90x", 4);
             return compress.UncompressMemory(data, out);
         })},
        {"The vault is empty.", {}, on<ZvPfxU>([](auto& pfx, int) {
             ZvXmlCertVaultU vault;
             return pfx.UseCertVault(vault);
         })},
        {"No connection to 127.0.0.1, port ", {}, on<ZvSocketU>([](auto& socket, int) {
             // Relies on nothing listening on port 1 of this machine. The port of the scripted
             // server isn't used.
             return socket.Connect(kHost, 1, false, 60000);
         })},
        {"The peer sent plain text and no TLS.", {"220 hello\r\n"}, on<ZvSocketU>([](auto& socket, int port) {
             return socket.Connect(kHost, port, true, 60000);
         })},
        {"Timed out: the other side has sent nothing for 5 milliseconds.",
         {"", ""},
         on<ZvSocketU>([](auto& socket, int port) {
             ZvString line;
             // Only the reading gets so short a limit. Connecting keeps its 60 seconds, so the
             // timeout comes from the silent server.
             socket.put_MaxReadIdleMs(5);
             return socket.Connect(kHost, port, false, 60000) && socket.ReceiveToCRLF(line);
         })},
        {"Timed out: the server hasn't greeted. If it wants TLS from the start on this port, set Ssl.",
         {"", ""},
         on<ZvFtp2U>([](auto& ftp, int port) {
             ftp.put_Hostname(kHost);
             ftp.put_Port(port);
             ftp.put_IdleTimeoutMs(5);
             return ftp.ConnectOnly();
         })},
        {"The other side has closed the connection.", {"no line end"}, on<ZvSocketU>([](auto& socket, int port) {
             ZvString line;
             // The text comes without CRLF, so the call is still waiting for the line end when the
             // connection closes.
             return socket.Connect(kHost, port, false, 60000) && socket.ReceiveToCRLF(line);
         })},
        {"Port ",  // is in use
         {},
         on<ZvSocketU>([](auto& socket, int port) { return socket.BindAndListen(port, 1); })},
        {"The server wants TLS on this port: ", {"", "\x15\x03\x01"}, on<ZvHttpU>([](auto& http, int port) {
             // The reply to the plain HTTP request begins like a TLS alert record, from which the
             // client can tell what the server wants.
             ZvString page;
             return http.QuickGetStr(Text("http://127.0.0.1:" + std::to_string(port) + "/"), page);
         })},
        {"The response is packed as \"deflate\", ",
         {"", "HTTP/1.1 200 OK\r\nContent-Encoding: deflate\r\nContent-Length: 1\r\n\r\nx"},
         on<ZvHttpU>([](auto& http, int port) {
             // The body is the single byte "x", as Content-Length says, which is no deflate data.
             ZvString page;
             return http.QuickGetStr(Text("http://127.0.0.1:" + std::to_string(port) + "/"), page);
         })},
        {"The URL begins with neither http:// nor https://, but htp://", {}, on<ZvHttpU>([](auto& http, int) {
             ZvString page;
             return http.QuickGetStr(Text("htp://localhost/"), page);
         })},
        {"The URL begins with neither http:// nor https://, but ftp://", {}, on<ZvHttpU>([](auto& http, int port) {
             // The scheme is given in capitals and expected in small letters in the cause.
             return http.Download(Text("FTP://127.0.0.1:" + std::to_string(port) + "/f"), Text("no/such.txt"));
         })},
        {"The URL begins with neither http:// nor https://, but file://", {}, on<ZvHttpU>([](auto& http, int) {
             ZvString page;
             return http.QuickGetStr(Text("file:///etc/passwd"), page);
         })},
        {"Failed to open file: no/such.pdf", {}, on<ZvEmailU>([](auto& email, int) {
             return email.AddFileAttachment2(Text("no/such.pdf"), Text(""));
         })},
        {"There is no such file or directory: no/such.txt", {}, on<ZvTarU>([](auto& tar, int) {
             // The directory takes whatever WriteTar may leave, and must live until the call is
             // over. Either step may be the one that fails.
             const TempDir dir;
             return tar.AddFile(Text("no/such.txt")) && tar.WriteTar(Text(dir.path("new.tar")));
         })},
        {"The server has answered: 404 Not Found",
         {"", "", "HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\npage"},
         on<ZvHttpU>([](auto& http, int port) {
             // The page arrives whole, yet the status 404 makes the call fail.
             ZvString page;
             return http.QuickGetStr(Text("http://127.0.0.1:" + std::to_string(port) + "/"), page);
         })},
        {"The server has refused b@example.test: 550 who?",
         {"220 hi\r\n", "250 ok\r\n", "250 ok\r\n", "550 who?\r\n", "250 ok\r\n"},
         on<ZvRadiZivU>([](auto& mail, int port) {
             // The replies follow the SMTP dialogue: the greeting, 250 to the hello, 250 to the
             // sender, then 550 to the recipient. The last 250 is for what the client sends after
             // that.
             mail.put_SmtpHost(kHost);
             mail.put_SmtpPort(port);
             ZvEmailU email;
             email.put_From(Text("a@example.test"));
             email.AddTo(Text("B"), Text("b@example.test"));
             return mail.SendEmail(email);
         })},
        {"The server has answered: 530 not you",
         {"220 hi\r\n", "331 and?\r\n", "530 not you\r\n"},
         on<ZvFtp2U>([](auto& ftp, int port) {
             // The server greets, asks for the password with 331 and refuses it with 530. So the
             // password has been sent, and still must not be in the log.
             ftp.put_Hostname(kHost);
             ftp.put_Port(port);
             ftp.put_Username(Text("me"));
             ftp.put_Password(kSecret);
             return ftp.Connect();
         })},
    };
    for (const auto& test : kCases) {
        const ScriptedServer server(ScriptedServer::lines(test.replies));
        ZvString log;
        EXPECT_FALSE(test.call(server.port(), log));
        const std::string all = log.getUtf8();
        // The cause must begin a line of its own, indented by four spaces. Only its beginning is
        // compared, so the words of the system may follow.
        EXPECT_NE(all.find(std::string("\n    cause: ") + test.cause), std::string::npos) << all;
        EXPECT_EQ(all.find(kSecret.getUtf8()), std::string::npos) << all;
    }
}

// A call uses what was named, or fails and tells what it didn't know.
TEST(Classes, NamesThatMeanNothingAreRefused) {
    // The letter ä isn't ASCII, so the charset matters for the bytes that come out.
    static const Text kText("Gerät"), kUtf8("utf-8");
    // Each row tries a name that must work, often in a loose spelling such as " ZLib " or "UTF8",
    // and one that must be refused with the given cause.
    const struct {
        const char* what;
        const char *known, *unknown, *cause;
        Call<const Text&> call;
    } kCases[] = {
        {"Crypt2, Charset", "utf-8", "utf-99", "\"utf-99\" names no charset",
         on<ZvCrypt2U>([](auto& crypt, const Text& name) {
             ZvString hash;
             // Setting a property returns nothing, so an unknown name can show only in the call
             // that uses it.
             crypt.put_Charset(name);
             return crypt.HashStringENC(kText, hash);
         })},
        {"Compression, Algorithm", " ZLib ", "gzip", "Algorithm names no compression",
         on<ZvCompressionU>([](auto& compression, const Text& name) {
             ZvString packed;
             compression.put_Algorithm(name);
             return compression.CompressStringENC(kText, packed);
         })},
        {"Stream, StringCharset", "UTF8", "qqq", "\"qqq\" names no ", on<ZvStreamU>([](auto& stream, const Text& name) {
             ZvString read;
             EXPECT_TRUE(stream.SetSourceString(kText, kUtf8));
             stream.put_StringCharset(name);
             return stream.ReadString(read);
         })},
        {"an argument", "utf 8", "utf-99", "\"utf-99\" names no ", on<ZvGzipU>([](auto& gzip, const Text& name) {
             ZvByteData packed;
             return gzip.CompressString(kText, name, packed);
         })},
        {"an argument of a task", "no-bom-utf-8", "utf-99", "\"utf-99\" names no ",
         [](const Text& name, ZvString& log) {
             // Doesn't use the wrapper, because the error text and the success are asked of the
             // task and not of the object that made it.
             ZvGzipU gzip;
             const std::unique_ptr<ZvTaskU> task(gzip.CompressStringAsync(kText, name));
             EXPECT_TRUE(task->RunSynchronously());
             task->get_ResultErrorText(log);
             return task->get_TaskSuccess();
         }},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.what);
        ZvString log;
        EXPECT_TRUE(test.call(Text(test.known), log)) << log.getUtf8();
        EXPECT_FALSE(test.call(Text(test.unknown), log));
        const std::string all = log.getUtf8();
        EXPECT_NE(all.find(test.cause), std::string::npos) << all;
    }
}

ZvBz2U* disposable;
ZvTaskU* disposableTask;
// Counted up in the handler and polled by the test, which may be on different threads, hence
// atomic.
std::atomic<int> disposed{0};

// The application needn't keep what it doesn't need any more until a call is over.
TEST(Classes, HandlersMayDisposeOfTheObjects) {
    const TempDir dir;
    const std::string path = dir.write("plain", std::string(3000000, 'x'));
    ZvByteData packed;
    disposable = ZvBz2U_Create2W(1);
    // Disposes of the object while its own call is still running. The call must nevertheless
    // finish and report success.
    ZvBz2U_setFnPercentDoneW(disposable, [](int, int*) { ZvBz2U_DisposeW(disposable); });
    EXPECT_TRUE(
        ZvBz2U_CompressFileToMemW(disposable, zvText(std::u16string(path.begin(), path.end()).c_str()), &packed));

    // Whether the handler disposes of the task before or after RunW returns is a matter of timing,
    // so many rounds give both a chance.
    for (int round = 0; round < 50; ++round) {
        disposable = ZvBz2U_Create2W(1);
        ZvBz2U_setFnTaskIdCompletedW(disposable, [](int) {
            ZvTaskU_DisposeW(disposableTask);
            ZvBz2U_DisposeW(disposable);
            // Comes last, because the test then goes on to the next round and overwrites both
            // pointers.
            ++disposed;
        });
        disposableTask = ZvBz2U_CompressMemoryAsyncW(disposable, &packed);
        EXPECT_TRUE(ZvTaskU_RunW(disposableTask));
        // In round 0 this waits for a count of 1, in round 1 for 2. If it times out the test ends
        // here, since a late handler would otherwise dispose of the objects of the next round.
        ASSERT_TRUE(waitUntil([&] { return disposed > round; }));
    }
}

}  // namespace
