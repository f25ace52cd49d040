// Reading channels into their records, and taking from the records.
#include <algorithm>
#include <utility>

#include "core/text/WholeCharacters.h"
#include "net/tcp/SlicedWait.h"
#include "objects/ClsStringArray.h"
#include "ssh/auth/SshCall.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/client/SshChannelRecord.h"
#include "ssh/client/SshTextMatcher.h"
#include "ssh/transport/SshChannel.h"

static unsigned int atLeastZero(int n) { return static_cast<unsigned int>(std::max(n, 0)); }
static int toCount(uint64_t n) { return static_cast<int>(std::min<uint64_t>(n, INT32_MAX)); }

// The reads of one receiving member, which ReadTimeoutMs bounds together.
class ClsSsh::Receiver {
  public:
    Receiver(ClsSsh& ssh, Call& call, SshChannelRecord& record)
        : m_ssh(ssh), m_call(call), m_record(record), m_totalMs(ssh.m_readTimeoutMs), m_clock(m_totalMs, nullptr) {}

    // One read: the bytes that came, which are none when other news did; or kTimedOut or kFailed.
    int readNews(unsigned int idleMs, unsigned int mostBytes = 0);
    // Until bytes come or the channel ends.
    int readBytes(unsigned int idleMs, unsigned int mostBytes = 0);
    // With the idle time-out, whose end is a failure here.
    bool readOrFail();

  private:
    ClsSsh& m_ssh;
    Call& m_call;
    SshChannelRecord& m_record;
    const unsigned int m_totalMs;
    const SlicedWait m_clock;
    bool m_hasRead = false;
};

int ClsSsh::Receiver::readNews(unsigned int idleMs, unsigned int mostBytes) {
    if (m_record.numUnreported) return toCount(std::exchange(m_record.numUnreported, 0));
    if (m_record.receivedClose) return 0;
    if (!m_ssh.checkConnected(m_call)) return kFailed;
    // The first read takes what is there, however late it is.
    if (m_hasRead && m_totalMs && m_clock.isOver()) return kTimedOut;
    m_hasRead = true;

    SshReadParams read;
    read.m_idleTimeoutMs = idleMs;
    read.m_totalTimeoutMs = m_totalMs ? std::max(m_clock.leftMs(), 1u) : 0;
    read.m_mostBytes = mostBytes;
    read.m_target = &m_record.output.tail();
    read.m_errorTarget = &m_record.errors.tail();
    const unsigned int sizeBefore = m_record.numBytes();
    if (!m_call.transport->readChannelNews(m_record.number, read, m_call.params, m_call.log)) {
        if (m_call.params.hasOnlyTimeout()) return kTimedOut;
        m_call.params.logSocketResults("channelRead", m_call.log);
        return kFailed;
    }
    if (read.m_channelGone) {
        m_call.log.LogError("Channel no longer exists.");
        return kFailed;
    }
    m_record.receivedEof |= read.m_eof;
    m_record.receivedClose |= read.m_closed;
    m_record.hasExitStatus |= read.m_exitStatusReceived;
    if (read.m_exitStatusReceived) m_record.exitStatus = static_cast<int>(read.m_exitStatus);
    if (read.m_closed) m_call.transport->releaseChannel(m_record.number);
    return toCount(m_record.numBytes() - std::min(sizeBefore, m_record.numBytes()));
}

int ClsSsh::Receiver::readBytes(unsigned int idleMs, unsigned int mostBytes) {
    // Behind EOF it only looks, for the exit status and the close.
    if (m_record.hasEnded()) return m_call.transport ? std::max(readNews(0), 0) : 0;
    int n;
    do {
        n = readNews(idleMs, mostBytes);
    } while (n == 0 && !m_record.hasEnded());
    return n;
}

bool ClsSsh::Receiver::readOrFail() {
    const int n = readNews(m_ssh.readParams().m_idleTimeoutMs);
    if (n != kTimedOut) return n >= 0;
    if (m_totalMs && m_clock.isOver()) return failWith(m_call.log, "SSH read timed out (ReadTimeoutMs).");
    return failWith(m_call.log, "SSH read timed out (IdleTimeoutMs).");
}

// ---- Reading ----

int ClsSsh::ChannelRead(int channel, ProgressEvent* event) {
    Call call(*this, "ChannelRead", event);
    const Record record = findRecord(channel);
    return call.endsWithNumber(record ? Receiver(*this, call, *record).readBytes(readParams().m_idleTimeoutMs)
                                      : kFailed);
}

