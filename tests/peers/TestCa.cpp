/*
 * Issues test certificates with the openssl program and serves their revocation lists, OCSP
 * replies and time stamps over HTTP. issue makes a folder with key, request and certificate, and
 * has the signer's folder sign it, which records it in the signer's index.txt; revoke, crl and
 * ocspReply work on that same index. Roles such as the root are issued when first asked for and
 * then kept. url starts a ScriptedServer whose threads call answer, so a mutex guards the
 * certificates and the files. It is taken again in nested calls, as by issue within once, and must
 * allow that.
 */
#include "peers/TestCa.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>

#include "core/strings/XString.h"
#include "net/trust/ClsTrustedRoots.h"
#include "peers/ScriptedServer.h"
#include "support/Command.h"

namespace fs = std::filesystem;

// Every certificate has a folder, named after its serial number, in which it can act as an authority.
namespace {

// The paths are relative because openssl runs in the folder of the certificate that acts: one
// configuration serves them all, and cert.pem is each time the signer's own. Subjects may repeat,
// since unique_subject is off.
constexpr char kConfig[] = R"(
[ca]
default_ca = authority
[authority]
certificate = cert.pem
private_key = key.pem
database = index.txt
serial = serial.txt
crlnumber = crlnumber.txt
new_certs_dir = .
default_md = sha256
default_crl_days = 30
unique_subject = no
policy = anything
[anything]
[tsa]
default_tsa = stamper
[stamper]
signer_cert = cert.pem
signer_key = key.pem
serial = serial.txt
signer_digest = sha256
default_policy = 1.2.3.4.1
digests = sha1, sha256, sha384, sha512
ess_cert_id_alg = sha256
)";

std::string folderOf(const TestCert& cert) { return fs::path(cert.certFile).parent_path().string(); }

// Runs in the certificate's folder. A failing command fails the test but doesn't stop it, so
// callers go on with whatever was written. The arguments pass through a shell: subjects and
// passwords stand in single quotes and mustn't contain one.
void openssl(const TestCert& in, const std::string& arguments) {
    std::string printed;
    if (runCommand("cd '" + folderOf(in) + "' && openssl " + arguments, &printed) != 0)
        ADD_FAILURE() << "openssl " << arguments << "\n" << printed;
}

// Runs a command that reads the file "$in", if any, and writes the file "$out".
std::string filter(const TestCert& in, std::string arguments, const std::string& input = "") {
    const TempDir scratch;
    scratch.write("in", input);
    // Replaces only the first $in and the first $out; in "x509 -in cert.pem -out $out" the option
    // -in stays as it is.
    for (const std::string name : {"in", "out"})
        if (const size_t at = arguments.find("$" + name); at != std::string::npos)
            arguments.replace(at, name.size() + 1, scratch.path(name));
    openssl(in, arguments);
    return TempDir::read(scratch.path("out"));
}

// Making RSA keys is slow, so they are kept for later runs. The counter gives each certificate of
// this program another key: the first of 2048 bits uses rsa2048-0, the next rsa2048-1. The mutex
// is static because several authorities may share the counters.
void makeRsaKey(const TestCert& cert, const std::string& bits) {
    static std::mutex mutex;
    static std::map<std::string, int> used;
    const std::lock_guard lock(mutex);
    const fs::path kept = TEST_DATA_DIR "/../../build/test-keys/rsa" + bits + "-" + std::to_string(used[bits]++);
    std::error_code absent;
    if (fs::copy_file(kept, cert.keyFile, absent)) return;

    openssl(cert, "genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:" + bits + " -out key.pem");
    // Another test program may be looking for it: it appears whole or not at all.
    const fs::path draft = kept.string() + fs::path(folderOf(cert)).parent_path().filename().string();
    // Errors are ignored here: if the key can't be kept, the certificate still has its own, and a
    // later run makes a new one.
    fs::create_directories(kept.parent_path(), absent);
    if (fs::copy_file(cert.keyFile, draft, absent)) fs::rename(draft, kept, absent);
}

