/*
 * Seals and opens the records of one direction of a connection, for SSL 3.0 up to TLS 1.3. An
 * object comes out of create() with its cipher keyed; after that each record goes through
 * sealRecord or openRecord, which handle the header and size limits and leave the cryptography to
 * an AEAD path or a MAC path. Both paths share m_context, m_settings and m_seqNum. The number
 * enters the nonce or the MAC and is never sent as such in most modes, so records have to be
 * processed exactly in the order in which they travel.
 */
#include "net/tls/record/TlsSecurityParams.h"

#include <new>

#include "core/log/LogNull.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/random/ZelvaneRand.h"
#include "net/tls/record/TlsRecordMac.h"

TlsSecurityParams::TlsSecurityParams(unsigned int version, const TlsCipherSuite& suite)
    : m_version(version), m_suite(suite) {}

// The key was cleared from m_settings in create() already; the fixed part of the nonce is needed
// for every record and so lives until here.
TlsSecurityParams::~TlsSecurityParams() { wipeMemory(m_fixedIv, sizeof m_fixedIv); }

std::unique_ptr<TlsSecurityParams> TlsSecurityParams::create(unsigned int version, const TlsCipherSuite& suite,
                                                             const TlsTrafficKeys& keys, Direction direction,
                                                             LogBase& log) {
    std::unique_ptr<TlsSecurityParams> params(new (std::nothrow) TlsSecurityParams(version, suite));
    if (!params) return nullptr;
    _zvSymSettings& settings = params->m_settings;
    // Whatever isn't AEAD is set up as kCbc, even a suite without blocks. The MAC path tells those
    // apart by a blockSize() of 0.
    settings.m_cipherMode = suite.mode == TlsCipherSuite::kGcm          ? _zvSymSettings::kGcm
                            : suite.mode == TlsCipherSuite::kChaChaPoly ? _zvSymSettings::kAead
                                                                        : _zvSymSettings::kCbc;
    settings.setKeyLength(static_cast<int>(8 * keys.key.size), suite.cipher);
    // Under AEAD these bytes are the fixed part of every nonce and mustn't exceed kNonceSize;
    // otherwise they are the chain block that the first record starts from. A GCM salt of 4 bytes
    // leaves the other 8 of m_fixedIv zero, which beginAead relies on.
    if (!keys.iv.empty()) {
        settings.setIV2(keys.iv.data, keys.iv.size);
        memcpy(suite.isAead() ? params->m_fixedIv : params->m_context.m_chainBlock, keys.iv.data, keys.iv.size);
    }
    if (!suite.isAead()) {
        params->m_mac.reset(new (std::nothrow) TlsRecordMac(version, *suite.macHash, keys.macKey));
        if (!params->m_mac) return nullptr;
    }
    params->m_crypt.reset(_zvCrypt::createNewCrypt(suite.cipher));
    LogNull quiet;
    // The set-up is logged only where verbose TLS logging is on; otherwise its messages go to the
    // null log.
    const bool keyed = params->m_crypt && keys.key.appendTo(settings.m_secretKey) &&
                       params->m_crypt->_initCrypt(direction == kSealing, settings, &params->m_context,
                                                   log.m_verboseTls ? log : quiet);
    // Stands before the check of `keyed`, so that the copy of the key is wiped after a failure
    // too.
    settings.m_secretKey.secureClearWithDeallocate();
    if (!keyed) return nullptr;
    return params;
}

// What TLS 1.2 and below authenticate with the content: sequence number, type, version and the content's length.
void TlsSecurityParams::makePseudoHeader(const unsigned char* header, unsigned int length, unsigned char* out) const {
    // Gives 13 bytes: 8 of sequence number, 3 of type and version from the header, 2 of length.
    // The length is a parameter because the one in the header counts nonce, MAC, padding or tag as
    // well.
    storeBe64(out, m_seqNum);
    memcpy(out + 8, header, 3);
    out[11] = static_cast<unsigned char>(length >> 8);
    out[12] = static_cast<unsigned char>(length);
}

