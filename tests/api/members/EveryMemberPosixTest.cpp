// Calls every C function that the descriptions give, with arguments that no sensible program passes.
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <memory>

#include "api/members/Fence.h"
#include "api/members/Members.h"
#include "support/TempDir.h"

namespace {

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

// A log that ends with "Failed." doesn't say why.
bool namesCauses(const std::string& cls, uintptr_t self) {
    const std::string getter = cls + "_lastErrorTextW";
    const std::string log = isExported(getter) ? utf8(reinterpret_cast<const void*>(call(getter, {self}))) : "";
    if (log.find("\n    Failed.\n  --") == std::string::npos) return true;
    fprintf(stderr, "%s fails and names no cause:\n%s", running, log.c_str());
    return false;
}

// False when a file outside was to be changed, or a failure isn't explained.
bool tryMember(const Function& f, const Object& self, const Arguments& given) {
    snprintf(running, sizeof running, "%s with %d", f.name.c_str(), static_cast<int>(given.number));
    alarm(120);
    alignas(8) char record[128] = {};  // a date, or some bytes
    std::vector<std::unique_ptr<Object>> others;
    Words words{self.handle()};
    size_t next = 1;
    for (size_t i = 1; i < f.parameters.size(); ++i) {
        const std::string &type = f.parameters[i].type, cls = classIn(type);
        if (type == "double") continue;
        uintptr_t& word = words.at(next++);
        if (type == f.parameters[0].type && given.passesItself)
            word = self.handle();
        else if (!cls.empty())
            word = others.emplace_back(new Object(cls))->handle();
        else if (type == "const uint16_t*")
            word = reinterpret_cast<uintptr_t>(given.text);
        else if (type.back() == '*')
            word = given.text || type != "const void*" ? reinterpret_cast<uintptr_t>(record) : 0;
        else if (f.parameters[i - 1].type == "const void*")
            word = given.number > 0;
        else if (type.rfind("Zv", 0) != 0)  // else it is a function to call back
            word = given.number;
    }
    const uintptr_t result = call(f.name, words);
    if (const std::string cls = classIn(f.result); !cls.empty()) {
        const Object returned(cls, result);
        if (cls == "ZvTaskU") call("ZvTaskU_RunSynchronouslyW", {result});
    }
    const bool isExplained = namesCauses(f.name.substr(0, f.name.find('_')), words[0]);
    const std::string path = Fence::takeTrespass();
    if (!path.empty()) fprintf(stderr, "%s changes %s\n", running, path.c_str());
    return path.empty() && isExplained;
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

bool isProperty(const std::string& cls, const std::string& function) {
    const size_t verb = cls.size() + 1;
    if (function.compare(verb, 3, "get") != 0) return false;
    static std::string header, headerOf;
    if (headerOf != cls) header = TempDir::read(API_DIR "/include/zelvane/" + (headerOf = cls) + ".h");
    const std::string name = function.substr(verb + 3, function.size() - verb - 4);
    return header.find(" get_" + name + "(") != std::string::npos;
}

// Of the last method. It is often read behind some properties.
TEST(EveryProperty, IsReadWithoutTouchingTheLog) {
    for (const std::string& cls : exportedClasses()) {
        const std::string log = cls + "_lastErrorTextW";
        if (!isExported(log)) continue;
        const Object object(cls);
        const auto logged = [&] { return utf8(reinterpret_cast<const void*>(call(log, {object.handle()}))); };
        for (const Function& f : membersOf(cls)) {
            const bool isVerdict = f.name == "ZvCertU_getTrustedRootW" || f.name == "ZvCertU_getSignatureVerifiedW";
            if (!isProperty(cls, f.name) || isVerdict) continue;  // a verdict gives its reasons
            alignas(8) char date[128] = {};
            Words words{object.handle()};
            std::unique_ptr<Object> out;
            if (f.parameters.size() > 1) {
                const std::string type = classIn(f.parameters[1].type);
                if (!type.empty()) out = std::make_unique<Object>(type);
                words[1] = out ? out->handle() : reinterpret_cast<uintptr_t>(date);
            }
            const std::string before = logged();
            call(f.name, words);
            EXPECT_EQ(logged(), before) << f.name;
        }
    }
}

using SlowEveryMember = testing::TestWithParam<std::string>;

TEST_P(SlowEveryMember, EndsKeepsToItsFolderAndSaysWhyItFails) {
    const TempDir dir;
    EXPECT_EXIT(tryClass(GetParam(), dir.dir()), testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(, SlowEveryMember, testing::ValuesIn(exportedClasses()),
                         [](const auto& info) { return info.param; });

}  // namespace
