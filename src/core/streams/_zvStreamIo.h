#pragma once

#include "core/base/RefCountedObject.h"

class DataBuffer;
class LogBase;
class _zvIoParams;

// A two-way byte stream that the stream object can write to or read from.
class _zvStreamIo : public RefCountedObject {
  public:
    virtual bool sio_writeBytes(const unsigned char* data, unsigned int n, unsigned int waitMs, _zvIoParams& params,
                                LogBase& log);
    virtual bool sio_canWrite() { return true; }
    virtual bool sio_receiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, _zvIoParams& params,
                                  LogBase& log);
    virtual bool sio_canRead() { return true; }
    virtual bool sio_dataAvailable() { return false; }
    virtual bool sio_atEof() { return true; }
    virtual bool sio_isConnected() { return true; }
    virtual long long sio_getSourceSize() { return -1; }  // it has no size
    virtual void sio_close(LogBase& log);
};
