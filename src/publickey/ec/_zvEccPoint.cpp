#include "publickey/ec/_zvEccPoint.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"

bool _zvEccPoint::loadEccPoint(const EcCurve& curve, const unsigned char* data, unsigned int n, LogBase& log) {
    const unsigned int size = (unsigned int)curve.bytes();
    bool isPoint = false;
    if (data && n == 1 + 2 * size && data[0] == 4) isPoint = curve.pointFromBytes(m_point, data + 1);
    if (data && n == 1 + size && (data[0] == 2 || data[0] == 3))
        isPoint = curve.decompress(m_point, data + 1, data[0] == 3);
    m_curve = isPoint ? &curve : nullptr;
    if (!isPoint) log.LogError("Not a point of the ECC curve.");
    return isPoint;
}

bool _zvEccPoint::exportEccPoint(DataBuffer& out, LogBase& log) const {
    if (!m_curve) return failWith(log, "No ECC point.");
    unsigned char bytes[1 + 2 * 8 * kEcLimbs] = {4};
    m_curve->pointToBytes(bytes + 1, m_point);
    return out.append(bytes, 1 + 2 * (unsigned int)m_curve->bytes());
}
