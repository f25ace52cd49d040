/*
 * Keeps the entries in doubly linked lists, one for each bucket, and searches those lists while
 * they are short. An insertion that walks a long list builds an index over all entries, and from
 * then on find and insert ask the index alone. The lists still hold the entries and give the order
 * of every visit, so insertions and removals must keep both in step. The index can be dropped
 * whenever memory runs out, as the lists are enough to find everything.
 */
#include "core/containers/_zvHashMap.h"

#include <new>

#include "core/base/MemoryWatch.h"
#include "core/containers/_zvStringTable.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/KeyedHash.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringPair.h"
#include "core/strings/XString.h"

// One entry. The key's bytes and their terminator follow it in the same block.
struct _zvHashMap::Item {
    Item* next;
    // Null for the head of a bucket, which is how remove knows that it must change the bucket
    // itself.
    Item* previous;
    NonRefCountedObj* value;
    // The whole hash, before the modulo. It rules out most other keys without comparing bytes and
    // leads from an item back to its bucket.
    uint32_t bucketHash;
    uint32_t length;

    const char* key() const { return reinterpret_cast<const char*>(this + 1); }
    // The cast holds only in maps whose values are StringBuffers; a missing value reads as an
    // empty text.
    const char* text() const { return value ? static_cast<const StringBuffer*>(value)->getString() : ""; }
    bool hasKey(const char* key, size_t n) const { return length == n && memcmp(this->key(), key, n) == 0; }

    static Item* create(const char* key, size_t length, uint32_t bucketHash, NonRefCountedObj* value) {
        // The length is stored in 32 bits, so longer keys are refused. The extra byte is for the
        // terminator.
        void* block = length <= UINT32_MAX ? ::operator new(sizeof(Item) + length + 1, std::nothrow) : nullptr;
        if (!MemoryWatch::noted(block)) return nullptr;
        auto* item = new (block) Item{nullptr, nullptr, value, bucketHash, static_cast<uint32_t>(length)};
        memcpy(item + 1, key, length + 1);
        return item;
    }
    static void destroy(Item* item) {
        ZelvaneObject::deleteObject(item->value);
        ::operator delete(item);
    }
};

// The index is an open-addressing table under a keyed hash. A slot carries 32 bits of it, so that a search touches one
// item and enlarging touches none.
struct _zvHashMap::IndexSlot {
    Item* item;
    uint32_t hash;
};

// The hash that places keys in buckets. Bytes count as signed numbers, also where char has no sign.
static uint32_t bucketHashOf(const char* key) {
    // With 521 buckets, "a" gives 5381 * 33 + 97 = 177670 and goes to bucket 9. A byte 0xE9 counts
    // as -23. Any change here changes the order in which callers see the entries.
    uint32_t hash = 5381;
    for (; *key; ++key) hash = hash * 33 + static_cast<uint32_t>(static_cast<signed char>(*key));
    return hash;
}

static uint32_t indexHashOf(const char* key, size_t length) { return static_cast<uint32_t>(zvKeyedHash(key, length)); }

_zvHashMap::_zvHashMap(int numBuckets) {
    if (numBuckets == 0) numBuckets = 521;
    if (numBuckets > 0 && numBuckets <= 100) numBuckets = 101;
    // A count of 0 stands for a map that takes nothing: insert refuses, so m_count stays 0 and
    // find returns before it would divide by the number of buckets.
    m_numBuckets = numBuckets > 0 ? static_cast<unsigned int>(numBuckets) : 0;
}

_zvHashMap::~_zvHashMap() {
    if (!isUsable()) return;
    hashClear();
    delete[] m_buckets;
    m_buckets = nullptr;
    m_numBuckets = 0;
    // Cleared last, because hashClear does nothing once the marker is gone.
    m_mapMarker = 0;
}

_zvHashMap* _zvHashMap::createNewObject(int numBuckets) {
    return numBuckets < 0 ? nullptr : new (std::nothrow) _zvHashMap(numBuckets);
}

bool _zvHashMap::isUsable() const {
    if (m_mapMarker == kAlive) return true;
    Psdk::badObjectFound(nullptr);
    return false;
}

