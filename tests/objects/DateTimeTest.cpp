#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsDtObj.h"
#include "zelvane/ZvDateTimeTypes.h"

namespace {

// The process's time zone for the length of a scope.
class Zone {
  public:
    explicit Zone(const char* name) {
        zv_tzset();  // so that the library doesn't read it again
        set(name);
    }
    ~Zone() { set("UTC"); }

  private:
    static void set(const char* name) {
        setenv("TZ", name, 1);
        tzset();
    }
};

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
        EXPECT_TRUE(back.SetFromCurrentSystemTime() && back.DeSerialize(text));
        EXPECT_EQ(back.GetAsUnixTime64(false), c.seconds);

        for (bool local : {false, true}) {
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
            _SYSTEMTIME st;
            t.GetAsSystemTime(local, st);
            back.SetFromSystemTime(local, st);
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

}  // namespace
