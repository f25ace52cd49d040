// A text that memory is too short for never passes for a shorter text.
#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <iterator>
#include <memory>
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
#include "zelvane/ZvZipEntryU.h"
#include "zelvane/ZvZipU.h"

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

int numFiles(const TempDir& dir) {
    const std::filesystem::directory_iterator files(dir.dir());
    return static_cast<int>(std::distance(begin(files), end(files)));
}

// Whichever allocation fails, alone or with all that follow: a call that fails leaves the old file, and nothing beside
// it. An empty one stands for none.
void expectWholeOrOld(const char* name, const std::string& old, const std::function<bool(const uint16_t*)>& write) {
    const TempDir dir;
    const std::string file = dir.path("x");
    const std::u16string path(file.begin(), file.end());
    const auto restore = [&] {
        std::filesystem::remove(file);
        if (!old.empty()) dir.write("x", old);
    };
    restore();
    ASSERT_TRUE(write(zvText(path.c_str()))) << name;
    const std::string whole = TempDir::read(file);
    ASSERT_GT(whole.size(), 10u);
    for (const auto refusal : {ShortMemory::kAll, ShortMemory::kOne}) {
        bool isShort = true;
        for (int n = 0; isShort; ++n) {
            restore();
            bool ok;
            {
                const ShortMemory memory(n, refusal);
                ok = write(zvText(path.c_str()));
                isShort = memory.wasShort();
            }
            const std::string now = TempDir::read(file);
            EXPECT_TRUE(now == (ok ? whole : old)) << name << ", after " << n << ": " << now.size();
            ASSERT_EQ(numFiles(dir), ok || !old.empty()) << name << ", after " << n;
        }
    }
}

TEST(ShortMemory, EndsACallThatWritesAText) {
    for (const auto& c : kCalls) {
        expectWholeOrOld(c.name, "old", c.write);
        expectWholeOrOld(c.name, "", c.write);
    }
}

TEST(ShortMemory, LeavesAnArchiveThatWasToGrow) {
    ZvZipU old;
    ZvByteData bytes;
    ASSERT_TRUE(old.NewZip(zvText(u"old")));
    delete old.AppendString(zvText(u"a"), zvText(u"first"));
    ASSERT_TRUE(old.WriteToMemory(bytes));
    ZvZipU added;
    ASSERT_TRUE(added.NewZip(zvText(u"added")));
    const std::unique_ptr<ZvZipEntryU> entry(added.AppendString(zvText(u"b"), zvText(kText.c_str())));
    entry->put_FileDateTimeStr(zvText(u"Mon, 28 Dec 2026 12:00:00 +0000"));  // not the time of each call
    expectWholeOrOld("QuickAppend", std::string(reinterpret_cast<const char*>(bytes.getData()), bytes.getSize()),
                     [&](const uint16_t* path) { return added.QuickAppend(path); });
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

TEST(ShortMemory, IsOverWhenEachLostPropertyIsSetAgain) {
    const TempDir dir;
    const std::string name = dir.path("x");
    const std::u16string path(name.begin(), name.end());
    ZvXmlU xml;
    {
        const ShortMemory memory(0);
        xml.put_Content(zvText(kText.c_str()));
        xml.put_Tag(zvText(kText.c_str()));
    }
    EXPECT_FALSE(xml.SaveXml(zvText(path.c_str())));
    xml.put_Content(zvText(u"a"));
    EXPECT_FALSE(xml.SaveXml(zvText(path.c_str())));
    xml.put_Tag(zvText(u"b"));
    EXPECT_TRUE(xml.SaveXml(zvText(path.c_str())));
}

TEST(ShortMemory, IsNoExceptionOfTheApplication) {
    struct AtTheEnd {
        ZvXmlU& xml;
        ~AtTheEnd() { xml.put_Content(zvText(u"a")); }
    };
    const TempDir dir;
    const std::string name = dir.path("x");
    ZvXmlU xml;
    try {
        const AtTheEnd end{xml};
        throw 1;
    } catch (int) {
    }
    EXPECT_TRUE(xml.SaveXml(zvText(std::u16string(name.begin(), name.end()).c_str())));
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
