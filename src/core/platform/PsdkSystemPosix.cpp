/*
 * Answers the library's questions about clocks, names, code pages, random bytes, forks, threads
 * and errors with Linux calls. Several answers are worked out once and then shared by all threads:
 * the tick offset, the computer's name, the ANSI code page and the registration of the fork
 * handlers. Each of these copes with threads that ask at the same time. The code that locks or
 * logs puts errno back, so that callers can still read the error of their own call.
 */
#include <linux/futex.h>
#include <pthread.h>
#include <sys/random.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <mutex>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/base/SystemLock.h"
#include "core/log/LogBase.h"
#include "core/platform/LibraryHold.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

// ---- Clocks and sleep ----

static long long clockMs(clockid_t id) {
    // A clock that can't be read gives 0. 2 s and 500,000,000 ns give 2500.
    timespec t{};
    return clock_gettime(id, &t) == 0 ? t.tv_sec * 1000LL + t.tv_nsec / 1000000 : 0;
}

long long Psdk::getCurrentUnixTime() { return time(nullptr); }

long long Psdk::getCurrentTimestamp() { return clockMs(CLOCK_REALTIME); }

unsigned int Psdk::getTickCount() {
    // Starts at the wall clock's value but never follows its jumps.
    struct Offset {
        // Taken once. Later settings of the wall clock don't reach it, as only the monotonic clock
        // is read from then on.
        const long long ms = clockMs(CLOCK_REALTIME) - clockMs(CLOCK_MONOTONIC);
    };
    // The cut to 32 bits is harmless to unsigned differences: from 4294967290 to 5 across the wrap
    // gives 11.
    return static_cast<unsigned int>(clockMs(CLOCK_MONOTONIC) + lasting<Offset>().ms);
}

void Psdk::sleepMs(int ms) {
    // Negative fields would make the timespec invalid.
    if (ms <= 0) return;
    timespec left{ms / 1000, ms % 1000 * 1000000L};
    // The function returns its error instead of setting errno. A signal leaves the remaining time
    // in left, so the next round sleeps only for the rest.
    while (clock_nanosleep(CLOCK_MONOTONIC, 0, &left, &left) == EINTR) {
    }
}

// ---- Names ----

bool zvGetEnv(const char* name, StringBuffer& out) {
    const char* value = name ? getenv(name) : nullptr;
    return value && out.append(value);
}

void Psdk::getComputerName(StringBuffer& out) {
    // Asked for once; a later change of the host name isn't seen.
    static char name[256];
    static std::once_flag fetched;
    std::call_once(fetched, [] {
        // A name that is cut off may come without a closing zero. The last byte is never offered
        // to the call and stays zero.
        if (gethostname(name, sizeof name - 1) != 0) name[0] = 0;
    });
    out.setString(name);
}

void Psdk::getUsername(StringBuffer& out) { out.clear(); }

// ---- Code pages ----

static bool endsWithNoCase(const char* s, const char* suffix) {
    size_t n = strlen(s), m = strlen(suffix);
    // The lengths are compared first, or s + n - m could point before the text.
    return n >= m && zvStrICmp(s + n - m, suffix) == 0;
}

// Derives a code page from a locale name, which must be shorter than 256 bytes to fit the buffer.
// The order decides: a named charset goes before the language, and the language before ".utf8". So
// "ru_RU.koi8r" gives 20866, "de_DE.utf8" gives 1252 and "ja_JP.utf8" gives 65001.
static int ansiCodePageOf(const char* locale) {
    char name[256];  // without dashes
    size_t n = 0;
    for (const char* p = locale; *p; ++p)
        if (*p != '-') name[n++] = *p;
    name[n] = 0;
    if (strcmp(name, "C") == 0) return 1252;
    // The parts 11 and 12 have no number of their own.
    if (const char* iso = stristr(name, "iso8859")) {
        // The number follows the seven characters of "iso8859": "iso885915" gives 28590 + 15 =
        // 28605. Without a number atoi gives 0 and the search goes on.
        const int part = atoi(iso + 7);
        if (part == 11) return 874;
        if (part >= 1 && part <= 16 && part != 12) return 28590 + part;
    }
    if (const char* windows = stristr(name, ".cp125")) {
        // In ".cp1251" the character at index 6 is '1', which gives 1251.
        if (windows[6] >= '0' && windows[6] <= '8') return 1250 + windows[6] - '0';
    }

    // Matched at the end of the name and without dashes, since those have been removed: "euc-kr"
    // arrives as "euckr".
    static const struct {
        const char* ending;
        int codePage;
    } charsets[] = {{"big5", 950},    {"eucJP", 51932}, {"euckr", 949}, {"gb18030", 54936}, {"gb2312", 936},
                    {"koi8r", 20866}, {"koi8u", 21866}, {"sjis", 932},  {"tis620", 874}};
    for (const auto& charset : charsets)
        if (endsWithNoCase(name, charset.ending)) return charset.codePage;
    if (stristr(name, "gbk")) return 936;

    // A language decides before ".utf8" does: ANSI texts and names of its users are in that code page.
    static const struct {
        const char* languages;  // three bytes each
        int codePage;
    } groups[] = {
        {"cs_pl_", 1250},
        {"be_bg_mk_ro_ru_uk_", 1251},
        {"en_af_eu_ca_da_de_nl_fi_fr_ga_gd_hr_hu_is_it_lb_nn_no_pt_sk_sl_es_sr_sv_", 1252},
        {"el_", 1253},
        {"ku_tr_", 1254},
        {"he_yi_", 1255},
        {"ar_", 1256},
        {"et_lv_lt_", 1257},
        {"vi_", 1258},
    };
    // Steps through the list three bytes at a time and compares each entry with the start of the
    // name, so "pl_PL" matches at the second step of the first group.
    for (const auto& group : groups)
        for (const char* language = group.languages; *language; language += 3)
            if (strncmp(name, language, 3) == 0) return group.codePage;
    return endsWithNoCase(name, ".utf8") ? 65001 : 1252;
}

