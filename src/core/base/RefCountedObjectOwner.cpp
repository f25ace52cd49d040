/*
 * Wraps a reference that the caller already holds, without raising the count.
 */
#include "core/base/RefCountedObjectOwner.h"

#include <new>

RefCountedObjectOwner* RefCountedObjectOwner::createRcOwner(RefCountedObject* object) {
    auto* owner = new (std::nothrow) RefCountedObjectOwner;
    if (owner) owner->m_object = object;
    return owner;
}