unsigned int _zvHashMap::hashFunc(const StringBuffer& key) const {
    return m_numBuckets ? bucketHashOf(key.getString()) % m_numBuckets : 0;
}

// ---- Searching ----

_zvHashMap::Item* _zvHashMap::find(const char* key, size_t length) const {
    // An empty map may have no bucket array yet, so this test also protects the access below.
    if (!isUsable() || m_count == 0) return nullptr;
    if (m_index) return findIndexed(key, length, indexHashOf(key, length));
    uint32_t hash = bucketHashOf(key);
    Item* item = m_buckets[hash % m_numBuckets];
    while (item && (item->bucketHash != hash || !item->hasKey(key, length))) item = item->next;
    return item;
}

_zvHashMap::Item* _zvHashMap::findIndexed(const char* key, size_t length, uint32_t hash) const {
    // The search ends at a free slot. There is one, since addToIndex lets at most three quarters
    // fill up.
    for (uint32_t i = hash & m_indexMask; m_index[i].item; i = (i + 1) & m_indexMask) {
        if (m_index[i].hash == hash && m_index[i].item->hasKey(key, length)) return m_index[i].item;
    }
    return nullptr;
}

NonRefCountedObj* _zvHashMap::hashLookupSb(const StringBuffer& key) const { return hashLookup(key.getString()); }

NonRefCountedObj* _zvHashMap::hashLookup(const char* key) const {
    Item* item = key ? find(key, strlen(key)) : nullptr;
    return item ? item->value : nullptr;
}

bool _zvHashMap::hashLookupString(const char* key, StringBuffer& out) const {
    const auto* text = static_cast<const StringBuffer*>(hashLookup(key));
    // The lookup is done by now, so `key` may point into `out`. A key that is missing or has no
    // value leaves `out` empty.
    out.weakClear();
    return text && out.append(*text);
}

bool _zvHashMap::hashContainsSb(const StringBuffer& key) const { return hashContains(key.getString()); }

bool _zvHashMap::hashContains(const char* key) const {
    // A null key asks for the empty key here, while hashLookup finds nothing for it.
    if (!key) key = "";
    return find(key, strlen(key)) != nullptr;
}

// ---- Changing ----

bool _zvHashMap::hashInsertSb(const StringBuffer& key, NonRefCountedObj* value) {
    return insert(key.getString(), value);
}

bool _zvHashMap::hashInsert(const char* key, NonRefCountedObj* value) { return key && insert(key, value); }

bool _zvHashMap::hashInsertString(const char* key, const char* text) {
    StringBuffer* value = key ? StringBuffer::createNewSB(text) : nullptr;
    if (!value) return false;
    if (insert(key, value)) return true;
    // The failed insert didn't adopt the value, so it is still ours to delete.
    StringBuffer::deleteSb(value);
    return false;
}

bool _zvHashMap::hashAddKey(const char* key) { return key && insert(key, nullptr); }

// A known key keeps its item and its place in the order, and only the value changes. A new key
// becomes the head of its bucket.
bool _zvHashMap::insert(const char* key, NonRefCountedObj* value) {
    constexpr int kLongestWalk = 8;
    if (!isUsable() || m_numBuckets == 0) return false;
    if (!m_buckets) m_buckets = new (std::nothrow) Item* [m_numBuckets] {};
    if (!MemoryWatch::noted(m_buckets)) return false;

    size_t length = strlen(key);
    // Needed with an index too, because it chooses the list that the item joins.
    uint32_t hash = bucketHashOf(key);
    uint32_t indexHash = 0;
    // A reference, so that assigning to it below changes the bucket itself.
    Item*& head = m_buckets[hash % m_numBuckets];
    Item* item;
    int walked = 0;
    if (m_index) {
        indexHash = indexHashOf(key, length);
        item = findIndexed(key, length, indexHash);
    } else {
        for (item = head; item && (item->bucketHash != hash || !item->hasKey(key, length)); item = item->next) ++walked;
    }
    if (item) {
        NonRefCountedObj* old = item->value;
        item->value = value;
        // Inserting the same object again must not delete it, since the item still points to it.
        if (old != value) ZelvaneObject::deleteObject(old);
        return true;
    }

    item = Item::create(key, length, hash, value);
    // The value wasn't adopted, and the entries are as before.
    if (!item) return false;
    item->next = head;
    if (head) head->previous = item;
    head = item;
    // Counted before the index is touched, because both branches below size the index by m_count.
    ++m_count;
    // A new key that had to pass nine or more items in its bucket starts the index, which then
    // covers the whole map. An index that exists only gains this item.
    if (m_index)
        addToIndex(item, indexHash);
    else if (walked > kLongestWalk)
        buildIndex();
    return true;
}

