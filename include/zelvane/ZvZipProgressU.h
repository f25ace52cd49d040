#pragma once

#include "zelvane/ZvBaseProgressU.h"

// The events of ZIP archives, beside those of every operation.
class ZV_API ZvZipProgressU : public ZvBaseProgressU {
  public:
    ~ZvZipProgressU() override;

    // ---- Adding to the object ----
    virtual void ToBeAdded(const uint16_t* /*path*/, int64_t /*fileSize*/, bool* /*exclude*/) {}
    virtual void DirToBeAdded(const uint16_t* /*path*/, bool* /*exclude*/) {}
    virtual void FileAdded(const uint16_t* /*path*/, int64_t /*fileSize*/, bool* /*abort*/) {}
    // ---- Writing the archive ----
    virtual void ToBeZipped(const uint16_t* /*path*/, int64_t /*fileSize*/, bool* /*exclude*/) {}
    virtual void FileZipped(const uint16_t* /*path*/, int64_t /*fileSize*/, int64_t /*compressedSize*/,
                            bool* /*abort*/) {}
    // ---- Extracting ----
    virtual void ToBeUnzipped(const uint16_t* /*path*/, int64_t /*compressedSize*/, int64_t /*fileSize*/,
                              bool /*isDirectory*/, bool* /*exclude*/) {}
    virtual void FileUnzipped(const uint16_t* /*path*/, int64_t /*compressedSize*/, int64_t /*fileSize*/,
                              bool /*isDirectory*/, bool* /*abort*/) {}
    // Left out because the file on disk is newer, or may not be replaced.
    virtual void SkippedForUnzip(const uint16_t* /*path*/, int64_t /*compressedSize*/, int64_t /*fileSize*/,
                                 bool /*isDirectory*/) {}

    // ---- Around each of the three ----
    virtual void AddFilesBegin() {}
    virtual void AddFilesEnd() {}
    virtual void WriteZipBegin() {}
    virtual void WriteZipEnd() {}
    virtual void UnzipBegin() {}
    virtual void UnzipEnd() {}
};
