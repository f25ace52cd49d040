#include "core/codings/Base64.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/platform/CpuFeatures.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/StringBuffer.h"

const char kBase64Standard[65] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const char kBase64UrlSafe[65] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// ---- Encoding ----

void base64EncodeGroups(const unsigned char* in, size_t groups, size_t available, const char* alphabet, char* out) {
    size_t done = 0;
    if (available >= 24 && (alphabet == kBase64Standard || alphabet == kBase64UrlSafe) && CpuFeatures::get().avx2) {
        if (CpuFeatures::get().vbmi) done = base64EncodeVbmi(in, groups, alphabet, out);
        done += base64EncodeAvx2(in + 3 * done, groups - done, available - 3 * done, alphabet, out + 4 * done);
    }
    in += 3 * done;
    out += 4 * done;
    for (; done < groups; done++, in += 3, out += 4) {
        const unsigned int bits = in[0] << 16 | in[1] << 8 | in[2];
        out[0] = alphabet[bits >> 18];
        out[1] = alphabet[bits >> 12 & 63];
        out[2] = alphabet[bits >> 6 & 63];
        out[3] = alphabet[bits & 63];
    }
}

// The last one or two bytes, padded.
static void encodeRest(const unsigned char* in, size_t n, const char* alphabet, char* out) {
    const unsigned char bytes[3] = {in[0], n > 1 ? in[1] : static_cast<unsigned char>(0), 0};
    base64EncodeGroups(bytes, 1, 3, alphabet, out);
    out[3] = '=';
    if (n == 1) out[2] = '=';
}

static constexpr size_t kBlockSize = 4096;

// Gives the text to emit(text, length) in blocks, without the line break that ends the last line.
template <typename Emit>
static bool encodeLines(const unsigned char* in, size_t n, const char* alphabet, size_t lineLength,
                        const char* lineBreak, size_t breakLength, Emit emit) {
    char block[kBlockSize + kBase64Excess];
    size_t used = 0;
    const size_t groupsPerLine = (lineLength + 3) / 4;
    size_t groupsLeftInLine = groupsPerLine;
    while (n >= 3) {
        const size_t groups = std::min({n / 3, groupsLeftInLine, (kBlockSize - used) / 4});
        base64EncodeGroups(in, groups, n, alphabet, block + used);
        used += 4 * groups;
        in += 3 * groups;
        n -= 3 * groups;
        groupsLeftInLine -= groups;
        if (kBlockSize - used < 4 + breakLength) {
            if (!emit(block, used)) return false;
            used = 0;
        }
        if (groupsLeftInLine == 0) {
            groupsLeftInLine = groupsPerLine;
            if (n == 0) break;
            std::copy(lineBreak, lineBreak + breakLength, block + used);
            used += breakLength;
        }
    }
    if (n) {
        encodeRest(in, n, alphabet, block + used);
        used += 4;
    }
    return used == 0 || emit(block, used);
}

static constexpr size_t kNoLineBreaks = SIZE_MAX - 3;  // to which 3 are added

static bool encodeToString(const void* data, unsigned int n, const char* alphabet, size_t lineLength,
                           const char* lineBreak, size_t breakLength, StringBuffer& out) {
    if (!data || n == 0) return true;
    const unsigned int reserve = lineLength == kNoLineBreaks ? 0 : static_cast<unsigned int>(lineLength);
    if (!out.expectNumBytes(ContentCoding::computeBase64Size(n, reserve))) return false;
    // Without line breaks the text goes straight to its place; the last groups, behind which more would be written,
    // take the way of the others.
    const unsigned char* in = static_cast<const unsigned char*>(data);
    constexpr unsigned int kLastGroups = kBase64Excess / 4 + 1;
    if (lineLength == kNoLineBreaks && n / 3 > kLastGroups) {
        const unsigned int groups = n / 3 - kLastGroups;
        char* const to = out.getAppendPtr(4 * groups + kBase64Excess);
        if (!to) return false;
        base64EncodeGroups(in, groups, n, alphabet, to);
        out.addToSize(4 * groups);
        in += 3 * groups;
        n -= 3 * groups;
    }
    return encodeLines(in, n, alphabet, lineLength, lineBreak, breakLength, [&out](const char* text, size_t length) {
        return out.appendN(text, static_cast<unsigned int>(length));
    });
}

bool ContentCoding::encodeBase64(const void* data, unsigned int n, StringBuffer& out) const {
    if (!data || n == 0) return true;
    return encodeToString(data, n, kBase64Standard, m_lineLength, "\r\n", 2, out) && out.append("\r\n");
}