bool TlsSecurityParams::beginAead(const unsigned char* header, unsigned int length, const unsigned char* explicitNonce,
                                  LogBase& log) {
    unsigned char nonce[kNonceSize];
    memcpy(nonce, m_fixedIv, 4);
    // With no explicit nonce given, the sequence number is XORed into the last 8 fixed bytes. For
    // GCM in TLS 1.2 those are zero, so record 5 yields 0 ^ 5 = 5, the same 8 bytes that sealAead
    // has put in front of the text. When opening such a record, the peer's own 8 bytes are taken
    // instead.
    storeBe64(nonce + 4, explicitNonce ? loadBe64(explicitNonce) : loadBe64(m_fixedIv + 4) ^ m_seqNum);
    m_settings.setIV2(nonce, kNonceSize);

    unsigned char pseudoHeader[kPseudoHeaderSize];
    makePseudoHeader(header, length, pseudoHeader);
    // TLS 1.3 authenticates the header as sent, so sealRecord must have filled in the final length
    // before it comes here. Below that, it is the pseudo-header with the length of the bare
    // content.
    const TlsBytes aad =
        m_version == kTls13 ? TlsBytes(header, kTlsHeaderSize) : TlsBytes(pseudoHeader, kPseudoHeaderSize);
    // m_settings is kept from record to record, and the data is appended; without this the
    // previous record's would still be in front.
    m_settings.m_aad.clear();
    if (!aad.appendTo(m_settings.m_aad)) return false;
    // Both directions have the same set-up.
    return m_suite.mode == TlsCipherSuite::kGcm ? m_crypt->gcm_encrypt_setup(m_context, m_settings, log)
                                                : m_crypt->aead_encrypt_setup(m_context, m_settings, log);
}

bool TlsSecurityParams::encrypt(TlsBytes plain, DataBuffer& out, LogBase& log) {
    return m_crypt->encryptSegment(&m_context, m_settings, plain.data, plain.size, out, log);
}

bool TlsSecurityParams::decrypt(TlsBytes sealed, DataBuffer& out, LogBase& log) {
    return m_crypt->decryptSegment(&m_context, m_settings, sealed.data, sealed.size, out, log);
}

// ---- Sealing ----

unsigned int TlsSecurityParams::sealedSize(unsigned int contentSize) const {
    // Must agree to the byte with what the two seal methods append, as the header is written
    // first. For 100 bytes of content, GCM gives 8 + 100 + 16 = 124 in TLS 1.2 and 100 + 1 + 16 =
    // 117 in TLS 1.3. CBC with a 20-byte MAC and 16-byte blocks gives (120 / 16 + 1) * 16 = 128,
    // plus 16 for an explicit vector.
    const unsigned int hiddenTypeSize = m_version == kTls13 ? 1 : 0;
    if (m_suite.isAead()) return explicitNonceSize() + contentSize + hiddenTypeSize + kTagSize;
    const unsigned int size = contentSize + m_suite.macLength(), block = m_suite.blockSize();
    if (!block) return size;
    const unsigned int paddedSize = (size / block + 1) * block;  // with one byte of padding at least
    return hasExplicitIv() ? block + paddedSize : paddedSize;
}

bool TlsSecurityParams::sealRecord(TlsContent type, TlsBytes content, DataBuffer& out, LogBase& log) {
    const bool hidesType = m_version == kTls13;
    unsigned char header[kTlsHeaderSize] = {
        static_cast<unsigned char>(hidesType ? TlsContent::kApplicationData : type)};
    // Writes version and length at one stroke, so the size has to fit in 16 bits. TLS 1.3 records
    // pass for application data of TLS 1.2; their real type is encrypted.
    storeBe32(header + 1, (hidesType ? kTls12 : m_version) << 16 | sealedSize(content.size));
    const bool sealed =
        out.append(header, sizeof header) &&
        (m_suite.isAead() ? sealAead(header, type, content, out, log) : sealWithMac(header, content, out, log));
    // Counts a failed record too, so its number isn't used for the next. `out` isn't cut back
    // here: after a failure it may end in part of a record, which mustn't be sent.
    ++m_seqNum;
    if (!sealed) log.LogError("Failed to encrypt TLS fragment.");
    return sealed;
}

bool TlsSecurityParams::sealAead(const unsigned char* header, TlsContent type, TlsBytes content, DataBuffer& out,
                                 LogBase& log) {
    if (explicitNonceSize() && !out.appendInt64_be(static_cast<int64_t>(m_seqNum))) return false;
    if (!beginAead(header, content.size, nullptr, log) || !encrypt(content, out, log)) return false;
    // The real type follows the content as one more encrypted byte, under the same nonce and tag.
    if (m_version == kTls13 && !encrypt({&type, 1}, out, log)) return false;
    const bool finished = m_suite.mode == TlsCipherSuite::kGcm
                              ? m_crypt->gcm_encrypt_finalize(m_context, m_settings)
                              : m_crypt->aead_encrypt_finalize(m_context, m_settings, log);
    return finished && out.append(m_settings.m_authTag);
}

