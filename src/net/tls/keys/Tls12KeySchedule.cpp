/*
 * Turns a pre-master secret into the master secret, and that into record keys and the proofs that
 * end a handshake. Both derivations run through prf, which picks its construction by version: MD5
 * over SHA-1 for SSL 3.0, two XORed HMAC streams up to TLS 1.1, one stream with the suite's hash
 * for TLS 1.2. The Finished body takes the same way, except in SSL 3.0, where ssl3Digests hashes
 * the transcript with the master secret directly. deriveKeys and calcVerify don't check that a
 * master secret has been set; until then it is all zeros.
 */
#include "net/tls/keys/Tls12KeySchedule.h"

#include <algorithm>

#include "net/tls/record/TlsRecordMac.h"

using Seed = std::initializer_list<TlsBytes>;

// The digest needs room for 36 bytes: MD5 fills the first 16, SHA-1 the 20 behind them.
void md5AndSha1(TlsBytes data, unsigned char* digest) {
    digestOf(kMd5, data.data, data.size, digest);
    digestOf(kSha1, data.data, data.size, digest + kMd5.digestSize);
}

// XORs P_hash of RFC 5246 into the output.
static void addHashStream(const HashAlgorithm& hash, TlsBytes secret, const char* label, Seed seed, unsigned char* out,
                          unsigned int n) {
    // One keyed state serves all the messages: after each finish, the next add begins a new
    // message under the same key.
    HmacState hmac(hash, secret.data, secret.size);
    auto addSeed = [&] {
        hmac.add(label, strlen(label));
        for (TlsBytes piece : seed) hmac.add(piece.data, piece.size);
    };
    Digest chain, block;
    // The loop expects a message already under way. Here it is label and seed, whose HMAC is the
    // first chain value.
    addSeed();
    for (unsigned int done = 0; done < n;) {
        hmac.finish(chain);
        // The output block is the HMAC of chain value, label and seed. The chain value itself
        // never goes out.
        hmac.add(chain, hash.digestSize);
        addSeed();
        hmac.finish(block);
        // With SHA-256 and n = 48, the first pass gives 32 bytes and the second 16; the rest of
        // that block is dropped.
        for (unsigned int i = 0; i < hash.digestSize && done < n; ++i) out[done++] ^= block.bytes[i];
        // Starts the message whose HMAC is the next chain value; the finish at the top of the next
        // pass completes it.
        hmac.add(chain, hash.digestSize);
    }
}

// Blocks of MD5(secret, SHA-1(letters, secret, seed)) with the letters "A", "BB", "CCC" and so on.
static void ssl3Expand(TlsBytes secret, Seed seed, unsigned char* out, unsigned int n) {
    // Each round yields 16 bytes, so a master secret of 48 takes three, with "A", "BB" and "CCC".
    for (unsigned int done = 0, round = 0; done < n; done += kMd5.digestSize, ++round) {
        HashState inner(kSha1), outer(kMd5);
        const char letter = static_cast<char>('A' + round);
        for (unsigned int i = 0; i <= round; ++i) inner.add(&letter, 1);
        inner.add(secret.data, secret.size);
        for (TlsBytes piece : seed) inner.add(piece.data, piece.size);
        Digest digest;
        inner.finish(digest);
        outer.add(secret.data, secret.size);
        outer.add(digest, kSha1.digestSize);
        outer.finish(digest);
        memcpy(out + done, digest, std::min(n - done, kMd5.digestSize));
    }
}

// The suite is held by reference and has to outlive this object, just as the randoms do.
Tls12KeySchedule::Tls12KeySchedule(unsigned int version, const TlsCipherSuite& suite, const unsigned char* clientRandom,
                                   const unsigned char* serverRandom)
    : m_version(version),
      m_suite(suite),
      m_clientRandom(clientRandom, kTlsRandomSize),
      m_serverRandom(serverRandom, kTlsRandomSize) {}

Tls12KeySchedule::~Tls12KeySchedule() { wipeMemory(m_masterSecret, sizeof m_masterSecret); }

void Tls12KeySchedule::prf(TlsBytes secret, const char* label, Seed seed, unsigned char* out, unsigned int n) const {
    // SSL 3.0 has no labels, so the label is dropped. Its derivations differ by secret and by the
    // order of the randoms.
    if (m_version == kSsl30) return ssl3Expand(secret, seed, out, n);
    // The streams are XORed in, so the output has to start from zero.
    memset(out, 0, n);
    if (m_version == kTls12) return addHashStream(*m_suite.prfHash, secret, label, seed, out, n);
    // A secret of 47 bytes gives MD5 bytes 0 to 23 and SHA-1 bytes 23 to 46; one of 48 splits into
    // 24 and 24.
    const unsigned int half = (secret.size + 1) / 2;  // an odd length shares its middle byte
    addHashStream(kMd5, {secret.data, half}, label, seed, out, n);
    addHashStream(kSha1, {secret.data + secret.size - half, half}, label, seed, out, n);
}

