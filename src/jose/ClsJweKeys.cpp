// How each recipient gets the content's key (RFC 7518, section 4).
#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/Pkcs5.h"
#include "crypto/random/_zvPrngR250.h"
#include "crypto/random/ZelvaneRand.h"
#include "jose/ClsJwe.h"
#include "jose/JweContent.h"
#include "json/ClsJsonObject.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

using namespace jose;

namespace {

enum class Family { kPbes2, kRsa, kEcdh, kDirect, kGcmWrap, kKeyWrap, kUnknown };

// Sorts by parts of the name, so names that don't exist can land in a family; its own code deals
// with those. The order matters: A128GCMKW also begins with A and ends with KW, so the GCM test
// has to come before the plain key wrap.
Family familyOf(const StringBuffer& alg, LogBase& log) {
    if (alg.beginsWith("PBES2")) return Family::kPbes2;
    if (alg.beginsWith("RSA")) return Family::kRsa;
    if (alg.beginsWith("ECDH-ES")) return Family::kEcdh;
    if (alg.equals("dir")) return Family::kDirect;
    if (alg.endsWith("GCMKW")) return Family::kGcmWrap;
    if (alg.beginsWith("A") && alg.endsWith("KW")) return Family::kKeyWrap;
    log.LogError("Unsupported alg");
    log.LogDataSb("alg", alg);
    return Family::kUnknown;
}

// The result is false in each case, so callers can put it behind || or return it directly.
bool failFor(int index, const char* message, LogBase& log) {
    log.LogError(message);
    log.LogDataLong("recipientIndex", index);
    return false;
}

bool refuseAlg(const StringBuffer& alg, LogBase& log) {
    log.LogError("There is no such alg.");
    log.LogDataSb("unsupportedAlg", alg);
    return false;
}

bool alg_to_rsaParams(const StringBuffer& alg, int& padding, int& hashId, LogBase& log) {
    static constexpr struct {
        const char* name;
        int padding, hashId;
    } kAll[] = {{"RSA1_5", Rsa2::kPkcs15, _zvHash::idSha1},
                {"RSA-OAEP", Rsa2::kOaep, _zvHash::idSha1},
                {"RSA-OAEP-256", Rsa2::kOaep, _zvHash::idSha256},
                {"RSA-OAEP-384", Rsa2::kOaep, _zvHash::idSha384},
                {"RSA-OAEP-512", Rsa2::kOaep, _zvHash::idSha512}};
    for (const auto& known : kAll) {
        if (!alg.equals(known.name)) continue;
        padding = known.padding;
        hashId = known.hashId;
        return true;
    }
    return refuseAlg(alg, log);
}

// The place of the first of the parts that the name has; -1 for none. Names aren't looked up as a whole: earlier
// versions took all that have such a part, and their tokens are still read.
int findPart(const StringBuffer& name, std::initializer_list<const char*> parts) {
    // If a name has several of the parts, the one listed first wins, not the one that stands first
    // in the name. With 128, 192 and 256 as the list, A192KW gives 1 and A128CBC-HS256 gives 0.
    int place = 0;
    for (const char* part : parts) {
        if (name.containsSubstring(part)) return place;
        ++place;
    }
    return -1;
}

// Indexed by what findPart returns, so the lists given to it must name the sizes in this order.
constexpr unsigned int kAesKeySizes[] = {16, 24, 32};

// Without any size in its name, a token of an earlier version has a key of 256 bits.
unsigned int agreedKeySize(const StringBuffer& alg, const StringBuffer& enc, LogBase& log) {
    const bool direct = alg.equals("ECDH-ES");
    // Searching A128CBC-HS256 for a size would find 128 and give 16 bytes, though its content key
    // has 32. So a larger size known to JweContent goes first, and the search is left with cases
    // such as A128GCM, which gives 16.
    if (direct && JweContent::keySize(enc) > 16) return JweContent::keySize(enc);
    const int size = findPart(direct ? enc : alg, {"128", "192", "256"});
    if (size >= 0) return kAesKeySizes[size];
    log.LogError(direct ? "Cannot get keylen from enc name" : "Cannot get keylen from alg name");
    log.LogDataSb(direct ? "encName" : "algName", direct ? enc : alg);
    return 32;
}

// Hashes a counter, the shared secret and the other info, and joins digests until the key is long
// enough. A key of 48 bytes takes all 32 bytes of round 1 and the first 16 of round 2; one of 16
// bytes takes half of round 1.
bool concatKdf(const DataBuffer& secret, const DataBuffer& otherInfo, unsigned int size, DataBuffer& key) {
    // The loop measures its progress by the size of the key, so leftover bytes would count as
    // derived ones. On encryption, the random content key is still in here when the agreement is
    // direct.
    key.secureClear();
    for (uint32_t round = 1; key.getSize() < size; ++round) {
        unsigned char counter[4];
        // The counter starts at 1 and is big-endian; both are part of the standard, and another
        // choice would give a key that nobody else derives.
        storeBe32(counter, round);
        HashState hash(kSha256);
        hash.add(counter, sizeof counter);
        hash.add(secret.getData2(), secret.getSize());
        hash.add(otherInfo.getData2(), otherInfo.getSize());
        Digest digest;
        hash.finish(digest);
        if (!key.append(digest.bytes, std::min(kSha256.digestSize, size - key.getSize()))) return false;
    }
    return true;
}

}  // namespace

