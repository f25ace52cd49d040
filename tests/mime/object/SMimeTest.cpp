/*
 * Checks signing, encryption and their reversal against the openssl command line, in both
 * directions. Helpers run openssl cms on a message in a temporary directory and return what it
 * wrote, with certificates and keys from a shared test authority. One group of tests lets openssl
 * open messages made here, another opens messages made by openssl. The rest cover altered and
 * forged messages, nested layers, changes after signing, and keys from a vault. Verifying and
 * decrypting replace the message by its content, so the order of these calls matters throughout.
 */
#include "core/log/LogNull.h"
#include "core/time/ZelvaneSysTime.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/object/Mime.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "support/Command.h"
#include "support/OwnStack.h"

namespace {

// The line end after Hello is part of the signed content, so the tests expect it back in the body.
const std::string kContent = lines("Content-Type: text/plain||Hello|");

const TestCert& leaf() { return TestCa::shared().rsaLeaf(); }

struct Cert : ClsCert {
    explicit Cert(const TestCert& source = leaf(), bool withKey = true) {
        EXPECT_TRUE(LoadFromFile(x(source.certFile)));
        // The key is loaded even if it is not attached, so a test can hand over a certificate
        // without a key and pass the key on its own.
        EXPECT_TRUE(key.LoadPem(x(source.keyPem())));
        if (withKey) SetPrivateKey(key);
    }
    ClsPrivateKey key;
};

// Runs "openssl cms" from one message to another.
std::string cms(const std::string& options, const std::string& in) {
    // Each run has its own directory, so the input and output of nested calls do not meet.
    TempDir dir;
    std::string output;
    EXPECT_EQ(
        runCommand("openssl cms -in " + dir.write("in", in) + " -out " + dir.path("out") + " " + options + " 2>&1",
                   &output),
        0)
        << options << output << in;
    return TempDir::read(dir.path("out"));
}

std::string signedByPeer(const std::string& content, const std::string& options = "") {
    // Without further options openssl makes a multipart with a detached signature; -nodetach puts
    // the content inside the signature instead.
    return cms("-sign -signer " + leaf().certFile + " -inkey " + leaf().keyFile + " " + options, content);
}

std::string encryptedByPeer(const std::string& content, const std::string& options = "-aes256") {
    // The -binary option keeps openssl from converting line ends, so decryption gives back the
    // exact bytes.
    return cms("-encrypt -binary -recip " + leaf().certFile + " " + options, content);
}

std::string decryptedByPeer(const std::string& message) {
    return cms("-decrypt -recip " + leaf().certFile + " -inkey " + leaf().keyFile, message);
}

}  // namespace

TEST(SlowSMimePeer, OpenSslOpensOurs) {
    // Bare line feeds and a byte outside ASCII show any rewriting of the content on its way
    // through a signature or an envelope.
    const std::string content = lines("Content-Type: text/plain; charset=iso-8859-1||\xE9\n\nbare|");
    Cert cert, keyless(leaf(), false), ec(TestCa::shared().ecLeaf());
    for (bool modern : {false, true}) {
        Mime detached("Subject: s\r\n" + kContent), opaque(content), envelope(content);
        for (Mime* mime : {&detached, &opaque, &envelope}) {
            mime->put_UseXPkcs7(!modern);
            mime->put_OaepPadding(modern);
            mime->put_SigningAlg(x(modern ? "pss" : ""));
            mime->put_SigningHashAlg(x(modern ? "sha256" : ""));
            mime->put_Pkcs7CryptAlg(x(modern ? "aes" : "3des"));
            mime->put_Pkcs7KeyLength(192);
        }
        // The certificate has no key attached here, so the signature depends on the key passed
        // beside it.
        ASSERT_TRUE(detached.AddDetachedSignaturePk2(keyless, keyless.key, true)) << detached.log();
        // The subject "s" and the hash name are read as one text, as in "ssha256".
        EXPECT_EQ(detached.field("subject") + got(detached, &ClsMime::get_Micalg), modern ? "ssha256" : "ssha1");
        EXPECT_EQ(got(detached, &ClsMime::get_Boundary).size(), 41u);
        // The -noverify option skips the check of the certificate, while the signature itself is
        // still checked. Subject is absent from the output because it stays on the outer message,
        // outside the signed part.
        EXPECT_EQ(cms("-verify -noverify", bytesOf(detached)), kContent);

        // The first round signs with the elliptic curve key, the second with RSA and PSS padding.
        ASSERT_TRUE(opaque.ConvertToSigned(modern ? cert : ec)) << opaque.log();
        EXPECT_EQ(cms("-verify -noverify", bytesOf(opaque)), content);
        EXPECT_TRUE(opaque.IsSigned());
        EXPECT_TRUE(opaque.get_NumSignerCerts() == 1);
        EXPECT_FALSE(opaque.HasSignatureSigningTime(0));

        // No recipient has been added yet, and the next line offers a key of a kind that
        // encryption does not support. Both calls have to leave the content intact, as the
        // decrypted result at the end shows.
        EXPECT_FALSE(envelope.EncryptN());
        EXPECT_FALSE(envelope.Encrypt(ec));
        ASSERT_TRUE(envelope.AddEncryptCert(cert)) << envelope.log();
        ASSERT_TRUE(envelope.EncryptN()) << envelope.log();
        // The second call puts an envelope around the first, which is why two certificates are
        // counted and the peer has to decrypt twice.
        ASSERT_TRUE(envelope.EncryptN()) << envelope.log();
        EXPECT_EQ(envelope.get_NumEncryptCerts(), 2);
        EXPECT_EQ(got(envelope, &ClsMime::get_ContentType),
                  modern ? "application/pkcs7-mime" : "application/x-pkcs7-mime");
        EXPECT_EQ(decryptedByPeer(decryptedByPeer(bytesOf(envelope))), content);
    }
}

