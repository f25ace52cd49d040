#pragma once

#include "publickey/dh/ZelvaneBignum.h"

class DataBuffer;
class LogBase;
class ProgressMonitor;

// One side of a Diffie-Hellman exchange: set the group, make E and send it, and find K from the peer's E.
//
// Groups from a peer, and those of protocols, are taken with care: they must be such that something can be calculated
// with them, and so must the peer's value. What an application sets itself isn't checked.
class ZelvaneDh {
  public:
    ZelvaneDh() = default;

    // ---- The group. All but replacePG also forget the values of an earlier exchange. ----
    // 1 to 8: the MODP groups of 768, 1024, 1536, 2048, 3072, 4096, 6144 and 8192 bits; any other is that of 1024.
    void useKnownPrime(int index);
    // By the numbers that RFC 2409 and RFC 3526 gave them: 1, 2, 5 and 14 to 18.
    bool useOakleyGroup(int group);
    // A new one: p and (p − 1)/2 are primes, of which p has exactly so many bits, 8 to 32,000; g is 2 or 5.
    bool genPG(int bits, int g, ProgressMonitor* monitor);
    void replacePG(const ZelvaneBignum& p, const ZelvaneBignum& g);
    // From big-endian bytes that a peer sent.
    bool replacePG_ssl(const DataBuffer& p, const DataBuffer& g, LogBase& log);

    // ---- The exchange ----
    // A new private exponent of so many bits, or as long as (p − 1)/2 if that is shorter.
    bool create_E(unsigned int bits, LogBase& log);
    bool find_K(const ZelvaneBignum& f);

    const ZelvaneBignum& getP() const { return m_p; }
    const ZelvaneBignum& getG() const { return m_g; }
    const ZelvaneBignum& getE() const { return m_e; }
    const ZelvaneBignum& getK() const { return m_k; }
    // As big-endian bytes, which are appended.
    bool getForTls(DataBuffer& p, DataBuffer& g, DataBuffer& e) const;

  private:
    void clear();
    bool power(const mp_int& base, mp_int& result) const;

    ZelvaneBignum m_p, m_g, m_q;  // q = (p − 1)/2
    ZelvaneBignum m_x, m_e, m_k;
    bool m_checkPeer = false;
};
