#include <gtest/gtest.h>

#include <cstring>

#include "zelvane/ZvSettings.h"
#include "zelvane/ZvTask.h"

// In a process of its own: it ends the library's life.
TEST(SettingsDeathTest, CleanUpIsTheLastCall) {
    auto run = [] {
        ZvSettings::initializeMultithreaded();
        ZvTask task;
        ZvSettings::cleanupMemory();
        ZvSettings::cleanupMemory();
        task.Run();
        const char* log = task.lastErrorText();
        exit(strstr(log, "ERROR: ZvSettings::cleanupMemory was previously called.  No Zelvane") ? 0 : 1);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
