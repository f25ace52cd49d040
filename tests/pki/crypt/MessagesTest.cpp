#include "objects/ClsBinData.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/crypt/CryptTest.h"
#include "pki/keys/ClsPrivateKey.h"

namespace {

struct Cert : Held<ClsCert> {
    explicit Cert(const TestCert& cert) { EXPECT_TRUE(object->LoadPem(Text(cert.pem()))); }
};

struct Key : Held<ClsPrivateKey> {
    explicit Key(const TestCert& cert) { EXPECT_TRUE(object->LoadPem(Text(cert.keyPem()))); }
};

string derOf(ClsCert* adopted) {
    const Held<ClsCert> cert(adopted);
    DataBuffer der;
    return adopted && cert->ExportCertDer(der) ? str(der) : "none";
}

const string kVerify = "cms -verify -binary -noverify -inform DER";

}  // namespace

TEST(CryptMessagesPeer, ThePeerVerifiesOurSignatures) {
    const TestCert &rsa = TestCa::shared().rsaLeaf(), &ec = TestCa::shared().ecLeaf();
    const TempDir dir;
    const string path = dir.write("content", "content"), detached = kVerify + " -content " + path;
    Crypt crypt;
    DataBuffer signature;
    EXPECT_FALSE(crypt->SetSigningCert2(*Cert(rsa), *Key(ec)));
    EXPECT_FALSE(crypt->SignString("content"_x, signature, nullptr));
    ASSERT_TRUE(crypt->SetSigningCert2(*Cert(rsa), *Key(rsa)));
    crypt->put_HashAlgorithm("sha256"_x);
    crypt->put_SigningAlg("pss"_x);
    ASSERT_TRUE(crypt->SignString("content"_x, signature, nullptr));
    EXPECT_EQ(openssl(detached, str(signature)), "content");
    ASSERT_TRUE(crypt->CreateP7M(Text(path), Text(dir.path("p7m")), nullptr));
    EXPECT_EQ(openssl(kVerify, TempDir::read(dir.path("p7m"))), "content");
    XString hash, encoded;
    ASSERT_TRUE(crypt->HashStringENC("content"_x, hash));
    ASSERT_TRUE(crypt->SignHashENC(hash, "sha256"_x, "hex"_x, encoded, nullptr));
    EXPECT_EQ(openssl(detached, fromHex(encoded.getUtf8())), "content");

    Held<ClsBinData> data;
    data->m_data.appendStr("content");
    const Cert second(ec);
    ASSERT_TRUE(second->SetPrivateKey(*Key(ec)));
    ASSERT_TRUE(crypt->OpaqueSignBd(*data, nullptr));
    ASSERT_TRUE(crypt->CoSign(*data, *second, *data));
    EXPECT_EQ(openssl(kVerify, str(data->m_data)), "content");
    EXPECT_TRUE(crypt->OpaqueVerifyBd(*data));
    EXPECT_EQ(crypt->get_NumSignerCerts(), 2);

    crypt->put_CmsOptions(R"({"CanonicalizeITIDA":true})"_x);
    ASSERT_TRUE(crypt->CreateP7S(Text(dir.write("invoice", R"({"a":1})")), Text(dir.path("p7s")), nullptr));
    EXPECT_TRUE(crypt->VerifyP7S(Text(dir.write("canonical", R"("A""1")")), Text(dir.path("p7s"))));
}

