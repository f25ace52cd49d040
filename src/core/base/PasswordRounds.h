#pragma once

#include <atomic>
#include <cstdint>

class LogBase;

// Files say how many rounds it takes to make a key from a password, and many keys may stand in one. So the rounds of a
// call are counted, each as long as one of HMAC with SHA-256.
class PasswordRounds {
  public:
    static bool wereTaken() { return s_wereTaken.load(std::memory_order_relaxed); }
    static void beginCall() {
        if (wereTaken()) forget();
    }
    // To be asked before the work. False, with the reason in the log, when it would be more than InputLimits allows.
    static bool take(uint64_t rounds, LogBase& log);

  private:
    static void forget();

    static std::atomic<bool> s_wereTaken;  // by any thread: few programs need them, and each call looks here
};
