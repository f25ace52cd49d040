#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "net/system/ZelvaneSSPI.h"
// The system's header comes last.
#include "windows/sspi/MsSspi.h"

bool ZelvaneSSPI::hasPackage(const char* package) { return MsSspi().selectPackage(package, nullptr); }

bool ZelvaneSSPI::isMeantBy(const XString& user) { return user.isEmpty() || user.equalsIgnoreCaseUsAscii("default"); }

bool ZelvaneSSPI::authenticate(const char* package, const Identity& identity, PackageExchange3& exchange,
                               LogBase& log) {
    constexpr int kMostRounds = 20;
    const auto giveUp = [&](const char* reason) {
        log.LogError(reason);
        exchange.giveUp();
        return false;
    };
    MsSspi sspi;
    if (!sspi.selectPackage(package, nullptr) || !sspi.acquireCredentials(identity, log))
        return giveUp("ZelvaneSSPI.authenticate: cannot acquire alternate credentials");
    DataBuffer token, serverToken;
    bool isFinished = false;
    if (!sspi.prepareOutboundPackage(serverToken, token, isFinished, log))
        return giveUp("ZelvaneSSPI.authenticate: failed to prepare 1st outbound package");

    // Only the server's word makes it a login.
    for (int round = 0; round < kMostRounds; ++round) {
        serverToken.clear();
        if (!exchange.exchangePackage(serverToken, token))
            return failWith(log, "ZelvaneSSPI.authenticate: exchange failed");
        if (!sspi.prepareOutboundPackage(serverToken, token, isFinished, log)) break;
        if (isFinished) return exchange.sendFinal(token);
    }
    return giveUp("ZelvaneSSPI.authenticate: failed to prepare next package");
}

bool ZelvaneSSPI::sspiBegin(const char* package, const char* target, const Identity& identity, DataBuffer& token,
                            LogBase& log) {
    LogContextExitor context(log, "sspiBegin");
    token.clear();
    m_isFinished = true;
    m_sspi.reset();
    const auto sspi = std::make_shared<MsSspi>();
    if (!sspi->selectPackage(package, target)) {
        log.LogError("Failed to get SSPI package index by name");
        log.LogData("packageName", package);
        return false;
    }
    if (!sspi->acquireCredentials(identity, log))
        return failWith(log, "ZelvaneSSPI.sspiBegin: cannot acquire alternate credentials");
    m_sspi = sspi;
    return sspi->prepareOutboundPackage(DataBuffer(), token, m_isFinished, log);
}

bool ZelvaneSSPI::sspiNext(const DataBuffer& serverToken, DataBuffer& token, LogBase& log) {
    LogContextExitor context(log, "sspiNext");
    token.clear();
    return m_sspi ? m_sspi->prepareOutboundPackage(serverToken, token, m_isFinished, log)
                  : failWith(log, "No SSPI package is selected.");
}
