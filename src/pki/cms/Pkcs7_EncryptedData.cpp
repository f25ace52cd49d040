/*
 * Decrypts and encrypts content under a password, with PBES2 or a PKCS #12 scheme. Reading goes
 * from load, which walks to the EncryptedContentInfo, to passwordDecryptData, which reads the
 * algorithm, refuses an unknown one and leaves the cipher work to Pkcs8. Writing goes from
 * createPkcs7EncryptedData through passwordEncryptData and then wraps the ciphertext. Both
 * directions share the check of the algorithm and the wording of failures.
 */
#include "pki/cms/Pkcs7_EncryptedData.h"

#include "asn1/Asn1Owner.h"
#include "asn1/BerSlice.h"
#include "core/log/LogContextExitor.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12Pbe.h"
#include "pki/pkcs/Pkcs8.h"

// Returns null for PBES2 as well as for an unknown identifier, so whoever must tell the two apart
// compares with kPbes2Oid too.
static const PbeScheme* pkcs12SchemeOf(const StringBuffer& oid) {
    const PbeScheme* scheme = PbeScheme::byOid(oid.getString());
    return scheme && scheme->family == PbeScheme::kPkcs12 ? scheme : nullptr;
}

static bool refuseUnlessKnown(const StringBuffer& oid, const char* message, LogBase& log) {
    if (oid.equals(kPbes2Oid) || pkcs12SchemeOf(oid)) return true;
    log.LogError(message);
    log.LogDataSb("oid", oid);
    return false;
}

// The identifier is one that is known.
static bool logFailure(const char* what, const StringBuffer& oid, LogBase& log) {
    static const char* const kCiphers[] = {"128-bit RC4",      "40-bit RC4",  "3 key triple DES",
                                           "2 key triple DES", "128-bit RC2", "40-bit RC2"};
    StringBuffer message;
    message.append3("PKCS12 ", what, " failed (");
    if (oid.equals(kPbes2Oid)) {
        message.append("pbes2)");
    } else {
        // The last digit of the identifier picks the name: one that ends in 3 gives index 2, "3
        // key triple DES". A digit outside 1 to 6 would read beyond the table, so
        // refuseUnlessKnown has to come first.
        message.append3("SHA1 and ", kCiphers[oid.lastChar() - '1'], ")");
    }
    return failWith(log, message.getString());
}

Pkcs7_EncryptedData::Password::Password(const char* utf8) { text.setFromUtf8(utf8 ? utf8 : kAbsentPassword); }

bool Pkcs7_EncryptedData::load(const BerSlice& encryptedData, Password& password, LogBase& log) {
    LogContextExitor context(log, "Pkcs7_EncryptedData");
    const BerSlice info = encryptedData.as(BerSlice::kSequence).part(1).as(BerSlice::kSequence);
    if (!info.part(1)) return failWith(log, "Failed to navigate to AlgorithmIdentifier in PKCS7 EncryptedData.");
    if (!info.part(2)) return failWith(log, "Failed to get encrypted data from PKCS7 EncryptedData");
    Protection protection;
    return passwordDecryptData(info, password, m_content, protection, log);
}

bool Pkcs7_EncryptedData::passwordDecryptData(const BerSlice& info, Password& password, DataBuffer& out,
                                              Protection& protection, LogBase& log) {
    constexpr unsigned int kShortestCutPassword = 32;
    LogContextExitor context(log, "passwordDecryptData");
    // In an EncryptedContentInfo the algorithm stands behind the content type, in an
    // EncryptedPrivateKeyInfo it comes first. Looking for a SEQUENCE serves both.
    const BerSlice identifier = info.find(BerSlice::kSequence);
    AlgorithmIdentifier algorithm;
    if (!identifier || !algorithm.loadAlgIdDer(identifier.data(), identifier.size(), log)) return false;
    // Set before the check, so that the caller learns the identifier even when it is refused.
    protection.oid.setString(algorithm.m_oid);
    if (!refuseUnlessKnown(algorithm.m_oid, "Cannot password decrypt using this algorithm", log)) return false;
    log.LogDataUint32("numEncryptedBytes", identifier.next().contentSize());
    unsigned int consumed;
    const Asn1Owner tree(Asn1::DecodeToAsn(info.data(), info.size(), consumed, log));
    if (!tree) return false;

    // Only a MAC tells beforehand whether a long password was cut, and not every file has one.
    const bool mayBeCut = pkcs12SchemeOf(algorithm.m_oid) && password.text.getSizeUtf16() / 2 >= kShortestCutPassword;
    // The first attempt follows truncateLongPassword, the second its opposite: with false, the
    // whole password is tried and then the cut one. A UTF-16 size of 64 bytes makes 32 units and
    // allows both attempts, 62 bytes make 31 and allow one. PBES2 gets one attempt at any length.
    for (int attempt = 0; attempt < (mayBeCut ? 2 : 1); ++attempt) {
        if (Pkcs8::pkcs8_decrypt2(*tree, password.text, password.truncateLongPassword != (attempt == 1), out, nullptr,
                                  protection.prfName, protection.cipherName, log))
            return true;
    }
    return logFailure("decryption", algorithm.m_oid, log);
}

bool Pkcs7_EncryptedData::passwordEncryptData(const AlgorithmIdentifier& algorithm, const DataBuffer& in,
                                              const Password& password, DataBuffer& out, LogBase& log) {
    if (!refuseUnlessKnown(algorithm.m_oid, "Cannot password encrypt using this algorithm", log)) return false;
    // Null means PBES2 here, since the check above let no other identifier through.
    const PbeScheme* scheme = pkcs12SchemeOf(algorithm.m_oid);
    const bool ok = scheme ? Pkcs12Pbe::encryptPkcs12(password.text.getUtf8(), password.truncateLongPassword,
                                                      scheme->hashName, scheme->cipherId, scheme->keyBits,
                                                      algorithm.m_salt, algorithm.m_iterations, in, out, log)
                           : Pkcs8::encryptPbes2(algorithm, password.text, in, out, log);
    return ok || logFailure("encryption", algorithm.m_oid, log);
}

bool Pkcs7_EncryptedData::createPkcs7EncryptedData(const Password& password, AlgorithmIdentifier& algorithm,
                                                   const DataBuffer& plaintext, DataBuffer& out, LogBase& log) {
    if (!passwordEncryptData(algorithm, plaintext, password, out, log))
        return failWith(log, "Failed to PBE encrypt data for PCKS7 EncryptedData.");
    DerFrame frame(out);
    // Built from the inside out: the ciphertext gets its tag [0], then the algorithm and the
    // content type go in front of it, and last the version 0. Each prepend must come before the
    // wrap that is to enclose it.
    frame.wrap(BerSlice::primitiveTag(0)).prepend(algorithm.generateEncryptAsn(log));
    frame.prepend(Asn1::newOid(CmsOid::kData)).wrap(BerSlice::kSequence);
    frame.prepend(Asn1::newInteger(0)).wrap(BerSlice::kSequence);
    return frame.wrapContentInfo(CmsOid::kEncryptedData).finish();
}
