#pragma once

#include "core/base/ZelvaneQSorter.h"
#include "core/containers/ExtPtrArray.h"

class LogBase;
class StringBuffer;
class StringPair;

// An ordered list of named values, such as query parameters or extra headers. A name may occur more than once; names
// compare byte for byte. Getters append to their output strings. Its owner serialises access.
class _zvParamSet : public NonRefCountedObj, public ZelvaneQSorter {
  public:
    _zvParamSet() { m_pairs.m_ownsObjects = true; }
    static _zvParamSet* createNewObject();  // null when memory is short

    int getNumParams() const { return m_pairs.getSize(); }
    int hasParam(const char* name) const;  // the index of the first, or -1
    bool getParam(const char* name, StringBuffer& out) const;
    bool getParamByIndex(int i, StringBuffer& nameOut, StringBuffer& valueOut) const;

    // Without duplicates, the new value takes the place of all that the name had, at the end of the list.
    bool addParam(const char* name, const char* value, bool allowDuplicates);
    bool removeParam(const char* name, bool all);  // true also when there was none
    void clearAllParams() { m_pairs.removeAllObjects(); }
    bool copyFrom(const _zvParamSet& src);
    // Adds the decoded parameters of a query string, which doesn't include the "?".
    bool loadUrlQueryParamString(const StringBuffer& query, bool lowercaseNames);

    // Replaces each name in the text by its value, one parameter after the other: later ones see the earlier values.
    bool substituteParams(StringBuffer& text) const;

    void sortParams(bool ascending);  // by name
    int qsortCompare(int how, const void* a, const void* b) override;

  private:
    const StringPair* pairAt(int i) const;

    ExtPtrArray m_pairs;
};
