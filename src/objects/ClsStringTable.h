#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvStringTable.h"

class _zvHashMap;
class ClsStringBuilder;

// Many short strings in one block of memory, numbered from 0. Strings are only ever added, until Clear.
//
// Where no reason for failure is stated, members are true unless memory is short. What was added before a failure
// stays.
class ClsStringTable : public ClsBase {
  public:
    static ClsStringTable* createNewCls();
    bool _toString(XString& out) const override;  // a line for each string

    int get_Count() const;

    bool Append(const XString& s);
    // The fields between delimiters, of which the first character counts. Delimiters may be protected by double quotes
    // or by a backslash, which stay in the string.
    bool SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped);
    // The lines, empty ones too.
    bool AppendFromSb(const ClsStringBuilder& text);
    // A line that has maxLineLength bytes or more with its line end becomes several strings.
    bool AppendFromFile(int maxLineLength, const XString& charset, const XString& path);
    void Clear();

    // False and -1 when there is no such string.
    bool StringAt(int index, XString& out);  // appends
    int IntAt(int index);
    // A line for each string from startIndex on; a count of 0 means all.
    bool GetStrings(int startIndex, int count, bool crlf, XString& out);
    int FindSubstring(int startIndex, const XString& substring, bool caseSensitive);  // -1 when there is none
    bool Sort(bool ascending, bool caseSensitive);
    // Lines end with the bytes 0D 0A in every charset.
    bool SaveToFile(const XString& charset, bool unused, const XString& path);

    // ---- For other objects ----
    bool getStringUtf8(int index, StringBuffer& out) const {  // appends; false when there is no such string
        return m_table.getStringUtf8(static_cast<unsigned int>(index), out);
    }
    bool appendUtf8(const char* s, LogBase& log);                 // false for null
    bool appendHashMapKeys(const _zvHashMap& map, LogBase& log);  // all but the empty one, which makes it false

  private:
    _zvStringTable m_table;
};
