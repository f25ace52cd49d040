#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of HTTP requests, beside those of every operation.
class ZV_API ZvHttpProgressU : public ZvBaseProgressU {
  public:
    ~ZvHttpProgressU() override;

    // Set abort to refuse the redirect.
    virtual void HttpRedirect(const uint16_t* /*oldUrl*/, const uint16_t* /*newUrl*/, bool* /*abort*/) {}
    // The response's length isn't known beforehand.
    virtual void HttpChunked() {}
    virtual void HttpBeginReceive() {}
    virtual void HttpEndReceive(bool /*success*/) {}
    virtual void HttpBeginSend() {}
    virtual void HttpEndSend(bool /*success*/) {}
    virtual void ReceiveRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
    virtual void SendRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
};
