#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/_zvStringTable.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "text/_zvCharset.h"

static constexpr int kUtf8 = 65001;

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

bool _zvStringTable::appendStFromFile(unsigned int maxLineLen, const char* charset, const XString& path, LogBase& log) {
    CritSecExitor lock(this);
    int codePage;
    if (maxLineLen < 2 || !findCodePage(charset, codePage, log)) return false;
    DataBuffer bytes;
    if (!bytes.loadFileX(path, log)) return false;
    if (codePage != kUtf8) {
        // As a whole: in UTF-16 a byte that looks like a line end may be half a character.
        DataBuffer utf8;
        convertText(codePage, kUtf8, bytes.getData2(), bytes.getSize(), utf8, &log);
        bytes.takeData(utf8);
    }

    const char* p = reinterpret_cast<const char*>(bytes.getData2());
    const char* end = p + bytes.getSize();
    if (bytes.beginsWith("\xEF\xBB\xBF", 3)) p += 3;
    while (p < end) {
        const auto* newLine = static_cast<const char*>(memchr(p, '\n', static_cast<size_t>(end - p)));
        const char* next = newLine ? newLine + 1 : end;
        const char* lineEnd = newLine ? newLine : end;
        while (lineEnd > p && lineEnd[-1] == '\r') --lineEnd;
        while (static_cast<size_t>(lineEnd - p) >= maxLineLen) {
            size_t n = pieceLength(p, maxLineLen - 1);
            if (!append(p, n)) return false;
            p += n;
        }
        if (!append(p, static_cast<size_t>(lineEnd - p))) return false;
        p = next;
    }
    return true;
}

bool _zvStringTable::saveStToFile(const char* charset, bool, const XString& path, LogBase& log) const {
    constexpr unsigned int kChunk = 65536;
    CritSecExitor lock(this);
    LogContextExitor context(log, "saveStToFile");
    int codePage;
    if (!findCodePage(charset, codePage, log)) return false;
    ZelvaneHandle file;
    int code = 0;
    if (!FileSys::OpenForWrite3(file, path, code, &log)) {
        log.LogError("Failed to open output file.");
        return false;
    }

    StringBuffer lines;
    unsigned int size = numStrings();
    bool ok = true;
    for (unsigned int i = 0; ok && i < size; ++i) {
        ok = getStringUtf8(i, lines) && lines.append("\r\n");
        if (lines.getSize() < kChunk && i + 1 < size) continue;
        DataBuffer converted;
        if (codePage == kUtf8)
            converted.borrowData(lines.getString(), lines.getSize());
        else
            convertText(kUtf8, codePage, lines.getString(), lines.getSize(), converted, &log);
        ok = ok && file.writeFile64(converted.getData2(), converted.getSize(), nullptr, &log);
        lines.weakClear();
    }
    ok = file.closeHandle() && ok;
    if (!ok) log.LogError("File write error.");
    return ok;
}
