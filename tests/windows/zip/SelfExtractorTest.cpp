#include <gtest/gtest.h>

#include <filesystem>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressEvent.h"
#include "core/time/ZelvaneFileTime.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/formats/SampleIcon.h"
#include "windows/runner/Ids.h"
#include "windows/zip/SfxRuntime.h"
// The system's header comes last.
#include "core/platform/Win32.h"
#include "support/Owned.h"

namespace {

constexpr DWORD kPatientMs = 120000;

std::wstring wide(const std::string& text) { return Win32::toWide(text.c_str()); }
std::string bytesOf(const std::wstring& text) { return {reinterpret_cast<const char*>(text.data()), 2 * text.size()}; }

using Zip = Owned<ClsZip>;

// A program that runs, and its user.
class Started {
  public:
    explicit Started(const std::string& exe) {
        STARTUPINFOW start{};
        start.cb = sizeof start;
        EXPECT_TRUE(CreateProcessW(wide(exe).c_str(), nullptr, nullptr, nullptr, FALSE, 0, nullptr, nullptr, &start,
                                   &m_process));
    }
    ~Started() {
        TerminateProcess(m_process.hProcess, 99);
        CloseHandle(m_process.hProcess);
        CloseHandle(m_process.hThread);
    }
    // Waits for the window with that caption, fills in a field, and presses a button.
    Started& answer(const std::wstring& caption, int field, const std::string& text, int button = IDOK) {
        for (const DWORD start = GetTickCount(); GetTickCount() - start < kPatientMs;) {
            for (HWND window = nullptr; (window = FindWindowExW(nullptr, window, nullptr, L"The title"));) {
                wchar_t shown[100] = {};
                SendDlgItemMessageW(window, ID_CAPTION, WM_GETTEXT, std::size(shown), reinterpret_cast<LPARAM>(shown));
                if (!IsWindowVisible(window) || std::wstring(shown).find(caption) == std::wstring::npos) continue;
                SendDlgItemMessageW(window, field, WM_SETTEXT, 0, reinterpret_cast<LPARAM>(wide(text).c_str()));
                SendMessageW(window, WM_COMMAND, button, 0);
                return *this;
            }
            if (WaitForSingleObject(m_process.hProcess, 20) != WAIT_TIMEOUT) break;
        }
        ADD_FAILURE() << "no window";
        return *this;
    }
    DWORD exitCode() const {
        DWORD code = STILL_ACTIVE;
        WaitForSingleObject(m_process.hProcess, kPatientMs);
        GetExitCodeProcess(m_process.hProcess, &code);
        return code;
    }

  private:
    PROCESS_INFORMATION m_process{};
};

class SelfExtractor : public testing::Test {
  protected:
    SelfExtractor() {
        zip->put_ExeNoInterface(true);
        zip->put_ExeSilentProgress(true);
        zip->put_ExeUnzipDir(x(out));
        zip->put_ExeTitle(x("The title"));
        add(*zip, "папка/data.txt", "data");
    }
    static void add(ClsZip& to, const std::string& name, const std::string& text) {
        to.AppendString(x(name), x(text))->deleteSelf();
    }
    bool logged(const char* what) const {
        XString all;
        zip->get_LastErrorText(all);
        return all.containsSubstringUtf8(what);
    }
    size_t numFiles() const { return std::distance(std::filesystem::directory_iterator(dir.dir()), {}); }
    std::string resource(const wchar_t* name, int type) const {
        const HMODULE module = LoadLibraryExW(wide(exe).c_str(), nullptr, LOAD_LIBRARY_AS_DATAFILE);
        const HRSRC found = FindResourceW(module, name, MAKEINTRESOURCEW(type));
        const std::string bytes =
            found ? std::string(static_cast<char*>(LoadResource(module, found)), SizeofResource(module, found))
                  : "none";
        FreeLibrary(module);
        return bytes;
    }

