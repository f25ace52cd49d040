/*
 * Allocates and deletes the library's root objects, and numbers those that carry an id. The
 * nothrow form of new passes its result through MemoryWatch, while the plain form throws on
 * failure.
 */
#include "core/base/ZelvaneObject.h"

#include <atomic>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/base/NonRefCountedObj.h"
#include "core/base/ZelvaneObjectWithId.h"
#include "core/platform/Psdk.h"

void* ZelvaneObject::operator new(std::size_t size) { return ::operator new(size); }
void* ZelvaneObject::operator new(std::size_t size, const std::nothrow_t& tag) noexcept {
    return MemoryWatch::noted(::operator new(size, tag));
}
void ZelvaneObject::operator delete(void* object) { ::operator delete(object); }

void ZelvaneObject::deleteObject(ZelvaneObject* object) {
    if (!object) return;
    // Must precede the delete, which calls the destructor through the object's virtual table.
    if (!object->isAlive()) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    delete object;
}

NonRefCountedObj* NonRefCountedObj::_createNewNRF() { return new (std::nothrow) NonRefCountedObj; }

static std::atomic<uint64_t> nextObjectId{100};

ZelvaneObjectWithId::ZelvaneObjectWithId() : m_objectId(nextObjectId.fetch_add(1, std::memory_order_relaxed)) {
    // Keeps 0 for destroyed objects, should the counter ever wrap.
    if (m_objectId == 0) m_objectId = 1;
}

ZelvaneObjectWithId::~ZelvaneObjectWithId() { m_objectId = 0; }
