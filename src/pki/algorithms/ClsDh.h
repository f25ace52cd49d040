#pragma once

#include "core/base/ClsBase.h"
#include "publickey/dh/ZelvaneDh.h"

// One side of a Diffie-Hellman exchange: choose the group, send what CreateE gives, and hand the peer's value to FindK.
// Numbers are hexadecimal in the form of SSH-1, a 16-bit count of bits and then the bytes. Neither the application's
// group nor the peer's value is checked.
class ClsDh : public ClsBase {
  public:
    static ClsDh* createNewCls();

    void get_P(XString& out) const;
    int get_G() const;

    void UseKnownPrime(int index);  // as in ZelvaneDh
    bool GenPG(int numBits, int g);
    bool SetPG(const XString& p, int g);

    bool CreateE(int numBits, XString& out);
    bool FindK(const XString& e, XString& out);

  private:
    bool fail(const char* message);

    ZelvaneDh m_dh;
};