// Leaves key.pem and request.pem.
void makeRequest(const TestCert& cert, const CertOrder& order) {
    // Only the plain RSA branch makes key.pem beforehand; for the others req creates it. RSA-PSS
    // is tested first because it starts with RSA too. "RSA" means 2048 bits, "RSA-3072" gives
    // "3072" after its first four characters, and what is left over is taken as the name of a
    // curve.
    std::string key = "-key key.pem";
    if (order.key == "RSA-PSS")
        key = "-noenc -keyout key.pem -newkey rsa-pss -pkeyopt rsa_keygen_bits:2048";
    else if (order.key.compare(0, 3, "RSA") == 0)
        makeRsaKey(cert, order.key == "RSA" ? "2048" : order.key.substr(4));
    else if (order.key == "ED25519")
        key = "-noenc -keyout key.pem -newkey ed25519";
    else
        key = "-noenc -keyout key.pem -newkey ec -pkeyopt ec_paramgen_curve:" + order.key;
    // The empty configuration keeps the machine's own settings out of the request. Extensions are
    // added only when issue signs it.
    openssl(cert, "req -new -utf8 -config /dev/null " + key + " -subj '" + order.subject + "' -out request.pem");
}

CertOrder orderFor(const std::string& commonName, const std::string& key, bool isCa) {
    CertOrder order;
    order.subject = "/O=Test/CN=" + commonName;
    order.key = key;
    order.altNames = "";
    order.isCa = isCa;
    return order;
}

}  // namespace

std::string TestCert::der() const { return filter(*this, "x509 -in cert.pem -outform DER -out $out"); }

std::string TestCert::pfx(const std::string& password, const std::string& options) const {
    std::string all = keyPem();
    // From the certificate up to the root, whose issuer is null. openssl picks the one that fits
    // the key as the main certificate and packs the others along with it.
    for (const TestCert* cert = this; cert; cert = cert->issuer) all += cert->pem();
    return filter(*this, "pkcs12 -export -in $in -out $out -passout 'pass:" + password + "' " + options, all);
}

ActiveRoot::ActiveRoot() : ActiveRoot(TestCa::shared().root()) {}

ActiveRoot::ActiveRoot(const TestCert& root) {
    ClsTrustedRoots roots;
    EXPECT_TRUE(roots.LoadCaCertsPem(XString(root.certFile.c_str()), nullptr) && roots.Activate());
}

// Uses a new object, as the one that activated the roots was local to the constructor.
ActiveRoot::~ActiveRoot() { ClsTrustedRoots().Deactivate(); }

TestCa::TestCa(const std::string& name, const std::string& key) : m_name(name), m_key(key) {
    m_folder.write("openssl.cnf", kConfig);
}

// Defined here, where ScriptedServer is complete, so that m_server can delete it.
TestCa::~TestCa() = default;

// Lives until the program ends and is shared by its tests, so a certificate revoked here stays
// revoked for the tests that follow.
TestCa& TestCa::shared() {
    static TestCa authority;
    return authority;
}

// The order counts only at the first call for a role; later calls get the same certificate
// whatever they pass. The pointers are kept, so m_certs mustn't move its elements as it grows.
const TestCert& TestCa::once(const std::string& role, const CertOrder& order) {
    const std::lock_guard lock(m_mutex);
    if (!m_roles[role]) m_roles[role] = &issue(order);
    return *m_roles[role];
}

const TestCert& TestCa::root() {
    CertOrder order = orderFor(m_name + " Root", m_key, true);
    order.selfSigned = true;
    return once("root", order);
}

const TestCert& TestCa::intermediate() {
    CertOrder order = orderFor(m_name + " Intermediate", m_key, true);
    // Must be set: without an issuer, issue would ask for the intermediate again, without end.
    order.issuer = &root();
    return once("intermediate", order);
}

const TestCert& TestCa::rsaLeaf() {
    CertOrder order;
    order.key = "RSA";
    return once("rsa", order);
}

const TestCert& TestCa::ecLeaf() { return once("ec", CertOrder()); }

const TestCert& TestCa::timeStamper() {
    CertOrder order = orderFor(m_name + " Time Stamps", m_key, false);
    // A time stamping certificate must have this as its only extended usage, marked critical.
    // These lines replace the general ones of extensionsFor.
    order.extensions = "keyUsage = critical, digitalSignature\nextendedKeyUsage = critical, timeStamping";
    return once("stamper", order);
}

