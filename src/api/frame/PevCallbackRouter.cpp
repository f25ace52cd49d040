#include "api/frame/PevCallbackRouter.h"

#include <new>

#include "api/frame/ForeignProgress.h"
#include "core/base/_zvWeakPtr.h"
#include "core/progress/RaiseEvent.h"
#include "core/strings/XString.h"
#include "objects/task/ClsTask.h"
#include "zelvane/ZvClassWithCallbacksU.h"
#include "zelvane/ZvFtp2ProgressU.h"
#include "zelvane/ZvHttpProgressU.h"
#include "zelvane/ZvRadiZivProgressU.h"
#include "zelvane/ZvSFtpProgressU.h"
#include "zelvane/ZvTarProgressU.h"
#include "zelvane/ZvTask.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvTaskW.h"
#include "zelvane/ZvZipProgressU.h"

// The kind of a callback object says which family it is of and, with its last digit, which interface it implements:
//   1 to 7    char texts
//   8, 9      a table of C functions; those of 8 take a context value
//   11 to 17  wchar_t texts
//   21 to 27  UTF-16 texts
namespace {

// An interface as each family has it, and the last digit of its kinds.
template <int Digit, class CharForm, class WideForm, class Utf16Form>
struct Forms {
    using Char = CharForm;
    using Wide = WideForm;
    using Utf16 = Utf16Form;
    static constexpr int kDigit = Digit;
};
using Base = Forms<0, CharProgress, WideProgress, ZvBaseProgressU>;  // which every object implements
using Ftp = Forms<2, CharFtp2Progress, WideFtp2Progress, ZvFtp2ProgressU>;
using Http = Forms<3, CharHttpProgress, WideHttpProgress, ZvHttpProgressU>;
using Zip = Forms<4, CharZipProgress, WideZipProgress, ZvZipProgressU>;
using Tar = Forms<5, CharTarProgress, WideTarProgress, ZvTarProgressU>;
using Mail = Forms<6, CharRadiZivProgress, WideRadiZivProgress, ZvRadiZivProgressU>;
using SFtp = Forms<7, CharSFtpProgress, WideSFtpProgress, ZvSFtpProgressU>;

// ---- Texts as the families take them, made for the length of one call ----

class WideText {
  public:
    explicit WideText(const char* utf8) { m_text.appendUtf8(utf8); }
    operator const wchar_t*() const { return m_text.getWideStr(); }

  private:
    XString m_text;
};

class Utf16Text {
  public:
    explicit Utf16Text(const char* utf8) { m_text.appendUtf8(utf8); }
    operator const uint16_t*() const { return m_text.getUtf16i_xe(); }

  private:
    XString m_text;
};

// A table of C functions: which word holds what. A null word means that nobody listens.
class Table {
  public:
    enum Word { kAbortCheck = 1, kPercentDone, kProgressInfo, kTaskCompleted, kTextData, kBinaryData, kContext };
    static constexpr int kKindWithContext = 8, kKind = 9;

    Table(void* words, int kind) : m_words(static_cast<void**>(words)), m_kind(kind) {}
    bool takesUtf8() const { return m_kind == kKindWithContext; }

    template <class Result, class... Args>
    Result call(Word word, Args... args) const {
        // The first four functions have variants with a context, in the same order behind it.
        void* variant = takesUtf8() && word <= kTaskCompleted ? m_words[kContext + word] : nullptr;
        if (variant) return reinterpret_cast<Result (*)(Args..., void*)>(variant)(args..., m_words[kContext]);
        return m_words[word] ? reinterpret_cast<Result (*)(Args...)>(m_words[word])(args...) : Result();
    }

  private:
    void** m_words;
    int m_kind;
};

}  // namespace

// Keeps the application's object alive while it handles an event.
template <class Call>
void PevCallbackRouter::withObject(Call call) {
    void* const object = m_callbackObj->lockPointer();
    if (!object) return;
    struct Unlock {
        _zvWeakPtr* pointer;
        ~Unlock() { pointer->unlockPointer(); }
    } const unlock{m_callbackObj};
    callHandler([&] { call(object); });
}

// Calls an object that implements the interface, with the function that makes texts of its family.
template <class Interface, class Call>
void PevCallbackRouter::deliver(Call call) {
    enum { kChar, kWide, kUtf16 };
    const int family = m_callbackKind / 10, digit = m_callbackKind % 10;
    if (!m_callbackObj || family > kUtf16 || digit < 1 || digit > SFtp::kDigit) return;
    if (Interface::kDigit != Base::kDigit && Interface::kDigit != digit) return;
    withObject([&](void* object) {
        if (family == kChar) {
            call(*static_cast<typename Interface::Char*>(object), [](const char* text) { return text; });
        } else if (family == kWide) {
            call(*static_cast<typename Interface::Wide*>(object), [](const char* text) { return WideText(text); });
        } else {
            auto* base = static_cast<ZvBaseProgressU*>(object);
            call(*static_cast<typename Interface::Utf16*>(base), [](const char* text) { return Utf16Text(text); });
        }
    });
}

