#pragma once

#include <list>

#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"

class LogBase;
class _zvIoParams;
class _zvSemaphore;

// A queue of bytes between one writing and one reading thread. Whole blocks change hands without a copy where they can.
//
// Above 4 MiB a deposit pauses until the reader catches up, for two seconds at most. A reader that hasn't come during
// such a pause is taken to come later, as is one that stays away for a minute; no deposit waits for it before it does.
class _zvStreamBuf : public RefCountedObject {
  public:
    // With one reference, which is the caller's; null when memory is short.
    static _zvStreamBuf* createNewStreamBuf();
    ~_zvStreamBuf() override;

    // A reader can wait only once this has succeeded.
    bool initStreamBufSem(LogBase& log);
    void setFlowControl(bool on) { m_flowControl.store(on, std::memory_order_relaxed); }

    // With mayTake the buffer itself may join the queue, and is then left empty. False when memory is short or the
    // reader has given up, or when the application aborts during a pause: then the bytes are in the queue all the same.
    bool depositDb(DataBuffer& bytes, bool mayTake, _zvIoParams& params, LogBase& log);
    bool depositData(const void* data, unsigned int n, _zvIoParams& params, LogBase& log);
    // Nothing may follow, unless another writer takes over and reopens it.
    void setEndOfStream(LogBase& log);
    void reopen();
    // The reader has given up: what is waiting for room ends, and every deposit fails from now on.
    void refuseMore(LogBase& log);
    void acceptMore() { m_refusesMore = false; }  // another reader has come
    bool refusesMore() const { return m_refusesMore; }
    // The writer has failed, so the end will be no proper one. For the reader it comes only once it has met the break.
    void markBroken();
    bool hasBreakAhead() const;
    bool meetsBreak();  // all has been read of a queue that is broken

    // Appends what there is, at most maxBytes unless that is 0, and waits for it when there is nothing. True with
    // nothing when the wait ran out or the stream ended during it; false when it had ended before, or with timedOut
    // when there was no time to wait.
    bool waitAndWithdraw(unsigned int timeoutMs, bool& timedOut, unsigned int maxBytes, DataBuffer& out, LogBase& log);
    void dismissReader(LogBase& log);  // who waits gets nothing: another will read
    void withdrawAvailable(DataBuffer& out);

    bool isComplete() const;         // its end has been set
    bool getStreamHasEnded() const;  // and all has been read
    bool dataAvailable() const;
    unsigned int numBytesAvailable() const;

    // How many streams hold the queue as their source or sink.
    void countHolder(int change) { m_holders.fetch_add(change); }
    bool isShared() const { return m_holders.load() > 1; }

  private:
    using Blocks = std::list<DataBuffer>;  // which go from list to list without a copy

    _zvStreamBuf() = default;
    bool addBlock(Blocks& blocks);  // an empty one, with room
    void dropFirstBlock();
    bool fill(Blocks& blocks, const void* data, unsigned int n);
    bool append(const void* data, unsigned int n);
    bool withdraw(unsigned int maxBytes, DataBuffer& out, LogBase& log);
    // After a deposit, with the lock.
    void wakeReader(LogBase& log);
    bool noticeDeposit(unsigned int n, LogBase& log);  // whether the writer has to pause
    bool isReaderAway() const;
    bool awaitRoom(_zvIoParams& params, LogBase& log);

    Blocks m_blocks;
    Blocks m_spare;             // emptied, for later deposits
    unsigned int m_offset = 0;  // of the first unread byte in the first block
    uint64_t m_unread = 0;
    uint64_t m_withdrawals = 0;
    int m_vainPauses = 0;  // since the last withdrawal

    bool m_ended = false;
    enum { kWhole, kBroken, kBreakMet } m_state = kWhole;
    bool m_waiting = false;  // a reader is
    bool m_dismissed = false;
    _zvSemaphore* m_semaphore = nullptr;
    _zvSemaphore* m_room = nullptr;        // wakes a writer that pauses
    std::atomic<bool> m_needsRoom{false};  // it does
    std::atomic<bool> m_flowControl{true};
    std::atomic<bool> m_refusesMore{false};
    std::atomic<int> m_holders{0};
};

// Where a stream keeps one of its two queues. Two streams that hold the same queue are connected.
class _zvStreamBufHolder : public ZelvaneCritSec {
  public:
    ~_zvStreamBufHolder() override { delStreamBuf(); }

    // These answer the queue with one more reference, which the caller gives back with releaseStreamBuf; or null.
    _zvStreamBuf* lockStreamBuf();
    _zvStreamBuf* newStreamBuf();                 // a new one takes the place of the old one
    _zvStreamBuf* ensureStreamBuf(LogBase& log);  // the one that is there, or else a new one; its reader can wait
    static void releaseStreamBuf(_zvStreamBuf* queue);

    bool shareStreamBuf(_zvStreamBuf* queue);  // takes a reference of its own
    void delStreamBuf();
    bool isEmpty() const;

  private:
    _zvStreamBuf* m_queue = nullptr;
};

// A holder's queue for the length of a scope.
class LockedStreamBuf {
  public:
    explicit LockedStreamBuf(_zvStreamBufHolder& holder) : LockedStreamBuf(holder.lockStreamBuf()) {}
    explicit LockedStreamBuf(_zvStreamBuf* locked) : m_queue(locked) {}
    ~LockedStreamBuf() { _zvStreamBufHolder::releaseStreamBuf(m_queue); }

    LockedStreamBuf(const LockedStreamBuf&) = delete;
    LockedStreamBuf& operator=(const LockedStreamBuf&) = delete;

    explicit operator bool() const { return m_queue != nullptr; }
    _zvStreamBuf* operator->() const { return m_queue; }
    _zvStreamBuf& operator*() const { return *m_queue; }
    _zvStreamBuf* get() const { return m_queue; }

  private:
    _zvStreamBuf* m_queue;
};
