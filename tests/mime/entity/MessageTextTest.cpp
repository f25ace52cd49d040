/*
 * Turns raw messages into editable UTF-8 text and back, and compares both directions. Bytes that
 * are no letters in their charset travel as pairs of placeholder characters, which raw() builds
 * for the expected texts. The final test starts from damaged messages and demands that text, once
 * made, survives the way to a message and back.
 */
#include "mime/entity/MessageText.h"
#include "mime/MimeTest.h"

namespace {

std::string textOf(const std::string& message) {
    DataBuffer bytes;
    bytes.append(message.data(), static_cast<unsigned int>(message.size()));
    EXPECT_TRUE(messageToText(bytes));
    return stringOf(bytes);
}

std::string messageOf(const std::string& text) {
    DataBuffer message;
    EXPECT_TRUE(textToMessage(text.data(), static_cast<unsigned int>(text.size()), message));
    return stringOf(message);
}

// What bytes become that are no letters.
std::string raw(const std::string& bytes) {
    // Each byte becomes two noncharacters, U+FDD0 plus the high half and U+FDE0 plus the low half:
    // FC gives EF B7 9F and EF B7 AC.
    std::string text;
    for (const unsigned char c : bytes)
        text += {'\xEF', '\xB7', static_cast<char>(0x90 + c / 16), '\xEF', '\xB7', static_cast<char>(0xA0 + c % 16)};
    return text;
}

const std::string kType = "Content-Type: text/plain; charset=";

TEST(MessageText, EachPartIsConvertedByItsOwnCharsetAndBack) {
    const std::string parts = "Subject: gr\xFC\xDF|Content-Type: multipart/mixed; boundary=\"b\"|||--b|" + kType,
                      next = "|--b|" + kType, end = "|--b--|";
    // Each pair must hold in both directions. Placeholders that are in a message already are
    // replaced byte by byte themselves, hence the raw() within raw(); otherwise the way back would
    // turn them into the byte they stand for.
    const std::pair<std::string, std::string> cases[] = {
        {"Subject: Ger\xE4t|" + kType + "iso-8859-1||Ger\xE4t|", "Subject: Gerät|" + kType + "iso-8859-1||Gerät|"},
        // The label holds, whatever the bytes could be as well.
        {kType + "ISO-8859-1||Ger\xC3\xA4t|", kType + "ISO-8859-1||GerÃ¤t|"},
        {kType + "Shift_JIS||\x95\x5C|a\\b|", kType + "Shift_JIS||表|a\\b|"},
        {parts + "windows-1252||\x80" + next + "utf-8||€" + next + "koi8-r||\xC1|--b|Content-Type: message/rfc822||" +
             kType + "\"windows-1251\"||\xE0" + end + "\xFC",
         "Subject: grüß|Content-Type: multipart/mixed; boundary=\"b\"|||--b|" + kType + "windows-1252||€" + next +
             "utf-8||€" + next + "koi8-r||а|--b|Content-Type: message/rfc822||" + kType + "\"windows-1251\"||а" + end +
             "ü"},
        // Bytes that are no letters come back, too.
        {kType + "utf-8||ä\xFC|ü|", kType + "utf-8||" + raw("\xC3\xA4\xFC") + "|ü|"},
        {"Content-Type: application/pdf||%\xC0\xFF|", "Content-Type: application/pdf||%" + raw("\xC0\xFF") + "|"},
        {kType + "x-unknown||\xE4" + raw("\x80") + "|", kType + "x-unknown||" + raw("\xE4" + raw("\x80")) + "|"},
        // Only a part's own type tells.
        {"Subject: ä||charset=koi8-r ü|Content-Type: text/plain; charset=koi8-r|",
         "Subject: ä||charset=koi8-r ü|Content-Type: text/plain; charset=koi8-r|"},
        {kType + "utf-8||\uF7E9|", kType + "utf-8||\uF7E9|"},
        {kType + "iso-2022-jp||\x1B$B0l\x1B(B|", kType + "iso-2022-jp||\x1B$B0l\x1B(B|"},
        {"Subject: ä||ö", "Subject: ä||ö"},
    };
    for (const auto& [message, text] : cases) {
        EXPECT_EQ(textOf(lines(message)), lines(text));
        EXPECT_EQ(messageOf(lines(text)), lines(message));
        // Line ends are kept as they are, even the doubled carriage return.
        EXPECT_EQ(textOf(lines(message, "\n")), lines(text, "\n"));
        EXPECT_EQ(textOf(lines(message, "\r\r\n")), lines(text, "\r\r\n"));
    }
    // Without a charset, bytes that are no UTF-8 are read as windows-1252, so 96 is a dash; 81,
    // which has no letter there, becomes U+0081.
    EXPECT_EQ(textOf("Subject: Ger\xE4t \x96\n\n\xFC"), "Subject: Gerät –\n\nü");
    EXPECT_EQ(textOf("Subject: \xE4\x81\n\nb"), "Subject: ä\u0081\n\nb");
    // Escape sequences stay visible in the text, but a letter typed in their place is still
    // encoded.
    EXPECT_EQ(messageOf(lines(kType + "iso-2022-jp||一|")), lines(kType + "iso-2022-jp||\x1B$B0l\x1B(B|"));
}

TEST(MessageText, ALetterThatTheCharsetLacksMakesThePartUtf8) {
    // One missing letter relabels the whole part, and the other parameters of its type stay.
    EXPECT_EQ(messageOf(lines("Subject: ä|" + kType + "latin1; x=y||5 €|")),
              lines("Subject: ä|" + kType + "utf-8; x=y||5 €|"));
    // What a multipart names stays: its parts are in it.
    const std::string type = "|Content-Type: multipart/mixed; charset=latin1; boundary=b||--b||";
    // The part has no type of its own, so it follows the multipart: its ä becomes E4, although the
    // € of the subject can only be UTF-8.
    EXPECT_EQ(messageOf(lines("Subject: €" + type + "ä|--b--|")), lines("Subject: €" + type + "\xE4|--b--|"));
}

TEST(MessageText, NoDamageCostsALetter) {
    forMutationsOf(
        lines("Subject: \xE4|Content-Type: multipart/mixed; boundary=b||--b|" + kType + "koi8-r||\xC1\xC2|--b|" +
              "Content-Type: multipart/mixed; boundary=c||--c|Content-Type: message/rfc822||" + kType +
              "utf-8||äöü|--c--|--b|" + kType + "gb2312||\xC4\xE3|--b--|"),
        [](std::string message) {
            message = replacedAll(message, "\0"s, " ");
            const std::string text = textOf(message);
            // The comparison starts from the text, not from the damaged bytes, because it is the
            // text that must not lose anything.
            ASSERT_EQ(textOf(messageOf(text)), text) << message;
        });
}

}  // namespace
