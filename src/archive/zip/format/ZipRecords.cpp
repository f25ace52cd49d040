/*
 * Turns the fixed records of a ZIP archive into fields and back, with number and append doing the
 * byte order. Values too large for 32 bits go by way of a zip64 block: packing caps the field,
 * addZip64 writes the true value for the directory, and takeZip64 puts it back after unpacking.
 * The unpacking methods check neither signature nor length, so the caller must hold a whole
 * record.
 */
#include "archive/zip/format/ZipRecords.h"

#include <algorithm>

#include "core/text/_zvUtf.h"

using namespace Zip;

// Begins with the last byte, which is the highest: 34 12 gives 0x1234.
uint64_t Zip::number(const void* at, int size) {
    uint64_t value = 0;
    while (size-- > 0) value = value << 8 | static_cast<const unsigned char*>(at)[size];
    return value;
}

// Bits beyond `size` bytes are dropped: 0x12345 in two bytes gives 45 23.
void Zip::append(std::string& out, uint64_t value, int size) {
    for (; size > 0; --size, value >>= 8) out += static_cast<char>(value);
}

// Capped rather than cut, since 0x100000005 cut to 32 bits would pass for a true 5.
static void append32(std::string& out, uint64_t value) { append(out, std::min<uint64_t>(value, kAllOnes32), 4); }

void Zip::appendBlock(std::string& extra, uint16_t id, std::string_view data) {
    append(extra, id, 2);
    append(extra, data.size(), 2);
    extra += data;
}

bool Zip::nextBlock(std::string_view& extra, uint16_t& id, std::string_view& data) {
    if (extra.size() < 4) return false;
    const size_t size = number(&extra[2], 2);
    // The test for four bytes keeps this subtraction from wrapping. On false nothing has been
    // changed, neither the view nor the outputs.
    if (size > extra.size() - 4) return false;
    id = number(&extra[0], 2);
    data = extra.substr(4, size);
    extra.remove_prefix(4 + size);
    return true;
}

std::string Zip::block(std::string_view extra, uint16_t wanted) {
    std::string_view data;
    for (uint16_t id; nextBlock(extra, id, data);)
        if (id == wanted) return std::string(data);
    return "";
}

// Builds the field anew from whole blocks, so loose bytes at its end don't come along.
std::string Zip::withoutBlock(std::string_view extra, uint16_t unwanted) {
    std::string kept;
    std::string_view data;
    for (uint16_t id; nextBlock(extra, id, data);)
        if (id != unwanted) appendBlock(kept, id, data);
    return kept;
}

bool Zip::isUtf8(std::string_view text) {
    return _zvUtf::isWellFormedUtf8(reinterpret_cast<const unsigned char*>(text.data()), text.size());
}

// ---- Entries ----

void ZVZ_FileHeader2::unpackFields(const unsigned char* at) {
    versionNeeded = number(at, 2);
    flags = number(at + 2, 2);
    method = number(at + 4, 2);
    time = number(at + 6, 2);
    date = number(at + 8, 2);
    crc = number(at + 10, 4);
    compressedSize = number(at + 14, 4);
    size = number(at + 18, 4);
    nameLength = number(at + 22, 2);
    extraLength = number(at + 24, 2);
}

void ZVZ_FileHeader2::packFields(std::string& out, bool bothSizesInBlock) const {
    for (uint16_t field : {versionNeeded, flags, method, time, date}) append(out, field, 2);
    append(out, crc, 4);
    // In front of an entry's data, one size that is too large sends both to the zip64 block, as
    // the format wants them there together. The directory caps each on its own.
    for (uint64_t field : {compressedSize, size}) append32(out, bothSizesInBlock ? kAllOnes32 : field);
    for (uint16_t field : {nameLength, extraLength}) append(out, field, 2);
}

void ZVZ_FileHeader2::UnpackFromMemory(const void* at) { unpackFields(static_cast<const unsigned char*>(at) + 4); }

void ZVZ_FileHeader2::PackToDb(std::string& out) const {
    out += "PK\3\4";
    packFields(out, needsZip64());
}

void ZVZ_DirectoryEntry2::UnpackFromMemory(const void* record) {
    const auto* const at = static_cast<const unsigned char*>(record);
    versionMadeBy = number(at + 4, 2);
    // versionMadeBy pushes the shared fields two bytes further back than in the local header, so
    // they begin at 6 instead of 4.
    unpackFields(at + 6);
    commentLength = number(at + 32, 2);
    internalAttributes = number(at + 36, 2);
    externalAttributes = number(at + 38, 4);
    localHeaderOffset = number(at + 42, 4);
}

