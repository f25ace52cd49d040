/*
 * Packs a page served by a real nginx into an MHT file, lets Python's email module compare the
 * parts the page refers to with the served files byte for byte, then unpacks the same MHT and
 * compares again. A second test needs no server: it unpacks a message in which a part's name leads
 * through a symbolic link and expects a refusal.
 */
#include <unistd.h>

#include "mail/mht/Packed.h"
#include "peers/PeerServer.h"
#include "support/Command.h"

TEST(SlowMhtPeer, NginxServesPythonReadsAndWeUnpack) {
    PeerServer server;
    server.write(
        "n.conf",
        "daemon off; master_process off; pid n.pid; error_log stderr; events {} http { access_log off; gzip on; "
        "gzip_types *; "
        "client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; "
        "types { text/html html; text/css css; } server { listen 127.0.0.1:{port}; root {dir}; } }");
    server.write("index.html", "<link rel=stylesheet href=s.css><script src=j.js></script><img src='i.png?v=1.2'>");
    server.write("s.css", "a{background:url(b.svg)}");
    // The trailing space, bare LF, CRLF and a byte that is not valid UTF-8 must all survive; any
    // text conversion or line-end change would show here.
    server.write("j.js", "a = 1; \nb = '\xe9';\r\n");
    server.write("b.svg", "<svg>\n</svg>");
    string image = kPng;
    // The square wraps modulo 2^32 from i = 65536 on, which is well defined because i is unsigned.
    for (unsigned int i = 0; i < 100000; ++i) image += static_cast<char>(i * i >> 7);
    server.folder().write("i.png", image);
    ASSERT_TRUE(server.start("{unpacked}/usr/sbin/nginx -p {dir} -c n.conf"));

    TempDir dir;
    ClsMht mht;
    ASSERT_TRUE(mht.GetAndSaveMHT(X("http://" + server.address()), X(dir.path("a.mht")), nullptr));
    dir.write(
        "judge.py",
        "import email, re, sys\npage, *rest = email.message_from_bytes(open('a.mht', 'rb').read()).get_payload()\n"
        "parts = {part['Content-Location']: part for part in rest}\n"
        "for url in re.findall(r'http://[^\\'\")]*', page.get_payload(decode=True).decode()):\n"
        "    name = parts[url].get_filename()\n"
        "    print(name, parts[url].get_payload(decode=True) == open(sys.argv[1] + name, 'rb').read())\n");
    string output;
    runCommand("cd " + dir.dir() + " && python3 judge.py " + server.path("") + " 2>&1", &output);
    // A URL without a matching part raises KeyError, and its traceback arrives through 2>&1 and
    // breaks the comparison. s.css has no line because its rules are inlined in the page, which
    // also puts b.svg first.
    EXPECT_EQ(output, "b.svg True\nj.js True\ni.png True\n");

    ASSERT_TRUE(mht.UnpackMHT(X(dir.path("a.mht")), X(dir.path("out")), X("a.html"), X("")));
    for (const string name : {"i.png", "b.svg", "j.js"}) {
        EXPECT_TRUE(TempDir::read(dir.path("out/html_parts/" + name)) == TempDir::read(server.path(name))) << name;
        EXPECT_TRUE(has(TempDir::read(dir.path("out/a.html")), "html_parts/" + name));
    }
}

TEST(MhtUnpackOnPosix, NoPartGoesThroughALink) {
    TempDir dir, outside;
    ASSERT_EQ(symlink(outside.dir().c_str(), dir.path("link").c_str()), 0);
    ClsMht mht;
    mht.put_UnpackDirect(true);
    EXPECT_FALSE(
        mht.UnpackMHTString(X("Content-Type: multipart/related; boundary=B\n\n--B\nContent-Type: text/html\n\nh\n"
                              "--B\nContent-Location: link/x\n\nx\n--B--\n"),
                            X(dir.dir()), X("h"), X("")));
    // The failed call alone proves too little: had the link been followed, x would now exist in
    // the outside folder.
    EXPECT_NE(access(outside.path("x").c_str(), F_OK), 0);
}
