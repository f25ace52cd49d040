#pragma once

#include "core/strings/StringBuffer.h"

class LogBase;
class TarHeader;

// What blocks in front of a header tell of its entry where the header has no room: long names in archives of GNU tar,
// and the records of the pax format.
class TarExtension {
  public:
    static constexpr int64_t kMaxSize = 100000;  // of such a block's data

    void clear() {
        if (!m_isEmpty) *this = TarExtension();
    }
    void addLongName(const char* path, bool isLink);
    void parsePaxExtendedHeader(const char* records, unsigned int n, LogBase& log);
    // What is told here goes before what the header says itself.
    void complete(TarHeader& header) const;

    bool m_isEmpty = true;
    bool m_isSparse = false;  // the data lack the file's holes, and say where they are

  private:
    void addPaxValue(const StringBuffer& name, const StringBuffer& value);

    StringBuffer m_path;
    StringBuffer m_sparseName;  // where the path is only a stand-in
    StringBuffer m_linkpath;
    StringBuffer m_uname;
    StringBuffer m_gname;
    int64_t m_size = -1;  // numbers that aren't told are negative
    int64_t m_uid = -1;
    int64_t m_gid = -1;
};
