#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/StringBuffer.h"

// One server-sent event. Unlike a browser it trims every line, and ends every line of the data with CR LF.
class ClsServerSentEvent : public ClsBase {
  public:
    static ClsServerSentEvent* createNewCls();

    bool LoadEvent(const XString& text);  // always true

    void get_Data(XString& out) const { copyValue(m_data, out); }
    void get_EventName(XString& out) const { copyValue(m_eventName, out); }
    void get_LastEventId(XString& out) const { copyValue(m_lastEventId, out); }
    int get_Retry() const { return m_retry; }

  private:
    void takeLine(StringBuffer& line);
    void copyValue(const StringBuffer& value, XString& out) const;

    StringBuffer m_data;
    StringBuffer m_eventName;
    StringBuffer m_lastEventId;
    std::atomic<int> m_retry{0};
};
