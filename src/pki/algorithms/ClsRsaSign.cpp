/*
 * Makes and checks RSA signatures, either over a hash of the data or over short data put into the
 * padded block itself. Public methods turn their arguments into bytes, pass them to a lower-case
 * worker and hand its outcome to one of the call's ends methods. Signing with a hash name meets in
 * rsa_sign, while unhashed data goes through openSslPadAndSign; both choose between the key in
 * memory and one behind m_signingCert. Checks against a hash meet in verifyWithEitherPadding. Key,
 * padding and byte order are settings of the object, so the workers take its lock.
 */
#include <initializer_list>

#include "core/log/LogNull.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "pki/algorithms/ClsRsaCall.h"
#include "publickey/rsa/Rsa2.h"

// Tells Rsa2 which half of m_key to use: signing passes the private exponent, verifying and
// unsigning the public one, so a public key is enough for those.
static constexpr int kPublicExponent = 0, kPrivateExponent = 1;

// ---- Signing hashes ----

bool ClsRsa::hasSignatureKey(LogBase& log) const { return !m_key.isEmpty() || failWith(log, kNoKey); }

// Signs a hash that is already computed; hashAndSign and signHash both end here. The buffer out
// must not be the one that holds the hash, since it is cleared before the hash is read.
bool ClsRsa::rsa_sign(int hashId, const DataBuffer& hash, DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "rsa_sign");
    out.clear();
    // m_key must be filled even when a token signs, because this test comes before the choice by
    // m_signingCert.
    if (!hasSignatureKey(log)) return failWith(log, "No signature key.");
    // The setting named for OAEP also selects the signature padding: PSS when it is on, PKCS 1.5
    // when it is off.
    const bool pss = m_oaepPadding, littleEndian = m_littleEndian;
    if (log.m_verboseLogging) {
        log.LogDataUint32("modulus_bitlen", m_key.get_ModulusBitLen());
        log.LogData("byteOrder", littleEndian ? "LittleEndian" : "BigEndian");
    }
    bool ok;
    // With a certificate set, the private key is reached through it and not through m_key.
    // m_pssSaltLen goes only to the in-memory branch.
    if (m_signingCert)
        ok = signOnToken(hash, hashId, pss ? ClsPkcs11::kPss : ClsPkcs11::kDigestInfo, out, log);
    else
        ok = Rsa2::padAndSignHash(hash.getData2(), hash.getSize(), pss ? Rsa2::kPss : Rsa2::kPkcs15, hashId,
                                  m_pssSaltLen, m_key, kPrivateExponent, out, log);
    // Little-endian output is the same signature turned round: 01 02 03 becomes 03 02 01. The
    // output of a failed attempt is left as it is.
    if (ok && littleEndian) out.reverseBytes();
    return ok;
}

// Hashes data and signs the result. The && chain stops at the first failure: a negative id from
// the hash name means that nothing is hashed or signed.
bool ClsRsa::hashAndSign(const char* hashName, const DataBuffer& data, DataBuffer& out, LogBase& log) {
    log.LogData("hashAlgorithm", hashName);
    const int hashId = _zvHash::hashId(hashName, log);
    DataBuffer hash;
    return hashId >= 0 && _zvHash::doHash(data.getData2(), data.getSize(), hashId, hash) &&
           rsa_sign(hashId, hash, out, log);
}

bool ClsRsa::signHash(const char* hashName, const DataBuffer& hash, DataBuffer& out, LogBase& log) {
    log.LogData("hashAlgorithm", hashName);
    const int hashId = _zvHash::hashId(hashName, log);
    if (hashId < 0) return false;
    // A length that doesn't fit is logged and signing goes on. Twenty bytes named as SHA-256,
    // whose hashes have 32, give the warning and a hashSize of 20.
    if (hash.getSize() != _zvHash::hashLen(hashId)) {
        log.LogInfo("Warning: The hash does not have the length of this algorithm's hashes.");
        log.LogDataUint32("hashSize", hash.getSize());
    }
    return rsa_sign(hashId, hash, out, log);
}

bool ClsRsa::SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out) {
    Call call(*this, "SignBytes");
    return call.endsWithBytes(hashAndSign(hashName.getUtf8(), data, call.result, m_log), out);
}

bool ClsRsa::SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out) {
    Call call(*this, "SignBytesENC");
    return call.endsWithEncoded(hashAndSign(hashName.getUtf8(), data, call.result, m_log), out, "signature");
}

