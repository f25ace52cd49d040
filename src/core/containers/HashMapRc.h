#pragma once

#include "core/containers/_zvHashMap.h"

class RefCountedObject;

// A hash map of shared objects that keeps one reference on each.
class HashMapRc : public ZelvaneObject {
  public:
    // These adopt the caller's reference; when they answer false, the caller keeps it.
    bool hashInsert(const char* key, RefCountedObject* object);
    bool hashInsertSb(const StringBuffer& key, RefCountedObject* object);
    // Adds no reference: the object is safe only while the map holds it.
    RefCountedObject* hashLookupSb(const StringBuffer& key) const;
    bool hashContains(const char* key) const { return m_holders.hashContains(key); }
    bool hashDeleteSb(const StringBuffer& key) { return m_holders.hashDeleteSb(key); }
    void hashClear() { m_holders.hashClear(); }
    int numObjectsContained() const { return m_holders.getNumEntries(); }

  private:
    _zvHashMap m_holders;  // of RefCountedObjectOwner
};
