/*
 * Each shared object sits in a holder of its own, and m_holders owns the holders, so that deleting
 * a holder releases the list's reference. To hand a reference to the caller, or leave it there,
 * the code sets the holder's m_object to null before it deletes the holder. Holders that go with
 * their reference are first moved to a local object that outlives the lock.
 */
#include "core/containers/ExtPtrArrayRc.h"

#include <new>

#include "core/base/CritSecExitor.h"
#include "core/base/ObjectOwner.h"
#include "core/base/RefCountedObjectOwner.h"

ExtPtrArrayRc* ExtPtrArrayRc::createNewObject() { return new (std::nothrow) ExtPtrArrayRc; }

// Takes no lock itself: elementAt and replaceRefCountedAt call it with m_lock held.
RefCountedObjectOwner* ExtPtrArrayRc::holderAt(int i) const {
    return static_cast<RefCountedObjectOwner*>(m_holders.elementAt(i));
}

int ExtPtrArrayRc::getSize() const {
    CritSecExitor lock(m_lock);
    return m_holders.getSize();
}

bool ExtPtrArrayRc::appendRefCounted(RefCountedObject* object) {
    if (!object) return false;
    RefCountedObjectOwner* holder = RefCountedObjectOwner::createRcOwner(object);
    if (!holder) return false;
    {
        CritSecExitor lock(m_lock);
        if (m_holders.appendPtr(holder)) return true;
    }
    // The caller keeps its reference on failure, so the holder must let go of the object first.
    holder->m_object = nullptr;
    delete holder;
    return false;
}

RefCountedObject* ExtPtrArrayRc::elementAt(int i) const {
    CritSecExitor lock(m_lock);
    RefCountedObjectOwner* holder = holderAt(i);
    return holder ? holder->m_object : nullptr;
}

RefCountedObject* ExtPtrArrayRc::removeRefCountedAt(int i) {
    RefCountedObjectOwner* holder;
    {
        CritSecExitor lock(m_lock);
        holder = static_cast<RefCountedObjectOwner*>(m_holders.removeAt(i));
    }
    if (!holder) return nullptr;
    RefCountedObject* object = holder->m_object;
    holder->m_object = nullptr;
    delete holder;
    return object;
}

RefCountedObject* ExtPtrArrayRc::replaceRefCountedAt(int i, RefCountedObject* object) {
    ObjectOwner unplaced;  // releases the reference after the lock, when there is no place for the object
    CritSecExitor lock(m_lock);
    if (RefCountedObjectOwner* holder = holderAt(i)) {
        // The holder stays in its slot and only its pointer changes, so replacing an object needs
        // no memory.
        RefCountedObject* old = holder->m_object;
        holder->m_object = object;
        return old;
    }
    RefCountedObjectOwner* holder = RefCountedObjectOwner::createRcOwner(object);
    if (!m_holders.setAt(i, holder)) unplaced.m_object = holder;
    return nullptr;
}

bool ExtPtrArrayRc::transferTo(ExtPtrArrayRc& dest) {
    if (&dest == this) return true;
    // The two locks are never held together, so that two lists can be poured into each other.
    ExtPtrArray moving;
    // Whatever neither list takes in the end is deleted with `moving`, references included,
    // instead of leaking.
    moving.m_ownsObjects = true;
    {
        CritSecExitor lock(m_lock);
        moving.transferPtrs(m_holders);
    }
    {
        CritSecExitor lock(dest.m_lock);
        if (dest.m_holders.transferPtrs(moving)) return true;
    }
    CritSecExitor lock(m_lock);
    // The holders return to the end of this list, behind those that other threads have appended
    // meanwhile.
    m_holders.transferPtrs(moving);
    return false;
}

void ExtPtrArrayRc::trimNulls() {
    CritSecExitor lock(m_lock);
    m_holders.trimNulls();
}

void ExtPtrArrayRc::removeAllObjects() {
    ExtPtrArray released;
    released.m_ownsObjects = true;
    // Locked after `released` is declared, hence unlocked before its destructor deletes the
    // holders.
    CritSecExitor lock(m_lock);
    released.transferPtrs(m_holders);
}
