#include <map>
#include <mutex>

#include "core/files/_zvFilePath.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"
#include "support/SystemStandIns.h"

// The linker sends every call of these three members to the __wrap_ function; __real_ is the member itself.
#define FIND "_ZNK13SharedLibrary4findEPKc"
#define LOAD "_ZN13SharedLibrary4loadEPKcR12StringBuffer"
#define LOAD_FROM_SYSTEM "_ZN13SharedLibrary14loadFromSystemEPKcR12StringBuffer"
void* realFind(const SharedLibrary*, const char*) asm("__real_" FIND);
void* wrappedFind(const SharedLibrary*, const char*) asm("__wrap_" FIND);
bool realLoad(SharedLibrary*, const char*, StringBuffer&) asm("__real_" LOAD);
bool wrappedLoad(SharedLibrary*, const char*, StringBuffer&) asm("__wrap_" LOAD);
bool realLoadFromSystem(SharedLibrary*, const char*, StringBuffer&) asm("__real_" LOAD_FROM_SYSTEM);
bool wrappedLoadFromSystem(SharedLibrary*, const char*, StringBuffer&) asm("__wrap_" LOAD_FROM_SYSTEM);

namespace {

// Of several under one name, the newest holds.
template <typename Value>
class Table {
  public:
    static Table& the() {
        static Table* const table = new Table;
        return *table;
    }
    void add(const std::string& name, Value value) {
        const std::lock_guard<std::mutex> guard(m_lock);
        m_values.emplace(name, value);
    }
    void remove(const std::string& name) {
        const std::lock_guard<std::mutex> guard(m_lock);
        m_values.erase(std::prev(m_values.upper_bound(name)));
    }
    bool get(const std::string& name, Value& value) {
        const std::lock_guard<std::mutex> guard(m_lock);
        if (!m_values.count(name)) return false;
        value = std::prev(m_values.upper_bound(name))->second;
        return true;
    }

  private:
    std::mutex m_lock;
    std::multimap<std::string, Value> m_values;
};
using Functions = Table<void*>;
using Libraries = Table<StandInLibrary::Presence>;

std::string fileNameOf(const char* path) {
    StringBuffer name(_zvFilePath::finalPart(path ? path : ""));
    name.toLowerCase();
    return name.getString();
}

bool load(decltype(realLoad)* real, SharedLibrary* library, const char* path, StringBuffer& reason) {
    StandInLibrary::Presence presence;
    if (!Libraries::the().get(fileNameOf(path), presence)) return real(library, path, reason);
    return realLoadFromSystem(library, presence == StandInLibrary::kPresent ? "kernel32.dll" : "missing.dll", reason);
}

}  // namespace

void* wrappedFind(const SharedLibrary* library, const char* name) {
    void* function = nullptr;
    return library->isLoaded() && name && Functions::the().get(name, function) ? function : realFind(library, name);
}

bool wrappedLoad(SharedLibrary* library, const char* path, StringBuffer& reason) {
    return load(realLoad, library, path, reason);
}

bool wrappedLoadFromSystem(SharedLibrary* library, const char* name, StringBuffer& reason) {
    return load(realLoadFromSystem, library, name, reason);
}

void* systemFunction(const char* libraryName, const char* name) {
    SharedLibrary library;
    StringBuffer reason;
    void* const function = realLoadFromSystem(&library, libraryName, reason) ? realFind(&library, name) : nullptr;
    library.abandon();
    return function;
}

StandInFunction::StandInFunction(const char* name, void* function) : m_name(name) {
    Functions::the().add(name, function);
}
StandInFunction::~StandInFunction() { Functions::the().remove(m_name); }

StandInLibrary::StandInLibrary(const char* fileName, Presence presence) : m_name(fileNameOf(fileName)) {
    Libraries::the().add(m_name, presence);
}
StandInLibrary::~StandInLibrary() { Libraries::the().remove(m_name); }
