/*
 * Encrypts and decrypts data by running RSA over it block by block. The public members convert
 * input and output through Call and leave the work to rsaEncryptBytes and rsaDecryptBytes. These
 * take the lock, copy the settings into a Blocks and run bulkEncrypt or bulkDecrypt, which append
 * each block's output to the result. One failing block fails the whole call, and what was made
 * before it is dropped.
 */
#include <algorithm>

#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "pki/algorithms/ClsRsaCall.h"
#include "publickey/rsa/Rsa2.h"

// The settings of one call, which other threads may change meanwhile in the object.
struct ClsRsa::Blocks {
    // Reads m_key and the hash ids, so it has to be built while the object's lock is held, as both
    // callers do.
    Blocks(const ClsRsa& rsa, bool usePrivateKey)
        : padding(rsa.m_oaepPadding ? Rsa2::kOaep : Rsa2::kPkcs15),
          oaepHash(rsa.m_oaepHash),
          mgfHash(rsa.m_oaepMgfHash),
          keyUse(usePrivateKey ? 1 : 0),
          bigEndian(!rsa.m_littleEndian),
          noUnpad(rsa.m_noUnpad),
          bits(rsa.m_key.get_ModulusBitLen()),
          size(rsa.m_key.getModulusByteLen()) {}

    unsigned int capacity(LogBase& log) const;  // of plaintext in one; 0 when the key is too small
    void logSettings(unsigned int inputSize, LogBase& log) const;

    int padding, oaepHash, mgfHash, keyUse;
    bool bigEndian, noUnpad;
    // `size` is the modulus in bytes and so the length of one ciphertext block: 256 for 2048 bits.
    unsigned int bits, size;
};

// With a modulus of 256 bytes, PKCS v1.5 leaves 245 for plaintext, OAEP with SHA-1 leaves 256 - 42
// = 214, and OAEP with SHA-256 leaves 256 - 66 = 190. A 512-bit key has 64 bytes, too few for OAEP
// with SHA-256.
unsigned int ClsRsa::Blocks::capacity(LogBase& log) const {
    constexpr unsigned int kPkcs15Overhead = 11;
    const bool isOaep = padding == Rsa2::kOaep;
    if (!size) log.LogError(kNoKey);
    const unsigned int overhead = isOaep ? 2 * _zvHash::hashLen(oaepHash) + 2 : kPkcs15Overhead;
    // Compared before subtracting, since the unsigned difference would wrap to a huge capacity. A
    // missing key has size 0 and so ends in the failure below too.
    if (size > overhead) return size - overhead;
    log.LogError(isOaep ? "key size (modulus) too small for OAEP padding"
                        : "key size (modulus) too small for PKCS v1.5 padding");
    log.LogDataUint32("ModulusSizeInBytes", size);
    if (isOaep) log.LogDataUint32("HashSizeInBytes", _zvHash::hashLen(oaepHash));
    return 0;
}

void ClsRsa::Blocks::logSettings(unsigned int inputSize, LogBase& log) const {
    if (!log.m_verboseLogging) return;
    log.LogData("KeyType", keyUse ? "Private" : "Public");
    log.LogDataUint32("InputSize", inputSize);
    log.LogData("Padding", padding == Rsa2::kOaep ? "OAEP" : "PKCS v1.5");
    if (padding == Rsa2::kOaep) {
        StringBuffer oaepName, mgfName;
        _zvHash::hashName(oaepHash, oaepName);
        _zvHash::hashName(mgfHash, mgfName);
        log.LogDataSb("OaepHashAlg", oaepName);
        log.LogDataSb("MgfHashAlg", mgfName);
        // Matches the nullptr and 0 that both block functions pass as the OAEP label.
        log.LogDataLong("ParamLen", 0);
    }
    log.LogDataUint32("ModulusBitLen", bits);
}

bool ClsRsa::bulkEncrypt(const Blocks& blocks, const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "rsa_encrypt");
    blocks.logSettings(data.getSize(), log);
    const unsigned int capacity = blocks.capacity(log);
    // With a capacity of 0, `at` would not advance and the loop below would never end.
    if (!capacity) return false;
    // Under a 2048-bit key with PKCS v1.5, 300 bytes are cut into 245 and 55 and become 512 bytes
    // of output. Empty data gives success and no output.
    for (unsigned int at = 0, n; at < data.getSize(); at += n) {
        n = std::min(capacity, data.getSize() - at);
        if (!Rsa2::padAndEncrypt(data.getDataAt2(at), n, nullptr, 0, blocks.oaepHash, blocks.mgfHash, blocks.padding,
                                 m_key, blocks.keyUse, blocks.bigEndian, out, log))
            return false;
    }
    log.LogDataUint32("OutputSize", out.getSize());
    return true;
}

