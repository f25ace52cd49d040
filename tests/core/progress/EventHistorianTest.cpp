#include <gtest/gtest.h>

#include <string>

#include "core/progress/EventHistorian.h"
#include "core/strings/StringBuffer.h"

static std::string written(const EventHistorian& historian) {
    std::string all;
    StringBuffer name, value;
    for (int i = 0; i < historian.numEvents(); i++) {
        historian.getEventName(i, name);
        historian.getEventValue(i, value);
        all += std::string(name.getString()) + "=" + value.getString() + " ";
    }
    return all;
}

TEST(EventHistorian, RecordsAndPassesOn) {
    struct App : ProgressEvent {
        int redirects = 0;
        void pevHttpRedirect(const char*, const char*, bool& abort) override { abort = ++redirects != 0; }
        void pevAbortCheck(bool& abort) override { abort = false; }
        void pevHttpBeginSend() override { throw 1; }
        void pevZipDirToBeAdded(const char*, bool& exclude) override { exclude = true; }
    } app;
    EventHistorian historian;
    bool abort = false;
    historian.pevPercentDone(12, abort);
    EXPECT_EQ(historian.m_percentDone, 12);
    EXPECT_EQ(historian.numEvents(), 0);

    historian.m_keepEventLog = true;
    historian.m_abort = true;
    historian.pevPercentDone(37, abort);
    EXPECT_TRUE(abort);
    historian.pevProgressInfo("a", "b");
    historian.pevSendRate(5000000000, 4000000000);
    EXPECT_EQ(written(historian), "PercentDone=37 a=b SendByteCount=5000000000 SendBytesPerSec=4000000000 ");

    // Once somebody listens, the answers are theirs.
    historian.m_appEvent = &app;
    historian.pevAbortCheck(abort);
    EXPECT_FALSE(abort);
    historian.pevHttpRedirect("a", "b", abort);
    EXPECT_TRUE(abort);
    historian.pevHttpBeginSend();
    bool exclude = false;
    historian.pevZipDirToBeAdded("a", exclude);
    EXPECT_FALSE(exclude);
    historian.clearEvents();
    StringBuffer name("old");
    historian.getEventName(0, name);
    EXPECT_EQ(name.getSize(), 0u);
}
