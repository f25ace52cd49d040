// The example script behind a real web server.
#include <gtest/gtest.h>

#include <string>

#include "peers/CgiServer.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// --noproxy keeps a proxy set in the environment out of the way, and --max-time ends a request
// that hangs.
std::string curl(const CgiServer& server, const std::string& arguments) {
    std::string answer;
    runCommand("curl -sS --noproxy '*' --max-time 250 " + arguments + " " + server.url(), &answer);
    return answer;
}

TEST(CgiServer, FilesAndFieldsOfABrowser) {
    TempDir dir;
    runCommand("mkdir " + dir.path("up"));
    const CgiServer server(UPLOAD_PROGRAM, "UPLOAD_DIR=" + dir.path("up"));
    ASSERT_TRUE(server.isRunning());
    dir.write("in", "some\r\ntext");
    // A folder in the name sent is dropped, so ../../outside is stored as outside. The backslashes
    // are doubled once for C++ and once for curl, which reads the name as C:\d\w.txt.
    EXPECT_EQ(
        curl(server, "-F 'who=J\xC3\xBCrgen' -F 'a=@" + dir.path("in") + "' -F 'b=@" + dir.path("in") +
                         ";filename=\"../../outside\"' -F 'c=@" + dir.path("in") + ";filename=\"C:\\\\d\\\\w.txt\"'"),
        "who = J\xC3\xBCrgen\nin, 10 bytes\noutside, 10 bytes\nw.txt, 10 bytes\n");
    std::string found;
    // The search starts one level above the upload folder, so a file stored beside it would be
    // listed too.
    runCommand("cd " + dir.dir() + " && find . -type f | sort", &found);
    EXPECT_EQ(found, "./in\n./up/in\n./up/outside\n./up/w.txt\n");
    EXPECT_EQ(TempDir::read(dir.path("up/outside")), "some\r\ntext");

    // In a body of pairs + means a space, and %26 is an & that doesn't separate.
    EXPECT_EQ(curl(server, "-d 'x=1+2&y=%26'"), "x = 1 2\ny = &\n");
    EXPECT_EQ(curl(server, "-G -d q=1"), "q = 1\n");
    EXPECT_EQ(curl(server, "-o /dev/null -w '%{http_code}' -F 'a=@" + dir.path("in") + ";filename=..'"), "400");
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define LIMIT_MEMORY ""  // the sanitizers reserve terabytes
#else
// ulimit counts in units of 1024 bytes, so this is about 59 MB, less than the 80 MB file below. A
// script that held the upload in memory would fail.
#define LIMIT_MEMORY "ulimit -v 60000; "
#endif

TEST(CgiServer, FilesLargerThanTheMemory) {
    TempDir dir;
    const CgiServer server(UPLOAD_PROGRAM, LIMIT_MEMORY "UPLOAD_DIR=" + dir.dir());
    ASSERT_TRUE(server.isRunning());
    // Lines that look like boundaries as well as zeros.
    runCommand("yes -- '--------------------------' | head -c 10000000 > " + dir.path("in") + " && truncate -s 80M " +
               dir.path("in"));
    // truncate's 80M is 80 * 1048576 = 83886080 bytes; what lies beyond the first 10000000 is
    // zeros.
    EXPECT_EQ(curl(server, "-F 'f=@" + dir.path("in") + ";filename=out'"), "out, 83886080 bytes\n");
    EXPECT_EQ(runCommand("cmp " + dir.path("in") + " " + dir.path("out")), 0);
}

}  // namespace
