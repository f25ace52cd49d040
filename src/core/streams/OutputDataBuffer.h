#pragma once

#include "core/streams/_zvOutput.h"
#include "core/strings/XString.h"

class OutputFile;

// Appends to the caller's buffer, which must outlive the sink. After a seek backwards it overwrites in place. On
// request the content moves to a file once it would grow past a size.
class OutputDataBuffer : public _zvOutput {
  public:
    explicit OutputDataBuffer(DataBuffer* target = nullptr);
    ~OutputDataBuffer() override;

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool seekToEnd(LogBase& log) override;
    bool fseekAbsolute64(long long pos, LogBase& log) override;
    long long ftell64() override;
    bool resetOutput(LogBase& log) override;
    unsigned char* _roomInPlace(unsigned int least, unsigned int wanted, unsigned int& room, LogBase& log) override;

    void setReroute(unsigned int size, const char* pathUtf8);
    bool wasRerouted() const { return m_file != nullptr; }
    void closeRerouted();  // sets m_failed when the last bytes could not be written

    // Room for a body whose length is known beforehand.
    bool ensureBuffer(unsigned int n);
    bool getDataAlreadyWritten(DataBuffer& out);
    DataBuffer* getBuffer_BECAREFUL();
    // The place of the next write stays as it is.
    void setBuffer_BECAREFUL(DataBuffer* target);

  private:
    DataBuffer* target();
    bool reroute(_zvIoParams& params, LogBase& log);
    bool grow(unsigned int n, LogBase& log);

    DataBuffer* m_target;
    unsigned int m_index = 0;  // where the next write goes
    bool m_allocationFailed = false;
    unsigned int m_rerouteSize = 0;  // 0: never
    XString m_reroutePath;
    OutputFile* m_file = nullptr;  // owned; takes everything once it is there
    bool m_rerouteFailed = false;
};