int ClsSsh::readAndPoll(Call& call, int channel, int maxWaitMs, int maxBytes) {
    const Record record = findRecord(channel);
    if (!record) return kFailed;
    Receiver receiver(*this, call, *record);
    int total = 0;
    do {
        const int n = receiver.readBytes(atLeastZero(maxWaitMs), maxBytes > 0 ? maxBytes - total : 0);
        if (n <= 0) return n == kFailed || total == 0 ? n : total;
        total = toCount(uint64_t{0} + total + n);
    } while (maxWaitMs > 0 && (maxBytes <= 0 || total < maxBytes));
    return total;
}

int ClsSsh::ChannelReadAndPoll(int channel, int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "ChannelReadAndPoll", event);
    return call.endsWithNumber(readAndPoll(call, channel, maxWaitMs, 0));
}

int ClsSsh::ChannelReadAndPoll2(int channel, int maxWaitMs, int maxBytes, ProgressEvent* event) {
    Call call(*this, "ChannelReadAndPoll2", event);
    return call.endsWithNumber(readAndPoll(call, channel, maxWaitMs, maxBytes));
}

int ClsSsh::ChannelPoll(int channel, int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "ChannelPoll", event);
    const Record record = findRecord(channel);
    if (!record) return call.endsWithNumber(kFailed);
    record->numUnreported = 0;
    const bool hasNews = record->output.hasNews() || record->errors.hasNews();
    const int n = hasNews ? 0 : Receiver(*this, call, *record).readBytes(atLeastZero(maxWaitMs));
    return call.endsWithNumber(n < 0 ? n : toCount(record->numBytes()));
}

// The exit status may follow EOF.
bool ClsSsh::receiveToClose(Call& call, const Record& record) {
    Receiver receiver(*this, call, *record);
    while (!record->receivedClose) {
        if (!receiver.readOrFail()) return false;
    }
    return true;
}

bool ClsSsh::ChannelReceiveToClose(int channel, ProgressEvent* event) {
    Call call(*this, "ChannelReceiveToClose", event);
    const Record record = findRecord(channel);
    return call.ends(record && receiveToClose(call, record));
}

// Of a colour code at the end that a read has cut in two; else 0.
static unsigned int sizeOfCutColorCode(SshBytes bytes) {
    constexpr unsigned int kMost = 22;
    for (unsigned int n = 1; n <= std::min(bytes.size, kMost); ++n) {
        const unsigned char* const start = bytes.data + bytes.size - n;
        if (*start != 0x1B) continue;
        DataBuffer whole;
        whole.append(start, n);
        whole.appendStr(n == 1 ? "[m" : "m");
        whole.stripTerminalColorCodes();
        return whole.empty() ? n : 0;
    }
    return 0;
}

// The first bytes that can be decoded now.
static SshBytes wholeText(SshBytes bytes, int codePage, const SshChannelRecord& record, bool stripsColors = false) {
    if (record.hasEnded() || record.isReleased || bytes.size == 0) return bytes;
    bytes.size = wholeCharacters(bytes.data, bytes.size, codePage);
    if (stripsColors) bytes.size -= sizeOfCutColorCode(bytes);
    return bytes;
}

bool ClsSsh::receiveUntilMatch(Call& call, int channel, SshTextMatcher& matcher, const XString& charset) {
    const Record record = findRecord(channel);
    if (!record) return false;
    const int codePage = SshMessage::codePageOf(charset.getUtf8());
    Receiver receiver(*this, call, *record);
    for (unsigned int numSeen = 0;;) {
        SshMessage::Reader unseen(record->output.bytes());
        unseen.skip(numSeen);
        const SshBytes fresh = wholeText(unseen.rest(), codePage, *record);
        numSeen += fresh.size;
        XString piece;
        if (!SshMessage::decodeText(fresh, codePage, piece)) return false;
        if (matcher.feed(piece)) return true;
        if (record->hasEnded()) return failWith(call.log, "The channel has ended without a match.");
        if (!receiver.readOrFail()) return false;
    }
}

bool ClsSsh::ChannelReceiveUntilMatch(int channel, const XString& pattern, const XString& charset, bool caseSensitive,
                                      ProgressEvent* event) {
    Call call(*this, "ChannelReceiveUntilMatch", event);
    call.log.LogDataX("matchPattern", pattern);
    SshTextMatcher matcher(caseSensitive, m_stripColorCodes);
    matcher.addPattern(pattern);
    return call.ends(receiveUntilMatch(call, channel, matcher, charset));
}

