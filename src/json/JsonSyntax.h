#pragma once

#include <string_view>

// Whether the text is one JSON value as RFC 8259 has it, and nothing else. The parser itself takes much more.
bool isStrictJson(const char* text);
// Whether the text ends inside an object, an array or a string that it has begun. The parser drops what is cut off.
bool isCutOffJson(std::string_view text);
