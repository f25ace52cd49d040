#include <gtest/gtest.h>

#include <regex>

#include "core/strings/names/ZelvaneUuid.h"
#include "core/strings/StringBuffer.h"

TEST(Uuid, IsOfVersionFour) {
    const std::regex form("x[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
    StringBuffer before("x");
    for (int i = 0; i < 50; i++) {
        StringBuffer uuid("x");
        EXPECT_TRUE(ZelvaneUuid::appendUuid(uuid));
        EXPECT_TRUE(std::regex_match(uuid.getString(), form)) << uuid.getString();
        EXPECT_FALSE(uuid.equals(before));
        before.setString(uuid);
    }
}