template <class Call>
void PevCallbackRouter::deliverToTable(Call call) {
    if (!m_callbackObj || (m_callbackKind != Table::kKindWithContext && m_callbackKind != Table::kKind)) return;
    withObject([&](void* words) { call(Table(words, m_callbackKind)); });
}

PevCallbackRouter::PevCallbackRouter(_zvWeakPtr* callback, int kind) : m_callbackKind(kind), m_callbackObj(callback) {
    if (m_callbackObj) m_callbackObj->incRefCount();
}

PevCallbackRouter::PevCallbackRouter(const ZvClassWithCallbacksU& object)
    : PevCallbackRouter(static_cast<_zvWeakPtr*>(object._getEventCallbackObj()), object.callbackKind()) {}

PevCallbackRouter::~PevCallbackRouter() {
    if (m_callbackObj) m_callbackObj->decRefCount();
}

PevCallbackRouter* PevCallbackRouter::createNewObject(_zvWeakPtr* callback, int kind) {
    return new (std::nothrow) PevCallbackRouter(callback, kind);
}

// ---- Events that every object takes ----

void PevCallbackRouter::pevPercentDone(int percent, bool& abort) {
    abort = false;
    deliver<Base>([&](auto& to, auto) { to.PercentDone(percent, &abort); });
    deliverToTable([&](Table table) { abort = table.call<int>(Table::kPercentDone, percent) != 0; });
}

void PevCallbackRouter::pevAbortCheck(bool& abort) {
    abort = false;
    deliver<Base>([&](auto& to, auto) { to.AbortCheck(&abort); });
    deliverToTable([&](Table table) { abort = table.call<int>(Table::kAbortCheck) != 0; });
}

void PevCallbackRouter::pevProgressInfo(const char* name, const char* value) {
    deliver<Base>([&](auto& to, auto text) { to.ProgressInfo(text(name), text(value)); });
    deliverToTable([&](Table table) {
        if (table.takesUtf8())
            table.call<void>(Table::kProgressInfo, name, value);
        else
            table.call<void, const wchar_t*, const wchar_t*>(Table::kProgressInfo, WideText(name), WideText(value));
    });
}

void PevCallbackRouter::pevTextData(const char* text) {
    deliver<Base>([&](auto& to, auto form) { to.TextData(form(text)); });
    deliverToTable([&](Table table) {
        if (table.takesUtf8())
            table.call<void>(Table::kTextData, text);
        else
            table.call<void, const wchar_t*>(Table::kTextData, WideText(text));
    });
}

void PevCallbackRouter::pevBinaryData(const unsigned char* data, unsigned int size) {
    deliver<Base>([&](auto& to, auto) { to.BinaryData(data, size); });
    deliverToTable([&](Table table) { table.call<void>(Table::kBinaryData, data, size); });
}

// A handle of the object's family on the task, for the length of the call.
static void tellCompleted(CharProgress& to, ClsTask& task) {
    ZvTask handle(task);
    to.TaskCompleted(handle);
}
static void tellCompleted(WideProgress& to, ClsTask& task) {
    ZvTaskW handle(task);
    to.TaskCompleted(handle);
}
static void tellCompleted(ZvBaseProgressU& to, ClsTask& task) {
    ZvTaskU handle(task);
    to.TaskCompleted(handle);
}

void PevCallbackRouter::pevTaskCompleted(ClsTask* task) {
    if (!task) return;
    deliver<Base>([&](auto& to, auto) {
        ClsTask::CompletionCallback inside(*task);
        task->incRefCount();  // the handle's
        tellCompleted(to, *task);
    });
    deliverToTable([&](Table table) {
        ClsTask::CompletionCallback inside(*task);
        task->incRefCount();
        ZvTask handle(*task);
        table.call<void>(Table::kTaskCompleted, &handle);
    });
}

// ---- Events of one interface ----

void PevCallbackRouter::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    deliver<Ftp>([&](auto& to, auto) { to.UploadRate(byteCount, bytesPerSec); });
    deliver<Http>([&](auto& to, auto) { to.SendRate(byteCount, bytesPerSec); });
    deliver<SFtp>([&](auto& to, auto) { to.UploadRate(byteCount, bytesPerSec); });
}

void PevCallbackRouter::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    deliver<Ftp>([&](auto& to, auto) { to.DownloadRate(byteCount, bytesPerSec); });
    deliver<Http>([&](auto& to, auto) { to.ReceiveRate(byteCount, bytesPerSec); });
    deliver<SFtp>([&](auto& to, auto) { to.DownloadRate(byteCount, bytesPerSec); });
}

void PevCallbackRouter::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.BeginDownloadFile(text(remotePath), &skip); });
}

