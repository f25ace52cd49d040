/*
 * Passes calls on to a certificate chain of which it holds one reference, and gives an empty
 * answer when there is no chain. The pointer is set in the constructor and released in the
 * destructor, so testing it for null needs no lock in between. Both factories return null when
 * memory runs out.
 */
#include "pki/cert/SharedCertChain.h"

#include <new>

#include "pki/cert/ClsCertChain.h"

// Which chain it has never changes, so the chain's own lock is enough.

SharedCertChain::~SharedCertChain() {
    if (m_chain) m_chain->deleteSelf();
}

SharedCertChain* SharedCertChain::createSharedCertChain() { return new (std::nothrow) SharedCertChain(nullptr); }

SharedCertChain* SharedCertChain::createWithRefcount1(ClsCertChain* chain) {
    auto* shared = new (std::nothrow) SharedCertChain(chain);
    // If the allocation failed, no destructor will ever release the chain, so the reference taken
    // over is given up here.
    if (shared)
        shared->incRefCount();
    else if (chain)
        chain->deleteSelf();
    return shared;
}

int SharedCertChain::get_NumCerts() const { return m_chain ? m_chain->get_NumCerts() : 0; }
ClsCert* SharedCertChain::GetCert(int index) const { return m_chain ? m_chain->GetCert(index) : nullptr; }

Certificate* SharedCertChain::getCert_doNotDelete(int index, LogBase& log) const {
    return m_chain ? m_chain->getCert_doNotDelete(index, log) : nullptr;
}

bool SharedCertChain::getCertBinary(int index, DataBuffer& out, LogBase& log) const {
    return m_chain && m_chain->getCertBinary(index, out, log);
}

bool SharedCertChain::getPrivateKey(int index, DataBuffer& der, LogBase& log) const {
    return m_chain && m_chain->getPrivateKey(index, der, log);
}

bool SharedCertChain::getPrivateKey2(int index, DataBuffer& der, Certificate** tokenCert, bool& onToken,
                                     LogBase& log) const {
    // Set before the chain is tested, so the caller reads a defined value even without a chain.
    onToken = false;
    return m_chain && m_chain->getPrivateKey2(index, der, tokenCert, onToken, log);
}

void SharedCertChain::logCertChain(LogBase& log) const {
    if (m_chain)
        m_chain->logCertChain(log);
    else
        log.LogInfo("The certificate chain is empty.");
}

void SharedCertChain::ljdCertChain(const char* prefix, LogBase& log) const {
    if (m_chain) m_chain->ljdCertChain(prefix, log);
}
