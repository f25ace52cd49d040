/*
 * Opens private keys protected by a password and judges whether the password was the right one.
 * The public ways in lead to pkcs8_decrypt2, which loads a plain key directly and hands an
 * encrypted one to a Decryption. That object picks PBES2 or an older scheme by its identifier,
 * reads the parameters into its members and only then decrypts. Since a wrong password may still
 * yield bytes, the plaintext counts only if isOneSequence accepts it, and gaveGarbage tells
 * pkcs8_decrypt2 when to blame the password.
 */
#include "asn1/Asn1Owner.h"
#include "asn1/BerHeader.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/kdf/PasswordBytes.h"
#include "crypto/kdf/Pkcs5.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12Pbe.h"
#include "pki/pkcs/Pkcs8.h"
#include "publickey/_zvPublicKey.h"

// RC5 and scrypt are listed only so that they can be refused with a message of their own.
static constexpr char kDataOid[] = "1.2.840.113549.1.7.1", kRc5Oid[] = "1.2.840.113549.3.9",
                      kScryptOid[] = "1.3.6.1.4.1.11591.4.11";

// BER may cut a string into pieces, and those again.
static bool appendPieces(const Asn1& node, DataBuffer& out) {
    // The tag of the outermost node isn't checked, because CMS puts its own tag on the content;
    // pieces within must be octet strings. A primitive node without content is a valid empty
    // string. out is added to, never cleared.
    if (!node.isConstructed()) return !node.getContentSize() || node.getAsnContent(out);
    for (int i = 0; const Asn1* piece = node.getAsnPart(i); ++i) {
        if (!piece->isOctetString() || !appendPieces(*piece, out)) return false;
    }
    return true;
}

namespace {

// One attempt to open a structure. The readers log what is wrong, and answer null or false then.
class Decryption {
  public:
    Decryption(const XString& password, bool truncate, DataBuffer& out, LogBase& log)
        : m_isAbsent(password.equalsUtf8(kAbsentPassword)),
          m_password(m_isAbsent ? m_empty : password),
          m_truncate(truncate),
          m_out(out),
          m_log(log) {}

    bool run(const Asn1& top);

    const Pbes2Prf* prf = nullptr;  // as far as PBES2 has named them
    const Pbes2Cipher* cipher = nullptr;
    bool gaveGarbage = false;  // as another password does

  private:
    bool fail(const char* message) const { return failWith(m_log, message); }
    bool refuse(const char* message, const StringBuffer& oid) const;
    const Asn1* part(const Asn1& parent, int index, unsigned int tag) const;
    bool readOid(const Asn1& parent, StringBuffer& oid) const;
    bool readOctets(const Asn1& parent, int index, DataBuffer& out) const;
    bool readNumber(const Asn1& parent, int index, int& out) const;
    bool readContent(const Asn1* content);

    bool runPbes2(const Asn1& algorithm, const Asn1* content);
    bool readPbkdf2(const Asn1& derivation);
    bool readCipher(const Asn1& scheme);
    bool tryPbes2(const PasswordBytes& passwords);
    bool runOther(const StringBuffer& oid, const Asn1& algorithm, const Asn1* content);
    bool decryptOther(const PbeScheme& scheme);

    // m_password may refer to this member, so a copied Decryption would point into the old one.
    const XString m_empty;
    // Must stay declared before m_password, whose initializer reads it: members are set up in the
    // order of their declaration.
    const bool m_isAbsent;
    const XString& m_password;
    const bool m_truncate;
    DataBuffer& m_out;
    LogBase& m_log;

