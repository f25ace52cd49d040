/*
 * Compares the start of refused data with the first tag of an HTML page and with a table of
 * signatures, and logs the text that fits. When nothing fits, logKnownFormat logs nothing, and its
 * false leaves the caller to name a cause.
 */
#include "codec/KnownFormat.h"

#include <string_view>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"

using namespace std::string_view_literals;

bool isHtmlPage(const void* data, size_t n) {
    std::string_view start(static_cast<const char*>(data), n);
    // The set skips a UTF-8 byte order mark byte by byte, along with white space. With
    // "\r\n<!DOCTYPE", at is 2 and "!DOCTYPE" is left to compare.
    const size_t at = start.find_first_not_of("\xEF\xBB\xBF \t\r\n");
    if (at == start.npos || start[at] != '<') return false;
    start.remove_prefix(at + 1);
    for (const std::string_view tag : {"html"sv, "!doc"sv})
        if (start.size() >= tag.size() && zvStrNICmp(start.data(), tag.data(), tag.size()) == 0) return true;
    return false;
}

void logCutOff(LogBase& log) { log.LogData("cause", "The data are cut off, or there are none."); }

bool logKnownFormat(const void* start, unsigned int n, LogBase& log) {
    constexpr size_t kTarMagicAt = 257;
    // The sv literals carry their length, so the zero that ends the xz signature is compared too.
    static constexpr struct {
        size_t at;
        std::string_view magic;
        const char* text;
    } kFormats[] = {{0, "\x1F\x8B"sv, "The data look like a gzip file (.gz)."},
                    {0, "\x1F\x9D"sv, "The data look like a Unix-compress file (.Z)."},
                    {0, "BZh"sv, "The data look like a bzip2 file (.bz2)."},
                    {0, "\xFD\x37zXZ\0"sv, "The data look like an xz file (.xz)."},
                    {0, "\x28\xB5\x2F\xFD"sv, "The data look like a Zstandard file (.zst)."},
                    {0, "7z\xBC\xAF\x27\x1C"sv, "The data look like a 7z archive."},
                    {0, "Rar!\x1A\x07"sv, "The data look like a RAR archive."},
                    {0, "PK\3\4"sv, "The data look like a ZIP archive."},
                    {0, "PK\5\6"sv, "The data look like an empty ZIP archive."},
                    {kTarMagicAt, "ustar"sv, "The data look like a TAR archive."}};
    const std::string_view bytes(static_cast<const char*>(start), n);
    const char* found = nullptr;
    if (bytes.empty()) found = "There are no data.";
    if (isHtmlPage(start, n)) found = "The data look like an HTML page, which may be a server's error message.";
    // A later match replaces an earlier one. Testing n first keeps substr from throwing when the
    // data end before the offset; "ustar" at 257 takes at least 262 bytes.
    for (const auto& format : kFormats)
        if (n > format.at && bytes.substr(format.at, format.magic.size()) == format.magic) found = format.text;
    if (found) log.LogData("cause", found);
    return found != nullptr;
}
