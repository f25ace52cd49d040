// Encrypting and decrypting what is in memory.
#include <algorithm>
#include <memory>

#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "objects/ClsBinData.h"
#include "objects/ClsSecureString.h"
#include "objects/ClsStringBuilder.h"
#include "pki/crypt/ClsCrypt2Ends.h"

// Turns text, bytes or encoded data into ciphertext and back, for a message given whole or in
// pieces. The public members at the end convert their arguments to bytes and pass them to
// encryptBytesNew or decryptBytesNew, which both go through crypt. There the PKI algorithm and
// those with a block size of 0 branch off, and the rest is checked by checkCipherAndMode and
// reaches cryptSymmetric. A message in pieces keeps its cipher and held-back bytes in m_chunkCtx
// between calls, so its pieces must come in order on the same object. m_symSettings is shared by
// these steps, and some of them change it for a time.
bool ClsCrypt2::needsWholeMessage() const { return get_BlockSize() == 0; }

// Each message under the same key and IV would give away the one before, and the key that makes the tags.
bool ClsCrypt2::checkNamesToEncrypt() {
    // Looking up this usual name would take as long as a short message.
    const bool isChaCha20 = m_cryptAlgorithmName.equals("chacha20");
    // The checks stop at the first that fails. The mode's name is looked up only for block
    // ciphers, so an unknown mode name doesn't stop another algorithm here.
    if (!checkSettings(kKey | kIv | kAad) ||
        (!isChaCha20 &&
         !CryptDefs::isCipher(m_cryptAlgorithmName.getString(), m_cryptAlgorithm, m_symSettings, m_log)) ||
        (isBlockEncryptionAlgorithm() && !CryptDefs::isCipherMode(m_namedMode, m_log)))
        return false;
    if (!m_symSettings.isAeadMode()) return true;
    // m_ivGiven is a number of bytes, and 0 means that no IV was set: 12 passes, 17 fails here and
    // 0 fails in the next statement. Modes without a tag have returned already and may go without
    // an IV.
    if (m_ivGiven > kMaxIvSize) return failWith(m_log, "In this cipher mode the IV has at most 16 bytes, mostly 12.");
    return m_ivGiven ||
           failWith(m_log, "This cipher mode needs an IV, another one for each message. RandomizeIV makes one.");
}

// A stream cipher would ignore a mode that it doesn't have, and nothing would be authenticated.
bool ClsCrypt2::checkCipherAndMode(bool encrypt) {
    if (m_namedMode == _zvSymSettings::kGcm && m_modeWasEcb) {
        // What was encrypted in ECB under such a name has no tag.
        const bool isFormer = !encrypt && m_symSettings.m_authTag.empty();
        // The mode is settled anew on each call, because a decryption without a tag leaves ECB in
        // the settings and the next encryption must get GCM again.
        m_symSettings.m_cipherMode = isFormer ? _zvSymSettings::kEcb : _zvSymSettings::kGcm;
    }
    // This has to follow the choice of mode above, since checkNamesToEncrypt asks the settings
    // whether the mode is an AEAD mode. Decryption skips these checks.
    if (encrypt && !checkNamesToEncrypt()) return false;
    if (m_cryptAlgorithm == kRetiredBlowfish) {
        m_log.LogError("Update your application's source code to use \"blowfish2\" instead of \"blowfish\"");
        return failWith(m_log, "See the release notes about Blowfish.");
    }
    const int mode = m_symSettings.m_cipherMode;
    // GCM goes only with AES and kAead only with ChaCha; other modes pass with any algorithm. GCM
    // with Blowfish, for example, makes the first half false and the call fails.
    const bool fits = (mode != _zvSymSettings::kGcm || m_cryptAlgorithm == _zvCrypt::kAes) &&
                      (mode != _zvSymSettings::kAead || m_cryptAlgorithm == _zvCrypt::kChaCha);
    return fits || failWith(m_log, "Incompatible encryption algorithm");
}

