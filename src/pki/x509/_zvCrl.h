#pragma once

#include <cstdint>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class BerSlice;
class LogBase;

// What identifies a certificate revocation list, for signatures that refer to one. It doesn't look at who is revoked,
// or at the list's signature.
class _zvCrl : public NonRefCountedObj {
  public:
    // Replaces everything; after a failure it is empty.
    bool loadCrlDer(const DataBuffer& der, LogBase& log);

    DataBuffer m_der;
    StringBuffer m_issuerName;        // with tags, the last RDN first
    StringBuffer m_thisUpdate;        // "2024-03-05T07:08:09.000Z"
    StringBuffer m_crlNumberDecimal;  // "0" for a list without a number
    uint32_t m_crlNumber = 0;         // its low 32 bits

  private:
    void clear();
    int readFields(const BerSlice& list, LogBase& log);
    int readNumber(const BerSlice& extensions, LogBase& log);
};
