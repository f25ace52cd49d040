/*
 * Escapes message text for DATA and hands it to m_target in blocks. _writeBytes cuts its input at
 * dots that start a line, pass gathers the pieces in m_pending, and emit writes them on once 64 KB
 * have come together. The last two bytes are remembered between calls, so a line end in one write
 * and a dot in the next still count as neighbours. finish or finishData has to come last, as bytes
 * stay in m_pending until then.
 */
#include "mail/smtp/SmtpDataWriter.h"

static constexpr unsigned int kBlockSize = 64 * 1024;

void SmtpDataWriter::emit(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    m_failed =
        m_failed || m_pending.isIncomplete() || !m_target.writeBytes(static_cast<const char*>(data), n, params, log);
}

void SmtpDataWriter::pass(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (n == 0) return;
    m_beforeLast = n > 1 ? data[n - 2] : m_last;
    m_last = data[n - 1];
    const bool isLong = n >= kBlockSize;  // and so not worth copying
    if (!isLong) m_pending.append(data, n - 1);
    if (isLong || m_pending.getSize() >= kBlockSize) {
        emit(m_pending.getData2(), m_pending.getSize(), params, log);
        m_pending.clear();
    }
    if (isLong) emit(data, n - 1, params, log);
    // Held back even from a long piece, as endLine may still have to replace it.
    m_pending.appendChar(m_last);
}

// With CR LF, whatever line end is there, if any.
void SmtpDataWriter::endLine() {
    if (m_beforeLast == '\r' && m_last == '\n') return;
    if (m_last == '\r' || m_last == '\n') m_pending.shorten(1);
    m_pending.appendChar2('\r', '\n');
}

bool SmtpDataWriter::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    const char* const end = data + n;
    const char* done = data;
    for (const char* dot = data; !m_failed && (dot = static_cast<const char*>(memchr(dot, '.', end - dot))); dot++) {
        // Of "\n.." only the first dot is doubled: for the second, m_last is the dot just passed.
        const char before = dot == done ? m_last : dot[-1];
        if (before != '\r' && before != '\n') continue;
        pass(done, static_cast<unsigned int>(dot - done), params, log);
        endLine();
        pass("..", 2, params, log);
        done = dot + 1;
    }
    pass(done, static_cast<unsigned int>(end - done), params, log);
    return !m_failed;
}

bool SmtpDataWriter::finish(const char* ending, _zvIoParams& params, LogBase& log) {
    m_pending.appendStr(ending);
    emit(m_pending.getData2(), m_pending.getSize(), params, log);
    m_pending.clear();
    return !m_failed;
}

bool SmtpDataWriter::finishData(_zvIoParams& params, LogBase& log) {
    endLine();
    return finish(".\r\n", params, log);
}
