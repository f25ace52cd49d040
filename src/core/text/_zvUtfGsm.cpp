// GSM 03.38: the default alphabet of text messages with its extension table, a septet a byte.
#include <algorithm>
#include <iterator>

#include "core/buffers/DataBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/kernels/UtfKernels.h"

static constexpr unsigned char kEscape = 0x1B;

// By septet. The escape stands for no character.
static constexpr char16_t kNone = 0xFFFF;
static constexpr char16_t kAlphabet[] =
    u"@£$¥èéùìòÇ\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘΞ\uFFFFÆæßÉ !\"#¤%&'()*+,-./0123456789:;<=>?"
    u"¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§¿abcdefghijklmnopqrstuvwxyzäöñüà";
static_assert(std::size(kAlphabet) == 128 + 1, "a character for each septet");

struct Extension {
    unsigned char septet;
    char16_t character;
};
static constexpr Extension kExtensions[] = {{0x0A, u'\f'}, {0x14, u'^'}, {0x28, u'{'}, {0x29, u'}'}, {0x2F, u'\\'},
                                            {0x3C, u'['},  {0x3D, u'~'}, {0x3E, u']'}, {0x40, u'|'}, {0x65, u'€'}};

// Letters that the alphabet lacks, each with the one that takes its place.
static constexpr char16_t kSimilar[] =
    u"ÀAÁAÂAÃAÈEÊEËEÌIÍIÎIÏIÒOÓOÔOÕOÙUÚUÛUÐY×YÝYÞcçcáaâaãaêeëeíiîiïiðoóoôoõoúuûuýyÿy`\u00BF";

// False for a character without a place or a similar letter.
static bool appendGsm(char16_t c, DataBuffer& out) {
    if (c == kNone) return false;
    for (const char16_t* similar = kSimilar; c > 0x5F && *similar; similar += 2) {
        if (*similar == c) c = similar[1];
    }
    const char16_t* end = kAlphabet + 128;
    // Most of ASCII has its own place.
    const char16_t* found = c < 0x80 && kAlphabet[c] == c ? kAlphabet + c : std::find(kAlphabet, end, c);
    if (found != end) return out.appendChar(static_cast<unsigned char>(found - kAlphabet));
    for (const Extension& extension : kExtensions) {
        if (extension.character == c) return out.appendChar2(kEscape, extension.septet);
    }
    return false;
}

bool _zvUtf::utf8_to_gsm(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase&) {
    const unsigned char* const end = data + n;
    bool ok = true;
    while (data && data < end) {
        unsigned char units[4];
        const unsigned char* const unitsEnd = utf8ToUtf16(data, data + 1, end, units);
        if (unitsEnd == units) ++data;  // no character
        if (unitsEnd != units + 2 || !appendGsm(loadUnit(units), out)) ok = false;
    }
    return ok;
}

bool _zvUtf::gsm_to_utf8(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase&) {
    bool ok = true;
    for (const unsigned char* const end = data + n; data && data < end; ++data) {
        char16_t c = *data < 0x80 ? kAlphabet[*data] : kNone;
        if (*data == kEscape) {
            if (++data == end) return false;
            for (const Extension& extension : kExtensions) {
                if (extension.septet == *data) c = extension.character;
            }
        }
        if (c == kNone) {
            ok = false;
            continue;
        }
        char text[6];
        unsigned int count;
        oneUtf32ToUtf8(c, text, count);
        out.append(text, count);
    }
    return ok;
}
