#pragma once

#include <cstdint>
#include <new>

// The root of every single-owner object: a virtual destructor and a marker that tells a live object from a destroyed or
// foreign one. Such objects are never copied implicitly; they are deleted through deleteObject.
class ZelvaneObject {
  public:
    ZelvaneObject() : m_objectMarker(kAlive) {}
    virtual ~ZelvaneObject() { m_objectMarker = 0; }

    // As the global ones, but a failure isn't forgotten (MemoryWatch.h).
    static void* operator new(std::size_t size);
    static void* operator new(std::size_t size, const std::nothrow_t&) noexcept;
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void* object);

    ZelvaneObject(const ZelvaneObject&) = delete;
    ZelvaneObject& operator=(const ZelvaneObject&) = delete;

    // Bytes of heap storage held beyond the object itself.
    virtual int heapUsage() { return 0; }

    bool isAlive() const { return m_objectMarker == kAlive; }

    // Null is ignored; an object that isn't alive is reported and left alone.
    static void deleteObject(ZelvaneObject* object);

  private:
    static constexpr uint32_t kAlive = 0x62CB09E3;
    // Volatile, so that the store in the destructor and the tests after it survive optimisation.
    volatile uint32_t m_objectMarker;
};
