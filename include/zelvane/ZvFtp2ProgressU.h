#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of FTP transfers, beside those of every operation.
class ZV_API ZvFtp2ProgressU : public ZvBaseProgressU {
  public:
    ~ZvFtp2ProgressU() override;

    // From GetFile, these two get the local path.
    virtual void BeginDownloadFile(const uint16_t* /*remotePath*/, bool* /*skip*/) {}
    virtual void EndDownloadFile(const uint16_t* /*remotePath*/, int64_t /*byteCount*/) {}
    virtual void VerifyDownloadDir(const uint16_t* /*remotePath*/, bool* /*skip*/) {}
    virtual void BeginUploadFile(const uint16_t* /*localPath*/, bool* /*skip*/) {}
    virtual void EndUploadFile(const uint16_t* /*localPath*/, int64_t /*byteCount*/) {}
    // From CreatePlan, this one gets the local path.
    virtual void VerifyUploadDir(const uint16_t* /*remotePath*/, bool* /*skip*/) {}
    virtual void VerifyDeleteDir(const uint16_t* /*remotePath*/, bool* /*skip*/) {}
    virtual void VerifyDeleteFile(const uint16_t* /*remotePath*/, bool* /*skip*/) {}
    virtual void UploadRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
    virtual void DownloadRate(int64_t /*byteCount*/, uint32_t /*bytesPerSec*/) {}
};