bool ClsCrypt2::checkSecretKey() {
    if (m_cryptAlgorithm == _zvCrypt::kNone) return true;
    const unsigned int size = m_symSettings.m_secretKey.getSize();
    if (size == 0)
        return failWith(m_log, "No secret key has been set.  Need a secret key for symmetric encryption algorithms");
    // The key must have 16, 24 or 32 bytes and also match KeyLength. A key of 20 bytes fails
    // because 20 % 8 is 4, and one of 16 bytes fails with a KeyLength of 256 because 16 * 8 is
    // 128. Either case gives only a warning, and the work goes on.
    const bool hasAesSize = size >= 16 && size <= 32 && size % 8 == 0 && static_cast<int>(size * 8) == get_KeyLength();
    if (m_cryptAlgorithm == _zvCrypt::kAes && !hasAesSize)
        m_log.LogData("warning", "The secret key was cut or filled up with zero bytes, since AES takes 16, 24 or 32.");
    return true;
}

// Of the key and the data only the sizes are logged, but the IV is written out in full.
void ClsCrypt2::logEncryptParams(const DataBuffer& data) {
    LogContextExitor context(m_log, "cryptDetails");
    XString mode;
    get_CipherMode(mode);
    m_log.LogDataSb("algorithm", m_cryptAlgorithmName);
    m_log.LogDataLong("keyLength", get_KeyLength());
    m_log.LogDataLong("paddingScheme", get_PaddingScheme());
    m_log.LogDataX("cipherMode", mode);
    m_log.LogData("encodingMode", encodingIdToName(get_EncodingModeInt()));
    m_log.LogData("charset", m_charset.getName());
    m_log.LogDataUint32("secretKeyLen", m_symSettings.m_secretKey.getSize());
    m_log.LogDataHex("iv", m_symSettings.m_iv.getData2(), m_symSettings.m_iv.getSize());
    m_log.LogDataUint32("dataNumBytes", data.getSize());
}

// The key may come from a password, by a hash that earlier versions took for SHA-1.
bool ClsCrypt2::decryptWhole(_zvCrypt& cipher, const DataBuffer& in, DataBuffer& out) {
    _zvSymSettings former;
    former.copySymSettings(m_symSettings);
    const bool canTell = m_symSettings.isAeadMode() || cipher.endsWithPadding(m_symSettings);
    // A second key is worth trying only if the result can show which key was right, by a tag or by
    // padding. Without that, or if replaceByFormer has no other key to offer, there is just one
    // decryption.
    if (!canTell || !replaceByFormer(former.m_secretKey)) return cipher.decryptAll(m_symSettings, in, out, m_log);
    DataBuffer iv;
    // Only the part of the IV that is in use, at most m_ivLength bytes, is compared and replaced.
    // The result of replaceByFormer is not needed: an IV that it leaves alone is used as it is.
    iv.append(m_symSettings.m_iv.getData2(), std::min(m_symSettings.m_iv.getSize(), m_symSettings.m_ivLength));
    replaceByFormer(iv);
    former.setIV(iv);
    former.m_aad.copy(m_symSettings.m_aad);
    former.m_authTag.copy(m_symSettings.m_authTag);

    const bool ok = cipher.decryptAll(m_symSettings, in, out, m_log);
    // More than one byte taken off counts as proof of the right key: 32 bytes in and 30 out return
    // here, since 32 > 31. With 31 or 32 bytes out, the other key is tried too.
    if (ok && in.getSize() > out.getSize() + 1) return true;  // one byte of padding may be there by chance
    LogNull quiet;
    DataBuffer other;
    other.m_secure = true;
    // The other result wins if the first decryption failed or if it is shorter, which means that
    // more padding was found. With 31 bytes from the first key and 20 from the other, the 20 are
    // taken. The quiet log keeps a failure of this trial from the caller.
    if (!cipher.decryptAll(former, in, other, quiet) || (ok && other.getSize() >= out.getSize())) return ok;
    out.takeData(other);
    return true;
}

