// The examples as a newcomer runs them: once right, and then with the usual mistakes, which the error text must name.
#include <gtest/gtest.h>

#include "http/TlsFront.h"
#include "peers/Aiosmtpd.h"
#include "peers/Dovecot.h"
#include "peers/ScriptedServer.h"
#include "peers/SshServer.h"
#include "support/Command.h"

namespace {

using std::string;

// Runs the example programs through the shell in a folder of the test's own. A test sets password
// and trusting, which run hands over in the environment, and then looks at the exit code and the
// output. The usual pattern is one run that works, followed by one change at a time that must
// fail.
class SlowExamplesPeer : public testing::Test {
  protected:
    // In the test's folder; `output` gets all that it printed.
    int shell(const string& command) {
        output.clear();
        // The parentheses make 2>&1 cover every part of a compound command, not just the last.
        return runCommand("cd " + dir.dir() + " && (" + command + ") 2>&1", &output);
    }
    int run(const string& example) {
        // The shell joins the quoted prefix and the first word of example into one program path.
        // The rest is shell text too, so an argument may be quoted or redirected; a password must
        // not contain a single quote.
        return shell((trusting ? "SSL_CERT_FILE=" + ca.root().certFile : "") + " PASSWORD='" + password +
                     "' '" EXAMPLE_PREFIX "'" + example);
    }
    // Searches whatever output holds. Some tests put there what a server received, to check it in
    // the same way.
    testing::AssertionResult printed(const string& text) const {
        return output.find(text) != string::npos ? testing::AssertionSuccess() : testing::AssertionFailure() << output;
    }
    testing::AssertionResult fails(const string& example, const string& reason) {
        // Exactly 1, the code for a mistake the example noticed. A program the shell can't find
        // gives 127 and doesn't count.
        if (run(example) != 1) return testing::AssertionFailure() << "didn't fail: " << output;
        return printed(reason);
    }
    void writePfx() {
        // Also the password that the next run hands over, so the file opens unless a test changes
        // it in between.
        password = "secret";
        dir.write("me.pfx", ca.rsaLeaf().pfx(password));
    }

