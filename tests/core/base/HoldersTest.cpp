/*
 * Puts objects, text, flags and bytes into the small holders and looks at reference counts and
 * flags before and after their scopes end. The weak link is tried with a second thread that has to
 * wait for its user. The sorter is run on arrays of awkward shapes while its comparisons are
 * counted.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "core/base/_zvUnownedData.h"
#include "core/base/_zvWeakPtr.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/base/ResetToFalse.h"
#include "core/base/UseCountedObject.h"
#include "core/base/Utf8StringOwner.h"
#include "core/base/ZelvaneQSorter.h"
#include "core/buffers/rcDataBuffer.h"
#include "core/streams/OutputOwner.h"
#include "core/strings/StringBuffer.h"

namespace {

// The constructor adds a reference and gives it back with the scope, so the count goes from 1 to 2
// and back. createRcOwner takes over a reference the caller already has: the count stays at 2 and
// falls to 1 when the owner is deleted.
TEST(Holders, WhoTakesAReference) {
    auto* object = new RefCountedObject;
    object->incRefCount();
    {
        RefCountedObjectOwner own(object);
        EXPECT_EQ(object->getRefCount(), 2);
    }
    object->incRefCount();
    RefCountedObjectOwner* adopted = RefCountedObjectOwner::createRcOwner(object);
    EXPECT_EQ(object->getRefCount(), 2);
    ZelvaneObject::deleteObject(adopted);
    EXPECT_EQ(object->getRefCount(), 1);
    object->decRefCount();
}

TEST(Holders, TextIsTakenOrCopied) {
    StringBuffer source("first");
    Utf8StringOwner owner;
    owner.takeUtf8String(source);
    EXPECT_EQ(source.getSize(), 0u);
    // A source whose text was taken stays usable, and the later copy replaces the text in the
    // owner.
    source.append("second");
    owner.copyUtf8String(source);
    EXPECT_STREQ(owner.m_text, "second");
    EXPECT_EQ(source.getSize(), 6u);
}

TEST(Holders, EndWithTheirScope) {
    struct Output : _zvOutput {
        explicit Output(bool& isThere) : m_isThere(isThere) {}
        // Sets the caller's flag when it is made, not only back to false when it ends, so the flag
        // tells whether this output is alive.
        ResetToFalse m_isThere;
    };
    const unsigned char bytes[] = "abc";
    auto* shared = new rcDataBuffer;
    shared->incRefCount();
    bool isThere = false;
    {
        const RefCountedObjectOwner reader(shared);
        // Deletes its object at the end of the scope, which is what clears the flag.
        OutputOwner writer;
        writer.m_object = new Output(isThere);
        EXPECT_TRUE(isThere);
        const _zvUnownedData view(bytes, 3);
        EXPECT_TRUE(shared->m_bytes.append(view.m_data, view.m_length));
    }
    EXPECT_FALSE(isThere);
    EXPECT_TRUE(shared->m_bytes.equals2(bytes, 3));
    EXPECT_EQ(shared->decRefCount(), 0);
}

// While the pointer is locked, the other thread must hang in setPointer and cannot reach its
// assignment. So target stays 0 during the pause, and the 2 is written after the 1.
TEST(WeakPtr, ClearingWaitsForItsUser) {
    int target = 0;
    _zvWeakPtr* link = _zvWeakPtr::createNewObject(&target);
    ASSERT_EQ(link->lockPointer(), &target);
    std::thread owner([&] {
        link->setPointer(nullptr);
        target = 2;
    });
    // Gives a setPointer that does not wait the time to show itself. If the thread starts later
    // than this, the checks still hold.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(target, 0);
    target = 1;
    link->unlockPointer();
    owner.join();
    EXPECT_EQ(target, 2);
    // A null result comes without the lock, so there is nothing to unlock after it.
    EXPECT_EQ(link->lockPointer(), nullptr);
    std::thread([&] { link->setPointer(nullptr); }).join();  // the lock is free
    EXPECT_EQ(link->decRefCount(), 0);
}

struct IntSorter : ZelvaneQSorter {
    int qsortCompare(int how, const void* a, const void* b) override {
        ++m_comparisons;
        int x = *static_cast<const int*>(a), y = *static_cast<const int*>(b);
        // In the order 3 each of two elements is greater than the other, whichever way round they
        // are compared.
        return how == 3 ? 1 : (x > y) - (x < y);
    }
    int64_t m_comparisons = 0;
};

TEST(Sort, EveryShapeInBoundedTime) {
    // In turn: rising, falling, only three different values, scattered, and one whose middle
    // element already parts the smaller values from the larger ones, with both halves shuffled.
    std::vector<std::vector<int>> shapes(5);
    for (int i = 0; i < 100000; ++i) {
        shapes[0].push_back(i);
        shapes[1].push_back(-i);
        shapes[2].push_back(i % 3);
        // The product wraps around as an unsigned number, and the shift by one bit makes it fit a
        // non-negative int.
        shapes[3].push_back(static_cast<int>(static_cast<unsigned>(i) * 2654435761u >> 1));
        shapes[4].push_back(i < 50000 ? (i * 7919) % 50000 : i == 50000 ? 50000 : 50001 + (i * 7919) % 50000);
    }
    for (int n = 0; n < 9; ++n) shapes.emplace_back(shapes[3].begin(), shapes[3].begin() + n);
    for (auto& values : shapes) {
        std::vector<int> expected = values;
        std::sort(expected.begin(), expected.end());
        IntSorter sorter;
        zv_qsort(values.data(), static_cast<int>(values.size()), 1, sorter);
        EXPECT_EQ(values, expected);
        // Sorting 100000 values takes about 100000 * 16.6 = 1.7 million comparisons, so the limit
        // lies close above that. Quadratic work would need billions.
        EXPECT_LE(sorter.m_comparisons, 2000000);
        EXPECT_TRUE(values.size() >= 2 || sorter.m_comparisons == 0);
        // No order is checked here, as there is none: the call only has to come to an end.
        zv_qsort(values.data(), static_cast<int>(values.size()), 3, sorter);  // contradicts itself
    }
}

}  // namespace
