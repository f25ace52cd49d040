/*
 * Runs the static functions of MimeParser over short raw texts: finding, counting, listing and
 * splitting header fields, reading parameters out of a field value, and taking what follows the
 * header. Results land in buffers of the caller, so the first test clears its shared one after
 * each look.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"
#include "mime/header/MimeParser.h"

static const char kMessage[] = "R: 1\r\nTo:  a\r\n\tb\r\nr:2\r\n\r\nR: 3\r\nsubject: in the body";

TEST(MimeParser, FindsFieldsAsWritten) {
    StringBuffer out;
    const auto taken = [&out](bool found) {
        const std::string text = found ? out.getString() : "(none)";
        out.clear();
        return text;
    };
    EXPECT_EQ(taken(MimeParser::getHeaderField(kMessage, "TO", out)), " a\r\n\tb\r\n");
    // The lookup by name goes on past the empty line into the body, while the count below stops
    // there and gives 2, not 3.
    EXPECT_EQ(taken(MimeParser::getHeaderField(kMessage, "Subject", out)), "in the body");
    EXPECT_EQ(taken(MimeParser::getHeaderField(kMessage, "T", out)), "(none)");
    EXPECT_EQ(MimeParser::getHeaderFieldCount(kMessage, "r"), 2);
    EXPECT_EQ(taken(MimeParser::getNthHeaderField(1, kMessage, "R", out)), "2\r\n");
    EXPECT_EQ(taken(MimeParser::getNthHeaderField(2, kMessage, "R", out)), "(none)");
    EXPECT_EQ(taken(MimeParser::getFullExactHeaderField(false, kMessage, "R", out)), "r:2\r\n");
    EXPECT_EQ(taken(MimeParser::getHeaderFieldNames(kMessage, out)), "R:To:r");
    // The b inside the quotes and the start of bh do not match B. The word right before the equals
    // sign does, so "c b= 1 2 " belongs to B and c finds nothing.
    const char* value = "a/b; bh=\"x;b=y\"; c b= 1 2 ;e=";
    EXPECT_EQ(taken(MimeParser::getSubField(value, "B", out)), "1 2 ");
    EXPECT_EQ(taken(MimeParser::getSubField(value, "bh", out)), "x;b=y");
    EXPECT_EQ(taken(MimeParser::getSubField(value, "e", out)), "");
    EXPECT_EQ(taken(MimeParser::getSubField(value, "c", out)), "(none)");

    ExtPtrArraySb fields;
    fields.m_ownsObjects = true;
    MimeParser::splitHeaderFields(kMessage, fields);
    ASSERT_EQ(fields.getSize(), 3);
    MimeParser::unfoldMimeHeader(*fields.sbAt(1));
    EXPECT_STREQ(fields.strAt(1), "To:  a\tb\r\n");
}

TEST(MimeParser, TheFirstEmptyLineEndsTheHeader) {
    DataBuffer body;
    EXPECT_FALSE(MimeParser::getEntireAfterHeader("A: 1\r\n\r\n", 8, body));
    EXPECT_TRUE(MimeParser::getEntireAfterHeader("A:\n\nb\r\n\r\nc", 10, body));
    EXPECT_TRUE(body.equals2("b\r\n\r\nc", 6));
}
