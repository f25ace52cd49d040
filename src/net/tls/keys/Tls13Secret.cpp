#include "net/tls/keys/Tls13Secret.h"

#include "crypto/hash/HmacState.h"

// With this secret as the salt. It is the HMAC of the input with the secret as the key, which Finished needs, too.
Tls13Secret Tls13Secret::hkdfExtract(TlsBytes input) const {
    HmacState hmac(hash(), m_value.bytes, hash().digestSize);
    hmac.add(input.data, input.size);
    Tls13Secret result(*m_suite);
    hmac.finish(result.m_value);
    return result;
}

// Nothing in TLS is longer than the hash, so one block of HKDF-Expand has it all. The result has the hash's size: the
// caller takes the first `length` bytes.
Tls13Secret Tls13Secret::hkdfExpandLabel(const char* label, TlsBytes context, unsigned int length) const {
    static const char kPrefix[] = "tls13 ";
    HmacState hmac(hash(), m_value.bytes, hash().digestSize);
    auto addByte = [&hmac](size_t value) {
        const auto byte = static_cast<unsigned char>(value);
        hmac.add(&byte, 1);
    };
    addByte(0);
    addByte(length);
    addByte(strlen(kPrefix) + strlen(label));
    hmac.add(kPrefix, strlen(kPrefix));
    hmac.add(label, strlen(label));
    addByte(context.size);
    hmac.add(context.data, context.size);
    addByte(1);
    Tls13Secret result(*m_suite);
    hmac.finish(result.m_value);
    return result;
}

Tls13Secret Tls13Secret::deriveSecret(const char* label, TlsBytes transcript) const {
    Digest digest;
    digestOf(hash(), transcript.data, transcript.size, digest);
    return hkdfExpandLabel(label, {digest, hash().digestSize}, hash().digestSize);
}

Tls13Secret Tls13Secret::handshakeSecret(const TlsCipherSuite& suite, TlsBytes sharedSecret) {
    const Tls13Secret zeros(suite), earlySecret = zeros.hkdfExtract(zeros.bytes());
    return earlySecret.deriveSecret("derived", {}).hkdfExtract(sharedSecret);
}

Tls13Secret Tls13Secret::masterSecret() const {
    const Tls13Secret zeros(*m_suite);
    return deriveSecret("derived", {}).hkdfExtract(zeros.bytes());
}

Tls13Secret Tls13Secret::updated() const { return hkdfExpandLabel("traffic upd", {}, hash().digestSize); }

std::unique_ptr<TlsSecurityParams> Tls13Secret::deriveKeys(TlsSecurityParams::Direction direction, LogBase& log) const {
    constexpr unsigned int kIvSize = 12;
    const Tls13Secret key = hkdfExpandLabel("key", {}, m_suite->keyLength), iv = hkdfExpandLabel("iv", {}, kIvSize);
    const TlsTrafficKeys keys = {{}, {key.m_value.bytes, m_suite->keyLength}, {iv.m_value.bytes, kIvSize}};
    return TlsSecurityParams::create(kTls13, *m_suite, keys, direction, log);
}

bool Tls13Secret::calcVerify(TlsBytes transcript, DataBuffer& out) const {
    Digest digest;
    digestOf(hash(), transcript.data, transcript.size, digest);
    const Tls13Secret finishedKey = hkdfExpandLabel("finished", {}, hash().digestSize);
    return finishedKey.hkdfExtract({digest, hash().digestSize}).bytes().appendTo(out);  // extracting is the HMAC
}
