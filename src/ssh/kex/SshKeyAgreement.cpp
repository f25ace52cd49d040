#include "ssh/kex/SshKeyAgreement.h"

#include "core/base/Wipe.h"
#include "core/log/LogBase.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/random/_zvPrngR250.h"
#include "crypto/random/ZelvaneRand.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/dh/ZelvaneDh.h"
#include "publickey/ec/_zvEccKey.h"

namespace {

class X25519Agreement : public SshKeyAgreement {
  public:
    ~X25519Agreement() override { wipeMemory(m_private, kSize); }

    bool makeKey(LogBase& log) {
        DataBuffer random;
        random.m_secure = true;
        unsigned char value[kSize];
        if (!ZelvaneRand::randomBytes2(kSize, random, log) ||
            !_zvCurve25519b::genKeyAgreePair(random.getData2(), value, m_private))
            return false;
        SshMessage::pack_binString(value, kSize, m_publicField);
        return true;
    }

  private:
    static constexpr unsigned int kSize = 32;

    bool findSecret(SshBytes serversValue, DataBuffer& secret, LogBase& log) override {
        return serversValue.size == kSize && secret.resize(kSize) &&
               _zvCurve25519b::genSharedSecret(m_private, serversValue.data, secret.getData2(), log);
    }

    unsigned char m_private[kSize];
};

class EcdhAgreement : public SshKeyAgreement {
  public:
    bool makeKey(const char* curve, LogBase& log) {
        _zvPrngR250 prng;
        DataBuffer point;
        m_curve = curve;
        if (!m_key.generateNewKey(StringBuffer(curve), prng, log) || !m_key.exportEccPoint(point, log)) return false;
        SshMessage::pack_db(point, m_publicField);
        return true;
    }

  private:
    bool findSecret(SshBytes serversValue, DataBuffer& secret, LogBase& log) override {
        DataBuffer point;
        _zvEccKey server;
        return serversValue.appendTo(point) && server.loadSshPubKey(m_curve, point, log) &&
               m_key.sharedSecret(server, secret, log);
    }

    const char* m_curve = nullptr;
    _zvEccKey m_key;
};

bool isPositive(SshBytes mpint) { return mpint.size > 0 && mpint.data[0] < 0x80; }

class GroupAgreement : public SshKeyAgreement {
  public:
    bool makeKey(const SshKexMethod& method, SshBytes p, SshBytes g, LogBase& log) {
        constexpr unsigned int kExponentBits = 512;
        const bool hasGroup =
            method.kind == SshKexMethod::kFixedGroup ? m_dh.useOakleyGroup(method.group) : useGroup(p, g, log);
        return hasGroup && m_dh.create_E(kExponentBits, log) &&
               ZelvaneMp::mpint_to_ssh2(m_dh.getE().m_number, m_publicField);
    }

  private:
    bool useGroup(SshBytes p, SshBytes g, LogBase& log) {
        constexpr int kLeastBits = 2048, kMostBits = 8192;
        constexpr unsigned int kMostBytes = 8192;  // with leading zeros; bounds the work until the bits are known
        mp_int prime;
        if (!isPositive(p) || !isPositive(g) || p.size > kMostBytes ||
            !ZelvaneMp::mpint_from_bytes(prime, p.data, static_cast<int>(p.size)) || prime.bitLength() < kLeastBits ||
            prime.bitLength() > kMostBits)
            return failWith(log, "The server's group doesn't have 2048 to 8192 bits.");
        DataBuffer pBytes, gBytes;
        return p.appendTo(pBytes) && g.appendTo(gBytes) && m_dh.replacePG_ssl(pBytes, gBytes, log);
    }

    bool findSecret(SshBytes serversValue, DataBuffer& secret, LogBase&) override {
        ZelvaneBignum f;
        return isPositive(serversValue) && serversValue.size <= m_dh.getP().m_number.byteLength() + 1u &&
               f.bignum_from_bytes(serversValue.data, serversValue.size) && m_dh.find_K(f) &&
               m_dh.getK().bignum_to_bytes(secret);
    }

    ZelvaneDh m_dh;
};

template <typename Agreement, typename... Arguments>
std::unique_ptr<SshKeyAgreement> withKey(Arguments&&... arguments) {
    std::unique_ptr<Agreement> agreement(new (std::nothrow) Agreement);
    if (!agreement || !agreement->makeKey(arguments...) || agreement->publicField().isIncomplete()) return nullptr;
    return agreement;
}

}  // namespace

std::unique_ptr<SshKeyAgreement> SshKeyAgreement::begin(const SshKexMethod& method, SshBytes p, SshBytes g,
                                                        LogBase& log) {
    if (method.kind == SshKexMethod::kX25519) return withKey<X25519Agreement>(log);
    if (method.kind == SshKexMethod::kEcdh) return withKey<EcdhAgreement>(method.curve, log);
    return withKey<GroupAgreement>(method, p, g, log);
}

bool SshKeyAgreement::agree(SshBytes serversValue, DataBuffer& secret, LogBase& log) {
    DataBuffer bytes;
    bytes.m_secure = true;
    if (!findSecret(serversValue, bytes, log))
        return failWith(log, "The server's value for the key exchange is invalid.");
    mp_int number;
    return ZelvaneMp::mpint_from_bytes(number, bytes.getData2(), static_cast<int>(bytes.getSize())) &&
           ZelvaneMp::mpint_to_ssh2(number, secret);
}