void ZVZ_DirectoryEntry2::PackToDb(std::string& out) const {
    append(out, kSignature, 4);
    append(out, versionMadeBy, 2);
    packFields(out, false);
    append(out, commentLength, 2);
    append(out, 0, 2);  // the disk
    append(out, internalAttributes, 2);
    append(out, externalAttributes, 4);
    append32(out, localHeaderOffset);
}

// A value of exactly 0xFFFFFFFF goes into the block as well, since its field looks like a capped
// one. The values have no labels, so their order must be the one that takeZip64 reads.
void ZVZ_DirectoryEntry2::addZip64(std::string& extra) const {
    std::string block;
    for (uint64_t value : {size, compressedSize, localHeaderOffset})
        if (value >= kAllOnes32) append(block, value, 8);
    if (!block.empty()) appendBlock(extra, kZip64Block, block);
}

bool ZVZ_DirectoryEntry2::takeZip64(std::string_view block) {
    bool isSound = true;
    for (uint64_t* value : {&size, &compressedSize, &localHeaderOffset}) {
        // A field that isn't capped uses up nothing of the block. With a size of 100 and a
        // compressedSize of all ones, the first eight bytes are the compressedSize.
        if (*value != kAllOnes32) continue;
        *value = block.size() >= 8 ? number(block.data(), 8) : UINT64_MAX;
        block.remove_prefix(std::min<size_t>(block.size(), 8));
        // A missing value has become UINT64_MAX and is caught here with the impossible ones. The
        // loop still goes on, so the other fields get their values.
        if (*value <= INT64_MAX) continue;
        *value = 0;
        isSound = false;
    }
    return isSound;
}

// ---- Names ----

std::string Zip::withSlashes(std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

// `out` may already hold a path, and what it held stays. Appending "a/b/../c" to nothing goes from
// "a/b" back to "a" and ends as "a/c".
bool Zip::appendResolved(std::string_view path, std::string& out) {
    const size_t start = out.size();
    bool isWithin = true;
    while (!path.empty()) {
        const std::string_view part = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(part.size() + 1, path.size()));
        if (part == "..") {
            // With no part left to take away, only the result tells: "../a" appends "a" and
            // returns false.
            isWithin = isWithin && out.size() > start;
            const size_t slash = out.rfind('/');
            // With "x/" there before and "a" appended, the last slash is at 1 but `start` is 2, so
            // "x/" stays whole.
            out.erase(std::max(slash == out.npos ? 0 : slash, start));
        } else if (!part.empty() && part != ".") {
            out.append(out.size() == start ? "" : "/").append(part);
        }
    }
    return isWithin;
}

// ---- The end ----

void ZVZ_EndOfDir2::UnpackFromMemory(const void* record) {
    const auto* const at = static_cast<const unsigned char*>(record);
    part = number(at + 4, 2);
    numEntries = number(at + 8, 2);
    if (numEntries == 0) numEntries = number(at + 10, 2);
    directorySize = number(at + 12, 4);
    directoryOffset = number(at + 16, 4);
    commentLength = number(at + 20, 2);
}

void ZVZ_EndOfDir2::takeZip64(const void* record) {
    const auto* const at = static_cast<const unsigned char*>(record);
    // Only capped fields are replaced; the others already have their true value from
    // UnpackFromMemory, which has to run first.
    if (numEntries == kAllOnes16) numEntries = number(at + 32, 8);
    if (directorySize == kAllOnes32) directorySize = number(at + 40, 8);
    if (directoryOffset == kAllOnes32) directoryOffset = number(at + 48, 8);
}

void ZVZ_EndOfDir2::PackToDb(std::string& out, std::string_view comment) const {
    if (isZip64 || numEntries >= kAllOnes16 || directorySize >= kAllOnes32 || directoryOffset >= kAllOnes32) {
        append(out, kZip64Signature, 4);
        // The record's own size leaves out the signature and this field: 56 - 12 = 44.
        append(out, kZip64Size - 12, 8);
        append(out, version, 2);
        append(out, version, 2);
        append(out, 0, 8);  // two disk numbers
        for (uint64_t field : {numEntries, numEntries, directorySize, directoryOffset}) append(out, field, 8);
        append(out, kLocatorSignature, 4);
        append(out, 0, 4);
        // Where the zip64 record begins. This holds only when `out` is written straight behind the
        // directory.
        append(out, directoryOffset + directorySize, 8);
        append(out, 1, 4);  // the number of disks
    }
    append(out, kSignature, 4);
    append(out, 0, 4);  // two disk numbers
    for (int i = 0; i < 2; ++i) append(out, std::min<uint64_t>(numEntries, kAllOnes16), 2);
    append32(out, directorySize);
    append32(out, directoryOffset);
    append(out, comment.size(), 2);
    out += comment;
}