bool ClsJwe::readAlg(Recipient& recipient) {
    // The recipient's own alg goes before the shared one. The result isn't needed: an absent value
    // and a blank one both end up empty after trimming, and then the shared headers are asked.
    readParam(m_recipientHeaders.at(recipient.index), "alg", recipient.alg);
    recipient.alg.trim2();
    if (!recipient.alg.getSize()) getSharedHeaderParam("alg", recipient.alg);
    return recipient.alg.getSize() || failFor(recipient.index, "No alg specified for recipient", m_log);
}

// With "dir" the key is the caller's, for all recipients; else a new one.
bool ClsJwe::chooseCek(const StringBuffer& enc, DataBuffer& cek) {
    StringBuffer sharedAlg;
    // Only the shared headers count, as there is one content key for everybody. If just a
    // recipient's header says dir, a random key is made here, and encryptCek refuses that
    // recipient afterwards.
    getSharedHeaderParam("alg", sharedAlg);
    const unsigned int size = JweContent::keySize(enc);
    if (!sharedAlg.equalsIgnoreCase("dir"))
        return ZelvaneRand::randomBytes(size, cek) || failWith(m_log, "Failed to generate random CEK.");
    const DataBuffer* key = m_wrappingKeys.at(0);
    if (!key) {
        return failWith(m_log,
                        "If using direct AES encryption, the AES content encryption key (CEK) should be set as the 1st "
                        "wrapping key.");
    }
    // For A256GCM that means 32 bytes. The caller's key becomes the content key as it is, so it
    // can't be cut or filled up to fit.
    if (key->getSize() == size) return cek.append(*key);
    m_log.LogDataUint32("keySize", key->getSize());
    m_log.LogDataSb("enc", enc);
    return failWith(m_log, "With the alg dir, the key must have the size that enc names.");
}

bool ClsJwe::getEncryptedCEKs(const StringBuffer& enc, Draft& draft) {
    if (!chooseCek(enc, draft.cek)) return false;
    // Index 0 has to come first: with direct key agreement it replaces the content key in the
    // draft, and the others must then encrypt that new one. One recipient's failure ends the whole
    // encryption.
    for (int i = 0; i < numRecipientsForCreating(); ++i) {
        Recipient recipient{i, {}};
        Secret encrypted(DataBuffer::createNewObject());
        if (!encrypted || !readAlg(recipient) || !encryptCek(recipient, draft, *encrypted)) return false;
        // Stored even when empty, because the assemblers dereference the entry of each recipient.
        draft.encryptedKeys.set(i, std::move(encrypted));
    }
    return true;
}

bool ClsJwe::encryptCek(const Recipient& recipient, Draft& draft, DataBuffer& out) {
    switch (familyOf(recipient.alg, m_log)) {
        case Family::kPbes2: {
            SecretBytes key;
            return derivePbes2Key(recipient, key) && _zvCrypt::aesKeyWrap(key, draft.cek, out, m_log);
        }
        case Family::kRsa:
            return getRsaEncryptedCEK(recipient, draft.cek, out);
        case Family::kEcdh:
            return getEcdhEsEncryptedCEK(recipient, draft, out);
        case Family::kDirect:
            // Writes nothing, so the encrypted key stays empty. The comparison fails in two cases:
            // chooseCek made a random key because dir stood only in a recipient's header, or
            // recipient 0 used ECDH-ES and thereby replaced the content key.
            return (m_wrappingKeys.at(0) && m_wrappingKeys.at(0)->equals(draft.cek)) ||
                   failFor(recipient.index,
                           "The alg dir must stand in a shared header, and no recipient may agree on another key.",
                           m_log);
        case Family::kGcmWrap:
            return getGcmWrappedEncryptedCEK(recipient, draft, out);
        case Family::kKeyWrap: {
            const DataBuffer* key = wrappingKeyOf(recipient, Direction::kEncrypt);
            // AES key wrap adds 8 bytes, so a content key of 32 bytes becomes 40.
            return key && _zvCrypt::aesKeyWrap(*key, draft.cek, out, m_log);
        }
        default:
            return false;
    }
}

