#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvOutput.h"

// Makes a message fit for the DATA command, on its way to another sink: nothing in it can pass for the end of data.
//
// A dot at the start of a line is doubled. Some servers take a lone CR or LF for a line end, too, so before a dot it
// becomes CR LF. All other bytes pass as they are. After one failed write it stays failed.
class SmtpDataWriter : public _zvOutput {
  public:
    explicit SmtpDataWriter(_zvOutput& target) : m_target(target) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    // Passes on what is still held, with the text behind it.
    bool finish(const char* ending, _zvIoParams& params, LogBase& log);
    // The same with the end of data, behind a line end that the message may have already.
    bool finishData(_zvIoParams& params, LogBase& log);

  private:
    void endLine();
    void pass(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    void emit(const void* data, unsigned int n, _zvIoParams& params, LogBase& log);

    _zvOutput& m_target;
    DataBuffer m_pending;  // always has the last byte, before which a CR may have to go
    char m_beforeLast = '\r', m_last = '\n';
};
