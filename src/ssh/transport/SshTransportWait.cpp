// Who reads, who writes, and who is woken.
#include "ssh/transport/SshTransportWait.h"

#include <algorithm>
#include <utility>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "ssh/kex/SshKeyExchange.h"
#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshPackets.h"

SshTransport::Wait::Wait(unsigned int idleMs, SocketParams& params, LogBase& log)
    : params(params), log(log), idleMs(idleMs), startedAt(Psdk::getTickCount()), activeAt(startedAt) {
    params.initFlags();
}

SshTransport::Wait::Wait(int channelNum, unsigned int what, SshReadParams& readParams, SocketParams& params,
                         LogBase& log)
    : Wait(readParams.m_idleTimeoutMs, params, log) {
    read = &readParams;
    read->clearResults();
    read->m_channelNum = channelNum;
    totalMs = read->m_totalTimeoutMs;
    watch(&read->m_channelNum, 1, what);
}

SshTransport::Wait::Wait(const SshTransport& transport, SocketParams& params, LogBase& log)
    : Wait(ReadUntilMatchSrc::toWaitMs(transport.getIdleTimeoutMs()), params, log) {}

void SshTransport::Wait::watch(const int* nums, int count, unsigned int what) {
    channelNums = nums;
    numChannels = count;
    interests = what;
}

bool SshTransport::Wait::watches(int channelNum) const {
    return std::find(channelNums, channelNums + numChannels, channelNum) != channelNums + numChannels;
}

unsigned int SshTransport::Wait::leftMs() const {
    const unsigned int now = Psdk::getTickCount();
    const unsigned int left = idleMs - std::min(now - activeAt, idleMs);
    return totalMs ? std::min(left, totalMs - std::min(now - startedAt, totalMs)) : left;
}

unsigned int SshTransport::Wait::nextSliceMs() const {
    constexpr unsigned int kLongestMs = 100;
    const unsigned int heartbeatMs = params.m_progressMonitor ? params.m_progressMonitor->getHeartbeatMs() : 0;
    return std::min({leftMs(), kLongestMs, heartbeatMs ? heartbeatMs : kLongestMs});
}

// ---- The list of those who wait ----

void SshTransport::enlist(Wait& wait) {
    if (wait.sawActivity) {
        wait.activeAt = Psdk::getTickCount();
        if (wait.numLooksLeft == 0 && wait.leftMs() > 0) wait.numLooksLeft = 1;
    }
    wait.sawActivity = false;
    if (wait.isEnlisted) return;
    Wait** place = &m_firstWait;
    while (*place) place = &(*place)->next;
    *place = &wait;
    wait.isEnlisted = true;
}

void SshTransport::wake(Wait& wait) {
    wait.isDue = true;
    if (!wait.isSleeping) return;
    wait.isSleeping = false;
    LogNull quiet;
    wait.semaphore.giveGreenLight(quiet);
}

// The connection itself has moved on, which is the business of those who wait for no channel.
void SshTransport::wakeAll() {
    for (Wait* wait = m_firstWait; wait; wait = wait->next) {
        if (wait->numChannels == 0) wait->sawActivity = true;
        wake(*wait);
    }
}

void SshTransport::notify(const SshChannel& channel, unsigned int interests) {
    for (Wait* wait = m_firstWait; wait; wait = wait->next) {
        if (!(wait->interests & interests) || !wait->watches(channel.m_clientChannelNum)) continue;
        wait->sawActivity = true;
        wake(*wait);
    }
}

void SshTransport::noteSent(unsigned int n) {
    m_numSent += n;
    for (Wait* wait = m_firstWait; wait && n; wait = wait->next) {
        if (!wait->needsOutput) continue;
        wait->sawActivity = true;
        if (m_numSent >= wait->sentMark) wake(*wait);
    }
}

bool SshTransport::hasLeft(uint64_t mark, Wait& wait) const {
    wait.sentMark = mark;
    wait.needsOutput = m_numSent < mark;
    return !wait.needsOutput;
}

bool SshTransport::wakeAnotherSender(const Wait& wait) {
    for (Wait* other = m_firstWait; other; other = other->next) {
        if (other == &wait || !other->isSleeping || !other->needsOutput) continue;
        wake(*other);
        return true;
    }
    return false;
}

// One who is awake will read, or pass the role on in turn.
void SshTransport::passOnReading(const Wait& wait) {
    if (m_hasReader) return;
    Wait* sleeper = nullptr;
    for (Wait* other = m_firstWait; other; other = other->next) {
        if (other == &wait || other->needsOutput) continue;
        if (!other->isSleeping) return;
        if (!sleeper) sleeper = other;
    }
    if (sleeper) wake(*sleeper);
}

// ---- The steps of a wait ----