void PevCallbackRouter::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    deliver<Ftp>([&](auto& to, auto text) { to.EndDownloadFile(text(remotePath), byteCount); });
}

void PevCallbackRouter::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.VerifyDownloadDir(text(remotePath), &skip); });
}

void PevCallbackRouter::pevFtpBeginUpload(const char* localPath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.BeginUploadFile(text(localPath), &skip); });
}

void PevCallbackRouter::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    deliver<Ftp>([&](auto& to, auto text) { to.EndUploadFile(text(localPath), byteCount); });
}

void PevCallbackRouter::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.VerifyUploadDir(text(localPath), &skip); });
}

void PevCallbackRouter::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.VerifyDeleteDir(text(remotePath), &skip); });
}

void PevCallbackRouter::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    skip = false;
    deliver<Ftp>([&](auto& to, auto text) { to.VerifyDeleteFile(text(remotePath), &skip); });
}

void PevCallbackRouter::pevHttpChunked() {
    deliver<Http>([&](auto& to, auto) { to.HttpChunked(); });
}

void PevCallbackRouter::pevHttpBeginReceive() {
    deliver<Http>([&](auto& to, auto) { to.HttpBeginReceive(); });
}

void PevCallbackRouter::pevHttpEndReceive(bool success) {
    deliver<Http>([&](auto& to, auto) { to.HttpEndReceive(success); });
}

void PevCallbackRouter::pevHttpBeginSend() {
    deliver<Http>([&](auto& to, auto) { to.HttpBeginSend(); });
}

void PevCallbackRouter::pevHttpEndSend(bool success) {
    deliver<Http>([&](auto& to, auto) { to.HttpEndSend(success); });
}

void PevCallbackRouter::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    abort = false;
    deliver<Http>([&](auto& to, auto text) { to.HttpRedirect(text(oldUrl), text(newUrl), &abort); });
}

void PevCallbackRouter::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    skip = false;
    deliver<Tar>([&](auto& to, auto text) { to.NextTarFile(text(path), size, isDirectory, &skip); });
}

void PevCallbackRouter::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                         const char* returnPath, const char* date, const char* uidl, int size) {
    deliver<Mail>([&](auto& to, auto text) {
        to.EmailReceived(text(subject), text(fromAddr), text(fromName), text(returnPath), text(date), text(uidl), size);
    });
}

void PevCallbackRouter::pevZipToBeAdded(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    deliver<Zip>([&](auto& to, auto text) { to.ToBeAdded(text(path), size, &exclude); });
}

void PevCallbackRouter::pevZipDirToBeAdded(const char* path, bool& exclude) {
    exclude = false;
    deliver<Zip>([&](auto& to, auto text) { to.DirToBeAdded(text(path), &exclude); });
}

void PevCallbackRouter::pevZipFileAdded(const char* path, int64_t size, bool& abort) {
    abort = false;
    deliver<Zip>([&](auto& to, auto text) { to.FileAdded(text(path), size, &abort); });
}

void PevCallbackRouter::pevToBeZipped(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    deliver<Zip>([&](auto& to, auto text) { to.ToBeZipped(text(path), size, &exclude); });
}

void PevCallbackRouter::pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) {
    abort = false;
    deliver<Zip>([&](auto& to, auto text) { to.FileZipped(text(path), size, compressedSize, &abort); });
}

void PevCallbackRouter::pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                        bool& exclude) {
    exclude = false;
    deliver<Zip>(
        [&](auto& to, auto text) { to.ToBeUnzipped(text(path), compressedSize, size, isDirectory, &exclude); });
}

void PevCallbackRouter::pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) {
    deliver<Zip>([&](auto& to, auto text) { to.SkippedForUnzip(text(path), compressedSize, size, isDirectory); });
}

void PevCallbackRouter::pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                        bool& abort) {
    abort = false;
    deliver<Zip>([&](auto& to, auto text) { to.FileUnzipped(text(path), compressedSize, size, isDirectory, &abort); });
}

void PevCallbackRouter::pevZipAddFilesBegin() {
    deliver<Zip>([&](auto& to, auto) { to.AddFilesBegin(); });
}

void PevCallbackRouter::pevZipAddFilesEnd() {
    deliver<Zip>([&](auto& to, auto) { to.AddFilesEnd(); });
}

void PevCallbackRouter::pevWriteZipBegin() {
    deliver<Zip>([&](auto& to, auto) { to.WriteZipBegin(); });
}

void PevCallbackRouter::pevWriteZipEnd() {
    deliver<Zip>([&](auto& to, auto) { to.WriteZipEnd(); });
}

void PevCallbackRouter::pevUnzipBegin() {
    deliver<Zip>([&](auto& to, auto) { to.UnzipBegin(); });
}

void PevCallbackRouter::pevUnzipEnd() {
    deliver<Zip>([&](auto& to, auto) { to.UnzipEnd(); });
}
