#pragma once

#include "core/base/ZelvaneCritSec.h"

class LogBase;
class OutputFile;
class XString;
class _zvFileDataSource;
class _zvIoParams;

// The file that a stream writes.
class StreamSinkFile {
  public:
    StreamSinkFile() = default;
    ~StreamSinkFile();

    StreamSinkFile(const StreamSinkFile&) = delete;
    StreamSinkFile& operator=(const StreamSinkFile&) = delete;

    // An open file stays as it is. An existing one is emptied and not replaced: it keeps its rights and its links, and
    // it may be a device.
    bool open(const XString& path, bool append, LogBase& log);
    bool isOpen() const;
    bool write(const void* data, unsigned int n, _zvIoParams& params, LogBase& log);
    // Lets the system copy up to max bytes of an open file, and answers how many; 0 where it can't.
    unsigned int copyFrom(_zvFileDataSource& file, unsigned int max);
    bool flush(LogBase& log);
    bool close(LogBase& log);  // false when the last bytes could not be written

  private:
    ZelvaneCritSec m_lock;
    OutputFile* m_file = nullptr;  // owned
};
