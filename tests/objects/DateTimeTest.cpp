#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsDtObj.h"
#include "support/TimeRecords.h"
#include "support/Zone.h"

namespace {

std::string timestamp(ClsDateTime& t, bool local) {
    XString out;
    EXPECT_TRUE(t.GetAsTimestamp(local, out));
    return out.getUtf8();
}

TEST(DateTime, EveryFormBothWays) {
    Zone zone("Europe/Berlin");
    static const struct {
        long long seconds;
        const char* utc;
        const char* local;
        const char* rfc822;
    } cases[] = {
        {0, "1970-01-01T00:00:00Z", "1970-01-01T01:00:00+01:00", "Thu, 01 Jan 1970 01:00:00 +0100"},
        {-157766400, "1965-01-01T00:00:00Z", "1965-01-01T01:00:00+01:00", "Fri, 01 Jan 1965 01:00:00 +0100"},
        // The seconds around both changes of 2024.
        {1711846799, "2024-03-31T00:59:59Z", "2024-03-31T01:59:59+01:00", "Sun, 31 Mar 2024 01:59:59 +0100"},
        {1711846800, "2024-03-31T01:00:00Z", "2024-03-31T03:00:00+02:00", "Sun, 31 Mar 2024 03:00:00 +0200"},
        {1729990799, "2024-10-27T00:59:59Z", "2024-10-27T02:59:59+02:00", "Sun, 27 Oct 2024 02:59:59 +0200"},
        {1729990800, "2024-10-27T01:00:00Z", "2024-10-27T02:00:00+01:00", "Sun, 27 Oct 2024 02:00:00 +0100"},
        {4102444799, "2099-12-31T23:59:59Z", "2100-01-01T00:59:59+01:00", "Fri, 01 Jan 2100 00:59:59 +0100"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.utc);
        ClsDateTime t, back;
        t.SetFromUnixTime64(false, c.seconds);
        EXPECT_EQ(timestamp(t, false), c.utc);
        EXPECT_EQ(timestamp(t, true), c.local);
        XString text;
        t.GetAsRfc822(true, text);
        EXPECT_STREQ(text.getUtf8(), c.rfc822);

        EXPECT_TRUE(back.SetFromRfc822(text));
        EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
        EXPECT_TRUE(back.SetFromTimestamp(XString(c.local)));
        EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
        t.Serialize(text);
        EXPECT_TRUE(back.SetFromCurrentSystemTime());
        EXPECT_TRUE(back.DeSerialize(text));
        EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);

        _SYSTEMTIME st;
        t.GetAsSystemTime(true, st);
        back.SetFromSystemTime(true, st);
        // The record of Windows has no room to say which of the hours that come twice it means.
        EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds - (sizeof st == 16 && c.seconds == 1729990800 ? 3600 : 0));
        EXPECT_EQ(t.GetAsUnixTime64(false), c.seconds) << "the getters have moved the time";

        for (bool local : {false, true}) {
            // The others say nothing about summer time, so the hour that comes twice is ambiguous.
            if (local && c.seconds == 1729990800) continue;
            // A count or a record taken by the local clock gives that clock's time again.
            SCOPED_TRACE(local);
            _FILETIME ft;
            t.GetAsFileTime(local, ft);
            back.SetFromFileTime(local, ft);
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
            back.SetFromDateTimeTicks(local, t.GetAsDateTimeTicks(local));
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
            back.SetFromUnixTimeDbl(local, t.GetAsUnixTimeDbl(local) + (c.seconds < 0 ? -0.9 : 0.9));
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
            back.SetFromOleDate(local, t.GetAsOleDate(local));
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
            tm fields;
            t.GetAsTmStruct(local, fields);
            back.SetFromTmStruct(local, fields);
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
            ClsDtObj* record = t.GetDtObj(local);
            back.SetFromDtObj(*record);
            record->deleteSelf();
            EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);
        }
    }
}