// True with an empty output means that the token has no encrypted key, which the callers must
// judge by their alg. Text that doesn't decode is a failure.
bool ClsJwe::getEncryptedCEK(int index, DataBuffer& out) {
    LogNull quiet;
    StringBuffer text;
    const bool hasRecipients = m_loaded->hasMember("recipients", quiet);
    // The path recipients[i] depends on this index, which setHeadersAfterLoading left at its last
    // recipient.
    if (hasRecipients) m_loaded->put_I(index);
    if (readParam(m_loaded.get(), hasRecipients ? "recipients[i].encrypted_key" : "encrypted_key", text))
        return decode(viewOf(text), out) || failFor(index, "The encrypted key is no base64url.", m_log);
    // Direct key agreement has no encrypted key, and others leave the member out then.
    return !hasRecipients || index < m_numLoadedRecipients || failFor(index, "No encrypted key for recipient.", m_log);
}

// With a direct key there is none, and what stands in its place isn't authenticated (RFC 7516, section 5.2).
bool ClsJwe::hasNoEncryptedCEK(int index) {
    // An absent member and an empty one both pass. Text that doesn't decode has already failed in
    // getEncryptedCEK.
    DataBuffer encrypted;
    return getEncryptedCEK(index, encrypted) &&
           (encrypted.empty() || failFor(index, "With a direct key, the encrypted key must be empty.", m_log));
}

// Success doesn't prove that the key is right: dir copies the caller's key unchecked, and RSA1_5
// may hand out a random one. The content's tag decides in decryptJwe. For otherCek, the ECDH-ES
// case is the one that may fill it.
bool ClsJwe::decryptContentEncryptionKey(int index, const StringBuffer& enc, DataBuffer& cek, DataBuffer& otherCek) {
    Recipient recipient{index, {}};
    if (!readAlg(recipient)) return false;
    DataBuffer encrypted;
    switch (familyOf(recipient.alg, m_log)) {
        case Family::kPbes2: {
            m_log.LogInfo("PBES2 Decrypt CEK...");
            SecretBytes key;
            return getEncryptedCEK(index, encrypted) && derivePbes2Key(recipient, key) &&
                   _zvCrypt::aesKeyUnwrap(key, encrypted, cek, m_log);
        }
        case Family::kRsa:
            m_log.LogInfo("RSA Decrypt CEK...");
            return getEncryptedCEK(index, encrypted) && decryptRsaCEK(recipient, enc, encrypted, cek);
        case Family::kEcdh:
            m_log.LogInfo("ECDH-ES...");
            // For plain ECDH-ES the local buffer stays empty, and decryptEcdhEsCEK doesn't read it
            // then.
            return (recipient.alg.equals("ECDH-ES") ? hasNoEncryptedCEK(index) : getEncryptedCEK(index, encrypted)) &&
                   decryptEcdhEsCEK(recipient, encrypted, cek, otherCek);
        case Family::kDirect:
            m_log.LogInfo("Using direct CEK...");
            if (!hasNoEncryptedCEK(index)) return false;
            // The key at index 0 serves whichever recipient was asked for, just as chooseCek takes
            // it when encrypting.
            return m_wrappingKeys.at(0) ? cek.append(*m_wrappingKeys.at(0))
                                        : failWith(m_log, "No direct encryption key was set.");
        case Family::kGcmWrap:
            m_log.LogInfo("AES GCM Decrypt CEK...");
            return getEncryptedCEK(index, encrypted) && unwrapGcmCEK(recipient, encrypted, cek);
        case Family::kKeyWrap: {
            m_log.LogInfo("AES Key Unwrap CEK...");
            const DataBuffer* key = wrappingKeyOf(recipient, Direction::kDecrypt);
            return key && getEncryptedCEK(index, encrypted) && _zvCrypt::aesKeyUnwrap(*key, encrypted, cek, m_log);
        }
        default:
            return false;
    }
}

