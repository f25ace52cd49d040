/*
 * Turns one block of an archive into the fields of a header. Texts are cut at their first zero
 * byte, and numbers are brought into 32 bits except the size, which keeps 64. The end mark and a
 * foreign format are looked for before a field is written. Unreadable numbers give false, whereas
 * a wrong checksum only sets a flag, which the caller has to look at.
 */
#include "archive/tar/TarHeader.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"

template <unsigned int n>
static void getText(const char (&field)[n], StringBuffer& out) {
    out.weakClear();
    // A field that is filled to its last byte has no zero byte behind it, so n bounds the length.
    out.appendN(field, static_cast<unsigned int>(strnlen(field, n)));
}

// What lies outside 32 bits becomes the nearest value.
template <unsigned int n>
static bool getNumber32(const char (&field)[n], unsigned int& value) {
    int64_t number;
    if (!TarBlock::getNumber(field, n, number)) return false;
    value = static_cast<unsigned int>(std::clamp<int64_t>(number, 0, UINT32_MAX));
    return true;
}

// Old archives have large numbers in base 64.
static bool getUserId(const char (&field)[8], unsigned int& value) {
    if (field[0] != '+') return getNumber32(field, value);
    StringBuffer digits;
    DataBuffer bytes;
    digits.appendN(field, sizeof field);
    if (!bytes.appendEncoded(digits.getString(), "base64") || bytes.getSize() < sizeof value) return false;
    // Eight digits make six bytes; the leading '+' is itself a digit and falls into the two bytes
    // that are dropped.
    value = zvGetUnaligned32(false, bytes.getData2() + bytes.getSize() - sizeof value);
    return true;
}

// Incremental archives have times in the place of the prefix.
static bool holdsTimes(const TarBlock& block) {
    constexpr int kDigits = 11;
    // The zero byte is tested first, so strspn can't run past the field.
    return block.magic[5] == ' ' && !block.prefix[kDigits] && strspn(block.prefix, "01234567") == kDigits;
}

static bool isEndOfArchive(const TarBlock& block) {
    const char* const bytes = block.name;
    // When each byte equals the one behind it, all equal the first, which is known to be zero by
    // then.
    return !block.name[0] && !block.typeflag && !block.size[0] && !memcmp(bytes, bytes + 1, sizeof block - 1);
}

bool TarHeader::parseFromMemory(const TarBlock& block, bool& endOfArchive, LogBase& log) {
    endOfArchive = isEndOfArchive(block);
    if (endOfArchive) return true;
    if (!memcmp(block.name, "PK\3\4", 4)) return failWith(log, "This is a .zip archive, not a TAR archive.");
    getText(block.name, name);
    getText(block.prefix, prefix);
    if (holdsTimes(block)) prefix.clear();
    fullPath.weakClear();
    if (prefix.getSize() > 0) fullPath.append2(prefix.getString(), "/");
    fullPath.append(name);
    getText(block.linkname, linkname);
    getText(block.uname, uname);
    getText(block.gname, gname);
    memcpy(magic, block.magic, sizeof block.magic);
    memcpy(version, block.version, sizeof block.version);
    typeflag = block.typeflag;

    unsigned int checksum = 0;
    // The place of the next header depends on the size, so a negative one fails and isn't clamped
    // like the other numbers.
    if (!TarBlock::getNumber(block.size, sizeof block.size, size) || size < 0)
        return failWith(log, "Invalid size, header is likely garbage.");
    if (!getNumber32(block.mode, mode) || !getUserId(block.uid, uid) || !getNumber32(block.gid, gid) ||
        !getNumber32(block.mtime, mtime) || !getNumber32(block.chksum, checksum))
        return false;
    isChecksumRight = block.hasChecksum(checksum);
    if (!isChecksumRight) {
        log.LogInfo("The header's checksum is wrong.");
        log.LogDataSb("filename", fullPath);
    }
    return true;
}
