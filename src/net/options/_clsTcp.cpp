#include "net/options/_clsTcp.h"

#include <zelvane/ZvSettings.h>

#include <algorithm>
#include <climits>

_clsTcp::_clsTcp()
    : m_soSndBuf(ZvSettings::m_socketSendBufSize),
      m_soSndBufUnset(m_soSndBuf == 0),
      m_soRcvBuf(ZvSettings::m_socketRecvBufSize),
      m_soRcvBufUnset(m_soRcvBuf == 0),
      m_preferIpv6(ZvSettings::m_preferIpv6) {}

void _clsTcp::put_ConnectTimeout(int seconds) {
    m_connectTimeoutMs = static_cast<int>(std::clamp<int64_t>(int64_t{seconds} * 1000, INT_MIN, INT_MAX));
}

void _clsTcp::put_SoSndBuf(int size) {
    m_soSndBuf = size;
    m_soSndBufUnset = size == 0;
}

void _clsTcp::put_SoRcvBuf(int size) {
    m_soRcvBuf = size;
    m_soRcvBufUnset = size == 0;
}

void _clsTcp::put_ClientIpAddress(const XString& address) {
    m_clientIpAddress.setString(address.getUtf8());
    m_clientIpAddress.replaceFirstOccurance("http://", "", false);
    m_clientIpAddress.replaceFirstOccurance("https://", "", false);
    m_clientIpAddress.removeCharOccurances('/');
    m_clientIpAddress.trim2();
}

void _clsTcp::copyTcpOptions(const _clsTcp& from) {
    _clsTcp::put_SoSndBuf(from.m_soSndBuf);
    _clsTcp::put_SoRcvBuf(from.m_soRcvBuf);
    m_tcpNoDelay = from.m_tcpNoDelay;
    m_connectTimeoutMs = from.m_connectTimeoutMs;
    m_preferIpv6 = from.m_preferIpv6;
    m_bandwidthThrottleUp = from.m_bandwidthThrottleUp;
    m_bandwidthThrottleDown = from.m_bandwidthThrottleDown;
    copyHttpProxyInfo(from);
}