std::string TestCa::extensionsFor(const CertOrder& order, const TestCert* issuer) {
    std::string lines = "subjectKeyIdentifier = hash\n";
    // A self-signed certificate comes with a null issuer, and gets neither this nor the URLs
    // below.
    if (issuer) lines += "authorityKeyIdentifier = keyid\n";
    if (order.isCa) {
        lines += "basicConstraints = critical, CA:true\nkeyUsage = critical, digitalSignature, keyCertSign, cRLSign\n";
    } else {
        lines += "basicConstraints = CA:false\nextendedKeyUsage = serverAuth, clientAuth, emailProtection\n";
        lines += "keyUsage = critical, digitalSignature, nonRepudiation, ";
        lines += order.key.compare(0, 3, "RSA") == 0 ? "keyEncipherment\n" : "keyAgreement\n";
    }
    if (!order.altNames.empty()) lines += "subjectAltName = " + order.altNames + "\n";
    // The URLs name the issuer, not the new certificate, since the issuer's index holds its
    // status. For an issuer 100002 the list is at /crl/100002. The first call of url starts the
    // server.
    if (order.withUrls && issuer) {
        lines += "authorityInfoAccess = OCSP;URI:" + url("/ocsp/" + issuer->serial) +
                 ", caIssuers;URI:" + url("/cert/" + issuer->serial) + "\n";
        lines += "crlDistributionPoints = URI:" + url("/crl/" + issuer->serial) + "\n";
    }
    // Of two lines with the same name in a section, openssl keeps the last, so the order's own
    // extensions overrule those above.
    return lines + order.extensions + "\n";
}

const TestCert& TestCa::responderOf(const TestCert& issuer) {
    CertOrder order;
    order.subject = "/CN=Responder";
    order.issuer = &issuer;
    // noCheck tells clients not to ask for the status of the responder itself; its value has no
    // meaning.
    order.extensions = "keyUsage = critical, digitalSignature\nextendedKeyUsage = OCSPSigning\nnoCheck = ignored";
    return once("responder of " + issuer.serial, order);
}

const TestCert& TestCa::issue(const CertOrder& order) {
    const std::lock_guard lock(m_mutex);
    // Asks for the intermediate before this certificate takes its number. If a leaf is the first
    // thing issued in the program, the root gets 100001, the intermediate 100002 and the leaf
    // 100003.
    const TestCert* issuer = order.selfSigned ? nullptr : order.issuer ? order.issuer : &intermediate();
    // Shared by all authorities, whose mutexes are separate, hence atomic.
    static std::atomic<int> serials{100001};

    TestCert& cert = m_certs.emplace_back();
    cert.issuer = issuer;
    cert.serial = std::to_string(serials++);
    cert.certFile = m_folder.path(cert.serial + "/cert.pem");
    cert.keyFile = m_folder.path(cert.serial + "/key.pem");
    cert.chainFile = m_folder.path(cert.serial + "/chain.pem");
    fs::create_directory(folderOf(cert));
    // An empty index and a first CRL number are what the folder needs to act as an authority
    // later.
    m_folder.write(cert.serial + "/index.txt", "");
    m_folder.write(cert.serial + "/crlnumber.txt", "01\n");
    makeRequest(cert, order);

    const TestCert& signer = issuer ? *issuer : cert;
    // Written before each signing, so that openssl uses our number instead of counting on by
    // itself. It reads the digits as hexadecimal: the serial is 0x100001, which prints like the
    // folder's name.
    m_folder.write(signer.serial + "/serial.txt", cert.serial + "\n");
    const std::string extensions = m_folder.write(cert.serial + "/extensions.cnf", extensionsFor(order, issuer));
    // Works in the signer's folder, so the request, the extensions and the result need full paths.
    // The policy demands no fields, and openssl drops those that a policy doesn't name;
    // -preserveDN keeps the subject whole.
    openssl(signer, "ca -config ../openssl.cnf -batch -notext -preserveDN -in " + folderOf(cert) +
                        "/request.pem -out " + cert.certFile + " -extfile " + extensions + " -startdate " +
                        order.notBefore + " -enddate " + order.notAfter + (issuer ? " " : " -selfsign ") +
                        order.signOptions);
    // The root is left out: a leaf's chain is the leaf and the intermediate, whose own chain file
    // holds just itself. A root's chain is the root alone.
    m_folder.write(cert.serial + "/chain.pem",
                   cert.pem() + (issuer && issuer->issuer ? TempDir::read(issuer->chainFile) : ""));
    return cert;
}

// Marks the entry in the signer's index. Lists and OCSP replies made from then on show it; earlier
// ones stay as they were.
void TestCa::revoke(const TestCert& cert) {
    const std::lock_guard lock(m_mutex);
    openssl(cert.issuer ? *cert.issuer : cert,
            "ca -config ../openssl.cnf -crl_reason keyCompromise -revoke " + cert.certFile);
}

