#pragma once

#include <cstdint>

// The header of an entry as it stands in an archive, in front of the entry's data. A text that fills its field has no
// zero byte behind it. Numbers are octal digits; one that needs more of them than there are is binary, most significant
// byte first, with the top bit of the field set.
struct TarBlock {
    char name[100];
    char mode[8];
    char uid[8];
    char gid[8];
    char size[12];
    char mtime[12];
    char chksum[8];
    char typeflag;
    char linkname[100];
    char magic[6];
    char version[2];
    char uname[32];
    char gname[32];
    char devmajor[8];
    char devminor[8];
    char prefix[155];
    char padding[12];

    enum Type : char {
        kFile = '0',
        kHardLink = '1',
        kSymbolicLink = '2',
        kCharacterDevice = '3',
        kBlockDevice = '4',
        kDirectory = '5',
        kPipe = '6',
        kSparse = 'S',
        // These have the data for the header that follows.
        kLongName = 'L',
        kLongLink = 'K',
        kPax = 'x',
        kOldPax = 'X',
        // These tell of the archive, or have rights and the like for the next entry that we don't keep.
        kPaxForAll = 'g',
        kVolumeLabel = 'V',
        kAccessList = 'A'
    };

    // The sum of all bytes, with blanks in the place of the sum itself.
    int computeHeaderChecksum() const;
    // Old archivers added the bytes as signed numbers.
    bool hasChecksum(unsigned int sum) const;
    bool hasOwnChecksum() const;  // the one that it holds
    void setChecksum();

    static void putNumber(char* field, unsigned int width, uint64_t value);
    // False when it is neither, or doesn't fit.
    static bool getNumber(const char* field, unsigned int width, int64_t& value);
    static bool getBase256(const char* field, unsigned int width, int64_t& value);
    static void numToBase256(int64_t value, char* field, unsigned int width);
};

static_assert(sizeof(TarBlock) == 512, "a block has 512 bytes");

// How many zero bytes follow data of that size.
inline unsigned int tarPadding(uint64_t size) { return static_cast<unsigned int>(-size % sizeof(TarBlock)); }
