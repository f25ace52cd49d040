#pragma once

#include <memory>

#include "core/base/ClsBase.h"

// An implementation object that the test has made or been given.
struct ReleaseObject {
    void operator()(ClsBase* object) const { object->deleteSelf(); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, ReleaseObject>;

template <typename Object>
Owned<Object> owned(Object* object) {
    return Owned<Object>(object);
}

template <typename Object>
Owned<Object> make() {
    return owned(Object::createNewCls());
}
