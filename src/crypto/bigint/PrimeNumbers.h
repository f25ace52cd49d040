#pragma once

#include "crypto/bigint/mp_int.h"

class LogBase;
class ProgressMonitor;

// Tests for primes, and searches for random ones. The powers under them take the same steps for all numbers; a search
// shows how many numbers it passed over, not the one that it found.
class PrimeNumbers {
  public:
    // The Miller-Rabin test with so many random bases: each leaves a composite number at most one chance in four.
    static bool isPrime(const mp_int& v, int rounds, LogBase& log);
    // How many rounds leave a random number of that size less than one chance in 2^80.
    static int roundsForRandom(int bits);

    static bool randomNumber(int bits, mp_int& v, LogBase& log);  // below 2^bits

    // A random prime of exactly so many bits, its two highest ones set, so that a product of two has all bits that it
    // can. Without a common factor between prime − 1 and `coprime`, unless that is 0.
    static bool randomPrime(int bits, unsigned int coprime, mp_int& prime, LogBase& log);
    // The first prime from `start` on in steps of `step`, as long as it has no more than so many bits. withDouble: for
    // which 2·prime + 1 is a prime too.
    static bool nextPrime(const mp_int& start, const mp_int& step, int bits, bool withDouble, mp_int& prime,
                          ProgressMonitor* monitor, LogBase& log);
};