bool ContentCoding::encodeBase64ToOutput(const void* data, unsigned int n, _zvOutput& out, _zvIoParams& io,
                                         LogBase& log) const {
    if (!data || n == 0) return true;
    auto write = [&](const char* text, size_t length) {
        return out.writeBytes(text, static_cast<unsigned int>(length), io, log);
    };
    if (!encodeLines(static_cast<const unsigned char*>(data), n, kBase64Standard, m_lineLength, "\r\n", 2, write)) {
        return false;
    }
    // A full last line gets its own end and that of the text.
    const size_t bytesPerLine = (size_t{m_lineLength} + 3) / 4 * 3;
    return write("\r\n\r\n", n % bytesPerLine == 0 ? 4 : 2);
}

bool ContentCoding::encodeBase64_crEntity(const void* data, unsigned int n, StringBuffer& out) const {
    if (!data || n == 0) return true;
    return encodeToString(data, n, kBase64Standard, m_lineLength, "&#xD;\r\n", 7, out) && out.append("\r\n");
}

bool ContentCoding::encodeBase64_noCrLf(const void* data, unsigned int n, StringBuffer& out) {
    return encodeBase64_noCrLf_inner(data, n, kBase64Standard, out);
}

bool ContentCoding::encodeModBase64_noCrLf(const void* data, unsigned int n, StringBuffer& out) {
    return encodeBase64_noCrLf_inner(data, n, kBase64UrlSafe, out);
}

bool ContentCoding::encodeBase64_noCrLf_inner(const void* data, unsigned int n, const char* alphabet,
                                              StringBuffer& out) {
    return encodeToString(data, n, alphabet, kNoLineBreaks, "", 0, out);
}

unsigned int ContentCoding::computeBase64Size(unsigned int n, unsigned int lineLength) {
    const uint64_t characters = (4 * uint64_t{n} + 8) / 3;
    const uint64_t size = characters + (lineLength ? 2 * characters / lineLength : 0) + 3;
    return static_cast<unsigned int>(std::min<uint64_t>(size, UINT32_MAX));
}

// ---- Decoding ----

static constexpr char kFirstInTable = '+', kLastInTable = 'z';

static constexpr Base64Values makeStandardValues() {
    Base64Values values{};
    for (unsigned char& value : values.of) value = kBase64Skip;
    for (int i = 0; i < 26; i++) {
        values.of['A' + i] = static_cast<unsigned char>(i);
        values.of['a' + i] = static_cast<unsigned char>(26 + i);
    }
    for (int i = 0; i < 10; i++) values.of['0' + i] = static_cast<unsigned char>(52 + i);
    values.of[static_cast<int>('+')] = 62;
    values.of[static_cast<int>('/')] = 63;
    values.of[static_cast<int>('=')] = kBase64End;
    values.of[0] = kBase64End;
    return values;
}

const Base64Values kBase64StandardValues = makeStandardValues();

static Base64Values valuesFromTable(const unsigned char* table) {
    Base64Values values;
    memset(values.of, kBase64Skip, sizeof values.of);
    for (int c = kFirstInTable; c <= kLastInTable; c++) {
        if (table[c - kFirstInTable] < 64) values.of[c] = table[c - kFirstInTable];
    }
    values.of[static_cast<int>('.')] = kBase64Skip;
    values.of[static_cast<int>('=')] = kBase64End;
    values.of[0] = kBase64End;
    return values;
}

size_t base64Decode(const unsigned char* text, size_t n, const Base64Values& values, unsigned char* out) {
    const unsigned char* const end = text + n;
    const unsigned char* const start = out;
    const bool avx2 = &values == &kBase64StandardValues && CpuFeatures::get().avx2;
    const bool vbmi = avx2 && CpuFeatures::get().vbmi;
    unsigned int bits = 0;
    int digits = 0;
    while (text < end) {
        if (digits == 0) {
            if (vbmi) out += base64DecodeVbmi(text, end, out);
            if (avx2 && end - text >= 32) out += base64DecodeAvx2(text, end, out);
            while (end - text >= 4) {
                const unsigned int a = values.of[text[0]], b = values.of[text[1]];
                const unsigned int c = values.of[text[2]], d = values.of[text[3]];
                if ((a | b | c | d) & 0x80) break;
                out[0] = static_cast<unsigned char>(a << 2 | b >> 4);
                out[1] = static_cast<unsigned char>(b << 4 | c >> 2);
                out[2] = static_cast<unsigned char>(c << 6 | d);
                text += 4;
                out += 3;
            }
            if (text == end) break;
        }
        const unsigned char value = values.of[*text++];
        if (value == kBase64End) break;
        if (value == kBase64Skip) continue;
        bits = bits << 6 | value;
        digits = (digits + 1) & 3;
        if (digits == 0) {
            *out++ = static_cast<unsigned char>(bits >> 16);
            *out++ = static_cast<unsigned char>(bits >> 8);
            *out++ = static_cast<unsigned char>(bits);
        }
    }
    if (digits == 2) *out++ = static_cast<unsigned char>(bits >> 4);
    if (digits == 3) {
        *out++ = static_cast<unsigned char>(bits >> 10);
        *out++ = static_cast<unsigned char>(bits >> 2);
    }
    return out - start;
}

