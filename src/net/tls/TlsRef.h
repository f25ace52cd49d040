/*
 * Keeps an object alive through its own reference count: constructing from a pointer or a copy
 * adds a reference, and the destructor gives it back.
 */
#pragma once

#include <utility>

// One reference to a RefCountedObject, or none.
template <class T>
class TlsRef {
  public:
    TlsRef(T* object = nullptr) : m_object(object) {
        if (m_object) m_object->incRefCount();
    }
    TlsRef(const TlsRef& other) : TlsRef(other.m_object) {}
    TlsRef& operator=(TlsRef other) {
        // The parameter holds its own reference and releases the old object on return, so
        // self-assignment works too.
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~TlsRef() {
        if (m_object) m_object->decRefCount();
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

  private:
    T* m_object;
};
