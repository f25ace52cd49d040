// What XAdES properties need from the net.
#include "core/log/FailWith.h"
#include "xmlsig/create/Xades.h"

bool Xades::fetchCrl(const StringBuffer&, DataBuffer&) {
    return failWith(m_log, "Fetching CRLs is not available yet.");
}

void Xades::checkByOcsp(Certificate&, const StringBuffer&) { m_log.LogError("The OCSP check is not available yet."); }
