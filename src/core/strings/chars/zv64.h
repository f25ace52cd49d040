#pragma once

class StringBuffer;

// 64-bit integers, their 32-bit halves and their texts.
class zv64 {
  public:
    static long long StringToInt64(const char* s);    // decimal
    static long long fromOctalString(const char* s);  // a field of a TAR header, padded with blanks
    static long long HexStrToInt64(const char* s);

    static void StringToDwords(const char* s, unsigned int& low, unsigned int& high);
    static long long DwordsToInt64(unsigned int low, unsigned int high);
    static void Int64ToDwords(long long v, unsigned int& low, unsigned int& high);
    static unsigned int LowWord(long long v) { return static_cast<unsigned int>(v); }
    static unsigned int HighWord(long long v) { return static_cast<unsigned int>(v >> 32); }

    // Negative numbers are too big for both.
    static bool TooBigForUnsigned32(long long v) { return HighWord(v) != 0; }
    static bool TooBigForSigned32(long long v) { return v < 0 || v > 0x7FFFFFFF; }
    static unsigned int toUnsignedLong(long long v);  // FFFFFFFF when it doesn't fit
    static int toSignedInt(long long v);              // 0 when it doesn't fit

    // Answers buf, which needs 21 bytes in base 10 and 65 in base 2. Only base 10 has a sign.
    static char* itoa(long long v, char* buf, int base);
    static void Int64ToString(long long v, StringBuffer& out);  // appends
};

void zv_int64_to_str(long long v, char* buf);  // decimal, 21 bytes
