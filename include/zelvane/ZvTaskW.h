#pragma once

#include "zelvane/ZvWideCharBase.h"

class ZvByteData;
class ZvString;

// A call that runs in the background, for callback objects with wchar_t texts. <zelvane/ZvTaskU.h> describes the
// members.
class ZV_API ZvTaskW : public ZvWideCharBase {
  public:
    ZvTaskW();
    ~ZvTaskW() override;
    static ZvTaskW* createNew();

    bool get_Finished() const;
    int get_HeartbeatMs() const;
    void put_HeartbeatMs(int ms);
    bool get_Inert() const;
    bool get_KeepProgressLog() const;
    void put_KeepProgressLog(bool keep);
    bool get_Live() const;
    int get_PercentDone() const;
    int get_ProgressLogSize() const;
    int get_StatusInt() const;
    int get_TaskId() const;
    bool get_TaskSuccess() const;
    void get_ResultErrorText(ZvString& out) const;
    void get_ResultType(ZvString& out) const;
    void get_Status(ZvString& out) const;
    void get_UserData(ZvString& out) const;
    void put_UserData(const wchar_t* text);
    const wchar_t* resultErrorText();
    const wchar_t* resultType();
    const wchar_t* status();
    const wchar_t* userData();

    bool Cancel();
    void ClearProgressLog();
    bool CopyResultBytes(ZvByteData& out);
    bool GetResultBool();
    bool GetResultBytes(ZvByteData& out);
    int GetResultInt();
    bool GetResultString(ZvString& out);
    const wchar_t* getResultString();
    const wchar_t* resultString() { return getResultString(); }
    bool ProgressInfoName(int index, ZvString& out);
    const wchar_t* progressInfoName(int index);
    bool ProgressInfoValue(int index, ZvString& out);
    const wchar_t* progressInfoValue(int index);
    void RemoveProgressInfo(int index);
    bool Run();
    bool RunSynchronously();
    void SleepMs(int ms);
    bool Wait(int maxWaitMs);

    // For the library itself: takes over a reference on the implementation object.
    explicit ZvTaskW(ClsBase& impl) : ZvWideCharBase(&impl) {}

  private:
    using TextGetter = void (ZvTaskW::*)(ZvString&) const;
    const wchar_t* resultOf(TextGetter getter);
};
