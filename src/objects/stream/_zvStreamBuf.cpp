#include "objects/stream/_zvStreamBuf.h"

#include <algorithm>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/threads/_zvSemaphore.h"

static constexpr unsigned int kBlockSize = 65536;  // as large as a stream's chunk, so that blocks leave as they came
static constexpr unsigned int kBlockCapacity = kBlockSize + 1;  // what getAppendPtr wants for a chunk
static constexpr unsigned int kWorthABlock = kBlockSize / 4;    // shorter pieces share one
static constexpr uint64_t kFull = 4194304;
static constexpr uint64_t kRoomAgain = kFull / 2;  // so that a paused writer is back before the reader runs dry

_zvStreamBuf* _zvStreamBuf::createNewStreamBuf() {
    auto* queue = new (std::nothrow) _zvStreamBuf;
    if (queue) queue->incRefCount();
    return queue;
}

_zvStreamBuf::~_zvStreamBuf() {
    delete m_semaphore;
    delete m_room;
}

bool _zvStreamBuf::initStreamBufSem(LogBase& log) {
    CritSecExitor lock(this);
    if (!m_semaphore) m_semaphore = _zvSemaphore::createNewSemaphore(0, log);
    return m_semaphore != nullptr;
}

// ---- Blocks ----

bool _zvStreamBuf::addBlock(Blocks& blocks) {
    {
        CritSecExitor lock(this);
        if (m_spare.empty())
            blocks.emplace_back();
        else
            blocks.splice(blocks.end(), m_spare, m_spare.begin());
    }
    if (blocks.back().ensureBuffer(kBlockCapacity)) return true;
    blocks.pop_back();
    return false;
}

void _zvStreamBuf::dropFirstBlock() {
    constexpr size_t kMostSpare = 8;
    DataBuffer& first = m_blocks.front();
    m_offset = 0;
    if (m_spare.size() == kMostSpare || first.getBufSize() > kBlockCapacity) {
        m_blocks.pop_front();
        return;
    }
    first.clear();
    m_spare.splice(m_spare.end(), m_blocks, m_blocks.begin());
}

bool _zvStreamBuf::fill(Blocks& blocks, const void* data, unsigned int n) {
    const auto* from = static_cast<const unsigned char*>(data);
    while (n > 0) {
        const unsigned int piece = std::min(n, kBlockSize);
        if (!addBlock(blocks) || !blocks.back().append(from, piece)) return false;
        from += piece;
        n -= piece;
    }
    return true;
}

bool _zvStreamBuf::append(const void* data, unsigned int n) {
    const bool hasRoom = !m_blocks.empty() && m_blocks.back().getSize() + n <= kBlockSize;
    return hasRoom ? m_blocks.back().append(data, n) : fill(m_blocks, data, n);
}

// ---- Depositing ----

void _zvStreamBuf::wakeReader(LogBase& log) {
    if (m_waiting && m_semaphore && m_semaphore->numPending() == 0) m_semaphore->giveGreenLight(log);
}

bool _zvStreamBuf::noticeDeposit(unsigned int n, LogBase& log) {
    m_unread += n;
    wakeReader(log);
    return m_unread > kFull && m_flowControl && !isReaderAway();
}

// Large pieces are copied before the lock is taken, so that the reader can go on meanwhile.
bool _zvStreamBuf::depositData(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (m_refusesMore) return false;
    if (!data || n == 0) return true;
    Blocks blocks;
    const bool isLarge = n >= kWorthABlock;
    if (isLarge && !fill(blocks, data, n)) return false;
    bool isFull;
    {
        CritSecExitor lock(this);
        if (!isLarge && !append(data, n)) return false;
        m_blocks.splice(m_blocks.end(), blocks);
        isFull = noticeDeposit(n, log);
    }
    return !isFull || awaitRoom(params, log);
}

bool _zvStreamBuf::depositDb(DataBuffer& bytes, bool mayTake, _zvIoParams& params, LogBase& log) {
    if (m_refusesMore) return false;
    const unsigned int n = bytes.getSize();
    const bool isWorthIt = n >= kWorthABlock || !dataAvailable();
    if (!mayTake || !isWorthIt || bytes.isBorrowed()) return depositData(bytes.getData2(), n, params, log);
    if (n == 0) return true;
    Blocks block;
    if (!addBlock(block)) return false;
    block.back().takeData_kb(bytes);
    bool isFull;
    {
        CritSecExitor lock(this);
        const bool wasEmpty = m_unread == 0;
        m_blocks.splice(m_blocks.end(), block);
        isFull = noticeDeposit(n, log) && !wasEmpty;
    }
    return !isFull || awaitRoom(params, log);
}

// A reader that has come before may be held up by a slow network, so it gets more time.
bool _zvStreamBuf::isReaderAway() const {
    constexpr int kMostPauses = 30;
    return m_vainPauses >= (m_withdrawals > 0 ? kMostPauses : 1);
}