bool ClsCrypt2::beginChunks(bool encrypt) {
    _zvCrypt* cipher = m_chunkCtx.m_ownedCrypt = _zvCrypt::createNewCrypt(m_cryptAlgorithm);
    if (!cipher || !cipher->_initCrypt(encrypt, m_symSettings, &m_chunkCtx, m_log)) {
        m_chunkCtx.resetContext();  // or the next piece would go through a cipher without a key
        return false;
    }
    // This needs the block size of the cipher, so it comes after the cipher was created and set
    // up.
    m_chunkCtx.loadInitialIv(cipher->m_blockSize, m_symSettings);
    return true;
}

bool ClsCrypt2::cryptSymmetric(bool encrypt, Piece piece, const DataBuffer& in, DataBuffer& out) {
    // A first piece drops whatever a message that never got its last piece has left behind.
    if (piece.first && m_chunkCtx.m_ownedCrypt) m_chunkCtx.resetContext();
    if (m_log.m_verboseLogging) logEncryptParams(in);

    // Of no input comes a block of padding, what was held back, or a tag; otherwise nothing.
    const bool hasEnding = piece.last && (encrypt || (!piece.first && !m_chunkCtx.m_carry.empty()));
    // The key of `openssl enc` is there only for the first piece, which may be no more than its header.
    const bool mustBegin = !encrypt && piece.first && m_isOpenSslEnc;
    // Empty input that can produce nothing succeeds before the key is checked. An AEAD mode goes
    // on, because even an empty message has a tag to make or to check.
    if (in.empty() && !hasEnding && !mustBegin && !m_symSettings.isAeadMode()) return true;
    if (m_cryptAlgorithm == _zvCrypt::kNone) return out.append(in);
    if (!checkSecretKey()) return false;

    // A message in one piece uses a cipher that lives only for this call and doesn't need
    // m_chunkCtx.
    if (piece.first && piece.last) {
        const std::unique_ptr<_zvCrypt> cipher(_zvCrypt::createNewCrypt(m_cryptAlgorithm));
        if (!cipher) return false;
        return encrypt ? cipher->encryptAll(m_symSettings, in, out, m_log) : decryptWhole(*cipher, in, out);
    }
    // The cipher is created by the first piece that gets this far, which need not be the one
    // marked first: an empty first piece may have returned above.
    if (!m_chunkCtx.m_ownedCrypt && !beginChunks(encrypt)) return false;
    _zvCrypt& cipher = *m_chunkCtx.m_ownedCrypt;
    return encrypt ? cipher.encryptChunk(m_chunkCtx, m_symSettings, piece.last, in, out, m_log)
                   : cipher.decryptChunk(m_chunkCtx, m_symSettings, piece.last, in, out, m_log);
}

