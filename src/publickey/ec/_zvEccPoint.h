#pragma once

#include "publickey/ec/EcCurve.h"

class DataBuffer;
class LogBase;

// A point of a named curve.
class _zvEccPoint {
  public:
    // 04 ‖ X ‖ Y, or 02 or 03 (an even or an odd y) ‖ X. False for what is no point of the curve.
    bool loadEccPoint(const EcCurve& curve, const unsigned char* data, unsigned int n, LogBase& log);
    // Appends 04 ‖ X ‖ Y, each coordinate at the curve's full size.
    bool exportEccPoint(DataBuffer& out, LogBase& log) const;

    const EcCurve* m_curve = nullptr;  // null: no point yet
    EcPoint m_point;
};
