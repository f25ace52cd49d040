#include "net/socket/SocketReader.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/log/DataLog.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/text/_zvCharset.h"
#include "core/text/AnsiText.h"
#include "core/text/CodePages.h"
#include "core/text/WholeCharacters.h"
#include "net/tcp/ZelvaneSocket.h"

// ---- The buffer ----

bool SocketReader::fill(unsigned int most, unsigned int waitMs) {
    DataBuffer bytes;
    m_buffer.lendBlock(bytes);
    const bool ok = m_connection.receiveSome(bytes, most, waitMs, m_params, m_log);
    if (m_buffer.appendTaking(bytes)) return ok;
    m_log.LogError("Out of memory for receive buffer.");
    m_params.m_fatalError = true;
    return false;
}

bool SocketReader::prefetch() {
    return m_buffer.getViewSize() > 0 || fill(m_settings.packetSize, ZelvaneSocket::kPollOnce);
}

// Where the first match ends that begins at or behind `from`, at a multiple of the unit; 0 when there is none.
static unsigned int findEnd(const unsigned char* data, unsigned int size, unsigned int from, const void* match,
                            unsigned int matchSize, unsigned int unitSize) {
    while (from < size) {
        const unsigned char* const found = DataBuffer::findBytes2(data + from, size - from, match, matchSize);
        if (!found) break;
        const auto at = static_cast<unsigned int>(found - data);
        if (at % unitSize == 0) return at + matchSize;
        from = at + 1;
    }
    return 0;
}

bool SocketReader::fillUntil(const void* match, unsigned int matchSize, unsigned int unitSize, unsigned int& end) {
    for (unsigned int size = 0;;) {
        {
            CritSecExitor lock(&m_buffer);
            const unsigned int searched = size - std::min(size, matchSize - 1);
            size = m_buffer.getViewSize();
            end = findEnd(m_buffer.getViewData(), size, searched, match, matchSize, unitSize);
        }
        if (end > 0) return true;
        if (!fill(std::max(m_settings.packetSize, std::min(size / 10, Socket2::kBlockRead)), m_settings.idleMs))
            return false;
    }
}

bool SocketReader::take(unsigned int n, const char* tag, DataBuffer& out) {
    const unsigned int before = out.getSize();
    if (!m_buffer.takeNBytes(n, out)) return false;
    if (m_settings.sessionLog) m_settings.sessionLog->append1(tag, out, before);
    return true;
}

// Bytes count as progress when they arrive, which for these was during another call.
void SocketReader::countBuffered(unsigned int n) {
    if (m_params.m_progressMonitor) m_params.m_progressMonitor->consumeProgressNoAbort(n, m_log);
}

bool SocketReader::failToRead() {
    m_params.logSocketResults("socketErr", m_log);
    ZelvaneSocket::logWhyNothingCame(m_params, m_settings.idleMs, m_log);
    return false;
}

// ---- Bytes ----

bool SocketReader::receiveAvailable(DataBuffer& out) {
    if (const unsigned int buffered = m_buffer.getViewSize()) return take(buffered, "ReceiveBytes0", out);
    const unsigned int before = out.getSize();
    if (!m_connection.receiveSome(out, m_settings.packetSize, m_settings.idleMs, m_params, m_log)) return failToRead();
    if (m_settings.sessionLog) m_settings.sessionLog->append1("ReceiveBytes", out, before);
    return true;
}

