#pragma once

#include "archive/tar/TarBlock.h"
#include "core/strings/StringBuffer.h"

class LogBase;

// What the header of an entry tells. Texts are in the archive's charset.
class TarHeader {
  public:
    // A block without anything in it ends the archive. Checksums may be wrong, which the log mentions.
    bool parseFromMemory(const TarBlock& block, bool& endOfArchive, LogBase& log);

    // Appends an element that describes the entry. The content is that of a block which extends the next one, or null.
    bool toXmlEntry(StringBuffer& out, const char* content, const char* charset) const;
    // The fields as they stand in the block, in quoted-printable.
    static void getFieldsQP(const TarBlock& block, StringBuffer& out);
    static void debugLogTarHeader(const TarBlock& block, LogBase& log);

    // Whether the data belong to the header of the next entry.
    bool isExtension() const {
        return typeflag == TarBlock::kLongName || typeflag == TarBlock::kLongLink || typeflag == TarBlock::kPax ||
               typeflag == TarBlock::kOldPax || isPassedOver();
    }
    bool isPassedOver() const {
        return typeflag == TarBlock::kPaxForAll || typeflag == TarBlock::kVolumeLabel ||
               typeflag == TarBlock::kAccessList;
    }
    // Old archives know no directories, and have files with such names instead.
    bool isDirectory() const {
        return typeflag == TarBlock::kDirectory || (!typeflag && size == 0 && fullPath.lastChar() == '/');
    }
    bool isLinkOrDevice() const {
        return typeflag == TarBlock::kHardLink || typeflag == TarBlock::kSymbolicLink || typeflag == TarBlock::kPipe ||
               typeflag == TarBlock::kCharacterDevice || typeflag == TarBlock::kBlockDevice;
    }

    // The name is the end of the path when the rest stands in the prefix; both are empty when the path comes from
    // elsewhere.
    StringBuffer name;
    StringBuffer prefix;
    StringBuffer fullPath;
    unsigned int mode = 0;
    unsigned int uid = 0;
    unsigned int gid = 0;
    int64_t size = 0;
    unsigned int mtime = 0;  // Unix time
    char typeflag = 0;
    bool isChecksumRight = true;
    bool isSparse = false;  // the data lack the file's holes, and say where they are
    char magic[sizeof(TarBlock::magic) + 1] = "";
    char version[sizeof(TarBlock::version) + 1] = "";
    StringBuffer linkname;
    StringBuffer uname;
    StringBuffer gname;
};
