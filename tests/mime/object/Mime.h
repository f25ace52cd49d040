/*
 * Gives the tests short ways to read a message object: getters with an output argument become
 * functions that return a string, and Mime adds loading from bytes and a tree printed on one line.
 */
#pragma once

#include "core/strings/XString.h"
#include "mime/MimeTest.h"
#include "mime/object/ClsMime.h"
#include "support/Owned.h"
#include "support/Texts.h"

// What a getter gives through its last argument.
template <typename Object, typename Member, typename... Args>
std::string got(Object& object, Member member, Args&&... args) {
    XString out;
    (object.*member)(args..., out);
    return out.getUtf8();
}

inline std::string bytesOf(ClsMime& mime) {
    DataBuffer out;
    EXPECT_TRUE(mime.GetMimeBytes(out));
    return stringOf(out);
}

inline std::string bodyOf(ClsMime& mime) {
    DataBuffer out;
    EXPECT_TRUE(mime.GetBodyBinary(out));
    return stringOf(out);
}

struct Mime : ClsMime {
    Mime() = default;
    explicit Mime(const std::string& bytes) {
        DataBuffer buffer;
        buffer.append(bytes.data(), bytes.size());
        // A failed load is recorded but the test goes on, because ASSERT returns from the function
        // and cannot be used in a constructor.
        EXPECT_TRUE(LoadMimeBytes(buffer));
    }
    std::string field(const char* name) { return got(*this, &ClsMime::GetHeaderField, x(name)); }
    // Line ends become bars, the notation in which the tests write their expected texts.
    std::string structure() { return replacedAll(got(*this, &ClsMime::GetStructure, x("text")), "\r\n", "|"); }
    std::string log() { return got(*this, &ClsMime::get_LastErrorText); }
};
