#pragma once

class LogBase;
class XString;

// Punycode, the ASCII form of international domain names (RFC 3492). Both work on the whole text: splitting a domain
// into labels and the "xn--" in front of them are the caller's. The result is appended; on failure there is none.
class _zvPunyCode {
  public:
    virtual ~_zvPunyCode() {}

    // False for texts too long for the format.
    static bool punyEncode(const XString& in, XString& out, LogBase& log);
    // False for malformed input.
    static bool punyDecode(const XString& in, XString& out, LogBase& log);
};
