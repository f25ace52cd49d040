/*
 * Makes one side's key pair for a key exchange, on X25519, another curve or a Diffie-Hellman
 * group, and wraps and unwraps the pre-master secret for RSA key exchange. The three factories
 * generate the pair before they return, so a share that isn't null already has its public value to
 * send. Its agree then combines the private part with the peer's value into the pre-master secret.
 * The RSA functions need no share: the client picks the secret and encrypts it, and the server
 * decrypts it with its private key.
 */
#include "net/tls/keys/TlsKeyShare.h"

#include <new>

#include "core/base/Wipe.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/random/_zvPrngR250.h"
#include "crypto/random/ZelvaneRand.h"
#include "net/tls/TlsMasks.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/dh/ZelvaneDh.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

namespace {

// Returns the buffer it was given, so that the call can stand as an argument.
DataBuffer& borrow(TlsBytes bytes, DataBuffer& buffer) {
    buffer.borrowData(bytes.data, bytes.size);
    return buffer;
}

class X25519Share : public TlsKeyShare {
  public:
    ~X25519Share() override { wipeMemory(m_private, kSize); }

    bool generate() {
        DataBuffer random;
        random.m_secure = true;
        unsigned char value[kSize];
        // The chain stops at the first failure, so the public value is filled only once the pair
        // exists.
        return ZelvaneRand::randomBytes(kSize, random) &&
               _zvCurve25519b::genKeyAgreePair(random.getData2(), value, m_private) &&
               m_publicValue.append(value, kSize);
    }

    bool agree(TlsBytes peersValue, DataBuffer& secret, LogBase& log) override {
        // Reserves room without changing the size. The secret grows only after success, so a
        // failed call leaves its length as it was.
        unsigned char* shared = secret.getAppendPtr(kSize);
        // genSharedSecret gets a bare pointer without a length, so the size has to be checked
        // before.
        if (!shared || peersValue.size != kSize) return false;
        if (!_zvCurve25519b::genSharedSecret(m_private, peersValue.data, shared, log)) return false;
        secret.addToSize(kSize);
        return true;
    }

  private:
    static constexpr unsigned int kSize = 32;
    unsigned char m_private[kSize] = {};
};

class EcShare : public TlsKeyShare {
  public:
    bool generate(const char* curve, LogBase& log) {
        _zvPrngR250 prng;
        // Only the pointer is kept, and agree reads it later, so the name has to live as long as
        // the share.
        m_curve = curve;
        return curve && m_key.generateNewKey(StringBuffer(curve), prng, log) &&
               m_key.exportEccPoint(m_publicValue, log);
    }

    // The secret keeps its leading zeros. Only uncompressed points have been agreed on.
    bool agree(TlsBytes peersValue, DataBuffer& secret, LogBase& log) override {
        // A point on the same curve is as long as our own, 65 bytes on P-256: a 4 and two
        // coordinates of 32. As our own point isn't empty, the length test also guarantees that
        // there is a first byte to read.
        if (peersValue.size != m_publicValue.getSize() || peersValue.data[0] != 4) return false;
        DataBuffer point;
        _zvEccKey peer;
        return peer.loadSshPubKey(m_curve, borrow(peersValue, point), log) && m_key.sharedSecret(peer, secret, log);
    }

  private:
    const char* m_curve = nullptr;
    _zvEccKey m_key;
};

class DhShare : public TlsKeyShare {
  public:
    // The group has to be in m_dh before this, since the public value is computed in it.
    bool generate(unsigned int exponentBits, LogBase& log) {
        return m_dh.create_E(exponentBits, log) && m_dh.getE().bignum_to_bytes(m_publicValue);
    }

    // The secret loses its leading zeros (RFC 5246, section 8.1.2).
    bool agree(TlsBytes peersValue, DataBuffer& secret, LogBase&) override {
        // A shared value of 0 or 1 has a bit length of at most 1 and is refused. A peer's value of
        // 1, for one, gives 1 whatever our exponent is.
        ZelvaneBignum peer;
        return !peersValue.empty() && peer.bignum_from_bytes(peersValue.data, peersValue.size) && m_dh.find_K(peer) &&
               m_dh.getK().m_number.bitLength() > 1 && m_dh.getK().bignum_to_bytes(secret);
    }

