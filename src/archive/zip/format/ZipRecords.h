#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The fixed parts of the records of a ZIP archive. Names, extra fields and comments follow them. Sizes and offsets have
// 64 bits in memory; one that is too large for its field is packed as all ones, and stands in a zip64 block.
namespace Zip {

constexpr uint32_t kAllOnes32 = 0xFFFFFFFF;
constexpr uint16_t kAllOnes16 = 0xFFFF;

enum Method : uint16_t {
    kStored = 0,
    kShrunk = 1,
    kImploded = 6,
    kDeflated = 8,
    kDeflated64 = 9,
    kBzip2 = 12,
    kLzma = 14,
    kPpmd = 98,
    kAesMethod = 99
};
enum Flag : uint16_t {
    kEncrypted = 1,
    kLargeWindow = 2,
    kLiteralTree = 4,
    kHasDescriptor = 8,
    kStrongEncryption = 0x40,
    kUtf8 = 0x800
};
enum BlockId : uint16_t {
    kZip64Block = 1,
    kNtfsBlock = 0x000A,  // times, as the next two
    kUtcBlock = 0x5455,
    kOldUnixBlock = 0x5855,
    kUnicodePathBlock = 0x7075,
    kUnixOwnerBlock = 0x7875,
    kAesBlock = 0x9901
};
enum Encryption { kNoEncryption = 0, kAes = 4, kTraditional = 5 };
struct Protection {
    int kind = kNoEncryption, keyLength = 128;
};
constexpr uint16_t kText = 1;  // of the internal attributes
constexpr uint32_t kReadOnlyAttribute = 0x01, kHiddenAttribute = 0x02, kSystemAttribute = 0x04;
constexpr uint32_t kDirectoryAttribute = 0x10, kArchiveAttribute = 0x20;
constexpr uint32_t kUnixFile = 0100000,
                   kUnixDirectory = 040000;  // in the upper half of the attributes, with the rights
constexpr uint16_t kMadeByUnix = 3 << 8, kMadeByMac = 19 << 8;
constexpr uint16_t kZip64Version = 45;
constexpr int kUtf8CodePage = 65001;

// Little-endian numbers of `size` bytes.
uint64_t number(const void* at, int size);
void append(std::string& out, uint64_t value, int size);

void appendBlock(std::string& extra, uint16_t id, std::string_view data);
// Takes the first block off an extra field. False at the end, and at a block that is cut off.
bool nextBlock(std::string_view& extra, uint16_t& id, std::string_view& data);
std::string block(std::string_view extra, uint16_t id);  // its data; empty when there is none
std::string withoutBlock(std::string_view extra, uint16_t id);

bool isUtf8(std::string_view text);
std::string withSlashes(std::string path);  // in place of every '\'
// Appends a path's parts without "." and "..", which takes the part before it away. False when there is none.
bool appendResolved(std::string_view path, std::string& out);

}  // namespace Zip

// What stands in front of an entry's data.
struct ZVZ_FileHeader2 {
    static constexpr unsigned int kSize = 30;
    void UnpackFromMemory(const void* at);
    void PackToDb(std::string& out) const;
    bool needsZip64() const { return compressedSize >= Zip::kAllOnes32 || size >= Zip::kAllOnes32; }

    uint16_t versionNeeded = 0, flags = 0, method = 0, time = 0, date = 0;
    uint16_t nameLength = 0, extraLength = 0;
    uint32_t crc = 0;
    uint64_t compressedSize = 0, size = 0;

  protected:
    void unpackFields(const unsigned char* at);
    void packFields(std::string& out, bool bothSizesInBlock) const;
};

// An entry's record in the central directory: the same fields, and some more.
struct ZVZ_DirectoryEntry2 : ZVZ_FileHeader2 {
    static constexpr unsigned int kSize = 46;
    static constexpr uint32_t kSignature = 0x02014B50;
    void UnpackFromMemory(const void* at);
    void PackToDb(std::string& out) const;
    void addZip64(std::string& extra) const;  // nothing when all values fit
    bool takeZip64(std::string_view block);   // false when a value is missing, or can't be true

    bool isMadeOnUnix() const {
        const int system = versionMadeBy & 0xFF00;
        return system == Zip::kMadeByUnix || system == Zip::kMadeByMac;
    }
    // The rights of a file, as on Unix; 0 when the archive doesn't have them.
    uint32_t unixRights() const { return isMadeOnUnix() ? externalAttributes >> 16 & 0777 : 0; }
    bool isLink() const { return isMadeOnUnix() && (externalAttributes >> 16 & 0170000) == 0120000; }

    uint16_t versionMadeBy = 0, commentLength = 0, internalAttributes = 0;
    uint32_t externalAttributes = 0;
    uint64_t localHeaderOffset = 0;
};

// What the last records of an archive say.
struct ZVZ_EndOfDir2 {
    static constexpr unsigned int kSize = 22, kLocatorSize = 20, kZip64Size = 56;
    static constexpr uint32_t kSignature = 0x06054B50, kLocatorSignature = 0x07064B50, kZip64Signature = 0x06064B50;
    void UnpackFromMemory(const void* at);
    void takeZip64(const void* record);
    // With the zip64 record and its locator in front where those are needed or wanted, and the comment behind.
    void PackToDb(std::string& out, std::string_view comment) const;

    uint64_t numEntries = 0, directorySize = 0, directoryOffset = 0;
    uint16_t commentLength = 0, version = Zip::kZip64Version;
    uint16_t part = 0;  // of an archive that is split into several files
    bool isZip64 = false;
};
