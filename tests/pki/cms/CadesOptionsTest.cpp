#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "pki/cms/_clsCades.h"

TEST(CadesOptions, OnlyTrueSwitchesACmsOptionOn) {
    _clsCades options;
    LogNull log;
    EXPECT_TRUE(options.emitAlgorithmIdNull(log));
    options.put_CmsOptions(XString(R"({"OmitAlgorithmIdNull":true,"DigestData":1})"));
    EXPECT_FALSE(options.emitAlgorithmIdNull(log));
    EXPECT_FALSE(options.pkcs7DigestData());

    XString text;
    options.get_CmsOptions(text);
    EXPECT_TRUE(text.containsSubstringUtf8("\n  \"DigestData\": 1")) << text.getUtf8();
    options.put_CmsOptions(XString(" \r\n"));
    options.get_CmsOptions(text);
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(options.emitAlgorithmIdNull(log));
}
