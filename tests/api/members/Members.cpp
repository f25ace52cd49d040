#include "api/members/Members.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <tuple>

#include "support/TempDir.h"

namespace {

template <class... Word>
uintptr_t callAt(void* function, Word... words) {
    return reinterpret_cast<uintptr_t (*)(Word...)>(function)(words...);
}

void* find(const std::string& name) {
    static void* const library = dlopen(LIBRARY, RTLD_LAZY);
    return dlsym(library, name.c_str());
}

Parameter split(const std::string& declaration) {
    const size_t start = declaration.find_first_not_of(" \n"), end = declaration.rfind(' ');
    return {declaration.substr(start, end - start), declaration.substr(end + 1)};
}

}  // namespace

std::vector<std::string> exportedClasses() {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(API_DIR "/source")) names.push_back(file.path().stem());
    std::sort(names.begin(), names.end());
    return names;
}

std::vector<Function> membersOf(const std::string& cls) {
    const std::string header = TempDir::read(API_DIR "/include/zelvane/c/" + cls + ".h");
    std::vector<Function> members;
    for (size_t at = 0; (at = header.find("\nZV_API ", at)) != std::string::npos;) {
        at += strlen("\nZV_API ");
        const size_t open = header.find('(', at), close = header.find(')', open);
        const Parameter head = split(header.substr(at, open - at));
        Function f{head.name, head.type, {}};
        if (f.name == cls + "_CreateW" || f.name == cls + "_Create2W" || f.name == cls + "_DisposeW") continue;
        std::istringstream list(header.substr(open + 1, close - open - 1));
        for (std::string parameter; std::getline(list, parameter, ',');) f.parameters.push_back(split(parameter));
        members.push_back(f);
    }
    return members;
}

std::string classIn(const std::string& type) {
    const size_t start = type.find("Zv");
    return start == std::string::npos || type.back() != '*' ? "" : type.substr(start, type.size() - 1 - start);
}

bool isExported(const std::string& name) { return find(name); }

uintptr_t call(const std::string& name, const Words& words) {
    void* function = find(name);
    if (!function) {
        fprintf(stderr, "There is no %s\n", name.c_str());
        abort();
    }
    return std::apply([&](auto... word) { return callAt(function, word...); }, words);
}

std::string utf8(const void* text) {
    std::string out;
    for (auto* c = static_cast<const uint16_t*>(text); c && *c; ++c) out += *c < 0x80 ? static_cast<char>(*c) : '?';
    return out;
}

uintptr_t Object::handle() const {
    if (m_class == "ZvStreamU") {
        call("ZvStreamU_putReadTimeoutMsW", {m_handle, 1});
        call("ZvStreamU_WriteCloseW", {m_handle});
    }
    return m_handle;
}
