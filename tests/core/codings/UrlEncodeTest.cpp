#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/strings/StringBuffer.h"

TEST(UrlEncode, VariantsKeepDifferentCharacters) {
    const char* const input = "a b&c=d/\xC3\xA9~,*$'+!";
    using Encoder = void (*)(const void*, unsigned int, StringBuffer&);
    const struct {
        Encoder encode;
        const char* expected;
    } cases[] = {
        {_zvUrlEncode::urlEncodeRfc3986, "a%20b%26c%3Dd%2F%C3%A9~,%2A%24%27%2B%21"},
        {_zvUrlEncode::urlEncodeOAuth1, "a%20b%26c%3Dd%2F%C3%A9~%2C%2A%24%27%2B%21"},
        {_zvUrlEncode::urlEncodeRfc2396, "a%20b%26c%3Dd%2F%C3%A9~%2C*%24'%2B!"},
        {_zvUrlEncode::urlEncodeRfc1738, "a%20b%26c%3Dd%2F%C3%A9%7E,*$'+!"},
        {_zvUrlEncode::urlEncode3, "a+b&c=d%2F%C3%A9%7E%2C%2A%24%27%2B%21"},
    };
    for (auto& c : cases) {
        StringBuffer out;
        c.encode(input, strlen(input), out);
        EXPECT_STREQ(out.getString(), c.expected);
    }
    StringBuffer zeros;
    _zvUrlEncode::urlEncodeOAuth1("\0\xFF", 2, zeros);
    EXPECT_STREQ(zeros.getString(), "%00%FF");
}

TEST(UrlEncode, Decodes) {
    const char* const cases[][2] = {{"a+b%2fc%2F%2B", "a b/c/+"}, {"100%", "100"}, {"%4", ""}, {"", ""}};
    for (auto& c : cases) {
        DataBuffer out;
        StringBuffer inPlace(c[0]);
        _zvUrlEncode::urlDecode(c[0], out);
        _zvUrlEncode::urlDecodeSb(inPlace);
        EXPECT_TRUE(out.equals2(c[1], strlen(c[1]))) << c[0];
        EXPECT_STREQ(inPlace.getString(), c[1]);
    }
}
