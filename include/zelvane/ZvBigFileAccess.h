#pragma once

#include "zelvane/ZvObject.h"

class MemoryData;
class ZvByteData;

// Reads pieces of a file of any size.
class ZV_API ZvBigFileAccess : public ZvObject {
  public:
    ZvBigFileAccess();
    ZvBigFileAccess(const ZvBigFileAccess&) = delete;
    ZvBigFileAccess& operator=(const ZvBigFileAccess&) = delete;
    ~ZvBigFileAccess() override;

    bool openFile(const char* utf8Path);
    int64_t fileSize() const;
    // Appends size bytes; false, with out unchanged, when the file has fewer from there on.
    bool readBytes(int64_t offset, int size, ZvByteData& out);
    // For good: the object can't open another file.
    bool closeFile();

  private:
    MemoryData* m_file = nullptr;  // owned
};
