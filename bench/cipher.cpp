// Ciphers beside libcrypto: records under a kept key, as in a connection, and whole messages, each with its own key.
// Then random bytes, drawn by many threads.
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <functional>
#include <memory>
#include <vector>

#include "Beside.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/random/ZelvaneRand.h"

// One row of the table: the numbers that select our cipher and its mode, the direction, and the
// function that gives libcrypto's counterpart. Modes from 6 on are treated as authenticated ones,
// with a 12-byte IV, additional data and a tag.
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

// The bytes not listed are zero. libcrypto takes as many from the front as the cipher needs: 16,
// 24 or 32 of the key, and 16, 8 or 12 of the IV.
static const unsigned char kKey[32] = {1, 2, 3}, kIv[16] = {4, 5, 6};

static void prepare(const Kind& kind, _zvSymSettings& settings) {
    settings.m_cipherMode = kind.mode;
    settings.setKeyLength(kind.algorithm == 2 ? 128 : 256, kind.algorithm);
    settings.m_secretKey.append(kKey, kind.algorithm == 2 ? 16 : 32);
    settings.setIV2(kIv, kind.mode < 6 ? 16 : 12);
    // 13 bytes of additional data, as many as Libcrypto::run passes, so that both sides
    // authenticate the same amount.
    settings.m_aad.append(kIv, 13);
    settings.m_ignoreGcmTag = true;  // there is no true one to compare with
}

// Runs both in turns, each as often as makes a turn long enough to measure.
static void inTurns(benchmark::State& state, const std::function<bool()>& ours, const std::function<bool()>& theirs) {
    // 200 messages of 64 bytes make 12800 bytes in a turn, and 20 of 16384 make 327680.
    const int times = state.range(0) < 16384 ? 200 : 20;
    auto turn = [times](const std::function<bool()>& work) {
        for (int i = 0; i < times; i++) {
            // The first failure ends the turn, and beside() then reports the error.
            if (!work()) return false;
        }
        return true;
    };
    beside(
        state, [&] { return turn(ours); }, [&] { return turn(theirs); });
    // Counts one side's bytes; the peer's are not added.
    state.SetBytesProcessed(state.iterations() * state.range(0) * times);
}

// The peer of both kinds of case. It owns its context, which is created before the constructor's
// body calls start(). It only refers to the Kind, which must outlive it.
class Libcrypto {
  public:
    explicit Libcrypto(const Kind& kind) : m_kind(kind) { start(); }
    ~Libcrypto() { EVP_CIPHER_CTX_free(m_context); }
    // A message with its own key, and another one under the same key.
    bool start() {
        // Passing the key makes libcrypto prepare it again, which is what a message with its own
        // key costs. Without padding the input must be whole blocks, and 64, 1024 and 16384 are
        // multiples of both 16 and 8.
        return EVP_CipherInit_ex(m_context, m_kind.peer(), nullptr, kKey, kIv, m_kind.encrypt) &&
               EVP_CIPHER_CTX_set_padding(m_context, 0);
    }
    bool next() {
        // Below mode 6 nothing is set up again. From there on only the IV is set anew; the null
        // cipher and key keep the prepared ones.
        return m_kind.mode < 6 || EVP_CipherInit_ex(m_context, nullptr, nullptr, nullptr, kIv, m_kind.encrypt);
    }
    // The tag that decryption compares is a wrong one.
    bool run(const DataBuffer& in) {
        int n;
        m_out.resize(in.getSize() + 32);
        // A null output marks the bytes as additional data, which must come before the message
        // itself.
        if (m_kind.mode >= 6) EVP_CipherUpdate(m_context, nullptr, &n, kIv, 13);
        const bool ok = EVP_CipherUpdate(m_context, m_out.data(), &n, in.getData2(), static_cast<int>(in.getSize()));
        unsigned char tag[16] = {};
        // The expected tag has to be set before the final call, while the computed one can be read
        // only after it.
        if (m_kind.mode >= 6 && !m_kind.encrypt) EVP_CIPHER_CTX_ctrl(m_context, EVP_CTRL_AEAD_SET_TAG, 16, tag);
        EVP_CipherFinal_ex(m_context, m_out.data() + n, &n);
        if (m_kind.mode >= 6 && m_kind.encrypt) EVP_CIPHER_CTX_ctrl(m_context, EVP_CTRL_AEAD_GET_TAG, 16, tag);
        // Only the update counts. The final call compares the tag when decrypting, and its result
        // is left out of the answer.
        return ok;
    }

