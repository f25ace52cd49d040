#pragma once

#include <deque>

#include "ssh/sftp/SFtpChannel.h"

class _zvDataSource;
class SFtpMeter;

// Writes what a source has to an open remote file. With many writes under way, the next leaves with each status: to
// wait until none is left would empty the line, and the system delays the acknowledgement of what nothing is sent back
// for. It is true only when the server has confirmed every one.
class SFtpUpload {
  public:
    struct Plan {
        DataBuffer handle;
        int64_t offset = 0;
        unsigned int chunkSize = 0, mostWrites = 0;
    };

    SFtpUpload(SFtpChannel& channel, const Plan& plan, _zvDataSource& source, SFtpMeter& meter, SFtpIo io);

    bool run();
    int64_t numConfirmed() const { return m_numConfirmed; }  // from the start, without a gap

  private:
    struct Write {
        unsigned int id, numBytes;
        bool isConfirmed;
    };

    bool gatherWrites();
    bool gatherWrite();
    bool getWriteStatusReplies(size_t mostLeft);

    SFtpChannel& m_channel;
    const Plan& m_plan;
    _zvDataSource& m_source;
    SFtpMeter& m_meter;
    SFtpIo m_io;
    const unsigned int m_chunkSize;
    std::deque<Write> m_writes;
    int64_t m_numSent = 0, m_numConfirmed = 0;
    bool m_sourceHasEnded = false;
};
