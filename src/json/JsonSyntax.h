#pragma once

#include <string_view>

class DataBuffer;
class LogBase;
class StringBuffer;

// Whether the text is one JSON value as RFC 8259 has it, and nothing else. The parser itself takes much more.
bool isStrictJson(const char* text);
// JSON text from outside, in any form of Unicode. Bytes that are none are taken for Windows-1252, as in XML. False when
// memory is short.
bool jsonToUtf8(DataBuffer& text, LogBase& log);
// Whether the text ends inside an object, an array or a string that it has begun. The parser drops what is cut off.
bool isCutOffJson(std::string_view text);