// ---- RSA ----

bool ClsJwe::getRsaEncryptedCEK(const Recipient& recipient, const DataBuffer& cek, DataBuffer& out) {
    int padding, hashId;
    if (!alg_to_rsaParams(recipient.alg, padding, hashId, m_log)) return false;
    const _zvPublicKey* key = m_publicKeys.at(recipient.index);
    if (!key) return failFor(recipient.index, "RSA public key missing for recipient.", m_log);
    // The type must be known before the RSA part of the key is dereferenced below.
    if (!key->isRsa()) return failWith(m_log, "Not an RSA key.");
    if (m_log.m_verboseLogging) m_log.LogDataUint32("rsaKeySizeInBits", key->getBitLength());
    // OAEP uses one hash for its label and one in its mask function; for these algs they are the
    // same, hence the id twice. decryptRsaCEK has to pass the same pair.
    return Rsa2::padAndEncrypt(cek.getData2(), cek.getSize(), nullptr, 0, hashId, hashId, padding,
                               *key->getRsaKey_careful(), RsaExponent::kPublic, true, out, m_log);
}

bool ClsJwe::decryptRsaCEK(const Recipient& recipient, const StringBuffer& enc, const DataBuffer& encrypted,
                           DataBuffer& cek) {
    int padding, hashId;
    if (!alg_to_rsaParams(recipient.alg, padding, hashId, m_log)) return false;
    const _zvPublicKey* key = m_privateKeys.at(recipient.index);
    if (!key) return failFor(recipient.index, "RSA private key missing for recipient.", m_log);
    if (!key->isRsa()) return failWith(m_log, "Not an RSA key.");
    // A 2048-bit key needs exactly 256 bytes. This depends on nothing secret, so it can be
    // reported openly, unlike the padding below.
    if (encrypted.getSize() != key->getRsaKey_careful()->getModulusByteLen())
        return failFor(recipient.index, "The encrypted key hasn't the length of the RSA key's modulus.", m_log);
    // Both paddings decrypt alike but differ in where the key and the log messages go.
    const auto decrypt = [&](DataBuffer& out, LogBase& log) {
        return Rsa2::decryptAndUnpad(encrypted.getData2(), encrypted.getSize(), nullptr, 0, hashId, hashId, padding,
                                     false, *key->getRsaKey_careful(), RsaExponent::kPrivate, true, out, log);
    };
    // OAEP failures are reported as such; the substitute key below is for PKCS #1 v1.5.
    if (padding == Rsa2::kOaep) return decrypt(cek, m_log);

    // Whoever learns whether the padding was right can decrypt recorded tokens. So a random key stands in for a bad
    // one, and the content's tag fails as it does for any other wrong key.
    SecretBytes unwrapped;
    LogNull quiet;
    // Drawn before the decryption, whether or not it turns out to be needed, and of the size that
    // enc asks for. A failure here says nothing about the padding.
    if (!ZelvaneRand::randomBytes2(JweContent::keySize(enc), cek, m_log)) return false;
    // A key of the wrong length is treated like bad padding: with A128GCM, an unwrapped key of 24
    // bytes is dropped and the 16 random ones stay. The silent log keeps the difference out of
    // sight too.
    if (decrypt(unwrapped, quiet) && unwrapped.getSize() == cek.getSize()) cek.swapData(unwrapped);
    return true;
}

// ---- AES key wrap, also with GCM ----

