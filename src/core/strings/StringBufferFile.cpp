#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"

namespace {

constexpr char kShiftIn[] = "\x1B$B";   // to JIS X 0208
constexpr char kShiftOut[] = "\x1B(B";  // back to ASCII
constexpr char kRunMarker[] = "ZV_ISO2022_";

// Other forms of Unicode become UTF-8; a file that is nothing but the mark of UTF-8 keeps it.
void consumeByteOrderMark(StringBuffer& text, LogBase& log) {
    const _zvUtf::Mark* const mark = _zvUtf::markAt(text.getString(), text.getSize());
    if (!mark || (mark->codePage == kUtf8 && text.getSize() == mark->size)) return;
    text.removeChunk(0, mark->size);
    if (mark->codePage != kUtf8) text.convertEncoding(mark->codePage, kUtf8, log);
}

}  // namespace

// ---- Loading ----

bool StringBuffer::loadFromFile(const XString& path, LogBase* log) {
    LogNull discard;
    if (!log) log = &discard;
    ZelvaneHandle file;
    int code = 0;
    if (!FileSys::OpenForRead3(file, path, code, log)) return false;

    long long size = file.fileSize64(log);
    if (size == 0) {
        DataBuffer content;
        content.m_secure = m_secure;
        if (!FileSys::readToEnd(file, content, *log)) return false;
        if (content.empty()) return true;
        if (!appendBytes(reinterpret_cast<const char*>(content.getData2()), content.getSize())) return false;
        consumeByteOrderMark(*this, discard);
        return true;
    }
    if (size < 0) {
        log->LogDataX("filename", path);
        log->LogError("Failed to get file size when loading string from file");
        return false;
    }
    if (size > UINT32_MAX - 4 || !expectNumBytes(static_cast<unsigned int>(size) + 4)) {
        log->LogError("Out of memory reading file into string m_buffer");
        log->LogDataInt64("fileSize", size);
        return false;
    }
    auto expected = static_cast<unsigned int>(size);
    unsigned int received = 0;
    bool eof = false;
    if (!file.readBytesToBuf32(m_text + m_length, expected, received, eof, log)) {
        m_text[m_length] = 0;
        log->LogDataX("filename", path);
        log->LogError("Failed to read data from file");
        return false;
    }
    if (received != expected) {
        m_text[m_length] = 0;
        log->LogDataUint32("filesize", expected);
        log->LogDataUint32("bytes_received", received);
        log->LogDataX("filename", path);
        log->LogError("Failed to read the entire file (3)");
        return false;
    }
    m_length += expected;
    m_text[m_length] = 0;
    consumeByteOrderMark(*this, discard);
    return true;
}

bool StringBuffer::loadFromFileAnsi(const char* path, LogBase* log) {
    XString xpath;
    xpath.setFromAnsi(path);
    return loadFromFile(xpath, log);
}

StringBuffer* StringBuffer::createFromFile(const XString& path, LogBase* log) {
    constexpr long long kRoomForMore = 200;
    bool exists = false;
    long long size = FileSys::fileSizeX_64(path, nullptr, exists);
    if (exists && size + kRoomForMore > UINT32_MAX) {
        if (log) log->LogError("File too large to hold in memory");
        return nullptr;
    }
    if (!exists) return nullptr;
    StringBuffer* text = createNewSB();
    if (!text) {
        if (log) log->LogError("File too large to hold in memory.");
        return nullptr;
    }
    if (text->loadFromFile(path, log)) return text;
    delete text;
    return nullptr;
}

StringBuffer* StringBuffer::createFromFileUtf8(const char* path, LogBase* log) {
    return createFromFile(XString(path), log);
}

bool StringBuffer::equalsFileContents(const char* path) const {
    bool exists = false;
    if (FileSys::fileSizeUtf8_64(path, nullptr, exists) != m_length || !exists) return false;
    DataBuffer contents;
    contents.m_secure = m_secure;
    return contents.loadFileUtf8(path, nullptr) && contents.equals2(m_text, m_length);
}

// ---- Saving ----

bool StringBuffer::saveToFileUtf8(const char* path, LogBase* log) const {
    return FileSys::writeFileUtf8(path, m_text, m_length, log);
}

bool StringBuffer::appendToFileUtf8(const char* path, LogBase* log) const {
    return FileSys::appendFileX(XString(path), m_text, m_length, log);
}

// ---- Characters of the ANSI code page in UTF-8 text ----

void StringBuffer::replaceCharUtf8(char from, char to) {
    if (from == 0) return;
    if (!((from | to) & 0x80)) {
        replaceCharAnsi(from, to);
        return;
    }
    XString text;
    text.setSecureX(m_secure);
    if (!text.setFromSbUtf8(*this)) return;
    text.replaceChar(from, to);
    setString(text.getUtf8Sb());
}

// ---- ISO-2022-JP runs ----

void StringBuffer::iso2022Replace(ExtPtrArraySb& runs) {
    StringBuffer out;
    out.m_secure = m_secure;
    const char* p = m_text;
    while (const char* start = strstr(p, kShiftIn)) {
        const char* end = strstr(start, kShiftOut);
        if (!end) break;
        end += strlen(kShiftOut);
        StringBuffer* run = createNewSB_exact(start, static_cast<unsigned int>(end - start));
        if (!run || !runs.appendSb(run)) {
            deleteSb(run);
            return;
        }
        if (!out.appendBytes(p, start - p) || !out.append(kRunMarker) || !out.append(runs.getSize())) return;
        p = end;
    }
    if (p != m_text && out.appendBytes(p, m_text + m_length - p)) takeSb(out);
}

void StringBuffer::iso2022Restore(const ExtPtrArraySb& runs) {
    for (int i = 0; i < runs.getSize(); ++i) {
        StringBuffer marker(kRunMarker);
        marker.append(i + 1);
        replaceFirstOccurance(marker.m_text, runs.strAt(i), false);
    }
}