  private:
    const Kind& m_kind;
    EVP_CIPHER_CTX* m_context = EVP_CIPHER_CTX_new();
    std::vector<unsigned char> m_out;
};

static void records(benchmark::State& state, const Kind& kind) {
    LogNull log;
    _zvSymSettings settings;
    prepare(kind, settings);
    DataBuffer in, out;
    in.appendCharN(0, static_cast<unsigned int>(state.range(0)));
    std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(kind.algorithm));
    _zvCryptContext context;
    // The key is prepared once, before the timing, so that a round measures the records alone.
    crypt->_initCrypt(kind.encrypt, settings, &context, log);
    context.loadInitialIv(crypt->m_blockSize, settings);
    auto ours = [&] {
        out.clear();
        // Authenticated modes start each record from the same IV; the others go on with what the
        // context holds.
        if (settings.isAeadMode()) settings.setIV2(kIv, 12);
        if (kind.mode == 6) crypt->gcm_decrypt_setup(context, settings, log);
        if (kind.mode == 7) crypt->aead_encrypt_setup(context, settings, log);
        const bool ok = kind.encrypt ? crypt->encryptSegment(&context, settings, in.getData2(), in.getSize(), out, log)
                                     : crypt->decryptSegment(&context, settings, in.getData2(), in.getSize(), out, log);
        if (kind.mode == 6 && kind.encrypt) crypt->gcm_encrypt_finalize(context, settings);
        if (kind.mode == 6 && !kind.encrypt) crypt->gcm_decrypt_finalize(context, settings, log);
        if (kind.mode == 7) crypt->aead_encrypt_finalize(context, settings, log);
        return ok;
    };
    Libcrypto peer(kind);
    // next() keeps the prepared key, as our side does here.
    inTurns(state, ours, [&] { return peer.next() && peer.run(in); });
}

static void messages(benchmark::State& state, const Kind& kind) {
    LogNull log;
    _zvSymSettings settings;
    prepare(kind, settings);
    DataBuffer in, out;
    in.appendCharN(0, static_cast<unsigned int>(state.range(0)));
    std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(kind.algorithm));
    auto ours = [&] {
        out.clear();
        // Works from the settings alone, with no context kept between messages, so each message
        // pays for preparing the key. The peer does the same through start().
        return kind.encrypt ? crypt->encryptAll(settings, in, out, log) : crypt->decryptAll(settings, in, out, log);
    };
    Libcrypto peer(kind);
    inTurns(state, ours, [&] { return peer.start() && peer.run(in); });
}

// ---- Random bytes ----

static void RandomBytes(benchmark::State& state) {
    // Each thread runs this function itself, so each has a buffer of its own, and what they may
    // contend for is the generator.
    DataBuffer out;
    for (auto _ : state) {
        out.clear();
        ZelvaneRand::randomBytes(static_cast<unsigned int>(state.range(0)), out);
    }
    state.SetItemsProcessed(state.iterations());
}
// Elapsed time shows how far eight threads delay each other.
BENCHMARK(RandomBytes)->Arg(16)->Arg(16384)->Threads(1)->Threads(8)->UseRealTime();

static void RandomBytesLibcrypto(benchmark::State& state) {
    std::vector<unsigned char> out(static_cast<size_t>(state.range(0)));
    for (auto _ : state) RAND_bytes(out.data(), static_cast<int>(out.size()));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(RandomBytesLibcrypto)->Arg(16)->Arg(16384)->Threads(1)->Threads(8)->UseRealTime();

// Runs before main, so the cases are known when the library starts them. kKinds stands above in
// the same file and is ready by then. 7 kinds, 3 sizes and 2 ways of use make 42 cases.
static const bool registered = [] {
    for (const Kind& kind : kKinds) {
        const std::string name = kind.name;
        for (int64_t size : {64, 1024, 16384}) {
            benchmark::RegisterBenchmark(("Records/" + name).c_str(), records, kind)->Arg(size)->UseManualTime();
            benchmark::RegisterBenchmark(("Messages/" + name).c_str(), messages, kind)->Arg(size)->UseManualTime();
        }
    }
    return true;
}();