    // Open to the factories, which set the group here before they call generate and read the prime
    // back afterwards.
    ZelvaneDh m_dh;
};

}  // namespace

std::unique_ptr<TlsKeyShare> TlsKeyShare::onGroup(unsigned int group, LogBase& log) {
    if (group == kX25519) {
        std::unique_ptr<X25519Share> share(new (std::nothrow) X25519Share);
        if (share && share->generate()) return share;
        log.LogError("Failed to generate 32 random bytes.");
        return nullptr;
    }
    // Any group but X25519 is looked up by name. When there is no name, generate fails on the null
    // before it makes a key.
    std::unique_ptr<EcShare> share(new (std::nothrow) EcShare);
    if (share && share->generate(tlsGroupName(group), log)) return share;
    log.LogError("Failed to generate new ECC key.");
    return nullptr;
}

std::unique_ptr<TlsKeyShare> TlsKeyShare::inPeersDhGroup(TlsBytes p, TlsBytes g, unsigned int leastBits,
                                                         TlsAlert& alert, LogBase& log) {
    // Stands for each failure that isn't the peer's doing. Only a rejected group or a short prime
    // replaces it, and success clears it at the very end.
    alert = TlsAlert::kInternalError;
    std::unique_ptr<DhShare> share(new (std::nothrow) DhShare);
    if (!share) return nullptr;
    DataBuffer pBytes, gBytes;
    if (!share->m_dh.replacePG_ssl(borrow(p, pBytes), borrow(g, gBytes), log)) {
        alert = TlsAlert::kIllegalParameter;
        return nullptr;
    }
    // Measures the number and not the bytes sent, so leading zeros don't count towards leastBits.
    const auto bits = static_cast<unsigned int>(share->m_dh.getP().m_number.bitLength());
    if (bits < leastBits) {
        alert = tlsRefusal(TlsAlert::kInsufficientSecurity, "The server's Diffie-Hellman prime is too small.", log);
        log.LogDataUint32("numBits", bits);
        return nullptr;
    }
    // Nothing is known of this group's order, so the exponent is as long as it can be.
    if (!share->generate(bits, log)) return nullptr;
    alert = TlsAlert::kNone;
    return share;
}

// The 2,048-bit group of RFC 7919.
static const char kFfdhe2048Prime[] =
    "FFFFFFFFFFFFFFFFADF85458A2BB4A9AAFDC5620273D3CF1D8B9C583CE2D3695"
    "A9E13641146433FBCC939DCE249B3EF97D2FE363630C75D8F681B202AEC4617A"
    "D3DF1ED5D5FD65612433F51F5F066ED0856365553DED1AF3B557135E7F57C935"
    "984F0C70E0E68B77E2A689DAF3EFE8721DF158A136ADE73530ACCA4F483A797A"
    "BC0AB182B324FB61D108A94BB2C8E3FBB96ADAB760D7F4681D4F42A3DE394DF4"
    "AE56EDE76372BB190B07A7C8EE0A6D709E02FCE1CDF7E2ECC03404CD28342F61"
    "9172FE9CE98583FF8E4F1232EEF28183C3FE3B1B4C6FAD733BB5FCBC2EC22005"
    "C58EF1837D1683B2C6F34A26C1B2EFFA886B423861285C97FFFFFFFFFFFFFFFF";

static bool useOwnGroup(ZelvaneDh& dh, unsigned int group, LogBase& log) {
    constexpr int kOakleyGroup = 14;
    // Every group number other than kFfdhe2048 ends up with the Oakley group.
    if (group != kFfdhe2048) return dh.useOakleyGroup(kOakleyGroup);
    DataBuffer p, g;
    // The generator is the single byte 2.
    return p.appendEncoded(kFfdhe2048Prime, "hex") && g.appendChar(2) && dh.replacePG_ssl(p, g, log);
}

