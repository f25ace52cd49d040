#pragma once

class StringBuffer;

// The codes of a network object's TLS protocol setting and their names, such as 333 and "TLS 1.2 or higher". 0 is the
// default.
void protocolIntToStr(int code, StringBuffer& out);  // replaces `out`
// "TLSv1.2" and "TLS 1.2 exact" are "TLS 1.2"; see Spelling.
int protocolStrToInt(const char* name);
constexpr int kUnknownProtocol = -1;  // a text that names none; the default counts
