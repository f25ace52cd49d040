// A self-extracting program: finds the archive behind itself, extracts it as its configuration says, and may start one
// of the files. It ends with 0, with the exit code of that program, or with one of the codes below.
#include <optional>

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "windows/sfx/SfxConfig.h"
#include "windows/sfx/SfxExtractor.h"
// The system's headers come last.
#include "windows/runner/Dialogs.h"
// clang-format off
#include <objbase.h>
#include <shellapi.h>
// clang-format on

namespace {

constexpr int kFailed = 1, kCancelled = 2;

// Keeps what the user would be told of a failure.
class Complaints : public LogBase {
  public:
    bool LogError(const char* error) override { return add(error); }
    bool LogData(const char* name, const char* value) override {
        return (strcmp(name, "failed_at") != 0 && strcmp(name, "WindowsError") != 0) || add(value);
    }
    std::string text;

  private:
    bool add(const char* line) {
        constexpr size_t kLongest = 1000;
        if (text.size() < kLongest) text.append("\n").append(line);
        return true;
    }
};

class Runner {
  public:
    int run();

  private:
    XString text(const char* key) const;
    int fail(const char* what);
    bool open();
    bool chooseFolder();
    bool getPassword();
    int extractAndStart();
    int extract(SfxExtractor& extractor);
    int startSetup(bool waits);

