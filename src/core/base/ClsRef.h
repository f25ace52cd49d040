#pragma once

#include <cstddef>
#include <utility>

// Owns one reference to a counted object, or none. It adopts the reference that it is given; a copy takes one of its
// own.
template <class Counted>
class ClsRef {
  public:
    ClsRef(std::nullptr_t = nullptr) {}
    explicit ClsRef(Counted* object) : m_object(object) {}
    ClsRef(const ClsRef& other) : ClsRef(sharing(other.m_object)) {}
    ClsRef(ClsRef&& other) noexcept : m_object(other.release()) {}
    ClsRef& operator=(ClsRef other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~ClsRef() { reset(); }

    // With a reference of its own.
    static ClsRef sharing(Counted* object) {
        if (object) object->incRefCount();
        return ClsRef(object);
    }

    Counted* get() const { return m_object; }
    Counted* operator->() const { return m_object; }
    Counted& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

    void reset(Counted* object = nullptr) {
        Counted* old = m_object;
        m_object = object;
        if (old) old->decRefCount();
    }
    // The reference is the caller's then.
    Counted* release() {
        Counted* object = m_object;
        m_object = nullptr;
        return object;
    }

  private:
    Counted* m_object = nullptr;
};