bool ClsRsa::SignString(const XString& text, const XString& hashName, DataBuffer& out) {
    Call call(*this, "SignString");
    // The text must become bytes in call.input before it can be hashed, and && keeps that order.
    // If the conversion fails, nothing is signed.
    return call.endsWithBytes(call.readText(text) && hashAndSign(hashName.getUtf8(), call.input, call.result, m_log),
                              out);
}

bool ClsRsa::SignStringENC(const XString& text, const XString& hashName, XString& out) {
    Call call(*this, "SignStringENC");
    m_log.LogData("charset", m_charset.getName());
    const bool converted = call.readText(text);
    if (m_log.m_verboseLogging) m_log.LogDataSize("inputBytesQP", call.input.getSize());
    return call.endsWithEncoded(converted && hashAndSign(hashName.getUtf8(), call.input, call.result, m_log), out,
                                "signature");
}

bool ClsRsa::SignBd(const ClsBinData& data, const XString& hashName, ClsBinData& out) {
    Call call(*this, "SignBd");
    return call.endsWithBytes(hashAndSign(hashName.getUtf8(), data.m_data, call.result, m_log), out.m_data);
}

bool ClsRsa::SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out) {
    Call call(*this, "SignHash");
    return call.endsWithBytes(signHash(hashName.getUtf8(), hash, call.result, m_log), out);
}

bool ClsRsa::SignHashENC(const XString& hash, const XString& hashName, XString& out) {
    Call call(*this, "SignHashENC");
    return call.endsWithEncoded(call.readEncoded(hash) && signHash(hashName.getUtf8(), call.input, call.result, m_log),
                                out);
}

// ---- Verifying them ----

static constexpr char kNoMatch[] = "The signature was made with another key or hash, or of other data.";

// The other padding is tried only when the signature can't be of the first.
bool ClsRsa::verifyWithEitherPadding(int hashId, const DataBuffer& hash, const DataBuffer& signature,
                                     const char* retryWord, LogBase& log) const {
    // A check gives two answers: its return value tells whether the signature could be read with
    // that padding, and valid whether the hash matched. Only a false return value leads to the
    // other padding, so a readable signature of another hash fails without a retry.
    bool valid = false;
    auto check = [&](bool pss) {
        return Rsa2::verifyHash(signature.getData2(), signature.getSize(), hash.getData2(), hash.getSize(), hashId,
                                pss ? Rsa2::kPss : Rsa2::kPkcs15, hashId, valid, m_key, kPublicExponent, log,
                                Rsa2::kNumber);
    };
    const bool pss = m_oaepPadding;
    log.LogInfo(pss ? "Using PSS decoding" : "Using PKCS 1.5 decoding");
    if (check(pss)) return valid;
    LogContextExitor context(log, "verifyHash");
    StringBuffer retry;
    retry.append3(pss ? "Retry with PKCS v1.5 " : "Retry with PSS ", retryWord, "...");
    log.LogInfo(retry.getString());
    return check(!pss) && valid;
}

// Without a hash id the data is the hash.
bool ClsRsa::verifyBytesInner(int hashId, const DataBuffer& data, const DataBuffer& signature, LogBase& log) const {
    // Hashes data by hashId and checks the signature against that hash. verifyBytes calls this
    // once for each algorithm it tries, so large data is hashed again each time.
    LogContextExitor context(log, "rsaVerifyBytes");
    log.LogDataUint32("dataSize", data.getSize());
    log.LogDataUint32("signatureSize", signature.getSize());
    if (hashId == _zvHash::idNone) return verifyWithEitherPadding(hashId, data, signature, "decoding", log);
    DataBuffer hash;
    _zvHash::doHash(data.getData2(), data.getSize(), hashId, hash);
    log.LogDataUint32("hashSize", hash.getSize());
    log.LogDataHexDb("hashBytes", hash);
    return verifyWithEitherPadding(hashId, hash, signature, "decoding", log);
}

