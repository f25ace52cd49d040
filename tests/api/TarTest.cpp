#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "support/TempDir.h"
#include "zelvane/ZvBinDataU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvGzipU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTarProgressU.h"
#include "zelvane/ZvTarU.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

namespace {

struct Listener : ZvTarProgressU {
    void AbortCheck(bool* abort) override { *abort = stops; }
    void PercentDone(int percent, bool*) override { last = percent; }
    void NextTarFile(const uint16_t* path, int64_t size, bool isDirectory, bool* skip) override {
        ZvString name;
        name.setStringUtf16(path);
        seen += std::string(name.getAnsi()).substr(name.getNumChars() - 1) + std::to_string(size) +
                (isDirectory ? "/" : "");
        *skip = skips;
    }
    bool stops = false, skips = false;
    int last = 0;
    std::string seen;
};

// Each member that takes its time works, tells when it is done, and fails when it is asked to stop.
TEST(Tar, EventsOfEachMember) {
    const TempDir dir;
    const ZvString plain(dir.path("a.tar").c_str()), gz(dir.path("a.tar.gz").c_str()),
        bz2(dir.path("a.tar.bz2").c_str()), out(dir.path("out").c_str()),
        file(dir.write("f", std::string(200000, 'x')).c_str());
    ZvTarU tar;
    ZvGzipU gzip;
    ZvString xml;
    ZvByteData data;
    EXPECT_TRUE(tar.AddFile(file.getUtf16()));
    tar.put_UntarFromDir(out.getUtf16());
    const struct {
        const char* name;
        std::function<bool()> call;
        const char* seen;
    } members[] = {
        {"WriteTar", [&] { return tar.WriteTar(plain.getUtf16()); }, "f200000"},
        {"WriteTarGz", [&] { return tar.WriteTarGz(gz.getUtf16()); }, "f200000"},
        {"WriteTarBz2", [&] { return tar.WriteTarBz2(bz2.getUtf16()); }, "f200000"},
        {"Untar", [&] { return tar.Untar(plain.getUtf16()) == 1; }, "f200000"},
        {"UntarFromMemory", [&] { return data.loadFile(plain.getAnsi()) && tar.UntarFromMemory(data) == 1; },
         "f200000"},
        {"VerifyTar", [&] { return tar.VerifyTar(plain.getUtf16()); }, ""},
        {"ListXml", [&] { return tar.ListXml(plain.getUtf16(), xml); }, ""},
        {"UntarGz", [&] { return tar.UntarGz(gz.getUtf16()); }, ""},
        {"UntarBz2", [&] { return tar.UntarBz2(bz2.getUtf16()); }, ""},
        {"UnTarGz", [&] { return gzip.UnTarGz(gz.getUtf16(), out.getUtf16(), true); }, ""},
    };
    for (const auto& member : members) {
        SCOPED_TRACE(member.name);
        Listener listener;
        tar.put_EventCallbackObject(&listener);
        gzip.put_EventCallbackObject(&listener);
        tar.put_HeartbeatMs(1);
        gzip.put_HeartbeatMs(1);
        EXPECT_TRUE(member.call());
        EXPECT_EQ(listener.last, 100);
        EXPECT_EQ(listener.seen, member.seen);
        listener.stops = true;
        EXPECT_FALSE(member.call());
        tar.put_EventCallbackObject(nullptr);
        gzip.put_EventCallbackObject(nullptr);
        EXPECT_TRUE(member.call());
    }
    EXPECT_EQ(TempDir::read(dir.path("out/f")), std::string(200000, 'x'));
}

TEST(Tar, BytesAreAppendedAndTasksWork) {
    const TempDir dir;
    const ZvString path(dir.path("a.tar").c_str());
    ZvTarU tar;
    tar.AddFile2(ZvString(dir.write("f", "content").c_str()).getUtf16(), zvText(u"docs/a"));
    ZvTaskU* const task = tar.WriteTarAsync(path.getUtf16());
    ASSERT_TRUE(task && task->Run() && task->Wait(10000));
    EXPECT_TRUE(task->GetResultBool());
    delete task;

    ZvByteData archive, out;
    ZvBinDataU object;
    archive.loadFile(path.getAnsi());
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(tar.UntarFirstMatchingToMemory(archive, zvText(u"docs/*"), out));
        EXPECT_TRUE(tar.UntarFirstMatchingToBd(path.getUtf16(), zvText(u""), object));
    }
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(out.getData()), out.getSize()), "contentcontent");
    EXPECT_EQ(object.get_NumBytes(), 14);
}

}  // namespace
