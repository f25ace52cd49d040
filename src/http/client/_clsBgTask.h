#pragma once

#include "core/log/_zvLogger.h"
#include "core/progress/EventHistorian.h"
#include "core/strings/XString.h"

class ClsBase;

// The arguments, results and events of one background operation of its owner. A plain record: it starts no thread and
// takes no lock.
class _clsBgTask {
  public:
    _clsBgTask() { m_bgArgs.m_ownsObjects = true; }
    virtual ~_clsBgTask() = default;

    // ---- State and results ----
    bool get_BgTaskRunning() const { return m_bgTaskRunning; }
    bool get_BgTaskFinished() const { return m_bgTaskFinished; }
    bool get_BgTaskSuccess() const { return m_bgTaskSuccess; }
    bool get_UseBgThread() const { return m_useBgThread; }
    void put_UseBgThread(bool on) { m_useBgThread = on; }
    void get_BgResultString(XString& out) const { out.copyFromX(m_bgResultString); }
    void get_BgResultData(DataBuffer& out) const { out.copy(m_bgResultData); }
    int get_BgResultInt() const { return m_bgResultInt; }
    int get_BgPercentDone() const { return m_bgEvents.m_percentDone; }
    void get_BgLastErrorText(XString& out) const { m_bgLog.getText(out.getUtf8Sb_rw()); }
    void BgTaskAbort() { m_bgEvents.m_abort = true; }
    // While one is running, it is false and closes the log's context.
    bool checkBgTaskRunning(LogBase& log) const;

    // ---- Events ----
    bool get_KeepEventLog() const { return m_bgEvents.m_keepEventLog; }
    void put_KeepEventLog(bool on) { m_bgEvents.m_keepEventLog = on; }
    int get_EventLogCount() const { return m_bgEvents.numEvents(); }
    bool EventLogName(int index, XString& out) const;
    bool EventLogValue(int index, XString& out) const;
    void ClearBgEventLog() { m_bgEvents.clearEvents(); }

    // ---- Arguments. Without one of the kind at the index, getters answer null, 0 or false. ----
    void bgClearArgs() { m_bgArgs.removeAllObjects(); }
    void bgPushXString(const XString& text);
    void bgPushBinaryData(const DataBuffer& bytes);
    void bgPushInteger(int n);
    void bgPushBool(bool b) { bgPushInteger(b ? -1 : 0); }
    void bgPushObject(ClsBase* object);  // takes the caller's reference over
    XString* bgGetArgXString(int index) const;
    DataBuffer* bgGetArgDataBuffer(int index) const;
    int bgGetArgInt(int index) const;
    bool bgGetArgBool(int index) const { return bgGetArgInt(index) != 0; }
    ClsBase* bgGetArgObject(int index) const;  // with a reference for the caller

  protected:
    bool m_bgTaskRunning = false;
    bool m_bgTaskFinished = true;
    bool m_bgTaskSuccess = false;
    ExtPtrArray m_bgArgs;
    bool m_useBgThread = false;
    XString m_bgResultString;
    DataBuffer m_bgResultData;
    int m_bgResultInt = 0;
    _zvLogger m_bgLog;
    EventHistorian m_bgEvents;
};
