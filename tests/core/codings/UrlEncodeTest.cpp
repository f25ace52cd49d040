/*
 * Runs one input through the URL encoding variants, which differ in how they treat spaces and
 * punctuation, then decodes text with good and broken escapes. The encoders share one signature,
 * so a table of function pointers can drive them.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/strings/StringBuffer.h"

TEST(UrlEncode, VariantsKeepDifferentCharacters) {
    // Holds the characters on which the variants disagree, such as the space, "~", the comma and
    // "*", and a two-byte UTF-8 letter, whose bytes are escaped one by one in each variant.
    const char* const input = "a b&c=d/\xC3\xA9~,*$'+!";
    using Encoder = void (*)(const void*, unsigned int, StringBuffer&);
    const struct {
        Encoder encode;
        const char* expected;
    } cases[] = {
        {_zvUrlEncode::urlEncodeRfc3986, "a%20b%26c%3Dd%2F%C3%A9~,%2A%24%27%2B%21"},
        {_zvUrlEncode::urlEncodeOAuth1, "a%20b%26c%3Dd%2F%C3%A9~%2C%2A%24%27%2B%21"},
        {_zvUrlEncode::urlEncodeRfc2396, "a%20b%26c%3Dd%2F%C3%A9~%2C*%24'%2B!"},
        {_zvUrlEncode::urlEncodeRfc1738, "a%20b%26c%3Dd%2F%C3%A9%7E,*$'%2B!"},
        {_zvUrlEncode::urlEncode3, "a+b&c=d%2F%C3%A9%7E%2C%2A%24%27%2B%21"},
        {_zvUrlEncode::urlEncodeWritten, "a%20b&c=d/%C3%A9~,*$'+!"},
        {_zvUrlEncode::urlEncodeName, "a+b%26c%3Dd/%C3%A9~,*$'+!"},
    };
    for (auto& c : cases) {
        StringBuffer out;
        c.encode(input, strlen(input), out);
        EXPECT_STREQ(out.getString(), c.expected);
    }
    StringBuffer written;
    // This variant takes a URL that is already written out, so it leaves "%" alone: %2f isn't
    // escaped a second time, and a stray "%" stays too.
    _zvUrlEncode::urlEncodeWritten("/a;b(1)[2]:@%2f%?\"#<>\\^`{|}\n\x7f", written);
    EXPECT_STREQ(written.getString(), "/a;b(1)[2]:@%2f%?%22%23%3C%3E%5C%5E%60%7B%7C%7D%0A%7F");
    StringBuffer zeros;
    // The length is given because the data starts with a zero byte, which must be escaped and not
    // end the input.
    _zvUrlEncode::urlEncodeOAuth1("\0\xFF", 2, zeros);
    EXPECT_STREQ(zeros.getString(), "%00%FF");
}

TEST(UrlEncode, Decodes) {
    // A "%" without two hex digits after it stays as text. In "%%41" the first one is followed by
    // "%4", so it stays, and the second then gives A.
    const char* const cases[][2] = {
        {"a+b%2fc%2F%2B", "a b/c/+"}, {"100%", "100%"}, {"%4", "%4"}, {"50% off %4g%%41", "50% off %4g%A"}, {"", ""}};
    for (auto& c : cases) {
        DataBuffer out;
        StringBuffer inPlace(c[0]);
        _zvUrlEncode::urlDecode(c[0], out);
        _zvUrlEncode::urlDecodeSb(inPlace);
        EXPECT_TRUE(out.equals2(c[1], strlen(c[1]))) << c[0];
        EXPECT_STREQ(inPlace.getString(), c[1]);
    }
    StringBuffer name("x");
    // Unlike the calls above, this one keeps "+" and appends to what the buffer holds. The length
    // 6 ends the input after %2B, so %41 isn't read.
    _zvUrlEncode::percentDecode("a+b%2B%41", 6, name);
    EXPECT_STREQ(name.getString(), "xa+b+");
}
