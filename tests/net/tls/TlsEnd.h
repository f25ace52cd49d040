#pragma once

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "core/log/_zvLogger.h"
#include "core/progress/SocketParams.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/SChannelZelvane.h"
#include "peers/TestCa.h"
#include "support/Texts.h"

constexpr unsigned int kPatienceMs = 60000;

using Reason = TlsFailReason;
inline void PrintTo(Reason reason, std::ostream* out) { *out << static_cast<int>(reason); }

// One end of a TLS connection of ours. As a client it takes any server until it is told whom to trust.
struct TlsEnd {
    explicit TlsEnd(const std::string& protocol = "", const std::string& ciphers = "");
    ~TlsEnd() { channel.scCloseSocket(log, true); }  // waits for no peer

    void trust(const TestCert& root);    // and insist on it
    void present(const TestCert& cert);  // as a client
    void serve(const TestCert& cert);    // listens on `port`
    void offer(TlsSessionInfo& session);

    bool connect(int toPort, const std::string& host = "localhost");
    bool accept() {
        ZelvaneSocket client;
        return listener.acceptNextConnection(client, true, kPatienceMs, params, log) &&
               channel.scAcceptConnection(options, client, channel, kPatienceMs, params, log);
    }
    bool send(const std::string& bytes);
    // So many bytes or more; fewer when a receive fails.
    std::string receive(size_t count = SIZE_MAX);
    bool isEchoed(const std::string& bytes) { return send(bytes) && receive(bytes.size()) == bytes; }
    // What `openssl s_server -rev` does with a line.
    bool isReversed() { return send("stressed\n") && receive(9) == "desserts\n"; }

    std::string version() const { return options.m_tlsVersion.getString(); }
    std::string suite() const { return options.m_tlsCipherSuite.getString(); }
    Reason reason() const { return static_cast<Reason>(params.m_connectFailReason); }
    std::string text() const;
    bool logged(const std::string& part) const { return has(text(), part); }

    _clsTls options;
    SChannelZelvane channel;
    SocketParams params{nullptr};
    _zvLogger log;
    ZelvaneSocket listener;
    int port = 0;
};

// Bytes without a pattern of a record's length.
std::string someData(size_t size);

// Every suite of ours, and whether a judge has it. A machine's policy may take suites from them, such as those of DHE;
// what is passed over is printed.
std::set<const TlsCipherSuite*> allSuites();
bool opensslHas(const TlsCipherSuite& suite);
bool gnutlsHas(const TlsCipherSuite& suite);
inline const std::string kGnutlsPriority = "NORMAL:+3DES-CBC:+ARCFOUR-128:+MD5:+SHA256:+SHA384";

// The arguments with which `openssl s_server` and `s_client` present a certificate and its issuer.
std::string opensslCert(const TestCert& cert, const std::string& prefix = "-");
