// Elliptic curves beside libcrypto.
#include <benchmark/benchmark.h>
#include <openssl/ec.h>
#include <openssl/evp.h>

#include <string>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/random/_zvPrng.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/ec/_zvEccKey.h"

// Key generation, shared secrets and signatures are timed against libcrypto, on five curves and on
// X25519 and Ed25519. main registers the rows, and each function prepares its keys and contexts
// first, then gives beside one function per side that returns whether the operation succeeded.
// CurveKeys makes the keys with our code and converts them, so both sides work on the same
// numbers. Contexts are set up once and reused, so for ECDH and ECDSA only the operation itself is
// timed.
static LogNull noLog;

// Lets the key and signing code, which takes a _zvPrng, draw from ZelvaneRand, the source that
// X25519Key uses directly.
class BenchPrng : public _zvPrng {
  public:
    bool prng_read(unsigned int n, DataBuffer& out, LogBase&) override { return ZelvaneRand::randomBytes(n, out); }
};

// The same key on both sides, and another one's public half.
struct CurveKeys {
    explicit CurveKeys(const char* curve) : name(curve) {
        // Both keys must exist before convert reads them. Only the pointer to the curve's name is
        // kept, so the string has to outlive this object; the literals in main do.
        own.generateNewKey(curve, prng, noLog);
        peer.generateNewKey(curve, prng, noLog);
        theirOwn = convert(own);
        theirPeer = convert(peer);
        // A fixed pattern of 1, 8, 15 and so on up to 218, which still fits a byte. The 32 bytes
        // stand in for a digest on every curve, the larger ones included.
        for (int i = 0; i < 32; i++) hash[i] = (unsigned char)(i * 7 + 1);
    }
    // The object owns both converted keys; a copy of it would free them twice.
    ~CurveKeys() {
        EVP_PKEY_free(theirOwn);
        EVP_PKEY_free(theirPeer);
    }
    static EVP_PKEY* convert(const _zvEccKey& key) {
        DataBuffer der;
        key.toEccPkcs1PrivateKeyDer(der, noLog);
        // d2i_PrivateKey moves the pointer past what it has read, so it gets a local one. The
        // returned key is the caller's to free, and null if the DER can't be parsed.
        const unsigned char* p = der.getData2();
        return d2i_PrivateKey(EVP_PKEY_EC, nullptr, &p, (long)der.getSize());
    }

    const char* name;
    BenchPrng prng;
    _zvEccKey own, peer;
    EVP_PKEY *theirOwn, *theirPeer;
    unsigned char hash[32];
};

static void MakeKey(benchmark::State& state, const char* curve) {
    CurveKeys keys(curve);
    _zvEccKey fresh;
    // libcrypto's name for this curve is prime256v1; the other names are passed on as they are.
    // The std::string makes this a comparison of text rather than of addresses.
    const std::string theirName = keys.name == std::string("secp256r1") ? "prime256v1" : keys.name;
    beside(
        state, [&] { return fresh.generateNewKey(keys.name, keys.prng, noLog); },
        [&] {
            // Freeing the key is part of libcrypto's time.
            EVP_PKEY* key = EVP_EC_gen(theirName.c_str());
            EVP_PKEY_free(key);
            return key != nullptr;
        });
}

static void Ecdh(benchmark::State& state, const char* curve) {
    CurveKeys keys(curve);
    // The peer's point is checked once, outside the measurement, as ours is when it is loaded.
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(keys.theirOwn, nullptr);
    // Has to come before the peer is set, and prepares the context for any number of derivations.
    EVP_PKEY_derive_init(context);
    EVP_PKEY_derive_set_peer(context, keys.theirPeer);
    DataBuffer secret;
    beside(
        state,
        [&] {
            secret.clear();
            return keys.own.sharedSecret(keys.peer, secret, noLog);
        },
        [&] {
            unsigned char out[128];
            // On entry the size of the buffer, on return the length of the secret, so it is set
            // again for each run. The longest secret here, on secp521r1, takes 66 of the 128
            // bytes.
            size_t n = sizeof out;
            return EVP_PKEY_derive(context, out, &n) == 1;
        });
    EVP_PKEY_CTX_free(context);
}

static void EcdsaSign(benchmark::State& state, const char* curve) {
    CurveKeys keys(curve);
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(keys.theirOwn, nullptr);
    // One initialization serves all the signatures made in the loop.
    EVP_PKEY_sign_init(context);
    DataBuffer sig;
    beside(
        state,
        [&] {
            sig.clear();
            return keys.own.eccSignHash(keys.hash, 32, keys.prng, true, sig, noLog);
        },
        [&] {
            unsigned char out[256];
            // Reset for each run, because the call replaces it with the signature's length. A DER
            // signature on secp521r1 has at most 139 bytes.
            size_t n = sizeof out;
            return EVP_PKEY_sign(context, out, &n, keys.hash, 32) == 1;
        });
    EVP_PKEY_CTX_free(context);
}

