// Which TLS servers each class talks to when nobody has set anything, and what lets it talk to others.
#include <gtest/gtest.h>

#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "peers/TestCa.h"
#include "support/Command.h"
#include "zelvane/ZvAtomU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCertU.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvFtp2U.h"
#include "zelvane/ZvGlobalU.h"
#include "zelvane/ZvHttpU.h"
#include "zelvane/ZvImapU.h"
#include "zelvane/ZvMhtU.h"
#include "zelvane/ZvOAuth2U.h"
#include "zelvane/ZvPrivateKeyU.h"
#include "zelvane/ZvRadiZivU.h"
#include "zelvane/ZvRestU.h"
#include "zelvane/ZvRssU.h"
#include "zelvane/ZvSocketU.h"
#include "zelvane/ZvSpiderU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUploadU.h"

namespace {

using std::string;

struct Text : ZvString {
    explicit Text(const string& utf8) { setStringUtf8(utf8.c_str()); }
    operator const uint16_t*() const { return getUtf16(); }
};

// Speaks TLS with one certificate on each of its ports, and hands on what comes to the plain servers behind it.
class TlsRelay : public PeerServer {
  public:
    TlsRelay(const std::vector<const TestCert*>& certs, const std::vector<int>& backPorts) {
        write("relay.py", R"py(
import socket, ssl, sys, threading
def pump(source, sink):
    try:
        while data := source.recv(65536): sink.sendall(data)
        sink.shutdown(socket.SHUT_WR)
    except OSError: pass
def serve(plain, context, back):
    try:
        with context.wrap_socket(plain, server_side=True) as client, socket.create_connection(("127.0.0.1", back)) as server:
            threading.Thread(target=pump, args=(server, client), daemon=True).start()
            pump(client, server)
    except OSError: pass
def listen(port, cert, key, back):
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(cert, key)
    listener = socket.create_server(("127.0.0.1", int(port)))
    def run():
        while True: threading.Thread(target=serve, args=(listener.accept()[0], context, int(back)), daemon=True).start()
    return threading.Thread(target=run)
for thread in [listen(*row.split(",")) for row in sys.argv[1:]]: thread.start()
print("ready", flush=True)
)py");
        string command = "/usr/bin/python3 relay.py";
        for (const TestCert* cert : certs)
            for (const int back : backPorts)
                command += " " + std::to_string(port(++m_numPorts)) + "," + cert->chainFile + "," + cert->keyFile +
                           "," + std::to_string(back);
        EXPECT_TRUE(start(command, "ready"));
    }

  private:
    int m_numPorts = 0;
};

// What the application does to reach a server whose certificate doesn't pass.
enum Way { kNothing, kProperty, kOption, kGlobalOption, kPin, kNumWays };

struct Attempt {
    int port;
    Way way;
    string pin;

