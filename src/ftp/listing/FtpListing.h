#pragma once

#include <cstdint>
#include <string_view>

#include "core/buffers/DataBuffer.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"

// What a listing says of one name, besides its texts.
struct FtpEntry {
    int64_t size = 0;              // -1 where the listing says that it isn't known
    ZelvaneFileTime lastModified;  // stands for the last access, too
    ZelvaneFileTime created;
    bool hasTime = false;
    bool isDirectory = false;
    bool isSymlink = false;
    bool isSizeSure = true;  // false where the server may know a better one
    bool typeKnown = true;   // false where only trying to enter it tells whether it is a directory

    // As MLSD lists it. Others have the server's clock, and some count the size in blocks.
    bool isExact() const { return hasTime && !lastModified.m_unknownZone; }
};

// The entries of one directory listing, in the server's order. Texts are UTF-8, and stay valid until the listing
// changes. Names are as NameBytes.h has them, so that each leads back to the bytes that the server gave.
class FtpListing {
  public:
    enum Format {
        kUnix = 0,  // also when nothing was recognised
        kType1 = 1,
        kNetware = 2,
        kOpenVms = 3,
        kConnectEnterprise = 4,
        kEdi = 5,
        kAs400 = 6,
        kGxs = 7,
        kMvs = 8,
        kEnterpriseGateway = 9,
        kU1 = 10,
        kMvsZos = 12,
        kCway = 13,
        kTandemOrGlobalExchange = 14,
        kOnePathPerLine = 15,
        kTypeAndName = 16,
        kMlsd = 100,
        kNlst = 101,
    };
    enum Field { kName, kPermType, kPermissions, kOwner, kGroup, kNumFields };
    struct Texts {
        std::string_view name, permType, permissions, owner, group;
    };

    int size() const { return static_cast<int>(m_records.getSize() / sizeof(Record)); }
    const FtpEntry* entry(int index) const { return record(index) ? &record(index)->entry : nullptr; }
    const char* text(int index, Field field) const;  // null beyond the ends
    const char* name(int index) const { return text(index, kName); }

    bool contains(const char* name) const;  // exactly that name

    // The entry of exactly that name, else the first that has it in another case or with its accents written otherwise;
    // or -1.
    int dirHashLookup(const char* name);
    // The file, or the directory, that has exactly that name, else the first that has it but for the accents; or -1.
    int findFilenameUtf8(const char* name, bool directory = false);

    // What is added from now on are bytes of this charset. At first they are texts.
    void readIn(const char* charset) { m_charset.setString(charset); }
    StringBuffer read(std::string_view bytes) const;
    void add(const FtpEntry& entry, const Texts& texts);
    bool isIncomplete() const { return m_records.isIncomplete() || m_texts.isIncomplete(); }  // memory was short
    void settleType(int index, bool isDirectory);
    void clear();
    void take(FtpListing& other);
    void keepOnly(const _zvHashMap& names);

    Format m_format = kUnix;

  private:
    struct Record {
        FtpEntry entry;
        unsigned int offsets[kNumFields];
    };

    const Record* record(int index) const;
    void addToDirHash(int index);

    StringBuffer m_charset;
    DataBuffer m_records;
    DataBuffer m_texts;
    _zvHashMap m_dirHash;  // catches up with the entries when somebody looks a name up
    int m_numHashed = 0;
};

// Whether a name is "." or "..".
inline bool isDotName(std::string_view name) { return name == "." || name == ".."; }
