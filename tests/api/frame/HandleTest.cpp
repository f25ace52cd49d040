#include <gtest/gtest.h>

#include <string>

#include "core/base/ClsBase.h"
#include "zelvane/c/ZvTaskU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTask.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

static std::u16string text(const uint16_t* s) { return reinterpret_cast<const char16_t*>(s); }

TEST(Handle, TextsStayThroughNineFurtherCalls) {
    ZvTaskU task;
    task.put_UserData(zvText(u"first"));
    const uint16_t* first = task.userData();
    const uint16_t* second = task.status();
    task.put_UserData(zvText(u"later"));
    for (int i = 0; i < 8; i++) task.userData();
    EXPECT_TRUE(text(first) == u"first");
    EXPECT_EQ(task.userData(), first);
    EXPECT_TRUE(text(first) == u"later");
    EXPECT_TRUE(text(second) == u"empty");
}

TEST(Handle, CopyIsEmptyAndFails) {
    ZvTaskU task;
    ZvTaskU copy(task);
    copy = task;
    EXPECT_EQ(copy.getImpl(), nullptr);
    EXPECT_FALSE(copy.Run());
    EXPECT_EQ(copy.get_TaskId(), -1);
    EXPECT_FALSE(copy.get_LastMethodSuccess());
    EXPECT_EQ(copy.getResultString(), nullptr);
    EXPECT_TRUE(text(copy.userData()).empty());

    ZvString log("Before. ");
    copy.LastErrorText(log);
    EXPECT_STREQ(log.getString(), "Before. m_base is NULL.");
    copy.get_Version(log);
    EXPECT_TRUE(log.isEmpty());
}

TEST(Handle, CFunctionsAnswerForNull) {
    EXPECT_EQ(ZvTaskU_getStatusIntW(nullptr), -1);
    EXPECT_EQ(ZvTaskU_getFinishedW(nullptr), 0);
    EXPECT_EQ(ZvTaskU_statusW(nullptr), nullptr);
    ZvTaskU_putUserDataW(nullptr, nullptr);
    ZvTaskU_DisposeW(nullptr);

    ZvTaskU* task = ZvTaskU_CreateW();
    ZvTaskU_putLastMethodSuccessW(task, 2);
    EXPECT_EQ(ZvTaskU_GetResultStringW(task, nullptr), 0);
    EXPECT_EQ(ZvTaskU_getLastMethodSuccessW(task), 1);
    ZvTaskU_DisposeW(task);
}
