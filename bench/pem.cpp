// PEM bundles and the key derivation of PKCS #12 beside libcrypto.
#include <benchmark/benchmark.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>

#include <string>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "pki/keys/ClsPem.h"
#include "pki/pkcs/Pkcs12Pbe.h"
#include "publickey/_zvPublicKey.h"

// Times loading a bundle of certificates and deriving a PKCS #12 key, with libcrypto given the
// same input. The bundle is made before the timing, and a load counts as a success when it yields
// exactly as many certificates as were asked for.
static LogNull noLog;

// The system's roots again and again, each time with another end to their signatures, so that no two are the same.
static std::string bundleOf(int count) {
    ClsPem roots;
    StringBuffer text;
    roots.LoadPemFile(XString("/etc/ssl/certs/ca-certificates.crt"), XString(), nullptr);
    // With no roots loaded n is zero, and the loop ends before i % n could divide by it.
    for (int i = 0, n = roots.get_NumCerts(); n && i < count; ++i) {
        XString hex;
        DataBuffer der;
        roots.GetEncodedItem(XString("cert"), XString(), XString("hex"), i % n, hex);
        der.appendEncoded(hex.getUtf8(), "hex");
        der.shorten(2);
        // The number takes the place of the two bytes just cut off, so the length stays as the DER
        // headers state it: certificate 300 ends in 01 2C.
        der.appendUint16_be(static_cast<unsigned int>(i));
        _zvPublicKey::derToPem("CERTIFICATE", der, text);
    }
    return text.getString();
}

static void LoadCertificates(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    const std::string bundle = bundleOf(count);
    const XString text(bundle.c_str());
    auto ours = [&] {
        ClsPem pem;
        return pem.LoadPem(text, XString(), nullptr) && pem.get_NumCerts() == count;
    };
    auto theirs = [&] {
        BIO* source = BIO_new_mem_buf(bundle.data(), static_cast<int>(bundle.size()));
        int read = 0;
        for (; X509* cert = PEM_read_bio_X509(source, nullptr, nullptr, nullptr); ++read) X509_free(cert);
        BIO_free(source);
        // The loop ends on a failed read, which leaves an error in libcrypto's queue even at the
        // plain end of the text.
        ERR_clear_error();
        return read == count;
    };
    beside(state, ours, theirs);
}
BENCHMARK(LoadCertificates)->Arg(144)->Arg(14400)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

static void DerivePkcs12Key(benchmark::State& state) {
    constexpr int kRounds = 600000;
    unsigned char bytes[32] = {};
    DataBuffer salt, key;
    salt.append(bytes, 8);
    auto ours = [&] {
        return Pkcs12Pbe::deriveKey_pfx(XString("word"), true, false, salt, Pkcs12Pbe::kMacKey, kRounds, "sha256", 32,
                                        key, noLog);
    };
    auto theirs = [&] {
        // The length of -1 makes libcrypto measure the password itself.
        return PKCS12_key_gen_utf8("word", -1, salt.getData2(), 8, PKCS12_MAC_ID, kRounds, 32, bytes, EVP_sha256());
    };
    beside(state, ours, theirs);
}
BENCHMARK(DerivePkcs12Key)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
