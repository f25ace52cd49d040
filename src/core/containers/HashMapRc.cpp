/*
 * Wraps each object in a holder that carries the map's reference, and stores the holder under the
 * key; lookups unwrap it again.
 */
#include "core/containers/HashMapRc.h"

#include "core/base/RefCountedObjectOwner.h"
#include "core/strings/StringBuffer.h"

bool HashMapRc::hashInsertSb(const StringBuffer& key, RefCountedObject* object) {
    return hashInsert(key.getString(), object);
}

bool HashMapRc::hashInsert(const char* key, RefCountedObject* object) {
    RefCountedObjectOwner* holder = key && object ? RefCountedObjectOwner::createRcOwner(object) : nullptr;
    if (!holder) return false;
    if (m_holders.hashInsert(key, holder)) return true;
    // The caller keeps its reference on failure, so the holder must not release it when deleted.
    holder->m_object = nullptr;
    delete holder;
    return false;
}

RefCountedObject* HashMapRc::hashLookupSb(const StringBuffer& key) const {
    auto* holder = static_cast<RefCountedObjectOwner*>(m_holders.hashLookupSb(key));
    return holder ? holder->m_object : nullptr;
}
