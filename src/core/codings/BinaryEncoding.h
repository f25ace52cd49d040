#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// The encodings of binary data as text that applications choose by name. Their numbers are below 100, since code pages
// share the range.
enum BinaryEncoding {
    kEncodingNone = 0,
    kEncodingBase64 = 1,
    kEncodingQp = 2,
    kEncodingHex = 3,
    kEncodingUrl = 4,
    kEncodingAnsi = 6,
    kEncodingBase32 = 7,
    kEncodingUu = 8,
    kEncodingModBase64 = 10,
    kEncodingUrlRfc1738 = 11,
    kEncodingUrlRfc2396 = 12,
    kEncodingUrlRfc3986 = 13,
    kEncodingUrlOAuth = 14,
    kEncodingQ = 15,
    kEncodingB = 16,
    kEncodingBase58 = 17,
    kEncodingFingerprint = 18,
    kEncodingDecimal = 19,
    kEncodingBase64Url = 20,
    kEncodingEda = 21,
    kEncodingJson = 22,
    kEncodingDecList = 23,
    kEncodingBase64Mime = 24,
    kEncodingHexLower = 25,
    kEncodingAscii85 = 26,
    kEncodingUnicodeEscapeAll = 27,
    kEncodingUnicodeEscape = 28,
};

// Lenient: hyphens, spaces and case don't matter, and mostly the start of the name decides. Null means base64; an
// unknown name gives kEncodingNone. The escape style (0 to 5) and its case belong to the unicode escapes.
int binaryEncodingFromName(const char* name, int& escapeStyle, bool& upperCaseEscapes);
int binaryEncodingFromName(const char* name);
// The same, quickly, for the spellings of binaryEncodingName only.
int binaryEncodingBySpelling(const char* name);
// Always false. The log has the names that are taken, and not the one that was given: it may be a key.
bool failWithUnknownEncoding(LogBase& log);
const char* binaryEncodingName(int encoding);  // "base64" for every other number
inline bool isBase64Encoding(int encoding) {
    return encoding == kEncodingBase64 || encoding == kEncodingBase64Url || encoding == kEncodingBase64Mime ||
           encoding == kEncodingModBase64;
}

// Both append. They know the encodings that need no settings, and answer false for the others: to encode "uu", "q" and
// "b", to decode "uu", and for both the unicode escapes.
bool binaryToText(int encoding, const void* data, unsigned int n, StringBuffer& out);
bool textToBinary(int encoding, const char* text, DataBuffer& out, LogBase& log);
bool base64ToBinary(const char* text, unsigned int n, DataBuffer& out);
