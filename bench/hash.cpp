// Digests, HMAC and keys from passwords beside libcrypto. Every measurement of ours is followed by libcrypto's.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/Pkcs5.h"

static void digest(benchmark::State& state, const HashAlgorithm& algorithm) {
    const std::vector<unsigned char> message(state.range(0), 'x');
    unsigned char out[HashState::kMaxDigest];
    for (auto _ : state) {
        digestOf(algorithm, message.data(), message.size(), out);
        benchmark::DoNotOptimize(out);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

static void digestLibcrypto(benchmark::State& state, const EVP_MD* algorithm) {
    const std::vector<unsigned char> message(state.range(0), 'x');
    unsigned char out[EVP_MAX_MD_SIZE];
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    for (auto _ : state) {
        EVP_DigestInit_ex(context, algorithm, nullptr);
        EVP_DigestUpdate(context, message.data(), message.size());
        EVP_DigestFinal_ex(context, out, nullptr);
        benchmark::DoNotOptimize(out);
    }
    EVP_MD_CTX_free(context);
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

static void deriveKey(benchmark::State& state, const char* hashName) {
    DataBuffer salt, key;
    salt.appendStr("0123456789abcdef");
    LogNull log;
    for (auto _ : state) Pkcs5::Pbkdf2("correct horse", hashName, salt, 600000, 32, key, log);
}

static void deriveKeyLibcrypto(benchmark::State& state, const EVP_MD* algorithm) {
    unsigned char key[32];
    for (auto _ : state) {
        PKCS5_PBKDF2_HMAC("correct horse", 13, reinterpret_cast<const unsigned char*>("0123456789abcdef"), 16, 600000,
                          algorithm, sizeof key, key);
    }
}

int main(int argc, char** argv) {
    const struct {
        const char* name;
        const HashAlgorithm& algorithm;
        const char* libcryptoName;
    } digests[] = {{"MD5", kMd5, "md5"},
                   {"SHA-1", kSha1, "sha1"},
                   {"SHA-256", kSha256, "sha256"},
                   {"SHA-512", kSha512, "sha512"},
                   {"SHA3-256", kSha3_256, "sha3-256"},
                   {"RIPEMD-160", kRipemd160, "ripemd160"}};
    for (const auto& d : digests) {
        const EVP_MD* peer = EVP_MD_fetch(nullptr, d.libcryptoName, nullptr);
        for (int size : {64, 16384}) {
            benchmark::RegisterBenchmark(d.name, digest, d.algorithm)->Arg(size);
            benchmark::RegisterBenchmark((std::string(d.name) + " libcrypto").c_str(), digestLibcrypto, peer)
                ->Arg(size);
        }
    }
    for (const char* name : {"sha1", "sha256", "sha512"}) {
        const std::string label = std::string("PBKDF2 ") + name;
        benchmark::RegisterBenchmark(label.c_str(), deriveKey, name)->Unit(benchmark::kMillisecond);
        benchmark::RegisterBenchmark((label + " libcrypto").c_str(), deriveKeyLibcrypto, EVP_get_digestbyname(name))
            ->Unit(benchmark::kMillisecond);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