bool ClsRsa::bulkDecrypt(const Blocks& blocks, const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "rsa_decrypt");
    blocks.logSettings(data.getSize(), log);
    if (log.m_verboseLogging) {
        log.LogDataUint32("inlen", data.getSize());
        log.LogDataUint32("modulus_bytelen", blocks.size);
    }
    // Has to come before the remainders below, which divide by this size.
    if (!blocks.size) return failWith(log, "Invalid modulus length", kNoKey);
    // Whoever took the ciphertext for a number has dropped a zero in front.
    DataBuffer mended;
    // With 256-byte blocks, 255 or 511 bytes get one zero in front and become 256 or 512. A loss
    // of two bytes isn't mended: 254 fails the check below.
    if (data.getSize() && data.getSize() % blocks.size == blocks.size - 1) {
        if (log.m_verboseLogging) log.LogInfo("Adding leading zero...");
        if (!mended.appendChar(0) || !mended.append(data)) return false;
    }
    const DataBuffer& in = mended.empty() ? data : mended;
    if (in.getSize() % blocks.size) {
        log.LogError("Input size must be a multiple of modulus length");
        log.LogDataUint32("ModulusByteLen", blocks.size);
        log.LogDataUint32("inlen", in.getSize());
        return false;
    }
    for (unsigned int at = 0; at < in.getSize(); at += blocks.size) {
        // With a token certificate m_key holds only the public numbers, so private-key blocks go
        // to the token. Blocks for the public key are still handled here.
        if (m_signingCert && blocks.keyUse) {
            if (!decryptOnToken(in.getDataAt2(at), blocks.size, out, log)) return false;
        } else if (!Rsa2::decryptAndUnpad(in.getDataAt2(at), blocks.size, nullptr, 0, blocks.oaepHash, blocks.mgfHash,
                                          blocks.padding, blocks.noUnpad, m_key, blocks.keyUse, blocks.bigEndian, out,
                                          log))
            return false;
    }
    log.LogDataUint32("OutputSize", out.getSize());
    return true;
}

bool ClsRsa::rsaEncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    log.LogDataBool("usePrivateKey", usePrivateKey);
    LogContextExitor context(log, "rsaEncryptBytes");
    if (log.m_verboseLogging) log.LogDataUint32("szInput", data.getSize());
    // The block functions append, so old contents would otherwise end up in front of the
    // ciphertext.
    out.clear();
    const bool ok = bulkEncrypt(Blocks(*this, usePrivateKey), data, out, log);
    if (!ok) out.clear();
    if (log.m_verboseLogging) log.LogDataUint32("szOutput", out.getSize());
    return ok;
}

bool ClsRsa::rsaDecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    log.LogDataBool("usePrivateKey", usePrivateKey);
    LogContextExitor context(log, "rsaDecryptBytes");
    out.m_secure = true;
    out.secureClear();
    const bool ok = bulkDecrypt(Blocks(*this, usePrivateKey), data, out, log);
    // Wipes the plaintext of blocks that were decrypted before a later one failed.
    if (!ok) out.secureClear();
    return ok;
}

// ---- Public members ----

bool ClsRsa::EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
    Call call(*this, "EncryptBytes");
    return call.endsWithBytes(rsaEncryptBytes(data, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out) {
    Call call(*this, "EncryptBytesENC");
    return call.endsWithEncoded(rsaEncryptBytes(data, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out) {
    Call call(*this, "EncryptString");
    return call.endsWithBytes(call.readText(text) && rsaEncryptBytes(call.input, usePrivateKey, call.result, m_log),
                              out);
}

bool ClsRsa::EncryptStringENC(const XString& text, bool usePrivateKey, XString& out) {
    Call call(*this, "EncryptStringENC");
    // If the text can't be converted, && skips the encryption, and the output is left empty.
    return call.endsWithEncoded(call.readText(text) && rsaEncryptBytes(call.input, usePrivateKey, call.result, m_log),
                                out);
}

bool ClsRsa::EncryptBd(ClsBinData& data, bool usePrivateKey) {
    Call call(*this, "EncryptBd");
    // The work reads data.m_data but writes call.result, so the caller's bytes are replaced only
    // after the last block has succeeded.
    return call.endsInPlace(rsaEncryptBytes(data.m_data, usePrivateKey, call.result, m_log), data.m_data);
}

bool ClsRsa::DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
    Call call(*this, "DecryptBytes");
    return call.endsWithBytes(rsaDecryptBytes(data, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::DecryptBytesENC(const XString& encoded, bool usePrivateKey, DataBuffer& out) {
    Call call(*this, "DecryptBytesENC");
    // Blank text passes readEncoded as empty input, and with a key present the call then succeeds
    // with no bytes.
    return call.endsWithBytes(
        call.readEncoded(encoded) && rsaDecryptBytes(call.input, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out) {
    Call call(*this, "DecryptString");
    // The text comes back right only if Charset fits the one used for encrypting.
    return call.endsWithText(rsaDecryptBytes(data, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::DecryptStringENC(const XString& encoded, bool usePrivateKey, XString& out) {
    Call call(*this, "DecryptStringENC");
    return call.endsWithText(
        call.readEncoded(encoded) && rsaDecryptBytes(call.input, usePrivateKey, call.result, m_log), out);
}

bool ClsRsa::DecryptBd(ClsBinData& data, bool usePrivateKey) {
    Call call(*this, "DecryptBd");
    return call.endsInPlace(rsaDecryptBytes(data.m_data, usePrivateKey, call.result, m_log), data.m_data);
}
