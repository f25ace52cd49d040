#pragma once

#include <new>

// The one object of a class in the process, made on first use and never destroyed, so that a thread which outlives the
// end of main still finds it. It isn't on the heap: nothing is left there when the library is unloaded. An owner that
// is named gets an object of its own.
template <class Object, class Owner = Object>
Object& lasting() {
    alignas(Object) static unsigned char room[sizeof(Object)];
    static Object* const object = new (room) Object;
    return *object;
}
