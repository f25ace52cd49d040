/*
 * Drives the client's side of an SSH key exchange without a network, while the test takes the
 * server's part. Messages go in through exchange.handle(), and the client's own come back through
 * the Link callbacks into sent, from which exchangeWith() computes the hash it signs. The exchange
 * object lives as long as the test, so a second call of exchangeWith() is a later exchange of the
 * same connection.
 */
#include "core/log/LogNull.h"
#include "crypto/hash/HashState.h"
#include "ssh/kex/SshKeyAgreement.h"
#include "ssh/kex/SshKeyExchange.h"
#include "ssh/kex/SshSignature.h"
#include "SshTesting.h"

namespace {

// Plays the server, with our own lists of algorithms.
class SshKeyExchangeTest : public testing::Test, SshKeyExchange::Link {
  protected:
    static ClsRef<ClsSshKey> newRsaKey() {
        auto key = make<ClsSshKey>();
        EXPECT_TRUE(key->GenerateRsaKey(1024, 65537));
        return key;
    }

    // Whether the client goes through a whole exchange.
    bool exchangeWith(const ClsSshKey& hostKey, const char* signatureName) {
        _zvPublicKey key;
        Bytes kexInit, blob, secret, hashed, signature, reply("\x1F");
        const unsigned int before = exchange.numCompleted();
        EXPECT_TRUE(hostKey.toKey(key, log));
        EXPECT_TRUE(key.toSshPublicBlob(blob, log));
        EXPECT_TRUE(SshAlgorithms::makeKexInit({}, nullptr, kexInit));
        // From here on, entry 0 is the client's KEXINIT of this exchange and entry 1 its value.
        sent.clear();
        EXPECT_TRUE(exchange.handle(kexInit, 0, log));
        const Bytes clientsField(sent.at(1).substr(1));
        const auto ours = SshKeyAgreement::begin(*exchange.choice().kex, {}, {}, log);
        EXPECT_TRUE(ours->agree(Bytes(sent.at(1).substr(5)), secret, log));

        // Must have the order and the bytes that the client hashes, or no signature would verify.
        for (const std::string& field : {std::string("c"), std::string("s"), sent.at(0), kexInit.str(), blob.str()})
            SshMessage::pack_db(Bytes(field), hashed);
        // These three carry their lengths already, so they are added without pack_db.
        hashed.append(Bytes(clientsField.str() + stringOf(ours->publicField()) + secret.str()));
        Digest hash;
        digestOf(kSha256, hashed, hash);
        EXPECT_TRUE(
            SshSignature::sign(*SshAlgorithms::findSignatureMethod(signatureName), key, {hash, 32}, signature, log));
        SshMessage::pack_db(blob, reply);
        reply.append(ours->publicField());
        SshMessage::pack_db(signature, reply);
        // The count tells a finished exchange from one whose messages were merely accepted.
        return exchange.handle(reply, 1, log) && exchange.handle(Bytes("\x15"), 2, log) &&
               exchange.numCompleted() > before;
    }

    void send(SshBytes payload) override { sent.emplace_back(payload.chars(), payload.size); }
    // The keys can be ignored because the messages are passed on unencrypted.
    bool useSendKeys(const SshKeys&, bool) override { return true; }
    bool useReceiveKeys(const SshKeys&, bool) override { return true; }

    LogNull log;
    std::vector<std::string> sent;
    const SshPreferences preferences{};
    const StringBuffer client{"c"}, server{"s"};
    // Stays last, as it is built from the members above.
    SshKeyExchange exchange{*this, preferences, client, server};
};

TEST_F(SshKeyExchangeTest, ALaterOneNeedsTheSameHostKey) {
    const auto key = newRsaKey();
    ASSERT_TRUE(exchangeWith(*key, "rsa-sha2-512"));
    ASSERT_TRUE(exchangeWith(*key, "rsa-sha2-512"));
    EXPECT_FALSE(exchangeWith(*newRsaKey(), "rsa-sha2-512"));
    // sent is cleared by each exchange, so this counts the refused one alone.
    EXPECT_EQ(sent.size(), 2u);  // no NEWKEYS
}

TEST_F(SshKeyExchangeTest, AWeakerSignatureIsNoAnswer) {
    // The signature is a correct one by a fitting key, and only its algorithm is refused. The host
    // key must not be remembered then.
    EXPECT_FALSE(exchangeWith(*newRsaKey(), "ssh-rsa"));
    EXPECT_EQ(exchange.hostKeyFingerprint().getSize(), 0u);
}

}  // namespace
