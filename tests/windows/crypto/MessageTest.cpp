#include "mime/object/ClsMime.h"
#include "pki/crypt/ClsCrypt2.h"
#include "windows/crypto/WindowsFixture.h"

namespace {

const DataBuffer kContent = Bytes("content");

// Messages that are left to Windows.
class WindowsMessages : public WindowsFixture {
  protected:
    static Ref<ClsCert> withKey(const std::string& name) {
        Ref<ClsCert> cert = certObject(file(name + ".pem"));
        EXPECT_TRUE(cert->SetPrivateKey(*keyObject(name)));
        return cert;
    }

    static std::string verifiedOpaque(const std::string& message) {
        ClsCrypt2 crypt;
        DataBuffer content;
        crypt.put_UncommonOptions(X("MsLegacyVerify"));
        const bool valid = crypt.OpaqueVerifyBytes(Bytes(message), content);
        EXPECT_TRUE(has(lastErrorText(crypt), "msLegacyVerifySignature"));
        EXPECT_TRUE(valid || content.empty());
        return valid ? stringOf(content) : "not " + lastErrorText(crypt);
    }
};

// Wine verifies what a signer has signed, and doesn't see that this is another content's digest.
TEST_F(WindowsMessages, ASignersDigestIsThatOfTheContent) {
    const Ref<ClsCert> cert = withKey("rsa");
    ClsCrypt2 signer, verifier;
    DataBuffer detached, opaque;
    signer.put_HashAlgorithm(X("sha256"));
    ASSERT_TRUE(signer.SetSigningCert(*cert)) << lastErrorText(signer);
    ASSERT_TRUE(signer.SignBytes(kContent, detached, nullptr)) << lastErrorText(signer);
    ASSERT_TRUE(signer.OpaqueSignBytes(kContent, opaque, nullptr)) << lastErrorText(signer);
    verifier.put_UncommonOptions(X("MsLegacyVerify"));
    EXPECT_TRUE(verifier.VerifyBytes(kContent, detached)) << lastErrorText(verifier);
    EXPECT_FALSE(verifier.VerifyBytes(Bytes("other"), detached));
    std::string message = stringOf(opaque);
    EXPECT_EQ(verifiedOpaque(message), "content");
    message[message.find("content")] = 'C';
    EXPECT_NE(verifiedOpaque(message), "Content");
    EXPECT_NE(verifiedOpaque(stringOf(detached)), "");
}

TEST_F(WindowsMessages, MailIsVerified) {
    const Ref<ClsCert> cert = withKey("rsa");
    for (const bool isDetached : {true, false}) {
        ClsMime signer;
        XString text, body;
        ASSERT_TRUE(signer.SetBodyFromPlainText(X("content"))) << lastErrorText(signer);
        ASSERT_TRUE(isDetached ? signer.AddDetachedSignature(*cert) : signer.ConvertToSigned(*cert))
            << lastErrorText(signer);
        ASSERT_TRUE(signer.GetMime(text)) << lastErrorText(signer);
        for (const bool isDamaged : {false, true}) {
            if (isDamaged && !isDetached) continue;
            if (isDamaged) text.replaceAllOccurancesUtf8("\r\ncontent", "\r\nCONTENT", false);
            ClsMime mime;
            mime.put_UncommonOptions(X("MsLegacyVerify"));
            ASSERT_TRUE(mime.LoadMime(text));
            EXPECT_EQ(mime.Verify(), !isDamaged) << lastErrorText(mime);
            EXPECT_TRUE(has(lastErrorText(mime), "msLegacyVerify"));
            EXPECT_TRUE(isDamaged || mime.get_NumSignerCerts() == 1);
            EXPECT_TRUE(mime.GetBodyDecoded(body));
            EXPECT_STREQ(body.getUtf8(), isDamaged ? "CONTENT" : "content");
        }
    }
}

}  // namespace
