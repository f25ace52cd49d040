/*
 * Checks how text is split into mailboxes of a friendly name and an address, and how mailboxes are
 * written back as header text. The helper functions render each mailbox as "[name|address]", so a
 * parsed list can be compared as one string. Parsing is covered for lists and for one mailbox. The
 * other direction is covered by emitting awkward names and parsing the result again, and by the
 * folding of long lists.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/containers/ExtPtrArray.h"
#include "core/log/LogNull.h"
#include "mime/header/_zvEmailAddress.h"

namespace {

std::string shown(const _zvEmailAddress& mailbox) {
    return std::string("[") + mailbox.m_friendlyName.getString() + "|" + mailbox.m_address.getString() + "]";
}

// Names are decoded after parsing and before rendering, so the expected strings hold readable text
// instead of encoded words.
std::string parsed(const std::string& text) {
    LogNull log;
    ExtPtrArray list;
    list.m_ownsObjects = true;
    _zvEmailAddress::parseAndLoadList(text.c_str(), list, 0, log);
    std::string all;
    for (int i = 0; i < list.getSize(); i++) {
        auto* mailbox = static_cast<_zvEmailAddress*>(list.elementAt(i));
        mailbox->decodeFriendlyName(log);
        all += shown(*mailbox);
    }
    return all;
}

}  // namespace

TEST(EmailAddress, ParsesLists) {
    // A comma or semicolon does not always separate mailboxes. "Doe, Jo <jo@x>" stays one mailbox
    // because an address in angle brackets follows the words, while "root, admin, a@x" has none
    // and becomes three.
    const char* const cases[][2] = {
        {"\"A, \\\"B\" <a@x>, b@x,\r\n C  D <c@x>", "[A, \"B|a@x][|b@x][C D|c@x]"},
        {"Team: a@x, b@x;", "[Team:|a@x][|b@x]"},
        {"a@x;b@x; <c@x>;; d; e <d@x>", "[|a@x][|b@x][|c@x][d; e|d@x]"},
        {"undisclosed-recipients:;", "[|undisclosed-recipients:;]"},
        {"root, admin, a@x", "[|root][|admin][|a@x]"},
        {"Doe, Jo <jo@x>, b@x, old@x <new@x>; At @ Acme, Inc <s@x>",
         "[Doe, Jo|jo@x][|b@x][old@x|new@x][At @ Acme, Inc|s@x]"},
        {"Team:a@x,B <b@x>; CN=jdoe <j@x>", "[Team:|a@x][B|b@x][CN=jdoe|j@x]"},
        {"a@x (Ann (A) Lee), B <b@x> (work), c@x(C)", "[Ann (A) Lee|a@x][B|b@x][C|c@x]"},
        {"(ceo@bank) eve@x", "[(ceo@bank)|eve@x]"},
        {"sad :-( <a@x>, ( <b@x>, glad :-) <c@x>", "[sad :-(|a@x][(|b@x][glad :-)|c@x]"},
        {"a@x\r\nDATA", "[|a@x][|DATA]"},
        {"\"/PN=A B/\"@x, <\"a,b\"@x>", "[|\"/PN=A B/\"@x][|\"a,b\"@x]"},
        {"=?utf-8?Q?J=C3=B6?= =?utf-8?Q?rg?= Lee <j@x>", "[Jörg Lee|j@x]"},
        {"=?utf-8?Q?A_<a@x>,_b@x?=", "[A|a@x][|b@x]"},
        {"a@x, =?utf-8?Q?B_<b@x>?=", "[|a@x][B|b@x]"},
        {"=?utf-8?Q?=3Cceo@bank=3E?= <eve@x> =?utf-8?Q?b@x?=", "[<ceo@bank>|eve@x]"},
        {"Root <root>, \"T\" <t> ; A <a@x>", "[Root|root][T|t][A|a@x]"},
        {"root (Cron Daemon), J (Jo) Lee <j@x>", "[Cron Daemon|root][J (Jo) Lee|j@x]"},
        {"<b>Ann</b> <a@x>", "[bAnn/b|a@x]"},
        {"<>, ,", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c[0]), c[1]);

    std::string nested = "a@x";
    for (int depth = 1; depth <= 80; depth++) {
        std::string word = "=?utf-8?Q?";
        // "=" and "?" must be escaped, or the inner word's "?=" would end the outer word early. At
        // depth 4 the address is still reached, and at depth 80 the list must come back empty.
        for (char c : nested) word += c == '=' ? "=3D" : c == '?' ? "=3F" : std::string(1, c);
        nested = word + "?=";
        if (depth == 4 || depth == 80) {
            EXPECT_EQ(parsed(nested), depth == 4 ? "[|a@x]" : "");
        }
    }
}

TEST(EmailAddress, ParsesOneMailbox) {
    const char* const cases[][3] = {
        {"Lee, Ann <a@x>", "[Lee, Ann|a@x]", "x"},
        {"\"b@y <c>\" <a@x>", "[b@y <c>|a@x]", "x"},
        {"ceo@bank < eve@x>", "[ceo@bank|eve@x]", "x"},
        {"A <a,b@x>", "[A|a,b@x]", "x"},
        {"\"a@y b\"@x", "[|\"a@y b\"@x]", "x"},
        {"\"A <a@x>\"", "[A|a@x]", "x"},
        {"a@x <>", "[|a@x]", "x"},
        {"_ATSYM_ <a@x>", "[_ATSYM_|a@x]", "x"},
        {"Cron, Daemon <root>", "[Cron, Daemon|root]", "Cron, Daemon <root>"},
        {" host ", "[|host]", "host"},
    };
    LogNull log;
    // One mailbox object serves all cases, so each load must replace the former name. The case
    // without a name that follows "A <a,b@x>" would otherwise still show "A".
    _zvEmailAddress mailbox;
    for (const auto& c : cases) {
        EXPECT_TRUE(mailbox.loadSingleEmailAddr(c[0], 0, log));
        EXPECT_EQ(shown(mailbox), c[1]);
        StringBuffer domain;
        // The domain is looked up from the raw text. If the address has no "@", the whole trimmed
        // input comes back, as with "Cron, Daemon <root>".
        EXPECT_TRUE(_zvEmailToDomain(c[0], domain, log));
        EXPECT_STREQ(domain.getString(), c[2]);
    }
    EXPECT_FALSE(mailbox.loadSingleEmailAddr("<>", 0, log));
}

TEST(EmailAddress, NoNameBecomesARecipient) {
    for (const char* name : {"x\" <eve@e>, \"y", "ü <eve@e>, y", "a\\", "eve@e", "=?x?Q?", "(", "Jörg Lee"}) {
        for (int form = 0; form < 3; form++) {
            _zvEmailAddress mailbox;
            mailbox.m_friendlyName.setN(name, strlen(name));
            mailbox.m_address.setN("a@x", 3);
            StringBuffer out;
            mailbox.emitSelfAsMimeField(28591, true, form > 0, form > 1, out);
            // A second mailbox is appended so that a quote, bracket or encoded word left open by
            // the first name would swallow or split it and change the result.
            EXPECT_EQ(parsed(out.getString() + std::string(", =?utf-8?Q?b?= <b@x>")), shown(mailbox) + "[b|b@x]");
        }
    }
}

TEST(EmailAddress, LongListsAreFolded) {
    LogNull log;
    ExtPtrArray list;
    list.m_ownsObjects = true;
    for (int i = 0; i < 7; i++) _zvEmailAddress::parseAndLoadList("a@example.org", list, 0, log);
    StringBuffer out;
    _zvEmailAddress::emitAsMimeField(list, 0, true, true, false, out, log);
    // The addresses are shortened only after emission, so the break reflects their full length:
    // four of 13 characters with their commas and spaces fill 59.
    out.replaceAllOccurances("a@example.org", "a");
    EXPECT_STREQ(out.getString(), "a, a, a, a,\r\n a, a, a");
}
