/*
 * Looks a curve up by name and keeps a pointer to it; an unknown name replaces an earlier curve by
 * null and is logged.
 */
#include "publickey/ec/_zvEccCurve.h"

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

bool _zvEccCurve::loadCurveByName(const char* name, LogBase& log) {
    m_curve = EcCurve::byName(name);
    return m_curve || failWithName(log, name, "elliptic curve",
                                   "P-192 to P-521, secp256k1 and brainpoolP160r1 to brainpoolP512r1");
}

bool _zvEccCurve::loadCurveByName(const StringBuffer& name, LogBase& log) {
    return loadCurveByName(name.getString(), log);
}
