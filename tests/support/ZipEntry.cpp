/*
 * Puts together and takes apart a zip archive with a single entry, byte by byte. One constructor
 * computes checksum and size from the content, the other reads them from the local header at the
 * archive's start. The way back writes local header, stream, directory and end record in one
 * string.
 */
#include "support/ZipEntry.h"

#include "core/streams/ZipCRC.h"

// Lowest byte first, as zip wants it: number(63, 2) gives the bytes 3F 00.
static std::string number(unsigned int value, int bytes) {
    std::string s;
    for (int i = 0; i < bytes; ++i) s += static_cast<char>(value >> (8 * i));
    return s;
}

static unsigned int numberAt(const std::string& s, size_t at, int bytes) {
    unsigned int value = 0;
    // Goes from the highest byte down, so 3F 00 becomes 63 again; at() throws when the archive is
    // too short.
    for (int i = bytes - 1; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(s.at(at + i));
    return value;
}

ZipEntry::ZipEntry(int method, int flags, const std::string& stream, const std::string& content)
    : method(method),
      flags(flags),
      stream(stream),
      crc(ZipCRC::getCRC(content.data(), static_cast<unsigned int>(content.size()))),
      size(static_cast<unsigned int>(content.size())) {}

// The stream lies behind 30 fixed bytes, the name and the extra field, whose lengths stand at 26
// and 28.
ZipEntry::ZipEntry(const std::string& archive)
    : method(static_cast<int>(numberAt(archive, 8, 2))),
      flags(static_cast<int>(numberAt(archive, 6, 2))),
      stream(archive.substr(30 + numberAt(archive, 26, 2) + numberAt(archive, 28, 2), numberAt(archive, 18, 4))),
      crc(numberAt(archive, 14, 4)),
      size(numberAt(archive, 22, 4)) {}

std::string ZipEntry::archive() const {
    const std::string name = "data", version = number(63, 2),
                      common = version + number(flags, 2) + number(method, 2) + number(0x00210000, 4) + number(crc, 4) +
                               number(static_cast<unsigned int>(stream.size()), 4) + number(size, 4) +
                               number(static_cast<unsigned int>(name.size()), 2) + number(0, 2);
    const std::string local = "PK\3\4" + common + name + stream;
    // The 14 zero bytes end with the local header's offset, 0 because the entry comes first.
    const std::string directory = "PK\1\2" + version + common + std::string(14, '\0') + name;
    return local + directory + "PK\5\6" + number(0, 4) + number(1, 2) + number(1, 2) +
           number(static_cast<unsigned int>(directory.size()), 4) + number(static_cast<unsigned int>(local.size()), 4) +
           number(0, 2);
}