TEST(SlowSMimePeer, WeOpenOpenSsls) {
    for (const char* options : {"", "-crlfeol", "-nodetach", "-nodetach -stream", "-keyopt rsa_padding_mode:pss"}) {
        // The subject goes in front of the header that openssl wrote and so becomes a field of the
        // outer message.
        const std::string message = "Subject: s\n" + signedByPeer(kContent, options);
        Mime asBytes(message), asText;
        asText.LoadMime(x(message));
        for (Mime* mime : {&asBytes, &asText}) {
            // A message that is signed but not encrypted cannot be decrypted, and the attempt must
            // not disturb the check that follows.
            EXPECT_FALSE(mime->Decrypt());
            ASSERT_TRUE(mime->Verify()) << options << mime->log();
            // After the check the signature layer is gone and the content has taken its place,
            // while the outer subject remains: "s", then "text/plain|", then the body.
            EXPECT_EQ(mime->field("subject") + mime->structure() + bodyOf(*mime), "stext/plain|Hello\r\n");
            EXPECT_EQ(got(*owned(mime->GetSignerCert(0)), &ClsCert::get_SubjectCN), "localhost");
            ZelvaneSysTime time;
            EXPECT_TRUE(mime->GetSignatureSigningTime(0, time));
            EXPECT_TRUE(time.m_year > 2020);
            // There is one signer, so index 1 gives null.
            EXPECT_FALSE(mime->GetSignerCert(1));
        }
    }

    const std::string pfx = leaf().pfx("pw");
    DataBuffer pfxBytes;
    pfxBytes.append(pfx.data(), pfx.size());
    Cert keyless(leaf(), false);
    for (const char* options : {"-aes128", "-des3 -stream", "-aes256 -keyopt rsa_padding_mode:oaep"}) {
        // Signed first and encrypted afterwards, so the signature comes into reach once the
        // envelope is open.
        const std::string message = encryptedByPeer(signedByPeer(kContent), options);
        Mime stepwise(message), atOnce(message);
        // With no key at hand all three calls fail, and the message is still the envelope it was.
        EXPECT_FALSE(stepwise.Verify());
        EXPECT_FALSE(stepwise.Decrypt());
        EXPECT_FALSE(stepwise.UnwrapSecurity());
        EXPECT_TRUE(stepwise.IsEncrypted());
        EXPECT_TRUE(stepwise.Decrypt2(keyless, keyless.key));
        EXPECT_TRUE(stepwise.get_NumEncryptCerts() == 1);
        EXPECT_TRUE(stepwise.Verify());
        ASSERT_TRUE(atOnce.AddPfxSourceData(pfxBytes, x("pw")));
        Cert another(TestCa::shared().ecLeaf());
        Mime knowsKey(message);
        // This certificate has a key but is no recipient. Once the PFX data is added, the same
        // call succeeds, since the recipient's key is then found among the added sources.
        EXPECT_FALSE(knowsKey.DecryptUsingCert(another));
        EXPECT_PRED2(has, knowsKey.log(), "No certificate with private key found. None of the recipients'");
        EXPECT_TRUE(knowsKey.AddPfxSourceData(pfxBytes, x("pw")));
        EXPECT_TRUE(knowsKey.DecryptUsingCert(another));
        // One call opens both layers and reports them in fields of the message: one encrypted, one
        // signed, both good.
        ASSERT_TRUE(atOnce.UnwrapSecurity()) << atOnce.log();
        EXPECT_EQ(bytesOf(atOnce),
                  lines("MIME-Version: 1.0|Content-Type: text/plain|X-NumPartsSigned: 1|X-SignaturesValid: yes|"
                        "X-NumPartsEncrypted: 1|X-Decrypted: yes||Hello|"));
        const auto chain = owned(atOnce.GetSignerCertChain(0));
        ASSERT_TRUE(chain) << atOnce.log();
        EXPECT_TRUE(chain->get_ReachesRoot()) << atOnce.log();
    }
    const std::string forEcKey = "-encrypt -binary -aes256 -recip " + TestCa::shared().ecLeaf().certFile;
    // Each message is paired with a part of the log text that names the reason, so a failure for
    // another reason does not pass.
    for (const auto& [message, cause] : {std::pair{encryptedByPeer(kContent, "-aes-128-gcm"), "AES-GCM"},
                                         {cms(forEcKey, kContent), "Only RSA keys"},
                                         {kContent, "Not an encrypted message"}}) {
        Mime mime(message);
        EXPECT_FALSE(mime.DecryptUsingPfxData(pfxBytes, x("pw")));
        EXPECT_NE(mime.log().find(cause), std::string::npos) << mime.log();
    }
}