TEST(CryptMessagesPeer, KeysForPssAloneStayThat) {
    const TempDir dir;
    const string key = dir.path("key"), cert = dir.path("cert"), data = dir.write("content", "content");
    ASSERT_EQ(runCommand("openssl genpkey -algorithm RSA-PSS -pkeyopt rsa_keygen_bits:2048 -pkeyopt "
                         "rsa_pss_keygen_md:sha256 -pkeyopt rsa_pss_keygen_mgf1_md:sha256 -out " +
                         key + " 2>/dev/null && openssl req -x509 -new -subj /CN=a -key " + key + " -out " + cert),
              0);
    const Held<ClsPrivateKey> own;
    const Held<ClsCert> signer;
    XString pem;
    ASSERT_TRUE(own->LoadPemFile(Text(key)));
    ASSERT_TRUE(own->GetPkcs8Pem(pem));
    ASSERT_TRUE(signer->LoadFromFile(Text(cert)));
    EXPECT_EQ(openssl("pkey", pem.getUtf8()), TempDir::read(key));
    Crypt crypt;
    DataBuffer signature, pfx;
    ASSERT_TRUE(crypt->SetSigningCert2(*signer, *own));
    EXPECT_FALSE(crypt->SignString("content"_x, signature, nullptr)) << "with SHA-1";
    crypt->put_HashAlgorithm("sha256"_x);
    ASSERT_TRUE(crypt->SignString("content"_x, signature, nullptr));
    EXPECT_EQ(openssl(kVerify + " -content " + data, str(signature)), "content");
    ASSERT_TRUE(signer->SetPrivateKey(*own));
    ASSERT_TRUE(signer->ExportToPfxData("pw"_x, false, pfx));
    EXPECT_NE(openssl("pkcs12 -nodes -nocerts -passin pass:pw", str(pfx)).find(TempDir::read(key)), string::npos);
}

TEST(CryptMessagesPeer, WeVerifyThePeersSignatures) {
    const TestCert& signer = TestCa::shared().rsaLeaf();
    const string sign = "smime -sign -binary -signer " + signer.certFile + " -inkey " + signer.keyFile;
    const string pem = openssl(sign + " -nodetach -outform PEM", "content");
    Crypt crypt;
    crypt->put_EncodingMode("base64");
    XString text;
    DataBuffer content;
    EXPECT_TRUE(crypt->OpaqueVerifyBytes(Bytes(pem), content));
    EXPECT_TRUE(crypt->OpaqueVerifyStringENC(Text(pem), text));
    EXPECT_STREQ(text.getUtf8(), "content");
    EXPECT_EQ(derOf(crypt->GetLastCert()), signer.der());
    EXPECT_TRUE(Held<ClsCertChain>(crypt->GetSignerCertChain(0)).object);
    EXPECT_TRUE(crypt->GetSignatureSigningTimeStr(0, text));
    EXPECT_FALSE(text.isEmpty());

    const TempDir dir;
    const Text out(dir.path("out"));
    EXPECT_FALSE(crypt->VerifyP7M(Text(dir.path("missing")), out));
    EXPECT_EQ(derOf(crypt->GetLastCert()), "none");

    string forged = openssl(sign + " -nodetach -outform DER", "content");
    forged[forged.find("content")] = 'C';
    const Text forgedFile(dir.write("forged", forged));
    EXPECT_FALSE(crypt->OpaqueVerifyBytes(Bytes(forged), content));
    EXPECT_TRUE(crypt.logged("cause: This isn't the content that was signed"));
    EXPECT_EQ(str(content), "Content");
    EXPECT_FALSE(crypt->OpaqueVerifyString(Bytes(forged), text));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_FALSE(crypt->VerifyP7M(forgedFile, out));
    EXPECT_FALSE(crypt->ReadFile(out, content));
    crypt->put_UncommonOptions("CMS_ALWAYS_EXTRACT"_x);
    EXPECT_FALSE(crypt->VerifyP7M(forgedFile, out));
    EXPECT_EQ(TempDir::read(out.getUtf8()), "Content");

    const Bytes bare(openssl(sign + " -nocerts -outform DER", "content"));
    Crypt other;
    EXPECT_FALSE(other->VerifyString("content"_x, bare));
    ASSERT_TRUE(other->SetVerifyCert(*Cert(signer)));
    EXPECT_TRUE(other->VerifyString("content"_x, bare));
    EXPECT_FALSE(other->VerifyString("Content"_x, bare));
    EXPECT_TRUE(other->Pkcs7ExtractDigest(0, Text(toHex(bare)), text));
    EXPECT_EQ(text.getUtf8(), toHex(bare).substr(2 * (bare.getSize() - 256)));
    EXPECT_FALSE(other->Pkcs7ExtractDigest(1, Text(toHex(bare)), text));
}

