/*
 * Writes timestamped lines to memory, to a file, or to both. Entered contexts wait in m_pending
 * until a line comes; appendEntry then writes their names and moves them into m_depth, which sets
 * the indentation. The public methods take the object's lock, and writeLine relies on its caller
 * to hold it.
 */
#include "core/log/ZelvaneLog.h"

#include <cstdio>

#include "core/base/CritSecExitor.h"
#include "core/log/ErrnoKeeper.h"
#include "core/platform/Psdk.h"
#include "core/time/_zvDateParser.h"

ZelvaneLog::ZelvaneLog() { m_pending.m_ownsObjects = true; }
ZelvaneLog::~ZelvaneLog() = default;

void ZelvaneLog::setLogFilePath(const char* path) {
    CritSecExitor lock(this);
    m_path.setString(path);
}

void ZelvaneLog::getLogFilePath(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.setString(m_path);
}

void ZelvaneLog::copyLog(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.append(m_text);
}

void ZelvaneLog::clearLog(const char* message) {
    CritSecExitor lock(this);
    m_text.clear();
    m_pending.removeAllObjects();
    m_depth = 0;
    StringBuffer line(message);
    line.trim2();
    // The lock is still held here and is taken again further down, so it has to allow nested entry
    // by one thread.
    if (line.getSize()) appendMessage(line.getString());
}

bool ZelvaneLog::EnterContext(const char* name, bool) {
    CritSecExitor lock(this);
    return m_pending.appendString(name);
}

bool ZelvaneLog::LeaveContext() {
    CritSecExitor lock(this);
    // Pending contexts lie inside the written ones, so they are left first. One that is popped
    // here was never written and leaves no trace.
    if (m_pending.getSize()) {
        ZelvaneObject::deleteObject(m_pending.pop());
    } else if (m_depth > 0) {
        --m_depth;
    }
    return true;
}

bool ZelvaneLog::appendMessage(const char* text) { return appendEntry(text, "", ""); }
bool ZelvaneLog::appendNameVal(const char* name, const char* value) { return appendEntry(name, ": ", value); }

bool ZelvaneLog::appendEntry(const char* a, const char* b, const char* c) {
    ErrnoKeeper errnoKeeper;
    CritSecExitor lock(this);
    // Without a target the contexts stay pending, and can still be written once memory or a file
    // is turned on.
    if (!m_keepInMemory && m_path.getSize() == 0) return true;
    // With "A" and "B" pending, an entry "x" gives three lines, indented by 1, 5 and 9 blanks.
    for (int i = 0; i < m_pending.getSize(); ++i) {
        writeLine(m_pending.strAt(i), ": ", "");
        ++m_depth;
    }
    m_pending.removeAllObjects();
    writeLine(a, b, c);
    return true;
}

void ZelvaneLog::writeLine(const char* a, const char* b, const char* c) {
    StringBuffer line;
    _zvDateParser::generateCurrentDateAtom(line);
    line.appendCharN(' ', 1 + 4 * m_depth);
    line.append3(a, b, c);
    if (m_keepInMemory) {
        m_text.append(line);
        m_text.appendChar('\n');
    }
    // The file is opened and closed for each line, so a line is handed over at once and a new path
    // counts from the next line on. If it can't be opened, the line is left out of the file only.
    FILE* file = m_path.getSize() ? Psdk::zv_fopen(m_path.getString(), "a") : nullptr;
    if (!file) return;
    line.trim2();
    line.appendChar('\n');
    fwrite(line.getString(), 1, line.getSize(), file);
    fclose(file);
}
