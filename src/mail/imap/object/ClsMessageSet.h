#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/ExtIntArray.h"

class ExtPtrArraySb;

// Messages of a mailbox, by UID or by sequence number. The order stays, and so do duplicates: the result of a sort
// lives here. Ids are unsigned; an int holds the same 32 bits. Every member takes the lock.
class ClsMessageSet : public ClsBase {
  public:
    ClsMessageSet();
    ~ClsMessageSet() override;
    static ClsMessageSet* createNewCls();
    bool _toString(XString& out) const override { return ToCompactString(out); }

    int get_Count() const;
    bool get_HasUids() const { return m_hasUids; }
    void put_HasUids(bool on) { m_hasUids = on; }
    int GetId(int index) const;  // -1 beyond the ends
    bool ContainsId(int id);
    void InsertId(int id);  // at the end, unless it is there
    void RemoveId(int id);

    bool ToCommaSeparatedStr(XString& out) const;
    bool ToCompactString(XString& out) const;  // 1:3,7
    // Replaces the ids. After a failure those before the fault stay.
    bool FromCompactString(const XString& text);

    bool replaceSet(const ExtIntArray& ids, bool hasUids);
    bool copyIds(ExtIntArray& out) const;
    // Appends compact texts of at most so many ids each; 0 for no limit.
    bool ToStrings(int mostIds, ExtPtrArraySb& out) const;

  private:
    struct Index;
    bool add(uint32_t id);
    bool addAll(const XString& compact);
    bool addRange(const char*& text, uint32_t first);
    void dropIndex();
    void appendRuns(int start, int end, bool compact, StringBuffer& out) const;

    ExtIntArray m_ids;
    std::atomic<bool> m_hasUids{true};
    uint32_t m_largest = 0;    // no id is above it
    Index* m_index = nullptr;  // owned; made when an id below that is first looked for
};
