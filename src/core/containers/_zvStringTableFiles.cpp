#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/_zvStringTable.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"

static bool findCodePage(const char* name, int& codePage, LogBase& log) {
    _zvCharset charset;
    if (!charset.setByName(name)) {
        log.LogData("invalidCharsetName", name);
        return false;
    }
    codePage = charset.getCodePage();
    return true;
}

// The length of the next piece of a long line: at most `most`, and no character is cut.
static size_t pieceLength(const char* p, size_t most) {
    size_t n = most;
    while (n > 0 && most - n < 4 && (p[n] & 0xC0) == 0x80) --n;
    return n > 0 && (p[n] & 0xC0) != 0x80 ? n : most;
}

// In UTF-16 a byte that looks like a line end may be half a character. So the text is converted as a whole, unless it
// is a file of ours: those have the bytes 0D 0A behind each line, whatever the charset.
static void toUtf8(int codePage, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    const unsigned int unit = codeUnitSize(codePage);
    const unsigned char* line = in.getData2();
    const unsigned char* end = line + in.getSize();
    if (unit > 1 && in.endsWithStr("\r\n")) {
        for (const unsigned char* p = line; p + 1 < end;) {
            if (p[0] != '\r' || p[1] != '\n') {
                p += unit;
                continue;
            }
            convertText(codePage, kUtf8, line, static_cast<unsigned int>(p - line), out, &log);
            out.append(p, 2);
            p += 2;
            line = p;
        }
    }
    convertText(codePage, kUtf8, line, static_cast<unsigned int>(end - line), out, &log);
}

bool _zvStringTable::appendStFromFile(unsigned int maxLineLen, const char* charset, const XString& path, LogBase& log) {
    CritSecExitor lock(this);
    int codePage;
    if (maxLineLen < 2 || !findCodePage(charset, codePage, log)) return false;
    DataBuffer bytes;
    if (!bytes.loadFileX(path, log)) return false;
    if (codePage != kUtf8) {
        DataBuffer utf8;
        toUtf8(codePage, bytes, utf8, log);
        if (utf8.isIncomplete()) return false;
        bytes.takeData(utf8);
    }
    bytes.removeByteValue(0);  // most who read the strings would take one for their end

    const char* p = reinterpret_cast<const char*>(bytes.getData2());
    const char* end = p + bytes.getSize();
    if (bytes.beginsWith("\xEF\xBB\xBF", 3)) p += 3;
    while (p < end) {
        const auto left = static_cast<size_t>(end - p);
        const size_t most = std::min<size_t>(left, maxLineLen - 1);
        const auto* newLine = static_cast<const char*>(memchr(p, '\n', most));
        size_t n = left;
        if (newLine) {
            n = static_cast<size_t>(newLine + 1 - p);
        } else if (most < left) {
            n = pieceLength(p, most);
        }
        // A line end alone in the last piece of a long line makes a string, too: an empty one.
        size_t kept = n;
        while (kept > 0 && (p[kept - 1] == '\n' || p[kept - 1] == '\r')) --kept;
        if (!append(p, kept)) return false;
        p += n;
    }
    return true;
}

bool _zvStringTable::saveStToFile(const char* charset, const XString& path, LogBase& log) const {
    constexpr unsigned int kChunk = 65536;
    CritSecExitor lock(this);
    LogContextExitor context(log, "saveStToFile");
    int codePage;
    if (!findCodePage(charset, codePage, log)) return false;
    StandIn target(StandIn::kSameFile);
    ZelvaneHandle file;
    if (!target.beginOpen(path.getUtf8(), file, &log)) return failWith(log, "Failed to open output file.");

    StringBuffer line;
    DataBuffer lines;
    const unsigned int size = numStrings();
    bool ok = true;
    for (unsigned int i = 0; ok && i < size; ++i) {
        line.weakClear();
        ok = getStringUtf8(i, line);
        if (codePage == kUtf8) {
            ok = ok && lines.append(line);
        } else {
            ok = ok && convertText(kUtf8, codePage, line.getString(), line.getSize(), lines, &log);
        }
        ok = ok && lines.append("\r\n", 2) && !lines.isIncomplete();
        if (lines.getSize() < kChunk && i + 1 < size) continue;
        ok = ok && file.writeFile64(lines.getData2(), lines.getSize(), nullptr, &log);
        lines.clear();
    }
    ok = file.closeHandle() && ok && target.finish(&log);
    if (!ok) log.LogError("File write error.");
    return ok;
}