static void EcdsaVerify(benchmark::State& state, const char* curve) {
    CurveKeys keys(curve);
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(keys.theirOwn, nullptr);
    EVP_PKEY_verify_init(context);
    DataBuffer sig;
    // Made once, ahead of the measurement, and verified by both sides. It has to be in DER, the
    // form that EVP_PKEY_verify reads.
    keys.own.eccSignHash(keys.hash, 32, keys.prng, true, sig, noLog);
    beside(
        state,
        [&] {
            // The call's result and the verdict are separate, and both must be true for the run to
            // count.
            bool valid = false;
            return keys.own.eccVerifyHash(sig.getData2(), sig.getSize(), false, keys.hash, 32, valid, noLog, 0) &&
                   valid;
        },
        [&] { return EVP_PKEY_verify(context, sig.getData2(), sig.getSize(), keys.hash, 32) == 1; });
    EVP_PKEY_CTX_free(context);
}

static void X25519Key(benchmark::State& state) {
    unsigned char publicKey[32], privateKey[32];
    beside(
        state,
        [&] {
            // Drawing the random bytes is part of our time, as libcrypto's key generation draws
            // its own.
            DataBuffer random;
            return ZelvaneRand::randomBytes(32, random) &&
                   _zvCurve25519b::genKeyAgreePair(random.getData2(), publicKey, privateKey);
        },
        [&] {
            EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519");
            EVP_PKEY_free(key);
            return key != nullptr;
        });
}

static void X25519Secret(benchmark::State& state) {
    // The bytes not listed are zero. Any 32 bytes will do as a private key, since X25519 itself
    // fixes the bits that matter.
    unsigned char own[32] = {1, 2, 3}, peer[32] = {9}, out[32];
    EVP_PKEY* theirOwn = EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, own, 32);
    EVP_PKEY* theirPeer = EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, peer, 32);
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(theirOwn, nullptr);
    EVP_PKEY_derive_init(context);
    EVP_PKEY_derive_set_peer(context, theirPeer);
    beside(
        state, [&] { return _zvCurve25519b::genSharedSecret(own, peer, out, noLog); },
        [&] {
            size_t n = sizeof out;
            return EVP_PKEY_derive(context, out, &n) == 1;
        });
    EVP_PKEY_CTX_free(context);
    EVP_PKEY_free(theirOwn);
    EVP_PKEY_free(theirPeer);
}

static void Ed25519(benchmark::State& state, bool verify) {
    unsigned char seed[32] = {1, 2, 3}, publicKey[32], sig[64], message[100] = {};
    // Signing takes the public key besides the seed, so it is derived first. The signature made
    // next is what the verify row checks.
    _zvSignEd25519::publicKey(seed, publicKey);
    // Ed25519 is deterministic: in the sign row both sides keep writing the same 64 bytes into
    // sig.
    _zvSignEd25519::ed25519_sign_2(sig, message, sizeof message, seed, publicKey);
    EVP_PKEY* theirs = EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed, 32);
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    beside(
        state,
        [&] {
            return verify ? _zvSignEd25519::ed25519_verify_signature(sig, message, sizeof message, publicKey)
                          : _zvSignEd25519::ed25519_sign_2(sig, message, sizeof message, seed, publicKey);
        },
        [&] {
            size_t n = sizeof sig;
            // Unlike the ECDSA contexts, this one is reset and initialized for every message, as
            // Ed25519 handles a message in a single call. No digest is named because the scheme
            // brings its own hash. The private key object also serves for verifying, as it holds
            // the public half.
            EVP_MD_CTX_reset(context);
            return verify ? EVP_DigestVerifyInit(context, nullptr, nullptr, nullptr, theirs) == 1 &&
                                EVP_DigestVerify(context, sig, n, message, sizeof message) == 1
                          : EVP_DigestSignInit(context, nullptr, nullptr, nullptr, theirs) == 1 &&
                                EVP_DigestSign(context, sig, &n, message, sizeof message) == 1;
        });
    EVP_MD_CTX_free(context);
    EVP_PKEY_free(theirs);
}

int main(int argc, char** argv) {
    // Passes a function and its arguments on to the library. The times are those set by hand
    // during the run, not the library's own.
    const auto add = [](const std::string& name, auto&&... what) {
        benchmark::RegisterBenchmark(name.c_str(), what...)->UseManualTime()->Unit(benchmark::kMicrosecond);
    };
    // Four rows for each of five curves, named like "secp256r1/ecdh", so that a filter can pick a
    // curve or an operation.
    for (const char* curve : {"secp256r1", "secp384r1", "secp521r1", "secp256k1", "brainpoolP256r1"}) {
        add(std::string(curve) + "/key", MakeKey, curve);
        add(std::string(curve) + "/ecdh", Ecdh, curve);
        add(std::string(curve) + "/sign", EcdsaSign, curve);
        add(std::string(curve) + "/verify", EcdsaVerify, curve);
    }
    add("x25519/key", X25519Key);
    add("x25519/secret", X25519Secret);
    add("ed25519/sign", Ed25519, false);
    add("ed25519/verify", Ed25519, true);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
