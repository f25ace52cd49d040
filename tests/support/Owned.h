#pragma once

#include <memory>

#include "core/base/RefCountedObject.h"

// One reference to a counted object, such as an implementation object that the test has made or been given.
struct ReleaseReference {
    void operator()(RefCountedObject* object) const { object->decRefCount(); }
};
template <class Counted>
using Ref = std::unique_ptr<Counted, ReleaseReference>;
template <class Counted>
using Owned = Ref<Counted>;

template <class Counted>
Ref<Counted> owned(Counted* object) {
    return Ref<Counted>(object);
}

template <class Counted>
Ref<Counted> make() {
    return owned(Counted::createNewCls());
}
