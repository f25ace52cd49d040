/*
 * Builds a counting semaphore with a timed wait from a mutex, a condition variable and a small
 * counter. giveGreenLight raises the counter and signals; waitForGreenLight sleeps until it can
 * take one off or the deadline passes. Both refuse to work before initSemaphore has succeeded.
 */
#include "core/threads/_zvSemaphore.h"

#include <cerrno>
#include <ctime>
#include <new>

#include "core/log/LogBase.h"
#include "core/platform/Portable.h"

// Waits follow a clock that nobody sets, so that a change of the time of day doesn't shorten or stretch them. The POSIX
// threads of Windows take deadlines by the time of day only.
static constexpr clockid_t kClock = kIsWindows ? CLOCK_REALTIME : CLOCK_MONOTONIC;

_zvSemaphore::~_zvSemaphore() {
    if (m_marker == kAlive && m_initialized) {
        pthread_cond_destroy(&m_given);
        pthread_mutex_destroy(&m_mutex);
    }
    m_marker = 0;
}

_zvSemaphore* _zvSemaphore::createNewSemaphore(int initial, LogBase& log) {
    auto* semaphore = new (std::nothrow) _zvSemaphore;
    if (semaphore && semaphore->initSemaphore(initial, log)) return semaphore;
    delete semaphore;
    return nullptr;
}

bool _zvSemaphore::initSemaphore(int initial, LogBase& log) {
    if (m_marker != kAlive) return false;
    if (!m_initialized) {
        pthread_condattr_t attributes;
        pthread_condattr_init(&attributes);
        pthread_condattr_setclock(&attributes, kClock);
        // The pthread calls return their error code instead of setting errno, so it is put there
        // before the error is logged.
        errno = pthread_cond_init(&m_given, &attributes);
        if (errno == 0) errno = pthread_mutex_init(&m_mutex, nullptr);
        pthread_condattr_destroy(&attributes);
        m_initialized = errno == 0;
        if (!m_initialized) {
            log.LogLastErrorOS();
            return failWith(log, "Failed to initialize semaphore.");
        }
    }
    // A repeated call keeps the mutex and the condition and just sets the count anew.
    m_pending = initial == 1 ? 1 : 0;
    return true;
}

bool _zvSemaphore::waitForGreenLight(unsigned int ms, bool& timedOut, LogBase& log) {
    timedOut = false;
    if (m_marker != kAlive) return false;
    if (!m_initialized) return failWith(log, "No semaphore.");
    timespec deadline;
    clock_gettime(kClock, &deadline);
    deadline.tv_sec += ms / 1000;
    deadline.tv_nsec += ms % 1000 * 1000000L;
    // With 10.5 s on the clock and 2750 ms to wait, the sum is 12 s and 1250000000 ns, which
    // becomes 13.25 s. One carry is enough, as both parts are below a second.
    if (deadline.tv_nsec >= 1000000000L) {
        deadline.tv_nsec -= 1000000000L;
        ++deadline.tv_sec;
    }

    // The deadline is absolute, so waking without a green light doesn't lengthen the wait.
    int result = 0;
    pthread_mutex_lock(&m_mutex);
    while (m_pending == 0 && result == 0) result = pthread_cond_timedwait(&m_given, &m_mutex, &deadline);
    // The count decides, not the result: a green light that arrives just as the time runs out is
    // still taken.
    const bool given = m_pending > 0;
    if (given) --m_pending;
    pthread_mutex_unlock(&m_mutex);
    if (given) return true;
    timedOut = result == ETIMEDOUT;
    if (!timedOut) {
        errno = result;
        log.LogLastErrorOS();
        log.LogError("Failed to wait on semaphore.");
    }
    return false;
}

bool _zvSemaphore::giveGreenLight(LogBase& log) {
    if (m_marker != kAlive) return false;
    if (!m_initialized) return failWith(log, "No semaphore.");
    pthread_mutex_lock(&m_mutex);
    // At the limit a further green light is dropped, and the call still succeeds.
    if (m_pending < kMostPending) {
        ++m_pending;
        pthread_cond_signal(&m_given);
    }
    pthread_mutex_unlock(&m_mutex);
    return true;
}
