/*
 * Describes a cipher with one-byte units; creating it answers null when allocation fails.
 */
#include "crypto/cipher/_zvCryptNone.h"

#include <new>

_zvCryptNone::_zvCryptNone() {
    m_cryptAlgorithm = kNone;
    m_cryptName.append("none");
    m_blockSize = m_chunkUnit = 1;
}

_zvCryptNone* _zvCryptNone::createNewObject() { return new (std::nothrow) _zvCryptNone; }
