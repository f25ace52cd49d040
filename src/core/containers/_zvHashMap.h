#pragma once

#include <cstddef>

#include "core/base/NonRefCountedObj.h"

class ExtPtrArray;
class ExtPtrArraySb;
class LogBase;
class StringBuffer;
class XString;
class _zvStringTable;

// Maps keys, compared byte for byte up to their terminator, to objects that it owns. A key may have a null value, which
// makes the map a set. Its owner serialises access.
//
// The number of buckets is fixed, because it decides the order in which callers see the entries: bucket 0 upward, the
// newest key of a bucket first. Crowded maps keep an index beside the buckets, so that the number says nothing about
// speed.
class _zvHashMap : public NonRefCountedObj {
  public:
    _zvHashMap() : _zvHashMap(0) {}
    // 0 means 521 buckets and 1 to 100 mean 101. With a negative number the map takes nothing.
    explicit _zvHashMap(int numBuckets);
    ~_zvHashMap() override;

    static _zvHashMap* createNewObject(int numBuckets);  // null when memory is short

    // These adopt the value and delete the one that the key had. When they answer false, the caller keeps it.
    bool hashInsertSb(const StringBuffer& key, NonRefCountedObj* value);
    bool hashInsert(const char* key, NonRefCountedObj* value);
    bool hashInsertString(const char* key, const char* text);  // a StringBuffer with the text
    bool hashAddKey(const char* key);                          // with a null value

    // The map still owns what these return; null also for a key without a value.
    NonRefCountedObj* hashLookupSb(const StringBuffer& key) const;
    NonRefCountedObj* hashLookup(const char* key) const;
    // For maps of StringBuffers. Replaces what `out` holds.
    bool hashLookupString(const char* key, StringBuffer& out) const;
    bool hashContainsSb(const StringBuffer& key) const;
    bool hashContains(const char* key) const;

    bool hashDeleteSb(const StringBuffer& key);
    bool hashDelete(const char* key);
    void hashClear();

    int getNumEntries() const { return m_count; }
    unsigned int hashFunc(const StringBuffer& key) const;  // the key's bucket

    // The callback mustn't change the map.
    void hashTraverse(void (*visit)(const char* key, NonRefCountedObj* value)) const;
    // For maps of StringBuffers: they append copies, and stop with false at a key without a value.
    bool toStringPairArray(ExtPtrArray& out) const;
    bool toParallelArrays(ExtPtrArraySb& keys, ExtPtrArraySb& values) const;
    bool keysToStringTable(_zvStringTable& table) const;  // all keys but the empty one
    // The XML of a hashtable: <hashtable><e><k>key</k><v>text</v></e>…</hashtable>. Writing appends. Reading adds to
    // the entries, whatever the names of the elements; a text that isn't XML has none.
    bool toXmlSb(XString& out) const;
    bool fromXmlSb(const XString& xml);

  private:
    static constexpr uint32_t kAlive = 0x6119A407;

    struct Item;
    struct IndexSlot;

    bool isUsable() const;
    Item* find(const char* key, size_t length) const;
    Item* findIndexed(const char* key, size_t length, uint32_t hash) const;
    bool insert(const char* key, NonRefCountedObj* value);
    bool remove(const char* key);
    Item* firstItem() const;
    Item* firstItemFrom(unsigned int bucket) const;
    Item* nextItem(const Item* item) const;

    void buildIndex();
    void dropIndex();
    bool resizeIndex(uint64_t numSlots);
    void place(IndexSlot slot);
    void addToIndex(Item* item, uint32_t hash);
    void removeFromIndex(const Item* item);

    volatile uint32_t m_mapMarker = kAlive;
    unsigned int m_numBuckets;
    Item** m_buckets = nullptr;  // each the head of a list; made for the first entry
    int m_count = 0;
    IndexSlot* m_index = nullptr;  // a power of two of slots, or null
    uint32_t m_indexMask = 0;
};
