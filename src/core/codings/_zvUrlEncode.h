#pragma once

class DataBuffer;
class StringBuffer;

// URL percent-encoding. The variants differ in the bytes that stay as they are besides letters and digits. All but the
// Sb forms, which work in place, append to the output.
class _zvUrlEncode {
  public:
    virtual ~_zvUrlEncode() = default;

    static void urlEncodeRfc3986(const void* data, unsigned int n, StringBuffer& out);  // , - . _ ~
    static void urlEncodeOAuth1(const void* data, unsigned int n, StringBuffer& out);   // - . _ ~
    static void urlEncodeRfc2396(const void* data, unsigned int n, StringBuffer& out);  // ! ' ( ) * - . _ ~
    static void urlEncodeRfc1738(const void* data, unsigned int n, StringBuffer& out);  // ! $ ' ( ) * , - . _
    // For an assembled form body: & and = stay, and a space becomes "+".
    static void urlEncode3(const void* data, unsigned int n, StringBuffer& out);

    // In place, with letters, digits and the bytes of `kept` as they are. False when memory is short.
    enum Option { kSpaceAsPlus = 1, kKeepEscapes = 2 };  // also both; an escape is a "%" with two digits
    static bool urlEncodeAllBut(const char* kept, int options, StringBuffer& s);

    // The RFC 3986 variant.
    static void urlEncode(const DataBuffer& bytes, StringBuffer& out);
    static void urlEncodeSb(StringBuffer& s);

    // A path or query that is written already. Only what may not stand in a URL is encoded: control bytes, a space,
    // bytes above 126 and " # < > \ ^ ` { | }. All delimiters, brackets and "%" stay as they are.
    static void urlEncodeWritten(const void* data, unsigned int n, StringBuffer& out);
    static void urlEncodeWritten(const char* text, StringBuffer& out);
    // The same for a parameter's name, which & and = would end. A space becomes "+".
    static void urlEncodeName(const void* data, unsigned int n, StringBuffer& out);

    // "+" is a space. A "%" without two hexadecimal digits stays as it is.
    static void urlDecode(const char* text, DataBuffer& out);
    static void urlDecodeSb(StringBuffer& s);
    // Outside of queries and forms, where "+" is no space.
    static void percentDecode(const char* text, unsigned int n, StringBuffer& out);
};
