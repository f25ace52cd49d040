#include <dlfcn.h>

#include <atomic>

#include "core/platform/LibraryHold.h"

static std::atomic<void*> self{nullptr};

// Without a lock: these calls wait while another thread loads a library, whose global objects may need the hold, too.
void LibraryHold::take() {
    Dl_info library;
    if (self || !dladdr(reinterpret_cast<void*>(&LibraryHold::take), &library)) return;
    void* const own = dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
    void* none = nullptr;
    if (own && !self.compare_exchange_strong(none, own)) dlclose(own);
}

void LibraryHold::release() {
    if (void* const own = self.exchange(nullptr)) dlclose(own);
}
