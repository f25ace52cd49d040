/*
 * Checks the string-keyed hash maps: keys with and without values, the order in which they are
 * listed, and the XML form. Random edits are compared with std::map, and a large set of colliding
 * keys tests the cost of lookups. HashMapRc differs in holding counted references, so its test
 * follows the count of one object.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "core/base/RefCountedObject.h"
#include "core/base/ZelvaneInt.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/_zvStringTable.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/HashMapRc.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

namespace {

// Lists the entries in the map's own order, which makes that order part of what a test compares.
// The arrays own the strings they receive and delete them here.
std::string keysOf(const _zvHashMap& map) {
    ExtPtrArraySb keys, values;
    keys.m_ownsObjects = values.m_ownsObjects = true;
    EXPECT_TRUE(map.toParallelArrays(keys, values));
    std::string out;
    for (int i = 0; i < keys.getSize(); ++i) out += std::string(keys.strAt(i)) + "=" + values.strAt(i) + " ";
    return out;
}

TEST(HashMap, KeysWithAndWithoutValues) {
    _zvHashMap map;
    StringBuffer out("old");
    // A key without a value is contained, but looking up its string fails and empties the output.
    // Inserting the key again gives it a value and doesn't add an entry.
    EXPECT_TRUE(map.hashAddKey("k"));
    EXPECT_TRUE(map.hashContains("k"));
    EXPECT_FALSE(map.hashContains("K"));
    EXPECT_FALSE(map.hashLookupString("k", out));
    EXPECT_EQ(out.getSize(), 0u);
    EXPECT_TRUE(map.hashInsertString("k", "1"));
    EXPECT_TRUE(map.hashInsertString("k", "2"));
    EXPECT_TRUE(map.hashLookupString("k", out));
    EXPECT_STREQ(out.getString(), "2");
    EXPECT_EQ(map.getNumEntries(), 1);
    // Without a value, hashInsert refuses. A null key is treated as the empty one, which is why it
    // is found after "" was inserted.
    EXPECT_FALSE(map.hashInsert(nullptr, nullptr));
    EXPECT_TRUE(map.hashInsertString("", "empty"));
    EXPECT_TRUE(map.hashContains(nullptr));
    EXPECT_TRUE(map.hashDelete("k"));
    EXPECT_FALSE(map.hashDelete("k"));

    // A negative number of buckets gives a map that refuses additions and finds nothing, but can
    // still be called.
    _zvHashMap none(-1);
    EXPECT_FALSE(none.hashAddKey("k"));
    EXPECT_FALSE(none.hashContains("k"));
}

TEST(HashMap, OrderIsByBucketThenNewestFirst) {
    _zvHashMap map;
    // Entries are listed by bucket, so these numbers fix the order: 9 comes before 410 although
    // "a" was inserted later.
    EXPECT_EQ(map.hashFunc("a"), 9u);
    EXPECT_EQ(map.hashFunc("\xE9"), 410u);
    // "bA" falls into the bucket of "ab".
    for (const char* key : {"\xE9", "ab", "a", "bA"}) map.hashInsertString(key, "1");
    // Replacing a value keeps the entry's place. The newer bA therefore still stands before ab in
    // their shared bucket.
    map.hashInsertString("ab", "2");
    EXPECT_EQ(keysOf(map), "a=1 bA=1 ab=2 \xE9=1 ");
}

TEST(HashMap, KeysWithoutTheEmptyOne) {
    _zvHashMap map;
    _zvStringTable keys;
    for (const char* key : {"b", "", "a"}) map.hashAddKey(key);
    EXPECT_TRUE(map.keysToStringTable(keys));
    EXPECT_EQ(keys.numStrings(), 2u);
}

TEST(HashMap, Xml) {
    _zvHashMap map;
    map.hashInsertString("\xC3\xA4 & b", "<1>");
    map.hashAddKey("a");
    XString out;
    EXPECT_TRUE(map.toXmlSb(out));
    EXPECT_STREQ(out.getUtf8(),
                 "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n"
                 "<e><k>\xC3\xA4 &amp; b</k><v>&lt;1&gt;</v></e>\r\n"
                 "<e><k>a</k><v></v></e>\r\n</hashtable>\r\n");
}

// Against a plain map, through growth of the index and many removals, with keys that share few buckets.
TEST(HashMap, AgreesWithAPlainMap) {
    // One bucket puts all keys into a single chain, while 5000 gives more buckets than there are
    // different keys.
    for (int numBuckets : {1, 5000}) {
        _zvHashMap map(numBuckets);
        std::map<std::string, int> expected;
        std::mt19937 random(1);
        for (int i = 0; i < 60000; ++i) {
            std::string key = std::to_string(random() % 4000);
            if (random() % 3) {
                // The value is left to the map, also when a later insertion or removal of the key
                // drops it.
                EXPECT_TRUE(map.hashInsert(key.c_str(), new ZelvaneInt(i)));
                expected[key] = i;
            } else {
                EXPECT_EQ(map.hashDelete(key.c_str()), expected.erase(key) == 1);
            }
        }
        EXPECT_EQ(map.getNumEntries(), static_cast<int>(expected.size()));
        for (int i = 0; i < 4000; ++i) {
            std::string key = std::to_string(i);
            auto* value = static_cast<ZelvaneInt*>(map.hashLookup(key.c_str()));
            auto found = expected.find(key);
            ASSERT_EQ(value != nullptr, found != expected.end()) << key;
            ASSERT_TRUE(!value || value->m_value == found->second) << key;
        }
    }
}

// Pairs of "ab" and "bA" hash alike, so all these keys share one bucket.
TEST(HashMap, CollidingKeysStayFast) {
    _zvHashMap map;
    std::string key;
    for (int i = 0; i < 1 << 17; ++i) {
        key.clear();
        // The bits of i choose the pairs, so the 131072 keys are all different. If each insertion
        // walked the whole bucket, that would take more than eight billion comparisons.
        for (int bit = 0; bit < 17; ++bit) key += i >> bit & 1 ? "ab" : "bA";
        map.hashAddKey(key.c_str());
    }
    EXPECT_EQ(map.getNumEntries(), 1 << 17);
    EXPECT_TRUE(map.hashContains(key.c_str()));
}

TEST(HashMapRc, KeepsOneReferenceEach) {
    auto* object = new RefCountedObject;
    object->incRefCount();
    object->incRefCount();
    object->incRefCount();
    HashMapRc map;
    // Each insertion takes over one of the three references. The second replaces the same object
    // under the same key, so the map releases the one it held and 2 remain: its own and the
    // test's.
    EXPECT_TRUE(map.hashInsert("a", object));
    EXPECT_TRUE(map.hashInsert("a", object));
    EXPECT_EQ(object->getRefCount(), 2);
    EXPECT_EQ(map.hashLookupSb("a"), object);
    EXPECT_FALSE(map.hashInsert("b", nullptr));
    map.hashClear();
    EXPECT_EQ(map.numObjectsContained(), 0);
    EXPECT_EQ(object->getRefCount(), 1);
    object->decRefCount();
}

}  // namespace