bool SocketReader::receiveN(unsigned int n, DataBuffer& out) {
    constexpr unsigned int kMostAhead = 16 * 1024 * 1024;  // the count is often the peer's word
    const uint64_t end = uint64_t{out.getSize()} + n;
    if (end >= UINT32_MAX || !out.getAppendPtr(std::min(n, kMostAhead))) {
        m_log.LogError("Out of memory for receive buffer.");
        m_log.LogDataUint32("numBytesRequested", n);
        return false;
    }
    if (const unsigned int buffered = m_buffer.getViewSize()) {
        if (!take(std::min(n, buffered), buffered > n ? "ReceiveN1" : "ReceiveN0", out)) return false;
        if (buffered == n) m_log.LogInfo("Data already buffered and ready.");
        countBuffered(std::min(n, buffered));
    }
    while (out.getSize() < end) {
        const unsigned int before = out.getSize();
        const auto missing = static_cast<unsigned int>(end - before);
        // A short count reads ahead, since more of them mostly follow.
        const unsigned int most =
            n < m_settings.packetSize ? m_settings.packetSize : std::min(missing, ZelvaneSocket::kLargestChunk);
        if (!m_connection.receiveSome(out, most, m_settings.idleMs, m_params, m_log)) {
            m_params.logSocketResults("receiveN", m_log);
            return failWith(m_log, "Failed status...");
        }
        const unsigned int surplus = out.getSize() - before - std::min(missing, out.getSize() - before);
        if (surplus > 0 && !m_buffer.append(out.getDataAt2(before + missing), surplus)) return false;
        out.shorten(surplus);
        if (m_settings.sessionLog) m_settings.sessionLog->append1(surplus ? "ReceiveN2" : "ReceiveN3", out, before);
    }
    return true;
}

bool SocketReader::receiveAllOrNone(unsigned int n, DataBuffer& out) {
    if (receiveN(n, out)) return true;
    putBack(out);
    return false;
}

bool SocketReader::receiveUntilByte(unsigned char last, DataBuffer& out) {
    const unsigned int buffered = m_buffer.getViewSize();
    unsigned int end = 0;
    if (fillUntil(&last, 1, 1, end)) return take(end, end <= buffered ? "ReceiveUntilByte1" : "ReceiveUntilByte3", out);
    take(m_buffer.getViewSize(), "ReceiveUntilByte2", out);
    return failToRead();
}

// ---- Text ----

int SocketReader::codePage() const {
    if (isUtf8()) return kUtf8;
    return isAnsi() ? Psdk::getAnsiCodePage() : XString::charsetToCodePage(m_settings.charset);
}

// How many of the first n bytes in the buffer can be decoded without cutting a character. ANSI text that is UTF-8 as
// far as it has come goes on as such.
unsigned int SocketReader::wholeText(unsigned int n) const {
    constexpr unsigned int kRestOfACharacter = 3;
    const unsigned char* const bytes = m_buffer.getViewData();
    const unsigned int seen = std::min(m_buffer.getViewSize(), n + std::min(kRestOfACharacter, UINT32_MAX - n));
    const bool isUtf8SoFar = isAnsi() && ansiCodePageOf(bytes, wholeCharacters(bytes, seen, kUtf8)) == kUtf8;
    const int page = isUtf8SoFar ? kUtf8 : codePage();
    return isConvertedByLines(page) ? n : wholeCharacters(bytes, n, page);
}

bool SocketReader::decode(const unsigned char* bytes, unsigned int n, XString& out) {
    const auto* const text = reinterpret_cast<const char*>(bytes);
    if (n == 0) return true;
    if (isAnsi() || isUtf8()) {
        const auto length = static_cast<unsigned int>(strnlen(text, n));
        if (isAnsi() && length == 0) m_log.LogError("Failed to interpret received bytes as ANSI characters.");
        if (std::any_of(text + length, text + n, [](char c) { return c != 0; }))
            m_log.LogData("warning", "The text ends at a zero byte, and what came behind that is lost.");
        return out.appendFromEncodingN(bytes, length,
                                       isAnsi() && ansiCodePageOf(bytes, length) != kUtf8 ? "ansi" : "utf-8", &m_log);
    }
    if (!_zvCharset::isKnown(m_settings.charset.getUtf8(), m_log)) return false;
    XString converted;
    converted.appendFromEncodingN(bytes, n, m_settings.charset.getUtf8(), &m_log);
    if (converted.isEmpty() && n > 1) {
        m_log.LogError("Did not receive text in the expected character encoding.");
        m_log.LogDataX("charEncoding", m_settings.charset);
    }
    return out.appendUtf8(converted.getUtf8());
}