bool ClsCrypt2::crypt(bool encrypt, Piece piece, const DataBuffer& in, DataBuffer& out) {
    // The output is marked before any of the branches below can write plain text into it.
    if (!encrypt) out.m_secure = true;
    // These two branches don't get the piece, so each call treats its input as a complete message.
    if (m_cryptAlgorithm == kPki) return encrypt ? encryptPki(in, out) : decryptPki(in, out);
    if (needsWholeMessage()) return cryptPbes(encrypt, in, out);

    LogContextExitor context(m_log, encrypt ? "encryptBytesNew" : "decryptBytesNew");
    if (!checkCipherAndMode(encrypt)) return false;
    if (encrypt) return cryptSymmetric(true, piece, in, out);

    DataBuffer cipherText;
    // The view lets checkOpenSslEnc cut off a header without copying the data or changing the
    // caller's buffer.
    cipherText.borrowData(in.getData2(), in.getSize());
    SecretBytes ownKey, ownIv;
    const unsigned int ownIvLength = m_symSettings.m_ivLength;
    if (piece.first) {
        if (m_keyIsFromPassword && !checkOpenSslEnc(cipherText, ownKey, ownIv))
            return failWith(m_log, "Unable to decrypt OpenSSL enc encrypted data.");
        // A shorter view means that a header was found: 48 bytes less a header of 16 leave 32, and
        // 32 < 48. The flag is set by the first piece only and tells the later ones, which have no
        // header, how the message began.
        m_isOpenSslEnc = cipherText.getSize() < in.getSize();
    }
    const bool ok = m_isOpenSslEnc && piece.last ? decryptOpenSslEnd(piece, cipherText, out)
                                                 : cryptSymmetric(false, piece, cipherText, out);
    // The caller's key and IV come back even if decryption failed, which is why ok is returned
    // only afterwards. This happens in the call that saw the header; later pieces go on with the
    // cipher that was set up from the derived key.
    if (cipherText.getSize() < in.getSize()) {
        m_symSettings.m_secretKey.copy(ownKey);
        m_symSettings.m_iv.copy(ownIv);
        m_symSettings.m_ivLength = ownIvLength;
    }
    return ok;
}

// `openssl enc` always pads. Of other data a missing padding tells nothing: earlier versions wrote some without.
bool ClsCrypt2::decryptOpenSslEnd(Piece piece, const DataBuffer& in, DataBuffer& out) {
    m_isOpenSslEnc = false;
    // This is read before decrypting, which changes what is held back. For a first piece the carry
    // could only belong to an older message, so it counts as 0.
    const unsigned int held = piece.first ? 0 : m_chunkCtx.m_carry.getSize();
    // Sizes are measured from start, so that bytes already in out don't count.
    const unsigned int start = out.getSize(), size = held + in.getSize();
    if (!cryptSymmetric(false, piece, in, out)) return false;
    // This cipher decrypts nothing. It is only asked about padding, since the one that did the
    // work may be gone by now.
    const std::unique_ptr<_zvCrypt> cipher(_zvCrypt::createNewCrypt(m_cryptAlgorithm));
    const bool isPadded = cipher && cipher->endsWithPadding(m_symSettings) && (piece.first || size > 0);
    // Correct padding makes the output shorter: 16 bytes held back and 16 new ones must give fewer
    // than 32. A whole message that is nothing but a header fails too, as 0 < 0 is false.
    return !isPadded || out.getSize() - start < size ||
           failWith(m_log,
                    "The padding is wrong: the password, HashAlgorithm or KeyLength is another one, the data are "
                    "damaged, or they were encrypted with -pbkdf2.");
}

// m_firstChunk and m_lastChunk decide which piece this is, so the caller must set them before each
// call. With both set, the input is a whole message.
bool ClsCrypt2::encryptBytesNew(const DataBuffer& in, DataBuffer& out) {
    m_log.clearLastJsonData();
    return crypt(true, {m_firstChunk, m_lastChunk}, in, out);
}

bool ClsCrypt2::decryptBytesNew(const DataBuffer& in, DataBuffer& out) {
    m_log.clearLastJsonData();
    return crypt(false, {m_firstChunk, m_lastChunk}, in, out);
}

// ---- The members ----

bool ClsCrypt2::EncryptSecureENC(const ClsSecureString& text, XString& out) {
    // This doesn't go through run, because the plain text has to be taken out of the secure string
    // first, into an object that is burned after use.
    MethodCall call(*this, "EncryptSecureENC");
    XBurnAfterUsing plain;
    DataBuffer bytes, result;
    const bool ok =
        text.getSecStringX(plain, m_log) && read(From::text(plain), bytes) && encryptBytesNew(bytes, result);
    return call.ends(deliver(ok, result, To::encoded(out)));
}