TEST(SlowSMimePeer, TextMayBeSignedWithTheLineEndsOfMail) {
    const std::string inBinary = "Content-Transfer-Encoding: binary\r\n" + kContent;
    for (const auto& [content, sent, verifies] :
         {std::tuple{kContent, "Hello", true}, {kContent, "Hallo", false}, {inBinary, "Hello", false}}) {
        // Signed with CRLF but delivered with a bare line feed. Plain text is accepted when it
        // matches after its line ends are converted; a changed letter still fails, and so does
        // content marked binary, where line ends count as they are.
        Mime mime(replaced(signedByPeer(content, "-crlfeol"), "Hello\r\n", sent + "\n"s));
        EXPECT_EQ(mime.Verify(), verifies) << mime.log();
        // The signer is known even if the check fails, so a signer count says nothing about
        // validity.
        EXPECT_EQ(mime.get_NumSignerCerts(), 1);
        EXPECT_EQ(bodyOf(mime), sent + "\n"s);
    }
}

TEST(SlowSMimePeer, ForgeriesFail) {
    const std::string good = signedByPeer(kContent, "-crlfeol");
    Mime parsed(good);
    const std::string signature = bytesOf(*owned(parsed.GetPart(1)));
    // A genuine signature, but over empty content. The PEM marker lines are cut away to leave the
    // base64 body of a part.
    const std::string emptySignature =
        lines("Content-Type: application/pkcs7-signature|Content-Transfer-Encoding: base64||") +
        replaced(replaced(signedByPeer("", "-binary -outform PEM"), "-----BEGIN CMS-----", ""), "-----END CMS-----",
                 "");
    const auto multipart = [](const std::vector<std::string>& parts) {
        std::string text = "Content-Type: multipart/signed; boundary=B\r\n\r\n";
        for (const std::string& part : parts) text += "--B\r\n" + part + "\r\n";
        return text + "--B--";
    };
    const std::string evil = lines("Content-Type: text/plain||Pay Eve");
    // Taken out of a multipart as a part, so that the signed data with its own content can be
    // placed beside other text below.
    const std::string opaque = bytesOf(*owned(Mime(multipart({evil, signedByPeer(kContent, "-nodetach")})).GetPart(1)));
    // Shows that the builder makes valid messages from genuine parts, so the failures below come
    // from what was altered.
    ASSERT_TRUE(Mime(multipart({kContent, signature})).Verify());

    for (const std::string& forged : {
             multipart({evil, signature}),
             multipart({kContent, signature, evil}),
             multipart({evil, lines("Content-Type: application/pkcs7-signature||junk")}),
             multipart({evil, evil}),
             multipart({evil}),
             multipart({emptySignature, evil}),
             multipart({evil, replaced(opaque, "pkcs7-mime", "pkcs7-signature")}),  // which brings a content of its own
             lines("Content-Type: multipart/signed||text"),
             lines("Content-Type: application/pkcs7-mime; smime-type=signed-data||junk"),
             lines("Content-Type: application/pkcs7-mime||junk"),
             replaced(signature, "pkcs7-signature", "pkcs7-mime; smime-type=signed-data"),
         }) {
        EXPECT_FALSE(Mime(forged).Verify()) << forged;
        // The field is claimed twice, since removing just the first would leave a message that
        // still calls itself valid.
        Mime mime("X-SignaturesValid: yes\r\nX-SignaturesValid: yes\r\n" + forged);
        EXPECT_FALSE(mime.UnwrapSecurity()) << forged;
        EXPECT_EQ(bytesOf(mime).find("Valid: yes"), std::string::npos);
    }
    // Unwrapping a message without any layer succeeds, and still removes a claim that the sender
    // wrote into it.
    Mime plain("X-Decrypted: yes\r\n" + kContent);
    EXPECT_TRUE(plain.UnwrapSecurity());
    EXPECT_EQ(bytesOf(plain), kContent);
}