    TestCa& ca = TestCa::shared();
    const TempDir dir;
    string password, output;
    // When false, SSL_CERT_FILE isn't set, so the example doesn't learn of the test's root and
    // must reject the server.
    bool trusting = true;
};

TEST_F(SlowExamplesPeer, Download) {
    const string content(300000, 'x');
    const ScriptedServer back(
        ScriptedServer::httpResponses({"HTTP/1.1 200 OK\r\nContent-Length: 300000\r\n\r\n" + content}));
    const TlsFront server(back);
    ASSERT_EQ(run("download " + server.url("/file") + " got"), 0) << output;
    EXPECT_TRUE(printed("100 %"));
    // Compared inside EXPECT_TRUE, so a failure doesn't print 300000 characters twice.
    EXPECT_TRUE(TempDir::read(dir.path("got")) == content);

    EXPECT_TRUE(fails("download https://127.0.0.1:1/ got", "refused"));
    EXPECT_TRUE(fails("download " + server.url("/file") + " no/place", "No such file"));
    trusting = false;
    EXPECT_TRUE(fails("download " + server.url("/file") + " got", "trusted"));
    // Calls the shell directly, because run can only set the variable to the test's root or leave
    // it out. Here it names a directory.
    shell("SSL_CERT_FILE=. '" EXAMPLE_PREFIX "download' " + server.url("/file") + " got");
    EXPECT_TRUE(printed("No roots of the system are in use: .: Is a directory."));
}

TEST_F(SlowExamplesPeer, Rest) {
    const ScriptedServer back(ScriptedServer::httpResponses({"HTTP/1.1 201 Created\r\nContent-Length: 2\r\n\r\n{}"}));
    const TlsFront server(back);
    password = "token";
    ASSERT_EQ(run("rest " + server.url("/notes") + " größer"), 0) << output;
    EXPECT_EQ(output, "201 {}\n");
    // The password has to arrive as the bearer token, and the argument inside the JSON with its
    // umlauts intact.
    output = back.received();
    EXPECT_TRUE(printed("Authorization: Bearer token\r\n"));
    EXPECT_TRUE(printed(R"({"note":{"text":"größer"}})"));

    trusting = false;
    EXPECT_TRUE(fails("rest " + server.url("/notes") + " x", "trusted"));
}

TEST_F(SlowExamplesPeer, Zip) {
    dir.write("größer.txt", "text");
    shell("mkdir -p folder/in && echo more >folder/in/it");
    password = "secret";
    ASSERT_EQ(run("zip a.zip größer.txt folder/"), 0) << output;
    // Another program must be able to open the archive, including the file that only the folder's
    // name brought in. "text" has no line end, so the two contents run together.
    EXPECT_EQ(shell("7z x -so -psecret a.zip größer.txt folder/in/it"), 0);
    EXPECT_EQ(output, "textmore\n");

    EXPECT_TRUE(fails("zip a.zip missing.txt", "missing.txt"));
    password = "";
    // Without its first letter the word matches in either case.
    EXPECT_TRUE(fails("zip a.zip größer.txt", "assword"));
}

TEST_F(SlowExamplesPeer, Encrypt) {
    dir.write("plain", "text");
    password = "größer";
    ASSERT_EQ(run("encrypt plain secret"), 0) << output;
    // Decrypts with another library, which pins the file's layout: 16 bytes of salt, 12 of IV, 16
    // of tag, then the data. AESGCM wants the tag behind the data, hence data + tag. The last
    // parenthesis closes the raw string, not the Python call.
    dir.write("open.py", R"(
import hashlib
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
salt, iv, tag, data = (open('secret', 'rb').read()[a:b] for a, b in ((0, 16), (16, 28), (28, 44), (44, None)))
print(AESGCM(hashlib.pbkdf2_hmac('sha256', 'größer'.encode(), salt, 600000, 32)).decrypt(iv, data + tag, None)))");
    shell("/usr/bin/python3 open.py");
    EXPECT_EQ(output, "b'text'\n");
    EXPECT_EQ(run("encrypt -d secret back"), 0) << output;
    EXPECT_EQ(TempDir::read(dir.path("back")), "text");

    password = "wrong";
    // GCM reports a single failure whichever of them was wrong, so the message has to name them
    // all.
    EXPECT_TRUE(fails("encrypt -d secret back", "The key or password, the IV or the authentication tag is wrong"));
}

TEST_F(SlowExamplesPeer, SignPdf) {
    writePfx();
    ASSERT_EQ(run("sign_pdf me.pfx '" LETTER "' signed.pdf"), 0) << output;
    shell("pdfsig signed.pdf");
    EXPECT_TRUE(printed("Signature is Valid"));

    EXPECT_TRUE(fails("sign_pdf me.pfx missing.pdf signed.pdf", "missing.pdf"));
    // The file keeps its password; only the one handed over changes.
    password = "wrong";
    EXPECT_TRUE(fails("sign_pdf me.pfx '" LETTER "' signed.pdf", "assword"));
}

TEST_F(SlowExamplesPeer, Jwt) {
    const TestCert& me = ca.rsaLeaf();
    // The redirection is part of the shell command, so the token goes to a file and output stays
    // free for errors.
    ASSERT_EQ(run("jwt " + me.keyFile + " jo >token"), 0) << output;
    // Makes the public key from the private one and lets another library verify the signature
    // before it prints the subject.
    shell("openssl pkey -pubout -out key -in " + me.keyFile +
          " && /usr/bin/python3 -c \"import jwt; print(jwt.decode(open('token').read().strip(), open('key').read(), "
          "['RS256'])['sub'])\"");
    EXPECT_EQ(output, "jo\n");

    EXPECT_TRUE(fails("jwt missing.pem jo", "missing.pem"));
}

TEST_F(SlowExamplesPeer, SignXml) {
    writePfx();
    // The pound sign is the single byte A3 here, which isn't valid UTF-8, so the example must heed
    // the declared encoding.
    dir.write(
        "in.xml",
        "<?xml version='1.0' encoding='iso-8859-1'?>\n<invoice xmlns='urn:x'>\n  <sum>1 \xA3</sum>\n</invoice>\n");
    ASSERT_EQ(run("sign_xml me.pfx in.xml signed.xml"), 0) << output;
    // Only the root is trusted. The intermediate is merely supplied, so that a chain from the
    // signer to the root can be built.
    EXPECT_EQ(shell("xmlsec1 --verify --trusted-pem " + ca.root().certFile + " --untrusted-pem " +
                    ca.intermediate().certFile + " signed.xml"),
              0)
        << output;

    EXPECT_TRUE(fails("sign_xml me.pfx missing.xml signed.xml", "missing.xml"));
}

TEST_F(SlowExamplesPeer, SendMail) {
    const Aiosmtpd server;
    const string example = "send_mail 127.0.0.1 " + std::to_string(server.port()) + " user a@x.test b@x.test ";
    dir.write("file.txt", "text");
    password = "secret-pw";
    ASSERT_EQ(run(example + "file.txt"), 0) << output;
    // Joined so that one loop can search the envelope and the message.
    output = server.envelope(0) + server.message(0);
    for (const char* part : {"tls ", " a@x.test b@x.test", "file.txt"}) EXPECT_TRUE(printed(part));

    EXPECT_TRUE(fails(example + "missing.txt", "missing.txt"));
    password = "wrong";
    EXPECT_TRUE(fails(example + "file.txt", "credentials invalid"));
    trusting = false;
    EXPECT_TRUE(fails(example + "file.txt", "trusted"));
}

TEST_F(SlowExamplesPeer, Sftp) {
    SshServer server;
    const string hostKey = server.addHostKey("ed25519");
    ASSERT_TRUE(server.start());
    shell("ssh-keygen -l -E md5 -f " + hostKey);
    // "MD5:" and 16 bytes as hex pairs with 15 colons between them: 4 + 32 + 15 = 51 characters.
    const string fingerprint = output.substr(output.find("MD5:"), 51);
    const string where = "sftp 127.0.0.1 " + std::to_string(server.port()) + " ";
    const string login = where + fingerprint + " " + SshServer::kUser;
    dir.write("file", "text");
    password = SshServer::kPassword;
    ASSERT_EQ(run(login + " file there"), 0) << output;
    EXPECT_EQ(server.read("there"), "text");

    EXPECT_TRUE(fails(login + " missing there", "missing"));
    // Too short to be the fingerprint of any key, so the server must be turned down.
    EXPECT_TRUE(fails(where + "00 tester file there", "another key"));
    password = "wrong";
    EXPECT_TRUE(fails(login + " file there", "assword"));
}

TEST_F(SlowExamplesPeer, ReadMail) {
    Dovecot server;
    // A skip inside the server's constructor only leaves the constructor, so the test has to stop
    // by itself.
    if (IsSkipped()) return;
    const string example = "read_mail 127.0.0.1 " + std::to_string(server.imapTlsPort()) + " " + Dovecot::kUser;
    password = Dovecot::kPassword;
    // The mailbox is still empty, which is no error.
    EXPECT_EQ(run(example), 0) << output;
    server.deliver("From: Jo <jo@example.test>\r\nSubject: =?utf-8?q?gr=C3=B6=C3=9Fer?=\r\n\r\nHello\r\n");
    EXPECT_EQ(run(example), 0);
    // The subject was sent in encoded form and must be printed decoded.
    EXPECT_EQ(output, "jo@example.test: größer\n");

    password = "wrong";
    EXPECT_TRUE(fails(example, "Authentication failed"));
    trusting = false;
    EXPECT_TRUE(fails(example, "trusted"));
}

}  // namespace
