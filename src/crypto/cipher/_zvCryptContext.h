#pragma once

#include "core/buffers/DataBuffer.h"
#include "crypto/cipher/_zvArc4Context.h"
#include "crypto/cipher/_zvGcmContext.h"
#include "crypto/cipher/CtrModeContext.h"

class _zvCrypt;
class _zvSymSettings;

// The running state of one operation, or of one direction of a connection. It belongs to whoever runs that.
class _zvCryptContext {
  public:
    _zvCryptContext();
    virtual ~_zvCryptContext();

    _zvCryptContext(const _zvCryptContext&) = delete;
    _zvCryptContext& operator=(const _zvCryptContext&) = delete;

    // Begins the chain of a cipher with 8- or 16-byte blocks.
    void loadInitialIv(unsigned int blockSize, _zvSymSettings& settings);
    // Ready for another operation, with another cipher too.
    void resetContext();

    unsigned char m_chainBlock[16] = {};  // CBC, CFB, OFB: the IV, then the last cipher block
    _zvCrypt* m_ownedCrypt = nullptr;     // for a chunked operation that outlives the call; deleted with the context
    DataBuffer m_carry;                   // bytes held back between chunks
    _zvArc4Context m_arc4;
    CtrModeContext m_ctr;
    _zvGcmContext m_gcm;
    bool m_authStarted = false;  // the modes that authenticate: set up, and not finished yet
};
