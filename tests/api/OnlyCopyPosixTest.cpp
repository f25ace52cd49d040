// What becomes of a valuable file when a member is to replace it.
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <random>

#include "support/FullDiskPosix.h"
#include "support/TempDir.h"
#include "zelvane/ZvBinDataU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCertU.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvFileAccessU.h"
#include "zelvane/ZvHttpRequestU.h"
#include "zelvane/ZvPrivateKeyU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArrayU.h"
#include "zelvane/ZvStringTableU.h"
#include "zelvane/ZvTarU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUnixCompressU.h"
#include "zelvane/ZvXmlU.h"
#include "zelvane/ZvZipEntryU.h"
#include "zelvane/ZvZipU.h"

namespace {

using Path = const uint16_t*;
using std::string;

// Letters that don't pack well.
string longText() {
    std::mt19937 random(1);
    string text(20000, ' ');
    for (char& c : text) c = static_cast<char>('a' + random() % 26);
    return text;
}

class OnlyCopy : public testing::Test {
  protected:
    OnlyCopy() {
        const ZvString name("p1.x");
        std::filesystem::create_directory(dir.path("d"));
        bytes.append2(content.data(), static_cast<uint32_t>(content.size()));
        bin.AppendBinary(bytes);
        xml.put_Content(text.getUtf16());
        key.LoadPemFile(ZvString(TEST_DATA_DIR "/pdf/signer.pem").getUtf16());
        strings.Append(text.getUtf16());
        table.Append(text.getUtf16());
        email.put_Body(text.getUtf16());
        request.UseUpload();
        request.AddBytesForUpload(name.getUtf16(), name.getUtf16(), bytes);
        tar.AddFile2(input.getUtf16(), name.getUtf16());
        tar.WriteTar(archive.getUtf16());
        tar.put_UntarFromDir(folder.getUtf16());
    }
    bool writeZip(Path path) {
        ZvZipU zip;
        return zip.NewZip(path) && std::unique_ptr<ZvZipEntryU>(zip.AppendData(path, bytes)) && zip.WriteZip();
    }
    // Calls the member in a process that dies when the file has 1,000 bytes; answers whether it did.
    static bool diesMidway(const std::function<bool(Path)>& call, Path path) {
        const pid_t child = fork();
        if (child == 0) {
            const rlimit small{1000, 1000}, none{0, 0};
            setrlimit(RLIMIT_FSIZE, &small);
            setrlimit(RLIMIT_CORE, &none);
            call(path);
            _exit(0);
        }
        int status = 0;
        return waitpid(child, &status, 0) == child && WIFSIGNALED(status) && WTERMSIG(status) == SIGXFSZ;
    }
    auto numFiles() const { return std::distance(std::filesystem::directory_iterator(dir.path("d")), {}); }