    DataBuffer m_salt, m_iv, m_encrypted;
    int m_iterations = 0;
    int m_keySize = 0;  // 0: the cipher's own
    // Set for RC2 alone, whose effective key bits are given apart from the key's length.
    int m_rc2Bits = 0;
};

bool Decryption::refuse(const char* message, const StringBuffer& oid) const {
    m_log.LogError(message);
    m_log.LogDataSb("oid", oid);
    return false;
}

// Answers null both for a part that is missing and for one of another type, and has logged it
// then, so callers can just give up.
const Asn1* Decryption::part(const Asn1& parent, int index, unsigned int tag) const {
    const Asn1* node = parent.getAsnPart(index);
    if (node && node->getTag() == tag) return node;
    fail("The parameters of the encryption are damaged.");
    return nullptr;
}

bool Decryption::readOid(const Asn1& parent, StringBuffer& oid) const {
    const Asn1* node = part(parent, 0, Asn1::kOid);
    return node && (node->GetOid(oid) || fail("An identifier of the encryption is damaged."));
}

bool Decryption::readOctets(const Asn1& parent, int index, DataBuffer& out) const {
    const Asn1* node = part(parent, index, Asn1::kOctetString);
    return node && (appendPieces(*node, out) || fail("A salt or an IV of the encryption is damaged."));
}

bool Decryption::readNumber(const Asn1& parent, int index, int& out) const {
    const Asn1* node = part(parent, index, Asn1::kInteger);
    if (!node) return false;
    // The fallback of -1 marks a number that can't be read, so negative ones are refused with it.
    // Zero passes here; iteration counts get a check of their own.
    out = pbeNumberOf(node, -1);
    return out >= 0 || fail("A number of the encryption is damaged.");
}

bool Decryption::readContent(const Asn1* content) {
    return (content && appendPieces(*content, m_encrypted)) || fail("There are no encrypted data.");
}

// Needs a structure that isEncrypted has accepted, since the first parts are used without a test
// for null.
bool Decryption::run(const Asn1& top) {
    // PKCS #8 has { algorithm, content }, so first is 0 and the content is part 1. CMS has { type,
    // algorithm, content }, which shifts both by one.
    const int first = top.getAsnPart(0)->isOid() ? 1 : 0;  // behind the content type, which CMS has
    const Asn1& algorithm = *top.getAsnPart(first);
    const Asn1* id = algorithm.getAsnPart(0);
    StringBuffer oid;
    if (!id || !id->GetOid(oid)) return false;  // nothing encrypted, but a certificate or the like: callers say so
    const Asn1* content = top.getAsnPart(first + 1);
    return oid.equals(kPbes2Oid) ? runPbes2(algorithm, content) : runOther(oid, algorithm, content);
}

// ---- PBES2 ----

// { PBKDF2, { salt, iterations, key length, PRF } }, of which either of the last two may be missing.
bool Decryption::readPbkdf2(const Asn1& derivation) {
    StringBuffer oid;
    if (!readOid(derivation, oid)) return false;
    if (oid.equals(kScryptOid)) return refuse("The password's key is made with scrypt. Only PBKDF2 is read.", oid);
    if (!oid.equals(kPbkdf2Oid)) return refuse("Expected PBKDF2 OID (1.2.840.113549.1.5.12)", oid);
    const Asn1* params = part(derivation, 1, Asn1::kSequence);
    // The count is checked before any key is derived, as it comes from the input and decides how
    // long that takes.
    if (!params || !readOctets(*params, 0, m_salt) || !readNumber(*params, 1, m_iterations) ||
        !checkPbeIterations(m_iterations, m_log))
        return false;
    // The key length is a plain INTEGER and the PRF a SEQUENCE, so being constructed tells them
    // apart. In { salt, 2048, 32, PRF } the PRF is part 3, in { salt, 2048, PRF } it is part 2.
    const Asn1* third = params->getAsnPart(2);
    const bool hasKeySize = third && !third->isConstructed();
    if (hasKeySize && !readNumber(*params, 2, m_keySize)) return false;
    const Asn1* named = asnPartOf(params->getAsnPart(hasKeySize ? 3 : 2), 0);
    // oid still holds the identifier of PBKDF2, so it is reset before the PRF's is read. Where
    // none is named, the standard's default is HMAC-SHA-1.
    oid.setString(named ? "" : kHmacSha1Oid);
    if (named) named->GetOid(oid);
    if (m_log.m_verboseLogging) {
        m_log.LogDataSb("hashOid", oid);
        m_log.LogDataUint32("saltSize", m_salt.getSize());
        m_log.LogDataHexDb("salt", m_salt);
        m_log.LogDataLong("iterationCount", m_iterations);
    }
    prf = Pbes2Prf::byOid(oid.getString());
    return prf || refuse("Unsupported HMAC-hash OID", oid);
}

bool Decryption::readCipher(const Asn1& scheme) {
    constexpr int kLongestKey = 128;
    StringBuffer oid;
    if (!readOid(scheme, oid)) return false;
    if (m_log.m_verboseLogging) m_log.LogDataSb("encOid", oid);
    if (oid.equals(kRc5Oid)) return refuse("RC5 not yet implemented", oid);
    cipher = Pbes2Cipher::byOid(oid.getString());
    if (!cipher) return refuse("Unrecognized Encryption OID", oid);
    if (m_log.m_verboseLogging) m_log.LogData("cryptAlg", cipher->name);
    // The identifier of an AES cipher fixes its key size, so a length given with PBKDF2 is
    // dropped. That length must have been read by now, hence readPbkdf2 runs first.
    if (cipher->cipherId == _zvCrypt::kAes) m_keySize = 0;
    if (m_keySize > kLongestKey) return refuse("The key length is out of range.", oid);
    // Apart from RC2, the ciphers have the bare IV as their parameter; RC2 has a SEQUENCE of a
    // version and the IV.
    if (cipher->cipherId != _zvCrypt::kRc2) return readOctets(scheme, 1, m_iv);
    const Asn1* params = part(scheme, 1, Asn1::kSequence);
    int version;
    if (!params || !readNumber(*params, 0, version)) return false;
    // The version is a code for the effective key bits. One that rc2BitsOfVersion has no size for
    // is itself taken as the number of bits.
    m_rc2Bits = rc2BitsOfVersion(version) ? rc2BitsOfVersion(version) : version;
    return readOctets(*params, 1, m_iv);
}

bool Decryption::tryPbes2(const PasswordBytes& passwords) {
    // Built anew in each call, because runPbes2 changes the salt between its two calls.
    const Pbes2 scheme{*prf, *cipher, m_salt, m_iterations, m_iv, m_keySize, m_rc2Bits};
    // A password may have several byte forms, tried in turn until the plaintext is one SEQUENCE. A
    // failure of the decryption itself ends the loop at once, and gaveGarbage is then false.
    for (int i = 0; const char* password = passwords.forReading(i); ++i) {
        gaveGarbage = false;
        if (!scheme.decrypt(password, m_encrypted, m_out, m_log)) return false;
        if (Pkcs8::isOneSequence(m_out)) return true;
        gaveGarbage = true;
    }
    return false;
}

bool Decryption::runPbes2(const Asn1& algorithm, const Asn1* content) {
    constexpr unsigned int kUsualSaltSize = 8;
    if (m_log.m_verboseLogging) m_log.LogInfo("pbes2...");
    const Asn1* params = part(algorithm, 1, Asn1::kSequence);
    const Asn1* derivation = params ? part(*params, 0, Asn1::kSequence) : nullptr;
    const Asn1* scheme = derivation ? part(*params, 1, Asn1::kSequence) : nullptr;
    // The order matters: readCipher may override the key length that readPbkdf2 has stored, and
    // both must have named their algorithm before tryPbes2 follows the pointers.
    if (!scheme || !readPbkdf2(*derivation) || !readCipher(*scheme) || !readContent(content)) return false;
    if (m_log.m_verboseLogging) m_log.LogDataUint32("toBeDecryptedSize", m_encrypted.getSize());
    const PasswordBytes passwords(m_password);
    if (!tryPbes2(passwords)) {
        // Some writers took the salt for a number, and left out its leading zeros.
        const unsigned char zeros[kUsualSaltSize] = {};
        // A salt of 6 bytes gets 2 zeros in front and all passwords are tried once more. With 8
        // bytes or more nothing can have been left out, so the first result stands.
        if (m_salt.getSize() >= kUsualSaltSize || !m_salt.prepend(zeros, kUsualSaltSize - m_salt.getSize()) ||
            !tryPbes2(passwords))
            return false;
    }
    if (m_log.m_verboseLogging) m_log.LogDataUint32("decryptedAsnSize", m_out.getSize());
    return true;
}

// ---- The older schemes ----

bool Decryption::decryptOther(const PbeScheme& scheme) {
    // Java's protector has its own digest to check the password, and needs neither the salt nor
    // the count from the parameters.
    if (scheme.family == PbeScheme::kJavaKeyStore) return Pkcs8::jksDecrypt(m_password, m_encrypted, m_out, m_log);
    // PKCS #12 tells an empty password, which still has a terminator of two zero bytes, from none
    // at all. The null pointer carries that difference, which m_password alone has lost.
    if (scheme.family == PbeScheme::kPkcs12)
        return Pkcs12Pbe::decryptPkcs12(m_isAbsent ? nullptr : m_password.getUtf8(), m_truncate, scheme.hashName,
                                        scheme.cipherId, scheme.keyBits, m_salt, m_iterations, m_encrypted, m_out,
                                        m_log);
    const PasswordBytes passwords(m_password);
    bool ok = false;
    for (int i = 0; const char* password = passwords.forReading(i); ++i) {
        // Asked for before each password, as each costs the full number of rounds; a refusal ends
        // the attempt. The cast is sound because readNumber lets no negative count through.
        if (!PasswordRounds::take(static_cast<uint64_t>(m_iterations), m_log)) return false;
        if (scheme.family == PbeScheme::kPbes1)
            ok = Pkcs5::Pbes1Decrypt(password, scheme.hashName, scheme.cipherId, m_salt, m_iterations, m_encrypted,
                                     m_out, m_log);
        else
            ok = Pkcs5::PBEWithMD5AndTripleDES_crypt(false, password, m_salt, m_iterations, m_encrypted, m_out, m_log);
        if (ok && Pkcs8::isOneSequence(m_out)) break;
    }
    // This may be true with garbage in m_out, if the last password decrypted without giving a
    // SEQUENCE. runOther therefore checks the plaintext again.
    return ok;
}

bool Decryption::runOther(const StringBuffer& oid, const Asn1& algorithm, const Asn1* content) {
    if (m_log.m_verboseLogging) {
        m_log.LogInfo("pbes1...");
        m_log.LogDataSb("oid", oid);
    }
    const PbeScheme* scheme = PbeScheme::byOid(oid.getString());
    if (!scheme) return refuse("Unrecognized OID", oid);
    // The other families share the parameters { salt, iterations }; Java's protector keeps its
    // salt within the encrypted data.
    if (scheme->family != PbeScheme::kJavaKeyStore) {
        const Asn1* params = part(algorithm, 1, Asn1::kSequence);
        if (!params || !readOctets(*params, 0, m_salt) || !readNumber(*params, 1, m_iterations) ||
            !checkPbeIterations(m_iterations, m_log))
            return false;
    }
    // The content is an octet string in PKCS #8 and has a context-specific tag in CMS. Anything
    // else is passed on as null, so that readContent reports it as missing.
    const bool isOctets = content && (content->isOctetString() || content->getClass() == Asn1::kContextSpecific);
    if (!readContent(isOctets ? content : nullptr) || !decryptOther(*scheme)) return false;
    if (m_log.m_verboseLogging) m_log.LogInfo("Decoding decrypted ASN.1.");
    gaveGarbage = !Pkcs8::isOneSequence(m_out);
    return !gaveGarbage;
}

}  // namespace

