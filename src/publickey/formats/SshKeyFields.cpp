/*
 * Reads and writes the fields that SSH key formats are made of, strings with a length in front and
 * numbers, and the private values of each key type in them. Reading moves one position through the
 * bytes, so the calls have to follow the order of the fields. The readers of private values expect
 * a key whose public part is loaded, and fail when the two don't belong together. They change the
 * key as they go, so a caller has to discard it after a failure.
 */
#include "publickey/formats/SshKeyFields.h"

#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/formats/SshKeyFormats.h"
#include "publickey/rsa/rsa_key.h"

bool SshKeyFields::string(DataBuffer& out) {
    unsigned int length;
    out.secureClear();
    // A length of 0 is valid and leaves the output empty, without a call to parseData().
    return uint32(length) && (!length || m_bytes.parseData(m_position, length, out));
}

bool SshKeyFields::text(StringBuffer& out) {
    DataBuffer bytes;
    out.clear();
    // A zero byte is refused, since code that takes the text as a C string would see only the part
    // before it.
    return string(bytes) && !bytes.containsChar(0) && out.append(bytes);
}

bool SshKeyFields::numbers(std::initializer_list<mp_int*> out) {
    for (mp_int* number : out) {
        // Numbers read before a failure keep their new values.
        if (!ZelvaneMp::mpint_from_ssh2(*number, m_bytes, m_position)) return false;
    }
    return true;
}

bool SshKeyFields::rsaPrivate(_zvPublicKey& key, RsaOrder order, LogBase& log) {
    rsa_key& rsa = *key.getRsaKey_careful();
    mp_int product;
    rsa.isPrivate = true;
    const bool isRead = order == kInverseFirst ? numbers({&rsa.d, &rsa.qInv, &rsa.p, &rsa.q})
                                               : numbers({&rsa.d, &rsa.p, &rsa.q, &rsa.qInv});
    // The product ties the private values to the public key: with p = 11 and q = 13, n has to be
    // 143. The rest of the key is completed only after that.
    return isRead && ZelvaneMp::mp_mul(rsa.p, rsa.q, product) && ZelvaneMp::mp_cmp(product, rsa.n) == 0 &&
           rsa.completePrivateKey(log);
}

bool SshKeyFields::dsaPrivate(_zvPublicKey& key, LogBase& log) {
    dsa_key& dsa = *key.getDsaKey_careful();
    // A copy, because computePublic() writes its result to y, and the comparison needs the one
    // from the public part.
    const mp_int shown(dsa.y);
    dsa.isPrivate = true;
    return numbers({&dsa.x}) && _zvDsa::computePublic(dsa, log) && ZelvaneMp::mp_cmp(dsa.y, shown) == 0;
}

bool SshKeyFields::ecdsaPrivate(_zvPublicKey& key, LogBase& log) {
    _zvEccKey& ecc = *key.getEccKey_careful();
    StringBuffer oid;
    ecc.getCurveOid(oid);
    const EcCurve* curve = EcCurve::byOid(oid.getString());
    DataBuffer shown, computed, value;
    value.m_secure = true;
    // The public point is exported before the private value is loaded, and again afterwards, so a
    // value of another key is noticed. The value is read as a string, so the zero byte that SSH
    // puts before a number with its highest bit set is still there: a 32-byte value may arrive as
    // 33.
    return curve && ecc.exportEccPoint(shown, log) && string(value) &&
           ecc.loadPrivateValue(*curve, value.getData2(), value.getSize(), log) && ecc.exportEccPoint(computed, log) &&
           computed.equals(shown);
}

bool SshKeyFields::setEd25519Seed(const unsigned char* seed32, _zvPublicKey& key) {
    unsigned char computed[32];
    _zvSignEd25519::publicKey(seed32, computed);
    // The comparison comes first, so a seed of another key leaves this one unchanged.
    return key.getEd25519Key_careful()->m_public.equals2(computed, sizeof computed) &&
           key.loadEd25519(computed, seed32);
}

