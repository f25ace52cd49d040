#include "core/base/PasswordRounds.h"

#include "core/base/InputLimits.h"
#include "core/log/LogBase.h"

static thread_local uint64_t numTaken = 0;

std::atomic<bool> PasswordRounds::s_wereTaken{false};

void PasswordRounds::forget() { numTaken = 0; }

bool PasswordRounds::take(uint64_t rounds, LogBase& log) {
    if (numTaken + rounds <= InputLimits::kPasswordRoundsOfCall) {
        numTaken += rounds;
        s_wereTaken.store(true, std::memory_order_relaxed);
        return true;
    }
    log.LogError("The input has more keys under passwords, or keys that take more rounds, than any honest one.");
    log.LogDataInt64("passwordRounds", static_cast<int64_t>(numTaken + rounds));
    return false;
}
