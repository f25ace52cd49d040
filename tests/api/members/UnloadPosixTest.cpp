// A program may load the library, use it, clean up and unload it, again and again: nothing of it stays. Without the
// clean-up, threads that still run keep their code.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <thread>

#include "api/members/Fence.h"
#include "support/TempDir.h"
#include "support/Waiting.h"
#include "zelvane/c/ZvCacheU.h"
#include "zelvane/c/ZvCertU.h"
#include "zelvane/c/ZvCrypt2U.h"
#include "zelvane/c/ZvEccU.h"
#include "zelvane/c/ZvEmailU.h"
#include "zelvane/c/ZvGlobalU.h"
#include "zelvane/c/ZvJsonObjectU.h"
#include "zelvane/c/ZvPrivateKeyU.h"
#include "zelvane/c/ZvPrngU.h"
#include "zelvane/c/ZvSocketU.h"
#include "zelvane/c/ZvTaskU.h"
#include "zelvane/c/ZvTrustedRootsU.h"
#include "zelvane/c/ZvXmlU.h"
#include "zelvane/ZvText.h"

// ---- How many blocks this program has from the heap. The address sanitizer looks for leaks itself. ----

static std::atomic<int> numBlocks{0};

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
static void* counted(void* block) {
    numBlocks += block != nullptr;
    return block;
}

#pragma GCC visibility push(default)
extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);

void* malloc(size_t n) { return counted(__libc_malloc(n)); }
void* calloc(size_t n, size_t size) { return counted(__libc_calloc(n, size)); }
void* realloc(void* block, size_t n) { return block ? __libc_realloc(block, n) : malloc(n); }
void* memalign(size_t alignment, size_t n) { return counted(__libc_memalign(alignment, n)); }
void* aligned_alloc(size_t alignment, size_t n) { return memalign(alignment, n); }
int posix_memalign(void** block, size_t alignment, size_t n) {
    *block = memalign(alignment, n);
    return *block ? 0 : ENOMEM;
}
void free(void* block) {
    numBlocks -= block != nullptr;
    __libc_free(block);
}
}
#pragma GCC visibility pop
#endif