TEST(SlowSMimePeer, LayersInsideLayers) {
    Cert cert;
    // Sums up a result as text: the number of signed layers, then of encrypted ones, then " whole"
    // if the root was signed and " failed" if a layer did not check out. One of each around
    // everything reads "11 whole".
    const auto unwrap = [&cert](const std::string& bytes, bool stopAtMixed) {
        LogNull log;
        MimeMessage2 entity;
        UnwrapInfo info;
        _clsCades options;
        info.m_stopAtMixed = stopAtMixed;
        entity.loadMimeComplete2(bytes.data(), bytes.size(), false, log, false);
        entity.unwrapSecurity3(info, options, *cert.getSystemCertsPtr(), log);
        return std::to_string(info.m_numSigned) + std::to_string(info.m_numEncrypted) +
               (info.m_rootSigned ? " whole" : "") + (info.m_allSigsValid && info.m_allDecrypted ? "" : " failed");
    };
    const std::string inner = signedByPeer(kContent, "-nodetach");
    // Unsigned text stands next to a signed part, so the signature covers just a portion of the
    // message.
    const std::string beside =
        lines("Content-Type: multipart/mixed; boundary=B||--B||Pay Eve|--B|") + inner + "\r\n--B--";
    // Stopping at the multipart finds nothing. Going in counts the signed part, but without "
    // whole", and an envelope around it does not change that.
    EXPECT_EQ(unwrap(beside, true), "00");
    EXPECT_EQ(unwrap(beside, false), "10");
    EXPECT_EQ(unwrap(encryptedByPeer(beside), false), "11");
    EXPECT_EQ(unwrap(encryptedByPeer(inner), true), "11 whole");
    // The outer signature is made over text already altered, so it holds while the inner one
    // fails. Both are counted, and one bad layer marks the total as failed.
    EXPECT_EQ(unwrap(signedByPeer(replaced(signedByPeer(kContent), "Hello", "Hallo")), true), "20 whole failed");

    for (const auto& [content, warning] :
         {std::pair{encryptedByPeer(kContent), ""},
          {lines("Content-Type: application/pkcs7-mime; smime-type=compressed-data||x"),
           "warning: What S/MIME has comp"}}) {
        Mime mime(signedByPeer(content));
        // Verify takes off the signature and leaves the layer below closed. Compressed data is
        // likewise left in place, reported as encrypted and noted in the log.
        EXPECT_TRUE(mime.Verify());
        EXPECT_PRED2(has, mime.log(), warning);
        EXPECT_TRUE(mime.IsEncrypted());
    }

    // The signed content has no header of its own. Its type and name then follow from the outer
    // file name without the .p7m ending, and the body keeps its line feeds and zero byte.
    Mime document(replacedAll(signedByPeer("%PDF\n\n\0"s, "-nodetach -binary"), "smime.p7m", "a.pdf.p7m"));
    EXPECT_TRUE(document.Verify());
    EXPECT_EQ(document.structure() + got(document, &ClsMime::get_Filename) + bodyOf(document),
              "application/pdf|a.pdf%PDF\n\n\0"s);

    std::string deep;
    // Each level has a boundary of its own, so the levels really nest and the signed message lies
    // below a thousand of them. The result must be a failure, not the "00" of a message that has
    // no signatures.
    for (int i = 0; i < 1000; i++)
        deep +=
            lines("Content-Type: multipart/mixed; boundary=b" + std::to_string(i) + "||--b" + std::to_string(i) + "|");
    runOnOwnStack([&] { EXPECT_EQ(unwrap(deep + inner, false), "00 failed"); });
}

