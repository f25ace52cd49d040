/*
 * Turns the virtual event calls of the C++ progress interfaces into calls of plain C function
 * pointers. An object reports an event to its attached adapter, whose override passes the
 * arguments to ask() or tell(), and ask() brings a yes or no back. Each adapter class has a kind
 * number, by which adapterOf recognizes it among objects that programs attach themselves.
 * withAdapter attaches a fresh adapter, and giveAdapter also chains the owned one that it
 * replaces, so that both live until the newest is deleted.
 */
#pragma once

#include <new>

#include "core/base/_zvWeakPtr.h"
#include "core/base/CritSecExitor.h"
#include "zelvane/c/ZvCallbacks.h"
#include "zelvane/ZvFtp2ProgressU.h"
#include "zelvane/ZvHttpProgressU.h"
#include "zelvane/ZvRadiZivProgressU.h"
#include "zelvane/ZvSFtpProgressU.h"
#include "zelvane/ZvTarProgressU.h"
#include "zelvane/ZvZipProgressU.h"

// The callback objects of C programs, one class for each interface. Each event has a function pointer, m_ and the
// event's name, that the program sets; an event without one is ignored. Binary data reaches C++ programs only.

// Calls a function that may answer yes.
template <class Function, class... Args>
void ask(Function function, bool* answer, Args... args) {
    // Without a function the answer isn't written at all, so whatever the reporting code put there
    // stands.
    if (!function) return;
    // The C side writes a ZvBool, which is an int. Handing it the address of the bool would let it
    // write past that bool's end. The variable is gone after the call, so a callback must not keep
    // its address.
    int yes = 0;
    function(args..., &yes);
    // Any value but 0 counts as yes: a callback that writes 2 gives true. One that writes nothing
    // gives false, even if the answer held true before.
    if (answer) *answer = yes != 0;
}

// For events without an answer. A bool argument becomes an int of 0 or 1 in the call, as the C
// signatures with ZvBool need.
template <class Function, class... Args>
void tell(Function function, Args... args) {
    if (function) function(args...);
}

// What they have in common.
template <class Interface, int Kind>
class CallbackAdapter : public Interface {
  public:
    // Must differ between adapter classes, since adapterOf casts on the strength of this number
    // alone.
    static constexpr int kKind = Kind;
    CallbackAdapter() { this->m_adapterKind = Kind; }
    // Deleting the newest adapter runs down the chain: if C replaced B and B replaced A, deleting
    // C deletes B, which deletes A. The first has null here, which delete ignores.
    ~CallbackAdapter() override { delete m_replaced; }

    // Waits for the one before while it runs on another thread.
    template <class Function>
    void setFunction(Function& function, Function now) {
        // Held until the function returns, so the pointer changes under the lock. As a callback
        // may set functions of its own object, the thread that holds this lock must be able to
        // enter it again.
        CritSecExitor lock(static_cast<_zvWeakPtr*>(this->getProgressImpl()));
        // Function is deduced from both arguments, so they must have the same type. To clear an
        // event, pass a null of the pointer's type; a bare nullptr doesn't compile.
        function = now;
    }

    // ask() takes the answer before the event's arguments, because a parameter pack must come last
    // to be deduced. The C function still gets the answer's address as its last argument.
    void AbortCheck(bool* abort) override { ask(m_abortCheck, abort); }
    void PercentDone(int percentDone, bool* abort) override { ask(m_percentDone, abort, percentDone); }
    void ProgressInfo(const uint16_t* name, const uint16_t* value) override { tell(m_progressInfo, name, value); }
    void TaskIdCompleted(int taskId) override { tell(m_taskIdCompleted, taskId); }
    void TextData(const uint16_t* text) override { tell(m_textData, text); }

    // Change these through setFunction once events may come: a direct assignment skips the lock.
    ZvAbortCheckFn m_abortCheck = nullptr;
    ZvPercentDoneFn m_percentDone = nullptr;
    ZvProgressInfoFn m_progressInfo = nullptr;
    ZvTaskIdCompletedFn m_taskIdCompleted = nullptr;
    ZvTextDataFn m_textData = nullptr;

    // The adapter that this one took over from, set by giveAdapter. It must never point to this
    // adapter itself, or the destructor would delete it twice.
    ZvBaseProgressU* m_replaced = nullptr;  // owned
};

class DsoBaseProgressU : public CallbackAdapter<ZvBaseProgressU, 21> {
  public:
    ~DsoBaseProgressU() override;
};

// The parameter names skip and path don't reach the C side, but the order does: path first, then
// the address for the answer.
class DsoFtp2ProgressU : public CallbackAdapter<ZvFtp2ProgressU, 22> {
  public:
    ~DsoFtp2ProgressU() override;

