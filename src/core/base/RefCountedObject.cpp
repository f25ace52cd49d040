/*
 * Counts references with atomic operations and deletes the object when a release brings the count
 * to 0. A marker is tested before each use of the count, and a mismatch is reported instead of
 * counted.
 */
#include "core/base/RefCountedObject.h"

#include "core/platform/Psdk.h"

RefCountedObject::~RefCountedObject() {
    // Deleting an object directly while references remain is reported here.
    if (m_refMarker == kAlive && m_refCount.load() == 0)
        m_refMarker = 0;
    else
        Psdk::badObjectFound(nullptr);
}

void RefCountedObject::incRefCount() {
    if (m_refMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    m_refCount.fetch_add(1, std::memory_order_relaxed);
}

int RefCountedObject::decRefCountBase(unsigned int n) {
    constexpr unsigned int kMostAtOnce = 10000;  // more is corruption, not a release
    if (m_refMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return 0;
    }
    int count = m_refCount.load(std::memory_order_acquire);
    // A release of 0 only reads the count.
    if (n == 0) return count;
    if (n > kMostAtOnce) {
        Psdk::badObjectFound(nullptr);
        return count;
    }
    int remaining;
    // A failed exchange reloads count, so the test for 0 and the subtraction are repeated with the
    // fresh value.
    do {
        if (count <= 0) {
            Psdk::badObjectFound(nullptr);
            return 0;
        }
        remaining = count - static_cast<int>(n);
        // Releasing 2 from a count of 1 ends at 0 and deletes.
        if (remaining < 0) remaining = 0;
    } while (!m_refCount.compare_exchange_weak(count, remaining, std::memory_order_acq_rel, std::memory_order_acquire));
    if (remaining == 0) delete this;
    return remaining;
}

int RefCountedObject::getRefCount() const {
    if (m_refMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return 0;
    }
    return m_refCount.load(std::memory_order_relaxed);
}
