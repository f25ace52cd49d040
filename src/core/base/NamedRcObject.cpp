#include "core/base/NamedRcObject.h"

#include <new>

#include "core/base/RefCountedObject.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

NamedRcObject::NamedRcObject(const char* name, RefCountedObject* object)
    : m_name(name ? StringBuffer::createNewSB(name) : nullptr) {
    replaceObject(object);
}

NamedRcObject::~NamedRcObject() {
    replaceObject(nullptr);
    StringBuffer::deleteSb(m_name);
}

NamedRcObject* NamedRcObject::createNewObject(const char* name, RefCountedObject* object) {
    return new (std::nothrow) NamedRcObject(name, object);
}

void NamedRcObject::replaceObject(RefCountedObject* object) {
    if (object == m_object) return;
    if (object) object->incRefCount();  // first: the old object may hold the new one's last reference
    RefCountedObject* previous = m_object;
    m_object = object;
    if (previous) previous->decRefCount();
}

RefCountedObject* NamedRcObject::extractObject() {
    RefCountedObject* object = m_object;
    m_object = nullptr;
    return object;
}

const char* NamedRcObject::getName_careful() const { return m_name ? m_name->getString() : ""; }

NamedRcObject* NamedRcObject::findNamedRcObject(const ExtPtrArray& list, const char* name) {
    if (!name) return nullptr;
    for (int i = 0; i < list.getSize(); ++i) {
        auto* holder = static_cast<NamedRcObject*>(list.elementAt(i));
        if (holder && holder->m_name && holder->m_name->equals(name)) return holder;
    }
    return nullptr;
}