    void BeginDownloadFile(const uint16_t* path, bool* skip) override { ask(m_beginDownloadFile, skip, path); }
    void BeginUploadFile(const uint16_t* path, bool* skip) override { ask(m_beginUploadFile, skip, path); }
    void DownloadRate(int64_t byteCount, uint32_t bytesPerSec) override {
        tell(m_downloadRate, byteCount, bytesPerSec);
    }
    void EndDownloadFile(const uint16_t* path, int64_t byteCount) override { tell(m_endDownloadFile, path, byteCount); }
    void EndUploadFile(const uint16_t* path, int64_t byteCount) override { tell(m_endUploadFile, path, byteCount); }
    void UploadRate(int64_t byteCount, uint32_t bytesPerSec) override { tell(m_uploadRate, byteCount, bytesPerSec); }
    void VerifyDeleteDir(const uint16_t* path, bool* skip) override { ask(m_verifyDeleteDir, skip, path); }
    void VerifyDeleteFile(const uint16_t* path, bool* skip) override { ask(m_verifyDeleteFile, skip, path); }
    void VerifyDownloadDir(const uint16_t* path, bool* skip) override { ask(m_verifyDownloadDir, skip, path); }
    void VerifyUploadDir(const uint16_t* path, bool* skip) override { ask(m_verifyUploadDir, skip, path); }

    ZvBeginDownloadFileFn m_beginDownloadFile = nullptr;
    ZvBeginUploadFileFn m_beginUploadFile = nullptr;
    ZvDownloadRateFn m_downloadRate = nullptr;
    ZvEndDownloadFileFn m_endDownloadFile = nullptr;
    ZvEndUploadFileFn m_endUploadFile = nullptr;
    ZvUploadRateFn m_uploadRate = nullptr;
    ZvVerifyDeleteDirFn m_verifyDeleteDir = nullptr;
    ZvVerifyDeleteFileFn m_verifyDeleteFile = nullptr;
    ZvVerifyDownloadDirFn m_verifyDownloadDir = nullptr;
    ZvVerifyUploadDirFn m_verifyUploadDir = nullptr;
};

class DsoHttpProgressU : public CallbackAdapter<ZvHttpProgressU, 23> {
  public:
    ~DsoHttpProgressU() override;

    void HttpBeginReceive() override { tell(m_httpBeginReceive); }
    void HttpBeginSend() override { tell(m_httpBeginSend); }
    void HttpChunked() override { tell(m_httpChunked); }
    // The C function takes a ZvBool, so true arrives as 1.
    void HttpEndReceive(bool success) override { tell(m_httpEndReceive, success); }
    void HttpEndSend(bool success) override { tell(m_httpEndSend, success); }
    void HttpRedirect(const uint16_t* oldUrl, const uint16_t* newUrl, bool* abort) override {
        ask(m_httpRedirect, abort, oldUrl, newUrl);
    }
    void ReceiveRate(int64_t byteCount, uint32_t bytesPerSec) override { tell(m_receiveRate, byteCount, bytesPerSec); }
    void SendRate(int64_t byteCount, uint32_t bytesPerSec) override { tell(m_sendRate, byteCount, bytesPerSec); }

    ZvHttpBeginReceiveFn m_httpBeginReceive = nullptr;
    ZvHttpBeginSendFn m_httpBeginSend = nullptr;
    ZvHttpChunkedFn m_httpChunked = nullptr;
    ZvHttpEndReceiveFn m_httpEndReceive = nullptr;
    ZvHttpEndSendFn m_httpEndSend = nullptr;
    ZvHttpRedirectFn m_httpRedirect = nullptr;
    ZvReceiveRateFn m_receiveRate = nullptr;
    ZvSendRateFn m_sendRate = nullptr;
};

class DsoZipProgressU : public CallbackAdapter<ZvZipProgressU, 24> {
  public:
    ~DsoZipProgressU() override;

    void AddFilesBegin() override { tell(m_addFilesBegin); }
    void AddFilesEnd() override { tell(m_addFilesEnd); }
    void DirToBeAdded(const uint16_t* path, bool* exclude) override { ask(m_dirToBeAdded, exclude, path); }
    void FileAdded(const uint16_t* path, int64_t fileSize, bool* abort) override {
        ask(m_fileAdded, abort, path, fileSize);
    }
    // The C signature has no place for isDirectory, so it is dropped here, as in ToBeUnzipped.
    // SkippedForUnzip does pass it on.
    void FileUnzipped(const uint16_t* path, int64_t compressedSize, int64_t fileSize, bool /*isDirectory*/,
                      bool* abort) override {
        ask(m_fileUnzipped, abort, path, compressedSize, fileSize);
    }
    // The sizes come in the opposite order to FileUnzipped: the plain size first, then the
    // compressed one. Both are int64_t, so the compiler wouldn't notice a swap.
    void FileZipped(const uint16_t* path, int64_t fileSize, int64_t compressedSize, bool* abort) override {
        ask(m_fileZipped, abort, path, fileSize, compressedSize);
    }
    void SkippedForUnzip(const uint16_t* path, int64_t compressedSize, int64_t fileSize, bool isDirectory) override {
        tell(m_skippedForUnzip, path, compressedSize, fileSize, isDirectory);
    }
    void ToBeAdded(const uint16_t* path, int64_t fileSize, bool* exclude) override {
        ask(m_toBeAdded, exclude, path, fileSize);
    }
    void ToBeUnzipped(const uint16_t* path, int64_t compressedSize, int64_t fileSize, bool /*isDirectory*/,
                      bool* exclude) override {
        ask(m_toBeUnzipped, exclude, path, compressedSize, fileSize);
    }
    void ToBeZipped(const uint16_t* path, int64_t fileSize, bool* exclude) override {
        ask(m_toBeZipped, exclude, path, fileSize);
    }
    void UnzipBegin() override { tell(m_unzipBegin); }
    void UnzipEnd() override { tell(m_unzipEnd); }
    void WriteZipBegin() override { tell(m_writeZipBegin); }
    void WriteZipEnd() override { tell(m_writeZipEnd); }