const DataBuffer* ClsJwe::wrappingKeyOf(const Recipient& recipient, Direction direction) {
    // The pointer returned belongs to the table of keys, so it holds only until that entry is
    // replaced. The key's size must be the one that the alg names.
    static constexpr struct {
        const char* alg;
        unsigned int keySize;
    } kAll[] = {{"A128KW", 16},    {"A192KW", 24},    {"A256KW", 32},
                {"A128GCMKW", 16}, {"A192GCMKW", 24}, {"A256GCMKW", 32}};
    const StringBuffer& alg = recipient.alg;
    const bool gcm = alg.endsWith("GCMKW"), encrypting = direction == Direction::kEncrypt;
    const DataBuffer* key = m_wrappingKeys.at(recipient.index);
    if (!key && encrypting) {
        failFor(recipient.index,
                gcm ? "AES GCM wrap key missing for recipient." : "AES wrap key missing for recipient.", m_log);
        return nullptr;
    }
    if (!key) {
        m_log.LogError("No wrap/unwrap key was provided at the given index.");
        m_log.LogDataLong("index", recipient.index);
        return nullptr;
    }
    unsigned int size = 0;
    for (const auto& known : kAll) {
        if (alg.equals(known.alg)) size = known.keySize;
    }
    // New tokens are made only under the six names of the table, whereas decrypting goes on with
    // the fallback below.
    if (size == 0 && encrypting) {
        refuseAlg(alg, m_log);
        return nullptr;
    }
    if (size == 0) size = 16;  // as earlier versions wrapped under any other name
    if (key->getSize() == size) return key;
    failFor(recipient.index,
            gcm ? "Content encryption AES GCM wrap key size does not match the alg."
                : "Content encryption AES wrap key size does not match the alg.",
            m_log);
    // This is the size that the alg needs, in bits, and not that of the key given: A256KW with a
    // 16-byte key logs 256.
    m_log.LogDataUint32("wrapKeySize", size * 8);
    m_log.LogDataSb("alg", alg);
    return nullptr;
}

bool ClsJwe::getGcmIv(int index, DataBuffer& iv) {
    StringBuffer text;
    // A shared iv will do if the recipient's header has none.
    if (!getHeaderParam2(index, "iv", text))
        return failWith(
            m_log,
            "The iv header parameter is missing.  (The iv parameter specifies the IV for AES GCM key encryption.)");
    // 12 bytes are 16 characters of base64url. On encryption the value comes from the caller's
    // header too; none is generated here.
    if (decodeAny(viewOf(text), iv) && iv.getSize() == 12) return true;
    m_log.LogError("The AES GCM iv header parameter must be exactly 12 bytes (96 bits)");
    m_log.LogDataUint32("ivLen", iv.getSize());
    return false;
}

bool ClsJwe::addRecipientHeaderParam(int index, const char* name, const char* value) {
    // A recipient may have a key and no header of his own, so one is made for him. It stays in the
    // object after the encryption.
    if (!m_recipientHeaders.at(index) && !m_recipientHeaders.set(index, Header(ClsJsonObject::createNewCls())))
        return false;
    return m_recipientHeaders.at(index)->updateString(name, value, m_log);
}

bool ClsJwe::getGcmWrappedEncryptedCEK(const Recipient& recipient, const Draft& draft, DataBuffer& out) {
    const DataBuffer* key = wrappingKeyOf(recipient, Direction::kEncrypt);
    DataBuffer iv, tag;
    if (!key || !getGcmIv(recipient.index, iv)) return false;
    const DataBuffer* lastIv = m_lastGcmIvs.at(recipient.index);
    // GCM must not use an IV twice under one key. A repeat is logged and the encryption goes on,
    // since the key may have changed in between, which isn't looked at here.
    if (lastIv && lastIv->equals(iv))
        m_log.LogError("Warning: The iv header parameter must be new for each encryption.");
    // Remembered before encrypting, so an IV counts as used even if the encryption then fails.
    m_lastGcmIvs.set(recipient.index, copyOfSecret(iv.getData2(), iv.getSize()));

    StringBuffer tagText;
    // The content key is the plain text here, with no additional data; unwrapGcmCEK must pass the
    // same empty buffer for the tag to match.
    if (!_zvCrypt::aesGcmEncrypt(*key, iv, DataBuffer(), draft.cek, out, tag, m_log) || !appendEncoded(tag, tagText))
        return false;
    // A compact token has no recipient header, so the tag goes where it will be written out. This
    // still reaches the token because createJwe encodes the protected header afterwards.
    if (draft.form == Form::kCompact && m_protectedHeader)
        return m_protectedHeader->updateString("tag", tagText.getString(), m_log);
    // Usually there is no such member, and its absence is no error worth logging. Left in place,
    // it would go into the new token with a value from another encryption.
    LogNull quiet;
    if (m_protectedHeader) m_protectedHeader->deleteMember("tag", quiet);  // that of an earlier, compact one
    return addRecipientHeaderParam(recipient.index, "tag", tagText.getString()) ||
           failWith(m_log, "Failed to add AES GCM tag to recipient header.");
}

