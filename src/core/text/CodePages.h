#pragma once

#include "core/strings/chars/CStrings.h"

// The code pages that the library speaks of, by their Windows numbers. Those of UTF-16 and UTF-32 are little-endian
// unless their name says otherwise.
constexpr int kWindows1252 = 1252;
constexpr int kUsAscii = 20127;
constexpr int kLatin1 = 28591;
constexpr int kUtf7 = 65000;
constexpr int kUtf8 = 65001;
constexpr int kUtf16 = 1200;
constexpr int kUtf16BigEndian = 1201;
constexpr int kUtf32 = 12000;
constexpr int kUtf32BigEndian = 12001;
constexpr int kShiftJis = 932;
constexpr int kEucJp = 51932;
constexpr int kGbk = 936;
constexpr int kGb18030 = 54936;
constexpr int kEucCn = 51936;  // GB 2312
constexpr int kHz = 52936;
constexpr int kBig5 = 950;
constexpr int kUhc = 949;  // EUC-KR with more syllables
constexpr int kEucKr = 51949;
constexpr int kIso2022Kr = 50225;
constexpr int kMacArabic = 10004;
constexpr int kNativeUtf16 = zvIsLittleEndian() ? kUtf16 : kUtf16BigEndian;
constexpr int kNativeUtf32 = zvIsLittleEndian() ? kUtf32 : kUtf32BigEndian;

// One byte a character: ASCII, and up to 128 more.
inline bool isWindowsOrIso8859(int codePage) {
    return (codePage >= 1250 && codePage <= 1258) || (codePage >= kLatin1 && codePage <= 28605);
}

// Bytes in a unit of a code page's text: 2 in UTF-16, 4 in UTF-32, 1 in all others. Only these can be searched byte by
// byte for ASCII text.
inline unsigned int codeUnitSize(int codePage) {
    switch (codePage) {
        case kUtf16:
        case kUtf16BigEndian:
            return 2;
        case kUtf32:
        case kUtf32BigEndian:
        case 65005:  // other numbers for UTF-32
        case 65006:
            return 4;
        default:
            return 1;
    }
}
inline bool isWideCodePage(int codePage) { return codeUnitSize(codePage) > 1; }
