#include <gtest/gtest.h>

#include <string>

#include "api/frame/SampleU.h"
#include "core/base/ClsBase.h"
#include "core/text/_zvUtf.h"
#include "objects/ClsStringArray.h"
#include "objects/task/ClsTask.h"
#include "zelvane/ZvSettings.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArray.h"
#include "zelvane/ZvStringArrayW.h"
#include "zelvane/ZvTask.h"
#include "zelvane/ZvTaskW.h"

// The classes with char and with wchar_t texts.

namespace {

TEST(Families, TextsInTheFormOfTheObject) {
    const int codePage = ZvSettings::getAnsiCodePage();
    ZvSettings::setAnsiCodePage(1252);
    ZvTask task;
    task.put_UserData("\xE4");
    task.put_Utf8(true);
    EXPECT_STREQ(task.userData(), "\xC3\xA4");
    EXPECT_STREQ(task.status(), "empty");
    ZvTaskW wide;
    wide.put_UserData(L"\U0001F600");
    EXPECT_TRUE(wide.userData() == std::wstring(L"\U0001F600"));
    ZvSettings::setAnsiCodePage(codePage);
}

TEST(Families, EmptyHandlesAnswerAsAbortedTasks) {
    ZvTask empty;
    makeHollow(empty);
    EXPECT_EQ(empty.get_StatusInt(), 6);
    EXPECT_TRUE(empty.get_Finished());
    EXPECT_EQ(empty.GetResultInt(), -1);
    EXPECT_FALSE(empty.Run());
    EXPECT_STREQ(empty.status(), "");
    ZvString kept("kept");
    empty.get_Status(kept);
    EXPECT_STREQ(kept.getString(), "kept");

    ZvTaskW emptyWide;
    makeHollow(emptyWide);
    EXPECT_TRUE(emptyWide.status() == std::wstring(L"Invalid task object"));
    EXPECT_EQ(emptyWide.GetResultInt(), 0);
}

TEST(Families, CallingLanguages) {
    const int before = ClsBase::m_progLang;
    ZvTaskW task;
    task.setLastErrorProgrammingLanguage(15);
    EXPECT_TRUE(ZvTask().get_Utf8());
    EXPECT_TRUE(g_allow_4byte_utf8);
    task.setLastErrorProgrammingLanguage(13);
    EXPECT_FALSE(g_allow_4byte_utf8);
    g_allow_4byte_utf8 = true;
    ClsBase::m_progLang = before;
}

TEST(Families, Lists) {
    ZvStringArray list, other;
    list.LoadFromText("b\r\na\r\nc\r\n");
    EXPECT_EQ(list.get_Count(), 3);
    list.Sort(true);
    EXPECT_STREQ(list.saveToText(), "a\r\nb\r\nc");
    EXPECT_STREQ(list.serialize(), "YQ==,Yg==,Yw==");
    other.Append("b");
    list.Subtract(other);
    EXPECT_STREQ(list.pop(), "c");
    EXPECT_EQ(list.Find("b", 0), -1);
    EXPECT_EQ(list.getString(5), nullptr);
    EXPECT_FALSE(list.get_LastMethodSuccess());
    list.put_Unique(true);
    EXPECT_TRUE(list.Append("a"));
    EXPECT_EQ(list.get_Count(), 1);

    ZvStringArrayW wide, empty;
    makeHollow(empty);
    EXPECT_TRUE(wide.Append(L"ä"));
    EXPECT_TRUE(wide.strAt(0) == std::wstring(L"ä"));
    wide.Union(empty);
    EXPECT_FALSE(empty.Append(L"x"));
    EXPECT_EQ(empty.Find(L"x", 0), -1);
}

TEST(Families, ListsOutOfTasks) {
    ClsTask* impl = ClsTask::createNewCls();
    ClsStringArray* result = ClsStringArray::createNewCls();
    result->appendUtf8("from the task");
    impl->setObjectResult(result);
    ZvTask task(*impl);
    ZvStringArray list;
    ASSERT_TRUE(list.LoadTaskResult(task));
    EXPECT_STREQ(list.getString(0), "from the task");
    ZvTask without;
    EXPECT_FALSE(list.LoadTaskResult(without));
}

}  // namespace