TEST(DateTime, ReadsAndWritesTexts) {
    static const struct {
        const char* text;
        long long seconds;  // -1: refused
    } cases[] = {
        {"700101000000Z", 3155760000},
        {"710101000000Z", 31536000},
        {" 20240305070809.000Z ", 1709622489},
        {"20240305T070809+0100", 1709618889},
        {"2024-03-05T07:08:09-05:30", 1709642289},
        {"20240305070809", -1},
        {"240230000000Z", -1},
        {"2024-03-05T07:08:09+99:00", -1},
        {"2024-03-05", -1},
        {"2016-12-31T23:59:60Z", 1483228800},
        {"2024-03-05T24:00:00Z", 1709683200},
        {"2024-02-30T00:00:00Z", -1},
        {"0000-00-00T00:00:00Z", -1},
        {"2024-03-05T25:00:00Z", -1},
        {"2024-03-05T07:08:09.5 EST", 1709640489},
        {"2024-03-05T07:08:09 XYZ", -1},
    };
    for (const auto& c : cases) {
        ClsDateTime t;
        EXPECT_EQ(t.SetFromTimestamp(XString(c.text)), c.seconds >= 0) << c.text;
        if (c.seconds >= 0) {
            EXPECT_EQ(t.GetAsUnixTime64(false), c.seconds) << c.text;
        }
    }

    ClsDateTime first;
    EXPECT_TRUE(first.SetFromTimestamp(XString("0001-01-01T00:00:00Z")));
    EXPECT_EQ(timestamp(first, false), "0001-01-01T00:00:00Z");

    Zone zone("Asia/Kolkata");
    ClsDateTime t;
    t.SetFromUnixTime(false, 1709622489);
    XString text;
    t.GetAsIso8601(XString("YYYY/MM/DD hh:mm:ss TZD"), true, text);
    EXPECT_STREQ(text.getUtf8(), "2024/03/05 12:38:09 +0530");
    t.GetAsIso8601(XString("DD.MM. TZD TZD"), false, text);
    EXPECT_STREQ(text.getUtf8(), "05.03. Z Z");
    t.Serialize(text);
    EXPECT_STREQ(text.getUtf8(), "2024 3 5 7 8 9 1");
    EXPECT_FALSE(t.DeSerialize(XString("2025 3 5 7 8 9")));
    EXPECT_EQ(t.GetAsUnixTime(false), 1709622489);
}

TEST(DateTime, DosAndNtpDates) {
    ClsDateTime t;
    t.SetFromUnixTime64(false, 1709622488);
    EXPECT_EQ(t.GetAsDosDate(false), 0x58653904u);
    EXPECT_EQ(t.GetDosDateHigh(false), 0x5865);
    EXPECT_EQ(t.GetDosDateLow(false), 0x3904);
    ClsDateTime back;
    back.SetFromDosDate(false, 0x58653904);
    EXPECT_EQ(back.GetAsUnixTime64(false), 1709622488);
    t.SetFromUnixTime64(false, -157766400);  // outside the range: the date that is written is another, not the time
    t.GetAsDosDate(false);
    EXPECT_EQ(t.GetAsUnixTime64(false), -157766400);

    t.SetFromNtpTime(static_cast<int>(2208988800u));
    EXPECT_EQ(t.GetAsUnixTime64(false), 0);
    t.SetFromNtpTime(0);
    EXPECT_EQ(timestamp(t, false), "2036-02-07T06:28:16Z");
}

TEST(DateTime, Calculates) {
    Zone zone("Europe/Berlin");
    ClsDateTime t, other;
    t.SetFromTimestamp(XString("2024-03-30T01:30:00Z"));
    t.AddDays(1);  // 02:30, which doesn't exist that day
    t.AddDays(1);
    EXPECT_EQ(timestamp(t, true), "2024-04-01T02:30:00+02:00");
    t.SetFromTimestamp(XString("1899-12-28T18:00:00Z"));
    t.AddDays(5);
    for (const int days : {3000000, INT32_MAX, INT32_MIN}) EXPECT_FALSE(t.AddDays(days));
    for (const double seconds : {1709622489123.0, 1709622489123456.0, -1e12, 1e30, std::nan("")})
        EXPECT_FALSE(t.SetFromUnixTimeDbl(false, seconds) || t.SetFromOleDate(false, seconds)) << seconds;
    EXPECT_EQ(timestamp(t, false), "1900-01-02T18:00:00Z");

    static const struct {
        long long before;
        int n;
        long long after;
    } cases[] = {
        {100, -100, 0}, {100, -101, 0}, {-50, -100, -150}, {-50, 100, 50}, {4000000000, 2000000000, 6000000000}};
    for (const auto& c : cases) {
        t.SetFromUnixTime64(false, c.before);
        EXPECT_EQ(t.AddSeconds(c.n), c.after == c.before + c.n);
        EXPECT_EQ(t.GetAsUnixTime64(false), c.after) << c.before << " " << c.n;
    }
    t.SetFromUnixTime64(false, 3000000000);
    other.SetFromUnixTime64(false, 0);
    EXPECT_EQ(t.DiffSeconds(other), 0);
    other.SetFromUnixTime64(false, 2999999000);
    EXPECT_EQ(t.DiffSeconds(other), 1000);

    // The clocks are set back between these two.
    t.SetFromTimestamp(XString("2024-10-27T01:30:00Z"));
    t.AddDays(0);
    other.SetFromTimestamp(XString("2024-10-27T00:30:00Z"));
    EXPECT_EQ(t.DiffSeconds(other), 3600);
}

