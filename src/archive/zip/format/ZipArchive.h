#pragma once

#include <string_view>
#include <vector>

#include "archive/zip/format/ZipEntryInfo.h"
#include "core/buffers/DataBuffer.h"
#include "core/streams/MemoryData.h"

class _zvIoParams;
class _zvOutput;

// An opened archive: its bytes, which stay where they are, and its central directory, which is read once.
class ZipArchive {
  public:
    bool openFile(const char* path, LogBase& log) { return m_bytes.setDataFromFileUtf8(path, log); }
    bool mayBeRead();  // false while another program has locked the opened file
    bool openCopyOf(const void* data, unsigned int n, LogBase& log);
    // After a failure, entries() has those in front of the damage.
    bool readDirectory(LogBase& log);

    const std::vector<ZipEntryInfo>& entries() const { return m_entries; }  // they stay where they are
    const ZVZ_EndOfDir2& end() const { return m_end; }
    const std::string& comment() const { return m_comment; }
    std::string_view directory() const { return m_records; }
    bool hasUnread() const { return m_hasUnread; }  // content, since readDirectory failed
    bool isUnchanged();                             // whether its file still is as it was when the directory was read
    bool isDirectoryInPlace() const { return m_numAhead == 0 && fits(m_end, m_endOffset); }
    // What stands in front of the entries, such as a program that extracts them.
    bool copyStub(_zvOutput& output, _zvIoParams& params, LogBase& log);
    MemoryData& bytes() { return m_bytes; }
    bool read(uint64_t offset, uint64_t n, DataBuffer& out, LogBase& log);  // appends

    struct LocalHeader {
        ZVZ_FileHeader2 fields;
        uint64_t dataOffset = 0;
    };
    // Fails for an entry that shares bytes with another one: that is how a small archive unpacks to terabytes.
    bool loadLocalFileHeader(const ZipEntryInfo& entry, LocalHeader& header, LogBase& log);

    // `codePage` is that of texts which aren't marked as UTF-8. For one of DOS or UTF-8 it is checked whether they are
    // rather in that of Windows: all of an archive's texts together decide, since one alone tells little. Where the
    // application has chosen that of DOS, only texts count that can't be in it.
    std::string getPathUtf8(const ZipEntryInfo& entry, int codePage, bool isChosen);
    std::string toUtf8(const ZipEntryInfo& entry, std::string_view text, int codePage, bool isChosen);

  private:
    static bool fits(const ZVZ_EndOfDir2& end, uint64_t endOffset);
    bool beginsWithEntry();
    int findEnd(const DataBuffer& tail, uint64_t tailOffset);
    bool locateDirectory();
    bool getCentralDirLocations(LogBase& log);
    bool readEntries(LogBase& log);
    bool isAt(uint64_t offset, std::string_view signature);
    bool isSplit();
    void logWhatItIs(LogBase& log);
    bool readEnd(uint64_t offset, const unsigned char* record, LogBase& log);
    uint64_t limitOf(uint64_t localHeaderOffset);
    int checkFixPathCodePage(int codePage, bool isChosen);

    DataBuffer m_copy;
    MemoryData m_bytes;
    ZVZ_EndOfDir2 m_end;
    bool m_hasUnread = false;
    int64_t m_size = 0;        // of the file, when the directory was read
    uint64_t m_endOffset = 0;  // of the first of the records that end the archive
    uint64_t m_numAhead = 0;   // bytes in front that its offsets don't count
    std::string m_comment;
    DataBuffer m_directory;
    std::string_view m_records;
    std::vector<ZipEntryInfo> m_entries;
    std::vector<uint64_t> m_sortedOffsets;  // made when the first data are wanted
    struct Lead {
        int letters = 0, texts = 0;
    };
    std::optional<Lead> m_windowsLead;  // over those of DOS; counted when the first text is wanted
};
