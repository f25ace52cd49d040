#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "support/TempDir.h"

class ScriptedServer;

// A certificate with its key. The files, all PEM, last as long as the authority.
struct TestCert {
    std::string certFile;
    std::string keyFile;               // PKCS#8, not encrypted
    std::string chainFile;             // the certificate, then its issuers but for the root
    std::string serial;                // in hex
    const TestCert* issuer = nullptr;  // null if it has signed itself

    std::string pem() const { return TempDir::read(certFile); }
    std::string keyPem() const { return TempDir::read(keyFile); }
    std::string der() const;
    // The bytes of a PKCS#12 file with the key and the whole chain. `options` go to `openssl pkcs12`.
    std::string pfx(const std::string& password, const std::string& options = "") const;
};

// What a certificate is to say. As it stands: a TLS server and client, and a signer of mail and documents.
struct CertOrder {
    std::string subject = "/O=Test/CN=localhost";
    std::string key = "P-256";  // a curve, "ED25519", "RSA" or "RSA-PSS" (2048 bits), or "RSA:" and the bits
    std::string altNames = "DNS:localhost,IP:127.0.0.1,email:user@example.test";  // may be empty
    // Lines of an `openssl` extension section, which replace the usual ones of the same name.
    std::string extensions;
    bool isCa = false;
    bool withUrls = false;  // names its issuer's OCSP responder, CRL and certificate, which TestCa::url() serves
    std::string notBefore = "20200101000000Z";
    std::string notAfter = "20491231000000Z";
    std::string signOptions = "-md sha256";  // for `openssl ca`
    const TestCert* issuer = nullptr;        // null: the intermediate
    bool selfSigned = false;
};

// For the length of a scope, all TLS clients of the process trust this root, and no other. Without one they refuse the
// servers of these tests; where TLS isn't what a test is about, put_RequireSslCertVerify(false) will do, too.
class ActiveRoot {
  public:
    ActiveRoot();  // that of TestCa::shared()
    explicit ActiveRoot(const TestCert& root);
    ActiveRoot(const ActiveRoot&) = delete;
    ~ActiveRoot();
};

// A small certificate authority, made with `openssl`: a root, an intermediate, and whatever a test orders. Everything
// is made on first use, and no two certificates of a test program have the same key. RSA keys are slow to make, so
// they are kept in build/ for the next run. A command that fails, fails the test.
class TestCa {
  public:
    // `key` is for the root, the intermediate and the time-stamp signer, as in CertOrder.
    explicit TestCa(const std::string& name = "Test", const std::string& key = "RSA");
    ~TestCa();
    // One for all tests of a program. A test that revokes orders a certificate of its own for that.
    static TestCa& shared();

    const TestCert& root();
    const TestCert& intermediate();
    // As CertOrder stands, with these kinds of key.
    const TestCert& rsaLeaf();
    const TestCert& ecLeaf();
    const TestCert& timeStamper();
    const TestCert& issue(const CertOrder& order);

    void revoke(const TestCert& cert);

    // All of these take and answer DER. `issuer` null is the intermediate; `options` go to the `openssl` command.
    std::string crl(const TestCert* issuer = nullptr, const std::string& options = "");
    // The issuer signs, unless the options have -rsigner and -rkey.
    std::string ocspReply(const std::string& request, const TestCert* issuer = nullptr,
                          const std::string& options = "");
    // A reply to a request without a nonce.
    std::string ocspReplyFor(const TestCert& cert, const std::string& options = "");
    std::string timeStampReply(const std::string& request, const std::string& options = "");
    // A token (not a whole reply) over the SHA-256 of the data, with the certificates.
    std::string timeStampTokenFor(const std::string& data);

    // Where the authority answers over HTTP, from the first call on: POST to "/tsa", "/ocsp/SERIAL" and
    // "/delegated-ocsp/SERIAL", GET of "/crl/SERIAL" and "/cert/SERIAL", with the serial number of the issuer.
    std::string url(const std::string& path);

  private:
    const TestCert& once(const std::string& role, const CertOrder& order);
    const TestCert& responderOf(const TestCert& issuer);
    std::string extensionsFor(const CertOrder& order, const TestCert* issuer);
    std::string answer(const std::string& path, const std::string& body);

    const std::string m_name, m_key;
    TempDir m_folder;
    std::recursive_mutex m_mutex;
    std::deque<TestCert> m_certs;
    std::map<std::string, const TestCert*> m_roles;
    std::unique_ptr<ScriptedServer> m_server;
};
