#include "ssh/scp/ScpRecord.h"

// Digits, then a blank or the end of the line.
static bool readNumber(SshMessage::Reader& line, int radix, int64_t& value) {
    unsigned char c;
    bool hasDigit = false;
    for (value = 0; line.parseByte(c) && c != ' '; hasDigit = true) {
        const int digit = c - '0';
        if (digit < 0 || digit >= radix || value > (INT64_MAX - digit) / radix) return false;
        value = value * radix + digit;
    }
    return hasDigit;
}

bool ScpRecord::parse(SshBytes bytes) {
    constexpr unsigned char kErrorMark = 1, kFatalErrorMark = 2;
    SshMessage::Reader line(bytes);
    unsigned char letter;
    int64_t unused;
    name.clear();
    line.parseByte(letter);
    switch (letter) {
        case kErrorMark:
        case kFatalErrorMark:
            kind = letter == kErrorMark ? kError : kFatalError;
            return line.rest().appendTo(name);
        case 'E':
            kind = kEndOfDirectory;
            return line.atEnd();
        case 'T':
            kind = kTimes;
            // The two times, each with its microseconds.
            hasTime = readNumber(line, 10, modified) && readNumber(line, 10, unused) && readNumber(line, 10, unused) &&
                      readNumber(line, 10, unused) && line.atEnd();
            return hasTime;
        case 'C':
        case 'D':
            kind = letter == 'C' ? kFile : kDirectory;
            // The mode, which is octal, the size, and all the rest is the name.
            return readNumber(line, 8, unused) && readNumber(line, 10, size) && line.rest().appendTo(name);
        default:
            return false;
    }
}