    const TempDir dir;
    const std::string exe = dir.path("a.exe"), out = dir.path("out"), data = out + "/папка/data.txt";
    const Zip zip{ClsZip::createNewCls()};
};

TEST_F(SelfExtractor, EveryKindOfEntryComesOutByItselfAndThroughTheLibrary) {
    const Zip other(ClsZip::createNewCls());
    add(*other, "zipped", std::string(300000, 'z'));
    other->put_FileName(x(dir.path("other.zip")));
    ASSERT_TRUE(other->WriteZipAndClose(nullptr));
    ASSERT_TRUE(zip->AppendZip(x(dir.path("other.zip"))));
    ZelvaneFileTime then;
    then.fromUnixTime64(1000000001);
    FileSys::setFileTimeGmt(x(dir.write("file", "on disk")), then, nullptr);
    SetFileAttributesW(wide(dir.path("file")).c_str(), FILE_ATTRIBUTE_READONLY);
    ASSERT_TRUE(zip->AppendOneFileOrDir(x(dir.path("file")), false, nullptr));
    zip->AppendNewDir(x("empty"))->deleteSelf();

    struct : ProgressEvent {
        void pevPercentDone(int percent, bool&) override { seen += percent == 100 ? "all " : ""; }
        void pevProgressInfo(const char* name, const char*) override { seen += name + std::string(" "); }
        std::string seen;
    } events;
    ASSERT_TRUE(zip->WriteExe(x(exe), &events));
    EXPECT_EQ(Started(exe).exitCode(), 0u);
    EXPECT_TRUE(zip->ExtractExe(x(exe), x(dir.path("second")), &events));
    EXPECT_EQ(events.seen,
              "writeExeBegin all writeExeEnd unzipBegin extractExe.Extracted extractExe.Extracted extractExe.Extracted "
              "extractExe.DirCreated all unzipEnd ");
    for (const std::string& top : {out, dir.path("second")}) {
        EXPECT_EQ(TempDir::read(top + "/папка/data.txt") + TempDir::read(top + "/file"), "dataon disk");
        EXPECT_EQ(TempDir::read(top + "/zipped"), std::string(300000, 'z'));
        EXPECT_TRUE(std::filesystem::is_directory(top + "/empty"));
        EXPECT_EQ(FileSys::fileLastModUnix32(x(top + "/file"), nullptr), 1000000001u);
        EXPECT_TRUE(GetFileAttributesW(wide(top + "/file").c_str()) & FILE_ATTRIBUTE_READONLY);
        SetFileAttributesW(wide(top + "/file").c_str(), FILE_ATTRIBUTE_NORMAL);
    }
    SetFileAttributesW(wide(dir.path("file")).c_str(), FILE_ATTRIBUTE_NORMAL);
}

TEST_F(SelfExtractor, AsksForFolderAndPassword) {
    zip->put_ExeNoInterface(false);
    zip->put_ExeSilentProgress(false);
    zip->put_ExeUnzipDir(x(""));
    zip->put_ExeUnzipCaption(x("Where to?"));
    zip->put_Encryption(4);
    zip->put_EncryptPassword(x("pässword"));
    ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
    EXPECT_EQ(Started(exe).answer(L"Where to?", ID_FOLDER, out).answer(L"Enter", ID_PASSWORD, "", IDCANCEL).exitCode(),
              2u);
    EXPECT_FALSE(zip->ExtractExe(x(exe), x(out), nullptr));
    EXPECT_TRUE(logged("Decryption password is incorrect."));
    EXPECT_EQ(numFiles(), 1u);

    Started run(exe);
    run.answer(L"Where to?", ID_FOLDER, out)
        .answer(L"Enter", ID_PASSWORD, "wrong")
        .answer(L"again", ID_PASSWORD, "pässword");
    EXPECT_EQ(run.exitCode(), 0u);
    EXPECT_EQ(TempDir::read(data), "data");
}

TEST_F(SelfExtractor, StartsTheSetupAndTakesAwayWhatItBrought) {
    DataBuffer shell;
    ASSERT_TRUE(shell.loadFileUtf8(getenv("ComSpec"), nullptr));
    zip->AppendData(x("bin/setup.exe"), shell)->deleteSelf();
    zip->put_AutoRun(x("bin/setup.exe"));
    zip->put_AutoRunParams(x("/c cd >\"" + dir.path("seen") + "\" & copy папка\\data.txt made & exit 7"));
    zip->SetExeConfigParam(x("DeleteAfterSetup"), x("true"));
    zip->put_AutoTemp(true);
    ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
    EXPECT_EQ(Started(exe).exitCode(), 7u);
    std::string folder = TempDir::read(dir.path("seen"));
    folder.erase(folder.find_last_not_of("\r\n ") + 1);
    ASSERT_NE(folder.find("\\sfx"), std::string::npos) << folder;
    EXPECT_EQ(TempDir::read(folder + "/made"), "data");
    EXPECT_EQ(std::filesystem::remove_all(folder), 2u);

    std::filesystem::remove(dir.path("seen"));
    add(*zip, "../x", "after which nothing may start");
    ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
    EXPECT_EQ(Started(exe).exitCode(), 1u);
    EXPECT_EQ(numFiles(), 1u);
}

TEST_F(SelfExtractor, NoNameLeavesTheFolder) {
    for (const std::string& name :
         {std::string("..\\x"), std::string("a:stream"), std::string("con.txt"), dir.path("x")}) {
        ASSERT_TRUE(zip->NewZip(x("unused")));
        ClsZipEntry* const entry = zip->AppendString(x("name"), x("text"));
        entry->put_FileName(x(name));
        entry->deleteSelf();
        ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
        const bool leadsUp = name[0] == '.';  // to the others the writer gives names that exist
        EXPECT_EQ(zip->ExtractExe(x(exe), x(out), nullptr), !leadsUp) << name;
        EXPECT_EQ(std::filesystem::is_empty(out), leadsUp) << name;
        std::filesystem::remove_all(out);
        EXPECT_EQ(numFiles(), 1u) << name;
    }
}

TEST_F(SelfExtractor, AThumbnailCacheThatIsInUseIsSkipped) {
    add(*zip, "Thumbs.db", "new");
    add(*zip, "last", "last");
    ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
    ASSERT_TRUE(zip->ExtractExe(x(exe), x(out), nullptr));
    for (const std::string name : {"Thumbs.db", "last"}) {
        const Win32::File held(wide(out + "/" + name), GENERIC_READ, OPEN_EXISTING, 0, 0);
        EXPECT_EQ(zip->ExtractExe(x(exe), x(out), nullptr), name == "Thumbs.db");
    }
    EXPECT_EQ(std::filesystem::remove_all(out), 5u);
}

TEST_F(SelfExtractor, AProgramWithEditedResourcesStillRuns) {
    const std::string image(20000, 'i');
    zip->put_ExeIconFile(x(dir.write("a.ico", iconFileOf({"small", image}))));
    zip->SetExeConfigParam(x("CompanyName"), x(std::string(31, 'c') + "😀 and more"));
    zip->SetExeConfigParam(x("FileDecription"), x("Mine"));
    ASSERT_TRUE(zip->WriteExe(x(exe), nullptr));
    EXPECT_EQ(resource(MAKEINTRESOURCEW(2), 3), image);
    const std::string version = resource(MAKEINTRESOURCEW(1), 16);
    for (const std::wstring& value : {std::wstring(31, L'c') + L' ' + L'\0', L"Mine" + std::wstring(46, L' ') + L'\0',
                                      std::wstring(L"Kivrunner.exe ")})
        EXPECT_NE(version.find(bytesOf(value)), std::string::npos);

    const std::string archive = dir.path("a.zip");
    zip->put_FileName(x(archive));
    ASSERT_TRUE(zip->WriteZipAndClose(nullptr));
    for (const char* name : {"ZIP", "A_", "AB", "ZIP"}) ASSERT_TRUE(zip->AddEmbedded(x(exe), x(name), x(archive)));
    ASSERT_TRUE(zip->ReplaceEmbedded(x(exe), x("ZIP"), x(dir.write("other", "other"))));
    ASSERT_TRUE(zip->RemoveEmbedded(x(exe), x("AB")));
    EXPECT_EQ(resource(L"ZIP", 10) + resource(L"AB", 10) + resource(L"A_", 10), "othernone" + TempDir::read(archive));
    EXPECT_TRUE(zip->OpenEmbedded(x(exe), x("A_")));
    EXPECT_FALSE(zip->OpenEmbedded(x(exe), x("AB")));
    EXPECT_TRUE(logged("Resource not found within EXE"));
    EXPECT_EQ(zip->get_NumEntries(), 1);
    EXPECT_EQ(Started(exe).exitCode(), 0u);
    EXPECT_EQ(TempDir::read(data), "data");
}

TEST_F(SelfExtractor, AFailedWriteLeavesTheOldProgram) {
    DataBuffer runtime;
    ASSERT_TRUE(SfxRuntime::getRuntime(runtime));
    ASSERT_TRUE(runtime.saveToFileUtf8(dir.path("housing").c_str(), nullptr));
    ASSERT_TRUE(zip->WriteExe2(x(dir.path("housing")), x(exe), true, 0, x("pw"), nullptr));
    const std::string old = TempDir::read(exe);
    const std::pair<std::function<bool()>, const char*> cases[] = {
        {[&] { return zip->WriteExe2(x(dir.path("housing")), x(exe), true, 256, x(" "), nullptr); }, "Need password"},
        {[&] { return zip->WriteExe2(x(exe), x(exe), false, 0, x(""), nullptr); }, "Failed to find version info item"},
        {[&] { return zip->AddEmbedded(x(exe), x("A"), x(dir.path("missing"))); }, "Failed."},
        {[&] {
             const Win32::File held(wide(exe), GENERIC_READ, OPEN_EXISTING, 0, FILE_SHARE_READ);
             return zip->RemoveEmbedded(x(exe), x("A"));
         },
         "Failed to move EXE file"},
        {[&] {
             SetFileAttributesW(wide(exe).c_str(), FILE_ATTRIBUTE_READONLY);
             const bool ok = zip->RemoveEmbedded(x(exe), x("A"));
             SetFileAttributesW(wide(exe).c_str(), FILE_ATTRIBUTE_NORMAL);
             return ok;
         },
         "Failed to delete existing EXE file"},
        {[&] {
             zip->AppendOneFileOrDir(x(dir.write("gone", "")), false, nullptr);
             std::filesystem::remove(dir.path("gone"));
             return zip->WriteExe(x(exe), nullptr);
         },
         "fileOrDirName: gone"},
        {[&] { return zip->put_ExeTitle(x(std::string(65536, 't'))), zip->WriteExe(x(exe), nullptr); }, "65535"},
    };
    for (const auto& [write, message] : cases) {
        EXPECT_FALSE(write()) << message;
        EXPECT_TRUE(logged(message)) << message;
        EXPECT_TRUE(TempDir::read(exe) == old) << message;
        EXPECT_EQ(numFiles(), 2) << message;
    }
    zip->put_DecryptPassword(x("pw"));
    EXPECT_TRUE(zip->ExtractExe(x(exe), x(out), nullptr));
    EXPECT_EQ(TempDir::read(data), "data");
}

}  // namespace