// With block ciphers, the padding alone comes out right by chance for about one wrong password in
// 256, so the structure is tested as well. The cheap look at the header comes first and spares
// most garbage the full decoding.
bool Pkcs8::isOneSequence(const DataBuffer& plaintext) {
    constexpr unsigned char kConstructedSequence = 0x30;
    const unsigned int size = plaintext.getSize();
    BerHeader header;
    if (plaintext.firstByte() != kConstructedSequence || !header.parseAsnHeader(plaintext.getData2(), size))
        return false;
    // An indefinite length must end in two zero bytes. A definite one must fill the buffer: a
    // header of 4 bytes and a content of 1214 need a size of 1218. The sum is made in 64 bits, as
    // a length read from garbage could overflow 32.
    const bool endsThere = header.indefinite ? !plaintext.byteAt(size - 2) && !plaintext.lastByte()
                                             : uint64_t{header.headerLength} + header.contentLength == size;
    // Failing to decode is the normal outcome for a wrong password, so it leaves nothing in the
    // log.
    LogNull quiet;
    unsigned int consumed;
    return endsThere && Asn1Owner(Asn1::DecodeWholeToAsn(plaintext.getData2(), size, consumed, quiet)) &&
           consumed == size;
}

bool Pkcs8::isEncrypted(const Asn1& top, LogBase& log) {
    LogContextExitor context(log, "isPkcs8Encrypted", log.m_verboseLogging);
    const Asn1 *first = top.getAsnPart(0), *second = top.getAsnPart(1);
    // Two parts make the form of PKCS #8, and up to three that of CMS. A plain PrivateKeyInfo
    // starts with an INTEGER, so it fails both tests below.
    if (!top.isSequence() || !second || top.numAsnParts() > 3) return false;
    if (first->isSequence()) return !second->isBitString();  // that would be a public key
    StringBuffer oid;
    return first->isOid() && first->GetOid(oid) && oid.equals(kDataOid) && second->isSequence();
}