bool ClsJwe::unwrapGcmCEK(const Recipient& recipient, const DataBuffer& encrypted, DataBuffer& cek) {
    const DataBuffer* key = wrappingKeyOf(recipient, Direction::kDecrypt);
    DataBuffer iv, tag;
    if (!key || !getGcmIv(recipient.index, iv)) return false;
    StringBuffer tagText;
    // For index 0 this also finds a tag in the protected header, where the compact form has it.
    if (!getRecipientHeaderParam(recipient.index, "tag", tagText)) {
        return failWith(m_log,
                        "The tag header parameter is missing.  (The tag parameter specifies the authenticated tag for "
                        "AES GCM key encryption/decryption.)");
    }
    return (decode(viewOf(tagText), tag) || failWith(m_log, "The tag header parameter is no base64url.")) &&
           decryptGcm(*key, iv, DataBuffer(), encrypted, tag, cek, m_log);
}

// ---- Passwords ----

bool ClsJwe::derivePbes2Key(const Recipient& recipient, DataBuffer& key) {
    // Runs parallel to the list of hash names two lines down. PBES2-HS512+A256KW gives 2 for both
    // searches, thus sha512 and a key of 32 bytes.
    static const char* const kHashes[] = {"sha256", "sha384", "sha512"};
    constexpr int kMaxIterations = 999000;
    const int hash = findPart(recipient.alg, {"HS256", "HS384", "HS512"});
    const int size = findPart(recipient.alg, {"A128KW", "A192KW", "A256KW"});
    if (hash < 0 || size < 0) return refuseAlg(recipient.alg, m_log);
    const DataBuffer* password = m_passwords.at(recipient.index);
    if (!password) return failFor(recipient.index, "PBES2 password missing for recipient.", m_log);

    StringBuffer saltText, countText;
    if (!getHeaderParam2(recipient.index, "p2s", saltText))
        return failWith(
            m_log,
            "The p2s header parameter is missing.  (The p2s parameter specifies the salt for PBES2 key encryption.)");
    if (!getHeaderParam2(recipient.index, "p2c", countText)) {
        return failWith(m_log,
                        "The p2c header parameter is missing.  (The p2c parameter specifies the iteration count for "
                        "PBES2 key encryption.)");
    }
    const double iterations = countText.doubleValue();
    // Written as a negation so that a value that is no number fails too. When decrypting, the
    // count comes from the token, so the upper limit bounds the work that a token can demand. The
    // range also makes the later conversion to int fit; a fraction is cut off.
    if (!(iterations >= 1 && iterations <= kMaxIterations)) {
        m_log.LogError("The iteration count is not a reasonable value.");
        m_log.LogDataSb("iterationCount", countText);
        return false;
    }
    DataBuffer salt;
    // The standard puts the alg's name and a zero before the salt, which ties the key to the alg.
    // For PBES2-HS256+A128KW that is 18 + 1 bytes, so a p2s of 16 bytes makes a salt of 35.
    const unsigned int nameSize = recipient.alg.getSize() + 1;  // with its final zero, which stands before the salt
    return decodeAny(viewOf(saltText), salt) && salt.prepend(recipient.alg.getString(), nameSize) &&
           Pkcs5::Pbkdf2_bin(*password, kHashes[hash], salt, static_cast<int>(iterations),
                             static_cast<int>(kAesKeySizes[size]), key, m_log);
}

// ---- Key agreement ----