    string url(const string& path = "/") const { return "https://127.0.0.1:" + std::to_string(port) + path; }
};

template <class Object>
auto setProperty(Object& object, int) -> decltype(object.put_RequireSslCertVerify(false)) {
    object.put_RequireSslCertVerify(false);
}
template <class Object>
auto setOption(Object& object, int) -> decltype(object.put_UncommonOptions(nullptr)) {
    object.put_UncommonOptions(zvText(u"NoSslCertVerify"));
}
template <class Object>
auto setPin(Object& object, const Text& pin, int) -> decltype(object.put_TlsPinSet(nullptr)) {
    object.put_TlsPinSet(pin);
}
bool lacksWay = false;  // the class has no such member
template <class Object>
void setProperty(Object&, long) {
    lacksWay = true;
}
template <class Object>
void setOption(Object&, long) {
    lacksWay = true;
}
template <class Object>
void setPin(Object&, const Text&, long) {
    lacksWay = true;
}

template <class Object>
struct Ready : Object {
    explicit Ready(const Attempt& attempt) {
        if (attempt.way == kProperty) setProperty<Object>(*this, 0);
        if (attempt.way == kOption) setOption<Object>(*this, 0);
        if (attempt.way == kPin) setPin<Object>(*this, Text("sha256, base64, " + attempt.pin), 0);
    }
};

const struct {
    const char* name;
    int back;  // which of the plain servers it talks to
    bool (*reaches)(const Attempt&);
} kClasses[] = {
    {"Http", 0,
     [](const Attempt& to) {
         ZvString page;
         return Ready<ZvHttpU>(to).QuickGetStr(Text(to.url()), page);
     }},
    {"Rest", 0, [](const Attempt& to) { return Ready<ZvRestU>(to).Connect(Text("127.0.0.1"), to.port, true, false); }},
    {"Socket", 0,
     [](const Attempt& to) { return Ready<ZvSocketU>(to).Connect(Text("127.0.0.1"), to.port, true, 60000); }},
    {"Upload", 0,
     [](const Attempt& to) {
         Ready<ZvUploadU> upload(to);
         upload.put_Hostname(Text("127.0.0.1"));
         upload.put_Port(to.port);
         upload.put_Ssl(true);
         return upload.BlockingUpload();
     }},
    {"Spider", 0,
     [](const Attempt& to) {
         Ready<ZvSpiderU> spider(to);
         spider.Initialize(Text(to.url()));
         spider.AddUnspidered(Text(to.url()));
         return spider.CrawlNext();
     }},
    {"Rss", 0, [](const Attempt& to) { return Ready<ZvRssU>(to).DownloadRss(Text(to.url())); }},
    {"Atom", 0, [](const Attempt& to) { return Ready<ZvAtomU>(to).DownloadAtom(Text(to.url("/feed"))); }},
    {"Mht", 0,
     [](const Attempt& to) {
         ZvString page;
         return Ready<ZvMhtU>(to).GetMHT(Text(to.url()), page);
     }},
    {"OAuth2", 0,
     [](const Attempt& to) {
         Ready<ZvOAuth2U> login(to);
         login.put_TokenEndpoint(Text(to.url("/token")));
         login.put_ClientId(Text("me"));
         login.put_RefreshToken(Text("old"));
         return login.RefreshAccessToken();
     }},
    {"time stamps", 1,
     [](const Attempt& to) {
         Ready<ZvCrypt2U> signer(to);
         ZvCertU cert;
         EXPECT_TRUE(cert.LoadFromFile(Text(TestCa::shared().rsaLeaf().certFile)));
         ZvPrivateKeyU key;
         EXPECT_TRUE(key.LoadPemFile(Text(TestCa::shared().rsaLeaf().keyFile)) && signer.SetSigningCert2(cert, key));
         signer.put_SigningAttributes(Text(
             R"({"contentType":1,"messageDigest":1,"timestampToken":{"enabled":true,"requestTsaCert":true,"tsaUrl":")" +
             to.url("/tsa") + "\"}}"));
         ZvByteData signature;
         return signer.SignString(Text("text"), signature);
     }},
    {"Ftp2", 2,
     [](const Attempt& to) {
         Ready<ZvFtp2U> ftp(to);
         ftp.put_Hostname(Text("127.0.0.1"));
         ftp.put_Port(to.port);
         ftp.put_Ssl(true);
         return ftp.ConnectOnly();
     }},
    {"Imap", 3,
     [](const Attempt& to) {
         Ready<ZvImapU> imap(to);
         imap.put_Port(to.port);
         imap.put_Ssl(true);
         return imap.Connect(Text("127.0.0.1"));
     }},
    {"SMTP", 2,
     [](const Attempt& to) {
         Ready<ZvRadiZivU> mail(to);
         mail.put_SmtpHost(Text("127.0.0.1"));
         mail.put_SmtpPort(to.port);
         mail.put_SmtpSsl(true);
         return mail.VerifySmtpConnection();
     }},
    {"POP3", 4,
     [](const Attempt& to) {
         Ready<ZvRadiZivU> mail(to);
         mail.put_MailHost(Text("127.0.0.1"));
         mail.put_MailPort(to.port);
         mail.put_PopSsl(true);
         return mail.VerifyPopConnection();
     }},
};