static uint64_t decodedRoom(unsigned int n) { return uint64_t{n} * 3 / 4 + 8; }

static unsigned char* decodeToNewArray(const void* text, unsigned int n, const Base64Values& values,
                                       unsigned int* outLen, bool& ok) {
    ok = true;
    if (!outLen) return nullptr;
    *outLen = 0;
    if (!text || n == 0) return nullptr;
    unsigned char* bytes = new (std::nothrow) unsigned char[decodedRoom(n)];
    ok = bytes != nullptr;
    if (ok) {
        *outLen = static_cast<unsigned int>(base64Decode(static_cast<const unsigned char*>(text), n, values, bytes));
    }
    return bytes;
}

unsigned char* ContentCoding::decodeBase64(const void* text, unsigned int n, unsigned int* outLen) {
    bool ok;
    return decodeToNewArray(text, n, kBase64StandardValues, outLen, ok);
}

unsigned char* ContentCoding::decodeBase64a(const void* text, unsigned int n, const unsigned char* table,
                                            unsigned int* outLen) {
    bool ok;
    return decodeToNewArray(text, n, valuesFromTable(table), outLen, ok);
}

unsigned char* ContentCoding::decodeBase64_2(const void* text, unsigned int n, unsigned int* outLen, bool& ok) {
    return decodeToNewArray(text, n, kBase64StandardValues, outLen, ok);
}

unsigned char* ContentCoding::decodeBase64_2a(const void* text, unsigned int n, const unsigned char* table,
                                              unsigned int* outLen, bool& ok) {
    return decodeToNewArray(text, n, valuesFromTable(table), outLen, ok);
}

bool ContentCoding::decodeBase64ToDb(const void* text, unsigned int n, DataBuffer& out) {
    if (!text || n == 0) {
        out.clear();
        return true;
    }
    // Into the block that the buffer has, when it's large enough and doesn't hold the text.
    const unsigned char* p = static_cast<const unsigned char*>(text);
    unsigned char* block = out.getBufAt(0);
    const bool holdsText = block && p >= block && p < block + out.getBufSize();
    if (block && !out.isBorrowed() && !holdsText && out.getBufSize() >= decodedRoom(n)) {
        out.setDataSize_CAUTION(static_cast<unsigned int>(base64Decode(p, n, kBase64StandardValues, block)));
        return true;
    }
    unsigned int length = 0;
    bool ok;
    unsigned char* bytes = decodeBase64_2(text, n, &length, ok);
    if (ok) out.takeData2(bytes, length, static_cast<unsigned int>(decodedRoom(n)));
    return ok;
}

bool ContentCoding::decodeExactBase64(const void* text, unsigned int n, DataBuffer& out) {
    StringBuffer given, written;
    if (!given.appendN(static_cast<const char*>(text), n)) return false;
    given.removeFws();
    return decodeBase64ToDb(given.getString(), given.getSize(), out) &&
           written.appendBase64(out.getData2(), out.getSize()) && written.equals(given);
}

bool ContentCoding::appendBase64(StringBuffer& out, const char* text) {
    if (!text || !*text) return true;
    const size_t length = strlen(text);
    DataBuffer bytes;
    bytes.m_secure = out.getSecureBuf();
    return length <= UINT32_MAX && decodeBase64ToDb(text, static_cast<unsigned int>(length), bytes) &&
           out.append(bytes);
}

// ---- Recognising ----

static bool isBlank(unsigned char c) { return c == ' ' || c == '\r' || c == '\n' || c == '\t'; }

static bool mayStandInBase64(unsigned char c) { return kBase64StandardValues.of[c] < 64 || c == '=' || isBlank(c); }

bool ContentCoding::isBase64(const void* text, unsigned int n) {
    const unsigned char* p = static_cast<const unsigned char*>(text);
    return p && std::all_of(p, p + n, mayStandInBase64);
}

bool ContentCoding::isBase64_utf16LE(const void* text, unsigned int n) {
    const unsigned char* p = static_cast<const unsigned char*>(text);
    if (!p || n <= 2) return false;
    for (uint64_t i = 2; i + 1 < n; i += 2) {
        if (p[i + 1] != 0 || !mayStandInBase64(p[i])) return false;
    }
    return true;
}

bool ContentCoding::validateBase64(const void* text, unsigned int n) {
    const unsigned char* p = static_cast<const unsigned char*>(text);
    if (!p) return false;
    for (const unsigned char* end = p + n; p < end && *p && *p != '='; p++) {
        if (!isBlank(*p) && (*p < kFirstInTable || *p > kLastInTable)) return false;
    }
    return true;
}
