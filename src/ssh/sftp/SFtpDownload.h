#pragma once

#include <deque>

#include "ssh/sftp/SFtpChannel.h"

class _zvOutput;
class SFtpMeter;

// Copies a range of an open remote file into a sink, with many reads under way. Replies may be short and may come in
// any order; the sink gets the bytes in theirs, and without a gap.
class SFtpDownload {
  public:
    struct Plan {
        DataBuffer handle;
        int64_t offset = 0, numBytes = 0;
        bool readsToEnd = false;   // beyond numBytes, which then is what is expected, or 0
        bool offsetsCount = true;  // they don't in text mode, where short replies are normal
        unsigned int readSize = 0, firstReads = 0, mostReads = 0;
    };

    SFtpDownload(SFtpChannel& channel, const Plan& plan, _zvOutput& sink, SFtpMeter& meter, SFtpIo io);

    // An early end of the file is no failure. Replies that are still to come are dropped by the next reader.
    bool run();
    int64_t numWritten() const { return m_numWritten; }
    bool metEnd() const { return m_metEnd; }

  private:
    struct Read {
        enum State { kAsked, kAnswered, kEndsFile, kRefused };
        State state = kAsked;
        unsigned int id = 0;
        int64_t offset = 0;  // these two are of what is still missing
        unsigned int numBytes = 0;
        DataBuffer held;  // what has come before its turn
        SFtpChannel::Status status;
    };

    void ask(Read& read);
    void askForMore();
    bool takeReplies();
    bool onReply(const SFtpChannel::Reply& reply);
    bool onData(Read& read, SshBytes fields);
    bool retireAnswered();
    bool write(SshBytes bytes);

    SFtpChannel& m_channel;
    const Plan& m_plan;
    _zvOutput& m_sink;
    SFtpMeter& m_meter;
    SFtpIo m_io;
    std::deque<Read> m_reads;  // by their offsets
    unsigned int m_numSlots;
    int64_t m_numAsked = 0, m_numWritten = 0;
    bool m_asksNoMore = false, m_metEnd = false;
};
