#pragma once

#include <optional>

#include "archive/zip/format/ZipRecords.h"

// What the central directory says about an entry. Its texts point into the directory's bytes.
struct ZipEntryInfo {
    // Takes the first record off the bytes. False when they don't begin with a whole one.
    bool loadCentralDirInfo(std::string_view& directory);

    bool isNameGuessed() const { return unicodePath.empty() && !(record.flags & Zip::kUtf8) && !Zip::isUtf8(rawName); }
    bool isAes() const { return keyBits != 0; }
    bool isTraditional() const {
        return (record.flags & (Zip::kEncrypted | Zip::kStrongEncryption)) == Zip::kEncrypted &&
               record.method != Zip::kAesMethod;
    }

    Zip::Protection protection() const {
        Zip::Protection found;
        if (isTraditional()) found.kind = Zip::kTraditional;
        if (record.method == Zip::kAesMethod) found.kind = Zip::kAes;
        if (isAes()) found.keyLength = keyBits;
        return found;
    }

    ZVZ_DirectoryEntry2 record;
    std::string_view rawName, extra, comment, unicodePath;
    uint16_t actualMethod = 0;
    uint16_t keyBits = 0;
    std::optional<int64_t> utcSeconds;  // when it was changed; the record has local time
    bool hasCrc = true;
    bool isSound = false;  // its sizes and its offset are known

  private:
    void parseExtraCentralDirFields();
};
