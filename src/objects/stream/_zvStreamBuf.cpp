#include "objects/stream/_zvStreamBuf.h"

#include <algorithm>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/threads/_zvSemaphore.h"

static constexpr unsigned int kBlockSize = 65536;  // as large as a stream's chunk, so that blocks leave as they came
static constexpr unsigned int kBlockCapacity = kBlockSize + 1;  // what getAppendPtr wants for a chunk
static constexpr uint64_t kFull = 4194304;

struct _zvStreamBuf::Block {
    DataBuffer bytes;
    Block* next = nullptr;
};

_zvStreamBuf* _zvStreamBuf::createNewStreamBuf() {
    auto* queue = new (std::nothrow) _zvStreamBuf;
    if (queue) queue->incRefCount();
    return queue;
}

_zvStreamBuf::~_zvStreamBuf() {
    while (m_first) dropFirstBlock();
    while (Block* block = m_spare) {
        m_spare = block->next;
        delete block;
    }
    delete m_semaphore;
}

bool _zvStreamBuf::initStreamBufSem(LogBase& log) {
    CritSecExitor lock(this);
    if (!m_semaphore) m_semaphore = _zvSemaphore::createNewSemaphore(0, log);
    return m_semaphore != nullptr;
}

// ---- Blocks ----

void _zvStreamBuf::linkBlock(Block* block) {
    (m_last ? m_last->next : m_first) = block;
    m_last = block;
}

bool _zvStreamBuf::addBlock() {
    Block* block = m_spare;
    if (block) {
        m_spare = block->next;
        block->next = nullptr;
        --m_numSpare;
    } else {
        block = new (std::nothrow) Block;
    }
    if (!block || !block->bytes.ensureBuffer(kBlockCapacity)) {
        delete block;
        return false;
    }
    linkBlock(block);
    return true;
}

void _zvStreamBuf::dropFirstBlock() {
    constexpr int kMostSpare = 8;
    Block* block = m_first;
    m_first = block->next;
    if (!m_first) m_last = nullptr;
    m_offset = 0;
    if (m_numSpare == kMostSpare || block->bytes.getBufSize() > kBlockCapacity) {
        delete block;
        return;
    }
    block->bytes.clear();
    block->next = m_spare;
    m_spare = block;
    ++m_numSpare;
}

bool _zvStreamBuf::append(const void* data, unsigned int n) {
    const auto* from = static_cast<const unsigned char*>(data);
    while (n > 0) {
        const unsigned int used = m_last ? m_last->bytes.getSize() : kBlockSize;
        if (used >= kBlockSize) {
            if (!addBlock()) return false;
            continue;
        }
        const unsigned int piece = std::min(n, kBlockSize - used);
        if (!m_last->bytes.append(from, piece)) return false;
        m_unread += piece;
        from += piece;
        n -= piece;
    }
    return true;
}

// ---- Depositing ----

void _zvStreamBuf::wakeReader(LogBase& log) {
    if (m_waiting && m_semaphore && m_semaphore->numPending() == 0) m_semaphore->giveGreenLight(log);
}

void _zvStreamBuf::noticeDeposit(LogBase& log) {
    if (m_waiting) {
        wakeReader(log);
    } else if (m_flowControl && !m_readerAway && m_unread > kFull) {
        m_full = true;
    }
}

bool _zvStreamBuf::depositData(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (!data || n == 0) return true;
    {
        CritSecExitor lock(this);
        if (!append(data, n)) return false;
        noticeDeposit(log);
    }
    return pauseWhileFull(params, log);
}

bool _zvStreamBuf::depositDb(DataBuffer& bytes, bool mayTake, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kWorthTaking = kBlockSize / 4;  // below that, a copy leaves fuller blocks
    if (bytes.empty()) return true;
    {
        CritSecExitor lock(this);
        const bool wasEmpty = m_unread == 0;
        if (!mayTake || bytes.isBorrowed() || (!wasEmpty && bytes.getSize() < kWorthTaking)) {
            if (!append(bytes.getData2(), bytes.getSize())) return false;
            noticeDeposit(log);
        } else {
            if (!addBlock()) return false;
            m_unread += bytes.getSize();
            m_last->bytes.takeData_kb(bytes);
            if (wasEmpty) {
                wakeReader(log);
                return true;
            }
            noticeDeposit(log);
        }
    }
    return pauseWhileFull(params, log);
}

bool _zvStreamBuf::pauseWhileFull(_zvIoParams& params, LogBase& log) {
    constexpr int kMostRounds = 2001;
    if (!m_full || !m_flowControl) return true;
    uint64_t withdrawalsBefore;
    {
        CritSecExitor lock(this);
        withdrawalsBefore = m_withdrawals;
    }
    for (int round = 0; round < kMostRounds && m_full; ++round) {
        Psdk::sleepMsPm(1, params.m_progressMonitor, log);
        if (params.m_progressMonitor && params.m_progressMonitor->get_Aborted(log)) return false;
    }
    CritSecExitor lock(this);
    if (m_full && m_withdrawals == withdrawalsBefore) {
        m_readerAway = true;
        m_full = false;
    }
    return true;
}

