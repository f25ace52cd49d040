#pragma once

// For the sources of SshTransport only.
//
// One lock guards the pool, the queue and the exchange. It is never held during a socket call, a wait or a callback.
// One thread at a time is the reader: it waits on the carrier, opens the packets and files them under the lock. One at
// a time is the writer. All others sleep, and are woken when their channel changes or a role falls free.

#include "core/base/CritSecExitor.h"
#include "core/log/LogBase.h"
#include "core/progress/SocketParams.h"
#include "core/threads/_zvSemaphore.h"
#include "ssh/transport/ChannelPool.h"
#include "ssh/transport/SshTransport.h"

// One call that waits for something.
struct SshTransport::Wait {
    enum Interest { kInput = 1, kWindow = 2, kReply = 4, kAnything = 7 };
    // Senders wait while more than this is queued.
    static constexpr unsigned int kMostQueued = 256 * 1024;

    // An idle time of 0 only looks.
    Wait(unsigned int idleMs, SocketParams& params, LogBase& log);
    // On the channel of `read`, with its time-outs.
    Wait(int channelNum, unsigned int interests, SshReadParams& read, SocketParams& params, LogBase& log);
    // On the connection as a whole, with its idle time-out.
    Wait(const SshTransport& transport, SocketParams& params, LogBase& log);

    void watch(const int* nums, int count, unsigned int what);
    bool watches(int channelNum) const;
    unsigned int leftMs() const;
    unsigned int nextSliceMs() const;

    SocketParams& params;
    LogBase& log;
    SshReadParams* read = nullptr;
    DataBuffer* target = nullptr;  // while it is the reader, the data of its channel go straight there
    unsigned int numDelivered = 0;

    unsigned int idleMs, totalMs = 0;
    unsigned int startedAt, activeAt;
    unsigned int numLooksLeft = 16;  // after the time is over, as long as each brings bytes

    // ---- Under the transport's lock ----
    const int* channelNums = nullptr;
    int numChannels = 0;
    unsigned int interests = 0;
    bool needsOutput = false;  // it waits until m_numSent is sentMark
    uint64_t sentMark = 0;
    bool isDue = false;        // something has changed since it last tested
    bool sawActivity = false;  // and that was its own business
    bool isEnlisted = false, isSleeping = false;
    Wait* next = nullptr;
    _zvSemaphore semaphore;
    bool hasSemaphore = false;
};

// Waits until the test, which runs under the lock, is true. It may queue packets; when it waits for them to leave it
// says so by hasLeft.
template <typename Test>
bool SshTransport::await(Wait& wait, Test isOver) {
    for (;;) {
        {
            CritSecExitor lock(this);
            wait.needsOutput = wait.isDue = false;
            doWhatIsDue(wait.log);
            if (isOver()) break;
            enlist(wait);
        }
        if (!mayGoOn(wait)) return finishWait(wait, false);
        takeTurn(wait);
    }
    return finishWait(wait, true);
}
