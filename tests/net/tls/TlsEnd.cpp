/*
 * Sets up and drives one end of a TLS connection for the tests, and asks the openssl and
 * gnutls-cli tools which cipher suites they have. Certificates go from their DER and PEM form into
 * the options for a client, or into the channel for a server, and must be there before the
 * handshake. The calls share `options`, `params` and `log`, from which a test afterwards reads the
 * version, the suite and the reason of a failure.
 */
#include "net/tls/TlsEnd.h"

#include "core/log/LogNull.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/x509/Certificate.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Texts.h"

static ClsRef<Certificate> load(const TestCert& cert) {
    LogNull log;
    const std::string der = cert.der();
    return ClsRef<Certificate>::sharing(
        Certificate::createFromDer2(bytesOf(der), static_cast<unsigned int>(der.size()), nullptr, log));
}

// The repository gets its issuers but for the root.
static ClsRef<Certificate> loadWithKey(const TestCert& cert, SystemCerts& repository) {
    LogNull log;
    // Stops at the certificate that has no issuer: for leaf, intermediate and root it adds the
    // intermediate alone. A client has to learn the root through trust().
    for (const TestCert* above = cert.issuer; above && above->issuer; above = above->issuer) {
        repository.addCertificate(load(*above).get(), log);
    }
    const ClsRef<Certificate> loaded = load(cert);
    Text key(cert.keyPem());
    EXPECT_TRUE(loaded->setPrivateKeyPem(key, log));
    return loaded;
}

TlsEnd::TlsEnd(const std::string& protocol, const std::string& ciphers) {
    options.put_SslProtocol(x(protocol));
    options.put_SslAllowedCiphers(x(ciphers));
    options.put_RequireSslCertVerify(false);
    log.EnterContext("test", false);
}

void TlsEnd::trust(const TestCert& root) {
    options.getSystemCertsPtr()->addCertificate(load(root).get(), log);
    options.put_RequireSslCertVerify(true);
}

void TlsEnd::present(const TestCert& cert) {
    const ClsRef<ClsCert> object(ClsCert::createNewCls());
    object->injectCert(loadWithKey(cert, *options.getSystemCertsPtr()).get(), log);
    EXPECT_TRUE(options.SetSslClientCert(*object));
}

void TlsEnd::serve(const TestCert& cert) {
    const auto issuers = ClsRef<SystemCerts>::sharing(SystemCerts::createNewRcObject());
    SharedCertChain* chain = SharedCertChain::createWithRefcount1(
        ClsCertChain::constructCertChain(loadWithKey(cert, *issuers).get(), *issuers, false, true, log));
    channel.InitializeServer(chain, log);
    // Gives back the reference that createWithRefcount1 left with us, and so must come after
    // InitializeServer has used the chain.
    chain->decRefCount();
    options.put_ClientIpAddress(x("127.0.0.1"));
    // `port` starts as 0, for which the system picks a free port; clients read the field after
    // this call.
    EXPECT_TRUE(listener.listenOnPort(options, port, 8, params, log));
}

void TlsEnd::offer(TlsSessionInfo& session) {
    params.m_resumeTlsSession = true;
    params.m_tlsSessionToResume = &session;
}

// Whatever the host's name, it is on this machine.
bool TlsEnd::connect(int toPort, const std::string& host) {
    if (host == "localhost") return channel.connectImplicitSsl("localhost", toPort, options, kPatienceMs, params, log);
    // The host's name goes into the handshake alone, so certificates for any name can be tried
    // without looking it up.
    ZelvaneSocket socket;
    return socket.connectSocket("127.0.0.1", toPort, options, params, log) &&
           channel.convertToTls(host.c_str(), options, socket, DataBuffer(), kPatienceMs, params, log);
}

bool TlsEnd::send(const std::string& bytes) {
    unsigned int numSent = 0;
    return channel.scSendBytes(bytesOf(bytes), static_cast<unsigned int>(bytes.size()), kPatienceMs, numSent, log,
                               params);
}

std::string TlsEnd::receive(size_t count) {
    DataBuffer out;
    // With the default count of SIZE_MAX this ends only when a receive fails.
    while (out.getSize() < count && channel.scReceiveBytes(out, kPatienceMs, params, log)) {
    }
    return {reinterpret_cast<const char*>(out.getDataSafe4()), out.getSize()};
}

std::string TlsEnd::text() const { return ::logText(log); }

std::string someData(size_t size) {
    std::string data(size, 0);
    // A letter is skipped every 251 bytes: byte 250 is 'q' and byte 251 is 's'. It all repeats
    // after 13 * 251 = 3263 bytes, so byte 16384 is 'r' where byte 0 is 'a'.
    for (size_t i = 0; i < size; ++i) data[i] = static_cast<char>('a' + (i + i / 251) % 26);
    return data;
}

std::set<const TlsCipherSuite*> allSuites() {
    std::set<const TlsCipherSuite*> suites;
    for (unsigned int id = 0; id <= 0xFFFF; ++id) suites.insert(findCipherSuite(id));
    suites.erase(nullptr);
    return suites;
}

// Both list ids as "0xC0,0x2B", but for case and blanks.
static bool isListedBy(const std::string& command, const TlsCipherSuite& suite) {
    static std::map<std::string, std::string> lists;
    static std::set<std::string> told;
    std::string& list = lists[command];
    if (list.empty()) runCommand(command + " | tr -d ' ' | tr A-F a-f", &list);
    // A command that fails would otherwise look like a machine without any suite, and every test
    // would be skipped in silence.
    EXPECT_NE(list.find("0xc0,0x2b"), std::string::npos) << command;
    char id[32];
    snprintf(id, sizeof id, "0x%02x,0x%02x", suite.id >> 8, suite.id & 0xFF);
    if (list.find(id) != std::string::npos) return true;
    const std::string note = command.substr(0, command.find(' ')) + " on this machine lacks " + suite.name;
    if (told.insert(note).second) printf("Skipped: %s\n", note.c_str());
    return false;
}

bool opensslHas(const TlsCipherSuite& suite) { return isListedBy("openssl ciphers -V ALL:@SECLEVEL=0", suite); }

bool gnutlsHas(const TlsCipherSuite& suite) { return isListedBy("gnutls-cli -l --priority " + kGnutlsPriority, suite); }

std::string opensslCert(const TestCert& cert, const std::string& prefix) {
    return " " + prefix + "cert " + cert.certFile + " " + prefix + "key " + cert.keyFile +
           (cert.issuer ? " " + prefix + "cert_chain " + cert.issuer->certFile : "") + " ";
}
