#include <gtest/gtest.h>

#include "support/TempDir.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvZipEntryU.h"
#include "zelvane/ZvZipU.h"

namespace {

struct Text : ZvString {
    Text(const std::string& text) : ZvString(text.c_str()) {}
    operator const uint16_t*() { return getUtf16(); }
};

std::string configOf(ZvZipU& zip) {
    ZvString xml;
    zip.get_ExeXmlConfig(xml);
    std::string compact;
    for (const char* c = strstr(xml.getAnsi(), "<SfxConfig>"); c && *c; ++c) compact.append(!isspace(*c), *c);
    return compact;
}

TEST(ZipExe, PropertiesAreKeysOfOneDocument) {
    ZvZipU zip;
    zip.put_ExeTitle(Text("first"));
    zip.put_AutoRun(Text("run"));
    zip.put_ExeTitle(Text("a&b"));
    zip.put_ExeSilentProgress(true);
    zip.put_Encryption(4);
    zip.put_EncryptKeyLength(256);
    zip.SetExeConfigParam(Text("ShowMain"), Text("false"));
    zip.SetExeConfigParam(Text("Empty"), Text(""));
    zip.put_ExeXmlConfig(Text("missing.xml"));
    EXPECT_EQ(
        configOf(zip),
        "<SfxConfig><AutoTemp>0</AutoTemp><DeleteAfterSetup>0</DeleteAfterSetup><ShowFin>0</ShowFin><ShowMain>false"
        "</ShowMain><ShowProgress>0</ShowProgress><WaitForSetup>1</WaitForSetup><Encryption>1</Encryption>"
        "<KeyLength>256</KeyLength><MainTitle>a&amp;b</MainTitle><SetupExe>run</SetupExe><Empty/></SfxConfig>");
    ZvString value;
    EXPECT_TRUE(zip.get_ExeNoInterface() && zip.GetExeConfigParam(Text("Empty"), value));
    EXPECT_TRUE(zip.GetExeConfigParam(Text("MainTitle"), value));
    EXPECT_STREQ(value.getAnsi(), "a&b");

    zip.put_ExeXmlConfig(Text("<SfxConfig><ShowMain>7</ShowMain></SfxConfig>"));
    EXPECT_TRUE(!zip.get_ExeNoInterface() && zip.get_ExeSilentProgress());
    EXPECT_EQ(zip.getExeConfigParam(Text("MainTitle")), nullptr);
}

TEST(ZipExe, IsAppendedToMemoryAndExtractedByATask) {
    const TempDir dir;
    ZvZipU zip;
    delete zip.AppendString(Text("a"), Text("text"));
    ZvByteData bytes;
    bytes.appendChar('>');
    ASSERT_TRUE(zip.WriteExeToMemory(bytes));
    const std::string exe(reinterpret_cast<const char*>(bytes.getData()), bytes.getSize());
    EXPECT_EQ(exe.substr(0, 3), ">MZ");
    const std::unique_ptr<ZvTaskU> task(zip.ExtractExeAsync(Text(dir.write("a.exe", exe)), Text(dir.dir())));
    EXPECT_TRUE(task->RunSynchronously() && task->GetResultBool());
    EXPECT_EQ(TempDir::read(dir.path("a")), "text");
}

}  // namespace
