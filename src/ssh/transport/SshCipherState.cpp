#include "ssh/transport/SshCipherState.h"

#include "crypto/ByteOrder.h"
#include "crypto/ConstantTime.h"
#include "ssh/kex/SshAlgorithms.h"

std::unique_ptr<SshCipherState> SshCipherState::create(const SshKeys& keys) {
    constexpr unsigned int kGcmTagSize = 16;
    std::unique_ptr<SshCipherState> state(new (std::nothrow) SshCipherState);
    if (!state) return nullptr;
    const SshMac* const mac = keys.suite.mac;
    if (mac) state->m_hmac.emplace(*mac->hash, keys.macKey.getData2(), keys.macKey.getSize());
    state->m_macFollowsCipher = mac && mac->followsCipher;
    state->m_tagSize = mac ? mac->hash->digestSize : kGcmTagSize;
    state->m_nonce.m_secure = true;

    _zvSymSettings& settings = state->m_settings;
    settings.m_cipherMode = mac ? _zvSymSettings::kCtr : _zvSymSettings::kGcm;
    settings.setKeyLength(static_cast<int>(8 * keys.key.getSize()), _zvCrypt::kAes);
    settings.setIV(keys.iv);
    state->m_crypt.reset(_zvCrypt::createNewCrypt(_zvCrypt::kAes));
    const bool keyed = state->m_crypt && state->m_nonce.append(keys.iv) && settings.m_secretKey.append(keys.key) &&
                       state->m_crypt->_initCrypt(true, settings, &state->m_context, state->m_quiet);
    settings.m_secretKey.secureClearWithDeallocate();
    return keyed ? std::move(state) : nullptr;
}

bool SshCipherState::crypt(SshBytes bytes, DataBuffer& out) {
    return bytes.size == 0 || m_crypt->encryptSegment(&m_context, m_settings, bytes.data, bytes.size, out, m_quiet);
}

// Both directions have the same set-up.
bool SshCipherState::beginGcm(SshBytes length) {
    constexpr unsigned int kFixedPart = 4;  // of the nonce; the rest counts the packets
    m_settings.setIV(m_nonce);
    unsigned char* const counter = m_nonce.getData2() + kFixedPart;
    storeBe64(counter, loadBe64(counter) + 1);
    m_settings.m_aad.clear();
    return length.appendTo(m_settings.m_aad) && m_crypt->gcm_encrypt_setup(m_context, m_settings, m_quiet);
}

void SshCipherState::beginMac(unsigned int sequenceNumber) {
    unsigned char number[4];
    storeBe32(number, sequenceNumber);
    m_hmac->add(number, sizeof number);
}

bool SshCipherState::seal(unsigned int sequenceNumber, SshBytes length, std::initializer_list<SshBytes> pieces,
                          DataBuffer& out) {
    const unsigned int start = out.getSize();
    if (!m_hmac && !beginGcm(length)) return false;
    const bool hasLength = hidesLength() ? crypt(length, out) : length.appendTo(out);
    if (!hasLength) return false;
    for (const SshBytes piece : pieces) {
        if (!crypt(piece, out)) return false;
    }
    if (!m_hmac) return m_crypt->gcm_encrypt_finalize(m_context, m_settings) && out.append(m_settings.m_authTag);

    beginMac(sequenceNumber);
    if (m_macFollowsCipher) {
        m_hmac->add(out.getData2() + start, out.getSize() - start);
    } else {
        m_hmac->add(length.data, length.size);
        for (const SshBytes piece : pieces) m_hmac->add(piece.data, piece.size);
    }
    Digest mac;
    m_hmac->finish(mac);
    return out.append(mac, m_tagSize);
}

bool SshCipherState::hasRightMac(unsigned int sequenceNumber, SshBytes covered, const unsigned char* tag) {
    Digest mac;
    beginMac(sequenceNumber);
    m_hmac->add(covered.data, covered.size);
    m_hmac->finish(mac);
    return equalInConstantTime(mac, tag, m_tagSize);
}

bool SshCipherState::open(unsigned int sequenceNumber, SshBytes sealed, DataBuffer& packet) {
    const unsigned char* const tag = sealed.data + sealed.size;
    // What `packet` holds so far was read from the first bytes of `sealed`.
    const SshBytes rest(sealed.data + packet.getSize(), sealed.size - packet.getSize());
    if (hidesLength()) return crypt(rest, packet) && hasRightMac(sequenceNumber, packet, tag);
    if (m_hmac) return hasRightMac(sequenceNumber, sealed, tag) && crypt(rest, packet);
    return beginGcm(packet) && m_crypt->gcm_process(false, m_context, rest.data, rest.size, packet, m_quiet) &&
           m_settings.m_authTag.append(tag, m_tagSize) && m_crypt->gcm_decrypt_finalize(m_context, m_settings, m_quiet);
}
