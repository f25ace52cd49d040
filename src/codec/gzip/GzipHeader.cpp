/*
 * Writes and parses the header of a gzip member: ten fixed bytes, then the optional fields that
 * its flags announce, in the order the format sets. Parsing stops at the first problem and returns
 * it; refuse then words it for the log, using the bytes kept in m_fixed, so it must be called on
 * the same object. m_size counts the header's bytes along the way and is its length only if no
 * problem came up.
 */
#include "codec/gzip/GzipHeader.h"

#include <algorithm>
#include <cstring>

#include "codec/KnownFormat.h"
#include "codec/SourceReader.h"
#include "core/log/LogBase.h"
#include "core/text/AnsiText.h"
#include "crypto/ByteOrder.h"

// Bits of the fourth header byte: 12, for example, announces an extra field followed by a
// filename.
static constexpr unsigned char kHasCrc = 2, kHasExtra = 4, kHasFilename = 8, kHasComment = 16;

static void appendText(const XString& text, DataBuffer& out) {
    // The 1 adds the terminating zero, by which a reader finds the end of the text. An empty text
    // writes nothing, just as its flag isn't set.
    if (!text.isEmpty()) out.append(text.getAnsi(), static_cast<unsigned int>(strlen(text.getAnsi())) + 1);
}

void GzipHeader::write(DataBuffer& out) const {
    constexpr unsigned char kSystem = 11;  // the same everywhere
    constexpr unsigned int kMaxExtra = 65535;
    // kHasCrc is never set, because no header CRC is written.
    const int flags = (extra.empty() ? 0 : kHasExtra) | (filename.isEmpty() ? 0 : kHasFilename) |
                      (comment.isEmpty() ? 0 : kHasComment);
    const unsigned char start[] = {0x1F, 0x8B, 8, static_cast<unsigned char>(flags)};
    out.append(start, sizeof start);
    out.appendUint32_le(mtime);
    out.appendChar2(0, kSystem);
    if (!extra.empty()) {
        // The length field has 16 bits, so 70000 bytes of extra data are cut to 65535.
        const unsigned int n = std::min(extra.getSize(), kMaxExtra);
        out.appendUint16_le(n);
        out.append(extra.getData2(), n);
    }
    appendText(filename, out);
    appendText(comment, out);
}

// The caller may have put the first known bytes into m_fixed already. With 2, eight more are read
// behind them, and m_size still covers all ten.
GzipHeader::Problem GzipHeader::read(SourceReader& source, unsigned int known) {
    constexpr unsigned int kLongestText = 1 << 20;  // far beyond any path; damaged data may have no end of it
    auto get = [&](void* to, unsigned int n) {
        m_size += n;
        return source.read(to, n) == n;
    };
    auto getText = [&](XString& to) {
        DataBuffer text;
        char c;
        while (text.getSize() < kLongestText && get(&c, 1)) {
            // The code page is chosen from the complete text, so the bytes are gathered first. An
            // empty text is valid and skips the conversion.
            if (!c) return text.empty() || to.setFromDb_cp(ansiCodePageOfFile(text), text);
            text.appendChar(c);
        }
        return false;
    };
    m_size = known;
    m_hasCrc = false;

    if (!get(m_fixed + known, kFixedSize - known)) return kNoFixedPart;
    if (m_fixed[0] != 0x1F || m_fixed[1] != 0x8B) return kBadId;
    if (m_fixed[2] != 8) return kBadMethod;
    // Old fields are dropped only now that the id and method are right. If something else follows
    // a member, that member's name, comment and time are still here.
    extra.clear();
    filename.clear();
    comment.clear();
    mtime = loadLe32(m_fixed + 4);

    const unsigned char flags = m_fixed[3];
    if (flags & kHasExtra) {
        unsigned char length[2];
        if (!get(length, sizeof length)) return kNoExtraLength;
        // The low byte comes first: 0x34 0x12 means 4660 bytes.
        const unsigned int n = length[0] | length[1] << 8;
        unsigned char* const to = extra.getAppendPtr(n);
        if (!to || !get(to, n)) return kNoExtra;
        // The size grows only once the bytes have arrived, so a short read leaves extra empty.
        extra.addToSize(n);
    }
    if (flags & kHasFilename && !getText(filename)) return kNoFilename;
    if (flags & kHasComment && !getText(comment)) return kNoComment;
    m_hasCrc = flags & kHasCrc;
    unsigned char crc[2];
    if (m_hasCrc && !get(crc, sizeof crc)) return kNoCrc;
    if (m_hasCrc) m_crc = static_cast<unsigned short>(crc[0] | crc[1] << 8);
    return kNone;
}

bool GzipHeader::refuse(Problem problem, Use use, const SourceReader& source, LogBase& log) const {
    static const char* const kTexts[][2] = {{"", ""},  // as in Problem and Use
                                            {"Failed to get gzip signature", "Failed to read 1st 10 bytes."},
                                            {"Invalid GZip ID", "Invalid GZip ID"},
                                            {"Invalid GZip compression method", "Invalid GZip compression method"},
                                            {"Failed to get extra length", "Failed to read XLEN"},
                                            {"Failed to get extra data", "Failed to read extra field"},
                                            {"Failed to get filename", "Failed to read original filename"},
                                            {"Failed to get comment", "Failed to read comment"},
                                            {"Failed to get CRC", "Failed to read CRC"}};
    // The row for kNone is never logged by the callers that test for it; it keeps the numbers of
    // the problems equal to their rows.
    log.LogError(kTexts[problem][use]);
    if (problem == kBadId) {
        // A tar.gz that is none may be any file, with secrets in it.
        if (use == kSkipped) log.LogDataHex("initialBytes", m_fixed, kFixedSize);
        if (!logKnownFormat(m_fixed, kFixedSize, log)) log.LogData("cause", "The data aren't in gzip format.");
    } else if (problem != kBadMethod && !source.hasFailed()) {
        // Data that are cut off are named as the cause only if the source itself reported no
        // failure.
        logCutOff(log);
    }
    return false;
}
