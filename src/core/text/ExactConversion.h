#pragma once

class StringBuffer;

// Appends a text in a charset, unless that would make it another text: when the charset lacks one of its characters, is
// unknown, or needs zero bytes, nothing is appended. For names and passwords, where "almost" is someone else's.
bool appendExactlyIn(const char* charset, const StringBuffer& utf8, StringBuffer& out);
bool appendExactlyIn(int codePage, const StringBuffer& utf8, StringBuffer& out);
