#pragma once

#include <memory>

struct ReleaseOwned {
    template <typename Object>
    void operator()(Object* object) const {
        object->decRefCount();
    }
};

// One reference to a counted object, given back at the end of the scope. For source files.
template <typename Object>
using Owned = std::unique_ptr<Object, ReleaseOwned>;
