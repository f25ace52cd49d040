#include <gtest/gtest.h>

#include <thread>

#include "core/base/ZelvaneInt.h"
#include "core/containers/_zvQueue.h"

namespace {

TEST(Queue, FirstInFirstOut) {
    ZelvaneInt a, b;
    _zvQueue queue;
    queue.push(&a);
    queue.push(nullptr);
    queue.push(&b);
    EXPECT_EQ(queue.queueSize(), 3);
    EXPECT_EQ(queue.peek(), &a);
    EXPECT_EQ(queue.pop(), &a);
    EXPECT_EQ(queue.pop(), nullptr);
    queue.discard();
    EXPECT_FALSE(queue.hasObjects());
    EXPECT_EQ(queue.pop(), nullptr);
    queue.push(&b);
    EXPECT_EQ(queue.pop(), &b);
    queue.push(&a);  // stays, and isn't deleted
}

TEST(Queue, TwoThreads) {
    constexpr int kMany = 20000;
    _zvQueue queue;
    queue.makeThreadSafe();
    std::thread producer([&] {
        for (int i = 0; i < kMany; ++i) queue.push(new ZelvaneInt(i));
    });
    for (int next = 0; next < kMany;) {
        if (!queue.hasObjects()) continue;
        auto* object = static_cast<ZelvaneInt*>(queue.pop());
        ASSERT_EQ(object->m_value, next++);
        delete object;
    }
    producer.join();
}

}  // namespace
