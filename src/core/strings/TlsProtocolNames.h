#pragma once

class StringBuffer;

// The codes of a network object's TLS protocol setting and their names, such as 333 and "TLS 1.2 or higher". 0 is the
// default.
void protocolIntToStr(int code, StringBuffer& out);  // replaces `out`
// In any case, with or without blanks and dots. A name that isn't known is the default.
int protocolStrToInt(const char* name, bool* isKnown = nullptr);
