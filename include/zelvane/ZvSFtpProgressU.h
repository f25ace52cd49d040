#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of SFTP transfers, beside those of every operation.
class ZV_API ZvSFtpProgressU : public ZvBaseProgressU {
  public:
    ~ZvSFtpProgressU() override;

    virtual void UploadRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
    virtual void DownloadRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
};
