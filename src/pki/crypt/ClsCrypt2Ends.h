#pragma once

// For the source files of ClsCrypt2 alone.
#include "core/base/MethodCall.h"
#include "pki/crypt/ClsCrypt2.h"

// Where the bytes for an operation come from.
struct ClsCrypt2::From {
    enum Form { kBytes, kText, kSignedText, kEncoded, kArmoured };

    static From bytes(const DataBuffer& in) { return {kBytes, &in, nullptr}; }
    static From text(const XString& in) { return {kText, nullptr, &in}; }              // in Charset
    static From signedText(const XString& in) { return {kSignedText, nullptr, &in}; }  // the same, to be verified
    static From encoded(const XString& in) { return {kEncoded, nullptr, &in}; }        // by EncodingMode
    static From armoured(const XString& in) { return {kArmoured, nullptr, &in}; }      // the same, perhaps in PEM lines

    Form form;
    const DataBuffer* buffer;
    const XString* string;
};

// Where its result goes.
struct ClsCrypt2::To {
    enum Form { kBytes, kInPlace, kEncoded, kText, kEndOfText };

    static To bytes(DataBuffer& out) { return {kBytes, &out, nullptr}; }
    static To inPlace(DataBuffer& out) { return {kInPlace, &out, nullptr}; }  // a failure leaves it alone
    static To encoded(XString& out) { return {kEncoded, nullptr, &out}; }
    static To text(XString& out) { return {kText, nullptr, &out}; }
    static To endOfText(XString& out) { return {kEndOfText, nullptr, &out}; }

    Form form;
    DataBuffer* buffer;
    XString* string;
};

inline constexpr int kLastBinaryEncoding = 99;  // code pages up to here stand for encodings, such as hex

// Leaves the base64 of a message in PEM. False when there is none.
bool dropPemArmour(StringBuffer& text);
