/*
 * Encrypts and decrypts content with AES-GCM, or with AES-CBC and an HMAC, and inflates compressed
 * content up to a limit. The enc name picks the way; for CBC, a CbcAlgorithm sets up the cipher
 * and computes the tag. encrypt fills iv and cipherText before the tag, which covers both, and
 * decrypt checks the tag before it runs the CBC cipher.
 */
#include "jose/JweContent.h"

#include <algorithm>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/HmacState.h"
#include "crypto/random/ZelvaneRand.h"

namespace jose {
namespace {

constexpr unsigned int kBlockSize = 16, kGcmIvSize = 12, kGcmTagSize = 16;

// The first half of the key is the MAC's, the second the cipher's. The tag is as long as either.
struct CbcAlgorithm {
    const char* name;
    const HashAlgorithm& hash;
    unsigned int half;
    const char* wrongKeySize;

    // Reads the second half, so the key must have 2 * half bytes, which cbcFor has made sure of.
    // The settings want the length in bits: 16 bytes are 128.
    void setUp(const DataBuffer& key, const DataBuffer& iv, _zvSymSettings& settings) const {
        settings.m_keyLength = static_cast<int>(half * 8);
        settings.m_secretKey.append(key.getData2() + half, half);
        settings.setIV(iv);
    }

    // `tag` needs room for the whole digest, though callers use only its first half.
    void computeTag(const DataBuffer& key, const DataBuffer& aad, const JweContent& content, unsigned char* tag) const {
        HmacState mac(hash, key.getData2(), half);
        for (const DataBuffer* piece : {&aad, &content.iv, &content.cipherText})
            mac.add(piece->getData2(), piece->getSize());
        unsigned char aadBits[8];
        // The length of the AAD in bits, so 5 bytes are stored as 40. It fixes where the AAD ends;
        // without it, bytes could move between AAD and IV under the same MAC.
        storeBe64(aadBits, uint64_t{aad.getSize()} * 8);
        mac.add(aadBits, sizeof aadBits);
        mac.finish(tag);
    }
};

const CbcAlgorithm* findCbc(const StringBuffer& enc) {
    static const CbcAlgorithm kAll[] = {{"A128CBC-HS256", kSha256, 16, "Need 32-byte CEK for A128CBC-HS256"},
                                        {"A192CBC-HS384", kSha384, 24, "Need 48-byte CEK for A192CBC-HS384"},
                                        {"A256CBC-HS512", kSha512, 32, "Need 64-byte CEK for A256CBC-HS512"}};
    for (const CbcAlgorithm& algorithm : kAll) {
        if (enc.equals(algorithm.name)) return &algorithm;
    }
    return nullptr;
}

// Checks name and key size together, so that what it returns can be used with this key without
// further tests.
const CbcAlgorithm* cbcFor(const StringBuffer& enc, const DataBuffer& key, LogBase& log) {
    const CbcAlgorithm* algorithm = findCbc(enc);
    if (!algorithm) {
        log.LogError("Unsupported enc");
        log.LogDataSb("enc", enc);
        return nullptr;
    }
    if (key.getSize() == 2 * algorithm->half) return algorithm;
    log.LogError(algorithm->wrongKeySize);
    return nullptr;
}

// 0 for what is no name of AES-GCM.
unsigned int gcmKeySize(const StringBuffer& enc) {
    if (enc.equals("A128GCM")) return 16;
    if (enc.equals("A192GCM")) return 24;
    return enc.equals("A256GCM") ? 32 : 0;
}

bool isAesKey(const DataBuffer& key, LogBase& log) {
    const unsigned int n = key.getSize();
    return n == 16 || n == 24 || n == 32 || failWith(log, "An AES key has 16, 24 or 32 bytes.");
}

// Refuses the whole piece that would pass the limit: with 90 bytes held and a limit of 100, a
// piece of 20 adds nothing. The sum is formed in 64 bits and can't wrap.
class BoundedOutput : public _zvOutput {
  public:
    BoundedOutput(DataBuffer& out, uint64_t limit) : m_out(out), m_limit(limit) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) override {
        return uint64_t{m_out.getSize()} + n <= m_limit && m_out.append(data, n);
    }

  private:
    DataBuffer& m_out;
    uint64_t m_limit;
};

}  // namespace

