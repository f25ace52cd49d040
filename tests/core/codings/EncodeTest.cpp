/*
 * Checks _clsEncode, which keeps a coding mode chosen by name and uses it for the encoding and
 * decoding calls that follow. The tests cover the names, the options inside a mode name, replacing
 * against appending, and how strictly two ways of decoding treat damaged text.
 */
#include <gtest/gtest.h>

#include "core/codings/_clsEncode.h"
#include "core/log/LogNull.h"

TEST(Encode, NamesSelectModes) {
    const struct {
        const char* name;
        int id;
    } cases[] = {
        {"BASE 64", 1},     {"base-64", 1},      {"base64url", 20},       {"hex-lower", 25},
        {"hexadecimal", 3}, {"us-ascii", 6},     {"quoted-printable", 2}, {"ascii85", 26},
        {"utf-8", 0},       {"url_rfc1738", 11}, {"declist", 23},         {"dec", 19},
        {"x-uu", 8},        {"q", 15},           {"thumbprint", 18},      {"unicodeescape-all", 27},
    };
    for (auto& c : cases) EXPECT_EQ(_clsEncode::parseEncodingName(c.name), c.id) << c.name;
    // Names and ids must lead back to each other, except for 5 and 9, whose names are not parsed
    // again.
    for (int id = 1; id <= 28; id++) {
        const char* name = _clsEncode::encodingIdToName(id);
        if (id != 5 && id != 9) {
            EXPECT_EQ(_clsEncode::parseEncodingName(name), id) << name;
        }
    }
    _clsEncode encode;
    encode.put_EncodingMode("hex");
    // A name that is no mode leaves the mode as it was, here 3 for hex.
    encode.put_EncodingMode("utf-8");
    EXPECT_EQ(encode.get_EncodingModeInt(), 3);
}

static std::string encodeString(const char* mode, const char* text) {
    LogNull log;
    _clsEncode encode;
    encode.put_EncodingMode(mode);
    XString out("before");
    EXPECT_TRUE(encode.encodeString(XString(text), "utf-8", false, out, log));
    return out.getUtf8();
}

TEST(Encode, UnicodeEscapes) {
    // The four-byte character is U+1F600. Less 0x10000 that is 0xF600, whose upper and lower ten
    // bits give the surrogates D83D and DE00.
    const char* const text = "A\xC3\xA9\xF0\x9F\x98\x80\n";
    EXPECT_EQ(encodeString("unicodeescape", text), "A\\u00e9\\ud83d\\ude00\n");
    EXPECT_EQ(encodeString("unicodeescape-curly-upper", text), "A\\u{00E9}\\u{D83D}\\u{DE00}\n");
    // With "all" the plain A is escaped as well, and entities have no leading zeros.
    EXPECT_EQ(encodeString("unicodeescapeall htmldec", "A\xC3\xA9"), "&#65;&#233;");
    EXPECT_EQ(encodeString("unicodeescape htmlhex", "\xC3\xA9"), "&#xe9;");
    EXPECT_EQ(encodeString("unicodeescape plus", "\xC3\xA9"), "u+00e9");
    EXPECT_EQ(encodeString("unicodeescape angle", "\xC3\xA9"), "<00e9>");
}

TEST(Encode, AppendsOrReplaces) {
    LogNull log;
    DataBuffer data, back;
    data.appendStr("\xC3\xA9");
    const struct {
        const char *mode, *appended;
    } cases[] = {{"hex_lower", "Ac3a9"},
                 {"fingerprint", "Ac3:a9"},
                 {"declist", "195,169"},
                 {"json", "\xC3\xA9"},
                 {"base64", "Aw6k="}};
    for (auto& c : cases) {
        _clsEncode encode;
        encode.put_EncodingMode(c.mode);
        XString out("A");
        // Here true asks for appending, and yet the table expects the "A" to be gone for declist
        // and json.
        EXPECT_TRUE(encode.encodeBinary(data, out, true, log));
        EXPECT_STREQ(out.getUtf8(), c.appended);
        // The text must now hold nothing but the encoding, or the decoding below would not give
        // back the data.
        encode.encodeBinary(data, out, false, log);
        back.appendStr("before");
        EXPECT_TRUE(encode.decodeBinary(out, back, false, log));
        EXPECT_TRUE(back.equals(data)) << c.mode;
    }
    _clsEncode escapes;
    escapes.put_EncodingMode("unicodeescape");
    EXPECT_FALSE(escapes.decodeBinary(XString("a"), back, false, log));
    EXPECT_TRUE(back.equals(data));
}