// Whole blocks are encrypted where the caller has them; the rest goes with the MAC and the padding.
bool TlsSecurityParams::sealWithMac(const unsigned char* header, TlsBytes content, DataBuffer& out, LogBase& log) {
    // Take 100 bytes of content, 16-byte blocks and a 20-byte MAC: 96 bytes are encrypted from
    // where they lie, and the tail gets the other 4, the MAC and 8 bytes of padding, 32 in all.
    // Without blocks the tail is the MAC alone.
    const unsigned int block = m_suite.blockSize(), rest = block ? content.size % block : 0;
    if (hasExplicitIv()) {
        if (!ZelvaneRand::randomBytes(block, out)) return false;
        // The vector goes out in clear and starts the chain. Where there is no explicit one, the
        // chain block stays as the last record left it.
        memcpy(m_context.m_chainBlock, out.getData2() + out.getSize() - block, block);
    }
    unsigned char pseudoHeader[kPseudoHeaderSize], tail[kMostOverhead];
    makePseudoHeader(header, content.size, pseudoHeader);
    if (rest) memcpy(tail, content.data + content.size - rest, rest);
    m_mac->calculateMac(pseudoHeader, content, tail + rest);
    unsigned int tailSize = rest + m_suite.macLength();
    if (block) {
        // From 1 to a whole block, never 0, since the receiver always reads a padding length. Each
        // byte holds the number of padding bytes before the last: 8 bytes of value 7.
        const unsigned int padding = block - tailSize % block;
        memset(tail + tailSize, static_cast<int>(padding - 1), padding);
        tailSize += padding;
    }
    return encrypt({content.data, content.size - rest}, out, log) && encrypt({tail, tailSize}, out, log);
}

bool TlsSecurityParams::takeBack(unsigned int numRecords) {
    // AEAD and explicit vectors start each record afresh, so turning the number back is enough.
    // The numbers, and with them the AEAD nonces, are then used again, hence the condition that
    // nothing was sent.
    if (!m_suite.isAead() && !hasExplicitIv()) return false;
    m_seqNum -= numRecords;
    return true;
}

// ---- Opening ----

// In TLS 1.3 the content is followed by its type, and that by any number of zeros.
static TlsAlert takeInnerType(DataBuffer& out, unsigned int start, TlsContent& type, LogBase& log) {
    unsigned int end = out.getSize();
    if (end - start > kTlsMostContent + 1) return tlsRefusal(TlsAlert::kRecordOverflow, "TLS record is too long.", log);
    while (end > start && out.getData2()[end - 1] == 0) --end;
    // For "hi", 23, 0, 0 the loop stops behind the 23, which becomes the type, and "hi" remains. A
    // record of nothing but zeros gives type 0 and is refused below, so `end - 1` can't fall
    // before `start`.
    type = static_cast<TlsContent>(end > start ? out.getData2()[end - 1] : 0);
    if (type < TlsContent::kAlert || type > TlsContent::kApplicationData) {
        return tlsRefusal(TlsAlert::kUnexpectedMessage, "Invalid TLS 1.3 actual content type.", log);
    }
    out.setDataSize_CAUTION(end - 1);
    return TlsAlert::kNone;
}

