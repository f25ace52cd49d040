#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"

// A file for a format or protocol that tells the size in front of the content. One that claims to be empty, as pipes
// and the files of /proc do, is read into memory to find out.
class SizedFile {
  public:
    // The file must be open, and outlive this object.
    bool measure(_zvFileDataSource& file, LogBase& log);

    int64_t size() const { return m_size; }
    _zvDataSource& source() { return *m_source; }
    // For who can't keep the file open: true for one that has been read.
    bool takeContent(DataBuffer& out);

  private:
    int64_t m_size = 0;
    DataBuffer m_content;
    _zvMemoryDataSource m_memory;
    _zvDataSource* m_source = &m_memory;
};
