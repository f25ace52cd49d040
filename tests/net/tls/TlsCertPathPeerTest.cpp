/*
 * Puts freshly made certificate chains before our path validation and compares its verdict with
 * the expected one and, in many cases, with that of the openssl tool. Certificates come from
 * issue, travel through received as the body of a TLS message, and are judged by validates against
 * the roots trusted by a TlsEnd. The end also carries the log, through which options reach the
 * validation. Some tests change activated roots or settings that hold for the whole process, and
 * they have to put these back before they end.
 */
#include "net/tls/certs/TlsCertNames.h"
#include "net/tls/certs/TlsCertPath.h"
#include "net/tls/TlsEnd.h"
#include "net/trust/ClsTrustedRoots.h"
#include "pki/x509/Certificate.h"
#include "support/Certs.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "zelvane/ZvSettings.h"

namespace {

using Chain = std::vector<const TestCert*>;

TestCa& ca() { return TestCa::shared(); }

// Without an issuer the certificate signs itself. A server gets its name as a DNS alternative name
// too, an authority gets none. As adjust runs last, it can override whatever was derived from the
// name.
const TestCert* issue(const std::string& name, const TestCert* issuer, bool isCa, const std::string& extensions = "",
                      const std::function<void(CertOrder&)>& adjust = nullptr) {
    CertOrder order;
    order.subject = "/CN=" + name;
    order.altNames = isCa ? "" : "DNS:" + name;
    order.issuer = issuer;
    order.selfSigned = !issuer;
    order.isCa = isCa;
    order.extensions = extensions;
    if (adjust) adjust(order);
    return &ca().issue(order);
}

ClsRef<TlsCertificates> received(const Chain& chain) {
    DataBuffer body;
    TlsWriter writer(body);
    // In TLS 1.2 the message is a list with a three-byte length, and each certificate in it has a
    // three-byte length of its own. 800 bytes, for example, are announced as 00 03 20. TLS 1.3
    // adds further fields, so the version given to parse has to fit this layout.
    writer.nested(3, [&] {
        for (const TestCert* cert : chain) {
            const std::string der = cert->der();
            writer.field(3, {der.data(), static_cast<unsigned int>(der.size())});
        }
    });
    const auto certs = ClsRef<TlsCertificates>::sharing(new TlsCertificates);
    _zvLogger log;
    EXPECT_EQ(certs->parse(body, kTls12, log), TlsAlert::kNone);
    return certs;
}

bool opensslAccepts(const Chain& chain, const TestCert& root, const std::string& arguments) {
    // Switching off the default stores leaves the given root as the sole trust, whatever the
    // machine has installed. The purpose makes the tool check key usage for servers, and the level
    // makes it refuse MD5 signatures.
    std::string command =
        "openssl verify -no-CApath -no-CAstore -purpose sslserver -auth_level 1 -CAfile " + root.certFile;
    // The first of the chain is the certificate in question; the others are offered as helpers
    // without being trusted.
    for (size_t i = 1; i < chain.size(); ++i) command += " -untrusted " + chain[i]->certFile;
    return runCommand(command + " " + arguments + " " + chain[0]->certFile + " >/dev/null 2>&1") == 0;
}

bool validates(const Chain& chain, TlsEnd& end) {
    // The roots are those of the given end, so a test calls end.trust beforehand if the chain is
    // to pass.
    return validateServerCerts(*received(chain), end.options.getSystemCertsPtr(), end.log);
}

TEST(SlowTlsCertPathPeer, AgreesWithOpensslOnChains) {
    const TestCert *root = &ca().root(), *middle = &ca().intermediate(), *leaf = issue("a.test", middle, false);
    auto expired = [](CertOrder& order) { order.notAfter = "20210101000000Z"; };
    const TestCert* foreign = issue("Foreign", nullptr, true);
    // Takes over the subject of the real root but has its own key, so that a match by name alone
    // would accept it. The tool prints the subject after "subject=", and what stands before the
    // last "/O=" is cut off.
    const TestCert* lookAlike = issue("x", nullptr, true, "", [&](CertOrder& order) {
        runCommand(
            "openssl x509 -noout -subject -nameopt compat -in " + root->certFile + " | cut -d= -f2- | tr -d '\\n'",
            &order.subject);
        order.subject = order.subject.substr(order.subject.rfind("/O="));
    });
    const TestCert* old = issue("Old", root, true, "", expired);
    // A path length of 0 lets this authority issue servers but no further authority, so what
    // Beyond issues must fail while its own servers pass.
    const TestCert* last = issue("Last", root, true, "basicConstraints=critical,CA:true,pathlen:0");
    const TestCert* beyond = issue("Beyond", last, true);
    const TestCert* bound = issue("Bound", root, true, "nameConstraints=permitted;DNS:in.test,excluded;DNS:no.in.test");
    const TestCert* clientsOnly = issue("Clients only", root, true, "extendedKeyUsage=clientAuth");
    // The policies are critical, so a validator that doesn't know them would have to refuse the
    // chain; the row below expects it to pass.
    const TestCert* strict = issue("Strict", root, true,
                                   "certificatePolicies=critical,1.2.3\npolicyConstraints=critical,"
                                   "inhibitPolicyMapping:0\nextendedKeyUsage=critical,serverAuth");
    auto below = [](const TestCert* issuer, const char* name, Chain rest) {
        // The new server goes to the front, as the first certificate is the one to be judged.
        // below(last, "a.test", {last}) gives a server followed by Last; the trusted root need not
        // be sent.
        rest.insert(rest.begin(), issue(name, issuer, false));
        return rest;
    };
    // Order and strangers in the chain don't matter, but a complete chain must not lend its
    // validity to an unrelated first certificate. Name constraints compare whole labels: main.test
    // ends in the letters in.test but lies outside that domain. If there is no alternative name,
    // the common name has to obey them as well.
    const struct {
        const char* what;
        Chain chain;
        bool isValid;
    } rows[] = {{"in order", {leaf, middle}, true},
                {"out of order, with strangers", {leaf, foreign, root, old, middle}, true},
                {"a link is missing", {leaf}, false},
                {"a real chain behind a foreign leaf", below(foreign, "a.test", {foreign, leaf, middle}), false},
                {"a root of the same name", below(lookAlike, "a.test", {lookAlike}), false},
                {"a leaf as issuer", below(leaf, "a.test", {leaf, middle}), false},
                {"expired", {issue("a.test", middle, false, "", expired), middle}, false},
                {"not valid yet",
                 {issue("a.test", middle, false, "", [](CertOrder& o) { o.notBefore = "20480101000000Z"; }), middle},
                 false},
                {"an expired issuer", below(old, "a.test", {old}), false},
                {"within the path length", below(last, "a.test", {last}), true},
                {"beyond it", below(beyond, "a.test", {beyond, last}), false},
                {"a permitted name", below(bound, "a.IN.test", {bound}), true},
                {"a name that only ends so", below(bound, "main.test", {bound}), false},
                {"an excluded name", below(bound, "a.no.in.test", {bound}), false},
                {"a common name outside",
                 {issue("a.test", bound, false, "", [](CertOrder& o) { o.altNames = ""; }), bound},
                 false},
                {"for clients only", {issue("a.test", middle, false, "extendedKeyUsage=clientAuth"), middle}, false},
                {"below an authority for clients only", below(clientsOnly, "a.test", {clientsOnly}), false},
                {"with an unknown critical extension",
                 {issue("a.test", middle, false, "1.2.3.4=critical,DER:0500"), middle},
                 false},
                {"with an unknown extension", {issue("a.test", middle, false, "1.2.3.4=DER:0500"), middle}, true},
                {"below an authority with critical policies", below(strict, "a.test", {strict}), true},
                {"signed with MD5",
                 {issue("a.test", middle, false, "", [](CertOrder& o) { o.signOptions = "-md md5"; }), middle},
                 false}};
    for (const auto& row : rows) {
        // A new end for each row keeps certificates received earlier from filling a gap, such as
        // the missing link in the third row.
        TlsEnd end;
        end.trust(*root);
        EXPECT_EQ(validates(row.chain, end), row.isValid) << row.what << end.text();
        EXPECT_EQ(opensslAccepts(row.chain, *root, ""), row.isValid) << row.what;
    }
    // The tool isn't asked here. The wildcard *.in.test lies in the permitted domain but also
    // stands for no.in.test, which is excluded.
    TlsEnd end;
    end.trust(*root);
    EXPECT_FALSE(validates(below(bound, "*.in.test", {bound}), end)) << "it covers an excluded name";
}

TEST(SlowTlsCertPathPeer, AgreesWithOpensslOnNameConstraints) {
    const TestCert* root = &ca().root();
    const struct {
        // Text after a line feed is the section that a dirName refers to.
        const char* constraints;
        // The subject and the alternative names of a server, and whether they pass.
        std::vector<std::tuple<const char*, const char*, bool>> servers;
    } rows[] = {
        {"permitted;dirName:base\n[base]\nO=Partner  Ltd\nOU=Web",
         {{"/O=PARTNER Ltd/OU=web/CN=a", "DNS:a.test", true},
          {"/O=Partner Ltd/CN=a", "DNS:a.test", false},
          {"/O=Us/OU=Web/CN=admin", "DNS:a.test", false},
          {"/O=Partner Ltd/OU=Web/CN=a", "dirName:other\n[other]\nO=Us", false}}},
        {"excluded;dirName:base\n[base]\nO=Us",
         {{"/O=Partner/CN=a", "DNS:a.test", true}, {"/O=Us/CN=a", "DNS:a.test", false}}},
        {"permitted;email:partner.test,permitted;email:.in.test,permitted;email:Joe@x.test",
         {{"/CN=a", "email:a@PARTNER.test,email:b@c.in.test,email:Joe@X.test", true},
          {"/CN=a", "email:a@b.partner.test", false},
          {"/CN=a", "email:a@in.test", false},
          {"/CN=a", "email:joe@x.test", false},
          {"/CN=a/emailAddress=a@us.test", "DNS:a.test", false}}},
        {"excluded;email:us.test", {{"/CN=a", "email:a@us.test", false}, {"/CN=a", "email:a@b.us.test", true}}},
        {"permitted;URI:.partner.test",
         {{"/CN=a", "URI:https://a.partner.test:80/x@y.test", true},
          {"/CN=a", "URI:https://partner.test/", false},
          {"/CN=a", "URI:https://us.test/a.partner.test", false},
          {"/CN=a", "URI:urn:a.partner.test", false}}},
        {"permitted;IP:192.0.2.0/255.255.255.0",
         {{"/CN=a", "IP:192.0.2.7", true}, {"/CN=a", "IP:192.0.3.7", false}, {"/CN=a", "IP:2001:db8::1", false}}},
        {"permitted;RID:1.2.3", {{"/CN=a", "DNS:a.test", true}, {"/CN=a", "RID:1.2.3", false}}}};
    for (const auto& row : rows) {
        const TestCert* bound = issue("Bound", root, true, std::string("nameConstraints=critical,") + row.constraints);
        for (const auto& [subject, names, isValid] : row.servers) {
            // Before C++20 a lambda can't capture a structured binding, so the subject goes
            // through an ordinary variable.
            const char* const name = subject;
            const Chain chain = {issue("a", bound, false, std::string("subjectAltName=") + names,
                                       [&](CertOrder& order) { order.subject = name; }),
                                 bound};
            TlsEnd end;
            end.trust(*root);
            EXPECT_EQ(validates(chain, end), isValid) << row.constraints << subject << names << end.text();
            // OpenSSL 3.5.5 takes an at sign in the path for one behind a login.
            if (std::string(names).find("/x@") != std::string::npos) continue;
            EXPECT_EQ(opensslAccepts(chain, *root, ""), isValid) << row.constraints << subject << names;
        }
    }
}

// The old key signs the new one, or both are roots.
TEST(TlsCertPathPeer, AnAuthorityMayRenewItsKey) {
    // Replaces the empty names given below, so that both roots and the link share one subject and
    // differ in their keys.
    const auto sameName = [](CertOrder& order) { order.subject = "/CN=Renewed"; };
    const TestCert *before = issue("", nullptr, true, "", sameName), *after = issue("", nullptr, true, "", sameName),
                   *link = issue("", before, true, "basicConstraints=critical,CA:true,pathlen:0", sameName),
                   *leaf = issue("a.test", link, false);
    TlsEnd end;
    end.trust(*before);
    // The link names itself as issuer, yet it is signed by the old key. Taking equal names for a
    // self-signature would end the path here, short of the trusted root.
    EXPECT_TRUE(validates({leaf, link}, end)) << end.text();
    EXPECT_TRUE(opensslAccepts({leaf, link}, *before, ""));
    // This server is signed by the separate new root. The link has the right name but the wrong
    // key, so the signature has to decide.
    EXPECT_FALSE(validates({issue("a.test", after, false), link}, end));

    const TempDir dir;
    ClsTrustedRoots roots;
    EXPECT_TRUE(roots.LoadCaCertsPem(XString(dir.write("both", before->pem() + after->pem()).c_str()), nullptr));
    // Activated roots count for objects that were never told of them: the ends below call no
    // trust. Hence the Deactivate at the end, without which later tests would trust these roots
    // too.
    EXPECT_TRUE(roots.Activate());
    for (const TestCert* root : {before, after}) {
        TlsEnd other;
        // Without a key identifier the issuer's name is the sole hint, and it fits both roots. The
        // search must try the second when the signature doesn't fit the first.
        const TestCert* below = issue("a.test", root, false, "authorityKeyIdentifier=none");
        EXPECT_TRUE(validates({below}, other)) << other.text();

        // So it is for signed messages.
        ExtPtrArray chain;
        // Makes the array free the certificates that the chain builder puts into it.
        chain.m_ownsObjects = true;
        bool reachedRoot = false;
        // The temporary holder lives until the end of this statement, which covers the whole call.
        EXPECT_TRUE(SystemCertsHolder().getSystemCertsPtr()->buildCertChain(*parseCert(below->der()), true, false,
                                                                            chain, reachedRoot, other.log))
            << other.text();
        EXPECT_TRUE(reachedRoot) << other.text();
    }
    roots.Deactivate();
}

TEST(TlsCertPathPeer, RefusesAnExtensionThatIsThereTwice) {
    // No tool makes one, so a second extension gets the identifier of the first, and all is signed anew.
    const TestCert* root = issue("Root", nullptr, true);
    const TestCert* leaf = issue("a.test", root, false, "1.2.3.4=DER:0500\n1.2.3.5=DER:0500");
    const TempDir dir;
    const Ref<Certificate> parsed = parseCert(leaf->der());
    // A certificate is a sequence of the signed part, the algorithm and the signature. The first
    // two are copied as they stand, so the new signature must use the same algorithm.
    const BerSlice signedPart = BerSlice(parsed->x509().der()).first();
    std::string bytes(reinterpret_cast<const char*>(signedPart.data()), signedPart.size());
    const std::string algorithm(reinterpret_cast<const char*>(signedPart.next().data()), signedPart.next().size());
    // The first round signs the unchanged bytes again and must pass. This shows that the
    // reassembly is right and that the refusal in the second round is due to the repeated
    // extension.
    for (const bool twice : {false, true}) {
        if (twice) bytes[bytes.find("\x2a\x03\x05") + 2] = 4;
        std::string signature;
        runCommand("openssl dgst -sha256 -sign " + root->keyFile + " " + dir.write("part", bytes), &signature);
        TestCert forged;
        forged.certFile = dir.path("cert.pem");
        // The signature is a bit string, whose leading zero byte says that no bits are unused.
        runCommand("openssl x509 -inform der -in " +
                   dir.write("der", tlv(0x30, bytes + algorithm + tlv(3, '\0' + signature))) + " -out " +
                   forged.certFile);
        TlsEnd end;
        end.trust(*root);
        EXPECT_EQ(validates({&forged}, end), !twice) << end.text();
    }
}

TEST(SlowTlsCertPathPeer, FindsItsWayPastCrossSignaturesAndRings) {
    // Each is there twice with one key: signed by itself, and by the other.
    const TestCert *a = issue("A", nullptr, true), *b = issue("B", nullptr, true), *leaf = issue("a.test", a, false);
    // One folder for each cross certificate, as both files have the same name. They have to
    // outlive the checks below, which still refer to those files.
    TempDir folders[2];
    auto crossSign = [&](const TestCert& cert, const TestCert& by) {
        TestCert cross;
        // The comparison serves as index: 0 for A and 1 for B.
        cross.certFile = folders[&cert == b].path("cert.pem");
        // Signs the existing certificate again with the other key; its subject and public key stay
        // the same.
        EXPECT_EQ(runCommand("openssl x509 -in " + cert.certFile + " -CA " + by.certFile + " -CAkey " + by.keyFile +
                             " -set_serial 7 -out " + cross.certFile),
                  0);
        return cross;
    };
    const TestCert aByB = crossSign(*a, *b), bByA = crossSign(*b, *a);
    for (const TestCert* root : {a, b, &ca().root()}) {
        TlsEnd end;
        end.trust(*root);
        // If A is trusted, the server's issuer is a root already. If B is, the path leads over A
        // as signed by B. With the third root there is no path, and the search must end instead of
        // going round between A and B. The intermediate belongs to that root but has nothing to do
        // with this server.
        EXPECT_EQ(validates({leaf, a, &aByB, &bByA, &ca().intermediate()}, end), root != &ca().root()) << end.text();
    }
}

TEST(TlsCertPathPeer, TrustsOnlyTheApplicationsOwnRoots) {
    const TestCert* lone = issue("a.test", nullptr, false);
    TlsEnd end;
    const auto cert =
        ClsRef<Certificate>::sharing(Certificate::createFromZelvaneX509_2(received({lone})->getCertificate(0)));
    // A certificate received from a peer becomes known but not trusted, so the first check must
    // still fail.
    end.options.getSystemCertsPtr()->addReceivedCert(cert.get(), end.log);
    EXPECT_FALSE(validates({lone}, end));
    EXPECT_TRUE(end.logged("Unable to build certificate chain to root..")) << end.text();
    end.trust(*lone);
    EXPECT_TRUE(validates({lone}, end)) << end.text();
    // Flipping either setting alone must refuse a certificate that just passed. They belong to the
    // whole process, so each is flipped back before the next turn.
    for (bool* setting : {&ZvSettings::m_rejectSelfSignedCerts, &ZvSettings::m_trustSystemCaRoots}) {
        *setting = !*setting;
        EXPECT_FALSE(validates({lone}, end));
        *setting = !*setting;
    }
    EXPECT_TRUE(end.logged("Rejecting self-signed TLS server certificate because ")) << end.text();

    const TestCert* oldRoot =
        issue("Old Root", nullptr, true, "", [](CertOrder& order) { order.notAfter = "20210101000000Z"; });
    const Chain chain = {issue("a.test", oldRoot, false)};
    // The chain holds just the server, and its expired root is known only as a trusted one. A
    // root's dates are ignored unless the option below is set.
    end.trust(*oldRoot);
    EXPECT_TRUE(validates(chain, end)) << end.text();
    end.log.setUncommonOptions("CheckTrustAnchorExpiration");
    EXPECT_FALSE(validates(chain, end));
}

TEST(TlsCertPathPeer, MatchesHostNames) {
    // The common name is cn.test throughout, so the rows can show when it counts.
    auto with = [](const char* altNames, const char* extensions = "") {
        return received(
            {issue("cn.test", nullptr, false, extensions, [&](CertOrder& order) { order.altNames = altNames; })});
    };
    const auto many =
        with("DNS:One.test,DNS:*.wild.test,DNS:*.test,DNS:f*.part.test,DNS:192.0.2.9,IP:192.0.2.1,IP:2001:db8::1");
    // A mail address names no host, so the common name is still used; a DNS name in the
    // certificate rules it out.
    const auto mailOnly = with("email:a@b.test");
    // The name has to be compared at its full length. Stopping at the zero byte would make it
    // match a.test.
    const auto withZero = with("", "subjectAltName=DER:300b8209612e74657374002e78");  // "a.test\0.x"
    // A wildcard stands for one whole label that isn't empty, and needs more than a single label
    // after it: *.test matches nothing here, nor does f*.part.test. An address matches an IP entry
    // only, even if a DNS entry has the same text. Brackets, case, a trailing dot and other
    // spellings of an IPv6 address make no difference.
    const struct {
        const ClsRef<TlsCertificates>& certs;
        const char* host;
        bool matches;
    } rows[] = {{many, "one.TEST.", true},      {many, "a.wild.test", true},    {many, "wild.test", false},
                {many, ".wild.test", false},    {many, "a.b.wild.test", false}, {many, "other.test", false},
                {many, "foo.part.test", false}, {many, "cn.test", false},       {many, "", false},
                {many, "192.0.2.1", true},      {many, "192.0.2.9", false},     {many, "[2001:DB8:0::1]", true},
                {mailOnly, "cn.test", true},    {withZero, "a.test", false},    {withZero, "cn.test", false}};
    _zvLogger log;
    for (const auto& row : rows)
        EXPECT_EQ(certMatchesHost(*row.certs->getCertificate(0), row.host, log), row.matches) << row.host;
}

}  // namespace