bool _zvStreamBuf::awaitRoom(_zvIoParams& params, LogBase& log) {
    constexpr unsigned int kMostMs = 2000;
    constexpr unsigned int kStepMs = 50;
    uint64_t withdrawalsBefore;
    {
        CritSecExitor lock(this);
        if (!m_room) m_room = _zvSemaphore::createNewSemaphore(0, log);
        if (!m_room || m_unread <= kRoomAgain) return true;
        withdrawalsBefore = m_withdrawals;
        m_needsRoom = true;
    }
    const unsigned int start = Psdk::getTickCount();
    bool aborted = false;
    while (m_needsRoom && !aborted && Psdk::getTickCount() - start < kMostMs) {
        bool ranOut;
        m_room->waitForGreenLight(kStepMs, ranOut, log);
        aborted = params.m_progressMonitor && params.m_progressMonitor->abortCheck(log);
    }
    CritSecExitor lock(this);
    if (m_needsRoom && m_withdrawals == withdrawalsBefore) ++m_vainPauses;
    m_needsRoom = false;
    return !aborted && !m_refusesMore;
}

void _zvStreamBuf::refuseMore(LogBase& log) {
    CritSecExitor lock(this);
    m_refusesMore = true;
    if (m_needsRoom.exchange(false)) m_room->giveGreenLight(log);
}

void _zvStreamBuf::setEndOfStream(LogBase& log) {
    CritSecExitor lock(this);
    m_ended = true;
    wakeReader(log);
}

void _zvStreamBuf::reopen() {
    CritSecExitor lock(this);
    m_ended = m_refusesMore = false;
    m_state = kWhole;
}

void _zvStreamBuf::markBroken() {
    CritSecExitor lock(this);
    m_state = kBroken;
}

bool _zvStreamBuf::hasBreakAhead() const {
    CritSecExitor lock(this);
    return m_state == kBroken;
}

bool _zvStreamBuf::meetsBreak() {
    CritSecExitor lock(this);
    if (m_state == kWhole || !m_ended || m_unread > 0) return false;
    m_state = kBreakMet;
    return true;
}

// ---- Withdrawing ----

bool _zvStreamBuf::withdraw(unsigned int maxBytes, DataBuffer& out, LogBase& log) {
    const unsigned int before = out.getSize();
    constexpr uint64_t kMostAtOnce = 1u << 30;  // a buffer can't hold everything that a queue can
    auto wanted = static_cast<unsigned int>(std::min(m_unread, maxBytes ? maxBytes : kMostAtOnce));
    ++m_withdrawals;
    m_vainPauses = 0;

    if (out.empty() && wanted > 0 && m_offset == 0) {
        DataBuffer& first = m_blocks.front();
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
        DataBuffer& first = m_blocks.front();
        const unsigned int n = std::min(wanted, first.getSize() - m_offset);
        out.append(first.getDataAt2(m_offset), n);
        m_offset += n;
        wanted -= n;
        m_unread -= n;
        if (m_offset == first.getSize()) dropFirstBlock();
    }
    if (m_needsRoom && m_unread <= kRoomAgain) {
        m_needsRoom = false;
        m_room->giveGreenLight(log);
    }
    return true;
}

bool _zvStreamBuf::waitAndWithdraw(unsigned int timeoutMs, bool& timedOut, unsigned int maxBytes, DataBuffer& out,
                                   LogBase& log) {
    timedOut = false;
    {
        CritSecExitor lock(this);
        if (m_waiting) return failWith(log, "Error: Another thread is waiting on the same stream data.");
        if (m_unread > 0) return withdraw(maxBytes, out, log);
        if (timeoutMs == 0) {
            timedOut = true;
            return false;
        }
        if (m_ended) return false;
        if (!m_semaphore) return failWith(log, "No stream buffer semaphore.");
        m_waiting = true;
        m_dismissed = false;
    }

    // A green light can be left over from an earlier wait.
    const unsigned int start = Psdk::getTickCount();
    for (unsigned int waited = 0;;) {
        bool ranOut = false;
        const bool ok = m_semaphore->waitForGreenLight(timeoutMs - waited, ranOut, log) || ranOut;
        waited = Psdk::getTickCount() - start;
        CritSecExitor lock(this);
        if (ok && m_unread == 0 && !m_ended && !m_dismissed && !ranOut && waited < timeoutMs) continue;
        m_waiting = false;
        if (ok) return withdraw(maxBytes, out, log);
        timedOut = true;
        return false;
    }
}

void _zvStreamBuf::dismissReader(LogBase& log) {
    CritSecExitor lock(this);
    m_dismissed = true;
    wakeReader(log);
}

void _zvStreamBuf::withdrawAvailable(DataBuffer& out) {
    LogNull log;
    CritSecExitor lock(this);
    withdraw(0, out, log);
}

// ---- Questions ----

bool _zvStreamBuf::isComplete() const {
    CritSecExitor lock(this);
    return m_ended;
}

bool _zvStreamBuf::getStreamHasEnded() const {
    CritSecExitor lock(this);
    return m_ended && m_unread == 0 && m_state != kBroken;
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
