#pragma once

#include <cstdio>

class LogBase;
class ZelvaneFileTime;
class ZelvaneSysTime;

// One open file, closed with its handle. Made by the opens of FileSys; belongs to one thread at a time. Every operation
// on a closed handle fails and touches nothing.
class ZelvaneHandle {
  public:
    ZelvaneHandle() = default;
    virtual ~ZelvaneHandle();

    ZelvaneHandle(const ZelvaneHandle&) = delete;
    ZelvaneHandle& operator=(const ZelvaneHandle&) = delete;

    static ZelvaneHandle* createNewObject();

    bool isHandleOpen() const { return m_stream != nullptr; }
    void takeFp(FILE* stream);
    // Takes the other handle's file over and leaves it closed.
    void takeHandle(ZelvaneHandle& other);
    // False when data that was still buffered could not be written: then the file is incomplete.
    bool closeHandle();
    bool closeHandle2(LogBase& log);
    void logHandle() const {}
    // Gives a stream that nobody has used yet a buffer that suits transfers and nearby reads.
    void useLargeBuffer();

    bool setFilePointerToEnd(LogBase* log);
    bool setFilePointerAbsolute(long long pos, LogBase* log);
    bool setFilePointerRelative(long long offset, LogBase* log, bool fromEnd);
    long long ftell64(LogBase* log) const;
    int ftell32(LogBase* log) const;

    // Fewer than n bytes are a success with eof set.
    bool readBytesToBuf32(void* buf, unsigned int n, unsigned int& got, bool& eof, LogBase* log);
    // All n bytes as the file has them now, past what is buffered; the position stays.
    bool readAgain(long long pos, void* buf, unsigned int n) const;
    // Reads on until one of the values stands there in little-endian order, and copies its four bytes to match. offset
    // tells where it is and got how far the reading went, both from where it began.
    bool scanFor2Longs(unsigned int value1, unsigned int value2, unsigned char* match, long long& offset,
                       long long& got, LogBase* log);
    // All n bytes or false. written may be null.
    bool writeFile64(const void* data, long long n, long long* written, LogBase* log);
    // Lets the system copy up to n bytes from the other file's place to this one's, which costs no memory and on some
    // disks no time. 0 at the end and where that can't be done: reading tells which.
    unsigned int copyWithinSystem(ZelvaneHandle& from, unsigned int n);
    // Hands what is buffered to the system; false when it could not take it.
    bool flushHandle(LogBase* log);
    bool syncToDisk(LogBase* log);  // the same, and waits until the disk has it
    // Keeps others from doing the same until the file is closed. False when another one has, or when it isn't the file
    // that has the path.
    bool claim(const char* path) const;
    bool truncate(long long size, LogBase* log);
    // Before anything is written. False, and nothing changes, when the disk has no room for all of it.
    bool resize(long long size, LogBase* log);

    unsigned int fileSize32(LogBase* log);
    long long fileSize64(LogBase* log);  // -1 when it can't be told

    bool getFileLastModTime(ZelvaneFileTime& out, LogBase* log) const;
    bool getFileCreateTime(ZelvaneFileTime& out, LogBase* log) const;  // on Linux, of the last change
    bool getFileLastAccess(ZelvaneFileTime& out, LogBase* log) const;
    bool getFileTime(ZelvaneFileTime& create, ZelvaneFileTime& access, ZelvaneFileTime& modified) const;
    bool getFileLastModSysTime(ZelvaneSysTime& out, LogBase* log) const;
    bool getUnixMode(unsigned int& mode) const;  // 0644 when it can't be told
    bool setFileTime(const ZelvaneFileTime& create, const ZelvaneFileTime& access, const ZelvaneFileTime& modified,
                     LogBase* log);

  private:
    enum Use : char { kUnused, kReading, kWriting };

    void turnTo(Use use);
    bool seek(long long offset, int whence, const char* failure, LogBase* log);

    FILE* m_stream = nullptr;
    char* m_buffer = nullptr;  // the stream's, when it has a large one
    Use m_use = kUnused;       // by the last transfer
    bool m_refusesCopies = false;
};

// The first place where one of the values stands in little-endian order; null when there is none.
const unsigned char* findEitherLong(const void* data, size_t n, unsigned int value1, unsigned int value2);
