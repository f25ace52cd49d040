// The certificates of a PEM container wait for the certificate classes.

#include "pki/keys/ClsPem.h"
#include "pki/keys/MethodCall.h"

static bool notYet(LogBase& log) {
    log.LogError("Certificates in PEM are not available yet.");
    return false;
}

bool ClsPem::addCertDer(const unsigned char*, unsigned int, const char*, LogBase& log) { return notYet(log); }
bool ClsPem::addP7bCerts(const DataBuffer&, ProgressMonitor*, LogBase& log) { return notYet(log); }
bool ClsPem::addCert(Certificate*, LogBase& log) { return notYet(log); }
bool ClsPem::AddCert(ClsCert&, bool) { return notYet(m_log); }
bool ClsPem::addPrivateKey2(ClsPrivateKey&, ClsCertChain&, LogBase& log) { return notYet(log); }
bool ClsPem::AddPrivateKey2(ClsPrivateKey&, ClsCertChain&) { return notYet(m_log); }
bool ClsPem::getCertDer(int, DataBuffer&, LogBase& log) const { return notYet(log); }
bool ClsPem::writeCertificate(Certificate&, bool, StringBuffer&, LogBase& log) { return notYet(log); }
bool ClsPem::writeCerts(const Output&, StringBuffer&, LogBase& log) const { return !m_certs.getSize() || notYet(log); }
ClsCert* ClsPem::GetCert(int index) { return getCert(index, m_log); }

Certificate* ClsPem::getCertificate(int, LogBase& log) const {
    notYet(log);
    return nullptr;
}

ClsCert* ClsPem::getCert(int, LogBase& log) {
    notYet(log);
    return nullptr;
}

ClsCertChain* ClsPem::getPrivateKeyChain(int, LogBase& log) {
    notYet(log);
    return nullptr;
}
