#pragma once

#include <memory>
#include <optional>
#include <string>

#include "archive/zip/format/ZipRecords.h"
#include "core/platform/Portable.h"

class DataBuffer;
class LogBase;
class ZelvaneSysTime;
class ZipEntryWriter;
class ZipSystem;
class _zvIoParams;
class _zvOutput;
struct ZipEntryInfo;

// An entry of an archive: one that was read (ZipEntryMapped), a file or directory that is to be added (ZipEntryFile),
// or bytes in memory (ZipEntryData). Its ZipSystem owns it, and that one's lock guards it.
class ZipEntryBase {
  public:
    enum Kind { kMapped = 0, kFile = 1, kData = 2, kDirectory = 4 };  // applications see these numbers
    enum Outcome { kWritten, kFailed, kNotFound, kAccessDenied };
    struct DosTime {
        static DosTime of(const ZelvaneSysTime& time);
        static DosTime now();
        void toLocal(ZelvaneSysTime& out) const;
        unsigned short date = 0, time = 0;
    };

    virtual ~ZipEntryBase() = default;

    Kind kind() const { return m_kind; }
    unsigned int getEntryId() const { return m_id; }
    void copyFrom(const ZipEntryBase& other);  // all but the content, its time and what follows from it

    std::string _get_FileNameUtf8() const { return path(); }
    // The name below the directory that it is extracted to, without "." and "..". False when it climbs out.
    bool getPathWithin(bool isFlat, std::string& within) const;
    virtual std::string rawName() const { return m_name.value_or(""); }
    void put_FileName(const char* name);
    virtual std::string _get_Comment() const { return m_comment.value_or(""); }
    void _put_Comment(const char* comment) { m_comment = comment; }
    DosTime dosTime() const { return m_time ? *m_time : ownTime(); }
    void _put_LocalFileDateTime(const ZelvaneSysTime& time) { m_time = DosTime::of(time); }

    virtual const ZipEntryInfo* info() const { return nullptr; }
    virtual DataBuffer* getEntryDataBuffer() { return nullptr; }
    virtual bool isReadFrom(const char* /*path*/) const { return false; }  // when it is written
    virtual bool _get_IsDirectory() const { return false; }
    Zip::Protection protection() const;  // of an entry that is written anew
    virtual uint64_t _get_UncompressedLength64() const = 0;
    uint64_t _get_CompressedLength64() const;
    int _get_CompressionLevel() const;
    int _get_CompressionMethod() const;
    std::optional<bool> textFlag() const;

    // Writes the content. After a failure the output may have had bytes, also wrong ones.
    virtual bool _inflateToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) = 0;
    // Appends the content; after a failure the buffer is as it was.
    bool inflateToDb(DataBuffer& out, _zvIoParams& params, LogBase& log);
    virtual Outcome _zipFileHeaderAndData(ZipEntryWriter& writer, LogBase& log) = 0;

    // For new entries; those of an opened archive are copied as they are.
    int m_level = 6;
    int m_method = Zip::kDeflated;
    std::optional<bool> m_textFlag;
    // As the central record has them: whose attributes they are, and in the upper half the rights of Unix.
    uint16_t m_madeBy = kIsWindows ? 0 : Zip::kMadeByUnix;
    uint32_t m_attributes = attributes(128, Zip::kUnixFile | 0644);
    // Of the entry whose content this one replaces.
    struct Former {
        std::string owner;        // a block for the extra fields
        std::string guessedName;  // the bytes that the name was read from, when their code page isn't sure
        Zip::Protection protection;
    };
    std::unique_ptr<Former> m_former;

  protected:
    ZipEntryBase(ZipSystem& system, Kind kind);
    static uint32_t attributes(uint32_t dos, uint32_t unixMode) { return dos | (kIsWindows ? 0 : unixMode << 16); }
    virtual std::string path() const { return rawName(); }
    virtual DosTime ownTime() const { return DosTime::now(); }

    ZipSystem& m_system;
    std::optional<std::string> m_name, m_comment;
    std::optional<DosTime> m_time;

  private:
    const Kind m_kind;
    unsigned int m_id;
};
