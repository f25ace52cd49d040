/*
 * Turns the byte offset of a parser's first deviation into a line and column and logs one warning
 * about it.
 */
#include "core/strings/TextFault.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

// "line 3, column 7", as people count.
static void appendPlace(std::string_view text, StringBuffer& out) {
    // A byte order mark is invisible, so it mustn't count as a column.
    if (text.substr(0, 3) == "\xEF\xBB\xBF") text.remove_prefix(3);
    const auto line = static_cast<unsigned int>(std::count(text.begin(), text.end(), '\n')) + 1;
    // Without a line feed, npos + 1 wraps to 0 and nothing is removed.
    text.remove_prefix(text.rfind('\n') + 1);
    // UTF-8 continuation bytes (10xxxxxx) don't count, so columns are characters.
    const auto isLetter = [](char c) { return (c & 0xC0) != 0x80; };
    out.append("line ");
    out.append(line);
    out.append(", column ");
    out.append(static_cast<unsigned int>(std::count_if(text.begin(), text.end(), isLetter)) + 1);
}

void TextFault::warn(const char* format, std::string_view text, LogBase& log) const {
    if (!exists) return;
    StringBuffer warning("The text isn't quite ");
    warning.append2(format, ", from ");
    if (text.empty()) {
        warning.append("byte ");
        warning.append(static_cast<unsigned int>(at) + 1);
    } else {
        appendPlace(text.substr(0, at), warning);
    }
    warning.append(isLoss ? " on. Some of it was left out or is missing." : " on. Nothing was lost.");
    log.LogDataSb("warning", warning);
}