// RFC 7518, section 4.6.2. Earlier versions took all of this from the protected header, wherever it stood.
bool ClsJwe::concatKdfOtherInfo(const Recipient& recipient, Derivation derivation, unsigned int keySize,
                                DataBuffer& out) {
    ClsJsonObject* const header = m_protectedHeader.get();
    const bool isFormer = derivation == Derivation::kFormer;
    StringBuffer algorithm;
    // If alg, enc, apu and apv stand only in the protected header, both derivations give the same
    // bytes. They differ once one of these stands elsewhere.
    if (isFormer) {
        readParam(header, "alg", algorithm);
        if (algorithm.equals("ECDH-ES")) readParam(header, "enc", algorithm);
    } else {
        algorithm.setString(recipient.alg);
        // The agreed key is then the content key itself, so it is bound to enc instead of alg.
        if (algorithm.equals("ECDH-ES")) getSharedHeaderParam("enc", algorithm);
    }
    // Each text has its length in 4 bytes before it, so that neighbouring fields can't run into
    // each other. ECDH-ES with A128GCM and no parties gives 4 + 7 for the name, 4 + 4 for two
    // empty parties and 4 for the key size: 23 bytes.
    if (!out.appendUint32_be(algorithm.getSize()) || !out.append(algorithm)) return false;
    for (const char* party : {"apu", "apv"}) {
        StringBuffer text;
        DataBuffer info;
        for (ClsJsonObject* place : {header, m_unprotectedHeader.get(), m_recipientHeaders.at(recipient.index)}) {
            // The first place that yields a value wins, with the protected header before the
            // unprotected one and the recipient's last. The former derivation stops at the
            // protected header.
            if (info.empty() && (place == header || !isFormer) && readParam(place, party, text))
                decodeAny(viewOf(text), info);
        }
        if (!info.empty()) m_log.LogDataBase64Db(party, info);
        // A party that isn't named still writes its length of 0. Skipping it would shift the rest
        // and change the key.
        if (!out.appendUint32_be(info.getSize()) || !out.append(info)) return false;
    }
    // In bits: a key of 32 bytes writes 256.
    return out.appendUint32_be(keySize * 8);
}

bool ClsJwe::agreeOnKey(const Recipient& recipient, const _zvEccKey& own, const _zvEccKey& peer, Derivation derivation,
                        DataBuffer& key) {
    SecretBytes secret;
    // Works in both directions: the sender has the ephemeral private key and the recipient's
    // public one, the recipient the reverse, and both come to the same secret.
    if (!own.sharedSecret(peer, secret, m_log)) return failWith(m_log, "Failed to compute shared secret.");
    StringBuffer enc;
    getSharedHeaderParam("enc", enc);
    enc.trim2();
    // The size goes into the other info as well as into the length of the output, so a different
    // size gives an unrelated key and not a longer or shorter version of the same.
    const unsigned int size = agreedKeySize(recipient.alg, enc, m_log);
    DataBuffer otherInfo;
    return concatKdfOtherInfo(recipient, derivation, size, otherInfo) && concatKdf(secret, otherInfo, size, key);
}

bool ClsJwe::writeEphemeralKey(const _zvEccKey& key) {
    StringBuffer curve;
    key.getJwkCurveName(curve, m_log);
    m_log.LogDataSb("publicKeyCurveName", curve);
    DataBuffer point;
    // The caller has made sure that there is a protected header. All of epk must be in it before
    // createJwe encodes it, or the recipient couldn't derive the key.
    if (!key.exportEccPoint(point, m_log) || !m_protectedHeader->updateString("epk.kty", "EC", m_log) ||
        !m_protectedHeader->updateString("epk.crv", curve.getString(), m_log))
        return false;
    const unsigned int size = key.getCurveByteSize();
    StringBuffer x, y;
    // Byte 0 of the exported point is its format, followed by x and y at the full width of the
    // curve. For P-256, x takes bytes 1 to 32 and y 33 to 64; leading zeros are kept, as a JWK
    // needs them.
    return point.getEncodedRange("base64url", 1, size, x) && point.getEncodedRange("base64url", 1 + size, size, y) &&
           m_protectedHeader->updateString("epk.x", x.getString(), m_log) &&
           m_protectedHeader->updateString("epk.y", y.getString(), m_log);
}

