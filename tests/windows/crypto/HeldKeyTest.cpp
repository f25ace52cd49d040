/*
 * Checks that certificates whose private keys stay inside Windows can sign, decrypt and prove a
 * TLS client, and that key containers and providers can be managed. A test first installs a
 * certificate with a key of CNG or CryptoAPI, then passes it to the helpers of WindowsKeys, which
 * run it through the RSA, CMS, XML and envelope classes and return a result to compare. The
 * fixture's ksp stands for the Windows side: tests change its fields between steps to demand a
 * PIN, refuse a padding or report an error, and read its counters afterwards. Such changes last
 * until the end of the test, so the order of steps matters.
 */
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "json/ClsJsonObject.h"
#include "mime/object/ClsMime.h"
#include "net/tls/certs/TlsCredentials.h"
#include "net/tls/keys/TlsSignatureScheme.h"
#include "net/trust/SslCerts.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/crypt/ClsCrypt2.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/ClsPkcs11.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "windows/capi/ClsCsp.h"
#include "windows/capi/ClsKeyContainer.h"
#include "windows/crypto/WindowsFixture.h"
#include "xmlsig/create/ClsXmlDSigGen.h"
#include "xmlsig/verify/ClsXmlDSig.h"

namespace {

const DataBuffer kContent = Bytes("content");

class WindowsKeys : public WindowsFixture {
  protected:
    // What the RSA object makes of the content; empty after a failure.
    static std::string signedBy(ClsCert& cert, bool pss = false) {
        ClsRsa rsa;
        DataBuffer signature;
        // The same property chooses the padding of signatures: true asks for PSS, false for PKCS
        // #1 v1.5.
        rsa.put_OaepPadding(pss);
        return rsa.SetX509Cert(cert, true) && rsa.SignBytes(kContent, X("sha256"), signature) ? stringOf(signature)
                                                                                              : "";
    }

    // The verifier is a separate object that is given no certificate, so it has to take the
    // signer's from the signature. A signature made with a key that doesn't fit the certificate
    // therefore gives false, just as a failed signing does.
    static bool signsCms(ClsCert& cert, const char* scheme = "pkcs1") {
        ClsCrypt2 signer, verifier;
        DataBuffer signature;
        signer.put_SigningAlg(X(scheme));
        signer.put_HashAlgorithm(X("sha256"));
        return signer.SetSigningCert(cert) && signer.SignBytes(kContent, signature, nullptr) &&
               verifier.VerifyBytes(kContent, signature);
    }

    static bool signsXml(ClsCert& cert) {
        ClsXmlDSigGen signer;
        ClsXmlDSig verifier;
        XString signedXml;
        signer.put_SigLocation(X("r"));
        EXPECT_TRUE(signer.SetX509Cert(cert, true)) << lastErrorText(signer);
        EXPECT_TRUE(signer.AddSameDocRef(X(), X("sha256"), X("EXCL_C14N"), X(), X())) << lastErrorText(signer);
        EXPECT_TRUE(signer.CreateXmlDSig(X("<r/>"), signedXml)) << lastErrorText(signer);
        // Loaded into a fresh object, so nothing the signer knows can help the verification.
        return verifier.LoadSignature(signedXml) && verifier.VerifySignature(true);
    }