void _zvStreamBuf::setEndOfStream(LogBase& log) {
    CritSecExitor lock(this);
    m_ended = true;
    wakeReader(log);
}

// ---- Withdrawing ----

bool _zvStreamBuf::withdraw(unsigned int maxBytes, DataBuffer& out) {
    const unsigned int before = out.getSize();
    constexpr uint64_t kMostAtOnce = 1u << 30;  // a buffer can't hold everything that a queue can
    auto wanted = static_cast<unsigned int>(std::min(m_unread, maxBytes ? maxBytes : kMostAtOnce));
    ++m_withdrawals;
    m_readerAway = false;

    if (out.empty() && wanted > 0 && m_offset == 0) {
        DataBuffer& first = m_first->bytes;
        const unsigned int n = first.getSize();
        const bool mostlyFull = n >= first.getBufSize() / 4;  // or else the reader would hold a large block for little
        if (n <= wanted && mostlyFull) {
            out.takeData_kb(first);
            dropFirstBlock();
            wanted -= n;
            m_unread -= n;
        }
    }
    if (wanted > 0 && !out.getAppendPtr(wanted)) return out.getSize() > before;
    while (wanted > 0) {
        DataBuffer& first = m_first->bytes;
        const unsigned int n = std::min(wanted, first.getSize() - m_offset);
        out.append(first.getDataAt2(m_offset), n);
        m_offset += n;
        wanted -= n;
        m_unread -= n;
        if (m_offset == first.getSize()) dropFirstBlock();
    }
    if (m_unread <= kFull) m_full = false;
    return true;
}

bool _zvStreamBuf::waitAndWithdraw(unsigned int timeoutMs, bool& timedOut, unsigned int maxBytes, DataBuffer& out,
                                   LogBase& log) {
    timedOut = false;
    {
        CritSecExitor lock(this);
        if (m_waiting) {
            log.LogError("Error: Another thread is waiting on the same stream data.");
            return false;
        }
        if (m_unread > 0) return withdraw(maxBytes, out);
        if (timeoutMs == 0) {
            timedOut = true;
            return false;
        }
        if (m_ended) return false;
        if (!m_semaphore) {
            log.LogError("No stream buffer semaphore.");
            return false;
        }
        m_waiting = true;
    }

    // A green light can be left over from an earlier wait.
    const unsigned int start = Psdk::getTickCount();
    for (unsigned int waited = 0;;) {
        bool ranOut = false;
        const bool ok = m_semaphore->waitForGreenLight(timeoutMs - waited, ranOut, log) || ranOut;
        waited = Psdk::getTickCount() - start;
        CritSecExitor lock(this);
        if (ok && m_unread == 0 && !m_ended && !ranOut && waited < timeoutMs) continue;
        m_waiting = false;
        if (ok) return withdraw(maxBytes, out);
        timedOut = true;
        return false;
    }
}

void _zvStreamBuf::withdrawAvailable(DataBuffer& out) {
    CritSecExitor lock(this);
    withdraw(0, out);
}

// ---- Questions ----

bool _zvStreamBuf::getStreamHasEnded() const {
    CritSecExitor lock(this);
    return m_ended && m_unread == 0;
}

bool _zvStreamBuf::dataAvailable() const {
    CritSecExitor lock(this);
    return m_unread > 0;
}

unsigned int _zvStreamBuf::numBytesAvailable() const {
    CritSecExitor lock(this);
    return static_cast<unsigned int>(std::min<uint64_t>(m_unread, UINT32_MAX));
}

// ---- The holder ----

_zvStreamBuf* _zvStreamBufHolder::lockStreamBuf() {
    CritSecExitor lock(this);
    if (m_queue) m_queue->incRefCount();
    return m_queue;
}

void _zvStreamBufHolder::releaseStreamBuf(_zvStreamBuf* queue) {
    if (queue) queue->decRefCount();
}

_zvStreamBuf* _zvStreamBufHolder::newStreamBuf() {
    _zvStreamBuf* queue = _zvStreamBuf::createNewStreamBuf();
    if (queue) shareStreamBuf(queue);
    return queue;
}

_zvStreamBuf* _zvStreamBufHolder::ensureStreamBuf(LogBase& log) {
    CritSecExitor lock(this);
    _zvStreamBuf* queue = m_queue ? lockStreamBuf() : newStreamBuf();
    if (!queue || queue->initStreamBufSem(log)) return queue;
    releaseStreamBuf(queue);
    return nullptr;
}

bool _zvStreamBufHolder::isEmpty() const {
    CritSecExitor lock(this);
    return m_queue == nullptr;
}

bool _zvStreamBufHolder::shareStreamBuf(_zvStreamBuf* queue) {
    CritSecExitor lock(this);
    if (queue == m_queue) return true;
    if (queue) {
        queue->incRefCount();
        queue->countHolder(1);
    }
    delStreamBuf();
    m_queue = queue;
    return true;
}

void _zvStreamBufHolder::delStreamBuf() {
    CritSecExitor lock(this);
    if (!m_queue) return;
    m_queue->countHolder(-1);
    m_queue->decRefCount();
    m_queue = nullptr;
}
