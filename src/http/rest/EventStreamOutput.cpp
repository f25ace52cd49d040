#include "http/rest/EventStreamOutput.h"

#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"

void EventStreamOutput::raise(ProgressMonitor* monitor) {
    m_event.replaceChar(0, ' ');
    if (monitor && m_event.appendChar(0)) monitor->textData(reinterpret_cast<const char*>(m_event.getData2()));
    m_event.clear();
}

bool EventStreamOutput::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kLargestEvent = 16 << 20;
    // The reader may close the stream the moment that it has these bytes: their events are due all the same.
    const bool isWritten = m_sink.writeBytes(data, n, params, log);
    for (unsigned int i = 0; i < n; ++i) {
        const char c = data[i];
        const bool isLineEnd = c == '\r' || c == '\n', completesCrLf = c == '\n' && m_isAfterCr;
        m_isAfterCr = c == '\r';
        if (isLineEnd && m_event.empty()) continue;
        if (m_event.getSize() >= kLargestEvent) return failWith(log, "A server-sent event is too large.");
        if (!m_event.appendChar(c)) return false;
        if (completesCrLf) continue;
        if (isLineEnd && m_isAtLineStart) {
            // The LF behind a last CR is taken along when it is here, and not waited for.
            if (m_isAfterCr && i + 1 < n && data[i + 1] == '\n') m_event.appendChar('\n');
            raise(params.m_progressMonitor);
        }
        m_isAtLineStart = isLineEnd;
    }
    return isWritten;
}