bool SshTransport::mayGoOn(Wait& wait) {
    if (!isUp()) {
        CritSecExitor lock(this);
        return wait.isDue;  // what came before the end is looked at first
    }
    if (wait.params.spAbortCheck(wait.log)) {
        wait.params.m_aborted = true;
        return false;
    }
    wait.params.m_timedOut = wait.numLooksLeft == 0;
    return !wait.params.m_timedOut;
}

bool SshTransport::finishWait(Wait& wait, bool isOver) {
    writeQueued(wait);
    if (!isUp()) m_carrier->close();
    CritSecExitor lock(this);
    if (wait.isEnlisted) {
        Wait** place = &m_firstWait;
        while (*place != &wait) place = &(*place)->next;
        *place = std::exchange(wait.next, nullptr);
        wait.isEnlisted = false;
        passOnReading(wait);
        if (!m_hasWriter && numUnsent()) wakeAnotherSender(wait);
    }
    if (isOver || wait.params.hasAnyError()) return isOver;

    if (m_state == kFailed)
        wait.params.m_fatalError = true;
    else
        wait.params.m_connectionClosed = true;
    if (wait.read) wait.read->m_disconnected = true;
    wait.log.LogError(m_endReason);
    if (m_wasDisconnected) {
        wait.log.LogDataUint32("disconnectCode", m_disconnectCode);
        SshMessage::logPeerText("disconnectReason", m_disconnectReason, wait.log);
        StringBuffer cause("The SSH server has disconnected: ");
        cause.append(m_disconnectReason);
        if (m_disconnectReason.getSize() > 0) SshMessage::logPeerText("cause", cause, wait.log);
    }
    return false;
}

void SshTransport::takeTurn(Wait& wait) {
    writeQueued(wait);
    const unsigned int ms = wait.nextSliceMs();
    bool reads, writes;
    {
        CritSecExitor lock(this);
        if (wait.isDue || !isUp()) return;
        // Who waits to write reads too, or a peer that blocks in its own write would stop both sides. But nothing can
        // wake a thread from the carrier, so one whose bytes another thread is writing stays away from it.
        writes = !m_hasWriter && numUnsent() && (wait.needsOutput || !m_hasReader);
        reads = !m_hasReader && (writes || !wait.needsOutput);
        if (writes) m_hasWriter = true;
        if (reads) m_hasReader = true;
        if (!reads) passOnReading(wait);
        if (!reads && !writes) {
            if (!wait.hasSemaphore) wait.hasSemaphore = wait.semaphore.initSemaphore(0, wait.log);
            wait.isSleeping = true;
        }
    }

    bool received = false;
    if (reads || writes) {
        received = useCarrier(wait, reads, writes, ms);
    } else {
        bool timedOut = false;
        wait.semaphore.waitForGreenLight(ms, timedOut, wait.log);
    }
    if (ms == 0) wait.numLooksLeft = received ? wait.numLooksLeft - 1 : 0;

    CritSecExitor lock(this);
    wait.isSleeping = false;
    if (reads) m_hasReader = false;
    if (writes) m_hasWriter = false;
}

// Reads what is there, else waits for the carrier, with the roles that this thread has taken. True when bytes came.
bool SshTransport::useCarrier(Wait& wait, bool reads, bool writes, unsigned int ms) {
    if (reads && receive(wait)) return true;
    if (ms == 0 || !isUp()) return false;
    auto what = NetSystem::kReadableOrWritable;
    if (!reads) what = NetSystem::kWritable;
    if (!writes) what = NetSystem::kReadable;
    return m_carrier->wait(what, ms) && reads && receive(wait);
}

// Until all has left that is queued or held back now.
bool SshTransport::flush(Wait& wait) {
    uint64_t mark = 0;
    return await(wait, [&] {
        if (!mark && m_heldBack.empty() && isUp()) mark = m_numQueued;
        return mark && hasLeft(mark, wait);
    });
}

// ---- Reading and writing ----

bool SshTransport::endBy(int carrierOutcome) {
    if (carrierOutcome == SshCarrier::kClosed) return end(kClosed, "The SSH server closed the connection.");
    return end(kFailed, "The connection to the SSH server was lost.");
}

// True when bytes came.
bool SshTransport::receive(Wait& wait) {
    DataBuffer& input = m_packetsIn->input();
    const unsigned int sizeBefore = input.getSize();
    const SshCarrier::Outcome outcome = m_carrier->receive(input, wait.params.m_progressMonitor, wait.log);
    if (outcome != SshCarrier::kFine) {
        CritSecExitor lock(this);
        return endBy(outcome);
    }
    if (input.getSize() == sizeBefore) return false;
    while (fileNext(wait)) {
    }
    return true;
}

