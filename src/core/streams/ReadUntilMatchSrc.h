#pragma once

class ClsStream;
class DataBuffer;
class DataBufferView;
class LogBase;
class StringBuffer;
class _zvIoParams;

// The receiving side of a connection, which keeps what has arrived and isn't consumed yet. On its three operations
// stand the receives that all protocols share.
//
// waitMs: 0 waits six hours, kNoWait not at all. A receive that fails leaves the reason in the parameter block, and
// what has arrived in the buffer, unless a comment says otherwise.
class ReadUntilMatchSrc {
  public:
    static constexpr unsigned int kNoWait = 0xABCD0123;
    // For lines and headers: far above any real one, so that a peer can't fill the memory.
    static constexpr unsigned int kMostOfAHeader = 16 * 1024 * 1024;

    virtual ~ReadUntilMatchSrc() = default;

    virtual DataBufferView* rumGetBuffer();
    // Waits for data and appends at most maxBytes of it. eof: the peer has closed.
    virtual bool rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof,
                                 _zvIoParams& params, LogBase& log);
    virtual bool rumIsConnected(LogBase& log);

    // These append to out.
    static bool rumReceive(ReadUntilMatchSrc& src, DataBuffer& out, unsigned int maxBytes, unsigned int waitMs,
                           _zvIoParams& params, LogBase& log);
    static bool rumReceiveN(ReadUntilMatchSrc& src, unsigned int n, DataBuffer& out, unsigned int maxBytes,
                            unsigned int waitMs, _zvIoParams& params, LogBase& log);
    static bool rumReceiveToEnd(ReadUntilMatchSrc& src, DataBuffer& out, unsigned int maxBytes, unsigned int waitMs,
                                _zvIoParams& params, LogBase& log);

    static bool rumRcvToStreamN(ReadUntilMatchSrc& src, long long n, ClsStream& stream, unsigned int maxBytes,
                                unsigned int waitMs, _zvIoParams& params, LogBase& log);
    static bool rumRcvToStreamToEnd(ReadUntilMatchSrc& src, ClsStream& stream, unsigned int maxBytes,
                                    unsigned int waitMs, _zvIoParams& params, LogBase& log);

    // Replace out by everything up to and with the delimiter, or with the second one, which may be null. mostBytes: the
    // bytes are dropped and the call fails when more come without a delimiter; 0 for no limit. After a close in the
    // middle reachedEof is true and out has the rest.
    static bool rumReceiveUntilMatchDb(ReadUntilMatchSrc& src, const char* match, unsigned int matchLen,
                                       const char* match2, unsigned int match2Len, DataBuffer& out,
                                       unsigned int maxBytes, unsigned int waitMs, unsigned int mostBytes,
                                       bool& reachedEof, _zvIoParams& params, LogBase& log);
    static bool rumReceiveUntilMatchSb(ReadUntilMatchSrc& src, const StringBuffer& match, StringBuffer& out,
                                       unsigned int maxBytes, unsigned int waitMs, unsigned int mostBytes,
                                       bool& reachedEof, _zvIoParams& params, LogBase& log);

    static unsigned int toWaitMs(unsigned int waitMs);
};