TlsAlert TlsSecurityParams::openRecord(TlsBytes record, TlsContent& type, DataBuffer& out, LogBase& log) {
    const unsigned char* header = record.data;
    const TlsBytes fragment(header + kTlsHeaderSize, record.size - kTlsHeaderSize);
    type = static_cast<TlsContent>(header[0]);
    if (m_version == kTls13 && type != TlsContent::kApplicationData) {
        return tlsRefusal(TlsAlert::kUnexpectedMessage, "Received an unprotected TLS 1.3 record.", log);
    }
    const unsigned int start = out.getSize();
    // Room for the whole fragment is made first, so that the wipe below may cover fragment.size
    // bytes however few were decrypted.
    if (!out.getAppendPtr(fragment.size))
        return tlsRefusal(TlsAlert::kInternalError, "Out of memory for a TLS record.", log);

    TlsAlert alert = m_suite.isAead() ? openAead(header, fragment, out, log) : openWithMac(header, fragment, out, log);
    if (alert == TlsAlert::kNone && m_version == kTls13) alert = takeInnerType(out, start, type, log);
    if (alert == TlsAlert::kNone && out.getSize() - start > kTlsMostContent) {
        alert = tlsRefusal(TlsAlert::kRecordOverflow, "TLS record is too long.", log);
    }
    ++m_seqNum;
    if (alert != TlsAlert::kNone) {
        // By now `out` may hold plaintext that failed its check, so it is erased and not merely
        // cut off.
        wipeMemory(out.getData2() + start, fragment.size);
        out.setDataSize_CAUTION(start);
    }
    return alert;
}

TlsAlert TlsSecurityParams::openAead(const unsigned char* header, TlsBytes fragment, DataBuffer& out, LogBase& log) {
    const bool isGcm = m_suite.mode == TlsCipherSuite::kGcm;
    const unsigned int nonceSize = explicitNonceSize();
    // Keeps the subtraction below from wrapping around. Empty content is allowed: 24 bytes are
    // enough for GCM in TLS 1.2.
    if (fragment.size < nonceSize + kTagSize) {
        log.LogError(isGcm ? "GCM fragment not large enough." : "AEAD fragment not large enough.");
        log.LogDataUint32("tlsMsgLen", fragment.size);
        return TlsAlert::kBadRecordMac;
    }
    const TlsBytes text(fragment.data + nonceSize, fragment.size - nonceSize - kTagSize);
    // Decrypts before the tag is checked; the received tag is put into m_authTag for the finalize
    // call to compare. Until that succeeds, the text in `out` isn't authenticated.
    if (!beginAead(header, text.size, nonceSize ? fragment.data : nullptr, log) || !decrypt(text, out, log) ||
        !m_settings.m_authTag.append(text.data + text.size, kTagSize)) {
        return tlsRefusal(TlsAlert::kBadRecordMac, "Failed to decrypt SSL/TLS record.", log);
    }
    if (isGcm ? m_crypt->gcm_decrypt_finalize(m_context, m_settings, log)
              : m_crypt->aead_decrypt_finalize(m_context, m_settings, log)) {
        return TlsAlert::kNone;
    }
    return tlsRefusal(TlsAlert::kBadRecordMac, isGcm ? "GCM decrypt finalize failed." : "AEAD decrypt finalize failed.",
                      log);
}

TlsAlert TlsSecurityParams::openWithMac(const unsigned char* header, TlsBytes fragment, DataBuffer& out, LogBase& log) {
    const unsigned int block = m_suite.blockSize(), ivSize = hasExplicitIv() ? block : 0, start = out.getSize();
    const unsigned int leastPadding = block ? 1 : 0;
    // TlsRecordMac::verify subtracts the MAC size and reads the last byte without checks of its
    // own, so it depends on this one.
    if (fragment.size < ivSize + m_suite.macLength() + leastPadding) {
        return tlsRefusal(TlsAlert::kBadRecordMac, "SSL/TLS record shorter than MAC length!", log);
    }
    memcpy(m_context.m_chainBlock, fragment.data, ivSize);
    if ((block && fragment.size % block) || !decrypt({fragment.data + ivSize, fragment.size - ivSize}, out, log)) {
        return tlsRefusal(TlsAlert::kBadRecordMac, "Failed to decrypt SSL/TLS record.", log);
    }
    unsigned char pseudoHeader[kPseudoHeaderSize];
    // The length is 0 for now, since it is known only once the padding has been read; verify()
    // fills it in.
    makePseudoHeader(header, 0, pseudoHeader);
    unsigned int contentSize = 0;
    // One answer for bad padding and a bad MAC: separate messages or alerts would tell a peer
    // which it was. For 128 decrypted bytes ending in 7, with a 20-byte MAC, contentSize is 128 -
    // 20 - 8 = 100.
    if (!m_mac->verify(pseudoHeader, {out.getData2() + start, out.getSize() - start}, block, contentSize)) {
        return tlsRefusal(TlsAlert::kBadRecordMac, "Invalid MAC", log);
    }
    out.setDataSize_CAUTION(start + contentSize);
    return TlsAlert::kNone;
}