TEST(SlowSMimePeer, OurSignaturesSurviveAndFailuresChangeNothing) {
    Cert cert, keyless(leaf(), false);
    Mime mime;
    mime.SetHeaderField(x("Subject"), x("s"));
    mime.SetBodyFromPlainText(x("bare\n\nü"));
    const std::string before = bytesOf(mime);
    // Without a private key both ways of signing fail, and they must do so before anything in the
    // message is changed.
    EXPECT_FALSE(mime.AddDetachedSignature2(keyless, true));
    EXPECT_FALSE(mime.ConvertToSigned(keyless));
    EXPECT_EQ(bytesOf(mime), before);

    ASSERT_TRUE(mime.AddDetachedSignature(cert));
    Mime asText, attached;
    asText.LoadMime(x(got(mime, &ClsMime::GetMime)));
    EXPECT_TRUE(asText.Verify());
    EXPECT_TRUE(attached.AppendPart(mime));
    Mime copy(bytesOf(attached));
    EXPECT_TRUE(copy.ContainsSignedParts());
    // The appended message is the last part, whatever stands before it. Verifying it replaces it
    // by its content inside the tree, so the next line finds no signed part any more.
    EXPECT_TRUE(owned(copy.GetPart(copy.get_NumParts() - 1))->Verify());
    EXPECT_FALSE(copy.ContainsSignedParts());
}

TEST(SMime, ASignatureIsNotOverWhatWasChangedSince) {
    Cert cert;
    Mime mime(kContent);
    ASSERT_TRUE(mime.AddDetachedSignature(cert));
    const std::string before = bytesOf(mime);
    // Replaces the text inside the signed content, going through the part and not through the
    // signed message around it.
    const auto change = [](ClsMime& loaded) { return owned(loaded.GetPart(0))->SetBodyFromPlainText(x("Bye")); };

    Mime read(before), changed(before), signedAgain(before);
    // Merely looking at a part must not alter the bytes that the signature covers.
    EXPECT_EQ(bodyOf(*owned(read.GetPart(0))), "Hello\r\n");
    EXPECT_TRUE(bytesOf(read) == before);
    EXPECT_TRUE(read.Verify());

    ASSERT_TRUE(change(changed));
    ASSERT_TRUE(change(signedAgain));
    EXPECT_NE(bytesOf(changed).find("\r\n\r\nBye"), std::string::npos) << bytesOf(changed);
    // The loaded object has to fail just like its written form. If it checked the bytes it once
    // read, it would confirm a text that is no longer there.
    EXPECT_FALSE(Mime(bytesOf(changed)).Verify());
    EXPECT_FALSE(changed.Verify());
    const auto content = owned(signedAgain.GetPart(0));
    // Signing the changed part again gives that part a valid signature of its own, which covers
    // "Bye" and not the old text.
    EXPECT_TRUE(content->AddDetachedSignature(cert));
    EXPECT_TRUE(content->Verify());
    EXPECT_EQ(bodyOf(*content), "Bye");
}

TEST(SlowSMimePeer, AVaultBringsKeysAndIssuers) {
    TempDir dir;
    ClsXmlCertVault vault;
    vault.put_MasterPassword(x("master"));
    ASSERT_TRUE(vault.AddPfxFile(x(dir.write("leaf.pfx", leaf().pfx("pw"))), x("pw")));
    Cert keyless(leaf(), false);
    // One mailer labels the signed data inside its envelopes as an envelope, too.
    const std::string inner = replaced(signedByPeer(kContent, "-nodetach"), "signed-data", "enveloped-data");
    Mime mime("X-Mailer: GroupWise 7\n" + encryptedByPeer(inner));
    // Neither the key nor the issuer is known until the vault is attached, so both calls fail
    // first and succeed below.
    EXPECT_FALSE(mime.UnwrapSecurity());
    EXPECT_FALSE(owned(mime.FindIssuer(keyless)));

    ASSERT_TRUE(mime.UseCertVault(vault)) << mime.log();
    ASSERT_TRUE(mime.UnwrapSecurity()) << mime.log();
    // The inner layer is handled as signed data although its label says otherwise, as the valid
    // signature and the readable text show.
    EXPECT_EQ(mime.field("X-SignaturesValid") + bodyOf(mime), "yesHello\r\n");
    const auto issuer = owned(mime.FindIssuer(keyless));
    ASSERT_TRUE(issuer) << mime.log();
    // The issuer is recognized by its subject, which equals the issuer name in the leaf
    // certificate.
    EXPECT_EQ(got(*issuer, &ClsCert::get_SubjectDN), got(keyless, &ClsCert::get_IssuerDN));
}