TEST(DateTime, EveryGetterTellsTheSameInstant) {
    Zone zone("Europe/Berlin");
    static const struct {
        int month, day, isDst;
        const char* utc;
        const char* local;
    } cases[] = {{3, 29, -1, "2026-03-29T01:30:00Z", "2026-03-29T03:30:00+02:00"},  // 02:30 is skipped
                 {3, 29, 0, "2026-03-29T01:30:00Z", "2026-03-29T03:30:00+02:00"},
                 {10, 25, -1, "2026-10-25T00:30:00Z", "2026-10-25T02:30:00+02:00"},  // and comes twice
                 {10, 25, 0, "2026-10-25T01:30:00Z", "2026-10-25T02:30:00+01:00"},
                 {7, 1, 0, "2026-07-01T00:30:00Z", "2026-07-01T02:30:00+02:00"}};
    for (const auto& c : cases) {
        for (const char* before : {"2026-01-01T12:00:00", "2026-07-01T12:00:00"}) {
            SCOPED_TRACE(std::string(c.utc) + " after " + before);
            ClsDateTime t, other;
            ClsDtObj parts;
            other.SetFromTimestamp(XString(before));  // the C library remembers the last time that it was asked for
            other.GetAsDtObj(true, parts);
            other.SetFromDtObj(parts);
            other.GetAsUnixTime64(false);

            tm fields{};
            fields.tm_year = 126;
            fields.tm_mon = c.month - 1;
            fields.tm_mday = c.day;
            fields.tm_hour = 2;
            fields.tm_min = 30;
            fields.tm_isdst = c.isDst;
            t.SetFromTmStruct(true, fields);
            const int isDst = t.get_IsDst();
            EXPECT_EQ(timestamp(t, true), c.local);
            EXPECT_EQ(timestamp(t, false), c.utc);
            t.GetAsTmStruct(true, fields);
            EXPECT_EQ(fields.tm_isdst, isDst);
            other.SetFromTmStruct(true, fields);
            EXPECT_EQ(timestamp(other, false), c.utc);
            other.SetFromOleDate(true, t.GetAsOleDate(true));
            EXPECT_EQ(timestamp(other, true).substr(0, 19), std::string(c.local, 19));
        }
    }

    ClsDateTime t;
    t.SetFromRfc822(XString("Sat, 28 Mar 2026 02:30:00 +0100"));
    t.AddDays(1);
    EXPECT_EQ(timestamp(t, true), "2026-03-29T03:30:00+02:00");
    EXPECT_EQ(timestamp(t, false), "2026-03-29T01:30:00Z");
    t.AddDays(1);
    EXPECT_EQ(timestamp(t, true), "2026-03-30T02:30:00+02:00") << "the getters have moved the time of day";
}

TEST(DateTime, KnowsTheZonesOfMailAndRefusesOthers) {
    static const struct {
        const char* zone;
        const char* utc;  // null: refused
    } cases[] = {{"CEST", "2026-07-01T10:00:00Z"},
                 {"cet", "2026-07-01T11:00:00Z"},
                 {"(MESZ)", "2026-07-01T10:00:00Z"},
                 {"EDT", "2026-07-01T16:00:00Z"},
                 {"UT", "2026-07-01T12:00:00Z"},
                 {"", "2026-07-01T12:00:00Z"},
                 {"+0200", "2026-07-01T10:00:00Z"},
                 {"IST", nullptr},
                 {"+9999", nullptr},
                 {"Europe/Berlin", nullptr}};
    for (const auto& c : cases) {
        ClsDateTime t;
        const std::string text = std::string("Wed, 01 Jul 2026 12:00:00 ") + c.zone;
        EXPECT_EQ(t.SetFromRfc822(XString(text.c_str())), c.utc != nullptr) << text;
        if (c.utc) {
            EXPECT_EQ(timestamp(t, false), c.utc) << text;
        }
    }
}

