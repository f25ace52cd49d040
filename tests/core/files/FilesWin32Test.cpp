#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <thread>

#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFileList2.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/platform/SystemFiles.h"
#include "objects/files/ClsFileAccess.h"
#include "support/Hex.h"
#include "support/TempDir.h"
#include "support/Texts.h"
// The system's header comes last.
#include "core/platform/Win32.h"

namespace {

class WindowsFiles : public testing::Test {
  protected:
    const TempDir temp;
    LogNull log;
};

TEST_F(WindowsFiles, PathsOfAnyScriptAndLength) {
    std::string dir = temp.dir();
    for (int i = 0; i < 12; ++i) dir += (i % 2 ? "/" : "\\") + std::string("папка-文字-😀-and-a-good-deal-more");
    const std::string first = dir + "/один.txt", second = dir + "\\два.txt";
    ASSERT_TRUE(DirAutoCreate::ensureDirUtf8(dir.c_str(), log));
    ASSERT_TRUE(FileSys::writeFileUtf8(first.c_str(), "1\n\x1A.", 4, &log));
    ASSERT_TRUE(FileSys::writeFileUtf8(second.c_str(), "old", 3, &log));
    ASSERT_TRUE(FileSys::moveFileUtf8(first.c_str(), second.c_str(), &log));
    EXPECT_EQ(TempDir::read(second), "1\n\x1A.");

    FileMatchingSpec all;
    ExtPtrArraySb files;
    files.m_ownsObjects = true;
    ASSERT_TRUE(_zvFileList2::getFilesInDirectory(x(dir), x("*"), all, files, log));
    ASSERT_EQ(files.getSize(), 1);
    EXPECT_STREQ(_zvFilePath::finalPart(files.strAt(0)), "два.txt");

    XString longForm;
    _zvFilePath::buildLongPath(x(second), longForm, &log);
    EXPECT_TRUE(longForm.beginsWithUtf8("\\\\?\\", false));
    EXPECT_FALSE(longForm.containsSubstringUtf8("/"));
    EXPECT_TRUE(FileSys::isSameFile(longForm.getUtf8(), second.c_str()));
    EXPECT_TRUE(FileSys::deleteTreeUtf8(temp.dir().c_str(), all, log));
    EXPECT_FALSE(std::filesystem::exists(temp.dir()));
}

TEST_F(WindowsFiles, RootsAreDrivesAndShares) {
    const char* const cases[][2] = {{"C:\\a\\b", "a\\b"},
                                    {"c:/a", "a"},
                                    {"\\a", "a"},
                                    {"a/b", "a/b"},
                                    {"\\\\server\\share\\a", "a"},
                                    {"//?/C:/a", "a"},
                                    {"\\\\?\\UNC\\server\\share\\a", "a"}};
    for (const auto& [path, rest] : cases) {
        EXPECT_STREQ(path + _zvFilePath::rootLength(path), rest);
        EXPECT_EQ(_zvFilePath::IsAbsolutePath(path), *path != 'a') << path;
    }
}

TEST_F(WindowsFiles, NothingLeavesAnEnclosedDirectory) {
    EnclosedDir dir;
    ASSERT_TRUE(dir.open(temp.path("in").c_str(), log));
    ASSERT_EQ(mkdir(temp.path("out").c_str(), 0), 0);
    ASSERT_EQ(symlink(temp.path("out").c_str(), temp.path("in/link").c_str()), 0);
    ZelvaneHandle file;
    StringBuffer draft;
    for (const std::string& name : std::initializer_list<std::string>{
             temp.path("out/f"), "C:f", "..\\out\\f", "a\\..\\..\\out\\f", "a/.. /f", "f:stream", "NUL", "a\\com1.txt",
             "con/f", "f.", "f ", "link/f", "link\\sub\\f"}) {
        EXPECT_FALSE(dir.createDraft(name.c_str(), draft, file, log)) << name;
        EXPECT_FALSE(dir.createDir(name.c_str(), log)) << name;
    }
    EXPECT_TRUE(std::filesystem::is_empty(temp.path("out")));

    for (const char* content : {"old and long", "new"}) {
        ASSERT_TRUE(dir.createDraft("\\a\\b/f", draft, file, log));
        ASSERT_TRUE(file.writeFile64(content, strlen(content), nullptr, &log));
        ASSERT_TRUE(file.closeHandle());
        ASSERT_TRUE(dir.replace(draft.getString(), "\\a\\b/f", log));
    }
    EXPECT_TRUE(dir.createLink("second", "a/b\\f", log));
    EXPECT_EQ(TempDir::read(temp.path("in/second")), "new");
}

// Another program that reads a file.
class Reader {
  public:
    Reader(const std::string& path, DWORD sharing)
        : m_file(std::make_unique<Win32::File>(Win32::systemPath(path.c_str()), GENERIC_READ, OPEN_EXISTING, 0,
                                               sharing)) {}
    ~Reader() {
        if (m_end.joinable()) m_end.join();
    }
    void endSoon() {
        m_end = std::thread([this] {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            m_file.reset();
        });
    }

