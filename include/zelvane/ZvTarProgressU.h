#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of TAR archives, beside those of every operation.
class ZV_API ZvTarProgressU : public ZvBaseProgressU {
  public:
    ~ZvTarProgressU() override;

    // An entry is about to be written, or to be extracted from an uncompressed archive. A file that isn't skipped must
    // stay until it is in the archive.
    virtual void NextTarFile(const uint16_t* /*path*/, int64_t /*size*/, bool /*isDirectory*/, bool* /*skip*/) {}
};
