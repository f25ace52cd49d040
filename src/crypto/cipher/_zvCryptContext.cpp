/*
 * Prepares and clears the state that one cipher operation carries between calls, and deletes the
 * cipher object that the context owns.
 */
#include "crypto/cipher/_zvCryptContext.h"

#include "crypto/cipher/_zvCrypt.h"

_zvCryptContext::_zvCryptContext() { m_carry.m_secure = true; }

_zvCryptContext::~_zvCryptContext() {
    if (m_ownedCrypt) ZelvaneObject::deleteObject(m_ownedCrypt);
    wipeMemory(m_chainBlock, sizeof m_chainBlock);
}

void _zvCryptContext::loadInitialIv(unsigned int blockSize, _zvSymSettings& settings) {
    // With another block size, such as 1, the chain block stays as it is and no IV is fetched.
    if (blockSize != 8 && blockSize != 16) return;
    const unsigned char* iv = settings.getIv64(16);
    if (iv) memcpy(m_chainBlock, iv, blockSize);
}

void _zvCryptContext::resetContext() {
    memset(m_chainBlock, 0, sizeof m_chainBlock);
    if (m_ownedCrypt) ZelvaneObject::deleteObject(m_ownedCrypt);
    m_ownedCrypt = nullptr;
    m_carry.secureClear();
    m_arc4.resetArcModeContext();
    m_ctr.resetCtrModeContext();
    m_authStarted = false;
}
