/*
 * Tests how dates are read from mail, HTTP, ISO, JSON and certificate texts, and how they are
 * written in those and other systems' forms. The fixture sets a fixed time zone before each test,
 * since the local times expected depend on it. Most tests parse a text into a ZelvaneSysTime and
 * compare its UTC form, so that an offset in the input shows up as a shift of the hour. Another
 * test feeds damaged texts through the same calls and only asks that they return.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"
#include "support/Mutations.h"
#include "support/TimeRecords.h"

namespace {

class Dates : public testing::Test {
  protected:
    void SetUp() override {
        // Berlin is one hour ahead of UTC in winter and two in summer. tzset makes the C library
        // take up the new value.
        setenv("TZ", "Europe/Berlin", 1);
        tzset();
    }
    static std::string atom(ZelvaneSysTime& t) {
        StringBuffer out;
        // Gives the time in UTC, whatever zone it was read in, so results from different offsets
        // can be compared as text.
        _zvDateParser::SysTimeToAtomDate(t, out, false);
        return out.getString();
    }
    LogNull log;
};

#ifndef _WIN32
TEST_F(Dates, CalendarAgreesWithTheCLibrary) {
    // Runs from the start of year 1 to the end of year 9999. A step of 97 days is 13 weeks and 6
    // days, and 12345 seconds more, so that weekday and time of day vary along with the date.
    for (long long t = -62135596800LL; t < 253402300799LL; t += 86400LL * 97 + 12345) {
        time_t seconds = t;
        tm expected;
        gmtime_r(&seconds, &expected);
        ZelvaneSysTime s;
        s.fromUnixTime(false, t);
        // The C library counts years from 1900 and months from 0, while the fields here hold the
        // full year and months from 1.
        ASSERT_EQ(s.m_year, expected.tm_year + 1900) << t;
        ASSERT_EQ(s.m_month, expected.tm_mon + 1) << t;
        ASSERT_EQ(s.m_day, expected.tm_mday) << t;
        ASSERT_EQ(s.dayOfWeek(), expected.tm_wday) << t;
        ASSERT_EQ(s.toUnixTime_gmt64(), t);
    }
}
#endif

TEST_F(Dates, ReadsMailAndHttpDates) {
    // An offset is subtracted to reach UTC: 23:00:00 -0030 becomes 23:30:00. 12:05 am is 00:05,
    // and EST adds five hours to make 05:05. A missing time of day means midnight, but a missing
    // year is refused. The weekday is not compared with the date: 9 April 2003 was a Wednesday,
    // yet the row that says Thursday is read. Null marks a text that must be refused.
    const struct {
        const char* text;
        const char* expected;
    } cases[] = {
        {"Tue, 05 Mar 2024 14:03:09 +0100", "2024-03-05T13:03:09Z"},
        {"Tue, 05 Mar 2024 14:03:09+0100", "2024-03-05T13:03:09Z"},
        {"Tuesday, 05-Mar-24 13:03:09 GMT", "2024-03-05T13:03:09Z"},
        {"Tue,05 Mar 2024 13:03:09 GMT", "2024-03-05T13:03:09Z"},
        {"Sun Nov  6 1994", "1994-11-06T00:00:00Z"},
        {"12 August 2024", "2024-08-12T00:00:00Z"},
        {"Thursday, April 09, 2003 9:00 AM", "2003-04-09T09:00:00Z"},
        {"Sun Nov  6 08:49:37 1994", "1994-11-06T08:49:37Z"},
        {"Sun Nov  6 08:49:37 EST 1994", "1994-11-06T13:49:37Z"},
        {"Sun Nov  6 08:49:37 +0100 1994 ", "1994-11-06T07:49:37Z"},
        {"\"6 Nov 1994 08:49\"", "1994-11-06T08:49:00Z"},
        {"Mar 5 2024 12:05:00 am EST", "2024-03-05T05:05:00Z"},
        {"5 Mar 2024 1:05:00 PM Pacific Standard Time", "2024-03-05T21:05:00Z"},
        {"Wed, 31 Dec 1969 23:00:00 -0030", "1969-12-31T23:30:00Z"},
        {"1 dez 1965 00:00:00 GMT", "1965-12-01T00:00:00Z"},
        {"Fri, 01 Jan 2100 00:00:00 GMT", "2100-01-01T00:00:00Z"},
        {"5 Sept. 2024 10:00:00 GMT", "2024-09-05T10:00:00Z"},
        {"5 Marketplaces 2024 10:00:00 GMT", nullptr},
        {"5 Mar 2024 at ten", nullptr},
        {"2024-03-05T14:03:09.25+01:00", "2024-03-05T13:03:09Z"},
        {"2024-03-05 14:03:09 +0100", "2024-03-05T13:03:09Z"},
        {"2024-03-05 14:03:09.5 UTC", "2024-03-05T14:03:09Z"},
        {"2024-03-05 02:03:09 PM", nullptr},
        {"2024-03-05 02:03:09 PM +0100", nullptr},
        {"2024-03-05 14:03:09 America/New_York", nullptr},
        {"Nov 12", nullptr},
        {"12 Nov 14:03:09 GMT", nullptr},
        {"Nov 12 14:03:09", nullptr},
        {"5 Mar 00 14:03:09 GMT", "2000-03-05T14:03:09Z"},
        {"Tue Mar 05 2024 14:03:09 GMT+0100 (CET)", "2024-03-05T13:03:09Z"},
        {"Tue, 05 Mar 2024 14:03:09 XYZT", "2024-03-05T14:03:09Z"},  // a mail keeps its date
        {"32 Mar 2024 10:00:00 GMT", nullptr},
        {"", nullptr},
        {"Tue,", nullptr},
    };
    for (const auto& c : cases) {
        ZelvaneSysTime t;
        ASSERT_EQ(_zvDateParser::parseRFC822Date(c.text, t, log), c.expected != nullptr) << c.text;
        if (c.expected) {
            EXPECT_EQ(atom(t), c.expected) << c.text;
        }
    }
}

TEST_F(Dates, LoadsEveryForm) {
    // Digits alone are seconds since 1970, unless they have the length of a certificate's time.
    // The number in /Date()/ is in milliseconds and already UTC, so 7200000 is 02:00 and the +0100
    // behind it shifts nothing. The last two rows cross the year's end in either direction. Empty
    // text succeeds and gives the epoch.
    const struct {
        const char* text;
        const char* expected;
    } cases[] = {
        {"", "1970-01-01T00:00:00Z"},
        {"86400", "1970-01-02T00:00:00Z"},
        {"20240102030405.123Z", "2024-01-02T03:04:05Z"},
        {"240102030405Z", "2024-01-02T03:04:05Z"},
        {"20240102030405Z", "2024-01-02T03:04:05Z"},
        {"/Date(7200000+0100)/", "1970-01-01T02:00:00Z"},
        {"/Date(-86400000)/", "1969-12-31T00:00:00Z"},
        {"2024-01-01T00:30:00+01:00", "2023-12-31T23:30:00Z"},
        {"2023-12-31T23:30:00-01:00", "2024-01-01T00:30:00Z"},
    };
    for (const auto& c : cases) {
        ZelvaneSysTime t;
        t.getCurrentLocal();  // nothing of it stays
        ASSERT_TRUE(t.loadAnyFormat(StringBuffer(c.text))) << c.text;
        EXPECT_EQ(atom(t), c.expected) << c.text;
    }
    ZelvaneSysTime cut;  // a certificate's text that ends early
    // Read with a two-digit year, the text has year 24 and month 01, and then ends; the day is
    // left at 0.
    cut.fromX509("2401", false);
    EXPECT_EQ(cut.m_month, 1);
    EXPECT_EQ(cut.m_day, 0);
}

TEST_F(Dates, SurviveMutatedInput) {
    const char* const texts[] = {"Tue, 05 Mar 2024 14:03:09 +0100",
                                 "\"5 Mar 24 1:05:00 PM Pacific Standard Time\"",
                                 "2024-03-05T14:03:09.25+01:00",
                                 "/Date(7200000+0100)/",
                                 "20240102030405.123Z",
                                 "240102030405Z"};
    Mutations damaged(30000, "0199+-:TZ /,(\"");
    damaged.m_fewest = 0;
    while (damaged.next()) {
        const std::string text = damaged.copyOf(damaged.anyOf(texts));
        ZelvaneSysTime t;
        StringBuffer out;
        // The result is ignored on purpose: the conversions below must also cope with whatever a
        // failed parse leaves in the fields.
        t.loadAnyFormat(StringBuffer(text.c_str()));
        t.toLocalSysTime();
        t.getRfc822String(out);
        t.fromX509(text.c_str(), damaged.below(2));
        t.getRfc822String(out);
    }
}

TEST_F(Dates, LocalTimeFollowsTheZoneOnBothSidesOfAChange) {
    StringBuffer out;
    const struct {
        const char* utc;
        // Summer time starts at 01:00 UTC on 31 March 2024, so one second takes local time from
        // 01:59:59 to 03:00:00. The rows for 2060 and 1965 ask for an offset far from the present.
        const char* local;
    } cases[] = {{"2024-03-31T00:59:59Z", "2024-03-31T01:59:59+01:00"},
                 {"2024-03-31T01:00:00Z", "2024-03-31T03:00:00+02:00"},
                 {"2060-07-01T12:00:00Z", "2060-07-01T14:00:00+02:00"},
                 {"1965-01-01T12:00:00Z", "1965-01-01T13:00:00+01:00"}};
    for (const auto& c : cases) {
        ZelvaneSysTime t;
        ASSERT_TRUE(t.loadAnyFormat(StringBuffer(c.utc)));
        _zvDateParser::SysTimeToRfc3339(t, true, false, out, true);
        EXPECT_STREQ(out.getString(), c.local);
        // Writing the local form must not have changed the time itself.
        EXPECT_EQ(atom(t), c.utc);
    }
    ZelvaneSysTime t;
    t.loadAnyFormat(StringBuffer("2024-03-05T13:03:09Z"));
    t.toLocalSysTime();
    t.getRfc822String(out);
    EXPECT_STREQ(out.getString(), "Tue, 05 Mar 2024 14:03:09 +0100");
    // Replaces the local time held so far, and the zone with it: the next text ends in GMT, not
    // +0100.
    ASSERT_TRUE(t.fromAsnUtcDateTime("261228093000Z"));  // the time of a signature
    t.getRfc822String(out);
    EXPECT_STREQ(out.getString(), "Mon, 28 Dec 2026 09:30:00 GMT");
    t.loadAnyFormat(StringBuffer("2024-03-05T13:03:09Z"));
    // The PDF form is written in local time, so 13:03:09 UTC appears as 14:03:09 with the offset
    // behind it.
    _zvDateParser::generatePdfMDate(t, out);
    EXPECT_STREQ(out.getString(), "D:20240305140309+01'00'");
}

TEST_F(Dates, OtherSystemsFormats) {
    ZelvaneFileTime epoch;
    // A new file time stands for the start of 1970. The two halves make 116444736000000000 steps
    // of 100 nanoseconds, counted from 1601.
    EXPECT_EQ(epoch.getHighDateTime(), 27111902u);
    EXPECT_EQ(epoch.getLowDateTime(), 3577643008u);
    _FILETIME ft;
    epoch.toFILETIME(ft);
    epoch.fromFILETIME(ft);
    EXPECT_EQ(epoch.toUnixTime64(), 0);

    ZelvaneSysTime t;
    t.loadAnyFormat(StringBuffer("2019-12-31T23:59:59Z"));
    unsigned short date, time;
    // DOS times count in steps of two seconds. Second 59 is rounded up to 60, which carries
    // through minute, hour, day and month into the year 2020.
    t.toDosDateTime(false, date, time);
    ZelvaneSysTime back;
    back.fromDosDateTime(date, time);
    EXPECT_EQ(back.m_year, 2020);
    EXPECT_EQ(back.m_second, 0);

    double ole = 0;
    ASSERT_TRUE(_zvDateParser::TmToVariant(1899, 12, 29, 6, 0, 0, ole));
    // Day 0 is 30 December 1899. For earlier days the whole part is negative but the fraction
    // still counts forward from midnight, so -1.25 is 06:00 on the 29th and not 18:00 on the 28th.
    EXPECT_DOUBLE_EQ(ole, -1.25);
    tm fields;
    ASSERT_TRUE(_zvDateParser::VariantToTm(-1.25, fields));
    EXPECT_EQ(fields.tm_mday, 29);
    EXPECT_EQ(fields.tm_hour, 6);
}

}  // namespace
