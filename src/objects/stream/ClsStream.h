#pragma once

#include "core/base/ClsBase.h"
#include "core/buffers/DataBufferView.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "core/strings/XString.h"
#include "objects/stream/_zvStreamBuf.h"
#include "objects/stream/StreamSinkFile.h"
#include "objects/stream/StreamSourceFile.h"

class ClsBinData;
class ClsStringBuilder;
class ProgressEvent;
class SocketParams;
class _clsTaskBase;
class _zvStreamIo;

// A pipe with a source, where bytes come from, and a sink, where they go. Each is a file, another stream, an I/O object
// or a queue that an application thread fills or empties; a file goes before the others.
//
// Who moves the bytes:
// - The application alone: it reads from the source and writes to the sink.
// - A pump, which reads the source, may transform, and writes the sink: RunStream, or a member of another object, such
//   as a compression. Meanwhile the application writes what the pump reads and reads what the pump writes.
// - An engine that writes through an OutputStream, between setupForOutputDriven and finalizeOutputDriven. Without a
//   sink, the application reads what it writes.
// When one of them works in a task, it has the stream from the task's Run on: the application writes and reads at once,
// and mustn't meet the bare source or sink before the worker has begun. A pump that transforms fails when it comes too
// late: when another thread has already written past it to the sink, or read past it from the source.
//
// One thread may read while another writes; each logs by itself, and the object's log shows the call that ended last.
// Setting a source or a sink and Reset wait for RunStream to end.
class ClsStream : public ClsBase, public ReadUntilMatchSrc, public _zvDataSource {
  public:
    static ClsStream* createNewCls();
    ~ClsStream() override;

    // ---- Properties ----
    enum FailReason { kNoFailure = 0, kTimedOut = 1, kAborted = 2, kEnded = 3, kFailed = 4, kInternal = 5 };
    int get_ReadFailReason() const { return m_readFailReason; }
    int get_WriteFailReason() const { return m_writeFailReason; }

    void get_SourceFile(XString& out) const;
    void put_SourceFile(const XString& path);
    void get_SinkFile(XString& out) const;
    void put_SinkFile(const XString& path);
    bool get_SinkFileAppend() const { return m_sinkFileAppend; }
    void put_SinkFileAppend(bool append) { m_sinkFileAppend = append; }
    int get_SourceFilePart() const { return m_sourceFilePart; }  // from 0
    void put_SourceFilePart(int part);
    int get_SourceFilePartSize() const { return m_sourceFilePartSize; }  // 0: the whole file
    void put_SourceFilePartSize(int size);

    // 0: whole-chunk reads don't wait; the others wait six hours.
    int get_ReadTimeoutMs() const { return static_cast<int>(m_readTimeoutMs); }
    void put_ReadTimeoutMs(int ms) { m_readTimeoutMs = static_cast<unsigned int>(ms); }
    int get_WriteTimeoutMs() const { return static_cast<int>(m_writeTimeoutMs); }
    void put_WriteTimeoutMs(int ms) { m_writeTimeoutMs = static_cast<unsigned int>(ms); }
    int get_DefaultChunkSize() const { return static_cast<int>(m_chunkSize); }
    void put_DefaultChunkSize(int size) { m_chunkSize = static_cast<unsigned int>(size); }  // 0: 65,536

    void get_StringCharset(XString& out) const;
    void put_StringCharset(const XString& name);
    bool get_StringBom() const { return m_stringBom; }
    void put_StringBom(bool bom) { m_stringBom = bom; }

    // What is left of a source file, else what was set, else what an I/O source says; -1 when it isn't known.
    long long get_Length();
    void put_Length(long long length) { m_length = length < 0 ? -1 : length; }
    int get_Length32();  // 0 when it doesn't fit
    void put_Length32(int length) { put_Length(length); }
    long long get_NumReceived() const { return static_cast<long long>(m_numReceived.load()); }
    long long get_NumSent() const { return static_cast<long long>(m_numSent.load()); }

    bool get_IsWriteClosed() const { return m_isWriteClosed; }
    bool get_EndOfStream();
    bool get_DataAvailable();
    bool get_CanRead();
    bool get_CanWrite();

    void put_VerboseLogging(bool verbose) override;
    void put_DebugLogFilePath(const XString& path) override;

    // ---- Source and sink ----
    // The two streams share one queue from then on: what one writes, the other reads.
    bool SetSourceStream(ClsStream& other);
    bool SetSinkStream(ClsStream& other);
    bool SetSourceBytes(const DataBuffer& bytes);
    bool SetSourceString(const XString& text, const XString& charset);
    // Drops source and sink. The properties stay, but a source that is set afterwards replaces SourceFile.
    void Reset();

