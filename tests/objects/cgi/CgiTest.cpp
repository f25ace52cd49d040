/*
 * Drives a CGI reader through the channels a web server uses: variables in the environment and a
 * body on standard input. A Request sets these up and undoes them at the end of its scope, so it
 * has to exist before a read starts and outlive it. A Cgi owns the object under test and turns its
 * parameters, files and log into text to compare. Environment and standard input belong to the
 * whole process, so one Request at a time is in force. Uploads reach the folder by streaming, by a
 * later save, or from a body that a host has already read.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <thread>

#include "core/platform/Portable.h"
#include "objects/cgi/ClsCgi.h"
#include "support/AnsiCodePage.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "support/Waiting.h"

namespace fs = std::filesystem;

namespace {

using X = Text;

std::string str(const XString& s) { return s.getUtf8(); }
std::string str(const DataBuffer& b) { return stringOf(b); }

// The environment and the standard input that a web server gives to a script, for the length of a scope. The body comes
// through a pipe, in pieces.
class Request {
  public:
    // The length is what the request claims and needn't be the size of the body, so a test can
    // promise more than it sends. A length of 0 leaves CONTENT_LENGTH unset.
    Request(const char* method, const std::string& type, const std::string& body, size_t length, size_t piece = 1000)
        : m_stdin(dup(STDIN_FILENO)) {
        set("REQUEST_METHOD", method);
        set("CONTENT_TYPE", type);
        set("CONTENT_LENGTH", length ? std::to_string(length) : "");
#ifndef _WIN32
        // A write to a pipe that nobody reads must return an error, which ends the sending loop,
        // and not kill the test process.
        signal(SIGPIPE, SIG_IGN);
#endif
        int ends[2];
        if (pipe(ends) != 0) return;
        dup2(ends[0], STDIN_FILENO);
        // Standard input is now the only read end, so replacing it later breaks the pipe for a
        // writer that is still at work.
        close(ends[0]);
        // The body is captured as a copy, since the thread can outlive the constructor's
        // arguments.
        const auto send = [end = ends[1], body, piece] {
            for (size_t i = 0; i < body.size(); i += piece) {
                if (write(end, body.data() + i, std::min(piece, body.size() - i)) < 0) break;
            }
            // Closing gives the reader its end of input. Without it, a read that expects more than
            // was sent would wait for good.
            close(end);
        };
        // A pipe takes a short body at once.
        body.size() <= std::min<size_t>(piece, 4096) ? send() : void(m_writer = std::thread(send));
    }
    explicit Request(const std::string& query) : Request("GET", "", "", 0) { set("QUERY_STRING", query); }
    Request(const std::string& type, const std::string& body, size_t piece = 1000)
        : Request("POST", type, body, body.size(), piece) {}
    // The order matters: a writer blocked on a full pipe gets free only when the read end is gone,
    // so joining before standard input is put back could hang.
    ~Request() {
        dup2(m_stdin, STDIN_FILENO);  // a writer that isn't done sees the end of its pipe
        close(m_stdin);
        if (m_writer.joinable()) m_writer.join();
        // The variables are removed, not set back to what they were before the Request.
        for (const char* name : {"REQUEST_METHOD", "CONTENT_TYPE", "CONTENT_LENGTH", "QUERY_STRING"}) unsetenv(name);
    }

  private:
    // An empty value removes the variable, so a case with the method "" tests a request that has
    // none.
    static void set(const char* name, const std::string& value) {
        value.empty() ? unsetenv(name) : setenv(name, value.c_str(), 1);
    }
    // A second descriptor for the standard input there was before, from which the destructor
    // restores it.
    int m_stdin;
    std::thread m_writer;
};

// Holds the reference that createNewCls gives and gives it back through deleteSelf, because the
// object counts its references and a background read may still hold one.
class Cgi {
  public:
    ~Cgi() { m_cgi->deleteSelf(); }
    ClsCgi* operator->() const { return m_cgi; }

    // Goes on until an index is refused and joins the pairs in order, so that duplicates and empty
    // names show: a=1&&b=2 gives a=1|=|b=2|.
    std::string params() const {
        std::string all;
        // Both strings serve every round, so the getters have to replace what they hold, not
        // append to it.
        XString name, value;
        for (int i = 0; m_cgi->GetParamName(i, name) && m_cgi->GetParamValue(i, value); ++i)
            all += str(name) + "=" + str(value) + "|";
        return all;
    }
    // Gives field:name=content| for each upload and checks on the way that the size told agrees
    // with the data.
    std::string files() const {
        std::string all;
        XString name, field;
        DataBuffer data;
        for (int i = 0; i < m_cgi->get_NumUploadFiles(); ++i) {
            m_cgi->GetUploadFilename(i, name);
            m_cgi->GetUploadName(i, field);
            // This is also called after streaming, so the content has to come back from the upload
            // folder as well as from memory.
            m_cgi->GetUploadData(i, data);
            EXPECT_EQ(m_cgi->GetUploadSize(i), static_cast<int>(data.getSize()));
            all += str(field) + ":" + str(name) + "=" + str(data) + "|";
        }
        return all;
    }
    std::string log() const {
        XString text;
        m_cgi->get_LastErrorText(text);
        return str(text);
    }

  private:
    ClsCgi* m_cgi = ClsCgi::createNewCls();
};

// Each part brings its own --b line and final line end, so parts can simply be joined and closed
// with kEnd.
std::string field(const std::string& name, const std::string& value) {
    return "--b\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value + "\r\n";
}
// The file name goes in unescaped, so a case can close the quotes and add header parameters of its
// own.
std::string file(const std::string& name, const std::string& fileName, const std::string& content) {
    return "--b\r\nContent-Disposition: form-data; name=\"" + name + "\"; filename=\"" + fileName +
           "\"\r\nContent-Type: text/plain\r\n\r\n" + content + "\r\n";
}
const std::string kEnd = "--b--\r\n";
const std::string kForm = "multipart/form-data; boundary=b";

// ---- Parameters ----

TEST(Cgi, QueryStrings) {
    AnsiCodePage latin1(1252);
    // Empty pairs count, also the one after a final &. An escape that isn't complete, as in 1%2,
    // stays as it is, and only the first = separates, so b== has the value =.
    const struct {
        const char *query, *params;
    } cases[] = {
        {"a=1&b=x+y%21&a=3", "a=1|b=x y!|a=3|"},
        {"a=1&&b=2&", "a=1|=|b=2|=|"},
        {"first%20name=%E9", "first name=\xC3\xA9|"},
        {"p%5Bx%5D=1&p[]=2", "p[x]=1|p[]=2|"},
        {"a=%C3%A9%F0%9F%98%80", "a=\xC3\xA9\xF0\x9F\x98\x80|"},
        {"a=1%2&b==", "a=1%2|b==|"},
        {"flag", "flag=|"},
    };
    // The result mustn't depend on the code page: a lone %E9 isn't valid UTF-8 and is read as é
    // even under 65001, while %C3%A9 is read as UTF-8 even under 1252.
    for (const int codePage : {1252, 65001}) {
        const AnsiCodePage ansi(codePage);
        for (const auto& c : cases) {
            Request request(c.query);
            Cgi cgi;
            EXPECT_TRUE(cgi->ReadRequest());
            EXPECT_TRUE(cgi->IsGet());
            EXPECT_EQ(cgi.params(), c.params);
        }
    }
    Request request("a=1&a=2&b=3&b&password=secret");
    Cgi cgi;
    XString value;
    EXPECT_TRUE(cgi->ReadRequest());
    // The value of a parameter called password mustn't get into the log.
    EXPECT_EQ(cgi.log().find("secret"), std::string::npos);
    // The last pair of a name counts, so a is 2. The last b has no value and is reported as not
    // found, although b=3 comes before it.
    EXPECT_TRUE(cgi->GetParam(X("a"), value));
    EXPECT_EQ(str(value), "2");
    EXPECT_FALSE(cgi->GetParam(X("b"), value));
    EXPECT_NE(cgi.log().find("Not found."), std::string::npos);
}

TEST(Cgi, RequestsThatCantBeRead) {
    // Most lengths match their bodies, which are broken in themselves. Only abc with 4 and -- with
    // 9 promise more than is sent, so there the input ends early.
    const struct {
        const char *method, *type, *body;
        size_t length;
        const char* message;
    } cases[] = {
        {"GET", "", "", 0, "No query string found in GET request."},
        {"PUT", "", "x", 1, "Unsupported HTTP method"},
        {"", "", "", 0, "No content length."},
        {"POST", "text/plain", "abc", 4, "Failed to read post data."},
        {"POST", "multipart/form-data", "--b", 3, "Failed to get boundary string"},
        {"POST", "multipart/form-data; boundary=b", "preamble", 8, "Boundary string does not match"},
        {"POST", "multipart/form-data; boundary=b", "--", 9, "Failed to read input to boundary"},
        {"POST", "multipart/form-data; boundary=b", "--b--", 5, "Failed to read CRLF after boundary."},
        {"POST", "multipart/form-data; boundary=b", "--b\r\nx: y", 9, "Failed to read HTTP request header."},
        {"POST", "multipart/form-data; boundary=b", "--b\r\nx: y\r\n\r\ndata", 17,
         "Failed to read query parameter data."},
        {"POST", "multipart/form-data; boundary=b", "--b\r\nx: y\r\n\r\n\r\n--bx--", 21, "Failed to read final CRLF."},
        {"POST", "multipart/form-data; boundary=b",
         "--b\r\nContent-Disposition: form-data; name=f; filename=a\r\n\r\ndata\r\n--b", 68,
         "Failed to stream to output file."},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        Request request(c.method, c.type, c.body, c.length);
        Cgi cgi;
        cgi->put_StreamToUploadDir(true);
        // This name in place of a folder lets streaming go ahead with no directory to write into.
        cgi->put_UploadDir(X("<null>"));
        EXPECT_FALSE(cgi->ReadRequest());
        EXPECT_NE(cgi.log().find(c.message), std::string::npos) << cgi.log();
        const std::string log = cgi.log(), early = "cause: The request ended too early.";
        if (log.find("numBytesMissing") != std::string::npos) {
            EXPECT_GT(log.rfind(early), log.rfind("numBytesMissing")) << log;
        }
    }
}

TEST(Cgi, BodiesWithoutFiles) {
    std::string body = "a=1";
    for (int i = 0; i < 20000; ++i) body += "&n=" + std::to_string(i);
    {
        Request request("application/x-www-form-urlencoded; charset=utf-8", body);
        Cgi cgi;
        DataBuffer raw;
        XString value;
        EXPECT_TRUE(cgi->ReadRequest());
        // The pair a=1 and n=0 to n=19999 make 20001, and GetParam gives the last n.
        EXPECT_EQ(cgi->get_NumParams(), 20001);
        EXPECT_TRUE(cgi->GetParam(X("n"), value));
        EXPECT_EQ(str(value), "19999");
        // The body stays available as it was sent, beside the pairs parsed from it.
        EXPECT_TRUE(cgi->GetRawPostData(raw));
        EXPECT_EQ(str(raw), body);
    }
    // By the rule for empty pairs this would make 1000001 of them, and it has to be refused. The
    // 75001 pairs of ReadsInTheBackground still have to be accepted.
    Request request("application/x-www-form-urlencoded", std::string(1000000, '&'));
    Cgi cgi;
    EXPECT_FALSE(cgi->ReadRequest());
}

// ---- Files ----

TEST(Cgi, FormsInPiecesOfAnySize) {
    // The content is full of beginnings of a delimiter that come to nothing, such as a line end
    // with --a after it. A reader that holds such bytes back while it compares must put them all
    // into the file, wherever a chunk ends.
    const std::string text = "\r\n--\r\n--a\r\n-\r\r\n";
    // A part with an empty file name is a parameter, not a file. The last name closes its quotes
    // and adds a filename* parameter, which wins over filename and gives ä. The password is split
    // into two literals because the c of cret would otherwise count as a digit of the escape \xA9.
    const std::string body = file("f", "a.txt", text) +
                             field("password",
                                   "s\xC3\xA9"
                                   "cret") +
                             file("g", "", "no file") + file("h", "empty", "") +
                             file("i", "a\"; filename*=\"UTF-8''%C3%A4", "1") + kEnd;
    const std::string types[] = {kForm, "Multipart/Form-Data; Boundary = \"b\"", kForm + "; charset=utf-8",
                                 "multipart/form-data; boundary=\"b\"; charset=utf-8"};
    for (int chunk : {1, 2, 3, 5, 0, 65536}) {
        for (bool streams : {false, true}) {
            SCOPED_TRACE(chunk);
            TempDir dir;
            // The chunk sizes give the indexes 1, 2, 3, 1, 0 and 0, so each spelling of the type
            // is used. The body comes seven bytes at a time, except for the largest chunk, which
            // finds all of it at once.
            Request request(types[chunk % 4], body, chunk == 65536 ? body.size() : 7);
            Cgi cgi;
            cgi->put_ReadChunkSize(chunk);
            cgi->put_StreamToUploadDir(streams);
            cgi->put_UploadDir(X(dir.dir()));
            ASSERT_TRUE(cgi->ReadRequest()) << cgi.log();
            EXPECT_EQ(cgi.log().find("cret"), std::string::npos);
            EXPECT_EQ(cgi.files(), "f:a.txt=" + text + "|h:empty=|i:\xC3\xA4=1|");
            EXPECT_EQ(cgi.params(),
                      "password=s\xC3\xA9"
                      "cret|g=no file|");
            // A streamed file is in the folder already and can't be saved again. Without
            // streaming, this call is what writes a.txt.
            EXPECT_EQ(cgi->SaveNthToUploadDir(0), !streams);
            EXPECT_EQ(TempDir::read(dir.path("a.txt")), text);
        }
    }
}

TEST(Cgi, NamesStayInTheUploadFolder) {
    const std::string longName = std::string(2047, 'x') + "/../../escaped";
    // Only what follows the last slash or backslash counts, and that is cut after decoding:
    // =2E=2E=2Fq means ../q and is stored as q. Nothing usable is left of a name that ends in . or
    // .. as its last part. The name "folder" would do, but a directory has it. Windows allows no
    // quotes in file names, so U+F022 takes their place there.
    const struct {
        std::string name;
        const char* stored;  // null: refused
    } cases[] = {
        {"C:\\docs\\a.txt", "a.txt"},
        {"../../escaped", "escaped"},
        {"/etc/passwd", "passwd"},
        {"..\\../b", "b"},
        {"a \\\"q\\\"; b", kIsWindows ? "a \uF022q\uF022; b" : "a \"q\"; b"},
        {longName, "escaped"},
        {"..", nullptr},
        {"a/..", nullptr},
        {"x\\.", nullptr},
        {"folder", nullptr},
        {"=?utf-8?Q?=2E=2E=2Fq?=", "q"},
    };
    for (const auto& c : cases) {
        // Road 0 reads into memory and saves afterwards, road 1 streams while it reads, and road 2
        // takes the body from a file, as a host would hand it over. All three have to treat a name
        // alike.
        for (int road = 0; road < 3; ++road) {
            SCOPED_TRACE(c.name.substr(0, 50) + std::to_string(road));
            TempDir dir;
            fs::create_directories(dir.path("up/folder"));
            const std::string body = file("f", c.name, "content") + kEnd;
            Request request(kForm, body);
            Cgi cgi;
            cgi->put_UploadDir(X(dir.path("up")));
            cgi->put_StreamToUploadDir(road != 0);
            bool ok;
            if (road == 2) {
                ok = cgi->TestConsumeAspUpload(X(dir.write("body", body)));
            } else {
                ok = cgi->ReadRequest() && (road == 1 || cgi->SaveNthToUploadDir(0));
            }
            EXPECT_EQ(ok, c.stored != nullptr);
            // The name "folder" fails for another cause, since the name itself is allowed.
            EXPECT_EQ(cgi.log().find("cause: No uploaded file can have that name.") != std::string::npos,
                      !c.stored && c.name != "folder")
                << cgi.log();
            // Road 2 leaves its input beside the upload folder. Without it the listing is the same
            // for all roads; on the others there is nothing to remove.
            fs::remove(dir.path("body"));
            std::string files;
            // The walk starts above the upload folder and joins the paths without a separator, so
            // a file beside the folder or a second one in it breaks the comparison.
            for (const auto& entry : fs::recursive_directory_iterator(dir.dir())) {
                if (!entry.is_directory()) files += entry.path().generic_string();
            }
            EXPECT_EQ(files, c.stored ? dir.path("up/") + c.stored : "");
            XString told;
            // The name told afterwards is the stored one, not the one that was sent.
            EXPECT_TRUE(!c.stored || (cgi->GetUploadFilename(0, told) && str(told) == c.stored)) << str(told);
            EXPECT_TRUE(fs::is_directory(dir.path("up/folder")));
        }
    }
}

TEST(Cgi, OnlyWholeFilesGetIntoTheUploadFolder) {
    const std::string body = file("f", "a", "content") + kEnd;
    // The last ten bytes are the t of content, a line end and the closing --b-- with its own, so
    // the cut falls inside the file's data.
    for (size_t missing : {0, 10}) {
        for (const char* old : {"", "old"}) {
            const TempDir dir;
            if (*old) dir.write("a", old);
            Request request("POST", kForm, body.substr(0, body.size() - missing), body.size());
            Cgi cgi;
            cgi->put_UploadDir(X(dir.dir()));
            cgi->put_StreamToUploadDir(true);
            EXPECT_EQ(cgi->ReadRequest(), missing == 0);
            EXPECT_EQ(fs::exists(dir.path("a")), missing == 0 || *old);
            // After a cut-off upload a file that was there keeps its old content, so the new one
            // may take its place only once it is whole.
            EXPECT_EQ(TempDir::read(dir.path("a")), missing == 0 ? "content" : old);
            // Counting the entries shows that no partly written file stays behind under another
            // name.
            EXPECT_EQ(std::distance(fs::directory_iterator(dir.dir()), {}), missing == 0 || *old);
            EXPECT_EQ(cgi.log().find("numBytesMissing: 10") != std::string::npos, missing != 0) << cgi.log();
            // An input that ends early is no failed system call, so no errno belongs in the log.
            EXPECT_EQ(cgi.log().find("errno"), std::string::npos) << cgi.log();
        }
    }
}

TEST(Cgi, AnUploadIsNeverWrittenThroughALink) {
    if (kIsWindows) return;  // Wine makes no links
    const std::string body = file("f", "a", "content") + kEnd;
    // The link up/a leads to a file, to a path where nothing is, to a directory and to a device.
    for (const std::string target : {"old", "nothing", "folder", "/dev/null"}) {
        for (int road = 0; road < 4; ++road) {  // the last one is cut off
            SCOPED_TRACE(target + std::to_string(road));
            const TempDir dir;
            fs::create_directories(dir.path("up"));
            fs::create_directories(dir.path("folder"));
            dir.write("old", "old");
            fs::create_symlink(target[0] == '/' ? target : dir.path(target), dir.path("up/a"));
            Request request("POST", kForm, body.substr(0, body.size() - (road == 3 ? 10 : 0)), body.size());
            Cgi cgi;
            cgi->put_UploadDir(X(dir.path("up")));
            cgi->put_StreamToUploadDir(road != 0);
            const bool ok = road == 2 ? cgi->TestConsumeAspUpload(X(dir.write("body", body)))
                                      : cgi->ReadRequest() && (road != 0 || cgi->SaveNthToUploadDir(0));
            // An upload replaces the link itself if that leads to a plain file or to nothing, and
            // what it points to stays as it was. A directory or a device behind the link makes the
            // upload fail.
            const bool takesPlace = road != 3 && (target == "old" || target == "nothing");
            EXPECT_EQ(ok, takesPlace) << cgi.log();
            EXPECT_EQ(TempDir::read(dir.path("old")), "old");
            EXPECT_FALSE(fs::exists(dir.path("nothing")));
            // The link to nothing is gone even after the cut-off upload, while the others stay
            // unless a whole file has replaced them.
            EXPECT_EQ(fs::is_symlink(dir.path("up/a")), !takesPlace && target != "nothing");
            EXPECT_EQ(TempDir::read(dir.path("up/a")) == "content", takesPlace);
        }
    }
}

TEST(Cgi, FilesOfOneRequestDontReplaceEachOther) {
    const std::string body = file("f", "image.jpg", "1") + file("g", "image.jpg", "2") + file("h", "image-2.jpg", "3") +
                             file("i", "b", "4") + file("j", "b", "5") + kEnd;
    for (bool hostHasRead : {false, true}) {
        // The body for the host's road lies in a folder of its own, so it can't clash with an
        // upload.
        const TempDir dir, other;
        Request request(kForm, body);
        Cgi cgi;
        cgi->put_UploadDir(X(dir.dir()));
        cgi->put_StreamToUploadDir(true);
        EXPECT_TRUE(hostHasRead ? cgi->TestConsumeAspUpload(X(other.write("body", body))) : cgi->ReadRequest());
        // The number goes in front of the extension, and one count runs through the whole request:
        // the three clashes take 2, 3 and 4, which is why the second b becomes b-4. The third file
        // clashes with the name that was made up for the second.
        EXPECT_EQ(cgi.files(), "f:image.jpg=1|g:image-2.jpg=2|h:image-2-3.jpg=3|i:b=4|j:b-4=5|");
    }
}

TEST(Cgi, LimitsAndDiscardedFiles) {
    const std::string body = "--b\r\nContent-Disposition: form-data; name=f; filename=a\r\n\r\n";
    // The limit of 1 is compared in whole kilobytes: 2047 / 1024 is 1 and passes, 2048 / 1024 is 2
    // and doesn't.
    for (size_t size : {2047, 2048}) {
        // The 9 is the line end after the content and the seven bytes of kEnd, so the form has
        // exactly the wanted size.
        const std::string whole = body + std::string(size - body.size() - 9, 'x') + "\r\n" + kEnd;
        ASSERT_EQ(whole.size(), size);
        Request request(kForm, whole);
        Cgi cgi;
        cgi->put_SizeLimitKB(1);
        cgi->put_StreamToUploadDir(true);
        cgi->put_UploadDir(X("<NULL>"));
        EXPECT_EQ(cgi->ReadRequest(), size == 2047);
        EXPECT_EQ(cgi->get_NumUploadFiles(), size == 2047);
        // This tells the outcome of a blocking read as well.
        EXPECT_EQ(cgi->get_AsyncSuccess(), size == 2047);
        // Both a file that was dropped and an index without a file have the size 0.
        EXPECT_EQ(cgi->GetUploadSize(0), 0);
    }
    // The form is complete apart from this, so its header line of 70000 letters is what gets it
    // refused.
    Request request(kForm, "--b\r\nx: " + std::string(70000, 'y') + "\r\n\r\n\r\n" + kEnd);
    Cgi cgi;
    EXPECT_FALSE(cgi->ReadRequest());
}

TEST(Cgi, FormsThatTheHostHasRead) {
    // The blanks around f are trimmed from the field name. The value of q is decoded in two steps:
    // =E9 gives the byte E9, which windows-1252 makes an é.
    const std::string parts =
        file(" f ", "a.txt", "one\r\ntwo") + field("n", "v") +
        "--b\r\nContent-Disposition: form-data; name=q\r\nContent-Type: text/plain; charset=windows-1252"
        "\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n=E9\r\n" +
        kEnd;
    std::string unixEnds;
    for (char c : parts) {
        if (c != '\r') unixEnds += c;
    }
    // A host may hand over the form with bare \n line ends, or below a header of its own with text
    // before and after the parts. Line ends inside a file stay as they came.
    for (const std::string& body :
         {parts, unixEnds, "Content-Type: " + kForm + "\r\n\r\npreamble\r\n" + parts + "epilogue"}) {
        TempDir dir;
        Cgi cgi;
        EXPECT_TRUE(cgi->TestConsumeAspUpload(X(dir.write("body", body))));
        EXPECT_EQ(cgi.files(), body == unixEnds ? "f:a.txt=one\ntwo|" : "f:a.txt=one\r\ntwo|");
        EXPECT_EQ(cgi.params(), "n=v|q=\xC3\xA9|");
    }
    // The first cut takes away the closing delimiter with the line end before it. The second
    // leaves "one\r\nt" as the last of the input.
    for (const size_t cutOff : {size_t{9}, parts.size() - parts.find("two") - 1}) {
        TempDir dir;
        EXPECT_FALSE(Cgi()->TestConsumeAspUpload(X(dir.write("body", parts.substr(0, parts.size() - cutOff)))));
    }
    Cgi cgi;
    DataBuffer nothing;
    // No data at all is accepted, and the request counts as a POST although no Request has set a
    // method.
    EXPECT_TRUE(cgi->ConsumeAsp(nothing));
    EXPECT_TRUE(cgi->IsPost());
}

// ---- In the background ----

bool waitFor(const Cgi& cgi) {
    return waitUntil([&] { return !cgi->get_AsyncInProgress(); });
}

TEST(Cgi, ReadsInTheBackground) {
    std::string form = file("f", "a", std::string(300000, 'x')) + kEnd;
    // It takes 75000 rounds of four bytes after the first three to reach 300000, which makes
    // 300003 bytes and 75001 pairs.
    std::string pairs = "a=1";
    while (pairs.size() < 300000) pairs += "&b=2";
    for (bool isForm : {true, false}) {
        Request request(isForm ? kForm : "application/x-www-form-urlencoded", isForm ? form : pairs);
        Cgi cgi;
        ASSERT_TRUE(cgi->AsyncReadRequest());
        // The loop below asks for names while the thread adds them, so getters and reader must be
        // able to run side by side. As long as there are no parameters the index is -1, which has
        // to be harmless.
        XString name;
        while (cgi->get_AsyncInProgress()) cgi->GetParamName(cgi->get_NumParams() - 1, name);
        EXPECT_TRUE(cgi->get_AsyncSuccess());
        EXPECT_EQ(cgi->get_NumUploadFiles(), isForm);
        EXPECT_EQ(cgi->get_NumParams(), isForm ? 0 : 75001);
        // The count covers a body of pairs; a form leaves it at 0.
        EXPECT_EQ(cgi->get_AsyncBytesRead(), isForm ? 0 : static_cast<int>(pairs.size()));
    }
}

TEST(Cgi, StopsInTheBackground) {
    const std::string endless(3000000, 'x');
    for (const std::string& type : {kForm, std::string("text/plain")}) {
        // The request claims far more bytes than are sent, so the read fails even if the abort
        // comes late.
        Request request("POST", type, type == kForm ? file("f", "a", endless) : endless, 100000000);
        Cgi cgi;
        cgi->AbortAsync();  // nothing to stop yet
        ASSERT_TRUE(cgi->AsyncReadRequest());
        // One object runs one read at a time, so a second start is refused while the first goes
        // on.
        EXPECT_FALSE(cgi->AsyncReadRequest());
        cgi->AbortAsync();
        EXPECT_TRUE(waitFor(cgi));
        EXPECT_FALSE(cgi->get_AsyncSuccess());
    }
    // The thread keeps the object alive.
    Request request("text/plain", endless);
    ClsCgi* cgi = ClsCgi::createNewCls();
    ASSERT_TRUE(cgi->AsyncReadRequest());
    // This extra reference lets the test ask the object until the read is over, and the last
    // deleteSelf gives it back. The one in between drops the creator's reference while the thread
    // may still be reading.
    cgi->incRefCount();
    cgi->deleteSelf();
    EXPECT_TRUE(waitUntil([&] { return !cgi->get_AsyncInProgress(); }));
    cgi->deleteSelf();
}

TEST(Cgi, SurvivesDamagedForms) {
    const std::string good = file("f", "a.txt", "text\r\n--c") + field("n", "v") + file("f", "..", "x") + kEnd;
    // These are the marks the form reader looks for. The zero byte needs the constructor with a
    // count, since "\0" as a literal would make an empty string.
    Mutations damaged(4000,
                      {"\r\n", "--b", "--", "\r\n\r\n", "\"", ";", "=", std::string(1, '\0'), "filename=", "boundary"});
    while (damaged.next()) {
        const std::string body = damaged.copyOf(good);
        // Some rounds claim a length that needn't fit the body. The + 1 avoids 0, for which
        // Request would set no length at all.
        const size_t length = damaged.below(3) ? body.size() : damaged.below(body.size() + 1) + 1;
        Request request("POST", kForm, body, length);
        Cgi cgi;
        cgi->put_ReadChunkSize(static_cast<int>(damaged.below(40)));
        // The results are ignored, as a damaged form may be accepted or refused; what counts is
        // that the reader comes back from each.
        cgi->ReadRequest();
        DataBuffer whole;
        whole.append(body.data(), static_cast<unsigned int>(body.size()));
        // The same bytes go through the host's road on the same object, so it also has to cope
        // with what the first read left behind.
        cgi->ConsumeAsp(whole);
    }
}

}  // namespace
