#include "core/containers/ExtPtrArray.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <utility>

#include "core/base/MemoryWatch.h"
#include "core/base/ZelvaneQSorter.h"
#include "core/platform/Psdk.h"

static bool isStorable(const ZelvaneObject* object) { return !object || object->isAlive(); }

ExtPtrArray::ExtPtrArray(int initialCapacity, int growBy) : m_growBy(growBy > 0 ? growBy : kDefaultStep) {
    int capacity = initialCapacity > 0 ? initialCapacity : kDefaultStep;
    m_slots = new (std::nothrow) ZelvaneObject* [static_cast<size_t>(capacity)] {};
    if (m_slots) m_capacity = capacity;
}

ExtPtrArray::~ExtPtrArray() {
    if (m_ownsObjects) removeAllObjects();
    delete[] block();
    m_slots = nullptr;
    m_count = m_capacity = m_growBy = m_numInFront = 0;
}

ExtPtrArray* ExtPtrArray::createNewObject() { return new (std::nothrow) ExtPtrArray; }

// Makes room for `extra` more elements. The step doubles with the capacity, so that appending takes constant time on
// average; large arrays grow by half.
bool ExtPtrArray::reserve(int extra) {
    constexpr int kLargeStep = 100000;
    int64_t needed = int64_t{m_count} + extra;
    if (needed <= m_capacity) return true;
    if (m_numInFront >= extra && m_numInFront >= m_count) {
        std::copy_n(m_slots, m_count, block());
        shiftStart(-m_numInFront);
        return true;
    }
    int64_t capacity = m_slots ? int64_t{m_capacity} + m_growBy : kDefaultStep;
    if (needed > capacity) capacity = needed + 1;
    if (capacity > INT_MAX) return false;

    auto** slots = MemoryWatch::noted(new (std::nothrow) ZelvaneObject* [static_cast<size_t>(capacity)] {});
    if (!slots) return false;
    std::copy_n(m_slots, m_count, slots);
    if (m_slots && m_growBy < kLargeStep)
        m_growBy = capacity < kLargeStep ? static_cast<int>(capacity) : kLargeStep;
    else if (m_growBy < capacity / 2)
        m_growBy = static_cast<int>(capacity / 2);
    delete[] block();
    m_numInFront = 0;
    m_slots = slots;
    m_capacity = static_cast<int>(capacity);
    return true;
}

// The first element's place is so many slots further on.
void ExtPtrArray::shiftStart(int n) {
    m_slots += n;
    m_numInFront += n;
    m_capacity -= n;
}

ZelvaneObject* ExtPtrArray::elementAt(int i) const {
    if (!isAlive() || i < 0 || i >= m_count) return nullptr;
    ZelvaneObject* object = m_slots[i];
    return isStorable(object) ? object : nullptr;
}

bool ExtPtrArray::appendPtr(ZelvaneObject* object) {
    if (!isStorable(object) || !reserve(1)) return false;
    m_slots[m_count++] = object;
    return true;
}

bool ExtPtrArray::insertAt(int i, ZelvaneObject* object) {
    if (!isStorable(object) || !reserve(1)) return false;
    if (i < 0) i = 0;
    if (i > m_count) i = m_count;
    memmove(m_slots + i + 1, m_slots + i, static_cast<size_t>(m_count - i) * sizeof *m_slots);
    m_slots[i] = object;
    ++m_count;
    return true;
}

bool ExtPtrArray::setAt(int i, ZelvaneObject* object) {
    if (i < 0 || !isStorable(object)) return false;
    while (i >= m_count) {
        if (!appendPtr(nullptr)) return false;
    }
    m_slots[i] = object;
    return true;
}

void ExtPtrArray::zeroAt(int i) {
    if (i >= 0 && i < m_count) m_slots[i] = nullptr;
}

ZelvaneObject* ExtPtrArray::removeAt(int i) {
    if (i < 0 || i >= m_count) return nullptr;
    ZelvaneObject* object = m_slots[i];
    --m_count;
    if (i < m_count / 2) {
        memmove(m_slots + 1, m_slots, static_cast<size_t>(i) * sizeof *m_slots);
        shiftStart(1);
    } else {
        memmove(m_slots + i, m_slots + i + 1, static_cast<size_t>(m_count - i) * sizeof *m_slots);
    }
    if (isStorable(object)) return object;
    Psdk::badObjectFound(nullptr);
    return nullptr;
}

void ExtPtrArray::discardFirstN(int n) {
    if (n <= 0) return;
    if (n > m_count) n = m_count;
    m_count -= n;
    shiftStart(n);
}

bool ExtPtrArray::swap(int i, int j) {
    if (i < 0 || j < 0 || i >= m_count || j >= m_count) return false;
    std::swap(m_slots[i], m_slots[j]);
    return true;
}

bool ExtPtrArray::movePtr(int from, int to) {
    if (to < 0) to = m_count - 1;
    if (from < 0 || from >= m_count || to >= m_count) return false;
    if (from == to) return true;
    ZelvaneObject* object = removeAt(from);
    return object && insertAt(to, object);
}

void ExtPtrArray::trimNulls() {
    while (m_count > 0 && !m_slots[m_count - 1]) --m_count;
}

void ExtPtrArray::removeAllObjects() {
    if (!m_noDelete) {
        for (int i = 0; i < m_count; ++i) {
            ZelvaneObject* object = m_slots[i];
            m_slots[i] = nullptr;
            ZelvaneObject::deleteObject(object);
        }
    }
    m_count = 0;
}

bool ExtPtrArray::transferPtrs(ExtPtrArray& src) {
    if (&src == this) return true;
    ZelvaneObject** incoming = src.m_slots;
    if (m_count == 0) {
        // An empty array takes the storage as it is, which can't fail.
        std::swap(m_slots, src.m_slots);
        std::swap(m_capacity, src.m_capacity);
        std::swap(m_growBy, src.m_growBy);
        std::swap(m_numInFront, src.m_numInFront);
    } else if (!reserve(src.m_count)) {
        return false;
    }
    for (int i = 0; i < src.m_count; ++i) {
        ZelvaneObject* object = incoming[i];
        if (object && object->isAlive()) m_slots[m_count++] = object;
    }
    m_noDelete = src.m_noDelete;
    src.m_count = 0;
    return true;
}

void ExtPtrArray::copyTo(ZelvaneObject** dst) const {
    if (dst && m_count) memcpy(dst, m_slots, static_cast<size_t>(m_count) * sizeof *m_slots);
}

void ExtPtrArray::sortExtArray(int how, ZelvaneQSorter& sorter) { zv_qsort(m_slots, m_count, how, sorter); }
