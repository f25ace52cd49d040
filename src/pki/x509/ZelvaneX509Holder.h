#pragma once

#include "core/base/NonRefCountedObj.h"

class ExtPtrArray;
class LogBase;
class ZelvaneX509;

// One reference to a ZelvaneX509, for lists that own their elements.
class ZelvaneX509Holder : public NonRefCountedObj {
  public:
    ZelvaneX509Holder();  // of a new, empty certificate
    ~ZelvaneX509Holder() override;

    // The caller's; null when there is no certificate. The first shares it.
    static ZelvaneX509Holder* createFromX509(ZelvaneX509* x509);
    static ZelvaneX509Holder* createFromDer(const unsigned char* data, unsigned int n, LogBase& log);

    void setX509(ZelvaneX509* x509);                    // null is ignored
    ZelvaneX509* getX509Ptr() const { return m_x509; }  // lent

    // ---- Lists of holders ----
    static bool appendNewX509Holder(ZelvaneX509* x509, ExtPtrArray& holders);
    static ZelvaneX509* getNthX509(const ExtPtrArray& holders, int index);  // lent; null when there is none
    static ZelvaneX509* getX509FromArray(const ExtPtrArray& holders, int index) { return getNthX509(holders, index); }

  private:
    explicit ZelvaneX509Holder(ZelvaneX509* x509) { setX509(x509); }

    ZelvaneX509* m_x509 = nullptr;
};