    // Without a certificate the decryption has to find a fitting one among those installed. The
    // errors are filled after a success too, so that a failed comparison can print them.
    static std::string opened(const std::string& envelope, ClsCert* cert, std::string* errors = nullptr) {
        ClsCrypt2 crypt;
        DataBuffer content;
        crypt.put_CryptAlgorithm(X("pki"));
        if (cert) crypt.SetDecryptCert(*cert);
        const bool ok = crypt.DecryptBytes(Bytes(envelope), content);
        if (errors) *errors = lastErrorText(crypt);
        // Success also requires that the certificate used is reported; the Ref takes over the
        // returned object. The word "failed" keeps a failure apart from empty content.
        return ok && Ref<ClsCert>(crypt.GetDecryptCert()) ? stringOf(content) : "failed";
    }
};

TEST_F(WindowsKeys, KeysOfCngSignWithoutLeavingIt) {
    const Ref<ClsCert> rsa = installWithCngKey("rsa"), ec = installWithCngKey("ec");
    EXPECT_EQ(toHex(signedBy(*rsa)), toHex(file("sha256.sig")));
    EXPECT_TRUE(signsCms(*rsa));
    EXPECT_TRUE(signsCms(*rsa, "pss"));
    EXPECT_TRUE(signsCms(*ec));
    EXPECT_TRUE(signsXml(*rsa));
    EXPECT_TRUE(signsXml(*ec));
    // The signatures above can't have come from a private key in the certificate object, since it
    // holds none.
    EXPECT_FALSE(rsa->getCertificateDoNotDelete()->hasPrivateKeyDer(log));
    ClsRsa bare;
    DataBuffer signature, content;
    EXPECT_TRUE(bare.SetX509Cert(*rsa, true));
    // Verifying gives back the signed bytes, so it is the content itself that is signed here and
    // not a digest of it.
    EXPECT_TRUE(bare.OpenSslSignBytes(kContent, signature));
    EXPECT_TRUE(bare.OpenSslVerifyBytes(signature, content));
    EXPECT_EQ(stringOf(content), "content");
    // A provider that can't do PSS must lead to a failure, not to a signature with the other
    // padding.
    ksp.knowsPss = false;
    EXPECT_EQ(signedBy(*rsa, true), "");

    // A key that isn't the certificate's.
    _zvPrngR250 random;
    // The new key is on the same curve, so only its value can give it away. The certificate still
    // has the old public key, and signsCms must notice.
    ASSERT_TRUE(ksp.keys[L"ec"].key.getEccKey_careful()->generateNewKey("secp256r1", random, log));
    EXPECT_FALSE(signsCms(*ec));
}

TEST_F(WindowsKeys, TheyProveATlsClient) {
    for (const char* name : {"rsa", "ec"}) {
        const Ref<ClsCert> cert = installWithCngKey(name);
        // The chain is built from the certificate and the system certificates that its object
        // carries, and has to outlive the credentials that use it.
        const Ref<SharedCertChain> chain(SslCerts::buildSslClientCertChain(*cert, *cert->getSystemCertsPtr(), log));
        TlsCredentials credentials(chain.get(), log);
        ASSERT_TRUE(credentials.loadKey(log));
        // The credentials know just the public key, so sign has to turn to Windows, while verify
        // below can do without it.
        ASSERT_FALSE(credentials.key().isPrivateKey());
        const int type = credentials.key().getKeyType();
        // Two schemes are tried for a key: one looked up by its code, as TLS 1.2 names it, and one
        // that follows from the key type alone, as older versions need. RSA takes SHA-384 here, so
        // that a hash other than the usual SHA-256 is covered.
        const auto code = *name == 'r' ? TlsSignatureScheme::kRsaSha384 : TlsSignatureScheme::kEcdsaSha256;
        for (const TlsSignatureScheme* scheme :
             {TlsSignatureScheme::find(code), &TlsSignatureScheme::impliedBy(type)}) {
            DataBuffer digest, signature;
            EXPECT_TRUE(scheme->digest(kContent, digest)) << name << scheme->hashId;
            EXPECT_TRUE(credentials.sign(*scheme, digest, signature, log)) << name << scheme->hashId;
            EXPECT_TRUE(scheme->verify(credentials.key(), digest, signature, log)) << name << scheme->hashId;
        }
    }
}

TEST_F(WindowsKeys, KeysOfCngDecrypt) {
    const Ref<ClsCert> cert = installWithCngKey("rsa");
    for (const char* name : {"pkcs1.p7e", "oaep.p7e"}) {
        std::string errors;
        EXPECT_EQ(opened(file(name), cert.get(), &errors), "content") << errors;
        // The envelope alone has to lead to the installed certificate and its key.
        EXPECT_EQ(opened(file(name), nullptr, &errors), "content") << errors;
    }
    std::string damaged = file("pkcs1.p7e"), errors;
    damaged[200] ^= 1;
    // Damage may end in a failure or in other bytes, hence the comparison with the content and not
    // with "failed". The log must show neither of the two words below in either case.
    EXPECT_NE(opened(damaged, cert.get(), &errors), "content");
    EXPECT_FALSE(has(errors, "secStatus") || has(errors, "msDecrypt")) << errors;

    ClsRsa rsa;
    DataBuffer encrypted, plain;
    EXPECT_TRUE(rsa.SetX509Cert(*cert, true));
    // The flag tells whether the private key is used: false to encrypt with the public key, true
    // to decrypt inside Windows.
    EXPECT_TRUE(rsa.EncryptBytes(kContent, false, encrypted));
    EXPECT_TRUE(rsa.DecryptBytes(encrypted, true, plain));
    EXPECT_EQ(stringOf(plain), "content");

    ClsMime sender, receiver;
    XString text;
    EXPECT_TRUE(sender.SetBodyFromPlainText(X("content")));
    EXPECT_TRUE(sender.Encrypt(*cert));
    EXPECT_TRUE(sender.GetMime(text));
    EXPECT_TRUE(receiver.LoadMime(text)) << lastErrorText(receiver);
    // The receiver is given no certificate, so it has to find the recipient's among those
    // installed.
    EXPECT_TRUE(receiver.Decrypt()) << lastErrorText(receiver);
    EXPECT_TRUE(receiver.GetBodyDecoded(text)) << lastErrorText(receiver);
    EXPECT_STREQ(text.getUtf8(), "content");
}

TEST_F(WindowsKeys, AWrongPinCostsOneTryAndARightOneFollowsTheHandle) {
    const Ref<ClsCert> cert = installWithCngKey("rsa");
    ksp.pin = L"1234";
    cert->put_SmartCardPin(X("4321"));
    // Three uses of the wrong PIN follow, and together they may cost a single try: once it was
    // refused, the same PIN must not be sent again. Otherwise a few calls in a row could block a
    // card.
    EXPECT_EQ(opened(file("pkcs1.p7e"), cert.get()), "failed");
    EXPECT_FALSE(signsCms(*cert, "pss"));
    EXPECT_EQ(cert->CheckSmartCardPin(), 0);
    EXPECT_EQ(ksp.triesLeft, 2);

    // A new PIN lifts the refusal. Of the three operations that follow, the first sends it and the
    // others rely on the login, so pinsSeen is 2: one wrong PIN and one right.
    cert->put_SmartCardPin(X("1234"));
    EXPECT_TRUE(signsCms(*cert));
    EXPECT_TRUE(signsCms(*cert));
    EXPECT_EQ(opened(file("pkcs1.p7e"), cert.get()), "content");
    EXPECT_EQ(ksp.pinsSeen, 2);
    // Losing the login must not surface as an error: the remembered PIN is sent once more, which
    // makes 3.
    ksp.isReset = true;
    EXPECT_TRUE(signsCms(*cert));
    EXPECT_EQ(ksp.pinsSeen, 3);
}

TEST_F(WindowsKeys, KeysOfCryptoApiSignUnderTheProviderThatKnowsTheHash) {
    const Ref<ClsCert> cert = installWithCapiKey();
    EXPECT_FALSE(cert->get_PrivateKeyExportable());
    EXPECT_EQ(toHex(signedBy(*cert)), toHex(file("sha256.sig")));
    EXPECT_TRUE(signsCms(*cert));
    // CryptoAPI signs with PKCS #1 v1.5 only, so asking for PSS has to fail.
    EXPECT_EQ(signedBy(*cert, true), "");

    const Certificate& held = *cert->getCertificateDoNotDelete();
    // As long as an MD5 and a SHA-1 digest together, 16 + 20 = 36 bytes, which is what TLS before
    // 1.2 signs with RSA, without naming a hash inside the padding. The expected value comes from
    // the same key in software; this padding has no random part, so the bytes must be equal.
    const DataBuffer pair = Bytes(std::string(36, 'h'));
    DataBuffer signature, expected;
    _zvPublicKey key;
    keyObject("rsa")->toPrivateKey(key);
    Rsa2::signSslSig(pair.getData2(), pair.getSize(), *key.getRsaKey_careful(), expected, log);
    EXPECT_TRUE(SystemKeys::sign(held, {ClsPkcs11::kBare, _zvHash::idTlsShaMd5}, pair, signature, log));
    EXPECT_EQ(toHex(signature), toHex(expected));
    // Refused for its length: SHA-512 gives 64 bytes and pair has 36.
    EXPECT_FALSE(SystemKeys::sign(held, {ClsPkcs11::kDigestInfo, _zvHash::idSha512}, pair, signature, log));
    // The length is right this time, but CryptoAPI has no identifier for SHA-3.
    EXPECT_FALSE(SystemKeys::sign(held, {ClsPkcs11::kDigestInfo, _zvHash::idSha3_256}, Bytes(std::string(32, 'h')),
                                  signature, log));
}

TEST_F(WindowsKeys, WindowsVerifiesEverySigner) {
    for (const bool isDamaged : {false, true}) {
        const std::string detached = file("detached.p7s"), opaque = file("opaque.p7m");
        // The message has one signer, so this error comes when a second is asked for. Taking any
        // error there for the end of the list would let the damaged round pass.
        if (isDamaged) ksp.secondSignerError = NTE_BAD_SIGNATURE;
        ClsCrypt2 crypt;
        DataBuffer content;
        crypt.put_UncommonOptions(X("MsLegacyVerify"));
        EXPECT_EQ(crypt.VerifyBytes(kContent, Bytes(detached)), !isDamaged) << lastErrorText(crypt);
        EXPECT_TRUE(isDamaged || crypt.get_NumSignerCerts() == 1);
        EXPECT_FALSE(crypt.VerifyBytes(Bytes("other"), Bytes(detached)));
        EXPECT_EQ(crypt.OpaqueVerifyBytes(Bytes(opaque), content), !isDamaged) << lastErrorText(crypt);
        // Shows that Windows did the verification and not the library's own code, which would give
        // the same answers.
        EXPECT_TRUE(has(lastErrorText(crypt), "msLegacyVerifySignature"));
        // Content of a message that failed must not reach the caller.
        EXPECT_EQ(stringOf(content), isDamaged ? "" : "content");
    }
}

TEST_F(WindowsKeys, WindowsOpensTheEnvelopesOfOthers) {
    const Ref<ClsCert> cert = installWithCapiKey();
    std::string errors;
    // An installed key isn't enough here: ksp opens messages once it has messageKey, the private
    // key as PKCS #8 in binary.
    EXPECT_EQ(opened(file("pkcs1.p7e"), cert.get()), "failed");
    DataBuffer key;
    keyObject("rsa")->getPkcs8(key, log);
    ksp.messageKey = stringOf(key);
    EXPECT_EQ(opened(file("pkcs1.p7e"), cert.get(), &errors), "content") << errors;
    EXPECT_EQ(opened(file("oaep.p7e"), nullptr, &errors), "content") << errors;
}

TEST_F(WindowsKeys, WindowsEncryptsWithItsStrongestCipherAndOpensThat) {
    ClsCrypt2 crypt;
    DataBuffer envelope;
    crypt.put_CryptAlgorithm(X("pki"));
    crypt.put_UncommonOptions(X("MsLegacyEncrypt"));
    // Nothing is installed yet, so one of the two steps must fail. The same certificate works
    // below, once it comes with a key in a container.
    EXPECT_FALSE(crypt.SetEncryptCert(*certObject(file("rsa.pem"))) && crypt.EncryptBytes(kContent, envelope));
    const Ref<ClsCert> cert = installWithCapiKey();
    const struct {
        // Zero sets no limit, so the first row shows the library's own choice; the others leave it
        // a single cipher.
        unsigned int only;
        const char* identifier;
    } kCiphers[] = {{0, "06082a864886f70d0307"},  // triple DES: Wine writes no envelope with AES
                    {CALG_DES, "06052b0e030207"},
                    {CALG_RC2, "06082a864886f70d0302300d02013a04080000000000000000"},
                    {CALG_RC4, "06082a864886f70d0304040b0000000000000000000000"}};
    for (const auto& cipher : kCiphers) {
        ksp.onlyCipher = cipher.only;
        DataBuffer content;
        EXPECT_TRUE(crypt.SetEncryptCert(*cert)) << lastErrorText(crypt);
        EXPECT_TRUE(crypt.EncryptBytes(kContent, envelope)) << lastErrorText(crypt);
        // Looks for the cipher's identifier in the hex text of the whole envelope, wherever it
        // stands.
        EXPECT_TRUE(has(toHex(envelope), cipher.identifier)) << toHex(envelope);
        EXPECT_TRUE(crypt.SetDecryptCert(*cert)) << lastErrorText(crypt);
        EXPECT_TRUE(crypt.DecryptBytes(envelope, content)) << lastErrorText(crypt);
        EXPECT_EQ(stringOf(content), "content");
    }
    // A hash is no cipher, so none is left to choose and encryption must fail.
    ksp.onlyCipher = CALG_SHA1;
    EXPECT_FALSE(crypt.EncryptBytes(kContent, envelope));
}

TEST_F(WindowsKeys, ContainersTakeAndGiveKeys) {
    const XString name("Zelvane Container Test"), provider(MS_ENHANCED_PROV_A);
    // Takes over the object it is given, hence the calls of release(). A null pointer gives
    // "none", as does a key that can't be written, so absence can be compared like a value.
    auto pemOf = [](ClsPrivateKey* given) {
        XString pem("none");
        if (const Ref<ClsPrivateKey> key{given}) key->GetPkcs8Pem(pem);
        return std::string(pem.getUtf8());
    };
    const std::string pem = pemOf(keyObject("rsa").release());
    ClsKeyContainer container;
    // Both must fail: no container is open yet, and none of this name exists.
    EXPECT_FALSE(container.GenerateKeyPair(true, 512) || container.OpenContainer(name, true, false));
    ASSERT_TRUE(container.CreateContainer(name, false));
    // Creating a container that is already there has to succeed as well.
    ASSERT_TRUE(container.CreateContainer(name, false));
    // The container belongs to an RSA provider, so it can't take an EC key.
    EXPECT_FALSE(container.ImportPrivateKey(*keyObject("ec"), false));
    EXPECT_TRUE(container.ImportPrivateKey(*keyObject("rsa"), false));
    EXPECT_TRUE(container.OpenContainer(name, false, false)) << lastErrorText(container);
    EXPECT_EQ(pemOf(container.GetPrivateKey(false)), pem);
    // A container has two places for keys, and the flag picks one. The import filled the place of
    // false, so that of true is still empty.
    EXPECT_EQ(pemOf(container.GetPrivateKey(true)), "none");

    Ref<ClsPrivateKey> exported(ClsPrivateKey::createNewCls());
    EXPECT_TRUE(container.ExportKey(name, provider, true, *exported)) << lastErrorText(container);
    EXPECT_EQ(pemOf(exported.release()), pem);
    EXPECT_TRUE(container.GenerateKeyPair(true, 512));
    const Ref<ClsPublicKey> generated(container.GetPublicKey(true));
    ASSERT_TRUE(generated);
    EXPECT_EQ(generated->get_KeySize(), 512);
    EXPECT_TRUE(container.ImportPublicKey(*generated, true));
    // Replaces the generated pair of 512 bits in the second place; the PEM below proves it.
    EXPECT_TRUE(container.ImportPrivateKey(*keyObject("rsa"), true) && container.OpenContainer(name, true, false));
    EXPECT_EQ(pemOf(container.GetPrivateKey(true)), pem) << lastErrorText(container);

    ClsJsonObject keys;
    XString text;
    EXPECT_TRUE(container.GetKeys(provider, keys));
    EXPECT_TRUE(keys.Emit(text));
    EXPECT_TRUE(has(text.getUtf8(), R"("Zelvane Container Test","machineKey":false,"provType":"PROV_RSA_FULL")"))
        << text.getUtf8();
    EXPECT_TRUE(container.FetchContainerNames(false));
    // The user may have other containers, so two ways of counting are compared instead of a fixed
    // number.
    EXPECT_EQ(container.GetNumContainers(false), ClsCsp().get_NumKeyContainers());
    EXPECT_TRUE(container.DeleteContainer());
    // The object still counts as open after the deletion, but it has no key to give, and the name
    // can't be opened again.
    EXPECT_TRUE(container.get_IsOpen());
    EXPECT_EQ(pemOf(container.GetPrivateKey(false)), "none");
    EXPECT_FALSE(container.OpenContainer(name, true, false));
}

TEST_F(WindowsKeys, KeyStorageProvidersObeyTheExportPolicy) {
    const XString provider(KeyStorage::kSoftwareProvider), name("kéy");
    ClsKeyContainer container;
    ClsPrivateKey key;
    // The name is that of a CryptoAPI provider, which is no key storage provider.
    EXPECT_FALSE(container.ImportKey(name, X(MS_ENHANCED_PROV_A), true, true, *keyObject("rsa")));
    // The first flag allows overwriting and the second exporting. So this key gets in but not out,
    // and the next import under its name is refused until overwriting is allowed.
    EXPECT_TRUE(container.ImportKey(name, provider, false, false, *keyObject("rsa")));
    EXPECT_FALSE(container.ExportKey(name, provider, true, key) ||
                 container.ImportKey(name, provider, false, true, *keyObject("ec")));
    EXPECT_TRUE(container.ImportKey(name, provider, true, true, *keyObject("ec")));
    EXPECT_TRUE(container.ExportKey(name, provider, true, key));
    // 256 bits show that the EC key took the place of the RSA key.
    EXPECT_EQ(key.get_BitLength(), 256);
    // The bit is added to those that the import set, and it alone makes the export fail that has
    // just succeeded.
    ksp.keys[L"kéy"].exportPolicy |= 4;  // once, for an archive
    EXPECT_FALSE(container.ExportKey(name, provider, true, key));
    ClsJsonObject json;
    XString text;
    EXPECT_TRUE(container.GetKeys(provider, json));
    EXPECT_TRUE(json.Emit(text));
    EXPECT_TRUE(has(text.getUtf8(), "kéy"));
    EXPECT_FALSE(container.GetKeys(X("Nobody's"), json));
}

TEST_F(WindowsKeys, ProvidersTellTheirAlgorithms) {
    ClsCsp csp;
    XString name;
    EXPECT_EQ(csp.get_EncryptAlgorithmID(), 0);
    EXPECT_TRUE(csp.Initialize());
    EXPECT_EQ(csp.get_EncryptAlgorithmID(), CALG_RC2);
    EXPECT_EQ(csp.get_HashAlgorithmID(), CALG_SHA1);
    // Names are matched without regard to case and spaces. The result is the length in bits, or 0
    // for an unknown name.
    EXPECT_EQ(csp.SetHashAlgorithm(X("md 5")), 128);
    EXPECT_EQ(csp.SetEncryptAlgorithm(X("Enigma")), 0);
    EXPECT_TRUE(csp.HasEncryptAlgorithm(X(" rc4"), 128));
    EXPECT_FALSE(csp.HasEncryptAlgorithm(X("RC4"), 40));
    EXPECT_TRUE(csp.NthHashAlgorithmName(csp.get_NumHashAlgorithms() - 1, name));
    // Indexes run from 0 to the count less one, so the count itself is out of range.
    EXPECT_FALSE(csp.NthHashAlgorithmName(csp.get_NumHashAlgorithms(), name));
    csp.put_ProviderName(X(MS_DEF_PROV_A));
    EXPECT_EQ(csp.get_HashAlgorithmID(), CALG_MD5);
    EXPECT_EQ(csp.get_EncryptNumBits(), 40);
    // An unknown provider must not leave the values of the one before it.
    csp.put_ProviderName(X("Nobody's"));
    EXPECT_EQ(csp.get_ProviderType(), 0);
    EXPECT_EQ(csp.get_NumHashAlgorithms(), 0);

    ClsJsonObject modules;
    EXPECT_TRUE(ClsPkcs11().Discover(true, modules));
    // Finding no module is a success with an empty result.
    EXPECT_EQ(modules.get_Size(), 0);
}

}  // namespace
