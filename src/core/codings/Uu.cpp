#include "core/codings/Uu.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/chars/CStrings.h"

static constexpr unsigned int kBeginLength = 6;
static constexpr unsigned int kBytesPerLine = 45;

static bool isBegin(const char* line) { return strncmp(line, "begin", 5) == 0 && (line[5] == ' ' || line[5] == '\t'); }
static bool isBeginNoCase(const char* line) {
    return zvStrNICmp(line, "begin", 5) == 0 && (line[5] == ' ' || line[5] == '\t');
}

// ---- Encoding ----

void Uu::uu_encode(const DataBuffer& data, const char* mode, const char* name, StringBuffer& out) {
    if (data.empty()) return;
    StringBuffer trimmedMode(mode), trimmedName(name);
    trimmedMode.trim2();
    trimmedName.trim2();
    out.append3("begin ", trimmedMode.getSize() ? trimmedMode.getString() : "644", " ");
    out.append2(trimmedName.getSize() ? trimmedName.getString() : "file.dat", "\r\n");

    // A space stands for 0 only where no mail system strips it.
    auto digit = [](unsigned int value) { return static_cast<char>(value ? value + ' ' : '`'); };
    const unsigned char* p = data.getData2();
    for (unsigned int left = data.getSize(); left;) {
        const unsigned int count = std::min(left, kBytesPerLine);
        char line[1 + kBytesPerLine / 3 * 4 + 2];
        char* end = line;
        *end++ = static_cast<char>(count + ' ');
        for (unsigned int i = 0; i < count; i += 3) {
            const unsigned int b0 = p[i], b1 = i + 1 < count ? p[i + 1] : 0, b2 = i + 2 < count ? p[i + 2] : 0;
            *end++ = static_cast<char>((b0 >> 2) + ' ');
            *end++ = digit((b0 << 4 | b1 >> 4) & 63);
            *end++ = digit((b1 << 2 | b2 >> 6) & 63);
            *end++ = digit(b2 & 63);
        }
        *end++ = '\r';
        *end++ = '\n';
        out.appendN(line, static_cast<unsigned int>(end - line));
        p += count;
        left -= count;
    }
    out.append("`\r\nend\r\n");
}

// ---- Lines ----

// Where the next line starts, or the end of the text.
static const char* nextLine(const char* p) {
    const char* end = strchr(p, '\n');
    return end ? end + 1 : p + strlen(p);
}

const char* Uu::getLine(const char* p, StringBuffer& line) {
    if (!p || !*p) return nullptr;
    const char* next = nextLine(p);
    line.weakClear();
    line.appendN(p, static_cast<unsigned int>(next - p));
    line.removeCharOccurances('\r');
    if (line.lastChar() == '\n') line.shorten(1);
    return next;
}

const char* Uu::getBegin(const char* p, StringBuffer& line) {
    for (; p && *p; p = nextLine(p)) {
        if (isBeginNoCase(p)) return getLine(p, line);
    }
    return nullptr;
}

int Uu::getBeginPoints(const char* text, ExtIntArray& offsets) {
    int count = 0;
    for (const char* p = text; p && *p && p - text <= INT32_MAX; p = nextLine(p)) {
        if (!isBegin(p)) continue;
        if (!offsets.append(static_cast<int>(p - text))) break;
        count++;
    }
    return count;
}

// Reads "begin MODE NAME". The name, which may hold spaces, is all that follows the second run of blanks.
static bool parseBegin(const StringBuffer& line, StringBuffer& mode, StringBuffer& name) {
    const char* p = line.getString() + kBeginLength;
    p += strspn(p, " \t");
    if (*p < '0' || *p > '7') return false;
    char octal[12];
    zv_0o(static_cast<unsigned int>(strtoull(p, nullptr, 8)), 1, octal);
    p += strcspn(p, " \t");
    p += strspn(p, " \t");
    if (!*p) return false;
    mode.setString(octal);
    name.setString(p);
    return true;
}

// ---- Decoding ----

static void decodeLine(const char* p, const char* end, DataBuffer& out) {
    unsigned int n = (*p++ - ' ') & 63;
    auto next = [&p, end] { return p < end && *p != '\r' && *p != '\n' ? (*p++ - ' ') & 63u : 0u; };
    unsigned char bytes[64 + 2];
    for (unsigned int i = 0; i < n; i += 3) {
        const unsigned int d0 = next(), d1 = next(), d2 = next(), d3 = next();
        bytes[i] = static_cast<unsigned char>(d0 << 2 | d1 >> 4);
        bytes[i + 1] = static_cast<unsigned char>(d1 << 4 | d2 >> 2);
        bytes[i + 2] = static_cast<unsigned char>(d2 << 6 | d3);
    }
    out.append(bytes, n);
}

// Up to the line of length 0. Since data lines have no lower-case letters, a block that lacks it ends at its "end" line
// or where the next one begins.
static void decodeLines(const char* p, DataBuffer& out) {
    while (*p) {
        const char* next = nextLine(p);
        const bool empty = *p == '\r' || *p == '\n' || ((*p - ' ') & 63) == 0;
        if (empty || strncmp(p, "end", 3) == 0 || isBegin(p)) break;
        decodeLine(p, next, out);
        p = next;
    }
}

bool Uu::uu_decode(const StringBuffer& text, DataBuffer& out) { return uu_decode2(text.getString(), true, out); }

bool Uu::uu_decode2(const char* text, bool findBegin, DataBuffer& out) {
    m_filename.clear();
    if (!text) return false;
    if (findBegin || isBeginNoCase(text)) {
        StringBuffer mode;
        return uu_decode2aa(text, out, mode, m_filename);
    }
    decodeLines(text, out);
    return true;
}

bool Uu::uu_decode2aa(const char* text, DataBuffer& out, StringBuffer& mode, StringBuffer& name) {
    mode.clear();
    name.clear();
    StringBuffer line;
    const char* data = getBegin(text, line);
    if (!data || !parseBegin(line, mode, name)) return false;
    decodeLines(data, out);
    return true;
}

int Uu::uu_decodeMultiple(const char* text, ExtPtrArray& datas, ExtPtrArray& names) {
    ExtIntArray offsets;
    getBeginPoints(text, offsets);
    int count = 0;
    for (int i = 0; i < offsets.getSize(); i++) {
        DataBuffer* data = DataBuffer::createNewObject();
        StringBuffer* name = StringBuffer::createNewSB();
        StringBuffer mode;
        if (data && name && uu_decode2aa(text + offsets.elementAt(i), *data, mode, *name)) {
            data->minimizeMemoryUsage();  // there may be very many, and small
            if (datas.appendObject(data)) {
                if (names.appendObject(name)) {
                    count++;
                    continue;
                }
                datas.pop();
            }
        }
        delete data;
        delete name;
    }
    return count;
}

int Uu::uu_decodeMultipleDb(DataBuffer& text, ExtPtrArray& datas, ExtPtrArray& names) {
    if (!text.appendChar(0)) return 0;
    const int count = uu_decodeMultiple(reinterpret_cast<const char*>(text.getData2()), datas, names);
    text.shorten(1);
    return count;
}
