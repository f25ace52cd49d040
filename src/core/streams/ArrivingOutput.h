#pragma once

#include "core/streams/OutputFile.h"
#include "core/strings/StringBuffer.h"

// The file of a download that can be resumed. An old one of its name goes when the first bytes come; from then on the
// new one keeps what it has.
class ArrivingOutput : public OutputFile {
  public:
    explicit ArrivingOutput(const char* path) : OutputFile(path), m_target(path) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override {
        return n == 0 || (begin(log) && OutputFile::_writeBytes(data, n, params, log));
    }
    // Before it is closed after a success, which may have brought no bytes.
    bool begin(LogBase& log) { return m_isBegun || (m_isBegun = createFileUtf8_CAREFUL(m_target.getString(), log)); }
    bool isBegun() const { return m_isBegun; }

  private:
    const StringBuffer m_target;
    bool m_isBegun = false;
};
