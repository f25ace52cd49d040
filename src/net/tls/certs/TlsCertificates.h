#pragma once

#include "core/base/RefCountedObject.h"
#include "core/containers/ExtPtrArray.h"
#include "net/tls/TlsWire.h"

class ZelvaneX509;

// The certificates that a peer sent, in its order: the first is its own. Nothing changes once they are read, so
// connections and saved sessions share them.
class TlsCertificates : public RefCountedObject {
  public:
    TlsCertificates() { m_holders.m_ownsObjects = true; }

    // Reads the body of a Certificate message. Expired issuers are left out: a newer one may be known here.
    TlsAlert parse(TlsBytes body, unsigned int version, LogBase& log);

    int getNumCertificates() const { return m_holders.getSize(); }
    ZelvaneX509* getCertificate(int index) const;  // lent; null when there is none
    void logCerts(LogBase& log) const;

  private:
    TlsAlert add(TlsBytes der, LogBase& log);

    ExtPtrArray m_holders;
};
