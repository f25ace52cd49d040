#include <gtest/gtest.h>
#include <pthread.h>

#include <cstring>

#include "support/OwnStack.h"

#ifdef __SANITIZE_THREAD__
static constexpr size_t kSanitizersOwn = 1 << 20;  // it keeps its data for a thread on the stack
#else
static constexpr size_t kSanitizersOwn = 0;
#endif
static constexpr size_t kStackSize = kSanitizersOwn + (1 << 18);
alignas(4096) static unsigned char stack[kStackSize];

static void* run(void* work) {
    (*static_cast<const std::function<void()>*>(work))();
    return nullptr;
}

void runOnOwnStack(const std::function<void()>& work) {
    memset(stack, 0, kStackSize);
    pthread_attr_t attributes;
    pthread_t thread;
    pthread_attr_init(&attributes);
    ASSERT_EQ(0, pthread_attr_setstack(&attributes, stack, kStackSize));
    ASSERT_EQ(0, pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&work)));
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

bool isOnOwnStack(const void* secret, size_t n) {
    const unsigned char* p = static_cast<const unsigned char*>(secret);
    for (size_t at = 0; at + 8 <= n; at += 4) {
        if (memmem(stack, kStackSize, p + at, 8)) return true;
    }
    return false;
}
