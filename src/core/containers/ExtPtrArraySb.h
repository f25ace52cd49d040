#pragma once

#include "core/containers/ExtPtrArray.h"

class LogBase;
class StringBuffer;
class XString;

// A list of byte strings. Like its base it deletes them only when m_ownsObjects is set.
class ExtPtrArraySb : public ExtPtrArray {
  public:
    ExtPtrArraySb() = default;
    static ExtPtrArraySb* createNewObject();

    StringBuffer* sbAt(int i) const;                   // null when there is none
    const char* strAt(int i) const;                    // likewise
    bool getStringSb(int i, StringBuffer& out) const;  // replaces what `out` holds
    bool getStringX(int i, XString& out) const;

    bool appendSb(StringBuffer* text);
    bool appendString(const char* text);
    bool popX(XString& out);
    // The pieces of the text between boundaries, without empty ones.
    bool splitAndAppend(const char* text, const char* boundary);

    bool containsString(const char* text) const { return containsString(text, false); }
    bool containsString(const char* text, bool noCase) const;
    bool containsSubString(const char* text, bool noCase) const;

    void toDelimitedString(const char* delimiter, XString& out) const;
    void logStrings(LogBase& log, const char* tag) const;
    int memoryUsage() const;

    // Deletes the strings whatever the flags say.
    void removeAllSbs();
    void sortSb(bool ascending);
};

// True when the text matches one of the patterns, in which "*" stands for any run of bytes. Empty patterns don't count.
bool zvMatchesAny(const StringBuffer& text, const ExtPtrArraySb& patterns, bool caseSensitive);
