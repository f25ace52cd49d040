#pragma once

class StringBuffer;

// The codes of a network object's TLS protocol setting and their names, such as 333 and "TLS 1.2 or higher". 0 is the
// default.
void protocolIntToStr(int code, StringBuffer& out);  // replaces `out`
int protocolStrToInt(const char* name);              // in any case, with or without blanks and dots