TEST(DateTime, TextsNameTimesThatExist) {
    static const struct {
        const char* text;
        const char* utc;  // null: refused
    } cases[] = {{"29 Feb 2024 23:59:59 GMT", "2024-02-29T23:59:59Z"},
                 {"31 Dec 2024 23:59:60 GMT", "2025-01-01T00:00:00Z"},
                 {"31 Dec 2024 24:00:00 GMT", "2025-01-01T00:00:00Z"},
                 {"31 Dec 2024 24:00:01 GMT", nullptr},
                 {"30 Feb 2024 00:00:00 GMT", nullptr},
                 {"5 Mar 2024 07:61:00 GMT", nullptr}};
    for (const auto& c : cases) {
        ClsDateTime t;
        EXPECT_EQ(t.SetFromRfc822(XString(c.text)), c.utc != nullptr) << c.text;
        if (c.utc) {
            EXPECT_EQ(timestamp(t, false), c.utc) << c.text;
        }
    }
}

TEST(DateTime, PartsThatRunOverAreCarriedOn) {
    Zone zone("Europe/Berlin");
    static const struct {
        int month, day, hour, minute, second;
        const char* expected;
    } cases[] = {{3, 28 + 7, 12, 0, 0, "2024-04-04T12:00:00"}, {12, 31, 24, 0, 0, "2025-01-01T00:00:00"},
                 {2, 30, 0, 0, 0, "2024-03-01T00:00:00"},      {3, 5 - 7, 7, 0, 0, "2024-02-27T07:00:00"},
                 {3, 0, 0, 0, 0, "2024-02-29T00:00:00"},       {1, 1, -1, -1, -1, "2023-12-31T22:58:59"},
                 {13, 1, 0, 0, 0, "2025-01-01T00:00:00"}};
    for (const auto& c : cases) {
        for (const bool local : {false, true}) {
            SCOPED_TRACE(std::string(c.expected) + (local ? " local" : " UTC"));
            ClsDateTime t;
            tm fields{};
            fields.tm_year = 124;
            fields.tm_mon = c.month - 1;
            fields.tm_mday = c.day;
            fields.tm_hour = c.hour;
            fields.tm_min = c.minute;
            fields.tm_sec = c.second;
            EXPECT_TRUE(t.SetFromTmStruct(local, fields));
            EXPECT_EQ(timestamp(t, local).substr(0, 19), c.expected);

            _SYSTEMTIME record{};
            record.wYear = 2024;
            record.wMonth = static_cast<uint16_t>(c.month);
            record.wDay = static_cast<uint16_t>(c.day);
            record.wHour = static_cast<uint16_t>(c.hour);
            record.wMinute = static_cast<uint16_t>(c.minute);
            record.wSecond = static_cast<uint16_t>(c.second);
            record.wMilliseconds = 250;
            EXPECT_TRUE(t.SetFromSystemTime(local, record));
            EXPECT_EQ(timestamp(t, local).substr(0, 19), c.expected);
            t.GetAsSystemTime(local, record);
            EXPECT_EQ(record.wMilliseconds, 250);

            ClsDtObj parts;
            parts.m_year = 2024;
            parts.m_month = c.month;
            parts.m_day = c.day;
            parts.m_hour = c.hour;
            parts.m_minute = c.minute;
            parts.m_second = c.second;
            parts.m_utc = !local;
            EXPECT_TRUE(t.SetFromDtObj(parts));
            EXPECT_EQ(timestamp(t, local).substr(0, 19), c.expected);
        }
    }

    ClsDateTime t;
    t.SetFromUnixTime64(false, 0);
    ClsDtObj parts;
    parts.m_year = parts.m_month = parts.m_day = 0;
    EXPECT_FALSE(t.SetFromTmStruct(false, tm{}) || t.SetFromSystemTime(false, _SYSTEMTIME{}) || t.SetFromDtObj(parts));
    EXPECT_EQ(t.GetAsUnixTime64(false), 0);
}

