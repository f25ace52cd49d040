/*
 * Keeps a library behind the handle that dlopen gives; a null handle means that nothing is loaded.
 */
#include <dlfcn.h>

#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"

bool SharedLibrary::load(const char* path, StringBuffer& reason) {
    unload();
    reason.clear();
    if (!path || !*path) {  // the system would answer with the program itself
        reason.append("No library was named.");
        return false;
    }
    // With RTLD_NOW a library whose functions can't all be resolved fails here, not at some later
    // call.
    m_handle = dlopen(path, RTLD_NOW);
    // dlerror() forgets its text once asked.
    if (!m_handle) reason.append(dlerror());
    return isLoaded();
}

bool SharedLibrary::loadFromSystem(const char* name, StringBuffer& reason) { return load(name, reason); }

void SharedLibrary::unload() {
    if (m_handle) dlclose(m_handle);
    m_handle = nullptr;
}

void* SharedLibrary::find(const char* name) const { return m_handle && name ? dlsym(m_handle, name) : nullptr; }
