#include "core/platform/SharedLibrary.h"
// The system's headers come last.
#include "windows/runner/Dialogs.h"
// clang-format off
#include <commctrl.h>
#include <shlobj.h>
// clang-format on

#include "core/base/Wipe.h"
#include "windows/runner/Ids.h"

namespace {

// A window with a caption and a line to fill in.
struct Question {
    const std::wstring& title;
    const wchar_t* caption;
    int field;
    bool isFixed;
    XString& answer;
};

void dress(HWND window, const std::wstring& title) {
    SetWindowTextW(window, title.c_str());
    const HICON icon = LoadIconW(GetModuleHandleW(nullptr), MAKEINTRESOURCEW(ID_ICON));
    SendMessageW(window, WM_SETICON, ICON_BIG, reinterpret_cast<LPARAM>(icon));
}

void readField(HWND window, int field, XString& out) {
    std::wstring text(GetWindowTextLengthW(GetDlgItem(window, field)) + 1, 0);
    GetDlgItemTextW(window, field, text.data(), static_cast<int>(text.size()));
    out.setFromWideStr(text.c_str());
    wipeMemory(text.data(), text.size() * sizeof(wchar_t));
}

int CALLBACK startAt(HWND browser, UINT message, LPARAM, LPARAM folder) {
    if (message == BFFM_INITIALIZED) SendMessageW(browser, BFFM_SETSELECTIONW, TRUE, folder);
    return 0;
}

void browse(HWND window) {
    XString folder;
    readField(window, ID_FOLDER, folder);
    BROWSEINFOW request{};
    request.hwndOwner = window;
    request.ulFlags = BIF_RETURNONLYFSDIRS | BIF_NEWDIALOGSTYLE;
    request.lpfn = startAt;
    request.lParam = reinterpret_cast<LPARAM>(folder.getWideStr());
    const PIDLIST_ABSOLUTE chosen = SHBrowseForFolderW(&request);
    wchar_t path[MAX_PATH];
    if (chosen && SHGetPathFromIDListW(chosen, path)) SetDlgItemTextW(window, ID_FOLDER, path);
    CoTaskMemFree(chosen);
}

INT_PTR CALLBACK onQuestion(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) SetWindowLongPtrW(window, DWLP_USER, lParam);
    const auto* const question = reinterpret_cast<const Question*>(GetWindowLongPtrW(window, DWLP_USER));
    if (message == WM_INITDIALOG) {
        SetDlgItemTextW(window, ID_CAPTION, question->caption);
        SetDlgItemTextW(window, question->field, question->answer.getWideStr());
        for (const int id : {question->field, ID_BROWSE}) EnableWindow(GetDlgItem(window, id), !question->isFixed);
        dress(window, question->title);
        return TRUE;
    }
    if (message != WM_COMMAND) return FALSE;
    const int button = LOWORD(wParam);
    if (button == ID_BROWSE) browse(window);
    if (button == IDOK && !question->isFixed) readField(window, question->field, question->answer);
    if (button == IDCANCEL || (button == IDOK && !question->answer.isEmpty())) EndDialog(window, button);
    return TRUE;
}

bool ask(int window, const Question& question) {
    return DialogBoxParamW(nullptr, MAKEINTRESOURCEW(window), nullptr, onQuestion,
                           reinterpret_cast<LPARAM>(&question)) == IDOK;
}

}  // namespace

Dialogs::Dialogs(const XString& title) : m_title(title.isEmpty() ? L"Self-Extracting Archive" : title.getWideStr()) {}

bool Dialogs::askWhereTo(const XString& caption, bool isFixed, XString& folder) const {
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    const wchar_t* const text =
        caption.isEmpty() ? L"The files will be extracted into this folder." : caption.getWideStr();
    return ask(ID_MAIN_WINDOW, {m_title, text, ID_FOLDER, isFixed, folder});
}

bool Dialogs::askPassword(bool wasWrong, XString& password) const {
    password.secureClear();
    const wchar_t* const text = wasWrong ? L"That was not the password. Try again:" : L"Enter the password:";
    return ask(ID_PASSWORD_WINDOW, {m_title, text, ID_PASSWORD, false, password});
}

void Dialogs::tell(const char* text, bool isFailure) const {
    MessageBoxW(nullptr, Win32::toWide(text).c_str(), m_title.c_str(),
                MB_SETFOREGROUND | (isFailure ? MB_ICONERROR : MB_ICONINFORMATION));
}

// ---- Progress ----

// Imported, the library of the bar would be looked for beside this program.
static void loadCommonControls() {
    SharedLibrary library;
    StringBuffer reason;
    void(WINAPI * start)() = nullptr;
    if (library.loadFromSystem("comctl32.dll", reason) && library.bind("InitCommonControls", start)) start();
    library.abandon();
}

Dialogs::Progress::Progress(const Dialogs& dialogs) {
    loadCommonControls();
    m_window = CreateDialogParamW(nullptr, MAKEINTRESOURCEW(ID_PROGRESS_WINDOW), nullptr, onMessage,
                                  reinterpret_cast<LPARAM>(this));
    if (m_window) dress(m_window, dialogs.m_title);
}

Dialogs::Progress::~Progress() {
    if (m_window) DestroyWindow(m_window);
}

INT_PTR CALLBACK Dialogs::Progress::onMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) SetWindowLongPtrW(window, DWLP_USER, lParam);
    if (message != WM_COMMAND || LOWORD(wParam) != IDCANCEL) return message == WM_INITDIALOG;
    reinterpret_cast<Progress*>(GetWindowLongPtrW(window, DWLP_USER))->m_isCancelled = true;
    return TRUE;
}

void Dialogs::Progress::pevAbortCheck(bool& abort) {
    for (MSG message; m_window && PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) {
        if (!IsDialogMessageW(m_window, &message)) DispatchMessageW(&message);
    }
    abort = m_isCancelled;
}

void Dialogs::Progress::pevPercentDone(int percent, bool& abort) {
    if (m_window) SendDlgItemMessageW(m_window, ID_BAR, PBM_SETPOS, percent, 0);
    pevAbortCheck(abort);
}

void Dialogs::Progress::pevProgressInfo(const char*, const char* path) {
    if (m_window) SetDlgItemTextW(m_window, ID_CAPTION, Win32::toWide(path).c_str());
}
