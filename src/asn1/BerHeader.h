#pragma once

class LogBase;

// Identifier and length of one element, as they are read from DER and BER.
struct BerHeader {
    // From the beginning of the n octets that there are, one at least. False, with `error` set, when that is no header.
    bool parseAsnHeader(const unsigned char* data, unsigned int n);
    // What a reader should know who gets kLengthTooLong, below the error itself.
    static void explainLengthTooLong(LogBase& log);

    static const char kLengthTooLong[];

    unsigned int tag = 0;
    unsigned char asnClass = 0;  // 0 universal, 1 application, 2 context-specific, 3 private
    bool constructed = false;
    bool endOfContents = false;  // not an element, but the two zero octets that end an indefinite length
    bool indefinite = false;     // the content reaches to such a mark; contentLength is 0
    bool longForm = false;
    unsigned int headerLength = 0;
    unsigned int contentLength = 0;  // may exceed what there is
    const char* error = nullptr;
};

// The same octets to write: the shortest form of the length, as DER wants it.
struct DerHeader {
    DerHeader(unsigned char identifier, unsigned int length);

    unsigned char bytes[6];
    unsigned int size = 0;
};
