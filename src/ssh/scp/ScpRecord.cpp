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
    SshMessage::Reader line(bytes);
    unsigned char letter;
    int64_t unused;
    name.clear();
    line.parseByte(letter);
    switch (letter) {
        case 1:
        case 2:
            kind = letter == 1 ? kError : kFatalError;
            return line.rest().appendTo(name);
        case 'E':
            kind = kEndOfDirectory;
            return line.atEnd();
        case 'T':
            kind = kTimes;
            return hasTime = readNumber(line, 10, modified) && readNumber(line, 10, unused) &&
                             readNumber(line, 10, unused) && readNumber(line, 10, unused) && line.atEnd();
        case 'C':
        case 'D':
            kind = letter == 'C' ? kFile : kDirectory;
            return readNumber(line, 8, unused) && readNumber(line, 10, size) && line.rest().appendTo(name);
        default:
            return false;
    }
}