bool ClsRsa::verifyBytes(const char* hashName, const DataBuffer& data, const DataBuffer& signature, LogBase& log) {
    CritSecExitor lock(this);
    if (!hasSignatureKey(log)) return false;
    log.LogData("hashAlgorithm", hashName);
    const int named = CryptDefs::readAs(CryptDefs::hashAlg_strToInt(hashName));
    if (verifyBytesInner(named, data, signature, log)) return true;
    // Not MD5; nor the data as its own hash, by which a signature would hold for bytes that nobody signed.
    LogNull quiet;
    // A match with one of these also counts as success, and its name goes to the log. The named
    // one is skipped as already tried: SHA-1 leaves SHA-256, SHA-512 and SHA-384, with up to two
    // paddings each, so at most six more checks.
    for (int hashId : {_zvHash::idSha256, _zvHash::idSha1, _zvHash::idSha512, _zvHash::idSha384}) {
        if (hashId == named || !verifyBytesInner(hashId, data, signature, quiet)) continue;
        StringBuffer name;
        _zvHash::hashName(hashId, name);
        log.LogInfo("Discovered the needed hash to be the following:");
        log.LogDataSb("correctHashAlgorithm", name);
        return true;
    }
    return failWith(log, kNoMatch);
}

// Checks a signature against a finished hash. The data isn't at hand, so other algorithms can't be
// tried by hashing again as in verifyBytes.
bool ClsRsa::verifyHash(const char* hashName, const DataBuffer& hash, const DataBuffer& signature, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "rsaVerifyHash");
    if (!hasSignatureKey(log)) return false;
    log.LogDataUint32("HashSize", hash.getSize());
    log.LogDataUint32("SignatureSize", signature.getSize());
    log.LogData("HashAlg", hashName);
    const int hashId = CryptDefs::readAs(CryptDefs::hashAlg_strToInt(hashName));
    // The steps run until one succeeds. A name for which wasSha1 holds gets a second round as
    // SHA-1, which makes four padding checks at most; kNoMatch is logged only when they have all
    // failed.
    return verifyWithEitherPadding(hashId, hash, signature, "padding", log) ||
           (CryptDefs::wasSha1(hashName) &&
            verifyWithEitherPadding(_zvHash::idSha1, hash, signature, "padding", log)) ||
           failWith(log, kNoMatch);
}

bool ClsRsa::VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature) {
    MethodCall call(*this, "VerifyBytes");
    return call.ends(verifyBytes(hashName.getUtf8(), data, signature, m_log));
}

bool ClsRsa::VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature) {
    Call call(*this, "VerifyBytesENC");
    m_log.LogDataX("signature", signature);
    return call.ends(call.readEncoded(signature) && verifyBytes(hashName.getUtf8(), data, call.input, m_log));
}

bool ClsRsa::VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature) {
    Call call(*this, "VerifyString");
    return call.ends(call.readSignedText(text) && verifyBytes(hashName.getUtf8(), call.input, signature, m_log));
}

bool ClsRsa::VerifyStringENC(const XString& text, const XString& hashName, const XString& signature) {
    Call call(*this, "VerifyStringENC");
    m_log.LogDataX("signature", signature);
    m_log.LogDataUint32("sigStrLen", signature.getSizeUtf8());
    // call.input is taken by the text, so the decoded signature needs a buffer of its own.
    DataBuffer bytes;
    if (!call.readSignedText(text) || !call.decode(signature, bytes)) return call.ends(false);
    if (m_log.m_verboseLogging) m_log.LogDataSize("dataQP", call.input.getSize());
    return call.ends(verifyBytes(hashName.getUtf8(), call.input, bytes, m_log));
}

bool ClsRsa::VerifyBd(const ClsBinData& data, const XString& hashName, const ClsBinData& signature) {
    MethodCall call(*this, "VerifyBd");
    return call.ends(verifyBytes(hashName.getUtf8(), data.m_data, signature.m_data, m_log));
}

bool ClsRsa::VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature) {
    MethodCall call(*this, "VerifyHash");
    return call.ends(verifyHash(hashName.getUtf8(), hash, signature, m_log));
}

bool ClsRsa::VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature) {
    Call call(*this, "VerifyHashENC");
    DataBuffer bytes;
    return call.ends(call.readEncoded(hash) && call.decode(signature, bytes) &&
                     verifyHash(hashName.getUtf8(), call.input, bytes, m_log));
}

// ---- Signing short data itself ----