ScriptedServer::Script greets(const string& greeting, const string& reply) {
    return [=](Conversation& c) {
        c.send(greeting + "\r\n");
        for (string line; !(line = c.readLine()).empty();)
            c.send((reply.empty() ? line.substr(0, line.find(' ')) + " OK" : reply) + "\r\n");
    };
}

TEST(ServerTrustPeer, EveryClassReachesOnlyTheServerThatItNamed) {
    TestCa& ca = TestCa::shared();
    const auto order = [&](const std::function<void(CertOrder&)>& adjust) {
        CertOrder cert;
        adjust(cert);
        return &ca.issue(cert);
    };
    const std::vector<std::pair<const char*, const TestCert*>> certs = {
        {"good", &ca.ecLeaf()},
        {"self-signed", order([](CertOrder& cert) { cert.selfSigned = true; })},
        {"expired", order([](CertOrder& cert) { cert.notAfter = "20210101000000Z"; })},
        {"wrong name", order([](CertOrder& cert) { cert.altNames = "DNS:other.test,IP:127.0.0.2"; })}};

    const ScriptedServer web([](Conversation& c) {
        for (string request; !(request = c.readHttpMessage()).empty();) {
            const string body = request.find("/token") != string::npos  ? R"({"access_token":"new"})"
                                : request.find("/feed") != string::npos ? "<feed/>"
                                                                        : "<rss/>";
            c.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
        }
    });
    const ScriptedServer ftpAndSmtp(greets("220 hi", "250 ok")), imap(greets("* OK hi", "")),
        pop3(greets("+OK", "+OK"));
    const string authority = ca.url("");
    const std::vector<int> backPorts = {web.port(), std::stoi(authority.substr(authority.rfind(':') + 1)),
                                        ftpAndSmtp.port(), imap.port(), pop3.port()};
    const TlsRelay relay({certs[0].second, certs[1].second, certs[2].second, certs[3].second}, backPorts);

    const ActiveRoot root;
    ZvGlobalU global;
    for (size_t i = 0; i < certs.size(); ++i) {
        Attempt attempt;
        runCommand("openssl pkey -pubout -outform der -in " + certs[i].second->keyFile +
                       " | openssl dgst -sha256 -binary | base64 | tr -d '\\n'",
                   &attempt.pin);
        for (const auto& each : kClasses) {
            attempt.port = relay.port(static_cast<int>(i * backPorts.size()) + each.back + 1);
            for (int way = 0; way < (i == 0 ? 1 : int{kNumWays}); ++way) {
                attempt.way = static_cast<Way>(way);
                if (way == kGlobalOption) global.put_UncommonOptions(zvText(u"NoSslCertVerify"));
                lacksWay = false;
                const bool reached = each.reaches(attempt);
                global.put_UncommonOptions(zvText(u""));
                EXPECT_EQ(reached, i == 0 || (way != kNothing && !lacksWay))
                    << each.name << ", " << certs[i].first << ", way " << way;
            }
        }
    }
}

// TLS tells apart what a plain connection does.
TEST(TlsPeer, ASilentServerIsNoBrokenOne) {
    const ScriptedServer silent([](Conversation&c) { c.stall(); }), closing([](Conversation&c) { c.readLine(); });
    const TlsRelay relay({&TestCa::shared().ecLeaf()}, {silent.port(), closing.port()});
    const char* const kCauses[] = {"cause: Timed out: the other side has sent nothing for 50 milliseconds.",
                                   "cause: The other side has closed the connection."};
    for (const int server : {0, 1}) {
        ZvRestU rest;
        ZvString answer, log;
        rest.put_UncommonOptions(Text("NoSslCertVerify"));
        ASSERT_TRUE(rest.Connect(Text("127.0.0.1"), relay.port(server + 1), true, false));
        if (server == 0) rest.put_IdleTimeoutMs(50);
        EXPECT_FALSE(rest.FullRequestNoBody(Text("GET"), Text("/"), answer));
        rest.LastErrorText(log);
        EXPECT_NE(string(log.getUtf8()).find(kCauses[server]), string::npos) << log.getUtf8();
    }
}

}  // namespace