bool ClsJwe::getEcdhEsEncryptedCEK(const Recipient& recipient, Draft& draft, DataBuffer& out) {
    // The ephemeral public key is written there, and the check comes before any key is generated.
    if (!m_protectedHeader) return failWith(m_log, "No protected header has yet been set.");
    const _zvPublicKey* key = m_publicKeys.at(recipient.index);
    if (!key) return failFor(recipient.index, "EC public key missing for recipient.", m_log);
    if (!key->isEcc()) return failWith(m_log, "Not an EC key.");
    const bool direct = recipient.alg.equals("ECDH-ES");
    // Compared as whole names, since familyOf lets through whatever begins with ECDH-ES.
    if (!direct && !recipient.alg.equals("ECDH-ES+A128KW") && !recipient.alg.equals("ECDH-ES+A192KW") &&
        !recipient.alg.equals("ECDH-ES+A256KW"))
        return refuseAlg(recipient.alg, m_log);
    // The agreed key replaces the content key. From a later recipient that would come too late, as
    // those before him have already encrypted the old one.
    if (direct && recipient.index > 0)
        return failFor(recipient.index, "Only the first recipient can use direct key agreement.", m_log);

    const _zvEccKey& peer = *key->getEccKey_careful();
    // One ephemeral key serves all recipients of an encryption, because the protected header has
    // room for one epk. Its curve is that of the first recipient who needs it, so the others with
    // key agreement need keys on the same curve. A new draft has none, so each encryption gets its
    // own.
    if (!draft.ephemeralKey) {
        StringBuffer curve;
        peer.getJwkCurveName(curve, m_log);
        _zvPrngR250 random;
        draft.ephemeralKey.reset(_zvPublicKey::createNewObject());
        if (!draft.ephemeralKey || !draft.ephemeralKey->initNewKey(_zvPublicKey::kEcc) ||
            !draft.ephemeralKey->getEccKey_careful()->generateNewKey(curve, random, m_log) ||
            !writeEphemeralKey(*draft.ephemeralKey->getEccKey_careful()))
            return false;
    }
    const _zvEccKey& own = *draft.ephemeralKey->getEccKey_careful();
    // Overwrites the random key from chooseCek and leaves the encrypted key empty.
    if (direct) return agreeOnKey(recipient, own, peer, Derivation::kStandard, draft.cek);
    SecretBytes agreed;
    return agreeOnKey(recipient, own, peer, Derivation::kStandard, agreed) &&
           _zvCrypt::aesKeyWrap(agreed, draft.cek, out, m_log);
}

bool ClsJwe::decryptEcdhEsCEK(const Recipient& recipient, const DataBuffer& encrypted, DataBuffer& cek,
                              DataBuffer& otherCek) {
    const _zvPublicKey* key = m_privateKeys.at(recipient.index);
    if (!key) return failFor(recipient.index, "ECDH private key missing for recipient.", m_log);
    if (!key->isEcc()) return failWith(m_log, "Not an EC key.");
    if (!m_protectedHeader) return failWith(m_log, "No protected header.");
    // The protected header goes first, which is where writeEphemeralKey puts it.
    Header epk = copyOfMember(*m_protectedHeader, "epk");
    // Others give each recipient one of his own.
    if (!epk && m_recipientHeaders.at(recipient.index))
        epk = copyOfMember(*m_recipientHeaders.at(recipient.index), "epk");
    if (!epk) return failWith(m_log, "No ephemeral public key (epk) found in the protected header.");
    StringBuffer jwk;
    if (!epk->emitToSb(jwk, m_log)) return false;
    m_log.LogDataSb("epk", jwk);
    // The loader refuses a point that isn't on its curve, which would give the private key away.
    _zvPublicKey sender;
    StringBuffer type;
    // An absent kty is left for the loader to judge; another type is refused before the key is
    // loaded.
    if (readParam(epk.get(), "kty", type) && !type.equalsIgnoreCase("EC"))
        return failWith(m_log, "One or both keys are not EC keys.");
    if (!sender.loadAnyJwk(jwk, m_log) || !sender.isEcc()) return failWith(m_log, "Failed to load epk");

    const _zvEccKey &own = *key->getEccKey_careful(), &peer = *sender.getEccKey_careful();
    SecretBytes agreed, formerlyAgreed;
    // Both are derived before it is known which one the token was made with. They share the same
    // secret and differ in the other info.
    if (!agreeOnKey(recipient, own, peer, Derivation::kStandard, agreed) ||
        !agreeOnKey(recipient, own, peer, Derivation::kFormer, formerlyAgreed))
        return false;
    const bool isSame = agreed.equals(formerlyAgreed);
    if (recipient.alg.equals("ECDH-ES")) {
        // Nothing at this point can tell which of the two is right, so both go back and decryptJwe
        // tries them on the content. If they are equal, otherCek stays empty and the second
        // attempt is saved.
        if (!isSame) otherCek.swapData(formerlyAgreed);
        cek.swapData(agreed);
        return true;
    }
    // The standard key comes last, so that the log says why that one fails.
    LogNull quiet;
    // Key wrap has an integrity check of its own, so a wrong key shows here and otherCek isn't
    // needed. Equal keys skip the first attempt, which would just fail or succeed the same way
    // twice.
    return (!isSame && _zvCrypt::aesKeyUnwrap(formerlyAgreed, encrypted, cek, quiet)) ||
           _zvCrypt::aesKeyUnwrap(agreed, encrypted, cek, m_log);
}
