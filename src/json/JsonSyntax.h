#pragma once

// Whether the text is one JSON value as RFC 8259 has it, and nothing else. The parser itself takes much more.
bool isStrictJson(const char* text);
