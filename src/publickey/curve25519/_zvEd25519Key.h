#pragma once

#include <new>

#include "core/buffers/DataBuffer.h"
#include "publickey/curve25519/_zvSignEd25519.h"

// An Ed25519 key, or X25519's, which is kept in the same way: 32 public bytes and, for a private key, the 32 private
// ones (Ed25519: the seed).
class _zvEd25519Key : public ZelvaneObject {
  public:
    _zvEd25519Key() { m_private.m_secure = true; }
    static _zvEd25519Key* createNewObject() { return new (std::nothrow) _zvEd25519Key; }

    bool isPrivate() const { return m_private.getSize() == 32; }
    bool isEmpty() const { return m_public.getSize() != 32; }
    // Whether the public half is the one that Ed25519 computes from the private one.
    bool isEd25519Pair() const {
        unsigned char computed[32];
        if (!isPrivate()) return false;
        _zvSignEd25519::publicKey(m_private.getData2(), computed);
        return m_public.equals2(computed, sizeof computed);
    }
    void clear() {
        m_mayBeX25519 = false;
        m_public.clear();
        m_private.secureClear();
    }
    bool copyFrom(const _zvEd25519Key& other) {
        m_mayBeX25519 = other.m_mayBeX25519;
        m_public.copy(other.m_public);
        m_private.copy(other.m_private);
        return m_public.getSize() == other.m_public.getSize() && m_private.getSize() == other.m_private.getSize();
    }

    DataBuffer m_public;
    DataBuffer m_private;        // empty in a public key
    bool m_mayBeX25519 = false;  // given as bare bytes, which don't tell
};