std::string TestCa::crl(const TestCert* issuer, const std::string& options) {
    const std::lock_guard lock(m_mutex);
    const TestCert& signer = issuer ? *issuer : intermediate();
    // openssl writes the list as PEM, so a second run turns it into DER.
    const std::string pem = filter(signer, "ca -config ../openssl.cnf -gencrl -out $out " + options);
    return filter(signer, "crl -in $in -outform DER -out $out", pem);
}

std::string TestCa::ocspReply(const std::string& request, const TestCert* issuer, const std::string& options) {
    const std::lock_guard lock(m_mutex);
    // The authority signs the reply itself by default. The options come last, so another -rsigner
    // and -rkey among them take its place, as answer does for delegated replies.
    return filter(issuer ? *issuer : intermediate(),
                  "ocsp -index index.txt -CA cert.pem -rsigner cert.pem -rkey key.pem -ndays 7 -reqin $in "
                  "-respout $out " +
                      options,
                  request);
}

std::string TestCa::ocspReplyFor(const TestCert& cert, const std::string& options) {
    const TestCert& issuer = cert.issuer ? *cert.issuer : cert;
    // Leaves out the nonce, so the reply isn't tied to one request of a client.
    return ocspReply(filter(cert, "ocsp -no_nonce -issuer " + issuer.certFile + " -cert cert.pem -reqout $out"),
                     &issuer, options);
}

// Runs in the stamper's folder, where cert.pem and key.pem are the stamper's. The intermediate
// goes along if the request asks for certificates.
std::string TestCa::timeStampReply(const std::string& request, const std::string& options) {
    const std::lock_guard lock(m_mutex);
    return filter(
        timeStamper(),
        "ts -reply -config ../openssl.cnf -chain " + intermediate().certFile + " -queryfile $in -out $out " + options,
        request);
}

std::string TestCa::timeStampTokenFor(const std::string& data) {
    // The query asks for the certificates by -cert; -token_out gives the bare token instead of the
    // whole reply.
    return timeStampReply(filter(timeStamper(), "ts -query -sha256 -cert -data $in -out $out", data), "-token_out");
}

// The content type, an empty line and the content; "" for a path that isn't known.
std::string TestCa::answer(const std::string& path, const std::string& body) {
    const std::lock_guard lock(m_mutex);
    if (path == "/tsa") return "application/timestamp-reply\r\n\r\n" + timeStampReply(body);
    for (const TestCert& cert : m_certs) {
        if (path == "/ocsp/" + cert.serial) return "application/ocsp-response\r\n\r\n" + ocspReply(body, &cert);
        if (path == "/delegated-ocsp/" + cert.serial) {
            // May issue a certificate, and so add to m_certs during the loop. That is why this
            // branch returns without taking another step, and why cert must stay in place.
            const TestCert& responder = responderOf(cert);
            return "application/ocsp-response\r\n\r\n" +
                   ocspReply(body, &cert, "-rsigner " + responder.certFile + " -rkey " + responder.keyFile);
        }
        if (path == "/crl/" + cert.serial) return "application/pkix-crl\r\n\r\n" + crl(&cert);
        if (path == "/cert/" + cert.serial) return "application/pkix-cert\r\n\r\n" + cert.der();
    }
    return "";
}

std::string TestCa::url(const std::string& path) {
    // Serves both HTTP messages and the results of answer, which have the same empty line before
    // the content. Without that line, npos + 4 would wrap to 3, hence the check in serve.
    const auto bodyOf = [](const std::string& message) { return message.substr(message.find("\r\n\r\n") + 4); };
    const auto serve = [this, bodyOf](Conversation& client) {
        const std::string request = client.readHttpMessage();
        if (request.find("\r\n\r\n") == std::string::npos) return;
        // In "POST /tsa HTTP/1.1" the path starts at 5 and the next blank is at 9, which leaves
        // the four characters "/tsa".
        const size_t start = request.find(' ') + 1;
        const std::string found = answer(request.substr(start, request.find(' ', start) - start), bodyOf(request));
        // What answer found begins with the content type, so it fits right behind "Content-Type:
        // ", and its empty line ends the head. The length counts only what follows.
        client.send(found.empty() ? "HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 0\r\n\r\n"
                                  : "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                                        std::to_string(bodyOf(found).size()) + "\r\nContent-Type: " + found);
    };
    const std::lock_guard lock(m_mutex);
    if (!m_server) m_server = std::make_unique<ScriptedServer>(serve);
    return m_server->url(path);
}
