#pragma once

class DataBuffer;

// Travels with one operation on a channel of an SSH connection: how long it may wait, where data goes, and what it met.
class SshReadParams {
  public:
    // From a time-out as sockets take it: 0 is six hours, and "poll once" becomes 0.
    void setIdleTimeoutMs(unsigned int ms);
    void clearResults() { m_eof = m_closed = m_disconnected = m_channelGone = m_exitStatusReceived = false; }

    int m_channelNum = -1;
    unsigned int m_rawIdleTimeoutMs = 0;  // as it was given
    unsigned int m_idleTimeoutMs = 0;     // 0: don't wait
    unsigned int m_totalTimeoutMs = 0;    // 0: none
    DataBuffer* m_target = nullptr;       // both are appended to, and may be null
    DataBuffer* m_errorTarget = nullptr;
    unsigned int m_mostBytes = 0;  // 0: no limit

    // Every call clears these first.
    bool m_eof = false;
    bool m_closed = false;
    bool m_disconnected = false;  // the whole connection is gone
    bool m_channelGone = false;
    bool m_exitStatusReceived = false;
    unsigned int m_exitStatus = 0;
    unsigned int m_numTaken = 0;  // by a send: these bytes go out even if it has failed
};
