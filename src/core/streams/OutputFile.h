#pragma once

#include <cstdio>

#include "core/base/ZelvaneCritSec.h"
#include "core/files/ZelvaneHandle.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/XString.h"

class ZelvaneFileTime;

// Writes a file. The last bytes reach it when the file is closed, so who must know that all is well calls closeHandle
// before looking at m_failed.
class OutputFile : public _zvOutput, public ZelvaneCritSec {
  public:
    // What the opening constructor does with a file that exists; a missing one is created in each case.
    enum Mode { kReplace = 1, kContinue = 2, kAppend = 3, kReplaceToo = 4 };

    OutputFile() : _zvOutput(kFile) {}
    explicit OutputFile(const char* path);
    OutputFile(const char* path, FILE* stream);      // takes the stream over
    OutputFile(const char* path, ZelvaneHandle& h);  // takes the handle's file over
    OutputFile(const char* path, int mode, bool& ok, int& openError, LogBase& log, bool* refused = nullptr);
    ~OutputFile() override;

    // Each answers null when the file can't be opened. Then openError is a FileSys::OpenError, as in the constructor,
    // and refused tells whether rights were missing.
    static OutputFile* createNewObject();
    static OutputFile* createFileUtf8(const char* path, LogBase& log);
    static OutputFile* openForWriteUtf8(const char* path, int& openError, LogBase& log, bool* refused = nullptr);
    static OutputFile* openForAppendUtf8(const char* path, LogBase& log);
    static OutputFile* openExistingUtf8(const char* path, LogBase& log);
    bool createFileUtf8_CAREFUL(const char* path, LogBase& log);

    bool takeFile(const XString& path, ZelvaneHandle& h);  // the handle's, in place of its own

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool seekToEnd(LogBase& log) override;
    bool fseekAbsolute64(long long pos, LogBase& log) override;
    long long ftell64() override;
    bool resetOutput(LogBase& log) override;  // an empty file again
    unsigned int _copyFromFile(ZelvaneHandle& file, unsigned int n) override;

    bool flush(LogBase& log) { return noteFailure(m_handle.flushHandle(&log)); }
    bool syncToDisk(LogBase& log) { return noteFailure(m_handle.syncToDisk(&log)); }
    bool truncate(long long len, LogBase& log);
    // False, with m_failed set, when the last bytes could not be written.
    bool closeHandle(LogBase* log = nullptr);
    bool isHandleOpen();
    long long fileSizeViaHandle64(LogBase* log);

    // Once the file is closed. Only the time of the last change is kept. On Windows also while it is open, and
    // then all three are.
    bool setFileTimeUtc(const ZelvaneFileTime& t, LogBase* log);
    bool setFileTimeUtc_3(const ZelvaneFileTime& create, const ZelvaneFileTime& access, const ZelvaneFileTime& modify,
                          LogBase* log);

  private:
    bool openNew(LogBase& log);
    bool noteFailure(bool ok);
    bool setTime(const ZelvaneFileTime& t, const char* whichCall, LogBase* log);

    ZelvaneHandle m_handle;
    XString m_path;
    unsigned long long m_bytesWritten = 0;
};