  private:
    std::unique_ptr<Win32::File> m_file;
    std::thread m_end;
};

TEST_F(WindowsFiles, WaitForOthersWhoHoldThemForAMoment) {
    EnclosedDir dir;
    ASSERT_TRUE(dir.open(temp.dir().c_str(), log));
    const std::string a = temp.path("a"), b = temp.path("b");
    const struct {
        const char* held;
        std::function<bool()> change;
    } cases[] = {{"a", [&] { return FileSys::deleteFileUtf8(a.c_str(), &log); }},
                 {"a", [&] { return FileSys::moveFileUtf8(a.c_str(), b.c_str(), &log); }},
                 {"b", [&] { return FileSys::moveFileUtf8(a.c_str(), b.c_str(), &log); }},
                 {"b", [&] { return FileSys::writeFileUtf8(b.c_str(), "new", 3, &log) && remove(a.c_str()) == 0; }},
                 {"a", [&] { return dir.replace("a", "b", log); }},
                 {"b", [&] { return dir.replace("a", "b", log); }}};
    for (const auto& [held, change] : cases) {
        temp.write("a", "new");
        temp.write("b", "old");
        Reader reader(temp.path(held), FILE_SHARE_READ);
        EXPECT_FALSE(SystemFiles::remove(temp.path(held).c_str(), false));
        reader.endSoon();
        EXPECT_TRUE(change()) << held;
        EXPECT_FALSE(std::filesystem::exists(a));
    }
}

TEST_F(WindowsFiles, WhatOthersReadGetsNewContentIfTheyLetIt) {
    EnclosedDir dir;
    ASSERT_TRUE(dir.open(temp.dir().c_str(), log));
    constexpr DWORD kReadWrite = FILE_SHARE_READ | FILE_SHARE_WRITE, kAll = Win32::File::kShareAll;
    const struct {
        DWORD sharing, access;
        bool isLocked, isReplaced;
    } cases[] = {{kReadWrite, GENERIC_READ, false, true},
                 {kAll, GENERIC_READ, false, true},
                 {FILE_SHARE_READ, GENERIC_READ, false, false},
                 {kReadWrite, GENERIC_READ, true, false},
                 {kAll, GENERIC_READ | GENERIC_WRITE, false, false}};
    for (const auto& [sharing, access, isLocked, isReplaced] : cases) {
        temp.write("draft", "new");
        const std::wstring path = Win32::systemPath(temp.write("f", "old and long").c_str());
        {
            const Win32::File other(path, access, OPEN_EXISTING, 0, sharing);
            if (isLocked) {
                EXPECT_TRUE(LockFile(other.handle(), 0, 0, 1, 0));
                EXPECT_FALSE(FileSys::writeFileUtf8(temp.path("f").c_str(), "new", 3, &log));
            }
            EXPECT_EQ(dir.replace("draft", "f", log), isReplaced);
        }
        EXPECT_EQ(std::filesystem::exists(temp.path("draft")), !isReplaced);
        EXPECT_EQ(TempDir::read(temp.path("f")), isReplaced ? "new" : "old and long");
    }
    {
        const Reader reader(temp.write("f", "an archive"), kReadWrite);
        dir.m_source.setString(temp.path("F").c_str());
        EXPECT_FALSE(dir.replace("draft", "f", log));
        EXPECT_EQ(TempDir::read(temp.path("f")), "an archive");
    }
    const std::string outside = temp.write("outside", "of another");
    std::filesystem::create_hard_link(outside, temp.path("linked"));
    const Reader reader(outside, FILE_SHARE_READ | FILE_SHARE_WRITE);
    EXPECT_FALSE(dir.replace("draft", "linked", log));
    EXPECT_EQ(TempDir::read(outside), "of another");
}

TEST_F(WindowsFiles, TreesGoWithWhatIsReadOnlyAndWaitOnlyOnce) {
    constexpr unsigned int kReadOnly = 1;
    constexpr int kNumHeld = 20;
    FileMatchingSpec all;
    std::filesystem::create_directory(temp.path("tree"));
    const std::string path = temp.write("tree/object", "");
    ASSERT_TRUE(SystemFiles::setAttributes(path.c_str(), kReadOnly));
    EXPECT_FALSE(FileSys::deleteFileUtf8(path.c_str(), &log));
    std::list<Reader> readers;
    for (int i = 0; i < kNumHeld; ++i)
        readers.emplace_back(temp.write("tree/" + std::to_string(i), ""), FILE_SHARE_READ);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(FileSys::deleteTreeUtf8(temp.path("tree").c_str(), all, log));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(kNumHeld / 4));
    EXPECT_FALSE(std::filesystem::exists(path));
    readers.clear();
    EXPECT_TRUE(FileSys::deleteTreeUtf8(temp.path("tree").c_str(), all, log));
}

