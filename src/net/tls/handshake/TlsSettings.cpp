/*
 * Fills a handshake's settings from the caller's options and holds RSA keys to the minimum found
 * there. chooseServerName is a separate step because it also needs the host. verifyRsaKeySize
 * reads minRsaKeyBits, so the options' minimum counts only after copyFromTlsOptions.
 */
#include "net/tls/handshake/TlsSettings.h"

#include "net/options/_clsTls.h"
#include "net/system/NetAddress.h"
#include "net/tls/certs/TlsCertNames.h"
#include "publickey/_zvPublicKey.h"

void TlsSettings::copyFromTlsOptions(const _clsTls& options) {
    versions = &TlsVersionWindow::ofProtocolCode(options.m_sslProtocol);
    allowedCiphers.setString(options.m_sslAllowedCiphers.getUtf8());
    allowedCiphers.trim2();
    alpnProtocol.setString(options.m_alpnProtocol.getUtf8());
    pinSet.setFromUtf8(options.m_tlsPinSet.getUtf8());
    // Thanks to the trim, " Best-Practices " matches as well. The keyword brings its own minimum,
    // and m_minRsaKeyBits then goes unread.
    const bool isBestPractice = allowedCiphers.equalsIgnoreCase("best-practices");
    minRsaKeyBits = isBestPractice ? 1024 : static_cast<unsigned int>(options.m_minRsaKeyBits);
    requiresSecureRenegotiation = options.m_secureRenegotiation;
    quietServerHello = options.m_quietServerHello;
    repository = ClsRef<SystemCerts>::sharing(options.getSystemCertsPtr());
}

// Servers refuse an address, and a dot at the end.
static bool makeServerName(const char* host, StringBuffer& name) {
    name.setString(host);
    name.trim2();
    if (name.lastChar() == '.') name.shorten(1);
    NetAddress address;
    if (parseHostAddress(name.getString(), address)) name.clear();
    return name.getSize() != 0;
}

void TlsSettings::chooseServerName(const StringBuffer& host, const _clsTls& options, const LogBase& log) {
    const bool hostIsName = makeServerName(host.getString(), serverName) &&
                            (!serverName.equalsIgnoreCase("localhost") || log.hasOption("TlsAllowSniLocalhost"));
    // When the host is a name, the second call doesn't run and serverName keeps the host.
    // Otherwise that call overwrites what the host left there, such as "localhost", even with an
    // empty name.
    serverNameIsOfOptions = !hostIsName && makeServerName(options.m_sniHostname.getUtf8(), serverName);
}

bool TlsSettings::verifyRsaKeySize(const _zvPublicKey& key, LogBase& log) const {
    if (!key.isRsa() || key.getBitLength() >= minRsaKeyBits) return true;
    log.LogError("RSA key size is too small.");
    log.LogDataUint32("minAcceptableRsaSize", minRsaKeyBits);
    log.LogDataUint32("tooSmallKeySize", key.getBitLength());
    return false;
}
