/*
 * Checks that values logged under paths during a call come back as one JSON document, and that the
 * next status starts with an empty one.
 */
#include <gtest/gtest.h>

#include "Json.h"
#include "objects/ClsLog.h"

namespace {

TEST(LastJsonData, IsWhatTheLastCallRecorded) {
    Owned<ClsLog> object(ClsLog::createNewCls());
    LogBase& log = object->getLogBase();
    StringBuffer text;
    EXPECT_TRUE(log.emitLastJsonData(text));
    EXPECT_STREQ(text.getString(), "");

    for (int i = 0; i < 2; ++i) {
        log.setLastJsonI(i);
        // The i in the path is replaced by the index set just before, so the two rounds fill
        // method[0] and method[1].
        log.updateLastJsonData("auth.method[i]", i ? "publickey" : "password");
    }
    StringBuffer prefix("auth");
    log.updateLastJsonInt(prefix, "tries", 3);
    log.updateLastJsonData(prefix, "user", "\"me\"");
    log.updateLastJsonBool("ok", true);
    JsonObject data(object->LastJsonData());
    EXPECT_EQ(emitted(data), R"({"auth":{"method":["password","publickey"],"tries":3,"user":"\"me\""},"ok":true})");

    // A new status drops what was recorded, so the same getter now yields an empty object.
    object->injectStatus("Next", true);
    data.reset(object->LastJsonData());
    EXPECT_EQ(emitted(data), "{}");
}

}  // namespace