unsigned int Tls12KeySchedule::hashTranscript(TlsBytes transcript, unsigned char* digest) const {
    if (m_version < kTls12) {
        md5AndSha1(transcript, digest);
        return kMd5Sha1Size;
    }
    digestOf(*m_suite.prfHash, transcript.data, transcript.size, digest);
    return m_suite.prfHash->digestSize;
}

void Tls12KeySchedule::computeMasterSecret(TlsBytes preMasterSecret) {
    prf(preMasterSecret, "master secret", {m_clientRandom, m_serverRandom}, m_masterSecret, sizeof m_masterSecret);
}

void Tls12KeySchedule::computeExtendedMasterSecret(TlsBytes preMasterSecret, TlsBytes transcript) {
    if (m_version == kSsl30) return computeMasterSecret(preMasterSecret);  // which has no such form
    Digest digest;
    const TlsBytes sessionHash(digest, hashTranscript(transcript, digest));
    // The hash of the messages stands in for the two randoms, which ties the secret to this very
    // handshake.
    prf(preMasterSecret, "extended master secret", {sessionHash}, m_masterSecret, sizeof m_masterSecret);
}

void Tls12KeySchedule::resume(const unsigned char* masterSecret) {
    memcpy(m_masterSecret, masterSecret, sizeof m_masterSecret);
}

std::unique_ptr<TlsSecurityParams> Tls12KeySchedule::deriveKeys(TlsSide sender, TlsSecurityParams::Direction direction,
                                                                LogBase& log) const {
    // Room for two sets of the longest MAC key, cipher key and IV, 192 bytes. A suite with 20, 16
    // and 16 uses 2 * 52 = 104. Longer parts than these would need a larger block.
    unsigned char block[2 * (48 + 32 + 16)];
    const unsigned int size = 2 * (m_suite.macLength() + m_suite.keyLength + m_suite.fixedIvLength());
    // Here the server's random comes first, the reverse of the master secret's order.
    prf(masterSecret(), "key expansion", {m_serverRandom, m_clientRandom}, block, size);

    TlsReader reader({block, size});
    auto ofPair = [&](unsigned int length) {
        // Both halves are read whichever is wanted, since the reader has to move past the pair to
        // reach the next kind of key.
        const TlsBytes clients = reader.bytes(length), servers = reader.bytes(length);
        return sender == TlsSide::kClient ? clients : servers;
    };
    // Braces evaluate from left to right, which keeps the reads in the block's order: MAC keys,
    // cipher keys, IVs.
    const TlsTrafficKeys keys = {ofPair(m_suite.macLength()), ofPair(m_suite.keyLength),
                                 ofPair(m_suite.fixedIvLength())};
    auto params = TlsSecurityParams::create(m_version, m_suite, keys, direction, log);
    // The keys point into the block, so it can be wiped only after create has used them.
    wipeMemory(block, sizeof block);
    return params;
}

// Appends 16 bytes of MD5 and then 20 of SHA-1. If the second append fails, the first part stays
// in the output.
bool Tls12KeySchedule::ssl3Digests(TlsBytes transcript, const char* sender, DataBuffer& out) const {
    for (const HashAlgorithm* hash : {&kMd5, &kSha1}) {
        HashState inner(*hash), outer(*hash);
        Digest digest;
        inner.add(transcript.data, transcript.size);
        inner.add(sender, strlen(sender));
        addSsl3Secret(inner, masterSecret(), kSsl3InnerPad);
        inner.finish(digest);
        addSsl3Secret(outer, masterSecret(), kSsl3OuterPad);
        outer.add(digest, hash->digestSize);
        outer.finish(digest);
        if (!out.append(digest.bytes, hash->digestSize)) return false;
    }
    return true;
}

bool Tls12KeySchedule::calcVerify(TlsSide sender, TlsBytes transcript, DataBuffer& out) const {
    const bool isClient = sender == TlsSide::kClient;
    if (m_version == kSsl30) return ssl3Digests(transcript, isClient ? "CLNT" : "SRVR", out);
    Digest digest;
    const TlsBytes hash(digest, hashTranscript(transcript, digest));
    // TLS takes 12 bytes here, while the SSL 3.0 branch above appends 36.
    unsigned char verifyData[12];
    prf(masterSecret(), isClient ? "client finished" : "server finished", {hash}, verifyData, sizeof verifyData);
    return out.append(verifyData, sizeof verifyData);
}