TEST(CryptMessagesPeer, EnvelopesGoBothWaysWithThePeer) {
    const TestCert& recipient = TestCa::shared().rsaLeaf();
    Crypt crypt;
    crypt->put_CryptAlgorithm("pki"_x);
    EXPECT_EQ(crypt.encrypt("content"), "failed");
    ASSERT_TRUE(crypt->SetEncryptCert(*Cert(recipient)));
    for (const bool oaep : {false, true}) {
        crypt->put_OaepPadding(oaep);
        crypt->put_Pkcs7CryptAlg(oaep ? "aes"_x : "3des"_x);
        const string sealed = crypt.encrypt("content");
        EXPECT_EQ(sealed.find(cms::oid("1.2.840.113549.1.1.7")) != string::npos, oaep);
        EXPECT_EQ(openssl("cms -decrypt -inform DER -inkey " + recipient.keyFile, sealed), "content");
    }

    const string sealed = openssl("cms -encrypt -binary -aes256 -outform DER -recip " + recipient.certFile, "content");
    EXPECT_EQ(crypt.decrypt(sealed), "failed");
    crypt->SetDecryptCert(*Cert(recipient));
    EXPECT_EQ(crypt.decrypt(sealed), "failed");
    EXPECT_TRUE(crypt.logged("Certificate does not have a private key installed."));
    crypt->SetDecryptCert2(*Cert(recipient), *Key(recipient));
    EXPECT_EQ(crypt.decrypt(sealed), "content");
    DataBuffer content;
    EXPECT_FALSE(crypt->OpaqueVerifyBytes(Bytes(sealed), content));
    EXPECT_TRUE(crypt.logged("Cannot verify opaque signature -- not a PKCS7 SignedData object."));
    EXPECT_FALSE(crypt->VerifyString("content"_x, Bytes(sealed)));
    EXPECT_TRUE(crypt.logged("Cannot verify detached signature -- not a PKCS7 SignedData object."));

    Crypt searching;
    searching->put_CryptAlgorithm("pki"_x);
    ASSERT_TRUE(searching->AddPfxSourceData(Bytes(recipient.pfx("word")), "word"_x));
    EXPECT_EQ(searching.decrypt(sealed), "content");
    EXPECT_EQ(derOf(searching->GetDecryptCert()), recipient.der());
    EXPECT_EQ(searching.decrypt("garbage"), "failed");
    EXPECT_EQ(derOf(searching->GetDecryptCert()), "none");
}

TEST(CryptMessagesPeer, EnvelopesOfFilesAndStreams) {
    const TestCert &recipient = TestCa::shared().rsaLeaf(), &other = TestCa::shared().ecLeaf();
    const TempDir dir;
    Crypt crypt;
    crypt->put_CryptAlgorithm("pki"_x);
    ASSERT_TRUE(crypt->SetEncryptCert(*Cert(recipient)));
    ASSERT_TRUE(crypt->SetDecryptCert2(*Cert(recipient), *Key(recipient)));
    for (const size_t size : {0, 1, 16, 100, 64000, 200000}) {
        SCOPED_TRACE(size);
        const string content(size, 'c'), path = dir.write("content", content);
        for (const string& sealed : {asFile(crypt, true, content), asStream(crypt, true, content, 5000)}) {
            EXPECT_TRUE(openssl("cms -decrypt -binary -inform DER -inkey " + recipient.keyFile, sealed) == content);
            EXPECT_EQ(crypt.decrypt(sealed), content);
            EXPECT_EQ(asFile(crypt, false, sealed), content);
            EXPECT_TRUE(asStream(crypt, false, sealed, 5000) == content);
        }
        ASSERT_TRUE(crypt->ZvEncryptFile(Text(path), Text(path), nullptr));
        ASSERT_TRUE(crypt->ZvDecryptFile(Text(path), Text(path), nullptr));
        EXPECT_TRUE(TempDir::read(path) == content);
    }
    const string sealed =
        openssl("cms -encrypt -binary -aes256 -stream -outform DER -recip " + recipient.certFile, string(9000, 'c'));
    EXPECT_EQ(asFile(crypt, false, sealed), string(9000, 'c'));
    crypt->SetDecryptCert2(*Cert(other), *Key(other));
    EXPECT_EQ(asFile(crypt, false, sealed), "failed");
    EXPECT_TRUE(crypt.logged("cause: Failed to decrypt symmetric key: an RSA key is needed."));
}
