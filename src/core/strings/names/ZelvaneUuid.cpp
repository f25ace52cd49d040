/*
 * Makes a random UUID and appends it as text. The sixteen bytes come from ZelvaneRand, if that
 * fails from Psdk, and if that fails, too, from the clock, the process id and a counter. Then the
 * version and variant bits are set over them.
 */
#include "core/strings/names/ZelvaneUuid.h"

#include <atomic>
#include <cstdint>
#include <cstring>
#include <ctime>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "crypto/random/ZelvaneRand.h"

namespace {

// At least unlike every other one, on a system without random numbers.
void fillUnlikeOthers(unsigned char (&bytes)[16]) {
    static std::atomic<uint32_t> counter{0};
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    // The counter fills bytes 12 to 15, which the version and variant bits leave alone, so two
    // calls within one clock tick still differ.
    const uint32_t parts[] = {static_cast<uint32_t>(now.tv_sec), static_cast<uint32_t>(now.tv_nsec),
                              Psdk::getProcessId(), ++counter};
    static_assert(sizeof parts == sizeof bytes);
    memcpy(bytes, parts, sizeof bytes);
}

}  // namespace

bool ZelvaneUuid::appendUuid(StringBuffer& out) {
    unsigned char bytes[16];
    DataBuffer random;
    if (ZelvaneRand::randomBytes(sizeof bytes, random)) {
        memcpy(bytes, random.getData2(), sizeof bytes);
    } else if (!Psdk::getRandomBytes(bytes, sizeof bytes)) {
        fillUnlikeOthers(bytes);
    }
    bytes[6] = (bytes[6] & 0x0F) | 0x40;  // version 4
    bytes[8] = (bytes[8] & 0x3F) | 0x80;  // of the usual variant

    // 32 digits and 4 dashes, without a null.
    char text[36];
    char* to = text;
    for (unsigned int i = 0; i < sizeof bytes; i++) {
        if (i == 4 || i == 6 || i == 8 || i == 10) *to++ = '-';
        *to++ = "0123456789abcdef"[bytes[i] >> 4];
        *to++ = "0123456789abcdef"[bytes[i] & 15];
    }
    return out.appendN(text, sizeof text);
}
