#include "core/files/WindowsNames.h"

#include <algorithm>
#include <string_view>

#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/text/CaseMapping.h"

static constexpr char kSpecial[] = ":<>\"|?*";

static bool equalsNoCase(std::string_view text, const char* word) {
    return text.size() == strlen(word) && zvStrNICmp(text.data(), word, text.size()) == 0;
}

static bool isDevice(std::string_view name) {
    name = name.substr(0, name.find('.'));
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    for (const char* device : {"CON", "PRN", "AUX", "NUL", "CONIN$", "CONOUT$", "CLOCK$"})
        if (equalsNoCase(name, device)) return true;
    const std::string_view kind = name.substr(0, 3), number = name.substr(kind.size());
    if (!equalsNoCase(kind, "COM") && !equalsNoCase(kind, "LPT")) return false;
    return (number.size() == 1 && number[0] >= '0' && number[0] <= '9') || number == "¹" || number == "²" ||
           number == "³";
}

bool isPlainWindowsName(const char* part, size_t length) {
    const std::string_view name(part, length);
    auto isSpecial = [](unsigned char c) { return c < ' ' || strchr(kSpecial, c) || c == '/' || c == '\\'; };
    return !name.empty() && name.back() != '.' && name.back() != ' ' &&
           std::none_of(name.begin(), name.end(), isSpecial) && !isDevice(name);
}

// ---- Names that aren't plain ----

// U+F000 to U+F07F.
static void appendStandIn(char c, std::string& out) {
    out += '\xEF';
    out += static_cast<char>(0x80 | (c >> 6));
    out += static_cast<char>(0x80 | (c & 0x3F));
}

static std::string plainName(std::string_view part) {
    std::string plain;
    const bool isName = part != "." && part != "..";
    const bool isDevices = isDevice(part);
    for (size_t i = 0; i < part.size(); ++i) {
        const char c = part[i];
        const bool isControl = c > 0 && c < ' ', endsBadly = i + 1 == part.size() && (c == '.' || c == ' ');
        if (isName && (isControl || (c && strchr(kSpecial, c)) || endsBadly || (isDevices && i == 0)))
            appendStandIn(c, plain);
        else
            plain += c;
    }
    return plain;
}

static std::string originalName(std::string_view plain) {
    std::string name;
    for (size_t i = 0; i < plain.size(); ++i) {
        const auto byte = [&](size_t n) { return static_cast<unsigned char>(plain[i + n]); };
        if (i + 2 < plain.size() && byte(0) == 0xEF && (byte(1) & 0xFE) == 0x80) {
            name += static_cast<char>((byte(1) & 1) << 6 | (byte(2) & 0x3F));
            i += 2;
        } else {
            name += plain[i];
        }
    }
    return plainName(name) == plain ? name : std::string(plain);  // others may use these characters as well
}

static std::string mapParts(const std::string& path, std::string (*map)(std::string_view)) {
    std::string mapped;
    for (size_t at = 0; at < path.size();) {
        const size_t end = std::min(path.find_first_of("/\\", at), path.size());
        mapped += map(std::string_view(path).substr(at, end - at));
        mapped.append(path, end, 1);
        at = end + 1;
    }
    return mapped;
}

std::string toWindowsPath(const std::string& path) { return mapParts(path, plainName); }
std::string fromWindowsPath(const std::string& path) { return mapParts(path, originalName); }

std::string toWindowsName(const std::string& name) {
    const size_t last = name.find_last_not_of(". ");
    return toWindowsPath(last == name.npos ? name : name.substr(0, last + 1));
}

// ---- Names that differ in case only ----

std::string withoutCase(const std::string& path) {
    StringBuffer key;
    for (const char *p = path.c_str(), *const end = p + path.size(); p < end;) {
        const uint32_t c = nextUtf8Char(p, end);
        // Some small letters share a capital.
        appendUtf8Char(key, c > 0xFFFF ? c : CaseMapping::fold(CaseMapping::lowerToUpper(static_cast<uint16_t>(c))));
    }
    return key.getString();
}

// What a character takes in UTF-16, by its first byte in UTF-8. Its other bytes take nothing.
static size_t unitsOf(char byte) {
    const bool isFirst = (byte & 0xC0) != 0x80, isOfFour = (byte & 0xF8) == 0xF0;
    if (!isFirst) return 0;
    return isOfFour ? 2 : 1;
}

// a/b.txt becomes a/b (2).txt. A name of full length loses letters for it.
static std::string withNumber(const std::string& path, int number, bool isDirectory) {
    constexpr size_t kLongestName = 255, kLongestExtension = 100;  // the first in UTF-16
    const size_t nameStart = path.rfind('/') + 1, dot = path.rfind('.');
    const bool hasExtension =
        !isDirectory && dot != path.npos && dot > nameStart && path.size() - dot <= kLongestExtension;
    std::string stem = path.substr(0, hasExtension ? dot : path.size());
    const std::string ending = " (" + std::to_string(number) + ")" + path.substr(stem.size());
    size_t length = 0;
    for (const char byte : stem.substr(nameStart) + ending) length += unitsOf(byte);
    while (length > kLongestName && stem.size() > nameStart) {
        length -= unitsOf(stem.back());
        stem.pop_back();
    }
    return stem + ending;
}

std::string WindowsTree::claim(const std::string& path, const std::string& wanted, bool isDirectory) {
    if (const auto known = m_renamed.find(path); known != m_renamed.end()) return known->second;
    Owner& owner = m_owners.try_emplace(withoutCase(wanted), Owner{path, isDirectory}).first->second;
    if (owner.path == path || (owner.isDirectory && isDirectory)) return wanted;
    for (;;) {
        const std::string other = withNumber(wanted, ++owner.lastNumber, isDirectory);
        if (m_owners.try_emplace(withoutCase(other), Owner{path, isDirectory}).second) return m_renamed[path] = other;
    }
}

std::string WindowsTree::pathFor(const std::string& path) {
    const bool isNearLast = path.compare(0, m_last.given.size(), m_last.given) == 0;
    Dir dir = isNearLast ? m_last : Dir();
    for (size_t at = dir.given.size(); at < path.size();) {
        const size_t end = std::min(path.find_first_of("/\\", at), path.size());
        const std::string part = path.substr(at, end - at);
        const bool isDirectory = end < path.size();
        const std::string separator = path.substr(end, 1);
        if (part == ".." || (part.empty() && at == 0)) {
            dir.plain += part + separator;
            dir.local += part + (isDirectory ? "/" : "");
        } else if (!part.empty() && part != ".") {
            dir.local = claim(dir.plain + part, dir.local + plainName(part), isDirectory) + (isDirectory ? "/" : "");
            dir.plain += part + separator;
        }
        at = end + 1;
        if (!isDirectory) break;
        dir.given = path.substr(0, at);
        m_last = dir;
    }
    return dir.local.empty() ? path : dir.local;
}
