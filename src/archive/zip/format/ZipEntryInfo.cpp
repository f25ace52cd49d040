/*
 * Reads the entries of a ZIP archive's central directory, one record at a time. loadCentralDirInfo
 * unpacks the fixed part, cuts out the texts behind it, and then lets the blocks of the extra
 * field refine what the record says. Fields that a block sets aren't reset first, so each record
 * needs a fresh object.
 */
#include "archive/zip/format/ZipEntryInfo.h"

#include <algorithm>

#include "core/streams/ZipCRC.h"

using namespace Zip;

bool ZipEntryInfo::loadCentralDirInfo(std::string_view& directory) {
    if (directory.size() < record.kSize || number(directory.data(), 4) != record.kSignature) return false;
    record.UnpackFromMemory(directory.data());
    const size_t size = record.kSize + record.nameLength + record.extraLength + record.commentLength;
    // The caller's view moves only after this check, so on false it still begins with the same
    // record.
    if (size > directory.size()) return false;
    rawName = directory.substr(record.kSize, record.nameLength);
    extra = directory.substr(record.kSize + record.nameLength, record.extraLength);
    comment = directory.substr(size - record.commentLength, record.commentLength);
    directory.remove_prefix(size);
    parseExtraCentralDirFields();
    return true;
}

void ZipEntryInfo::parseExtraCentralDirFields() {
    actualMethod = record.method;
    std::string_view rest = extra, data, zip64;
    for (uint16_t id; nextBlock(rest, id, data);) {
        if (id == kZip64Block) zip64 = data;
        // With another CRC, the entry was renamed by a program that doesn't know the block.
        if (id == kUnicodePathBlock && data.size() >= 5 &&
            number(&data[1], 4) == ZipCRC::getCRC(rawName.data(), rawName.size()))
            unicodePath = data.substr(5);
        if (id == kUtcBlock && data.size() >= 5 && (data[0] & 1)) {
            // The 32 bits are signed, but writers go on when they overflow in 2038.
            constexpr int kYear2038 = (2038 - 1980) << 9;
            const auto seconds = static_cast<uint32_t>(number(&data[1], 4));
            // A stamp of 0x80000000 becomes 2147483648 when the record's date is in 2038 or later,
            // and -2147483648 otherwise.
            utcSeconds = record.date >= kYear2038 ? int64_t{seconds} : static_cast<int32_t>(seconds);
        }
        if (id == kAesBlock && data.size() >= 7 && record.method == kAesMethod) {
            hasCrc = number(&data[0], 2) != 2;
            keyBits = 128;
            if (data[4] == 2) keyBits = 192;
            if (data[4] == 3) keyBits = 256;
            actualMethod = number(&data[5], 2);
        }
    }
    // Needed without a zip64 block too: a field of all ones then finds no value, and the entry
    // isn't sound.
    isSound = record.takeZip64(zip64);
}
