#pragma once

#include <atomic>
#include <new>

// Makes the object in its room, unless another thread has. A fork waits for the end of it, which it wouldn't for a
// static variable of a function: that would stay locked in the child.
void* makeLasting(std::atomic<void*>& object, void* room, void (*make)(void* room));

// The one object of a class in the process, made on first use and never destroyed, so that a thread which outlives the
// end of main still finds it. It isn't on the heap: nothing is left there when the library is unloaded. An owner that
// is named gets an object of its own.
template <class Object, class Owner = Object>
Object& lasting() {
    alignas(Object) static unsigned char room[sizeof(Object)];
    static std::atomic<void*> object{nullptr};
    void* const made = object.load(std::memory_order_acquire);
    return *static_cast<Object*>(made ? made : makeLasting(object, room, [](void* at) { new (at) Object; }));
}
