#include "crypto/kdf/Hotp.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "crypto/hash/Hmac.h"

bool appendHotp(const DataBuffer& secret, uint64_t counter, int hashId, int numDigits, int truncOffset,
                StringBuffer& out) {
    constexpr int kMaxDigits = 8, kCodeSize = 4;
    DataBuffer message;
    if (!message.appendInt64_be(static_cast<int64_t>(counter))) return false;
    Digest mac;
    if (!Hmac::doHMAC(message.getData2(), message.getSize(), secret.getData2(), secret.getSize(), hashId, mac))
        return false;

    const int size = static_cast<int>(_zvHash::hashLen(hashId));
    const int offset = truncOffset >= 0 && truncOffset < size - kCodeSize ? truncOffset : mac.bytes[size - 1] & 0x0F;
    uint32_t code = 0;
    for (int i = offset; i < offset + kCodeSize; ++i) code = code << 8 | (i < size ? mac.bytes[i] : 0);
    code &= 0x7FFFFFFF;

    char digits[kMaxDigits + 1] = {};
    for (int i = std::clamp(numDigits, 1, kMaxDigits); i-- > 0; code /= 10)
        digits[i] = static_cast<char>('0' + code % 10);
    return out.append(digits);
}
