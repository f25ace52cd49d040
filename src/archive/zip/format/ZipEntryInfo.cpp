#include "archive/zip/format/ZipEntryInfo.h"

#include <algorithm>

#include "core/streams/ZipCRC.h"

using namespace Zip;

bool ZipEntryInfo::loadCentralDirInfo(std::string_view& directory) {
    if (directory.size() < record.kSize || number(directory.data(), 4) != record.kSignature) return false;
    record.UnpackFromMemory(directory.data());
    const size_t size = record.kSize + record.nameLength + record.extraLength + record.commentLength;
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
            utcSeconds = record.date >= kYear2038 ? int64_t{seconds} : static_cast<int32_t>(seconds);
        }
        if (id == kAesBlock && data.size() >= 7 && record.method == kAesMethod) {
            hasCrc = number(&data[0], 2) != 2;
            keyBits = data[4] == 3 ? 256 : data[4] == 2 ? 192 : 128;
            actualMethod = number(&data[5], 2);
        }
    }
    isSound = record.takeZip64(zip64);
}

std::string ZipEntryInfo::getPathUtf8(int codePage) const {
    return unicodePath.empty() ? toUtf8(rawName, codePage) : std::string(unicodePath);
}

std::string ZipEntryInfo::toUtf8(std::string_view text, int codePage) const {
    constexpr int kDosCodePage = 437;
    if (record.flags & kUtf8) return std::string(text);
    // On Unix a name is any bytes, and keeps them. Elsewhere what isn't UTF-8 has the format's own code page.
    if (codePage == kUtf8CodePage && !record.isMadeOnUnix() && !isUtf8(text)) codePage = kDosCodePage;
    const std::string converted = convert(text, checkFixPathCodePage(codePage, text), kUtf8CodePage);
    return converted.empty() ? convert(text, kDosCodePage, kUtf8CodePage) : converted;
}

// Archives that should have DOS names often have others: bytes that are letters in one code page are lines in another.
int ZipEntryInfo::checkFixPathCodePage(int codePage, std::string_view name) {
    if (codePage != 437 && codePage != 850) return codePage;
    const bool mayBeUtf8 = isUtf8(name);
    int letters = 0, punctuation = 0;
    for (const unsigned char c : name) {
        const auto within = [c](int low, int high) { return c >= low && c <= high; };
        if (c == 0x81 || c == 0x83 || within(0x85, 0x90) || within(0x95, 0x9F) || c == 0xA1 || within(0xA4, 0xA5))
            return 858;
        if (within(0xA0, 0xA3)) ++punctuation;
        if (within(0xA6, 0xB4) || within(0xB9, 0xBC) || within(0xBF, 0xC5) || within(0xC8, 0xCF) || c >= 0xEF) {
            if (mayBeUtf8) return kUtf8CodePage;
            ++letters;
        }
    }
    return letters < punctuation ? 858 : letters > 0 ? 1252 : codePage;
}