bool SshTransport::fileNext(Wait& wait) {
    const bool isIdentified = m_serverVersion.getSize() > 0;  // nobody else writes it
    StringBuffer line;
    SshBytes payload;
    const auto result = isIdentified ? m_packetsIn->readPacket(payload) : m_packetsIn->readIdentification(line);
    if (result == SshPacketReader::kIncomplete) return false;

    CritSecExitor lock(this);
    if (result == SshPacketReader::kFault) return end(kFailed, m_packetsIn->fault());
    if (!isUp()) return false;
    if (!isIdentified) {
        m_serverVersion.setString(line);
        wakeAll();
        return true;
    }
    if (!dispatch(payload, wait)) end(kFailed, "Invalid SSH message.");
    return isUp();
}

// Takes the writer's role, and the next bytes into m_sending. False when another thread has it, or all is sent.
bool SshTransport::beginWriting() {
    CritSecExitor lock(this);
    if (m_hasWriter || !numUnsent() || !isUp()) return false;
    m_hasWriter = true;
    if (m_sendingOffset == m_sending.getSize()) {
        m_sending.clear();
        m_sending.swapData(m_queue);
        m_sendingOffset = 0;
    }
    return true;
}

// Gives the role back. True when this thread is to take it again.
bool SshTransport::endWriting(Wait& wait, unsigned int numSent, bool isFull) {
    CritSecExitor lock(this);
    noteSent(numSent);
    m_hasWriter = false;
    if (isFull && wait.needsOutput) return false;  // it will wait for the carrier itself
    // Handing over keeps one thread from serving all others for ever.
    const bool isHandedOver = numUnsent() && wakeAnotherSender(wait);
    return !isHandedOver && !isFull;
}

// Sends what the carrier takes at once, unless another thread is at it.
void SshTransport::writeQueued(Wait& wait) {
    bool goesOn = true;
    while (goesOn && beginWriting()) {
        const SshBytes bytes(m_sending.getData2() + m_sendingOffset, m_sending.getSize() - m_sendingOffset);
        unsigned int numSent = 0;
        const SshCarrier::Outcome outcome = m_carrier->send(bytes, numSent, wait.params.m_progressMonitor, wait.log);
        m_sendingOffset += numSent;
        if (outcome != SshCarrier::kFine) {
            CritSecExitor lock(this);
            endBy(outcome);
        }
        goesOn = endWriting(wait, numSent, numSent < bytes.size);
    }
}

void SshTransport::writeWithoutWaiting() {
    SocketParams params(nullptr);
    LogNull quiet;
    Wait wait(0, params, quiet);
    writeQueued(wait);
}

// ---- Queueing ----

void SshTransport::seal(SshBytes head, SshBytes body) {
    if (!isUp()) return;
    const unsigned int sizeBefore = m_queue.getSize();
    if (!m_packetsOut->seal(head, body, m_queue)) {
        end(kFailed, "Failed to make an SSH packet.");
        return;
    }
    m_numQueued += m_queue.getSize() - sizeBefore;
    m_numSealedUnderKeys += m_queue.getSize() - sizeBefore;
    if (m_keepAliveMs) m_lastQueuedAt = Psdk::getTickCount();
    logMessage("SSH> Sending ", head.data[0]);
}

void SshTransport::queue(SshBytes payload) {
    if (!m_exchange->holdsBackOutput() || payload.data[0] <= SshMessage::kDebug) return seal(payload);
    SshMessage::pack_db(payload, m_heldBack);
    if (m_heldBack.isIncomplete()) end(kFailed, "Out of memory.");
}

void SshTransport::queueHeldBack() {
    if (m_exchange->holdsBackOutput()) return;
    SshMessage::Reader held(m_heldBack);
    for (SshBytes payload; held.parseBytes(payload);) seal(payload);
    m_heldBack.secureClear();
}

void SshTransport::doWhatIsDue(LogBase& log) {
    constexpr uint64_t kMostBytesUnderKeys = uint64_t{1} << 30;
    constexpr unsigned int kMostMsUnderKeys = 3600 * 1000;
    if (!m_isAuthenticated || !isUp() || m_exchange->isRunning()) return;
    const unsigned int now = Psdk::getTickCount();
    if (std::max(m_numSealedUnderKeys, m_numOpenedUnderKeys) >= kMostBytesUnderKeys ||
        now - m_keysMadeAt >= kMostMsUnderKeys) {
        if (!m_exchange->start(log)) end(kFailed, "Failed to start a key exchange.");
    } else if (m_keepAliveMs && now - m_lastQueuedAt >= m_keepAliveMs && !numUnsent()) {
        constexpr unsigned char kEmptyIgnore[] = {SshMessage::kIgnore, 0, 0, 0, 0};
        seal({kEmptyIgnore, sizeof kEmptyIgnore});
    }
}

// Always false. The thread that leaves its wait next closes the carrier.
bool SshTransport::end(State state, const char* reason) {
    if (m_state == kClosed || m_state == kFailed) return false;
    m_state = state;
    m_endReason = reason;
    wakeAll();
    return false;
}
