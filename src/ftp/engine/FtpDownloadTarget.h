#pragma once

#include <cstdint>

#include "core/streams/EnclosedOutput.h"
#include "core/streams/PartOutput.h"
#include "core/strings/XString.h"

class DataBuffer;

// Where a download goes. It is opened only once the server has agreed to send, so that a refusal touches nothing.
class FtpDownloadTarget {
  public:
    virtual ~FtpDownloadTarget() = default;

    // The bytes that an earlier download has left, for RestartNext; -1 when there is nothing to go on with.
    virtual int64_t resumeAt(LogBase&) { return -1; }
    // Null after a failure. The size is the server's word, or -1.
    virtual _zvOutput* open(int64_t expectedSize, LogBase& log) = 0;
    // After every open that succeeded. Answers whether the download, and now the target too, are complete.
    virtual bool close(bool complete, LogBase&) { return complete; }
};

// The caller's output. The buffer behind it, if one is named, gets room for what is announced.
class FtpOutputTarget : public FtpDownloadTarget {
  public:
    explicit FtpOutputTarget(_zvOutput& output, DataBuffer* reserveIn = nullptr)
        : m_output(output), m_reserveIn(reserveIn) {}
    _zvOutput* open(int64_t expectedSize, LogBase& log) override;

  private:
    _zvOutput& m_output;
    DataBuffer* m_reserveIn;
};

// A file whose path the application has chosen. A failure leaves what has come beside it, so that it can be resumed.
class FtpFileTarget : public FtpDownloadTarget {
  public:
    FtpFileTarget(const XString& path, const char* source) : m_file(path, source) { m_path.copyFromX(path); }

    // Whether a file can be there, which is known before the server is asked. Nothing changes.
    bool hasPlace(LogBase& log) const;
    int64_t resumeAt(LogBase& log) override;
    _zvOutput* open(int64_t expectedSize, LogBase& log) override;
    bool close(bool complete, LogBase& log) override { return m_file.finish(complete, log); }
    void noteEarlyEnd() { m_file.noteEarlyEnd(); }

    // What the server says of the file; the size only for who resumes.
    int64_t size = -1, modified = 0;

  private:
    XString m_path;
    PartOutput m_file;
    int64_t m_offset = -1;
};

// A file whose name the server has chosen. What has that name stays until the new file is complete.
class FtpEnclosedTarget : public FtpDownloadTarget {
  public:
    FtpEnclosedTarget(EnclosedDir& dir, const char* name) : m_file(dir, name) {}

    _zvOutput* open(int64_t, LogBase& log) override { return m_file.createForDownload(log); }
    bool close(bool complete, LogBase& log) override { return m_file.close(complete, log); }
    bool wasRefused() const { return m_file.wasRefused(); }

  private:
    EnclosedOutput m_file;
};