TEST(Encode, UuBringsItsModeAndName) {
    LogNull log;
    _clsEncode writer, reader;
    writer.put_EncodingMode("uu");
    reader.put_EncodingMode("uu");
    writer.put_UuMode(StringBuffer("600"));
    writer.put_UuFilename(XString("caf\xC3\xA9.txt"));
    DataBuffer data, back;
    data.appendStr("Cat");
    XString text, mode, name;
    EXPECT_TRUE(writer.encodeBinary(data, text, false, log));
    // The reader was given no mode or file name; both come from the first line of the uu text.
    EXPECT_TRUE(reader.decodeBinary(text, back, false, log));
    reader.get_UuMode(mode);
    reader.get_UuFilename(name);
    EXPECT_TRUE(back.equals(data));
    EXPECT_STREQ(mode.getUtf8(), "600");
    EXPECT_STREQ(name.getUtf8(), "caf\xC3\xA9.txt");
    EXPECT_FALSE(reader.decodeBinary(XString("no block"), back, false, log));
}

TEST(Encode, ForeignCharactersArePassedOverAndWhatIsCutOffIsRefused) {
    const struct {
        // The result under key is for decodeExactly, the one under data for decodeData. They
        // differ on "-" and "_" in plain base64: decodeData reads them as digits, decodeExactly
        // passes over them. So "fn5-fn_-" leaves "fn5f", which is "~~_", and an "n" that adds
        // nothing.
        const char *mode, *text, *key, *data;  // null: refused
    } cases[] = {
        {"base64", " YWJj\r\nZGU=\n", "abcde", "abcde"},
        {"base64", "YWJjZGU", "abcde", "abcde"},
        {"base64", "\"> YWJj, ZG\xC2\xA0U=\xE2\x80\x8B.\"", "abcde", "abcde"},
        {"base64", "fn5+fn\\/+", "~~~~\x7F\xFE", "~~~~\x7F\xFE"},
        {"base64", "YW&#13;\nJj", "abc", "abc"},
        {"base64", "YWJj-_", "abc", "abc\xFB"},  // keys have always lost these two under "base64"
        {"base64", "fn5-fn_-", "~~_", "~~~~\x7F\xFE"},
        {"base64url", "fn5-fn_-", "~~~~\x7F\xFE", "~~~~\x7F\xFE"},
        {"base64", "", "", ""},
        {"base64", "YWJjZ", nullptr, nullptr},
        {"base64", "YQ==YWJj", nullptr, nullptr},
        {"hex", "0x61:62 63\r\n64-65", "abcde", "abcde"},
        {"hex", "\\x61\\x62", "ab", "ab"},
        {"hex", "161", "\x01\x61", "\x01\x61"},  // a number that has lost its leading zero
        {"qp", "a*=62", "a*b", "a*b"},
        {"b64", "YWJj", "abc", "abc"},
    };
    LogNull log;
    for (const auto& c : cases) {
        _clsEncode encode;
        encode.put_EncodingMode(c.mode);
        for (const bool isKey : {true, false}) {
            const char* const decoded = isKey ? c.key : c.data;
            DataBuffer out;
            out.appendStr("before");
            const XString text(c.text);
            EXPECT_EQ(isKey ? encode.decodeExactly(text, out, log) : encode.decodeData(text, out, log),
                      decoded != nullptr)
                << c.text;
            // The earlier content must be gone in either case: replaced on success and emptied
            // when the text is refused.
            EXPECT_EQ(std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize()), decoded ? decoded : "")
                << c.text;
        }
    }
}

TEST(Encode, Base64WithCarriageReturnEntities) {
    LogNull log;
    _clsEncode encode;
    DataBuffer out;
    // The 1 and the 3 in the entity are base64 digits themselves, so it has to be passed over as a
    // whole to leave "YWJj".
    EXPECT_TRUE(encode.decodeBinary(XString("YW&#13;\nJj"), out, false, log));
    EXPECT_TRUE(out.equals2("abc", 3));
}
