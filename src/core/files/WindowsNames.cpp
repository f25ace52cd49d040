#include "core/files/WindowsNames.h"

#include <algorithm>
#include <string_view>

#include "core/strings/chars/CStrings.h"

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
    auto isSpecial = [](unsigned char c) { return c < ' ' || strchr(":<>\"|?*/\\", c); };
    return !name.empty() && name.back() != '.' && name.back() != ' ' &&
           std::none_of(name.begin(), name.end(), isSpecial) && !isDevice(name);
}
