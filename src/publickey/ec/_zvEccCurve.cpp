#include "publickey/ec/_zvEccCurve.h"

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

bool _zvEccCurve::loadCurveByName(const char* name, LogBase& log) {
    m_curve = EcCurve::byName(name);
    if (!m_curve) log.LogError("Unsupported ECC curve..");
    return m_curve != nullptr;
}

bool _zvEccCurve::loadCurveByName(const StringBuffer& name, LogBase& log) {
    return loadCurveByName(name.getString(), log);
}
