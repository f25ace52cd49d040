/*
 * Runs calls on a minimal subclass of ClsBase and compares the log text, the properties and the
 * saved file they leave behind, then tests the two holders that release such an object. The
 * language, the clean-up mark and the threading mode are static, so a test that changes one puts
 * it back for the tests after it. The text of a log is made when it is read, but its header has to
 * tell the state at the time of the call.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <regex>
#include <string>

#include "core/base/_clsBaseHolder.h"
#include "core/base/_clsOwner.h"
#include "core/base/ClsBase.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "zelvane/ZvSettings.h"

namespace {

// Reports its destruction through a flag and may own the reference on a second object, which it
// gives back in its destructor. So releasing one object can delete another in the middle of the
// work.
struct Object : ClsBase {
    explicit Object(bool* deleted = nullptr) : m_deleted(deleted) {}
    ~Object() override {
        if (m_deleted) *m_deleted = true;
        if (m_friend) m_friend->deleteSelf();
    }
    bool quickGetStr() {
        // The lock comes before the context, since locals end in reverse order: the context then
        // still closes its part of the log under the lock.
        CritSecExitor lock(this);
        LogContextExitor context(*this, "QuickGetStr");
        logSuccessFailure(false);
        return false;
    }
    bool* m_deleted;
    ClsBase* m_friend = nullptr;
};

std::string lastErrorText(const ClsBase& object) {
    // With text already in the string, a getter that appended would spoil the comparisons of the
    // whole log.
    XString out("old");
    object.get_LastErrorText(out);
    return out.getUtf8();
}

TEST(ClsBase, MethodHeader) {
    Object object;
    EXPECT_EQ(lastErrorText(object), "ZelvaneLog:\n--ZelvaneLog\n");
    // A request to abort must not outlast the next call, which is why it is false again after the
    // two calls below.
    object.put_AbortCurrent(true);
    object.quickGetStr();
    // The expression below has room for one QuickGetStr block, so the second call must start the
    // log afresh and not add to the first.
    object.quickGetStr();
    EXPECT_FALSE(object.get_AbortCurrent());
    std::regex expected(
        "ZelvaneLog:\n"
        "  QuickGetStr:\n"
        "    DllDate: [A-Z][a-z]{2} [0-9]{1,2} [0-9]{4}\n"
        "    ZelvaneVersion: [0-9]+(\\.[0-9]+){3}\n"
        "    Architecture: Little Endian; 64-bit\n"
#ifndef _WIN32
        "    Language: Linux C/C\\+\\+\n"
#endif
        "    VerboseLogging: 0\n"
        "    Failed.\n"
        "  --QuickGetStr\n"
        "--ZelvaneLog\n");
    EXPECT_TRUE(std::regex_match(lastErrorText(object), expected)) << lastErrorText(object);

    // The line ends follow the language at the time of reading, unlike the header: the same log
    // now comes with CR LF, and its first line has 11 + 2 = 13 characters.
    ClsBase::m_progLang = 6;
    EXPECT_EQ(lastErrorText(object).substr(0, 13), "ZelvaneLog:\r\n");
    ClsBase::m_progLang = 15;
    object.injectError("M", "why");
    const std::string language = kIsWindows ? "Language: Windows" : "Language: Linux";
    // The search is for literal text, so the ".*" behind Python 3 are characters of the log and
    // not a pattern.
    EXPECT_NE(lastErrorText(object).find(language + " Python 3.*\n    VerboseLogging: 0\n    why\n  --M"),
              std::string::npos);
    ClsBase::m_progLang = 0;

    ZvSettings::m_calledCleanupMemory = true;
    object.injectStatus("M", true);
    ZvSettings::m_calledCleanupMemory = false;
    EXPECT_NE(lastErrorText(object).find("cleanupMemory was previously called.  No"), std::string::npos);
}

// The log is written when it is read; what changes between the call and then must not show.
TEST(ClsBase, HeaderIsThatOfTheCall) {
    Object object;
    object.put_AbortCurrent(true);
    object.injectStatus("M", true);
    EXPECT_FALSE(object.get_AbortCurrent());
    ClsBase::m_progLang = 12;
    object.put_VerboseLogging(true);
    const std::string text = lastErrorText(object);
    ClsBase::m_progLang = 0;
    EXPECT_NE(text.find("    VerboseLogging: 0\n    Success.\n  --M\n"), std::string::npos) << text;
    EXPECT_EQ(text.find("Perl"), std::string::npos) << text;
}

TEST(ClsBase, OptionKeywordsSwitchTheProcess) {
    Object object;
    // The rows build on each other because the mode belongs to the process: the empty text keeps
    // the single-threaded mode of the row before it. The last row must be a multithreaded one, for
    // the sake of later tests and of the text read back below.
    static const struct {
        const char* keywords;
        bool singleThreaded;
    } kCases[] = {{"a singlethreaded b", true},
                  {"", true},
                  {"MultiThreaded", false},
                  {"MultiThreaded SingleThreaded", true},
                  {"multithreaded", false}};
    for (const auto& c : kCases) {
        object.put_UncommonOptions(XString(c.keywords));
        EXPECT_EQ(ZelvaneCritSec::isSingleThreaded(), c.singleThreaded) << c.keywords;
    }
    XString options;
    object.get_UncommonOptions(options);
    EXPECT_STREQ(options.getUtf8(), "multithreaded");
}

TEST(ClsBase, PercentDoneScaleIsBounded) {
    Object object;
    // Too small a scale falls back to 100 and not to the lower bound of 10, while too large a one
    // is cut to 100000.
    for (auto [put, got] : {std::pair(9, 100), {-1, 100}, {10, 10}, {100000, 100000}, {100001, 100000}}) {
        object.put_PercentDoneScale(put);
        EXPECT_EQ(object.get_PercentDoneScale(), got);
    }
}

TEST(ClsBase, SaveLastError) {
    Object object;
    object.injectStatus("M", true);
    // A path of nothing but blanks is refused. Blanks around a path are dropped, since the file is
    // opened below by the bare path.
    EXPECT_FALSE(object.SaveLastError(XString("   ")));
    // The process id keeps test runs that go on at the same time from writing to one file.
    std::string path = testing::TempDir() + "zvlasterror." + std::to_string(getpid());
    EXPECT_TRUE(object.SaveLastError(XString((" " + path + " ").c_str())));
    XString xml;
    object.get_LastErrorXml(xml);
    std::ifstream file(path);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), xml.getUtf8());
    unlink(path.c_str());
    // /dev/null is no directory, so nothing can be created below it, whatever rights the user has.
    EXPECT_FALSE(object.SaveLastError(XString("/dev/null/nowhere/x")));
}

TEST(ClsBaseHolder, KeepsTheNewObjectWhileTheOldOneGoes) {
    bool firstDeleted = false, secondDeleted = false;
    auto* first = new Object(&firstDeleted);
    first->m_friend = new Object(&secondDeleted);  // the only reference on it
    {
        _clsBaseHolder holder;
        // Takes over the reference that came with new and adds none, so that replacing the object
        // deletes it.
        holder.setClsBasePtr(first);
        // Releasing the first object also drops the reference it owned on the second. The holder
        // must therefore take its own reference on the new object before it lets go of the old
        // one, or it would be left with a deleted object.
        holder.holdReference(first->m_friend);
        EXPECT_TRUE(firstDeleted);
        EXPECT_FALSE(secondDeleted);
    }
    EXPECT_TRUE(secondDeleted);
}

TEST(ClsOwner, ReleasesUnlessTakenBack) {
    bool deleted = false;
    auto* object = new Object(&deleted);
    {
        _clsOwner owner;
        owner.m_object = object;
        // Nulling the pointer is how the object is taken back: the owner then has nothing to
        // release at the end of its scope.
        owner.m_object = nullptr;
    }
    EXPECT_FALSE(deleted);
    {
        _clsOwner owner;
        owner.m_object = object;
    }
    EXPECT_TRUE(deleted);
}

}  // namespace
