/*
 * Wraps one counted reference to a certificate, so that owning lists can share certificates
 * without copying them. References are taken in setX509 and given back there or in the destructor.
 */
#include "pki/x509/ZelvaneX509Holder.h"

#include <new>

#include "core/containers/ExtPtrArray.h"
#include "pki/x509/ZelvaneX509.h"

// The new certificate has a count of 0, so the holder becomes its only owner. If memory is short,
// m_x509 stays null.
ZelvaneX509Holder::ZelvaneX509Holder() { setX509(ZelvaneX509::createNewX509()); }
ZelvaneX509Holder::~ZelvaneX509Holder() {
    if (m_x509) m_x509->decRefCount();
}

void ZelvaneX509Holder::setX509(ZelvaneX509* x509) {
    if (!x509) return;
    // Counting up first matters when the same certificate is set again: the other order could
    // destroy it.
    x509->incRefCount();
    if (m_x509) m_x509->decRefCount();
    m_x509 = x509;
}

ZelvaneX509Holder* ZelvaneX509Holder::createFromX509(ZelvaneX509* x509) {
    return x509 ? new (std::nothrow) ZelvaneX509Holder(x509) : nullptr;
}

ZelvaneX509Holder* ZelvaneX509Holder::createFromDer(const unsigned char* data, unsigned int n, LogBase& log) {
    auto* holder = new (std::nothrow) ZelvaneX509Holder;
    if (holder && holder->m_x509 && holder->m_x509->loadX509DerAlt(data, n, nullptr, log)) return holder;
    deleteObject(holder);
    return nullptr;
}

bool ZelvaneX509Holder::appendNewX509Holder(ZelvaneX509* x509, ExtPtrArray& holders) {
    ZelvaneX509Holder* holder = createFromX509(x509);
    if (holder && holders.appendPtr(holder)) return true;
    deleteObject(holder);
    return false;
}

// The cast is unchecked, so the list must contain nothing but holders.
ZelvaneX509* ZelvaneX509Holder::getNthX509(const ExtPtrArray& holders, int index) {
    const auto* holder = static_cast<const ZelvaneX509Holder*>(holders.elementAt(index));
    return holder ? holder->m_x509 : nullptr;
}
