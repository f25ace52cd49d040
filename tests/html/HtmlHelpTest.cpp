#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "html/_zvHtmlHelp.h"

namespace {

TEST(HtmlHelp, DecodesNumericReferences) {
    static const struct {
        const char* text;
        int codePage;
        const char* decoded;
    } cases[] = {
        {"A&#66;&#x43;&amp;D", 65001, "ABC&amp;D"},
        {"&#1234567;", 65001, "&#1234567;"},
        {"&#65x&#", 65001, "&#65x&#"},
        {"x&#65", 65001, "x&#65"},
        {"&#;&#x;&#0;", 65001, "&#x;&#0;"},
        {"&#128512;&#x1f600;&#55357;&#56832;", 65001, "\xF0\x9F\x98\x80\xF0\x9F\x98\x80\xF0\x9F\x98\x80"},
        {"\xC3\xA9&#8364;", 1252, "\xE9\x80"},
        {"", 65001, ""},
    };
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer out;
        out.appendStr("old");
        _zvHtmlHelp::DecodeEntities(c.text, out, c.codePage, log);
        EXPECT_EQ(c.decoded, std::string(reinterpret_cast<const char*>(out.getDataSafe4()), out.getSize())) << c.text;
    }
}

}  // namespace