bool ClsRsa::openSslPadAndSign(const DataBuffer& data, DataBuffer& out, LogBase& log) {
    // Signs data as it is, with no hash name from the caller. As in rsa_sign, out is cleared
    // before data is read, so the two must be different buffers.
    CritSecExitor lock(this);
    LogContextExitor context(log, "openSslPadAndSign");
    log.LogDataUint32("inputNumBytes", data.getSize());
    out.clear();
    if (!hasSignatureKey(log)) return failWith(log, "No signature key.");
    log.LogDataUint32("modulusBitlen", m_key.get_ModulusBitLen());
    const bool ok =
        m_signingCert ? signOnToken(data, _zvHash::idSha1, ClsPkcs11::kBare, out, log)
                      : Rsa2::openSslPadAndSignHash(data.getData2(), data.getSize(), m_key, kPrivateExponent, out, log);
    // Same byte order rule as in rsa_sign; openSslUnsignBytes undoes it.
    if (ok && m_littleEndian) {
        if (log.m_verboseLogging) log.LogInfo("Byte swapping to produce little-endian output.");
        out.reverseBytes();
    }
    log.LogDataUint32("signatureNumBytes", out.getSize());
    return ok;
}

bool ClsRsa::OpenSslSignBytes(const DataBuffer& data, DataBuffer& out) {
    Call call(*this, "OpenSslSignBytes");
    return call.endsWithBytes(openSslPadAndSign(data, call.result, m_log), out);
}

bool ClsRsa::OpenSslSignBytesENC(const DataBuffer& data, XString& out) {
    Call call(*this, "OpenSslSignBytesENC");
    return call.endsWithEncoded(openSslPadAndSign(data, call.result, m_log), out);
}

bool ClsRsa::OpenSslSignString(const XString& text, DataBuffer& out) {
    Call call(*this, "OpenSslSignString");
    return call.endsWithBytes(call.readSignedText(text) && openSslPadAndSign(call.input, call.result, m_log), out);
}

bool ClsRsa::OpenSslSignStringENC(const XString& text, XString& out) {
    Call call(*this, "OpenSslSignStringENC");
    return call.endsWithEncoded(call.readSignedText(text) && openSslPadAndSign(call.input, call.result, m_log), out);
}

bool ClsRsa::OpenSslSignBd(ClsBinData& data) {
    Call call(*this, "OpenSslSignBd");
    // The signature replaces the data it was made from. That works because it is built in
    // call.result first, and data.m_data is still intact while it is read.
    return call.endsInPlace(openSslPadAndSign(data.m_data, call.result, m_log), data.m_data);
}

// ---- Taking it out again ----

bool ClsRsa::openSslUnsignBytes(const DataBuffer& signature, DataBuffer& out, LogBase& log) {
    // Recovers the data from a signature with the public exponent. No expected value is passed in,
    // so true means that data came out, and comparing it is up to the caller.
    CritSecExitor lock(this);
    LogContextExitor context(log, "openSslUnsignBytes");
    out.clear();
    const bool littleEndian = m_littleEndian;
    if (littleEndian && log.m_verboseLogging) log.LogInfo("Byte swapping to little-endian.");
    if (!m_key.getModulusByteLen()) return failWith(log, kNoKey);
    // The signature can't be turned in place because it is const, so a copy is brought to the byte
    // order that openSslUnsign reads.
    DataBuffer block;
    return block.appendReverse(signature.getData2(), signature.getSize(), littleEndian) &&
           Rsa2::openSslUnsign(block.getData2(), block.getSize(), out, m_key, kPublicExponent, log);
}

bool ClsRsa::OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out) {
    Call call(*this, "OpenSslVerifyBytes");
    return call.endsWithBytes(openSslUnsignBytes(signature, call.result, m_log), out);
}

bool ClsRsa::OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out) {
    Call call(*this, "OpenSslVerifyBytesENC");
    return call.endsWithBytes(call.readEncoded(signature) && openSslUnsignBytes(call.input, call.result, m_log), out);
}

bool ClsRsa::OpenSslVerifyString(const DataBuffer& signature, XString& out) {
    Call call(*this, "OpenSslVerifyString");
    return call.endsWithText(openSslUnsignBytes(signature, call.result, m_log), out);
}

bool ClsRsa::OpenSslVerifyStringENC(const XString& signature, XString& out) {
    Call call(*this, "OpenSslVerifyStringENC");
    return call.endsWithText(call.readEncoded(signature) && openSslUnsignBytes(call.input, call.result, m_log), out);
}

bool ClsRsa::OpenSslVerifyBd(ClsBinData& data) {
    Call call(*this, "OpenSslVerifyBd");
    // The recovered data takes the place of the signature; call.result keeps the two apart until
    // then, since openSslUnsignBytes clears its output first.
    return call.endsInPlace(openSslUnsignBytes(data.m_data, call.result, m_log), data.m_data);
}
