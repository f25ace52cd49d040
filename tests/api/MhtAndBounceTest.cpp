#include <gtest/gtest.h>

#include <memory>

#include "zelvane/ZvBounceU.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvMhtU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

TEST(MhtAndBounce, APageBecomesAMailThatIsExamined) {
    ZvMhtU mht;
    ZvString mime;
    const std::unique_ptr<ZvTaskU> task(mht.HtmlToEMLAsync(zvText(u"<p>I am out of the office")));
    ASSERT_TRUE(task && task->Run() && task->Wait(60000) && task->GetResultString(mime));
    ZvEmailU email;
    ZvBounceU bounce;
    EXPECT_TRUE(email.SetFromMimeText(mime.getUtf16()) && email.HasHtmlBody() && bounce.ExamineEmail(email));
    EXPECT_EQ(bounce.get_BounceType(), 6);
}