// Counts both halves for CBC, so A128CBC-HS256 needs 32 bytes. An unknown name gives 16 and no
// error; encrypt refuses it later.
unsigned int JweContent::keySize(const StringBuffer& enc) {
    if (const CbcAlgorithm* cbc = findCbc(enc)) return 2 * cbc->half;
    const unsigned int size = gcmKeySize(enc);
    return size ? size : 16;
}

bool JweContent::encrypt(const StringBuffer& enc, const DataBuffer& key, const DataBuffer& aad, const DataBuffer& plain,
                         LogBase& log) {
    if (gcmKeySize(enc)) {
        return isAesKey(key, log) && ZelvaneRand::randomBytes2(kGcmIvSize, iv, log) &&
               _zvCrypt::aesGcmEncrypt(key, iv, aad, plain, cipherText, tag, log);
    }
    const CbcAlgorithm* cbc = cbcFor(enc, key, log);
    if (!cbc || !ZelvaneRand::randomBytes2(kBlockSize, iv, log)) return false;
    _zvSymSettings settings;
    cbc->setUp(key, iv, settings);
    // The cipher makes nothing of nothing, but here an empty content is one block of padding.
    DataBuffer onlyPadding;
    if (plain.empty()) {
        // Sixteen bytes of value 16 are what PKCS #7 adds to an empty text. The other padding
        // scheme is set because this block is complete and must not be padded again.
        onlyPadding.appendCharN(kBlockSize, kBlockSize);
        settings.m_paddingScheme = _zvSymSettings::kZeros;
    }
    if (!_zvCryptAes2().encryptAll(settings, plain.empty() ? onlyPadding : plain, cipherText, log)) return false;
    Digest mac;
    cbc->computeTag(key, aad, *this, mac);
    // Only the first half of the digest is the tag, 16 of 32 bytes for SHA-256. It is appended, so
    // `tag` must be empty beforehand.
    return tag.append(mac.bytes, cbc->half);
}

bool JweContent::decrypt(const StringBuffer& enc, const DataBuffer& key, const DataBuffer& aad, DataBuffer& plain,
                         LogBase& log) const {
    if (enc.endsWith("GCM")) return decryptGcm(key, iv, aad, cipherText, tag, plain, log);
    const CbcAlgorithm* cbc = cbcFor(enc, key, log);
    if (!cbc) return false;
    Digest mac;
    cbc->computeTag(key, aad, *this, mac);
    // The MAC doesn't tell where the IV ends, so with another length blocks could be moved into it.
    bool ok = iv.getSize() == kBlockSize && tag.getSize() == cbc->half &&
              equalInConstantTime(mac.bytes, tag.getData2(), cbc->half);
    if (ok) {
        _zvSymSettings settings;
        cbc->setUp(key, iv, settings);
        // Padding takes at least one byte, so a result as long as the cipher text means that none
        // was removed, and it is refused.
        ok = _zvCryptAes2().decryptAll(settings, cipherText, plain, log) &&
             (cipherText.empty() || plain.getSize() < cipherText.getSize());
    }
    // One message for a wrong tag and for wrong padding, so that the two can't be told apart by
    // it.
    return ok || failWith(log, "The HMAC auth tag does not match.");
}

bool decryptGcm(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& cipherText,
                const DataBuffer& tag, DataBuffer& plain, LogBase& log) {
    // The size is fixed, because a shorter tag would be easier to guess.
    if (tag.getSize() != kGcmTagSize) return failWith(log, "The AES GCM tag must have 16 bytes.");
    if (iv.empty()) return failWith(log, "The AES GCM iv is empty.");
    return isAesKey(key, log) && _zvCrypt::aesGcmDecrypt(key, iv, aad, cipherText, tag, plain, log);
}

bool inflateBounded(const DataBuffer& packed, DataBuffer& out, LogBase& log) {
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(packed.getData2()), packed.getSize());
    // The larger of 256 MiB and 100 times the packed size: 1 MiB may grow to 256 MiB, and 10 MiB
    // to 1000. This keeps a small input from filling the memory.
    BoundedOutput output(out, std::max(uint64_t{256} << 20, uint64_t{100} * packed.getSize()));
    // m_failed is tested too, so that a refused write counts even if the inflater itself reports
    // success.
    return ZelvaneDeflate::inflateFromSourcePM(false, source, output, false, nullptr, log) && !output.m_failed;
}

}  // namespace jose