bool _zvHashMap::hashDeleteSb(const StringBuffer& key) { return remove(key.getString()); }

bool _zvHashMap::hashDelete(const char* key) { return key && remove(key); }

bool _zvHashMap::remove(const char* key) {
    Item* item = find(key, strlen(key));
    if (!item) return false;
    // Must come before the item is destroyed, as it hashes the item's key again and compares its
    // address.
    if (m_index) removeFromIndex(item);
    if (item->next) item->next->previous = item->previous;
    (item->previous ? item->previous->next : m_buckets[item->bucketHash % m_numBuckets]) = item->next;
    --m_count;
    Item::destroy(item);
    return true;
}

void _zvHashMap::hashClear() {
    if (!isUsable()) return;
    // The slots point to items that are about to go. The map returns to searching its lists until
    // one grows long again.
    dropIndex();
    // The count ends the loop after the last entry and keeps an empty map from touching buckets
    // that were never made.
    for (unsigned int i = 0; m_count > 0 && i < m_numBuckets; ++i) {
        while (Item* item = m_buckets[i]) {
            m_buckets[i] = item->next;
            --m_count;
            Item::destroy(item);
        }
    }
}

// ---- The index ----
// Without memory for it the map is slower but works.

void _zvHashMap::buildIndex() {
    // At least twice as many slots as entries, so that searches stay short: 100 entries get 256
    // slots.
    uint64_t numSlots = 64;
    while (numSlots < static_cast<uint64_t>(m_count) * 2) numSlots *= 2;
    // On failure m_index stays null and the lists go on serving; the next insertion with a long
    // walk tries again.
    if (!resizeIndex(numSlots)) return;
    for (Item* item = firstItem(); item; item = nextItem(item)) place({item, indexHashOf(item->key(), item->length)});
}

void _zvHashMap::dropIndex() {
    delete[] m_index;
    m_index = nullptr;
}

bool _zvHashMap::resizeIndex(uint64_t numSlots) {
    // Slot numbers are 32 bits wide, which makes 2^31 slots the largest table.
    auto* slots = numSlots <= UINT32_MAX ? new (std::nothrow) IndexSlot[numSlots]() : nullptr;
    if (!slots) return false;
    IndexSlot* old = m_index;
    uint32_t oldMask = m_indexMask;
    m_index = slots;
    m_indexMask = static_cast<uint32_t>(numSlots - 1);
    // Moving the slots needs only the hash that each one carries. On the first build there is no
    // old index, and buildIndex fills the new one.
    for (uint64_t i = 0; old && i <= oldMask; ++i) {
        if (old[i].item) place(old[i]);
    }
    delete[] old;
    return true;
}

// Compares no keys: the item must not be in the index yet, and a slot must be free for the loop to
// end.
void _zvHashMap::place(IndexSlot slot) {
    uint32_t i = slot.hash & m_indexMask;
    while (m_index[i].item) i = (i + 1) & m_indexMask;
    m_index[i] = slot;
}

void _zvHashMap::addToIndex(Item* item, uint32_t hash) {
    uint64_t numSlots = uint64_t{m_indexMask} + 1;
    // The count includes the new item. With 64 slots, 48 entries fit, and the 49th makes 196 > 192
    // and doubles the table.
    bool isCrowded = static_cast<uint64_t>(m_count) * 4 > numSlots * 3;
    // An index that lacks an item would make find deny a key that the map holds, so without memory
    // the whole index goes.
    if (isCrowded && !resizeIndex(numSlots * 2))
        dropIndex();
    else
        place({item, hash});
}

