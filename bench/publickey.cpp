// RSA, DSA and Diffie-Hellman beside libcrypto.
#include <benchmark/benchmark.h>
#include <openssl/bn.h>
#include <openssl/dh.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <string>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/dh/ZelvaneDh.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

// Times RSA signing, verifying and key generation and the Diffie-Hellman secret, with libcrypto
// doing the same kind of work. RSA keys for signing and verifying are made by the library and
// carried over as DER; for Diffie-Hellman the prime and the peer's value are converted. These keys
// and the contexts are prepared before the timing, so the timed calls hold just the operation
// itself. main registers the cases under names that carry the key sizes and then runs them.
static LogNull noLog;
static const unsigned char kHash[32] = {1, 2, 3};

// The same key on both sides.
struct RsaKeys {
    explicit RsaKeys(unsigned int bits) {
        Rsa2::make_key(bits / 8, 65537, own, noLog);
        DataBuffer der;
        own.toRsaPkcs1PrivateKeyDer(der, noLog);
        // d2i_PrivateKey moves the pointer it is given past the key, hence a local one.
        const unsigned char* p = der.getData2();
        theirs = d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &p, der.getSize());
        context = EVP_PKEY_CTX_new(theirs, nullptr);
    }
    ~RsaKeys() {
        EVP_PKEY_CTX_free(context);
        EVP_PKEY_free(theirs);
    }
    rsa_key own;
    EVP_PKEY* theirs;
    EVP_PKEY_CTX* context;
};

static void RsaSign(benchmark::State& state, unsigned int bits) {
    RsaKeys keys(bits);
    EVP_PKEY_sign_init(keys.context);
    // Has to follow the init call, and makes libcrypto wrap the hash in the SHA-256 identifier, as
    // PKCS #1 v1.5 signatures need.
    EVP_PKEY_CTX_set_signature_md(keys.context, EVP_sha256());
    DataBuffer sig;
    beside(
        state,
        [&] {
            sig.clear();
            return Rsa2::padAndSignHash(kHash, 32, Rsa2::kPkcs15, _zvHash::idSha256, 0, keys.own, 1, sig, noLog);
        },
        [&] {
            unsigned char out[1024];
            // Set anew in each pass, since EVP_PKEY_sign reads it as the room in out and
            // overwrites it with the signature's length.
            size_t n = sizeof out;
            return EVP_PKEY_sign(keys.context, out, &n, kHash, 32) == 1;
        });
}

static void RsaVerify(benchmark::State& state, unsigned int bits) {
    RsaKeys keys(bits);
    EVP_PKEY_verify_init(keys.context);
    EVP_PKEY_CTX_set_signature_md(keys.context, EVP_sha256());
    DataBuffer sig;
    Rsa2::padAndSignHash(kHash, 32, Rsa2::kPkcs15, _zvHash::idSha256, 0, keys.own, 1, sig, noLog);
    beside(
        state,
        [&] {
            bool valid = false;
            return Rsa2::verifyHash(sig.getData2(), sig.getSize(), kHash, 32, _zvHash::idSha256, Rsa2::kPkcs15,
                                    _zvHash::idSha256, valid, keys.own, 0, noLog) &&
                   valid;
        },
        [&] { return EVP_PKEY_verify(keys.context, sig.getData2(), sig.getSize(), kHash, 32) == 1; });
}

static void RsaKey(benchmark::State& state, unsigned int bits) {
    rsa_key key;
    beside(
        state, [&] { return Rsa2::make_key(bits / 8, 65537, key, noLog); },
        [&] {
            EVP_PKEY* theirs = EVP_RSA_gen(bits);
            EVP_PKEY_free(theirs);
            return theirs != nullptr;
        });
}

// The result is newly allocated, and the caller frees it.
static BIGNUM* toTheirs(const mp_int& v) {
    DataBuffer bytes;
    ZelvaneMp::mpint_to_db(v, bytes);
    return BN_bin2bn(bytes.getData2(), static_cast<int>(bytes.getSize()), nullptr);
}

// The peer's value to a private exponent of 256 bits.
static void DhSecret(benchmark::State& state, int group) {
    ZelvaneDh a, b;
    a.useOakleyGroup(group);
    b.useOakleyGroup(group);
    a.create_E(256, noLog);
    b.create_E(256, noLog);
    BIGNUM *p = toTheirs(a.getP().m_number), *base = toTheirs(b.getE().m_number), *x = BN_new(), *r = BN_new();
    // The first zero asks for a set top bit, so x has exactly 257 bits and its length doesn't vary
    // between runs.
    BN_rand(x, 257, 0, 0);
    BN_CTX* context = BN_CTX_new();
    BN_MONT_CTX* montgomery = BN_MONT_CTX_new();
    // Montgomery form needs an odd modulus, which a prime of this size is; setting it up here
    // keeps that work out of the timing.
    BN_MONT_CTX_set(montgomery, p, context);
    beside(
        state, [&] { return a.find_K(b.getE()); },
        [&] { return BN_mod_exp_mont_consttime(r, base, x, p, context, montgomery) == 1; });
    BN_MONT_CTX_free(montgomery);
    BN_CTX_free(context);
    for (BIGNUM* number : {p, base, x, r}) BN_free(number);
}

int main(int argc, char** argv) {
    const auto add = [](const std::string& name, auto&&... what) {
        return benchmark::RegisterBenchmark(name.c_str(), what...)->UseManualTime()->Unit(benchmark::kMicrosecond);
    };
    for (const unsigned int bits : {1024u, 2048u, 3072u, 4096u}) {
        const std::string name = "rsa" + std::to_string(bits);
        add(name + "/private", RsaSign, bits);
        add(name + "/public", RsaVerify, bits);
    }
    // The search for primes takes a random time, so a fixed forty keys go into the mean.
    add("rsa2048/key", RsaKey, 2048u)->Iterations(40);
    // Groups 14 and 16 are the standard ones with primes of 2048 and 4096 bits.
    add("dh2048/secret", DhSecret, 14);
    add("dh4096/secret", DhSecret, 16);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