// Reads keySize bytes at key and 16 at iv. No padding is added or removed, so the output is as
// long as the input, and padding is up to the caller.
bool SshKeyFields::cryptAes(Direction direction, int mode, const unsigned char* key, unsigned int keySize,
                            const unsigned char* iv, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kBlockSize = 16;
    out.m_secure = true;
    out.secureClear();
    if (in.getSize() % kBlockSize) return failWith(log, "The encrypted key isn't made of whole blocks.");
    _zvSymSettings settings;
    settings.m_cipherMode = mode;
    settings.setKeyLength(static_cast<int>(8 * keySize), _zvCrypt::kAes);
    settings.setIV2(iv, kBlockSize);
    _zvCryptAes2 aes;
    _zvCryptContext context;
    if (!settings.m_secretKey.append(key, keySize) || !aes._initCrypt(direction == kEncrypt, settings, &context, log))
        return false;
    context.loadInitialIv(kBlockSize, settings);
    if (direction == kEncrypt) return aes.encryptSegment(&context, settings, in.getData2(), in.getSize(), out, log);
    return aes.decryptSegment(&context, settings, in.getData2(), in.getSize(), out, log);
}

// ---- Writing ----

bool SshKeyFields::writeString(const void* bytes, unsigned int n, DataBuffer& out) {
    return out.appendUint32_be(n) && out.append(bytes, n);
}

bool SshKeyFields::writeText(const StringBuffer& text, DataBuffer& out) {
    return writeString(text.getString(), text.getSize(), out);
}

bool SshKeyFields::writeNumbers(std::initializer_list<const mp_int*> numbers, DataBuffer& out) {
    // Stops at the first number that fails; those before it stay in the output.
    return std::all_of(numbers.begin(), numbers.end(),
                       [&](const mp_int* n) { return ZelvaneMp::mpint_to_ssh2(*n, out); });
}

bool SshKeyFields::writePrivateValues(const _zvPublicKey& key, RsaOrder order, DataBuffer& out, LogBase& log) {
    // A null pointer means a key of another type. What is neither RSA nor DSA is treated as an
    // elliptic curve key, so the caller has to deal with Ed25519 itself, as PuttyFile::fill()
    // does.
    if (const rsa_key* rsa = key.getRsaKey_careful()) {
        if (order == kInverseFirst) return writeNumbers({&rsa->d, &rsa->qInv, &rsa->p, &rsa->q}, out);
        return writeNumbers({&rsa->d, &rsa->p, &rsa->q, &rsa->qInv}, out);
    }
    if (const dsa_key* dsa = key.getDsaKey_careful()) return writeNumbers({&dsa->x}, out);
    DataBuffer bytes;
    bytes.m_secure = true;
    mp_int value;
    return key.getEccKey_careful()->exportPrivateValue(bytes, log) &&
           ZelvaneMp::mpint_from_bytes(value, bytes.getData2(), static_cast<int>(bytes.getSize())) &&
           writeNumbers({&value}, out);
}

bool SshKeyFields::writeBase64Lines(const DataBuffer& bytes, unsigned int width, const char* lineEnd,
                                    StringBuffer& out) {
    StringBuffer encoded;
    encoded.setSecureBuf(true);
    if (!ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), encoded)) return false;
    for (unsigned int at = 0; at < encoded.getSize(); at += width) {
        // The last line may be shorter: 136 characters at a width of 64 give lines of 64, 64 and
        // 8. It gets a line end as well, and empty input gives no line at all.
        if (!out.appendN(encoded.pCharAt(at), std::min(width, encoded.getSize() - at)) || !out.append(lineEnd))
            return false;
    }
    return true;
}

// A line end would add a line to authorized_keys.
StringBuffer SshKeyFields::oneLine(const char* comment) {
    StringBuffer line(comment);
    // Each character is replaced by itself, so CRLF becomes two blanks.
    line.replaceCharAnsi('\r', ' ');
    line.replaceCharAnsi('\n', ' ');
    return line;
}

bool SshKeyFields::writeBlob(const _zvPublicKey& key, DataBuffer& out, LogBase& log) {
    // A key type without an SSH name ends here, before a blob is made.
    return SshKeyFormats::keyName(key, log) && key.toSshPublicBlob(out, log);
}

bool SshKeyFields::checkPrivate(const _zvPublicKey& key, LogBase& log) {
    return key.isPrivateKey() || failWith(log, "No private key.");
}
