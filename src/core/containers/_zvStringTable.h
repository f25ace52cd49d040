#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/base/ZelvaneObject.h"
#include "core/base/ZelvaneQSorter.h"
#include "core/containers/ExtIntArray.h"
#include "core/strings/StringBuffer.h"

class LogBase;
class XString;

// Many strings, normally UTF-8, in one block of memory. Threads may share a table: every operation takes its lock.
// False when memory is short, with the table as it was, or what else a comment says.
class _zvStringTable : public ZelvaneObject, public ZelvaneCritSec, public ZelvaneQSorter {
  public:
    _zvStringTable() = default;
    static _zvStringTable* createNewObject();
    int heapUsage() override;

    unsigned int numStrings() const;
    bool getStringUtf8(unsigned int i, StringBuffer& out) const;  // appends; false when there is none
    // The index of the first string from `start` on that contains `sub`, or -1.
    int findSubstring2(int start, const char* sub, bool caseSensitive) const;

    bool appendStrToTable(bool allowEmpty, const char* s);  // false also for a string that isn't allowed
    bool appendToTable(bool allowEmpty, const StringBuffer& s);
    bool appendStFromUtf8(const char* text);  // the lines, empty ones too
    // The fields, empty ones too. `quotes`: nothing splits between double quotes. `escapes`: a backslash makes the next
    // byte literal. Both stay in the fields.
    bool splitToTable(const char* text, char delimiter, bool quotes, bool escapes);
    void preAllocate(unsigned int numBytes, unsigned int growBy);
    void clearStringTable();
    bool sortStringTable(bool ascending, bool caseSensitive);

    // A line for each string, appended to `out`. A count of 0 means all from `start` on.
    bool saveStToSbUtf8(StringBuffer& out, bool crlf) const;
    bool saveStToSbUtf8_2(StringBuffer& out, unsigned int start, unsigned int count, bool crlf) const;

    // Files in any charset, with a string a line. A line longer than maxLineLen - 1 bytes becomes several strings.
    bool appendStFromFile(unsigned int maxLineLen, const char* charset, const XString& path, LogBase& log);
    bool saveStToFile(const char* charset, const XString& path, LogBase& log) const;

    int qsortCompare(int how, const void* a, const void* b) override;

  private:
    bool append(const char* p, size_t n);
    const char* textAt(int i) const { return m_text.getString() + static_cast<unsigned int>(m_offsets.elementAt(i)); }
    unsigned int lengthAt(int i) const { return static_cast<unsigned int>(m_lengths.elementAt(i)); }

    StringBuffer m_text;  // all of them, one behind the other
    ExtIntArray m_offsets;
    ExtIntArray m_lengths;
};
