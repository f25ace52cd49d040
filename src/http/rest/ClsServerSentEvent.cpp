/*
 * Parses the text of one server-sent event into its data, name, id and retry value. LoadEvent
 * resets the fields, cuts the text at CR and LF and hands each line to takeLine, which files the
 * value under the name before the colon. The text getters copy under the object's lock.
 */
#include "http/rest/ClsServerSentEvent.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/strings/XString.h"

ClsServerSentEvent* ClsServerSentEvent::createNewCls() { return new (std::nothrow) ClsServerSentEvent; }

void ClsServerSentEvent::copyValue(const StringBuffer& value, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(value);
}

// Unlike a browser, it trims each line, and ends every line of the data with CR LF: applications compare that text.
void ClsServerSentEvent::takeLine(StringBuffer& line) {
    line.trim2();
    const char* const colon = line.findFirstChar(':');
    StringBuffer value(colon ? colon + 1 : "");
    value.trim();
    // Comes after `value` is copied, since `colon` points into this line. A comment such as
    // ":ping" leaves an empty name, which matches no field.
    line.chopAtFirstChar(':');
    if (line.equals("data")) m_data.append2(value.getString(), "\r\n");
    if (line.equals("event")) m_eventName.setString(value);
    if (line.equals("id")) m_lastEventId.setString(value);
    if (line.equals("retry")) m_retry = value.intValue();
}

bool ClsServerSentEvent::LoadEvent(const XString& text) {
    MethodCall call(*this, "LoadEvent");
    m_data.clear();
    m_eventName.clear();
    m_lastEventId.clear();
    m_retry = 0;
    const char* rest = text.getUtf8();
    if (strncmp(rest, "\xEF\xBB\xBF", 3) == 0) rest += 3;
    // Skips whole runs of CR and LF, so an empty line doesn't end the event.
    for (StringBuffer line; *rest; rest += strspn(rest, "\r\n")) {
        const auto length = static_cast<unsigned int>(strcspn(rest, "\r\n"));
        line.weakClear();
        line.appendN(rest, length);
        rest += length;
        takeLine(line);
    }
    return call.ends(true);
}