    // ---- Reading. True with nothing at the end, or when nothing came in time ----
    bool ReadBytes(DataBuffer& out, ProgressEvent* progress);
    bool ReadBd(ClsBinData& out, ProgressEvent* progress);  // appends
    bool ReadString(XString& out, ProgressEvent* progress);
    bool ReadSb(ClsStringBuilder& out, ProgressEvent* progress);  // appends
    bool ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress);
    // Exactly n bytes, or false.
    bool ReadNBytes(unsigned int n, DataBuffer& out, ProgressEvent* progress);
    bool ReadNBytesENC(unsigned int n, const XString& encoding, XString& out, ProgressEvent* progress);
    // Up to and with the match, or to the end of the stream; false when that has nothing.
    bool ReadToCRLF(XString& out, ProgressEvent* progress);
    bool ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress);

    // ---- Writing ----
    bool WriteBytes(const DataBuffer& bytes, ProgressEvent* progress);
    bool WriteBytes2(const DataBuffer& bytes);
    bool WriteBd(const ClsBinData& bytes, ProgressEvent* progress);
    bool WriteByte(int value, ProgressEvent* progress);
    bool WriteString(const XString& text, ProgressEvent* progress);
    bool WriteSb(const ClsStringBuilder& text, ProgressEvent* progress);
    bool WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress);
    bool WriteClose();  // false when the last bytes of a sink file could not be written

    bool RunStream(ProgressEvent* progress);
    // The value of Length, NumReceived or NumSent, by name.
    bool ToDecimalStr(const XString& name, XString& out);

    // ---- For pumps. One begins with beginPump, which is false when another has the stream, and ends with
    // endPump. The stream stays the pump's until Reset, so that the application can still read the output. One that
    // comes too late learns it from cls_readBytes ----
    bool beginPump(LogBase& log);
    // Closes the sink, and answers whether all went well; a sink file is there then, also without a byte. After a
    // failure, whoever reads the output gets false behind its last byte, and whoever writes the input gets false at
    // once.
    bool endPump(bool succeeded, LogBase& log);
    bool cls_checkCreateSrcSnk(LogBase& log);  // queues, where there is nothing else
    // Appends a chunk. ReadTimeoutMs holds unless useTimeout. A source that has nothing in time is a success.
    bool cls_readBytes(DataBuffer& out, bool useTimeout, unsigned int timeoutMs, bool& eof, _zvIoParams& params,
                       LogBase& log);
    bool cls_writeBytes(const void* data, unsigned int n, _zvIoParams& params, LogBase& log);
    bool cls_closeSink(LogBase& log);  // false when the last bytes of a sink file could not be written

    // ---- For tasks ----
    enum Use {
        kPump,    // it will pump
        kOutput,  // it will write through an OutputStream
        kInput    // it will read the source, or what the application writes when there is none
    };
    void reserveFor(const _clsTaskBase& task, Use use);
    // When the task has ended without coming to the stream, or never runs: both ends are told, as after a failed pump.
    void releaseFrom(const _clsTaskBase& task);

    // ---- For other engines ----
    long long getStreamSize() { return get_Length(); }
    bool hasSource() const;
    bool hasSink() const;
    bool hasSourceEnded() const { return m_sourceEnded; }
    void closeSourceIfFile();
    // What was read ahead for the application goes to whoever reads the source next.
    void returnLeftover();
    // For a reader that gives up midway, so that the next one can't take the rest for the whole. A file begins anew.
    // Whoever still writes into the source is told.
    void abandonSource(LogBase& log);
    bool flushSink(LogBase& log);  // a sink file is created if need be, and gets all that is buffered
    // Who reads a body gets what the application writes when there is no other source; then it is a pump.
    bool isFedByApplication() const;
    bool setupForOutputDriven(bool flowControl, LogBase& log);
    // Ends the stream as endPump does, and answers the same.
    bool finalizeOutputDriven(bool succeeded, LogBase& log);
    bool appWriteBytes(const void* data, unsigned int n, _zvIoParams& params, LogBase& log);
    // These take a reference of their own.
    bool SetSourceIo(_zvStreamIo* io);
    bool SetSinkIo(_zvStreamIo* io);

    // ---- The stream as a data source and as a receiver of lines ----
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int waitMs,
                       LogBase& log) override;
    bool _endOfStream() override { return get_EndOfStream(); }
    DataBufferView* rumGetBuffer() override { return &m_leftover; }
    bool rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof, _zvIoParams& params,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override;

  private:
    class Call;
    class IoInUse;

    ClsStream();
    unsigned int chunkSize() const;
    bool hasPumped();
    void noteChange(bool isInUse);
    bool takeReservation();
    bool begin(bool byTask, LogBase& log);
    bool claim(bool byTask, LogBase& log);
    const char* findObstacle(bool isFed, bool isRead, bool byTask) const;
    bool meetsObstacle(LogBase& log);
    static const void* thisThread();
    bool writesPlainly(unsigned int n);
    void reopenEnds();
    bool isAborted(_zvIoParams& params, LogBase& log);
    void awaitEndpoint(bool (ClsStream::*isThere)() const, unsigned int waitMs, _zvIoParams& params, LogBase& log);

    void forgetFileOfBefore();
    void beginSourceFile(const XString& path);
    void dropSource();
    void dropSink();
    _zvStreamBuf* lendSource();
    _zvStreamBuf* lendSink();
    bool setSourceData(DataBuffer& bytes);

    bool openSourceFile(LogBase& log);
    void awaitSource(unsigned int waitMs, _zvIoParams& params, LogBase& log);
    bool beginPlainRead();
    bool readPlainly(unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params, LogBase& log, bool& ok);
    bool readSource(unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params, LogBase& log);
    bool readSourceFile(DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool readSourceIo(_zvStreamIo& io, unsigned int waitMs, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool readQueue(_zvStreamBuf& queue, unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& ended,
                   _zvIoParams& params, LogBase& log);
    void countRead(unsigned int n);

    bool receive(unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params,
                 LogBase& log);
    bool readPumped(unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params,
                    LogBase& log);
    bool fillLeftover(_zvIoParams& params, LogBase& log);
    bool takeLeftover(DataBuffer& out);
    bool knowsCharset(LogBase& log) const;  // logs why not
    bool decode(const DataBuffer& bytes, XString& out, LogBase& log) const;
    bool failRead(LogBase& log) const;
    bool readChunk(DataBuffer& out, Call& call);
    bool readText(XString& out, Call& call);
    bool readN(unsigned int n, DataBuffer& out, Call& call);
    bool readUntil(const DataBuffer& match, XString& out, Call& call);

    bool openSinkFile(LogBase& log);
    bool writeSinkIo(_zvStreamIo& io, const void* data, unsigned int n, _zvIoParams& params, LogBase& log);
    void awaitSink(_zvIoParams& params, LogBase& log);
    bool writeSink(const void* data, unsigned int n, DataBuffer* toTake, _zvIoParams& params, LogBase& log);
    void countWritten(unsigned int n);
    bool failDeposit(const _zvStreamBuf& queue, LogBase& log);
    bool failWrite(int reason, const char* message, LogBase& log);
    bool writeText(const XString& text, Call& call);

    unsigned int copyFile();
    bool moveChunk(DataBuffer& chunk, unsigned int& moved, SocketParams& params, LogBase& log);
    bool pump(SocketParams& params, LogBase& log);

    ZelvaneCritSec m_runLock;  // held for a whole run; taken before the object's own lock, which is held briefly

    _zvLogger m_readLog;
    _zvLogger m_writeLog;
    _zvLogger m_runLog;

    _zvStreamBufHolder m_source;
    _zvStreamBufHolder m_sink;
    StreamSourceFile m_openSource;
    StreamSinkFile m_openSink;
    _zvStreamIo* m_sourceIo = nullptr;  // one reference each
    _zvStreamIo* m_sinkIo = nullptr;
    DataBufferView m_leftover;  // taken from the source and not yet read
    DataBufferView m_returned;  // and given back: the source begins with it

    XString m_sourceFile;
    XString m_sinkFile;
    std::atomic<bool> m_hasSourceFile{false};
    std::atomic<bool> m_hasSinkFile{false};
    XString m_stringCharset{"utf-8"};
    std::atomic<int> m_codePage{65001};
    std::atomic<bool> m_stringBom{false};
    std::atomic<bool> m_sinkFileAppend{false};
    std::atomic<int> m_sourceFilePart{0};
    std::atomic<int> m_sourceFilePartSize{0};
    std::atomic<unsigned int> m_readTimeoutMs{30000};
    std::atomic<unsigned int> m_writeTimeoutMs{30000};
    std::atomic<unsigned int> m_chunkSize{65536};
    std::atomic<long long> m_length{-1};

    // Who has the stream.
    std::atomic<bool> m_running{false};  // a pump
    std::atomic<bool> m_outputDriven{false};
    std::atomic<const _clsTaskBase*> m_reservedFor{nullptr};  // that task, which hasn't come to it yet
    std::atomic<bool> m_wasAbandoned{false};                  // such a task never came

    // Bytes that went past a pump. What the application writes to the sink, or reads from the source, while there is no
    // pump may have been meant for one that begins later. That one fails then, if it is to change the bytes.
    std::atomic<const void*> m_plainWriter{nullptr};  // a thread
    std::atomic<const void*> m_plainReader{nullptr};
    std::atomic<int> m_plainReads{0};              // at work
    std::atomic<const char*> m_obstacle{nullptr};  // why the pump can't do its work, if it can't

    // The two ends.
    std::atomic<bool> m_sourceEnded{false};
    std::atomic<bool> m_isFileOfBefore{false};  // SourceFile was there before Reset
    std::atomic<bool> m_isCopied{false};        // RunStream has brought all of the source to this sink
    std::atomic<bool> m_sinkClosed{false};
    std::atomic<bool> m_continuesSink{false};  // an engine has ended the sink file; the next one may go on behind it
    std::atomic<bool> m_isWriteClosed{false};  // the application has nothing more to write
    std::atomic<int> m_readFailReason{kNoFailure};
    std::atomic<int> m_writeFailReason{kNoFailure};
    std::atomic<uint64_t> m_numReceived{0};
    std::atomic<uint64_t> m_numSent{0};
    std::atomic<uint64_t> m_countedAhead{0};  // of m_numReceived: what is still in the source queue
};
