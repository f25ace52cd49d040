/*
 * Takes small keys of four types in DER, JWK and XML, damages copies of them and hands each copy
 * to the loader that its first byte suggests. A refused copy must leave the key object empty; one
 * that loads goes on through export, key id, signing, verifying and key checking. The results of
 * those later calls aren't compared with anything, so trouble there shows as a crash or a hang.
 */
#include <gtest/gtest.h>

#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "support/Mutations.h"

using namespace std::string_literals;

namespace {

// Every form of small keys of all types.
std::vector<std::string> forms() {
    LogNull log;
    std::vector<std::string> all;
    DataBuffer der, seed;
    StringBuffer text;
    _zvPublicKey rsa, dsa, ecc, ed25519;
    rsa.initNewKey(_zvPublicKey::kRsa);
    Rsa2::make_key(64, 3, *rsa.getRsaKey_careful(), log);
    dsa.initNewKey(_zvPublicKey::kDsa);
    _zvDsa::make_dsa_key(256, 20, 20, *dsa.getDsaKey_careful(), log);
    seed.appendCharN(5, 32);
    ecc.loadEccPrivateRaw("P-256", seed, log);
    ed25519.loadEd25519(seed.getData2(), seed.getData2());
    // Copied out at once, because the next form is written into the same der. Four keys with four
    // DER and three text forms each give 28 seeds.
    auto addDer = [&](bool ok) {
        EXPECT_TRUE(ok);
        all.emplace_back(reinterpret_cast<const char*>(der.getData2()), der.getSize());
    };
    auto addText = [&](bool ok) {
        EXPECT_TRUE(ok);
        all.emplace_back(text.getString(), text.getSize());
    };
    for (const _zvPublicKey* key : {&rsa, &dsa, &ecc, &ed25519}) {
        for (const bool traditional : {false, true}) {
            addDer(key->toPrivKeyDer(traditional, der, log));
            addDer(key->toPubKeyDer(traditional, der, log));
        }
        addText(key->toPrivKeyJwk(text, log));
        addText(key->toPrivKeyXml(text, log));
        addText(key->toPubKeyXml(text, log));
    }
    return all;
}

// Keys from strangers: whatever loads can also be used, without harm and in little time.
TEST(KeyInput, SurvivesMutation) {
    const std::vector<std::string> seeds = forms();
    LogNull log;
    // The suffix s keeps the zero byte in front; as a plain C string the list would be empty.
    Mutations damaged(3000, "\x00\x01\x02\x80\xFF\"<>=0"s);
    damaged.m_fewest = 0;
    damaged.m_most = 3;
    const unsigned char hash[20] = {1, 2, 3};
    int loaded = 0, refused = 0;
    while (damaged.next()) {
        const std::string data = damaged.copyOf(damaged.anyOf(seeds));
        DataBuffer bytes, out;
        StringBuffer text;
        bytes.append(data.data(), static_cast<unsigned int>(data.size()));
        text.append(bytes);
        _zvPublicKey key;
        // An empty copy may come here too: data[0] of an empty string is a zero byte, which leads
        // to the DER loader.
        if (!(data[0] == '{'   ? key.loadAnyJwk(text, log)
              : data[0] == '<' ? key.loadAnyXml(text, log)
                               : key.loadAnyDer(bytes, log))) {
            EXPECT_TRUE(key.isEmpty());
            ++refused;
            continue;
        }
        ++loaded;
        bool valid;
        key.toPubKeyDer(false, out, log);
        key.toPrivKeyDer(false, out, log);
        key.getZelvaneKeyId64(text, log);
        if (const rsa_key* rsa = key.getRsaKey_careful()) {
            Rsa2::padAndSignHash(hash, 20, Rsa2::kPkcs15, _zvHash::idSha1, 0, *rsa, 1, out, log);
            Rsa2::verifyHash(hash, 20, hash, 20, _zvHash::idSha1, Rsa2::kPkcs15, 1, valid, *rsa, 0, log);
            Rsa2::verify_key(*rsa, log);
        }
        if (const dsa_key* dsa = key.getDsaKey_careful()) {
            // Emptied of what the exports above left, so that verify_hash gets nothing but what
            // sign_hash put there.
            out.clear();
            _zvDsa::sign_hash(hash, 20, *dsa, out, log);
            _zvDsa::verify_hash(out.getData2(), out.getSize(), hash, 20, *dsa, valid, log);
            _zvDsa::verify_key(*dsa, log);
        }
    }
    // Guards against a test that passes because nearly all is refused. Of 1000 copies with 750
    // refused, 250 loaded is too few and 251 of 749 is enough.
    EXPECT_GT(loaded, refused / 3);
}

}  // namespace
