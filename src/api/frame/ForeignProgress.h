#pragma once

#include <cstdint>

class ZvTask;
class ZvTaskW;

// The callback interfaces of the char and the wchar_t family. Bindings bring objects with these virtual tables; here
// only the order of the operations matters. They are those of ZvBaseProgressU and the interfaces derived from it, but
// for TaskIdCompleted.

class WideProgress {
  public:
    virtual ~WideProgress() = default;
    virtual void AbortCheck(bool*) {}
    virtual void PercentDone(int, bool*) {}
    virtual void ProgressInfo(const wchar_t*, const wchar_t*) {}
    virtual void TaskCompleted(ZvTaskW&) {}
    virtual void TextData(const wchar_t*) {}
    virtual void BinaryData(const unsigned char*, uint32_t) {}
};

class WideFtp2Progress : public WideProgress {
  public:
    virtual void BeginDownloadFile(const wchar_t*, bool*) {}
    virtual void EndDownloadFile(const wchar_t*, int64_t) {}
    virtual void VerifyDownloadDir(const wchar_t*, bool*) {}
    virtual void BeginUploadFile(const wchar_t*, bool*) {}
    virtual void EndUploadFile(const wchar_t*, int64_t) {}
    virtual void VerifyUploadDir(const wchar_t*, bool*) {}
    virtual void VerifyDeleteDir(const wchar_t*, bool*) {}
    virtual void VerifyDeleteFile(const wchar_t*, bool*) {}
    virtual void UploadRate(int64_t, uint32_t) {}
    virtual void DownloadRate(int64_t, uint32_t) {}
};

class WideHttpProgress : public WideProgress {
  public:
    virtual void HttpRedirect(const wchar_t*, const wchar_t*, bool*) {}
    virtual void HttpChunked() {}
    virtual void HttpBeginReceive() {}
    virtual void HttpEndReceive(bool) {}
    virtual void HttpBeginSend() {}
    virtual void HttpEndSend(bool) {}
    virtual void ReceiveRate(int64_t, uint32_t) {}
    virtual void SendRate(int64_t, uint32_t) {}
};

class WideRadiZivProgress : public WideProgress {
  public:
    virtual void EmailReceived(const wchar_t*, const wchar_t*, const wchar_t*, const wchar_t*, const wchar_t*,
                               const wchar_t*, int) {}
};

class WideSFtpProgress : public WideProgress {
  public:
    virtual void UploadRate(int64_t, uint32_t) {}
    virtual void DownloadRate(int64_t, uint32_t) {}
};

class WideTarProgress : public WideProgress {
  public:
    virtual void NextTarFile(const wchar_t*, int64_t, bool, bool*) {}
};

class WideZipProgress : public WideProgress {
  public:
    virtual void ToBeAdded(const wchar_t*, int64_t, bool*) {}
    virtual void DirToBeAdded(const wchar_t*, bool*) {}
    virtual void FileAdded(const wchar_t*, int64_t, bool*) {}
    virtual void ToBeZipped(const wchar_t*, int64_t, bool*) {}
    virtual void FileZipped(const wchar_t*, int64_t, int64_t, bool*) {}
    virtual void ToBeUnzipped(const wchar_t*, int64_t, int64_t, bool, bool*) {}
    virtual void FileUnzipped(const wchar_t*, int64_t, int64_t, bool, bool*) {}
    virtual void SkippedForUnzip(const wchar_t*, int64_t, int64_t, bool) {}
    virtual void AddFilesBegin() {}
    virtual void AddFilesEnd() {}
    virtual void WriteZipBegin() {}
    virtual void WriteZipEnd() {}
    virtual void UnzipBegin() {}
    virtual void UnzipEnd() {}
};

// In the char family, each operation with an answer is followed by a variant that is never called.

class CharProgress {
  public:
    virtual ~CharProgress() = default;
    virtual void AbortCheck(bool*) {}
    virtual void AbortCheck2() {}
    virtual void PercentDone(int, bool*) {}
    virtual void PercentDone2() {}
    virtual void ProgressInfo(const char*, const char*) {}
    virtual void TaskCompleted(ZvTask&) {}
    virtual void TextData(const char*) {}
    virtual void BinaryData(const unsigned char*, uint32_t) {}
};

class CharFtp2Progress : public CharProgress {
  public:
    virtual void BeginDownloadFile(const char*, bool*) {}
    virtual void BeginDownloadFile2() {}
    virtual void EndDownloadFile(const char*, int64_t) {}
    virtual void VerifyDownloadDir(const char*, bool*) {}
    virtual void VerifyDownloadDir2() {}
    virtual void BeginUploadFile(const char*, bool*) {}
    virtual void BeginUploadFile2() {}
    virtual void EndUploadFile(const char*, int64_t) {}
    virtual void VerifyUploadDir(const char*, bool*) {}
    virtual void VerifyUploadDir2() {}
    virtual void VerifyDeleteDir(const char*, bool*) {}
    virtual void VerifyDeleteDir2() {}
    virtual void VerifyDeleteFile(const char*, bool*) {}
    virtual void VerifyDeleteFile2() {}
    virtual void UploadRate(int64_t, uint32_t) {}
    virtual void DownloadRate(int64_t, uint32_t) {}
};

class CharHttpProgress : public CharProgress {
  public:
    virtual void HttpRedirect(const char*, const char*, bool*) {}
    virtual void HttpRedirect2() {}
    virtual void HttpChunked() {}
    virtual void HttpBeginReceive() {}
    virtual void HttpEndReceive(bool) {}
    virtual void HttpBeginSend() {}
    virtual void HttpEndSend(bool) {}
    virtual void ReceiveRate(int64_t, uint32_t) {}
    virtual void SendRate(int64_t, uint32_t) {}
};

class CharRadiZivProgress : public CharProgress {
  public:
    virtual void EmailReceived(const char*, const char*, const char*, const char*, const char*, const char*, int) {}
};

class CharSFtpProgress : public CharProgress {
  public:
    virtual void UploadRate(int64_t, uint32_t) {}
    virtual void DownloadRate(int64_t, uint32_t) {}
};

class CharTarProgress : public CharProgress {
  public:
    virtual void NextTarFile(const char*, int64_t, bool, bool*) {}
    virtual void NextTarFile2() {}
};

class CharZipProgress : public CharProgress {
  public:
    virtual void ToBeAdded(const char*, int64_t, bool*) {}
    virtual void ToBeAdded2() {}
    virtual void DirToBeAdded(const char*, bool*) {}
    virtual void DirToBeAdded2() {}
    virtual void FileAdded(const char*, int64_t, bool*) {}
    virtual void FileAdded2() {}
    virtual void ToBeZipped(const char*, int64_t, bool*) {}
    virtual void ToBeZipped2() {}
    virtual void FileZipped(const char*, int64_t, int64_t, bool*) {}
    virtual void FileZipped2() {}
    virtual void ToBeUnzipped(const char*, int64_t, int64_t, bool, bool*) {}
    virtual void ToBeUnzipped2() {}
    virtual void FileUnzipped(const char*, int64_t, int64_t, bool, bool*) {}
    virtual void FileUnzipped2() {}
    virtual void SkippedForUnzip(const char*, int64_t, int64_t, bool) {}
    virtual void AddFilesBegin() {}
    virtual void AddFilesEnd() {}
    virtual void WriteZipBegin() {}
    virtual void WriteZipEnd() {}
    virtual void UnzipBegin() {}
    virtual void UnzipEnd() {}
};
