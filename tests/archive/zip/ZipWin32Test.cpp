/*
 * Checks, against real files in a temporary directory, how zipping treats Windows file attributes
 * and a locked archive, and, in memory, how entry names become UTF-8. The attribute and locking
 * tests drive ClsZip through whole write, close and reopen cycles, while the name test calls
 * ZipArchive directly. Each test builds its own objects, so none depends on another's order.
 */
#include <gtest/gtest.h>

#include <set>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "archive/zip/format/ZipArchive.h"
#include "support/Certs.h"
#include "support/TempDir.h"
#include "support/Texts.h"
// The system's header comes last.
#include "core/platform/Win32.h"

namespace {

TEST(ZipAttributes, ChooseFilesAndComeBack) {
    const TempDir temp;
    const auto attributes = [&](const std::string& name) {
        return GetFileAttributesW(Win32::systemPath(temp.path(name).c_str()).c_str());
    };
    ASSERT_TRUE(CreateDirectoryW(Win32::systemPath(temp.path("in").c_str()).c_str(), nullptr));
    // The value 2 marks a file hidden and 4 marks it system, each added to the archive bit 0x20,
    // so hidden.txt gets 0x22.
    for (const auto& [name, extra] : {std::pair{"in/plain.txt", 0}, {"in/hidden.txt", 2}, {"in/system.txt", 4}})
        ASSERT_TRUE(SetFileAttributesW(Win32::systemPath(temp.write(name, name).c_str()).c_str(), 0x20 | extra));
    const struct {
        bool hidden, system;
        std::set<std::string> names;
    } cases[] = {{true, true, {"hidden.txt", "plain.txt", "system.txt"}},
                 {false, true, {"plain.txt", "system.txt"}},
                 {true, false, {"hidden.txt", "plain.txt"}}};
    for (const auto& c : cases) {
        const Ref<ClsZip> zip(ClsZip::createNewCls());
        ASSERT_TRUE(zip->NewZip(x(temp.path("a.zip"))));
        EXPECT_TRUE(zip->AppendFilesEx(x(temp.path("in/*")), false, false, true, c.hidden, c.system, nullptr));
        EXPECT_TRUE(zip->WriteZipAndClose(nullptr)) << lastErrorText(*zip);
        EXPECT_TRUE(zip->OpenZip(x(temp.path("a.zip")), nullptr));
        // The index of the case names its own output directory, out0 to out2; in a shared one,
        // files left by an earlier case would spoil the absence checks.
        const std::string out = "out" + std::to_string(&c - cases);
        EXPECT_EQ(zip->Unzip(x(temp.path(out)), nullptr), int(c.names.size()));
        for (const std::string& name : cases[0].names)
            EXPECT_EQ(attributes(out + "/" + name) != INVALID_FILE_ATTRIBUTES, c.names.count(name)) << name;
    }
    // The mask keeps the low six bits, so higher attributes that the file system may add don't
    // matter.
    EXPECT_EQ(attributes("out0/hidden.txt") & 0x3F, 0x22u);
    EXPECT_EQ(attributes("out0/plain.txt") & 0x3F, 0x20u);
}

TEST(ZipReplacement, SparesWhatCouldNotBeRead) {
    const TempDir temp;
    const Ref<ClsZip> zip(ClsZip::createNewCls());
    const auto write = [&] {
        EXPECT_TRUE(Ref<ClsZipEntry>(zip->AppendString(x("new"), x(""))).get());
        return zip->WriteZipAndClose(nullptr);
    };
    const XString path = x(temp.path("a.zip"));
    ASSERT_TRUE(zip->NewZip(path) && write());
    const std::string old = TempDir::read(temp.path("a.zip"));
    {
        const Win32::File other(Win32::systemPath(path.getUtf8()), GENERIC_READ, OPEN_EXISTING, 0, 0);
        EXPECT_FALSE(zip->OpenZip(path, nullptr));
    }
    zip->CloseZip();
    // The other handle is gone by now, so this refusal must come from the failed open, not from
    // the lock.
    EXPECT_FALSE(write());
    EXPECT_EQ(TempDir::read(temp.path("a.zip")), old);
    EXPECT_TRUE(zip->OpenZip(path, nullptr) && write());
}

TEST(ZipNames, OfUnixAreUtf8UnlessACodePageIsChosen) {
    const std::string name = "\u00D3w/\u00F3";
    ZipEntryInfo entry;
    ZipArchive archive;
    EXPECT_NE(archive.toUtf8(entry, name, 852, false), name);  // of Windows
    entry.record.versionMadeBy = Zip::kMadeByUnix;
    EXPECT_EQ(archive.toUtf8(entry, name, 852, false), name);
    EXPECT_NE(archive.toUtf8(entry, name, 852, true), name);
    EXPECT_EQ(archive.toUtf8(entry, "\u00D3w/\xA2", 852, false), name);
}

}  // namespace
