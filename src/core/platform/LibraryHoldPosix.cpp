#include <dlfcn.h>

#include <mutex>

#include "core/platform/LibraryHold.h"

static std::mutex mutex;
static void* self = nullptr;

void LibraryHold::take() {
    std::lock_guard<std::mutex> lock(mutex);
    Dl_info library;
    if (self || !dladdr(reinterpret_cast<void*>(&LibraryHold::take), &library)) return;
    self = dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
}

void LibraryHold::release() {
    std::lock_guard<std::mutex> lock(mutex);
    if (self) dlclose(self);
    self = nullptr;
}
