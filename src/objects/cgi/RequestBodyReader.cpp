/*
 * Takes standard input chunk by chunk into one buffer, from which the other methods serve their
 * callers. m_start marks how far m_data is consumed, and m_unread what is still to be read. Only
 * receive() refills the buffer; it moves the unconsumed bytes to the front, so a pointer into
 * m_data is stale afterwards.
 */
#include "objects/cgi/RequestBodyReader.h"

#include <algorithm>
#include <cstring>

#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/platform/SystemFiles.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/StringBuffer.h"

RequestBodyReader::RequestBodyReader(uint64_t length, unsigned int chunkSize, const std::atomic<bool>& abort)
    : m_abort(abort), m_unread(length) {
    constexpr unsigned int kMostAtOnce = 1 << 20;  // a pipe never gives more
    // At least 1, since a read of 0 bytes would look like the end of the input.
    m_chunkSize = std::clamp(chunkSize, 1u, kMostAtOnce);
}

bool RequestBodyReader::receive() {
    // Cleared only after a successful read, so that each early return leaves it set for explain().
    m_ranOut = true;
    if (m_unread == 0 || m_abort) return false;
    m_data.removeHead(m_start);
    m_start = 0;
    // With 5 bytes unread and a chunk of 4096, this asks for 5. A server may leave the pipe open,
    // and a read past the body would then wait.
    const auto wanted = static_cast<unsigned int>(std::min<uint64_t>(m_chunkSize, m_unread));
    unsigned char* to = m_data.getAppendPtr(wanted);
    if (!to) return false;
    const unsigned int got = SystemFiles::readStandardInput(to, wanted);
    if (got == 0) return false;
    m_data.addToSize(got);
    m_unread -= got;
    m_ranOut = false;
    return true;
}

void RequestBodyReader::explain(LogBase& log) const {
    if (!m_ranOut) return;
    log.LogData("cause", m_abort ? "Aborted by application." : "The request ended too early.");
    log.LogDataInt64("numBytesMissing", static_cast<int64_t>(m_unread));
}

bool RequestBodyReader::readSome(DataBuffer& out) {
    if (held() == 0 && !receive()) return false;
    const unsigned int n = held();
    if (!out.append(m_data.getDataAt2(m_start), n)) return false;
    m_start += n;
    return true;
}

bool RequestBodyReader::readN(unsigned int n, DataBuffer& out) {
    while (held() < n) {
        if (!receive()) return false;
    }
    if (!out.append(m_data.getDataAt2(m_start), n)) return false;
    m_start += n;
    return true;
}

bool RequestBodyReader::peekFinal(bool& isFinal) {
    constexpr unsigned int kMarkLength = 2;
    while (held() < kMarkLength) {
        if (!receive()) return false;
    }
    // m_start stays, so the two bytes are still there for the next read.
    isFinal = !memcmp(m_data.getDataAt2(m_start), "--", kMarkLength);
    return true;
}

bool RequestBodyReader::passOn(unsigned int n, _zvOutput& out, LogBase& log) {
    _zvIoParams params;
    if (n > 0 && !out.writeUBytes(m_data.getDataAt2(m_start), n, params, log)) return false;
    // Bytes count as consumed only once they are written.
    m_start += n;
    return true;
}

bool RequestBodyReader::readUntilBoundary(const StringBuffer& delimiter, _zvOutput& out, uint64_t most, LogBase& log) {
    const unsigned int length = delimiter.getSize();
    uint64_t total = 0;
    while (true) {
        const unsigned char* data = m_data.getDataAt2(m_start);
        const auto* found =
            data ? static_cast<const unsigned char*>(findBytes(data, held(), delimiter.getString(), length)) : nullptr;
        // The last bytes may begin a delimiter.
        const unsigned int ready =
            found ? static_cast<unsigned int>(found - data) : held() - std::min(held(), length - 1);
        // Without a match, length - 1 bytes stay back: of 4096 held, a delimiter of 10 lets 4087
        // go.
        total += ready;
        // Tested before this portion is written, but earlier ones are out already: with a limit of
        // 100, portions of 60 and 50 fail after 60 bytes.
        if ((most != 0 && total > most) || !passOn(ready, out, log)) return false;
        if (found) {
            m_start += length;
            return true;
        }
        if (!receive()) return false;
    }
}