static std::atomic<int> ansiCodePage{0};  // 0: not known yet
static std::atomic<int> oemCodePage{65001};

int Psdk::getAnsiCodePage() {
    int codePage = ansiCodePage.load(std::memory_order_relaxed);
    if (codePage != 0) return codePage;
    const char* locale = getenv("LANG");
    // The length check keeps the name within the buffer of ansiCodePageOf.
    codePage = locale && strlen(locale) < 256 ? ansiCodePageOf(locale) : 1252;
    // If another thread stores 1251 between the load and the exchange, the exchange fails, puts
    // 1251 into unknown, and that is returned.
    int unknown = 0;  // a value that was set meanwhile stays
    return ansiCodePage.compare_exchange_strong(unknown, codePage) ? codePage : unknown;
}

// Setting 0 means "not known", so the next query derives the page from LANG again.
void Psdk::setAnsiCodePage(int codePage) { ansiCodePage = codePage; }
int Psdk::getOemCodePage() { return oemCodePage; }
void Psdk::setOemCodePage(int codePage) { oemCodePage = codePage; }

// ---- Random bytes ----

bool Psdk::getRandomBytes(void* out, unsigned int n, bool mayWait) {
    for (unsigned int done = 0; done < n;) {
        // The call may deliver fewer bytes than asked for, so the loop goes on behind those it
        // has. On failure the front of out may already be filled.
        const ssize_t got = getrandom(static_cast<char*>(out) + done, n - done, mayWait ? 0 : GRND_NONBLOCK);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        done += static_cast<unsigned int>(got);
    }
    return true;
}

// ---- Processes and threads ----

unsigned int Psdk::getProcessId() { return static_cast<unsigned int>(getpid()); }

// Counted only in the child, which starts with its parent's count: a grandchild has 2, if the
// forks were noticed from the start.
static std::atomic<unsigned int> forks{0};

static void noticeForks() {
    // A count above zero shows that the handlers were registered before the fork, and a child
    // inherits them. A second registration would run them twice at each fork.
    if (forks > 0) return;  // forked just when the parent was about to be through with this
    // A child has only the thread that forked. A lock held by another thread at that moment would
    // never be released there, so all are taken before the fork and released on both sides.
    pthread_atfork(
        ProcessLock::takeAll, [] { ProcessLock::releaseAll(false); },
        [] {
            forks++;
            ProcessLock::releaseAll(true);
        });
}

// From the first call on, forks are noticed.
unsigned int Psdk::numForks() {
    static std::atomic<bool> areNoticed{false};
    static std::once_flag once;
    // Spares later calls the once flag.
    if (!areNoticed.load(std::memory_order_acquire)) {
        std::call_once(once, noticeForks);
        areNoticed = true;
    }
    // Relaxed is enough: the count changes only in a new child, while it has a single thread.
    return forks.load(std::memory_order_relaxed);
}

bool Psdk::startThread(void* (*run)(void*), void* argument) {
    // Taken before the thread exists, so that it never runs without the hold.
    LibraryHold::take();
    pthread_attr_t detached;
    pthread_attr_init(&detached);
    // A detached thread frees its resources when it ends, as nobody joins it.
    pthread_attr_setdetachstate(&detached, PTHREAD_CREATE_DETACHED);
    pthread_t thread;
    const bool started = pthread_create(&thread, &detached, run, argument) == 0;
    pthread_attr_destroy(&detached);
    return started;
}

// ---- Locks ----

#ifdef ZV_FUTEX_LOCK
static void callFutex(std::atomic<int>& word, int operation, int value) {
    // The kernel looks at a plain int at this address, so the atomic must consist of nothing else.
    static_assert(sizeof word == sizeof(int));
    const int error = errno;  // a lock leaves it alone
    // A wait sleeps only if the word still holds the value, so a release just before it isn't
    // missed. The private flag limits this to threads of one process.
    syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, nullptr, nullptr, 0);
    errno = error;
}

// Whoever has waited can't know whether others still do, and takes the lock as one that is awaited.
void SystemLock::wait() {
    while (m_state.exchange(kAwaited, std::memory_order_acquire) != kFree) callFutex(m_state, FUTEX_WAIT, kAwaited);
}

void SystemLock::wakeOne() { callFutex(m_state, FUTEX_WAKE, 1); }
#endif

// ---- Failures ----

void StringBuffer::appendLastOsErrorText() {
    // The GNU form of strerror_r may return a fixed text and leave this buffer unused, so its
    // result is what gets appended.
    char room[256];
    append(strerror_r(errno, room, sizeof room));
}

void Psdk::logLastError(LogBase& log) {
    // Kept first, because logging may change errno, and put back at the end for the caller.
    const int code = errno;
    StringBuffer message;
    message.appendLastOsErrorText();
    log.LogDataLong("errno", code);
    log.LogDataSb("osErrorMessage", message);
    errno = code;
}
