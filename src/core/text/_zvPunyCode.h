#pragma once

class LogBase;
class StringBuffer;
class XString;

// Punycode, the ASCII form of international domain names (RFC 3492). The first two work on the whole text, without the
// "xn--" in front. The result is appended; on failure there is none.
class _zvPunyCode {
  public:
    virtual ~_zvPunyCode() {}

    // False for texts too long for the format.
    static bool punyEncode(const XString& in, XString& out, LogBase& log);
    // False for malformed input.
    static bool punyDecode(const XString& in, XString& out, LogBase& log);
    // A domain in UTF-8, of which each label gets its ASCII form. One that has none stays.
    static void appendDomain(const char* domain, unsigned int n, StringBuffer& out);
};