static bool isSequenceWithParts(const Asn1& top, LogBase& log) {
    if (!top.isSequence()) {
        log.LogError("Invalid ASN.1 for PKCS8");
        log.LogHex("tag", top.getTag());
        return false;
    }
    if (!top.numAsnParts()) log.LogError("Invalid ASN.1 for PKCS8.");
    return top.numAsnParts() > 0;
}

bool Pkcs8::pkcs8_decrypt2(const Asn1& top, const XString& password, bool truncateLongPassword, DataBuffer& out,
                           _zvPublicKey* key, StringBuffer& prfName, StringBuffer& cipherName, LogBase& log) {
    LogContextExitor context(log, "pkcs8_decrypt");
    out.m_secure = true;
    out.secureClear();
    prfName.clear();
    cipherName.clear();
    // Cleared before the first check, so that a failure never leaves the caller with the key from
    // an earlier call.
    if (key) key->clearPublicKey();
    if (!isSequenceWithParts(top, log)) return false;
    if (!isEncrypted(top, log)) {
        if (log.m_verboseLogging) log.LogInfo("PKCS8 is not encrypted.");
        // A key that isn't encrypted goes straight into the key object and leaves out empty.
        // Without an object there is nowhere to put it, and the answer is false.
        return key && key->loadAnyAsn(top, log);
    }
    Decryption decryption(password, truncateLongPassword, out, log);
    const bool decrypted = decryption.run(top);
    // Set even when the decryption has failed, as soon as the parameters have named them, so the
    // caller can still report what was used.
    if (decryption.prf) prfName.append(decryption.prf->name);
    if (decryption.cipher) cipherName.append(decryption.cipher->name);
    if (decrypted && (!key || key->loadAnyDer(out, log))) return true;
    // The password is blamed only if some plaintext came out and was no SEQUENCE, or didn't load
    // as a key. Damaged parameters and unknown schemes have logged their own reason.
    if (decrypted || decryption.gaveGarbage) {
        if (password.isEmpty()) log.LogData("cause", "The key is encrypted, and no password is given.");
        log.LogError("Password may be incorrect.");
    }
    out.secureClear();
    return false;
}

bool Pkcs8::pkcs8_decrypt(const Asn1& top, const XString& password, bool truncateLongPassword, DataBuffer& out,
                          _zvPublicKey* key, LogBase& log) {
    StringBuffer prfName, cipherName;
    return pkcs8_decrypt2(top, password, truncateLongPassword, out, key, prfName, cipherName, log);
}

// Long passwords aren't truncated on this way. The decrypted DER stays in a local buffer, which
// pkcs8_decrypt2 marks as secure, and the caller gets the key object only.
bool Pkcs8::derToKey(const DataBuffer& der, const XString& password, _zvPublicKey& key, LogBase& log) {
    LogContextExitor context(log, "pkcs8DerToKey");
    // pkcs8_decrypt clears the key too, but isn't reached if the DER can't be decoded.
    key.clearPublicKey();
    unsigned int consumed;
    const Asn1Owner top(Asn1::DecodeToAsn(der.getData2(), der.getSize(), consumed, log));
    if (!top) return false;
    DataBuffer plaintext;
    return pkcs8_decrypt(*top, password, false, plaintext, &key, log);
}