bool ClsCrypt2::DecryptSecureENC(const XString& encoded, ClsSecureString& out) {
    MethodCall call(*this, "DecryptSecureENC");
    XBurnAfterUsing plain;
    DataBuffer bytes, result;
    const bool ok = read(From::encoded(encoded), bytes) && decryptBytesNew(bytes, result);
    // The text reaches out only if decryption and conversion both succeeded; otherwise out is left
    // as it was.
    return call.ends(deliver(ok, result, To::text(plain)) && out.appendX(plain, m_log));
}

bool ClsCrypt2::EncryptBytes(const DataBuffer& data, DataBuffer& out) {
    return run("EncryptBytes", &ClsCrypt2::encryptBytesNew, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::EncryptBytes2(const DataBuffer& data, DataBuffer& out) {
    return run("EncryptBytes2", &ClsCrypt2::encryptBytesNew, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::EncryptBytesENC(const DataBuffer& data, XString& out) {
    return run("EncryptBytesENC", &ClsCrypt2::encryptBytesNew, From::bytes(data), To::encoded(out));
}

bool ClsCrypt2::EncryptString(const XString& text, DataBuffer& out) {
    return run("EncryptString", &ClsCrypt2::encryptBytesNew, From::text(text), To::bytes(out));
}

bool ClsCrypt2::EncryptStringENC(const XString& text, XString& out) {
    return run("EncryptStringENC", &ClsCrypt2::encryptBytesNew, From::text(text), To::encoded(out));
}

// The input is encoded binary data, not text: it is decoded to bytes, and those are encrypted.
bool ClsCrypt2::EncryptEncoded(const XString& encoded, XString& out) {
    return run("EncryptEncoded", &ClsCrypt2::encryptBytesNew, From::encoded(encoded), To::encoded(out));
}

// Input and output are the same buffer here, hence To::inPlace instead of To::bytes.
bool ClsCrypt2::EncryptBd(ClsBinData& data) {
    return run("EncryptBd", &ClsCrypt2::encryptBytesNew, From::bytes(data.m_data), To::inPlace(data.m_data));
}

bool ClsCrypt2::EncryptSb(const ClsStringBuilder& text, ClsBinData& out) {
    return run("EncryptSb", &ClsCrypt2::encryptBytesNew, From::text(text.m_str), To::bytes(out.m_data));
}

bool ClsCrypt2::DecryptBytes(const DataBuffer& data, DataBuffer& out) {
    return run("DecryptBytes", &ClsCrypt2::decryptBytesNew, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::DecryptBytes2(const DataBuffer& data, DataBuffer& out) {
    return run("DecryptBytes2", &ClsCrypt2::decryptBytesNew, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::DecryptBytesENC(const XString& encoded, DataBuffer& out) {
    return run("DecryptBytesENC", &ClsCrypt2::decryptBytesNew, From::encoded(encoded), To::bytes(out));
}

bool ClsCrypt2::DecryptString(const DataBuffer& data, XString& out) {
    return run("DecryptString", &ClsCrypt2::decryptBytesNew, From::bytes(data), To::text(out));
}

bool ClsCrypt2::DecryptStringENC(const XString& encoded, XString& out) {
    return run("DecryptStringENC", &ClsCrypt2::decryptBytesNew, From::encoded(encoded), To::text(out));
}

bool ClsCrypt2::DecryptEncoded(const XString& encoded, XString& out) {
    return run("DecryptEncoded", &ClsCrypt2::decryptBytesNew, From::encoded(encoded), To::encoded(out));
}

bool ClsCrypt2::DecryptBd(ClsBinData& data) {
    return run("DecryptBd", &ClsCrypt2::decryptBytesNew, From::bytes(data.m_data), To::inPlace(data.m_data));
}

// The text is added after what the string builder already holds, unlike in DecryptString.
bool ClsCrypt2::DecryptSb(const ClsBinData& data, ClsStringBuilder& out) {
    return run("DecryptSb", &ClsCrypt2::decryptBytesNew, From::bytes(data.m_data), To::endOfText(out.m_str));
}
