// A text that memory is too short for never passes for a shorter text.
#include <gtest/gtest.h>

#include <string>

#include "support/ShortMemory.h"
#include "support/TempDir.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCharsetU.h"
#include "zelvane/ZvFileAccessU.h"
#include "zelvane/ZvMhtU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArray.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUnixCompressU.h"
#include "zelvane/ZvXmlU.h"

namespace {

const std::u16string kText = [] {
    std::u16string text;
    for (int i = 0; i < 3000; ++i) text += u"\u0439\u00E9x";
    return text;
}();

const struct {
    const char* name;
    bool (*write)(const uint16_t* path);
} kCalls[] = {
    {"WriteStringToFile",
     [](const uint16_t* path) {
         return ZvCharsetU().WriteStringToFile(zvText(kText.c_str()), path, zvText(u"utf-8"));
     }},
    {"WriteEntireTextFile",
     [](const uint16_t* path) {
         return ZvFileAccessU().WriteEntireTextFile(path, zvText(kText.c_str()), zvText(u"utf-16"), true);
     }},
    {"CompressStringToFile",
     [](const uint16_t* path) {
         return ZvUnixCompressU().CompressStringToFile(zvText(kText.c_str()), zvText(u"utf-8"), path);
     }},
    {"HtmlToMHTFile", [](const uint16_t* path) { return ZvMhtU().HtmlToMHTFile(zvText(kText.c_str()), path); }},
    {"SaveXml after a property",
     [](const uint16_t* path) {
         ZvXmlU xml;
         xml.put_Content(zvText(kText.c_str()));
         return xml.SaveXml(path);
     }},
};

TEST(ShortMemory, EndsACallThatWritesAText) {
    const TempDir dir;
    const std::string name = dir.path("x");
    const std::u16string path(name.begin(), name.end());
    for (const auto& c : kCalls) {
        ASSERT_TRUE(c.write(zvText(path.c_str()))) << c.name;
        const std::string whole = TempDir::read(name);
        ASSERT_GT(whole.size(), 10u);
        bool isShort = true;
        for (int n = 0; isShort; ++n) {
            dir.write("x", "old");
            bool ok;
            {
                const ShortMemory memory(n);
                ok = c.write(zvText(path.c_str()));
                isShort = memory.wasShort();
            }
            const std::string now = TempDir::read(name);
            EXPECT_TRUE(now == (ok ? whole : "old")) << c.name << ", after " << n << ": " << now.size();
        }
    }
}

TEST(ShortMemory, OfAPropertyIsOverWithIt) {
    const TempDir dir;
    const std::string name = dir.path("x");
    ZvXmlU xml;
    xml.put_Content(zvText(kText.c_str()));
    ZvString text;
    {
        const ShortMemory memory(0);
        xml.get_Content(text);
        ASSERT_TRUE(memory.wasShort());
    }
    ZvByteData bytes;
    bytes.append2("abc", 3);
    text.setStringUtf8("abc");
    EXPECT_TRUE(bytes.saveFile(name.c_str()));
    EXPECT_TRUE(text.saveToFile(name.c_str(), "utf-8"));
    EXPECT_TRUE(xml.SaveLastError(zvText(std::u16string(name.begin(), name.end()).c_str())));
}

TEST(ShortMemory, AnElementIsWholeOrMissing) {
    const std::string text(100000, 'x');
    bool isWhole = false;
    for (int n = 0; !isWhole; ++n) {
        ASSERT_LT(n, 100);
        ZvStringArray array;
        const bool isAdded = (ShortMemory(n), array.Append(text.c_str()));
        EXPECT_EQ(array.get_Count(), isAdded ? 1 : 0);
        if (!isAdded) continue;
        const char* const result = (ShortMemory(n), array.getString(0));
        isWhole = result && text == result;
        EXPECT_EQ(result != nullptr, isWhole);
    }
}

}  // namespace