TEST_F(WindowsFiles, TreesGoAsSoonAsNobodyReadsTheirDeletedFiles) {
    FileMatchingSpec all;
    std::filesystem::create_directories(temp.path("tree/below"));
    Reader scanner(temp.write("tree/below/f", ""), Win32::File::kShareAll);
    scanner.endSoon();
    EXPECT_TRUE(FileSys::deleteTreeUtf8(temp.path("tree").c_str(), all, log));
    EXPECT_FALSE(std::filesystem::exists(temp.path("tree")));
}

TEST_F(WindowsFiles, TheCauseIsWhyTheOldFileDoesNotOpen) {
    const Reader reader(temp.write("f", "old"), FILE_SHARE_READ);
    ClsFileAccess files;
    EXPECT_FALSE(files.WriteEntireTextFile(x(temp.path("f")), x("new"), x("utf-8"), false));
    EXPECT_NE(lastErrorText(files).find("WindowsErrorCode: 0x20"), std::string::npos) << lastErrorText(files);
}

TEST_F(WindowsFiles, OpensAsToldAndKeepsOthersOut) {
    constexpr unsigned int kRead = 0x80000000, kShareRead = 1, kExisting = 3;
    const std::string path = temp.write("f", "text");
    ClsFileAccess holder, other;
    holder.put_LockFileOnOpen(true);
    ASSERT_TRUE(holder.OpenForReadWrite(x(path)));
    EXPECT_FALSE(other.OpenForRead(x(path)));
    holder.FileClose();

    EXPECT_FALSE(holder.FileOpen(x(temp.path("missing")), kRead, kShareRead, kExisting, 0));
    EXPECT_EQ(holder.get_FileOpenError(), 2);
    ASSERT_TRUE(holder.FileOpen(x(path), kRead, kShareRead, kExisting, 0));
    EXPECT_FALSE(other.OpenForWrite(x(path)));
    DataBuffer data;
    EXPECT_TRUE(holder.FileRead(10, data));
    EXPECT_TRUE(data.equals2("text", 4));
}

TEST_F(WindowsFiles, ShortcutsCountAsLinks) {
    // A header with the flags for a relative path and a working directory, and these two.
    std::string shortcut = fromHex("4C0000000114020000000000C00000000000004618000000");
    shortcut.resize(0x4C);
    for (const std::string& text : {std::string("target"), temp.dir()})
        shortcut += std::string{static_cast<char>(text.size()), 0} + text;
    temp.write("a.lnk", shortcut + std::string(4, 0));
    ClsFileAccess files;
    XString target;
    for (const char* name : {"a", "a.lnk"}) {
        EXPECT_EQ(files.FileType(x(temp.path(name))), 4);
        EXPECT_TRUE(files.SymlinkTarget(x(temp.path(name)), target));
        EXPECT_EQ(target.getUtf8(), temp.path("target"));
    }
    EXPECT_EQ(files.FileType(x(temp.write("b.lnk", "none"))), 1);
}

}  // namespace
