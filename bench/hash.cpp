// Digests, MACs and keys from passwords beside libcrypto. Each row runs both in turns, so that a busy machine slows
// both alike; `ratio` is our time by libcrypto's, the median of the turns.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/Pkcs5.h"

// Digests and password-based keys are timed against libcrypto. main registers the rows; digest and
// deriveKey wrap the two implementations as functions without arguments, and inTurns times them
// one after the other with secondsOf. Only our time goes to the library as the row's time;
// libcrypto's shows up in the ratio alone. A row's name is also the name by which libcrypto looks
// up the algorithm, so it has to be spelled libcrypto's way.
static double secondsOf(const std::function<void()>& work, int times) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < times; ++i) work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

static void inTurns(benchmark::State& state, int timesPerTurn, const std::function<void()>& ours,
                    const std::function<void()>& theirs) {
    std::vector<double> ratios;
    for (auto _ : state) {
        const double our = secondsOf(ours, timesPerTurn);
        // The time of the whole turn, so a row with 500 calls per turn reports 500 calls, not one.
        state.SetIterationTime(our);
        ratios.push_back(our / secondsOf(theirs, timesPerTurn));
    }
    // Puts only the middle element in its place, which is enough for the median. Of 7 ratios it is
    // the fourth; of an even number, the upper of the middle two.
    std::nth_element(ratios.begin(), ratios.begin() + ratios.size() / 2, ratios.end());
    state.counters["ratio"] = ratios[ratios.size() / 2];
}

static void digest(benchmark::State& state, const std::function<void(const void*, size_t, unsigned char*)>& ours,
                   const char* libcryptoName) {
    const std::vector<unsigned char> message(state.range(0), 'x');
    unsigned char out[EVP_MAX_MD_SIZE];
    // Fetched once, so that the lookup by name stays out of the time.
    EVP_MD* algorithm = EVP_MD_fetch(nullptr, libcryptoName, nullptr);
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    // Short messages are repeated more often, to make a turn long enough to measure: 500 times 64
    // bytes is 32,000, 5 times 16,384 is 81,920.
    const int timesPerTurn = message.size() < 1000 ? 500 : 5;
    inTurns(
        state, timesPerTurn, [&] { ours(message.data(), message.size(), out); },
        [&] {
            EVP_DigestInit_ex(context, algorithm, nullptr);
            EVP_DigestUpdate(context, message.data(), message.size());
            EVP_DigestFinal_ex(context, out, nullptr);
        });
    // An iteration handles timesPerTurn messages, so the count is multiplied by it.
    state.SetBytesProcessed(state.iterations() * state.range(0) * timesPerTurn);
    EVP_MD_CTX_free(context);
    EVP_MD_free(algorithm);
}

static void deriveKey(benchmark::State& state, const char* hashName) {
    constexpr int kRounds = 600000;
    DataBuffer salt, key;
    salt.appendStr("0123456789abcdef");
    LogNull log;
    unsigned char out[32];
    // One derivation per turn, as each has 600,000 rounds. SHA-1 yields 20 bytes, so the 32 wanted
    // take two blocks and twice the rounds, while SHA-256 and SHA-512 need one block.
    inTurns(
        state, 1, [&] { Pkcs5::Pbkdf2("correct horse", hashName, salt, kRounds, sizeof out, key, log); },
        [&] {
            // The -1 lets libcrypto find the password's length by its terminating zero.
            PKCS5_PBKDF2_HMAC("correct horse", -1, salt.getData2(), static_cast<int>(salt.getSize()), kRounds,
                              EVP_get_digestbyname(hashName), sizeof out, out);
        });
}

int main(int argc, char** argv) {
    const struct {
        const HashAlgorithm& algorithm;
        const char* name;
    } digests[] = {{kMd5, "md5"},           {kSha1, "sha1"},         {kSha256, "sha256"},      {kSha512, "sha512"},
                   {kSha3_256, "sha3-256"}, {kSha3_512, "sha3-512"}, {kRipemd160, "ripemd160"}};
    for (const auto& d : digests) {
        // Refers to an element of digests, which lives until main returns and so through all the
        // runs.
        auto ours = [&d](const void* p, size_t n, unsigned char* out) { digestOf(d.algorithm, p, n, out); };
        benchmark::RegisterBenchmark(d.name, digest, ours, d.name)->Arg(64)->Arg(16384)->UseManualTime();
    }
    // Brings the call into the form that digest expects. The 64 bytes of output match the 512 bits
    // of blake2b512.
    auto blake2b = [](const void* p, size_t n, unsigned char* out) {
        _zvBlake2b::blake2_bytes(p, static_cast<unsigned int>(n), nullptr, 0, 64, out);
    };
    benchmark::RegisterBenchmark("blake2b512", digest, blake2b, "blake2b512")->Arg(64)->Arg(16384)->UseManualTime();
    for (const char* name : {"sha1", "sha256", "sha512"}) {
        benchmark::RegisterBenchmark((std::string("pbkdf2-") + name).c_str(), deriveKey, name)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond)
            ->Iterations(7);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
