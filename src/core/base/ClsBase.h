#pragma once

#include "core/base/CritSecExitor.h"
#include "core/base/RefCountedObject.h"
#include "core/log/_zvLogger.h"
#include "core/log/LogContextExitor.h"

class _zvCharset;
class ClsJsonObject;
class DataBuffer;
class XString;

// The base of every implementation object: a counted reference, a lock, a call log, and the properties that all public
// classes share.
//
// A new object has a count of 1, which is its creator's; deleteSelf gives it back. Each class has a static
// createNewCls() that answers null when memory is short.
//
// The frame of a public method, in MethodCall.h:
//     MethodCall call(*this, "MethodName");
//     return call.ends(result);
// It clears the log, so a public method never calls another one of the same object: both call an inner method that
// takes a log.
class ClsBase : public RefCountedObject {
  public:
    ClsBase();
    ~ClsBase() override;

    virtual bool _toString(XString& out) const;
    // Leave a log as a method of that name would that did nothing else.
    virtual void injectStatus(const char* methodName, bool ok);
    virtual void injectError(const char* methodName, const char* text);
    virtual void put_UncommonOptions(const XString& keywords);
    virtual bool get_VerboseLogging() const;
    virtual void put_VerboseLogging(bool verbose);
    virtual void dotNetDispose() {}
    virtual void get_DebugLogFilePath(XString& out) const;
    virtual void put_DebugLogFilePath(const XString& path);

    void get_UncommonOptions(XString& out) const;
    bool get_LastMethodSuccess() const { return m_lastMethodSuccess.load(std::memory_order_relaxed); }
    void put_LastMethodSuccess(bool ok) { m_lastMethodSuccess.store(ok, std::memory_order_relaxed); }
    // A property whose value didn't fit into memory, until it is set again: a method would work with what isn't there.
    // Properties are named by literals.
    const char* lostProperty() const { return m_lostProperty.load(std::memory_order_relaxed); }
    void noteProperty(const char* name, bool isWhole);
    // Without the lock, so that another thread can stop a running call.
    bool get_AbortCurrent() const;
    void put_AbortCurrent(bool abort);
    int get_HeartbeatMs() const;
    void put_HeartbeatMs(int ms);
    int get_PercentDoneScale() const;
    void put_PercentDoneScale(int scale);  // 10 to 100000; below that 100
    void get_Version(XString& out) const;

    // Around a call that this thread makes on the object: keeps the LastErrorText as it is when the call ends. A moment
    // later the log may be that of another thread's call.
    class CallLog {
      public:
        CallLog(const ClsBase& object, XString& text);
        ~CallLog();
        static void callEnds(const ClsBase& object) {
            if (s_numLogs.load(std::memory_order_relaxed)) keepIfWatched(object);
        }

      private:
        static void keepIfWatched(const ClsBase& object);
        void keep();

        static std::atomic<int> s_numLogs;  // of all threads: mostly there is none, and each call ends here
        const ClsBase& m_object;
        XString& m_text;
        CallLog* m_outer;
    };

    virtual void get_LastErrorText(XString& out) const;
    virtual void get_LastErrorXml(XString& out) const;
    virtual void get_LastErrorHtml(XString& out) const;
    virtual bool SaveLastError(const XString& path) const;  // the XML form
    // A copy of what the last call recorded; the caller's.
    ClsJsonObject* LastJsonData();

    LogBase& getLogBase() { return m_log; }
    LogBase& mlog() { return m_log; }

    bool checkObjectValidity() const;
    // For an argument that isn't alive: logs it, closes the method's context and answers false.
    static bool checkClsArg(const ClsBase& arg, LogBase& log);
    // Releases one reference.
    void deleteSelf();

    // The last entry of every public method.
    void logSuccessFailure(bool ok) { logSuccessFailure2(ok, m_log); }
    static void logSuccessFailure2(bool ok, LogBase& log);

    // Clear the log and open a method's context with the header lines: the first on the object's own log, the second on
    // that of a background operation. The log keeps the name's address: it must be a literal.
    void enterContextBase(const char* methodName);
    static void enterContextBase2(const char* methodName, _zvLogger& log);
    void leaveContextBase() {
        m_log.LeaveContext();
        CallLog::callEnds(*this);
    }
    // Both with the object's lock, which is held in between.
    void enterMethod(const char* methodName);
    void leaveMethod();
    // What the library is, and the environment that calls, by its code.
    static void logMethodHeader(int progLang, LogBase& log);
    static void logZelvaneVersion(LogBase& log);
    static void logProgrammingLanguage2(int progLang, LogBase& log);
    static void LogProgLangX2(const char* platform, int progLang, LogBase& log);

    static bool useCrlf();  // whether the caller's environment wants CR LF in the LastError texts
    static bool isWin32() { return false; }

    // ---- Text to bytes and back, by charset name. "bom:" or "bom-" before the name asks for a byte-order mark,
    // "no-bom-" forbids it. Without a mark, ISO-8859-1 is written as Windows-1252. The outputs ...ToDb are replaced,
    // XStrings appended to. ----
    static bool xstringToDb(const XString& charsetName, const XString& in, DataBuffer& out, LogBase& log);
    static bool xstringToDb_cp(int codePage, bool withPreamble, const XString& in, DataBuffer& out, LogBase& log);
    static bool dbToXString(const XString& charsetName, const DataBuffer& in, XString& out, LogBase& log);
    // The code pages 1 to 99 are binary encodings.
    static bool dbToXString_cp(int codePage, const DataBuffer& in, XString& out, LogBase& log);
    // For those to whom bytes that mean nothing are no failure: false only when memory is short, or the text too long.
    static bool dbToXStringLossy(const XString& charsetName, const DataBuffer& in, XString& out, LogBase& log);
    static bool dbToXStringLossy_cp(int codePage, const DataBuffer& in, XString& out, LogBase& log);
    // For a method's secret input: both ends become secure, and a failure is explained in the log.
    static bool prepInputString(const _zvCharset& charset, const XString& in, DataBuffer& out, bool bomRequested,
                                bool logCharsetHint, bool leaveContextOnFailure, LogBase& log);
    static bool prepInputString2(const XString& charsetName, const XString& in, DataBuffer& out, bool logCharsetHint,
                                 bool leaveContextOnFailure, LogBase& log);

    static int m_progLang;  // the environment that calls: a number that the exported layer sets

    int m_clsType = 0;  // set by classes whose objects can be the caller or the result of a background task

  protected:
    void copyText(const XString& from, XString& to) const;  // under the lock: one of them is the object's

    mutable _zvLogger m_log;
    unsigned int m_heartbeatMs = 0;
    unsigned int m_percentDoneScale = 100;

  private:
    using Render = void (_zvLogger::*)(StringBuffer&) const;
    void renderLog(Render render, XString& out) const;
    __attribute__((noinline)) void enterAfterCleanup(const char* methodName);
    bool isIntact() const;

    static constexpr uint32_t kAlive = 0x991144AA;
    volatile uint32_t m_clsMarker = kAlive;
    std::atomic<const char*> m_lostProperty{nullptr};
    std::atomic<const char*> m_alsoLost{nullptr};
    std::atomic<bool> m_lastMethodSuccess{true};  // calls that don't take the lock write it, too
};
