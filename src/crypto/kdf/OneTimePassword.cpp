#include "crypto/kdf/OneTimePassword.h"

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvSha1.h"

static constexpr unsigned int kSize = 8;

static void hashAndFold(const HashAlgorithm& algorithm, const void* data, unsigned int n, unsigned char* out) {
    if (&algorithm == &kSha1) {
        _zvSha1 sha1;
        sha1.process(static_cast<const unsigned char*>(data), n);
        sha1.finalize(out, true);
        return;
    }
    Digest digest;
    digestOf(algorithm, data, n, digest);
    for (unsigned int i = 0; i < kSize; ++i) out[i] = digest.bytes[i] ^ digest.bytes[kSize + i];
}

static const HashAlgorithm& algorithmNamed(const char* name) {
    if (name && !zvStrICmp(name, "md4")) return kMd4;
    return name && !zvStrICmp(name, "md5") ? kMd5 : kSha1;
}

void OneTimePassword::calculateOtp(const char* password, const char* seed, int count, const char* hashName,
                                   StringBuffer& out) {
    const HashAlgorithm& algorithm = algorithmNamed(hashName);
    StringBuffer text;
    text.setSecureBuf(true);
    text.append(seed);
    text.toLowerCase();
    text.append(password);

    unsigned char value[kSize];
    hashAndFold(algorithm, text.getString(), text.getSize(), value);
    for (int i = 0; i < count; ++i) hashAndFold(algorithm, value, kSize, value);
    out.clear();
    DataBuffer::toHexString2(value, kSize, false, out);
    wipeMemory(value, sizeof value);
    wipeStack();
}