    ZvAddFilesBeginFn m_addFilesBegin = nullptr;
    ZvAddFilesEndFn m_addFilesEnd = nullptr;
    ZvDirToBeAddedFn m_dirToBeAdded = nullptr;
    ZvFileAddedFn m_fileAdded = nullptr;
    ZvFileUnzippedFn m_fileUnzipped = nullptr;
    ZvFileZippedFn m_fileZipped = nullptr;
    ZvSkippedForUnzipFn m_skippedForUnzip = nullptr;
    ZvToBeAddedFn m_toBeAdded = nullptr;
    ZvToBeUnzippedFn m_toBeUnzipped = nullptr;
    ZvToBeZippedFn m_toBeZipped = nullptr;
    ZvUnzipBeginFn m_unzipBegin = nullptr;
    ZvUnzipEndFn m_unzipEnd = nullptr;
    ZvWriteZipBeginFn m_writeZipBegin = nullptr;
    ZvWriteZipEndFn m_writeZipEnd = nullptr;
};

class DsoTarProgressU : public CallbackAdapter<ZvTarProgressU, 25> {
  public:
    ~DsoTarProgressU() override;

    void NextTarFile(const uint16_t* path, int64_t size, bool isDirectory, bool* skip) override {
        // isDirectory goes through as a value, while skip is the answer that comes back.
        ask(m_nextTarFile, skip, path, size, isDirectory);
    }

    ZvNextTarFileFn m_nextTarFile = nullptr;
};

class DsoRadiZivProgressU : public CallbackAdapter<ZvRadiZivProgressU, 26> {
  public:
    ~DsoRadiZivProgressU() override;

    void EmailReceived(const uint16_t* subject, const uint16_t* fromAddr, const uint16_t* fromName,
                       const uint16_t* returnPath, const uint16_t* date, const uint16_t* uidl,
                       int sizeInBytes) override {
        // Six arguments share one type, so only their order tells them apart; keep it equal to
        // that of ZvEmailReceivedFn.
        tell(m_emailReceived, subject, fromAddr, fromName, returnPath, date, uidl, sizeInBytes);
    }

    ZvEmailReceivedFn m_emailReceived = nullptr;
};

class DsoSFtpProgressU : public CallbackAdapter<ZvSFtpProgressU, 27> {
  public:
    ~DsoSFtpProgressU() override;

    void DownloadRate(int64_t byteCount, uint32_t bytesPerSec) override {
        tell(m_downloadRate, byteCount, bytesPerSec);
    }
    void UploadRate(int64_t byteCount, uint32_t bytesPerSec) override { tell(m_uploadRate, byteCount, bytesPerSec); }

    ZvDownloadRateFn m_downloadRate = nullptr;
    ZvUploadRateFn m_uploadRate = nullptr;
};

// The adapter of that class, when it is the attached object: programs may attach others.
template <class Adapter>
Adapter* adapterOf(ZvBaseProgressU* attached) {
    // static_cast checks nothing at run time, so the kind is compared first. Null and objects of
    // another kind give null.
    return attached && attached->adapterKind() == Adapter::kKind ? static_cast<Adapter*>(attached) : nullptr;
}

// Attaches a new adapter. Without memory for one, the object stays without.
template <class Adapter, class Object>
Object* withAdapter(Object* object) {
    // A null object gets no adapter and is returned as null, so the result of a creation can be
    // passed in unchecked.
    Adapter* adapter = object ? new (std::nothrow) Adapter : nullptr;
    // This doesn't set m_ownsCallbackObject; giveAdapter does that itself before it calls here.
    if (adapter) object->put_EventCallbackObject(adapter);
    return object;
}

// The same for an object that owns its adapter from now on. The one that it had before stays until its end, since tasks
// may still report to it.
template <class Adapter, class Object>
void giveAdapter(Object& object) {
    // Must be read before the new adapter is attached. An object that isn't owned gives null, so
    // that one which belongs to the program never enters the chain and isn't deleted with it.
    Adapter* const before =
        object.m_ownsCallbackObject ? adapterOf<Adapter>(object.get_EventCallbackObject()) : nullptr;
    object.m_ownsCallbackObject = true;
    withAdapter<Adapter>(&object);
    // Asks the object again, because withAdapter returns the object and not the adapter, and may
    // have attached none.
    Adapter* const now = adapterOf<Adapter>(object.get_EventCallbackObject());
    // If memory was short, the old adapter is still attached and now equals before; linking it
    // would make it own itself. Otherwise, a first call links null, a second links the first
    // adapter, and so on.
    if (now && now != before) now->m_replaced = before;
}
