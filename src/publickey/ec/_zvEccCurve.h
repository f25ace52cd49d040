#pragma once

#include "publickey/ec/EcCurve.h"

class LogBase;
class StringBuffer;

// One of the 13 named curves, or none yet.
class _zvEccCurve {
  public:
    // By any of the names that keys, certificates and protocols use.
    bool loadCurveByName(const char* name, LogBase& log);
    bool loadCurveByName(const StringBuffer& name, LogBase& log);

    bool isLoaded() const { return m_curve != nullptr; }
    const char* name() const { return m_curve ? m_curve->parameters->name : ""; }

    const EcCurve* m_curve = nullptr;
};