// None is taken for another one.
TEST(DateTime, TheYearIsTheOneThatWasGiven) {
    for (const int year : {1, 1750, 1899, 9999, 0, -5, 10000, 65536 + 2024}) {
        SCOPED_TRACE(year);
        const bool exists = year >= 1 && year <= 9999;
        ClsDateTime t, back;
        ClsDtObj parts;
        tm fields{};
        parts.m_year = year;
        fields.tm_year = year - 1900;
        fields.tm_mday = 1;
        EXPECT_EQ(t.SetFromDtObj(parts), exists);
        EXPECT_EQ(t.SetFromTmStruct(false, fields), exists);
        XString text;
        if (!exists || year < 1000) continue;  // fewer digits are a short form
        EXPECT_TRUE(t.GetAsRfc822(false, text));
        EXPECT_TRUE(back.SetFromRfc822(text));
        EXPECT_EQ(back.GetAsUnixTime64(false), t.GetAsUnixTime64(false)) << text.getUtf8();
    }
    for (const char* refused : {"24-03-05T07:08:09Z", "-2024-03-05T07:08:09Z", "9999-12-31T23:59:59-01:00",
                                "2024-03-05T07:08:09\u221201:00", "2024-03-05 07:08:09Z"})
        EXPECT_FALSE(ClsDateTime().SetFromTimestamp(XString(refused))) << refused;
    ClsDateTime t;
    EXPECT_TRUE(t.SetFromTimestamp(XString("2024-03-05T07:08:09Z[America/Port-au-Prince]")));
    EXPECT_EQ(timestamp(t, false), "2024-03-05T07:08:09Z");
}

TEST(DateTime, DaylightSavingIsThatOfLocalTime) {
    Zone zone("Europe/Berlin");
    static const struct {
        const char* time;
        int isDst;
    } cases[] = {{"2024-03-31T00:59:59Z", 0},
                 {"2024-03-31T01:00:00Z", 1},
                 {"2024-10-27T00:59:59Z", 1},
                 {"2024-10-27T01:30:00Z", 0}};
    for (const auto& c : cases) {
        ClsDateTime t;
        t.SetFromTimestamp(XString(c.time));
        EXPECT_EQ(t.get_IsDst(), c.isDst) << c.time;
    }
}

TEST(DateTime, ComparesWithNow) {
    const long long now = time(nullptr);
    static const struct {
        int fromNow;
        int n;
        const char* units;
        bool expires, older;
    } cases[] = {
        {7000, 2, " Hours ", true, false},       {7000, 1, "hour", false, false},
        {-7000, 1, "hours", true, true},         {-7000, 2, "hour", true, false},
        {500, 100, "weeks", true, false},        {500, 10, "minute", true, false},
        {-100, 100000, "days", true, false},     {-1000000, 1, "week", true, true},
        {-1000000, 1, "months", true, false},    {-1000000000, 20, "years", true, true},
        {1000000000, 20, "years", false, false}, {1000000000, 50, "year", true, false},
    };
    for (const auto& c : cases) {
        ClsDateTime t;
        t.SetFromUnixTime64(false, now + c.fromNow);
        EXPECT_EQ(t.ExpiresWithin(c.n, XString(c.units)), c.expires) << c.fromNow << c.units;
        EXPECT_EQ(t.OlderThan(c.n, XString(c.units)), c.older) << c.fromNow << c.units;
    }
}

TEST(DateTime, RecordsCorrectTheirPartsWhenSerialised) {
    ClsDtObj record;
    XString text;
    record.Serialize(text);
    EXPECT_STREQ(text.getUtf8(), "1900 1 1 0 0 0 0");
    record.put_Year(12345);
    record.put_Month(0);
    record.put_Second(75);
    record.put_Day(31);
    record.Serialize(text);
    EXPECT_STREQ(text.getUtf8(), "9999 1 31 0 0 59 0");
    EXPECT_EQ(record.get_Year(), 9999);
    EXPECT_TRUE(record.DeSerialize(XString("2024 3 5 7 8 9 5")));
    EXPECT_TRUE(record.get_Utc());
    EXPECT_EQ(record.get_StructTmYear(), 124);
    record.put_StructTmMonth(0);
    EXPECT_EQ(record.get_Month(), 1);
    EXPECT_FALSE(record.DeSerialize(XString("2025 3 5 7 8 9")));
    EXPECT_FALSE(record.get_Utc());
    EXPECT_EQ(record.get_Year(), 2025);
}

}  // namespace
