#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "support/Hex.h"

// Texts and bytes as the library takes them, made of what tests have, and what tests ask of texts.

struct Text : XString {
    Text() = default;
    Text(const char* utf8) : XString(utf8) {}
    Text(const std::string& utf8) : XString(utf8.c_str()) {}
    std::string str() const { return getUtf8(); }
};
inline XString x(const std::string& utf8) { return XString(utf8.c_str()); }

struct Bytes : DataBuffer {
    Bytes(const std::string& bytes = "") { append(bytes.data(), static_cast<unsigned int>(bytes.size())); }
    std::string str() const { return stringOf(*this); }
};

inline bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

// With the first `from` replaced, which must be there.
inline std::string replaced(std::string text, const std::string& from, const std::string& to) {
    EXPECT_TRUE(has(text, from)) << from << " in " << text;
    return has(text, from) ? text.replace(text.find(from), from.size(), to) : text;
}

// With each `from` replaced, if there is any.
inline std::string replacedAll(std::string text, const std::string& from, const std::string& to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

inline std::string logText(const LogBase& log) {
    StringBuffer text;
    log.getText(text);
    return text.getString();
}

inline std::string lastErrorText(const ClsBase& object) {
    Text text;
    object.get_LastErrorText(text);
    return text.str();
}
