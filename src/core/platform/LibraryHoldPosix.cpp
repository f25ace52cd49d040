#include <dlfcn.h>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/platform/LibraryHold.h"

static void* self = nullptr;

void LibraryHold::take() {
    std::lock_guard<std::mutex> lock(lasting<ProcessLock, LibraryHold>());
    Dl_info library;
    if (self || !dladdr(reinterpret_cast<void*>(&LibraryHold::take), &library)) return;
    self = dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
}

void LibraryHold::release() {
    std::lock_guard<std::mutex> lock(lasting<ProcessLock, LibraryHold>());
    if (self) dlclose(self);
    self = nullptr;
}
