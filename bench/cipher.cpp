// Ciphers beside libcrypto: records under a kept key, as in a connection, and whole messages, each with its own key.
// Then random bytes, drawn by many threads.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <memory>
#include <vector>

#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/random/ZelvaneRand.h"

struct Kind {
    const char* name;
    int algorithm, mode;
    bool encrypt;
    const EVP_CIPHER* (*peer)();
};

static const Kind kKinds[] = {
    {"AesCbcEncrypt", 2, 0, true, EVP_aes_128_cbc},  {"AesCbcDecrypt", 2, 0, false, EVP_aes_128_cbc},
    {"AesCtr", 2, 3, true, EVP_aes_128_ctr},         {"AesGcmEncrypt", 2, 6, true, EVP_aes_128_gcm},
    {"AesGcmDecrypt", 2, 6, false, EVP_aes_128_gcm}, {"ChaChaPoly1305", 12, 7, true, EVP_chacha20_poly1305},
    {"TripleDesCbc", 7, 0, true, EVP_des_ede3_cbc}};

static const unsigned char kKey[32] = {1, 2, 3}, kIv[16] = {4, 5, 6};

static void prepare(const Kind& kind, _zvSymSettings& settings) {
    settings.m_cipherMode = kind.mode;
    settings.setKeyLength(kind.algorithm == 2 ? 128 : 256, kind.algorithm);
    settings.m_secretKey.append(kKey, kind.algorithm == 2 ? 16 : 32);
    settings.setIV2(kIv, kind.mode < 6 ? 16 : 12);
    settings.m_aad.append(kIv, 13);
}

// ---- Records ----

static void records(benchmark::State& state, const Kind& kind) {
    const std::vector<unsigned char> in(static_cast<size_t>(state.range(0)));
    const unsigned int n = static_cast<unsigned int>(in.size());
    LogNull log;
    _zvSymSettings settings;
    prepare(kind, settings);
    std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(kind.algorithm));
    _zvCryptContext context;
    crypt->_initCrypt(kind.encrypt, settings, &context, log);
    context.loadInitialIv(crypt->m_blockSize, settings);
    settings.m_ignoreGcmTag = true;  // there is no true tag to compare with
    DataBuffer out;
    for (auto _ : state) {
        out.clear();
        if (settings.isAeadMode()) settings.setIV2(kIv, 12);
        if (kind.mode == 6) crypt->gcm_decrypt_setup(context, settings, log);
        if (kind.mode == 7) crypt->aead_encrypt_setup(context, settings, log);
        if (kind.encrypt) {
            crypt->encryptSegment(&context, settings, in.data(), n, out, log);
        } else {
            crypt->decryptSegment(&context, settings, in.data(), n, out, log);
        }
        if (kind.mode == 6 && kind.encrypt) crypt->gcm_encrypt_finalize(context, settings, log);
        if (kind.mode == 6 && !kind.encrypt) crypt->gcm_decrypt_finalize(context, settings, log);
        if (kind.mode == 7) crypt->aead_encrypt_finalize(context, settings, log);
        benchmark::DoNotOptimize(out.getData2());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(in.size()));
}

static void recordsLibcrypto(benchmark::State& state, const Kind& kind) {
    const std::vector<unsigned char> in(static_cast<size_t>(state.range(0)));
    std::vector<unsigned char> out(in.size() + 16);
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_CipherInit_ex(context, kind.peer(), nullptr, kKey, kIv, kind.encrypt);
    EVP_CIPHER_CTX_set_padding(context, 0);
    for (auto _ : state) {
        int n;
        unsigned char tag[16];
        if (kind.mode >= 6) {
            EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, kIv, kind.encrypt);
            EVP_CipherUpdate(context, nullptr, &n, kIv, 13);
        }
        EVP_CipherUpdate(context, out.data(), &n, in.data(), static_cast<int>(in.size()));
        if (kind.mode >= 6) {
            EVP_CipherFinal_ex(context, out.data() + n, &n);
            if (kind.encrypt) EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, 16, tag);
        }
        benchmark::DoNotOptimize(out.data());
    }
    EVP_CIPHER_CTX_free(context);
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(in.size()));
}

// ---- Whole messages ----

static void messages(benchmark::State& state, const Kind& kind) {
    LogNull log;
    _zvSymSettings settings;
    prepare(kind, settings);
    settings.m_ignoreGcmTag = true;
    DataBuffer in, out;
    in.appendCharN(0, static_cast<unsigned int>(state.range(0)));
    std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(kind.algorithm));
    for (auto _ : state) {
        out.clear();
        if (kind.encrypt) {
            crypt->encryptAll(settings, in, out, log);
        } else {
            crypt->decryptAll(settings, in, out, log);
        }
        benchmark::DoNotOptimize(out.getData2());
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

static void messagesLibcrypto(benchmark::State& state, const Kind& kind) {
    const std::vector<unsigned char> in(static_cast<size_t>(state.range(0)));
    std::vector<unsigned char> out(in.size() + 32);
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    for (auto _ : state) {
        int n;
        unsigned char tag[16];
        EVP_CipherInit_ex(context, kind.peer(), nullptr, kKey, kIv, kind.encrypt);
        if (kind.mode >= 6) EVP_CipherUpdate(context, nullptr, &n, kIv, 13);
        EVP_CipherUpdate(context, out.data(), &n, in.data(), static_cast<int>(in.size()));
        EVP_CipherFinal_ex(context, out.data() + n, &n);
        if (kind.mode >= 6 && kind.encrypt) EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, 16, tag);
        benchmark::DoNotOptimize(out.data());
    }
    EVP_CIPHER_CTX_free(context);
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

// ---- Random bytes ----

static void RandomBytes(benchmark::State& state) {
    DataBuffer out;
    for (auto _ : state) {
        out.clear();
        ZelvaneRand::randomBytes(static_cast<unsigned int>(state.range(0)), out);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(RandomBytes)->Arg(16)->Arg(16384)->Threads(1)->Threads(8)->UseRealTime();

static void RandomBytesLibcrypto(benchmark::State& state) {
    std::vector<unsigned char> out(static_cast<size_t>(state.range(0)));
    for (auto _ : state) RAND_bytes(out.data(), static_cast<int>(out.size()));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(RandomBytesLibcrypto)->Arg(16)->Arg(16384)->Threads(1)->Threads(8)->UseRealTime();

static const bool registered = [] {
    for (const Kind& kind : kKinds) {
        const std::string name = kind.name;
        for (int64_t size : {64, 1024, 16384}) {
            benchmark::RegisterBenchmark(("Records/" + name).c_str(), records, kind)->Arg(size);
            benchmark::RegisterBenchmark(("RecordsLibcrypto/" + name).c_str(), recordsLibcrypto, kind)->Arg(size);
            benchmark::RegisterBenchmark(("Messages/" + name).c_str(), messages, kind)->Arg(size);
            benchmark::RegisterBenchmark(("MessagesLibcrypto/" + name).c_str(), messagesLibcrypto, kind)->Arg(size);
        }
    }
    return true;
}();
