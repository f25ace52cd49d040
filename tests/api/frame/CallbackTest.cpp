#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <thread>

#include "api/frame/CallbackAdapters.h"
#include "api/frame/ForeignProgress.h"
#include "api/frame/SampleU.h"
#include "core/base/_zvWeakPtr.h"
#include "support/Waiting.h"
#include "zelvane/ZvTask.h"
#include "zelvane/ZvTaskW.h"

namespace {

// Writes down what arrives.
struct Zip : ZvZipProgressU {
    std::u16string heard;
    void SkippedForUnzip(const uint16_t* path, int64_t compressed, int64_t size, bool isDirectory) override {
        heard = textOf(path);
        EXPECT_EQ(compressed, 10);
        EXPECT_EQ(size, 6000000000);
        EXPECT_TRUE(isDirectory);
    }
    void ToBeAdded(const uint16_t* path, int64_t, bool* exclude) override {
        heard = textOf(path);
        *exclude = true;
    }
    void AbortCheck(bool*) override { throw std::runtime_error("from the application"); }
};

PevCallbackRouter routerTo(ZvBaseProgressU& object, int kind) {
    return PevCallbackRouter(static_cast<_zvWeakPtr*>(object.getProgressImpl()), kind);
}

TEST(Callback, EventsReachTheirInterfaceOnly) {
    Zip zip;
    PevCallbackRouter router = routerTo(zip, 24);
    router.pevSkippedForUnzip("\xEF\xBB\xBFn\xC3\xA4me", 10, 6000000000, true);
    EXPECT_TRUE(zip.heard == u"näme");  // without the byte-order mark
    bool answer = false;
    router.pevZipToBeAdded(nullptr, 1, answer);
    EXPECT_TRUE(answer);
    EXPECT_TRUE(zip.heard.empty());

    for (int kind : {21, 23, 0, -24, 10, 20, 28, 34}) {
        PevCallbackRouter other = routerTo(zip, kind);
        answer = true;
        other.pevZipToBeAdded("x", 1, answer);
        EXPECT_FALSE(answer) << kind;
    }
    answer = true;
    router.pevHttpRedirect("a", "b", answer);
    EXPECT_FALSE(answer);
}

TEST(Callback, WhatHandlersThrowEndsThere) {
    Zip zip;
    PevCallbackRouter router = routerTo(zip, 24);
    bool abort = true;
    router.pevAbortCheck(abort);
    EXPECT_FALSE(abort);
    // The object isn't left locked.
    std::thread([&] { router.pevZipToBeAdded("later", 1, abort); }).join();
    EXPECT_TRUE(abort);
}

TEST(Callback, DestructionWaitsForTheHandler) {
    struct Slow : ZvHttpProgressU {
        std::atomic<bool>& inside;
        std::atomic<bool>& done;
        Slow(std::atomic<bool>& inside, std::atomic<bool>& done) : inside(inside), done(done) {}
        ~Slow() override { stopEvents(); }
        void HttpBeginSend() override {
            inside = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
            done = true;
        }
    };
    std::atomic<bool> inside{false}, done{false};
    auto* object = new Slow(inside, done);
    PevCallbackRouter router = routerTo(*object, 23);
    std::thread raiser([&] { router.pevHttpBeginSend(); });
    EXPECT_TRUE(waitUntil([&] { return inside.load(); }));
    delete object;
    EXPECT_TRUE(done);
    raiser.join();
    done = false;
    router.pevHttpBeginSend();
    EXPECT_FALSE(done);
}

TEST(Callback, AttachingAndOwning) {
    struct Counted : ZvHttpProgressU {
        int& alive;
        explicit Counted(int& alive) : alive(alive) { ++alive; }
        ~Counted() override { --alive; }
    };
    int alive = 0;
    auto* kept = new Counted(alive);
    auto* link = static_cast<_zvWeakPtr*>(kept->getProgressImpl());
    {
        ZvSampleU sample, owner(true);
        sample.put_EventCallbackObject(kept);
        sample.put_EventCallbackObject(kept);
        EXPECT_EQ(link->getRefCount(), 2);
        EXPECT_EQ(sample.get_EventCallbackObject(), kept);
        sample._setEventCallbackObj(link, 21);
        EXPECT_EQ(sample.callbackKind(), 23);
        owner.put_EventCallbackObject(new Counted(alive));
        EXPECT_EQ(alive, 2);
    }
    EXPECT_EQ(alive, 1);

    ZvSampleU sample;
    sample.put_EventCallbackObject(kept);
    delete kept;
    EXPECT_EQ(sample.get_EventCallbackObject(), nullptr);
    ZvString out;
    EXPECT_TRUE(sample.Work(zvText(u"still works"), out));
}

int g_percent;

TEST(Callback, FunctionsOfCPrograms) {
    std::unique_ptr<ZvSampleU> sample(withAdapter<DsoHttpProgressU>(new ZvSampleU(true)));
    PevCallbackRouter router(*sample);
    bool abort = true;
    router.pevPercentDone(10, abort);
    EXPECT_FALSE(abort);

    auto* adapter = adapterOf<DsoHttpProgressU>(sample->get_EventCallbackObject());
    ASSERT_TRUE(adapter);
    EXPECT_EQ(adapterOf<DsoZipProgressU>(sample->get_EventCallbackObject()), nullptr);
    adapter->m_percentDone = [](int percent, int* answer) {
        g_percent = percent;
        *answer = 5;
    };
    adapter->m_abortCheck = [](int*) {};
    adapter->m_httpEndSend = [](int success) { g_percent = success; };
    router.pevPercentDone(42, abort);
    EXPECT_TRUE(abort);
    EXPECT_EQ(g_percent, 42);
    router.pevAbortCheck(abort);
    EXPECT_FALSE(abort);
    router.pevHttpEndSend(true);
    EXPECT_EQ(g_percent, 1);

    // An application's own object isn't taken for an adapter.
    ZvHttpProgressU own;
    sample->m_ownsCallbackObject = false;
    ZvBaseProgressU* replaced = sample->get_EventCallbackObject();
    sample->put_EventCallbackObject(&own);
    EXPECT_EQ(adapterOf<DsoHttpProgressU>(sample->get_EventCallbackObject()), nullptr);
    delete replaced;
}

// ---- Objects of the other families ----

TEST(Callback, CharAndWideObjects) {
    struct Char : CharHttpProgress {
        std::string heard;
        void HttpRedirect(const char* from, const char* to, bool* abort) override {
            heard = std::string(from) + to;
            *abort = true;
        }
        void TaskCompleted(ZvTask& task) override { heard = task.status(); }
    } charObject;
    struct Wide : WideHttpProgress {
        std::wstring heard;
        void HttpRedirect(const wchar_t* from, const wchar_t* to, bool*) override { heard = std::wstring(from) + to; }
        void TaskCompleted(ZvTaskW& task) override { heard = task.status(); }
    } wideObject;
    _zvWeakPtr* charLink = _zvWeakPtr::createNewObject(&charObject);
    _zvWeakPtr* wideLink = _zvWeakPtr::createNewObject(&wideObject);
    ClsTask* task = ClsTask::createNewCls();
    {
        PevCallbackRouter toChar(charLink, 3), toWide(wideLink, 13);
        bool abort = false;
        toChar.pevHttpRedirect("\xEF\xBB\xBF\xC3\xA4", "b", abort);
        EXPECT_TRUE(abort);
        EXPECT_TRUE(charObject.heard ==
                    "\xEF\xBB\xBF\xC3\xA4"
                    "b");
        toWide.pevHttpRedirect("\xEF\xBB\xBF\xF0\x9F\x98\x80", nullptr, abort);
        EXPECT_TRUE(wideObject.heard == L"\U0001F600");
        toChar.pevTaskCompleted(task);
        toWide.pevTaskCompleted(task);
        EXPECT_EQ(charObject.heard, "empty");
        EXPECT_TRUE(wideObject.heard == L"empty");
        EXPECT_EQ(task->getRefCount(), 1);
    }
    task->deleteSelf();
    charLink->decRefCount();
    wideLink->decRefCount();
}

std::wstring g_heard;
void* g_context;

TEST(Callback, TablesOfFunctions) {
    void* words[12] = {};
    words[1] = reinterpret_cast<void*>(+[]() -> int { return 2; });
    words[7] = &g_context;
    words[5] = reinterpret_cast<void*>(+[](const wchar_t* text) { g_heard = text; });
    _zvWeakPtr* link = _zvWeakPtr::createNewObject(words);
    {
        PevCallbackRouter withContext(link, 8), plain(link, 9);
        bool abort = false;
        withContext.pevAbortCheck(abort);  // falls back to the plain function
        EXPECT_TRUE(abort);
        words[8] = reinterpret_cast<void*>(+[](void* context) -> int {
            g_context = context;
            return 0;
        });
        withContext.pevAbortCheck(abort);
        EXPECT_FALSE(abort);
        EXPECT_EQ(g_context, &g_context);
        plain.pevAbortCheck(abort);
        EXPECT_TRUE(abort);
        plain.pevTextData("\xC3\xA4");
        EXPECT_TRUE(g_heard == L"ä");
        plain.pevProgressInfo("nobody", "listens");
    }
    link->decRefCount();
}

}  // namespace