bool ClsSsh::ChannelReceiveUntilMatchN(int channel, const ClsStringArray& patterns, const XString& charset,
                                       bool caseSensitive, ProgressEvent* event) {
    Call call(*this, "ChannelReceiveUntilMatchN", event);
    if (patterns.get_Count() == 0) return call.ends(failWith(call.log, "No patterns in string array object."));
    SshTextMatcher matcher(caseSensitive, m_stripColorCodes);
    for (int i = 0; i < patterns.get_Count(); ++i) {
        XString pattern;
        if (patterns.getString(i, pattern)) matcher.addPattern(pattern);
    }
    return call.ends(receiveUntilMatch(call, channel, matcher, charset));
}

// ---- Reading several channels ----

// The first of them that has news, which are then in its record; or kTimedOut or kFailed.
int ClsSsh::readAnyOf(Call& call, const std::vector<Record>& among, unsigned int ms) {
    if (!checkConnected(call)) return kFailed;
    std::vector<int> numbers;
    for (const Record& record : among) {
        if (std::exchange(record->numUnreported, 0)) return record->number;
        numbers.push_back(record->number);
    }
    const int number =
        call.transport->waitForNews(numbers.data(), static_cast<int>(numbers.size()), ms, call.params, call.log);
    if (number < 0) return call.params.hasOnlyTimeout() ? kTimedOut : kFailed;
    const Record record = findRecord(number);
    return record && Receiver(*this, call, *record).readNews(0) != kFailed ? number : kFailed;
}

// These two members number their failures the other way round: -1 and -2 change places.
static int swapFailures(int result) { return result >= 0 ? result : -3 - result; }

int ClsSsh::WaitForChannelMessage(int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "WaitForChannelMessage", event);
    std::vector<Record> all = records();
    const auto next = std::find_if(all.begin(), all.end(), [&](const Record& r) { return r->number > m_lastReported; });
    std::rotate(all.begin(), next, all.end());
    const int number = readAnyOf(call, all, atLeastZero(maxWaitMs));
    if (number >= 0) m_lastReported = number;
    put_LastMethodSuccess(number >= 0);
    return call.endsWithNumber(swapFailures(number));
}

int ClsSsh::QuickCmdCheck(int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "QuickCmdCheck", event);
    const SlicedWait clock(atLeastZero(maxWaitMs), nullptr);
    for (size_t numLateReads = 0;;) {
        std::vector<Record> running;
        for (const Record& record : records()) {
            if (!record->isQuickCommand) continue;
            record->isQuickCommand = !record->receivedClose;
            if (record->receivedClose) return call.endsWithNumber(record->number);
            running.push_back(record);
        }
        if (running.empty()) {
            call.log.LogError("No command of QuickCmdSend is running.");
            return call.endsWithNumber(swapFailures(kFailed));
        }
        if (clock.isOver()) {  // each still gets its turn
            if (numLateReads >= running.size()) return call.endsWithNumber(swapFailures(kTimedOut));
            ++numLateReads;
        }
        const int result = readAnyOf(call, running, clock.leftMs());
        if (result < 0) return call.endsWithNumber(swapFailures(result));
    }
}

// ---- The record ----

// With the flags that have come meanwhile, unless bytes before them are still in the channel.
ClsSsh::Record ClsSsh::findUpToDate(Call& call, int channel) {
    const Record record = findRecord(channel);
    SshChannelInfo info;
    if (!record || !call.transport || !call.transport->getOpenChannelInfo2(channel, info)) return record;
    record->hasExitStatus = info.m_hasExitStatus;
    if (info.m_hasExitStatus) record->exitStatus = static_cast<int>(info.m_exitStatus);
    if (info.m_numUnread) return record;
    record->receivedEof = info.m_receivedEof;
    record->receivedClose = info.m_receivedClose;
    if (record->receivedClose) call.transport->releaseChannel(channel);
    return record;
}

bool ClsSsh::ChannelReceivedEof(int channel) {
    Call call(*this, "ChannelReceivedEof");
    const Record record = findUpToDate(call, channel);
    return record && record->receivedEof;
}

bool ClsSsh::ChannelReceivedClose(int channel) {
    Call call(*this, "ChannelReceivedClose");
    const Record record = findUpToDate(call, channel);
    return record && record->receivedClose;
}

