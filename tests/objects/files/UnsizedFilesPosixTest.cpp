// Pipes and the files of /proc say that they are empty.
#include <gtest/gtest.h>

#include "archive/tar/ClsTar.h"
#include "objects/files/ClsFileAccess.h"
#include "objects/stream/ClsStream.h"
#include "support/TempDir.h"

namespace {

TEST(UnsizedFiles, AreReadToTheirEnd) {
    const XString path("/proc/version");
    const std::string content = TempDir::read(path.getUtf8());
    ASSERT_GT(content.size(), 30u);
    const TempDir dir;
    const XString here(dir.dir().c_str());

    DataBuffer bytes;
    StringBuffer text;
    EXPECT_TRUE(bytes.loadFileUtf8(path.getUtf8(), nullptr));
    EXPECT_TRUE(bytes.equals2(content.data(), static_cast<unsigned int>(content.size())));
    EXPECT_TRUE(text.loadFromFile(path, nullptr));
    EXPECT_EQ(text.getString(), content);

    ClsFileAccess file;
    EXPECT_TRUE(file.FileContentsEqual(path, XString(dir.write("same", content).c_str())));
    EXPECT_TRUE(file.SplitFile(path, XString("p"), XString("x"), 10, here));
    EXPECT_EQ(TempDir::read(dir.path("p3.x")), content.substr(20, 10));

    for (const int partSize : {0, 1, 10}) {
        ClsStream* const stream = ClsStream::createNewCls();
        stream->put_SourceFile(path);
        stream->put_SourceFilePart(2);
        stream->put_SourceFilePartSize(partSize);
        stream->put_SinkFile(XString(dir.path("sink").c_str()));
        EXPECT_TRUE(stream->RunStream(nullptr));
        stream->deleteSelf();
        EXPECT_EQ(TempDir::read(dir.path("sink")), partSize ? content.substr(2 * partSize, partSize) : content);
    }

    ClsTar* const tar = ClsTar::createNewCls();
    const XString archive(dir.path("a.tar").c_str());
    tar->AddFile(path);
    tar->put_UntarFromDir(here);
    EXPECT_TRUE(tar->WriteTar(archive, nullptr));
    EXPECT_EQ(tar->Untar(archive, nullptr), 1);
    tar->deleteSelf();
    EXPECT_EQ(TempDir::read(dir.path("version")), content);
}

}  // namespace
