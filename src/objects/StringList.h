#pragma once

#include "core/containers/ExtPtrArraySb.h"

class ItemIndex;
class StringSeen;

// The strings of a ClsStringArray, numbered from 0, in a list that stays quick when it is long. Its owner serialises
// access, and calls forgetSeen after he has changed a string in place.
//
// Two helpers come when they are worth their memory. One counts which strings there are, from the first question for
// one on. The other lets a long list lose strings, get new ones in front and find them without moving all the rest; the
// list has gaps then, which all() closes.
class StringList {
  public:
    StringList() { m_strings.m_ownsObjects = true; }
    ~StringList();
    StringList(const StringList&) = delete;
    StringList& operator=(const StringList&) = delete;

    int count() const;
    StringBuffer* at(int index) const { return m_strings.sbAt(slotOf(index)); }  // null when there is none
    bool getString(int index, XString& out) const { return m_strings.getStringX(slotOf(index), out); }
    // For whoever goes through the strings; all members but this one may move them.
    const ExtPtrArraySb& all() const;

    // Takes the string over; an index outside the list means its end. False when memory is short: then it stays the
    // caller's.
    bool insert(int index, StringBuffer* s);
    // These two are for an index that is there.
    void replace(int index, StringBuffer* s);  // takes it over
    void removeAt(int index);
    void removeEqual(const char* s);
    bool removeEqual(const ExtPtrArraySb& unwanted);
    void clear();
    void sort(bool ascending);  // by bytes

    bool contains(const char* s) const;
    int find(const char* s, int startIndex) const;  // -1 when it isn't there
    void forgetSeen() const;

  private:
    int slotOf(int index) const;
    bool isIndexed();
    void dropIndex() const;
    void removeSlot(int slot);
    int findIndexed(const char* s, int startIndex) const;
    StringSeen* seen() const;
    void countIn(const StringBuffer& s);

    mutable ExtPtrArraySb m_strings;
    mutable StringSeen* m_seen = nullptr;  // owned, as the next
    mutable ItemIndex* m_index = nullptr;
    mutable int m_numShifts = 0;    // of a long list by removals and strings in front, since the last index
    mutable int m_numCompared = 0;  // strings in searches, the same
};