    const TempDir dir;
    const string content = longText(), target = dir.path("d/p1.x"), real = dir.path("d/real");
    const ZvString text{content.c_str()}, input{dir.write("in", content).c_str()}, archive{dir.path("tar").c_str()},
        folder{dir.path("d").c_str()};
    ZvByteData bytes;
    ZvBinDataU bin;
    ZvXmlU xml;
    ZvPrivateKeyU key;
    ZvStringArrayU strings;
    ZvStringTableU table;
    ZvEmailU email;
    ZvHttpRequestU request;
    ZvUnixCompressU packer;
    ZvFileAccessU files;
    ZvTarU tar;
};

TEST_F(OnlyCopy, StaysWholeWhenTheDiskFillsUp) {
    enum Links { kFollowed, kReplaced };
    const struct {
        const char* name;
        std::function<bool(Path)> call;
        Links links;
    } members[] = {
        {"BinData.WriteFile", [&](Path path) { return bin.WriteFile(path); }, kFollowed},
        {"Xml.SaveXml", [&](Path path) { return xml.SaveXml(path); }, kFollowed},
        {"StringArray.SaveToFile", [&](Path path) { return strings.SaveToFile(path); }, kFollowed},
        {"StringTable.SaveToFile", [&](Path path) { return table.SaveToFile(zvText(u"utf-8"), false, path); },
         kFollowed},
        {"FileAccess.SplitFile",
         [&](Path) { return files.SplitFile(input.getUtf16(), zvText(u"p"), zvText(u"x"), 20000, folder.getUtf16()); },
         kFollowed},
        {"PrivateKey.SavePkcs8File", [&](Path path) { return key.SavePkcs8File(path); }, kFollowed},
        {"Email.SaveEml", [&](Path path) { return email.SaveEml(path); }, kReplaced},
        {"HttpRequest.GenerateRequestFile", [&](Path path) { return request.GenerateRequestFile(path); }, kReplaced},
        {"UnixCompress.CompressMemToFile", [&](Path path) { return packer.CompressMemToFile(bytes, path); }, kReplaced},
        {"Zip.WriteZip", [&](Path path) { return writeZip(path); }, kFollowed},
        {"Tar.Untar", [&](Path) { return tar.Untar(archive.getUtf16()) == 1; }, kReplaced},
    };
    const ZvString path(target.c_str());
    for (const auto& member : members) {
        SCOPED_TRACE(member.name);
        EXPECT_FALSE((FullDisk(), member.call(path.getUtf16())));
        EXPECT_EQ(numFiles(), 0);
        EXPECT_TRUE(diesMidway(member.call, path.getUtf16()));
        EXPECT_FALSE(std::filesystem::exists(target));
        for (const auto& draft : std::filesystem::directory_iterator(dir.path("d"))) remove(draft);
        for (const auto makeLink : {symlink, link}) {
            chmod(dir.write("d/real", "old").c_str(), 0654);
            ASSERT_EQ(makeLink(real.c_str(), target.c_str()), 0);
            EXPECT_FALSE((FullDisk(), member.call(path.getUtf16())));
            EXPECT_TRUE(TempDir::read(real) == "old" && TempDir::read(target) == "old");
            EXPECT_EQ(numFiles(), 2);

            EXPECT_TRUE(member.call(path.getUtf16()));
            EXPECT_GT(TempDir::read(target).size(), 1000U);
            EXPECT_EQ(TempDir::read(real) == "old", member.links == kReplaced);
            struct stat st;
            EXPECT_TRUE(stat(real.c_str(), &st) == 0 && (st.st_mode & 0777) == 0654);
            EXPECT_EQ(numFiles(), 2);
            unlink(target.c_str());
            unlink(real.c_str());
        }
    }
}

// Programs that take in what is put into a folder wait for such an event with the file's own name.
TEST_F(OnlyCopy, IsSeenByWhoWatchesItsFolder) {
    const ZvString path(target.c_str());
    const int watch = inotify_init1(IN_NONBLOCK);
    ASSERT_GE(inotify_add_watch(watch, dir.path("d").c_str(), IN_CLOSE_WRITE | IN_MOVED_TO), 0);
    const auto isSeen = [&] {
        alignas(inotify_event) char events[4096];
        const ssize_t n = read(watch, events, sizeof events);
        unlink(target.c_str());
        return n > 0 && string(events, static_cast<size_t>(n)).find("p1.x") != string::npos;
    };
    EXPECT_TRUE(bin.WriteFile(path.getUtf16()) && isSeen());
    EXPECT_TRUE(tar.Untar(archive.getUtf16()) == 1 && isSeen());
    close(watch);
}

TEST_F(OnlyCopy, ASignatureDoesntReplaceWhatItSigns) {
    const ZvString signer(TEST_DATA_DIR "/pdf/signer.pem");
    ZvCertU cert;
    ZvCrypt2U crypt;
    ASSERT_TRUE(cert.LoadFromFile(signer.getUtf16()) && crypt.SetSigningCert(cert));
    const ZvString link(dir.path("link").c_str());
    ASSERT_EQ(symlink("in", dir.path("link").c_str()), 0);
    for (const ZvString* out : {&input, &link}) {
        EXPECT_FALSE(crypt.CreateP7S(input.getUtf16(), out->getUtf16()));
        EXPECT_FALSE(crypt.CreateDetachedSignature(input.getUtf16(), out->getUtf16()));
    }
    EXPECT_TRUE(TempDir::read(dir.path("in")) == content);
}

}  // namespace