    Complaints m_log;
    StringBuffer m_ownPath;
    _zvFileDataSource m_file;
    ProgressMonitor m_monitor;
    SimpleArchive::Reader m_reader{m_file, &m_monitor, m_log};
    SfxConfig m_config;
    std::optional<Dialogs> m_dialogs{XString()};
    XString m_folder;
};

XString Runner::text(const char* key) const {
    XString value;
    m_config.getParam(key, value);
    return XString(value.getUtf8());
}

// A program that was asked to show nothing doesn't wait for a click either.
int Runner::fail(const char* what) {
    const bool isSeen = m_config.isOn(SfxConfig::kShowMain) || m_config.isOn(SfxConfig::kShowProgress) ||
                        m_config.isOn(SfxConfig::kShowFin);
    if (isSeen) m_dialogs->tell((what + ("\n" + m_log.text)).c_str(), true);
    return kFailed;
}

bool Runner::open() {
    if (!Win32::appendProgramPath(m_ownPath) || !m_file.openDataSourceFileUtf8(m_ownPath.getString(), m_log) ||
        !m_reader.open())
        return false;
    const char* const xml = m_reader.arg(SfxConfig::kArgument);
    if (!strchr(xml, '<') || !m_config.loadXml(XString(xml))) return false;
    m_dialogs.emplace(text(SfxConfig::kMainTitle));
    return true;
}

bool Runner::chooseFolder() {
    const bool isTemporary = m_config.isOn(SfxConfig::kAutoTemp);
    m_config.getParam(SfxConfig::kUnzipDir, m_folder);
    const bool isFixed = isTemporary || !m_folder.isEmpty();
    if (isTemporary) {
        XString name("sfx"), temp;
        FileSys::AppendRandomStr(name.getUtf8Sb_rw());
        FileSys::GetTemporaryPath(temp);
        _zvFilePath::CombineDirAndFilepath(temp, name, m_folder);
    }
    if (m_folder.isEmpty()) m_config.getParam(SfxConfig::kDefaultDir, m_folder);
    if (m_folder.isEmpty()) {
        const char* const path = m_ownPath.getString();
        m_folder.setFromUtf8N(path, _zvFilePath::finalPart(path) - path);
    }
    m_folder.replaceChar('/', '\\');
    return !m_config.isOn(SfxConfig::kShowMain) ||
           m_dialogs->askWhereTo(text(SfxConfig::kMainCaption), isFixed, m_folder);
}

bool Runner::getPassword() {
    XBurnAfterUsing password;
    for (bool wasWrong = false; m_dialogs->askPassword(wasWrong, password); wasWrong = true)
        if (m_reader.checkPassword(password)) return true;
    return false;
}

int Runner::extract(SfxExtractor& extractor) {
    constexpr unsigned int kHeartbeatMs = 50, kScale = 100;
    std::optional<Dialogs::Progress> progress;
    if (m_config.isOn(SfxConfig::kShowProgress)) {
        const long long left = m_file.getFileSize64(&m_log) - m_file.getFilePointer64(&m_log);
        m_monitor.initializePm(&progress.emplace(*m_dialogs), kHeartbeatMs, kScale, left);
        m_file.m_consumeProgress = true;
    }
    const bool ok = extractor.extractAll(m_folder.getUtf8());
    const bool wasCancelled = progress && progress->wasCancelled();
    m_monitor.initializePm(nullptr, 0, kScale, 0);
    progress.reset();
    if (wasCancelled) return kCancelled;
    return ok ? 0 : fail("The files could not be extracted.");
}

// Null after a failure. Programs that need more rights can be started by the system's shell only, which asks the user.
HANDLE startProgram(const std::wstring& program, const std::wstring& arguments, const std::wstring& folder) {
    constexpr DWORD kNeedsElevation = 740;
    std::wstring command = L'"' + program + L'"';
    if (!arguments.empty()) command.append(L" ").append(arguments);
    STARTUPINFOW start{};
    start.cb = sizeof start;
    PROCESS_INFORMATION process;
    if (CreateProcessW(program.c_str(), command.data(), nullptr, nullptr, FALSE, 0, nullptr, folder.c_str(), &start,
                       &process)) {
        CloseHandle(process.hThread);
        return process.hProcess;
    }
    if (GetLastError() != kNeedsElevation) return nullptr;

    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    SHELLEXECUTEINFOW request{};
    request.cbSize = sizeof request;
    request.fMask = SEE_MASK_NOCLOSEPROCESS | SEE_MASK_NOASYNC | SEE_MASK_FLAG_NO_UI;
    request.lpVerb = L"runas";
    request.lpFile = program.c_str();
    request.lpParameters = arguments.c_str();
    request.lpDirectory = folder.c_str();
    request.nShow = SW_SHOWNORMAL;
    return ShellExecuteExW(&request) ? request.hProcess : nullptr;
}

// By its full path, so that nothing of that name is looked for elsewhere.
int Runner::startSetup(bool waits) {
    XString path;
    _zvFilePath::CombineDirAndFilepath(m_folder, text(SfxConfig::kSetupExe), path);
    const std::wstring program = Win32::systemPath(path.getUtf8()), folder = Win32::systemPath(m_folder.getUtf8());
    const HANDLE process = startProgram(program, text(SfxConfig::kSetupExeArgs).getWideStr(), folder);
    if (!process) {
        m_log.LogLastErrorOS();
        return fail("The setup program could not be started.");
    }
    DWORD code = 0;
    if (waits) WaitForSingleObject(process, INFINITE);
    if (m_config.isOn(SfxConfig::kWaitForSetup) && !GetExitCodeProcess(process, &code)) code = kFailed;
    CloseHandle(process);
    return static_cast<int>(code);
}

int Runner::extractAndStart() {
    const bool hasSetup = !text(SfxConfig::kSetupExe).isEmpty();
    const bool cleansUp = hasSetup && m_config.isOn(SfxConfig::kDeleteAfterSetup);
    // A temporary folder that is there already is somebody else's.
    const bool isNew = CreateDirectoryW(Win32::systemPath(m_folder.getUtf8()).c_str(), nullptr) ||
                       GetLastError() == ERROR_PATH_NOT_FOUND;
    if (m_config.isOn(SfxConfig::kAutoTemp) && !isNew) return fail("No temporary folder could be made.");

    SfxExtractor extractor(m_reader, &m_monitor, m_log);
    if (cleansUp) extractor.keepTrack();
    int code = extract(extractor);
    if (code == 0 && m_config.isOn(SfxConfig::kShowFin)) m_dialogs->tell("The files have been extracted.", false);
    if (code == 0 && hasSetup) code = startSetup(cleansUp || m_config.isOn(SfxConfig::kWaitForSetup));
    if (cleansUp) extractor.removeExtracted();
    if (cleansUp && isNew) FileSys::deleteDir(m_folder, nullptr);
    return code;
}

int Runner::run() {
    if (!open()) return fail("This program is damaged.");
    if (!chooseFolder() || (m_reader.isEncrypted() && !getPassword())) return kCancelled;
    return extractAndStart();
}

// It is started from download folders, where anybody may have put a library.
void loadFromSystemOnly() {
    using SetDirectories = BOOL(WINAPI*)(DWORD);
    const FARPROC found = GetProcAddress(GetModuleHandleW(L"kernel32.dll"), "SetDefaultDllDirectories");
    if (found) reinterpret_cast<SetDirectories>(reinterpret_cast<void*>(found))(LOAD_LIBRARY_SEARCH_SYSTEM32);
}

}  // namespace

int WINAPI WinMain(HINSTANCE, HINSTANCE, LPSTR, int) {
    loadFromSystemOnly();
    return Runner().run();
}