namespace {

// ---- The library in use ----

void* library = nullptr;

template <class Function>
Function* named(const char* name) {
    auto* function = reinterpret_cast<Function*>(dlsym(library, name));
    if (function) return function;
    fprintf(stderr, "%s\n", dlerror());
    _exit(1);
}
#define ZV(function) named<decltype(function)>(#function)

void require(bool ok, const char* what) {
    if (ok) return;
    fprintf(stderr, "Failed: %s\n", what);
    _exit(1);
}
#define REQUIRE(condition) require(condition, #condition)

// What the library keeps for the process: workers, names of hosts, roots, templates, tables of code pages and curves.
void fillStores() {
    auto* global = ZV(ZvGlobalU_CreateW)();
    ZV(ZvGlobalU_putEnableDnsCachingW)(global, 1);
    ZV(ZvGlobalU_putThreadPoolLogPathW)(global, zvText(u"pool.txt"));
    ZV(ZvGlobalU_DisposeW)(global);

    auto* server = ZV(ZvSocketU_CreateW)();
    REQUIRE(ZV(ZvSocketU_BindAndListenW)(server, 0, 1));
    auto* client = ZV(ZvSocketU_Create2W)(1);
    const int port = ZV(ZvSocketU_getListenPortW)(server);
    REQUIRE(ZV(ZvSocketU_ConnectW)(client, zvText(u"loopback.test"), port, 0, 30000));
    ZV(ZvSocketU_DisposeW)(client);
    ZV(ZvSocketU_DisposeW)(server);

    auto* crypt = ZV(ZvCrypt2U_CreateW)();
    ZV(ZvCrypt2U_putCharsetW)(crypt, zvText(u"shift_jis"));
    REQUIRE(ZV(ZvCrypt2U_hashStringENCW)(crypt, zvText(u"\u65E5\u672C")) != nullptr);
    auto* task = ZV(ZvCrypt2U_HashFileENCAsyncW)(crypt, zvText(u"pool.txt"));
    REQUIRE(ZV(ZvTaskU_RunW)(task) && ZV(ZvTaskU_WaitW)(task, 0));
    ZV(ZvTaskU_DisposeW)(task);
    ZV(ZvCrypt2U_DisposeW)(crypt);

    auto* prng = ZV(ZvPrngU_CreateW)();
    auto* ecc = ZV(ZvEccU_CreateW)();
    auto* key = ZV(ZvEccU_GenEccKeyW)(ecc, zvText(u"secp256r1"), prng);
    REQUIRE(key);
    ZV(ZvPrivateKeyU_DisposeW)(key);
    ZV(ZvEccU_DisposeW)(ecc);
    ZV(ZvPrngU_DisposeW)(prng);

    auto* roots = ZV(ZvTrustedRootsU_CreateW)();
    ZV(ZvTrustedRootsU_putTrustSystemCaRootsW)(roots, 1);
    REQUIRE(ZV(ZvTrustedRootsU_LoadCaCertsPemW)(roots, zvText(u"/etc/ssl/certs/ca-certificates.crt")));
    REQUIRE(ZV(ZvTrustedRootsU_ActivateW)(roots));
    auto* cert = ZV(ZvTrustedRootsU_GetCertW)(roots, 0);
    REQUIRE(ZV(ZvCertU_getTrustedRootW)(cert));
    // An issuer that isn't there is looked for among the system's roots.
    REQUIRE(ZV(ZvCertU_LoadFromFileW)(cert, zvText(u"" TEST_DATA_DIR "/windows/rsa.pem")));
    REQUIRE(!ZV(ZvCertU_getTrustedRootW)(cert));
    ZV(ZvCertU_DisposeW)(cert);
    ZV(ZvTrustedRootsU_DisposeW)(roots);

    auto* json = ZV(ZvJsonObjectU_CreateW)();
    REQUIRE(ZV(ZvJsonObjectU_LoadW)(json, zvText(u"{\"a\":[1]}")) && ZV(ZvJsonObjectU_PredefineW)(json, zvText(u"a")));
    ZV(ZvJsonObjectU_DisposeW)(json);

    auto* xml = ZV(ZvXmlU_CreateW)();
    REQUIRE(ZV(ZvXmlU_LoadXmlW)(xml, zvText(u"<a><b>c</b></a>")));
    ZV(ZvXmlU_DisposeW)(xml);

    auto* cache = ZV(ZvCacheU_CreateW)();
    ZV(ZvCacheU_AddRootW)(cache, zvText(u"."));
    REQUIRE(ZV(ZvCacheU_SaveTextNoExpireW)(cache, zvText(u"key"), zvText(u""), zvText(u"text")));
    ZV(ZvCacheU_DisposeW)(cache);

    auto* email = ZV(ZvEmailU_CreateW)();
    ZV(ZvEmailU_putBodyW)(email, zvText(u"\u041F\u0440\u0438\u0432\u0435\u0442"));
    REQUIRE(ZV(ZvEmailU_AddStringAttachmentW)(email, zvText(u"a.txt"), zvText(u"a")));
    REQUIRE(ZV(ZvEmailU_getMimeW)(email) != nullptr);
    ZV(ZvEmailU_DisposeW)(email);
}

void useEveryClass() {
    for (const auto& file : std::filesystem::directory_iterator(API_DIR "/source")) {
        const std::string cls = file.path().stem();
        void* object = named<void*()>((cls + "_CreateW").c_str())();
        REQUIRE(object);
        // Those with events get what receives them, and then another.
        auto* giveEvents = reinterpret_cast<void (*)(void*)>(dlsym(library, (cls + "_setupReturnedObjCb").c_str()));
        if (giveEvents) giveEvents(object), giveEvents(object);
        named<void(void*)>((cls + "_DisposeW").c_str())(object);
    }
}

void cleanUp() { named<void()>("_ZN10ZvSettings13cleanupMemoryEv")(); }

void load() { REQUIRE((library = dlopen(LIBRARY, RTLD_NOW)) != nullptr); }

// ---- The tests, each in a process of its own ----

[[noreturn]] void loadAndUnload(const std::string& folder) {
    Fence::raise(folder);
    load();
    cleanUp();  // of nothing
    dlclose(library);

    int blocks[5] = {};
    for (int& left : blocks) {
        // The library stays loaded as long as a thread that has used it.
        std::thread([] {
            load();
            useEveryClass();
            fillStores();
            cleanUp();
            cleanUp();
        }).join();
        dlclose(library);
        REQUIRE(!dlopen(LIBRARY, RTLD_NOW | RTLD_NOLOAD));
        left = numBlocks;
    }
    // The system keeps something the first time, and a little more or less after each thread.
    int* const last = std::end(blocks) - 1;
    for (int left : blocks) fprintf(stderr, "%d blocks\n", left);
    exit(*last <= *std::max_element(std::begin(blocks), last) ? 0 : 1);
}

// What scripting languages do with a module when a script ends.
[[noreturn]] void unloadWithARunningTask() {
    load();
    // Static, so that what the program leaves behind doesn't count as lost.
    static auto* const crypt = ZV(ZvCrypt2U_CreateW)();
    static auto* const idle = ZV(ZvCrypt2U_HashFileENCAsyncW)(crypt, zvText(u"/dev/null"));
    REQUIRE(ZV(ZvTaskU_RunW)(idle) && ZV(ZvTaskU_WaitW)(idle, 0));
    static auto* const endless = ZV(ZvCrypt2U_HashFileENCAsyncW)(crypt, zvText(u"/dev/zero"));
    auto* const statusOf = ZV(ZvTaskU_getStatusIntW);
    REQUIRE(ZV(ZvTaskU_RunW)(endless));
    REQUIRE(waitUntil([&] { return statusOf(endless) != 3; }));
    dlclose(library);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    REQUIRE(statusOf(endless) == 4);
    exit(0);
}

TEST(Unload, DoesNotTakeTheCodeFromARunningTask) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(unloadWithARunningTask(), testing::ExitedWithCode(0), "");
}

TEST(Unload, LeavesNothingBehind) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const TempDir dir;
    EXPECT_EXIT(loadAndUnload(dir.dir()), testing::ExitedWithCode(0), "");
}

}  // namespace
