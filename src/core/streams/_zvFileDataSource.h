#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/files/ZelvaneHandle.h"
#include "core/streams/_zvDataSource.h"
#include "core/strings/StringBuffer.h"

class XString;

// The bytes of a file. Reads and questions take the source's own lock, so that another thread may ask meanwhile.
class _zvFileDataSource : public _zvDataSource, public ZelvaneCritSec {
  public:
    _zvFileDataSource() = default;
    ~_zvFileDataSource() override;

    bool openDataSourceFile(const XString& path, LogBase& log);
    bool openDataSourceFileUtf8(const char* path, LogBase& log);
    void closeFileDataSource();

    // -1 or false without an open file.
    long long getFileSize64(LogBase* log);
    // Whether it has lost its end before that could be read. Some of the system's files always end before their size.
    bool isCutFrom(long long size) { return getFilePointer64(nullptr) < size && getFileSize64(nullptr) < size; }
    long long getFilePointer64(LogBase* log) const { return m_handle.ftell64(log); }
    bool setFilePointer64(long long pos, LogBase* log) { return m_handle.setFilePointerAbsolute(pos, log); }
    bool getUnixModePerms(unsigned int& mode);
    bool getLastModSysTime(ZelvaneSysTime& out, LogBase* log);
    bool getFileTime(ZelvaneFileTime& create, ZelvaneFileTime& access, ZelvaneFileTime& modify);

    bool readRest(DataBuffer& out, LogBase& log);  // appends

    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    // 65,536 bytes at most, and one for a maxBytes of 0.
    bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int waitMs,
                       LogBase& log) override;
    bool _endOfStream() override { return !m_handle.isHandleOpen() || m_eof; }
    bool _fseekAbsolute64(long long pos, LogBase& log) override;
    bool _fseekRelative64(long long delta, LogBase& log) override;
    long long _getCurIdx64() override { return m_handle.ftell64(nullptr); }
    void _rewindDataSource() override;
    bool _scanForLong(unsigned int value, LogBase& log) override;
    bool _discard64(long long n, _zvIoParams& params, LogBase& log) override;
    unsigned int _copyFile(_zvOutput& out, unsigned int max) override;

    // Why the last open failed: a FileSys::OpenError, and whether rights were missing.
    int m_openError = 0;
    bool m_openRefused = false;

  private:
    ZelvaneHandle m_handle;
    StringBuffer m_path;
    bool m_eof = false;
};
