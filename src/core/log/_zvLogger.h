#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/log/LogBase.h"
#include "core/log/UnwrittenMethod.h"

class _zvErrorLog;

// The log that every implementation object owns. It keeps the entries of the last call as a tree of contexts, which
// applications read as LastErrorText, LastErrorXml and LastErrorHtml. With a debug-log path it also appends each entry
// to that file at once, opening and closing it for every line, so that the file is complete even if the process stops.
//
// Every operation takes the log's own lock and leaves errno as it was, but for what UnwrittenMethod keeps.
class _zvLogger : public LogBase, public ZelvaneCritSec {
  public:
    _zvLogger() = default;
    ~_zvLogger() override;

    void getXml(StringBuffer& out) const override;
    void getHtml(StringBuffer& out) const override;
    void getText(StringBuffer& out) const override;
    bool SaveXML(bool unused, const char* path) override;

    bool LogError(const char* text) override;
    void goOn() override;
    bool LogInfo(const char* text) override;
    bool LogXml(const char* xml) override;
    bool ClearLog() override;
    // Timed exactly when verbose logging is on, whatever `timed` says. Inside a method that began by beginMethod, the
    // name must live until the context is left.
    bool EnterContext(const char* name, bool timed) override;
    bool LeaveContext() override;
    // How a public method begins: ClearLog, EnterContext and the lines of ClsBase::logMethodHeader in one. They are
    // only written when somebody reads the log or an entry says more than "Success."; so the name must be a literal.
    // With the whole header, the last-JSON data and a request to stop are forgotten, too.
    using Header = UnwrittenMethod::Header;
    static constexpr Header kWholeHeader = UnwrittenMethod::kWholeHeader, kVersionOnly = UnwrittenMethod::kVersionOnly;
    void beginMethod(const char* name, Header header);
    bool LogSuccess() override;
    // Blanks inside the name become underscores; false when it has nothing else.
    bool LogData(const char* name, const char* value) override;

    // Null logging doesn't silence these three.
    bool DbgLogInfo(const char* text) override;
    bool DbgLogData(const char* name, const char* value) override;
    bool DbgLogInt(const char* name, int value) override;

    void get_DebugLogFilePath(XString& out) const;
    void put_DebugLogFilePath(const XString& path);  // empty: none

    // The name that the outermost context gets from the next ClearLog on.
    void setRootName(const XString& name);

    // Takes the other log's entries over and leaves it empty.
    void takeLogger(_zvLogger& other);

    bool m_repeatsReason = true;  // as the last entry of the outermost context that is left

  private:
    using TextEntry = void (_zvErrorLog::*)(const char*);

    bool addText(TextEntry add, const char* text);
    void beginWritten(const char* name, Header header);
    bool leaveWritten();
    void repeatReason();
    void appendToDebugFile(int depth, const char* a, const char* b, const char* c, const char* lineEnd) const;
    // Both with the lock. The tree is created on first use, and null when memory is short.
    _zvErrorLog* tree() const;
    void writeMethod() const;

    mutable UnwrittenMethod m_method;       // not in the tree yet; when it is written it replaces what is there
    mutable _zvErrorLog* m_tree = nullptr;  // owned
    XString* m_debugLogPath = nullptr;      // owned; null when no path is set
    XString* m_rootName = nullptr;          // owned; null for "ZelvaneLog"
    mutable int m_depth = 0;                // of nesting in the debug-log file
    mutable std::atomic<bool> m_hasLargeTree{false};
};