bool ClsSsh::ChannelReceivedExitStatus(int channel) {
    Call call(*this, "ChannelReceivedExitStatus");
    const Record record = findUpToDate(call, channel);
    return record && record->hasExitStatus;
}

int ClsSsh::GetChannelExitStatus(int channel) {
    Call call(*this, "GetChannelExitStatus");
    const Record record = findUpToDate(call, channel);
    return record ? record->exitStatus : -1;
}

int ClsSsh::GetReceivedNumBytes(int channel) {
    MethodCall call(*this, "GetReceivedNumBytes");
    const Record record = findRecord(channel);
    return record ? toCount(record->output.size()) : -1;
}

bool ClsSsh::takeBytes(int channel, Stream stream, unsigned int most, DataBuffer& out) {
    out.clear();
    const Record record = findRecord(channel);
    if (!record) return false;
    SshByteQueue& bytes = (*record).*stream;
    record->numUnreported = 0;
    return bytes.moveTo(out, std::min(most, bytes.size()));
}

bool ClsSsh::GetReceivedData(int channel, DataBuffer& out) {
    MethodCall call(*this, "GetReceivedData");
    return call.ends(takeBytes(channel, &SshChannelRecord::output, UINT32_MAX, out));
}

bool ClsSsh::GetReceivedDataN(int channel, unsigned int numBytes, DataBuffer& out) {
    MethodCall call(*this, "GetReceivedDataN");
    return call.ends(takeBytes(channel, &SshChannelRecord::output, numBytes, out));
}

bool ClsSsh::GetReceivedStderr(int channel, DataBuffer& out) {
    MethodCall call(*this, "GetReceivedStderr");
    return call.ends(takeBytes(channel, &SshChannelRecord::errors, UINT32_MAX, out));
}

bool ClsSsh::decode(SshBytes bytes, int codePage, XString& out) {
    DataBuffer text;
    text.borrowData(bytes.data, bytes.size);
    if (bytes.size && !dbToXStringLossy_cp(codePage, text, out, m_log))
        return failWith(m_log, "Failed to convert the received text.");
    if (!m_stripColorCodes) return true;
    DataBuffer utf8;
    utf8.takeString(out.getUtf8Sb_rw());
    utf8.stripTerminalColorCodes();
    return out.takeFromUtf8Db(utf8);
}

bool ClsSsh::takeText(int channel, Stream stream, const XString& charset, bool removes, XString& out) {
    out.clear();
    const Record record = findRecord(channel);
    if (!record) return false;
    const int codePage = SshMessage::codePageOf(charset.getUtf8());
    SshByteQueue& queue = (*record).*stream;
    const SshBytes bytes = wholeText(queue.bytes(), codePage, *record, m_stripColorCodes);
    if (!decode(bytes, codePage, out)) return false;
    if (!removes) return true;
    queue.consume(bytes.size);
    queue.leaveRest();
    record->numUnreported = 0;
    return true;
}

bool ClsSsh::GetReceivedText(int channel, const XString& charset, XString& out) {
    MethodCall call(*this, "GetReceivedText");
    return call.ends(takeText(channel, &SshChannelRecord::output, charset, true, out));
}

bool ClsSsh::GetReceivedStderrText(int channel, const XString& charset, XString& out) {
    MethodCall call(*this, "GetReceivedStderrText");
    return call.ends(takeText(channel, &SshChannelRecord::errors, charset, true, out));
}

bool ClsSsh::PeekReceivedText(int channel, const XString& charset, XString& out) {
    MethodCall call(*this, "PeekReceivedText");
    return call.ends(takeText(channel, &SshChannelRecord::output, charset, false, out));
}

bool ClsSsh::GetReceivedTextS(int channel, const XString& endMark, const XString& charset, XString& out) {
    MethodCall call(*this, "GetReceivedTextS");
    out.clear();
    const Record record = findRecord(channel);
    if (!record) return call.ends(false);
    const int codePage = SshMessage::codePageOf(charset.getUtf8());
    DataBuffer mark;
    SshMessage::encodeText(endMark, codePage, mark);
    const SshBytes all = record->output.bytes();
    const unsigned char* found = nullptr;
    if (!mark.empty() && all.size > 0)
        found = DataBuffer::findBytes2(all.data, all.size, mark.getData2(), mark.getSize());
    const unsigned int n = found ? static_cast<unsigned int>(found - all.data) + mark.getSize() : 0;
    if (!decode({all.data, n}, codePage, out)) return call.ends(false);
    record->output.consume(n);
    return call.ends(true);
}