void _zvHashMap::removeFromIndex(const Item* item) {
    // Looks for the item by address, which ends only if the item is in the index.
    uint32_t hole = indexHashOf(item->key(), item->length) & m_indexMask;
    while (m_index[hole].item != item) hole = (hole + 1) & m_indexMask;
    // Later slots of the run move up when the hole would cut them off from where their search starts.
    for (uint32_t i = (hole + 1) & m_indexMask; m_index[i].item; i = (i + 1) & m_indexMask) {
        // The mask reduces the hash to its starting slot. With the hole at 5 and an item at 7, one
        // that starts at 6 is 1 away, less than the hole's 2, and stays; one that starts at 4 is 3
        // away and moves to 5.
        uint32_t distanceFromStart = (i - m_index[i].hash) & m_indexMask;
        if (distanceFromStart < ((i - hole) & m_indexMask)) continue;
        m_index[hole] = m_index[i];
        hole = i;
    }
    // A null item alone marks the slot free, so the old hash may stay.
    m_index[hole].item = nullptr;
}

// ---- Visiting all ----

_zvHashMap::Item* _zvHashMap::firstItem() const { return m_count > 0 ? firstItemFrom(0) : nullptr; }

_zvHashMap::Item* _zvHashMap::firstItemFrom(unsigned int bucket) const {
    while (bucket < m_numBuckets && !m_buckets[bucket]) ++bucket;
    return bucket < m_numBuckets ? m_buckets[bucket] : nullptr;
}

_zvHashMap::Item* _zvHashMap::nextItem(const Item* item) const {
    // After the last item of a bucket, the walk goes on with the head of the next bucket that has
    // one.
    return item->next ? item->next : firstItemFrom(item->bucketHash % m_numBuckets + 1);
}

void _zvHashMap::hashTraverse(void (*visit)(const char* key, NonRefCountedObj* value)) const {
    for (Item* item = firstItem(); item; item = nextItem(item)) visit(item->key(), item->value);
}

bool _zvHashMap::toStringPairArray(ExtPtrArray& out) const {
    if (!isUsable()) return false;
    for (Item* item = firstItem(); item; item = nextItem(item)) {
        // Pairs appended so far stay in `out` when this stops.
        if (!item->value) return false;
        StringPair* pair = StringPair::createNewObject2(item->key(), item->text());
        if (!pair) return false;
        if (!out.appendPtr(pair)) {
            // The array didn't take the pair, so nobody else would delete it.
            ZelvaneObject::deleteObject(pair);
            return false;
        }
    }
    return true;
}

bool _zvHashMap::toParallelArrays(ExtPtrArraySb& keys, ExtPtrArraySb& values) const {
    if (!isUsable()) return false;
    for (Item* item = firstItem(); item; item = nextItem(item)) {
        if (!keys.appendString(item->key()) || !item->value || !values.appendString(item->text())) return false;
    }
    return true;
}

bool _zvHashMap::keysToStringTable(_zvStringTable& table) const {
    if (!isUsable()) return false;
    for (Item* item = firstItem(); item; item = nextItem(item)) {
        if (item->length && !table.appendStrToTable(false, item->key())) return false;
    }
    return true;
}

bool _zvHashMap::toXmlSb(XString& out) const {
    if (!isUsable() || m_numBuckets == 0) return false;
    // Built apart, so that `out` receives the document in one step at the end. Keys without a
    // value get an empty <v>, which reads back as an empty text.
    StringBuffer xml("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n");
    for (Item* item = firstItem(); item; item = nextItem(item)) {
        xml.append("<e><k>");
        xml.appendXmlNoCdata(item->key());
        xml.append("</k><v>");
        xml.appendXmlNoCdata(item->text());
        xml.append("</v></e>\r\n");
    }
    return xml.append("</hashtable>\r\n") && out.appendSbUtf8(xml);
}