std::unique_ptr<TlsKeyShare> TlsKeyShare::inOwnDhGroup(unsigned int group, DataBuffer& p, DataBuffer& g, LogBase& log) {
    // Safe primes of 2,048 bits, which a longer exponent would make no stronger.
    constexpr int kExponentBits = 320;
    std::unique_ptr<DhShare> share(new (std::nothrow) DhShare);
    // The order matters: first the group, then the key in it, then p and g for the caller to send.
    // A null result may leave p filled.
    if (!share || !useOwnGroup(share->m_dh, group, log) || !share->generate(kExponentBits, log) ||
        !share->m_dh.getP().bignum_to_bytes(p) || !share->m_dh.getG().bignum_to_bytes(g)) {
        return nullptr;
    }
    return share;
}

// The secret has to come in empty, because the whole buffer is encrypted: 2 bytes of version and
// 46 random ones. For TLS 1.2 it starts with 03 03. The caller needs it afterwards for the master
// secret.
bool encryptPreMasterSecret(const rsa_key& key, unsigned int helloVersion, DataBuffer& secret, DataBuffer& encrypted,
                            LogBase& log) {
    return secret.appendUint16_be(helloVersion) && ZelvaneRand::randomBytes(kTlsMasterSecretSize - 2, secret) &&
           Rsa2::padAndEncrypt(secret.getData2(), secret.getSize(), nullptr, 0, 0, 0, Rsa2::kPkcs15, key,
                               RsaExponent::kPublic, true, encrypted, log);
}

// False means only that there were no random bytes. A block that doesn't decrypt to the right form
// still returns true, with a random secret, so the peer gets no separate answer for bad padding;
// the handshake then fails at Finished, as the two sides' keys differ.
bool decryptPreMasterSecret(const rsa_key& key, unsigned int helloVersion, TlsBytes encrypted, DataBuffer& secret) {
    constexpr unsigned int kSize = kTlsMasterSecretSize, kLeastPadding = 11;
    // Drawn before decryption, so that every later way out has a secret to give.
    if (!ZelvaneRand::randomBytes(kSize, secret)) return false;

    // What fails here, everybody can tell from the public key.
    DataBuffer block;
    block.m_secure = true;
    // Keeps a failed decryption out of the caller's log.
    LogNull silent;
    // The least padding is 00 02, eight bytes and a 00, so a block under 59 bytes can't hold the
    // secret.
    if (encrypted.empty() ||
        !RsaExponent::exptmod(key, RsaExponent::kPrivate, encrypted.data, encrypted.size, block, silent) ||
        block.getSize() < kSize + kLeastPadding) {
        return true;
    }

    // 00 02, bytes other than zero, 00, the version, 46 bytes.
    const unsigned char *padding = block.getData2(), *sent = padding + block.getSize() - kSize;
    // Each mask is all ones or all zeros. They are joined with & and not &&, so every test runs
    // whatever the others gave.
    uint32_t good = maskIfEqual(padding[0], 0) & maskIfEqual(padding[1], 2) & maskIfEqual(sent[-1], 0) &
                    maskIfEqual(sent[0] << 8 | sent[1], helloVersion);
    // A zero in the filler would end the padding early and make the message longer than 48 bytes.
    // The loop doesn't stop at one, so its length depends on the block's size alone.
    for (const unsigned char* p = padding + 2; p < sent - 1; ++p) good &= ~maskIfEqual(*p, 0);
    // Counted from the end, since the random bytes were appended to whatever the buffer held.
    unsigned char* chosen = secret.getData2() + secret.getSize() - kSize;
    // Picks without a branch: with sent 5A and random C3, a mask of ones gives 5A and a mask of
    // zeros C3.
    for (unsigned int i = 0; i < kSize; ++i)
        chosen[i] = static_cast<unsigned char>((sent[i] & good) | (chosen[i] & ~good));
    return true;
}
