// Calls every C function that the descriptions give, with arguments that no sensible program passes.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <tuple>

#include "api/members/Fence.h"
#include "support/TempDir.h"

namespace {

struct Function {
    std::string name, result;
    std::vector<std::string> parameters;  // their types
};

// The functions of a class's C header that work on an object which stays.
std::vector<Function> membersOf(const std::string& cls) {
    const std::string header = TempDir::read(API_DIR "/include/zelvane/c/" + cls + ".h");
    const auto withoutName = [](const std::string& s) {
        const size_t start = s.find_first_not_of(" \n");
        return s.substr(start, s.rfind(' ') - start);
    };
    std::vector<Function> members;
    for (size_t at = 0; (at = header.find("\nZV_API ", at)) != std::string::npos;) {
        at += strlen("\nZV_API ");
        const size_t open = header.find('(', at), close = header.find(')', open);
        const std::string head = header.substr(at, open - at);
        Function f{head.substr(head.rfind(' ') + 1), withoutName(head), {}};
        if (f.name == cls + "_CreateW" || f.name == cls + "_Create2W" || f.name == cls + "_DisposeW") continue;
        std::istringstream list(header.substr(open + 1, close - open - 1));
        for (std::string parameter; std::getline(list, parameter, ',');) f.parameters.push_back(withoutName(parameter));
        members.push_back(f);
    }
    return members;
}

// Every argument but a double travels as a word; the doubles are whatever their registers hold.
using Words = std::array<uintptr_t, 16>;

template <class... Word>
uintptr_t callAt(void* function, Word... words) {
    return reinterpret_cast<uintptr_t (*)(Word...)>(function)(words...);
}

uintptr_t call(const std::string& name, const Words& words = {}) {
    static void* const library = dlopen(LIBRARY, RTLD_LAZY);
    void* function = dlsym(library, name.c_str());
    if (!function) {
        fprintf(stderr, "There is no %s\n", name.c_str());
        abort();
    }
    return std::apply([&](auto... word) { return callAt(function, word...); }, words);
}

// "ZvXmlU" for "const ZvXmlU*"; empty for what is no object.
std::string classIn(const std::string& type) {
    const size_t start = type.find("Zv");
    return start == std::string::npos || type.back() != '*' ? "" : type.substr(start, type.size() - 1 - start);
}

class Object {
  public:
    explicit Object(const std::string& cls) : m_class(cls), m_handle(call(named("_Create"))) {}
    Object(const std::string& cls, uintptr_t handle) : m_class(cls), m_handle(handle) {}
    ~Object() { call(named("_Dispose"), {m_handle}); }
    Object(const Object&) = delete;

    // For the next call. Nobody feeds a stream here, so it isn't to wait.
    uintptr_t handle() const {
        if (m_class == "ZvStreamU") {
            call("ZvStreamU_putReadTimeoutMsW", {m_handle, 1});
            call("ZvStreamU_WriteCloseW", {m_handle});
        }
        return m_handle;
    }

  private:
    std::string named(const char* what) const { return m_class + what + (m_class.back() == 'U' ? "W" : "A"); }

    const std::string m_class;
    const uintptr_t m_handle;
};

struct Arguments {
    const char16_t* text;
    intptr_t number;
    bool passesItself;  // where an object of its own class is expected
    bool oneObject;     // for all calls, in place of a fresh one for each
};

char running[200];

void sayWhatRan(int signal) {
    fprintf(stderr, "%s in %s\n", signal == SIGALRM ? "No end" : "A crash", running);
    _exit(1);
}

// False when a file outside was to be changed.
bool tryMember(const Function& f, const Object& self, const Arguments& given) {
    snprintf(running, sizeof running, "%s with %d", f.name.c_str(), static_cast<int>(given.number));
    alarm(120);
    alignas(8) char record[128] = {};  // a date, or some bytes
    std::vector<std::unique_ptr<Object>> others;
    Words words{self.handle()};
    size_t next = 1;
    for (size_t i = 1; i < f.parameters.size(); ++i) {
        const std::string &type = f.parameters[i], cls = classIn(type);
        if (type == "double") continue;
        uintptr_t& word = words.at(next++);
        if (type == f.parameters[0] && given.passesItself)
            word = self.handle();
        else if (!cls.empty())
            word = others.emplace_back(new Object(cls))->handle();
        else if (type == "const uint16_t*")
            word = reinterpret_cast<uintptr_t>(given.text);
        else if (type.back() == '*')
            word = given.text || type != "const void*" ? reinterpret_cast<uintptr_t>(record) : 0;
        else if (f.parameters[i - 1] == "const void*")
            word = given.number > 0;
        else if (type.rfind("Zv", 0) != 0)  // else it is a function to call back
            word = given.number;
    }
    const uintptr_t result = call(f.name, words);
    if (const std::string cls = classIn(f.result); !cls.empty()) {
        const Object returned(cls, result);
        if (cls == "ZvTaskU") call("ZvTaskU_RunSynchronouslyW", {result});
    }
    const std::string path = Fence::takeTrespass();
    if (!path.empty()) fprintf(stderr, "%s changes %s\n", running, path.c_str());
    return path.empty();
}

// Runs in a process of its own, since some members change what all objects share. The sanitizers look for leaks at its
// end.
[[noreturn]] void tryClass(const std::string& cls, const std::string& folder) {
    Fence::raise(folder);
    signal(SIGALRM, sayWhatRan);
#if !defined(__SANITIZE_ADDRESS__)
    for (int crash : {SIGSEGV, SIGFPE, SIGABRT}) signal(crash, sayWhatRan);
#endif
    constexpr Arguments kRounds[] = {
        {nullptr, 0, false, false}, {u"", -1, false, false}, {u"x", 1, true, false},
        {u"", 0, true, true},       {u"x", 1, false, true},
    };
    bool ok = true;
    {
        const std::vector<Function> members = membersOf(cls);
        ok = !members.empty();
        for (const Arguments& given : kRounds) {
            const Object one(cls);
            for (const Function& f : members)
                ok &= given.oneObject ? tryMember(f, one, given) : tryMember(f, Object(cls), given);
        }
    }
    exit(ok ? 0 : 1);
}

std::vector<std::string> classes() {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(API_DIR "/source")) names.push_back(file.path().stem());
    std::sort(names.begin(), names.end());
    return names;
}

using SlowEveryMember = testing::TestWithParam<std::string>;

TEST_P(SlowEveryMember, EndsAndKeepsToItsFolder) {
    const TempDir dir;
    EXPECT_EXIT(tryClass(GetParam(), dir.dir()), testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(, SlowEveryMember, testing::ValuesIn(classes()), [](const auto& info) { return info.param; });

}  // namespace
