/*
 * Checks the growable arrays of pointers, strings, counted objects and integers. Much of it
 * concerns ownership: who deletes an element depends on flags of the array, and removing or
 * transferring an element moves that duty. The shown helpers turn an array into text, so that a
 * whole state can be compared at once. One test compares random edits with a vector, and another
 * lets two threads move elements between the same two lists.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "core/base/RefCountedObject.h"
#include "core/base/ZelvaneInt.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/ExtPtrArrayXs.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

namespace {

// Number of Tracked objects now alive. It outlives a single test, so a test that uses it sets it
// to zero first.
int alive = 0;
struct Tracked : ZelvaneInt {
    explicit Tracked(int value) : ZelvaneInt(value) { ++alive; }
    ~Tracked() override { --alive; }
};

// The values in order, "-" for null: "12-".
std::string shown(const ExtPtrArray& array) {
    // The cast is unchecked, so the array may hold nothing but ZelvaneInt objects and nulls.
    std::string out;
    for (int i = 0; i < array.getSize(); ++i) {
        auto* element = static_cast<ZelvaneInt*>(array.elementAt(i));
        out += element ? std::to_string(element->m_value) : "-";
    }
    return out;
}

TEST(PtrArray, PositionsAndClamping) {
    ExtPtrArray array;
    array.m_ownsObjects = true;
    for (int i = 0; i < 3; ++i) array.appendPtr(new ZelvaneInt(i));
    // Positions outside the array are clamped: 100 appends and -4 inserts at the front, which
    // gives 90123.
    array.insertAt(100, new ZelvaneInt(3));
    array.insertAt(-4, new ZelvaneInt(9));
    EXPECT_EQ(shown(array), "90123");
    // A target of -1 means the end. Other positions must exist, so moving to 5 in an array of five
    // fails below.
    EXPECT_TRUE(array.movePtr(0, -1));
    EXPECT_EQ(shown(array), "01239");
    EXPECT_TRUE(array.movePtr(3, 1));
    EXPECT_FALSE(array.movePtr(0, 5));
    EXPECT_TRUE(array.swap(0, 4));
    EXPECT_EQ(shown(array), "93120");
    // Removing hands the object to the caller even though the array owns its elements, hence the
    // delete. 93120 becomes 9120 here and 912 after the pop.
    delete array.removeAt(1);
    delete array.pop();
    EXPECT_EQ(array.removeAt(3), nullptr);
    // Writing past the end fills the gap with nulls, whereas a negative position is refused.
    array.setAt(5, new ZelvaneInt(7));
    EXPECT_EQ(shown(array), "912--7");
    EXPECT_FALSE(array.setAt(-1, nullptr));
    delete array.pop();
    array.trimNulls();
    EXPECT_EQ(shown(array), "912");
    EXPECT_EQ(array.elementAt(3), nullptr);
    EXPECT_EQ(array.elementAt(-1), nullptr);
}

TEST(PtrArray, RemovalsFromEitherEndAndBetween) {
    ExtPtrArray array, taker;
    std::vector<ZelvaneInt*> expected;
    // The assertions in here leave only the lambda when they fail, not the test around it.
    const auto check = [&](const ExtPtrArray& list) {
        ASSERT_EQ(list.getSize(), static_cast<int>(expected.size()));
        for (int i = 0; i < list.getSize(); ++i) ASSERT_EQ(list.elementAt(i), expected[static_cast<size_t>(i)]) << i;
    };
    taker.m_ownsObjects = true;
    unsigned int random = 1;
    for (int step = 0; step < 3000; ++step) {
        random = random * 1664525 + 1013904223;
        const size_t size = expected.size(), at = size ? (random >> 8) % size : 0;
        // The top bit chooses between inserting and removing; an empty array always gets an
        // insertion, as there is nothing to remove.
        if (size == 0 || random >> 31) {
            auto* object = new ZelvaneInt(step);
            ASSERT_TRUE(array.insertAt(static_cast<int>(at), object));
            expected.insert(expected.begin() + static_cast<ptrdiff_t>(at), object);
        } else {
            ZelvaneObject* const removed = array.removeAt(static_cast<int>(at));
            ASSERT_EQ(removed, expected[at]);
            delete removed;
            expected.erase(expected.begin() + static_cast<ptrdiff_t>(at));
        }
        check(array);
    }
    // This array doesn't own its elements, which is why removed ones are deleted by hand above.
    // The taker does, so it deletes what is left. The emptied array stays usable.
    taker.transferPtrs(array);
    check(taker);
    array.appendPtr(nullptr);
    EXPECT_EQ(array.getSize(), 1);
}

// Each append to a full array doubles its capacity, from 5 to 40. Nulls are counted like other
// elements, so no objects are needed.
TEST(PtrArray, Growth) {
    ExtPtrArray array;
    for (int capacity : {5, 10, 20, 40}) {
        array.appendPtr(nullptr);
        EXPECT_EQ(array.getCapacity(), capacity);
        while (array.getSize() < capacity) array.appendPtr(nullptr);
    }
    EXPECT_EQ(ExtPtrArray(0, -3).getCapacity(), 5);
}

TEST(PtrArray, DeletesOnlyWhatItOwns) {
    alive = 0;
    Tracked kept(1);
    {
        ExtPtrArray plain, owning, spared;
        // m_noDelete overrides m_ownsObjects. Both spared and plain point to an object on the
        // stack, which neither may delete.
        owning.m_ownsObjects = spared.m_ownsObjects = spared.m_noDelete = true;
        plain.appendPtr(&kept);
        spared.appendPtr(&kept);
        owning.appendPtr(new Tracked(2));
        owning.appendPtr(nullptr);
        owning.appendPtr(new Tracked(3));
        ExtPtrArray target;
        target.appendPtr(new Tracked(4));
        // Transferring drops nulls, appends the rest and empties the source. The target owns
        // nothing, so the three objects have to go back to owning, or they would leak when the
        // block ends.
        EXPECT_TRUE(target.transferPtrs(owning));
        EXPECT_EQ(shown(target), "423");
        EXPECT_EQ(owning.getSize(), 0);
        EXPECT_TRUE(owning.transferPtrs(target));
        EXPECT_EQ(shown(owning), "423");
    }
    // Only kept is left: 4, 2 and 3 were deleted once each by owning.
    EXPECT_EQ(alive, 1);
}

TEST(PtrArray, RefusesDeadObjects) {
    alignas(ZelvaneInt) unsigned char memory[sizeof(ZelvaneInt)];
    // The storage outlives the object, so the pointer still leads to memory of this function, but
    // what it points to has been destroyed. The array must refuse it, and the failed setAt mustn't
    // leave it longer.
    auto* dead = new (memory) ZelvaneInt;
    dead->~ZelvaneInt();
    ExtPtrArray array;
    EXPECT_FALSE(array.appendPtr(dead));
    EXPECT_FALSE(array.insertAt(0, dead));
    EXPECT_FALSE(array.setAt(3, dead));
    EXPECT_EQ(array.getSize(), 0);
}

TEST(SbArray, FindsAndSorts) {
    ExtPtrArraySb array;
    array.m_ownsObjects = true;
    for (const char* text : {"b", "Apple", "\xC3\xA4", "a*c"}) array.appendString(text);
    EXPECT_TRUE(array.containsString("apple", true));
    EXPECT_FALSE(array.containsString("apple"));
    EXPECT_FALSE(array.containsString("Appl"));
    EXPECT_TRUE(array.containsSubString("PPL", true));
    EXPECT_TRUE(zvMatchesAny("abc", array, true));
    // Sorts downwards by bytes, so C3 comes first and the capital A last, after both lowercase
    // letters.
    array.sortSb(false);
    EXPECT_STREQ(array.strAt(0), "\xC3\xA4");
    EXPECT_STREQ(array.strAt(3), "Apple");
    StringBuffer out("old");
    // A failed lookup empties the output, so no old text can pass for a result.
    EXPECT_FALSE(array.getStringSb(4, out));
    EXPECT_EQ(out.getSize(), 0u);
}

TEST(SbArray, DelimitedTextAndBack) {
    ExtPtrArraySb array;
    array.appendString("a");
    array.appendSb(nullptr);
    array.appendString("\xC3\xA4");
    XString out("old");
    // A null adds neither text nor a separator, and the old content of out is replaced. Popping
    // does count the null: it succeeds with an empty string, and only an empty array gives false.
    array.toDelimitedString(",", out);
    EXPECT_STREQ(out.getUtf8(), "a,\xC3\xA4");
    EXPECT_TRUE(array.popX(out));
    EXPECT_STREQ(out.getUtf8(), "\xC3\xA4");
    EXPECT_TRUE(array.popX(out));
    EXPECT_TRUE(out.isEmpty());
    array.removeAllSbs();
    EXPECT_FALSE(array.popX(out));
}

TEST(XsArray, FindsByUtf8) {
    XString element("\xC3\x84pfel");
    ExtPtrArrayXs array;
    array.appendPtr(nullptr);
    // The element lives on the stack, so the array must not be made its owner. The null before it
    // has to be skipped by the search.
    array.appendPtr(&element);
    EXPECT_TRUE(array.containsString("\xC3\x84PFEL", true));
    EXPECT_FALSE(array.containsString("\xC3\xA4pfel", false));
}

struct Shared : RefCountedObject {
    // A new object starts with one reference, which belongs to whoever created it.
    Shared() { incRefCount(); }
};

TEST(RcArray, KeepsOneReferenceEach) {
    ExtPtrArrayRc array;
    auto* object = new Shared;
    object->incRefCount();
    // Appending takes over the caller's reference without adding one, so of the two that exist,
    // one is now the array's and one the test's.
    EXPECT_TRUE(array.appendRefCounted(object));
    EXPECT_EQ(object->getRefCount(), 2);
    auto* second = new Shared;
    // The replaced object comes back together with its reference, so the test holds both again and
    // can give one away in the next line. That line also grows the array to 3, with a null at 1.
    EXPECT_EQ(array.replaceRefCountedAt(0, second), object);
    EXPECT_EQ(array.replaceRefCountedAt(2, object), nullptr);
    EXPECT_EQ(array.getSize(), 3);
    EXPECT_EQ(array.elementAt(1), nullptr);
    ExtPtrArrayRc other;
    // The null isn't transferred, so two elements arrive. Removing one returns its reference to
    // the test, while removeAllObjects releases those that the array still holds.
    EXPECT_TRUE(array.transferTo(other));
    EXPECT_EQ(other.getSize(), 2);
    EXPECT_EQ(other.removeRefCountedAt(0), second);
    EXPECT_EQ(second->decRefCount(), 0);
    other.removeAllObjects();
    EXPECT_EQ(object->getRefCount(), 1);
    object->decRefCount();
}

// The two threads transfer in opposite directions. If each locked its own source and then waited
// for the other list, both could wait forever. The final count shows that no element was lost or
// doubled: 2 times 2000.
TEST(RcArray, ThreadsPourListsIntoEachOther) {
    ExtPtrArrayRc a, b;
    a.makeThreadSafe();
    b.makeThreadSafe();
    auto work = [](ExtPtrArrayRc& from, ExtPtrArrayRc& to) {
        for (int i = 0; i < 2000; ++i) {
            from.appendRefCounted(new Shared);
            from.transferTo(to);
        }
    };
    std::thread one(work, std::ref(a), std::ref(b)), two(work, std::ref(b), std::ref(a));
    one.join();
    two.join();
    EXPECT_EQ(a.getSize() + b.getSize(), 4000);
}

std::string shown(const ExtIntArray& array) {
    std::string out;
    for (int i = 0; i < array.getSize(); ++i) out += std::to_string(array.elementAt(i)) + ' ';
    return out;
}

TEST(IntArray, Edits) {
    ExtIntArray array;
    // Writing at 3 fills the gap with zeros: 0 0 0 7. Position 99 is clamped to the end, 5 goes in
    // at 1, and the first value drops to -2.
    EXPECT_TRUE(array.setAt(3, 7));
    EXPECT_TRUE(array.insertAt(99, 8));
    EXPECT_TRUE(array.insertAt(1, 5));
    EXPECT_TRUE(array.addToValue(0, -2));
    EXPECT_FALSE(array.setAt(-1, 1));
    EXPECT_EQ(shown(array), "-2 5 0 0 7 8 ");
    EXPECT_EQ(array.numGreaterThan(0), 3);
    // Looks for the value 0 from position 3 on, and that position itself counts. removeVal then
    // takes out both zeros, not just the first.
    EXPECT_EQ(array.findNext(0, 3), 3);
    array.removeVal(0);
    array.deleteAt(0);
    EXPECT_EQ(array.pop(), 8);
    EXPECT_EQ(shown(array), "5 7 ");
    while (array.getSize() < 50) array.append(0);
    EXPECT_EQ(array.getExtendSize(), 50);
    array.append(0);
    EXPECT_EQ(array.getExtendSize(), 100);
}

TEST(IntArray, DelimitedText) {
    ExtIntArray array;
    // A space before a number is skipped, text that is no number counts as 0, and nothing is added
    // after the closing comma.
    array.loadDelimited("12,-3, 4,x,", ',');
    EXPECT_EQ(shown(array), "12 -3 4 0 ");
    StringBuffer out;
    array.toDelimited(out, ';');
    EXPECT_STREQ(out.getString(), "12;-3;4;0");
}

}  // namespace