// Takes n bytes, of which the last `dropped` aren't part of the text.
bool SocketReader::takeText(unsigned int n, unsigned int dropped, const char* tag, XString& out) {
    CritSecExitor lock(&m_buffer);
    const unsigned char* const bytes = m_buffer.getViewData();
    if (n > m_buffer.getViewSize() || !decode(bytes, n - dropped, out)) return false;
    if (m_settings.sessionLog) m_settings.sessionLog->append2(tag, bytes, n, 0);
    return m_buffer.addToViewIdx(n);
}

bool SocketReader::receiveString(XString& out) {
    if (m_log.m_verboseLogging) m_log.LogDataX("stringCharset", m_settings.charset);
    for (const char* tag = "ReceiveString0";; tag = "ReceiveString1") {
        {
            CritSecExitor lock(&m_buffer);
            if (const unsigned int n = wholeText(m_buffer.getViewSize())) return takeText(n, 0, tag, out);
        }
        if (fill(m_settings.packetSize, m_settings.idleMs)) continue;
        m_log.LogError("Received 0 bytes for string.");
        return failToRead();
    }
}

bool SocketReader::receiveStringMaxN(unsigned int most, XString& out) {
    const unsigned int buffered = m_buffer.getViewSize();
    const char* const tag = buffered > most ? "ReceiveMaxN1" : buffered == most ? "ReceiveMaxN0" : "ReceiveMaxN2";
    const auto takeLast = [&] {
        const unsigned int rest = m_params.m_connectionClosed ? m_buffer.getViewSize() : 0;
        return rest > 0 ? takeText(rest, 0, tag, out) : failToRead();
    };
    if (buffered < most && !fill(m_settings.packetSize, m_settings.idleMs)) return takeLast();
    for (;;) {
        {
            CritSecExitor lock(&m_buffer);
            const unsigned int n = std::min(most, m_buffer.getViewSize());
            if (const unsigned int whole = wholeText(n)) {
                if (buffered >= most) countBuffered(whole);
                return takeText(whole, 0, tag, out);
            }
            if (n == most) return badArgument("maxBytes is less than the next character has.");
        }
        if (!fill(m_settings.packetSize, m_settings.idleMs)) return takeLast();
    }
}

bool SocketReader::receiveStringUntilByte(unsigned char last, XString& out) {
    const unsigned int buffered = m_buffer.getViewSize();
    unsigned int end = 0;
    if (!fillUntil(&last, 1, 1, end)) return failToRead();
    return takeText(end, 1, end <= buffered ? "ReceiveUntilByte1" : "ReceiveUntilByte3", out);
}

bool SocketReader::takeThrough(const void* match, unsigned int matchSize, unsigned int unitSize, XString& out) {
    unsigned int end = 0;
    if (fillUntil(match, matchSize, unitSize, end)) return takeText(end, 0, "ReceiveUntilMatch", out);
    m_log.LogError(unitSize > 1 ? "Failed to receive to matching bytes." : "Failed to receive to a match string.");
    return failToRead();
}

bool SocketReader::badArgument(const char* text) {
    m_log.LogError(text);
    m_badArgument = true;
    return false;
}

bool SocketReader::receiveUntilMatch(const XString& match, XString& out) {
    if (match.isEmpty()) return badArgument("Match string is zero length.");
    const int page = codePage();
    DataBuffer bytes;
    match.getConverted_cp(page, bytes);
    if (!bytes.empty()) return takeThrough(bytes.getData2(), bytes.getSize(), codeUnitSize(page), out);
    m_log.LogDataX("charset", m_settings.charset);
    m_log.LogDataX("matchString", match);
    return badArgument("Match string is zero length after converting to charset.");
}

bool SocketReader::receiveToCRLF(XString& out) {
    return isAnsi() || isUtf8() ? takeThrough("\r\n", 2, 1, out) : receiveUntilMatch(XString("\r\n"), out);
}
