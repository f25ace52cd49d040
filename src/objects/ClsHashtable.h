#pragma once

#include "core/base/ClsBase.h"

class _zvHashMap;
class ClsStringBuilder;
class ClsStringTable;
class StringBuffer;

// Maps string keys, compared byte for byte, to strings. Numbers are kept as their decimal text.
//
// Keys are listed in the order of the map's buckets, so the capacity decides it; how fast the table is doesn't depend
// on it. Where no reason for failure is stated, members are true unless memory is short.
class ClsHashtable : public ClsBase {
  public:
    ~ClsHashtable() override;
    static ClsHashtable* createNewCls();

    // These replace the value that the key had.
    bool AddStr(const XString& key, const XString& value);
    bool AddInt(const XString& key, int value);
    // "a=1&b=x%20y": an "&" in double quotes or behind a backslash doesn't count, and both stay in the text.
    bool AddQueryParams(const XString& query);
    // Any document whose root has children with two children each: the key and the value. False only when memory is
    // short.
    bool AddFromXmlSb(const ClsStringBuilder& xml);
    bool ToXmlSb(ClsStringBuilder& out);  // appends

    // False, or 0, when the key is absent.
    bool Contains(const XString& key);
    bool ContainsIntKey(int key);
    bool LookupStr(const XString& key, XString& out);
    int LookupInt(const XString& key);
    bool Remove(const XString& key);
    // Appends all keys but the empty one; false when there is one, and before anything was added.
    bool GetKeys(ClsStringTable& out);

    void Clear();
    bool ClearWithNewCapacity(int capacity);  // the number of buckets; at least 101, and 521 for 0

    // ---- For other objects; they write no log. The text is replaced ----
    bool addStr(const char* key, const char* value);
    bool lookupStr(const char* key, StringBuffer& out) const;
    // The entries themselves, for whoever holds the lock. Null when memory is short.
    _zvHashMap* map();

  private:
    int m_capacity = 521;
    _zvHashMap* m_map = nullptr;  // made for the first entry
};
