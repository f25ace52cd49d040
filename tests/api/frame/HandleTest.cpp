#include <gtest/gtest.h>

#include <set>
#include <string>

#include "api/frame/SampleU.h"
#include "core/base/ClsBase.h"
#include "zelvane/c/ZvTaskU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTask.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

static std::u16string text(const uint16_t* s) { return reinterpret_cast<const char16_t*>(s); }

TEST(Handle, TextsStayThroughNineFurtherCalls) {
    ZvTaskU task;
    std::set<const uint16_t*> distinct;
    task.put_UserData(zvText(u"first"));
    const uint16_t* first = task.userData();
    task.put_UserData(zvText(u"a later text"));
    for (int i = 0; i < 9; i++) distinct.insert(i % 2 ? task.userData() : task.status());
    EXPECT_TRUE(text(first) == u"first");
    EXPECT_EQ(distinct.size(), 9u);
    EXPECT_EQ(distinct.count(first), 0u);
    task.clearResultStrings();
    EXPECT_TRUE(text(task.userData()) == u"a later text");
}

TEST(Handle, WithoutAnImplementationFails) {
    ZvTaskU hollow;
    makeHollow(hollow);
    EXPECT_EQ(hollow.getImpl(), nullptr);
    EXPECT_FALSE(hollow.Run());
    EXPECT_EQ(hollow.get_TaskId(), -1);
    EXPECT_FALSE(hollow.get_LastMethodSuccess());
    EXPECT_EQ(hollow.getResultString(), nullptr);
    EXPECT_TRUE(text(hollow.userData()).empty());

    ZvString log("Before. ");
    hollow.LastErrorText(log);
    EXPECT_STREQ(log.getString(), "Before. m_base is NULL.");
    hollow.get_Version(log);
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
