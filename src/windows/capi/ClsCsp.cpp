#include "windows/capi/ClsCsp.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringTable.h"
#include "windows/capi/CryptoSP.h"

namespace {

std::string userName() {
    wchar_t name[400] = {};
    DWORD size = std::size(name) - 1;
    return GetUserNameW(name, &size) ? utf8Of(name) : "";
}

bool giveName(const std::string& name, XString& out) { return out.setFromUtf8(name.c_str()) && !name.empty(); }

std::string normalized(const char* hashName) {
    StringBuffer name(trimmed(hashName).c_str());
    name.toLowerCase();
    name.removeCharOccurances('-');
    name.removeCharOccurances(' ');
    return name.getString();
}

}  // namespace

ClsCsp::ClsCsp() : m_providerName(MS_ENHANCED_PROV_A), m_containerName(userName()) {
    LogNull quiet;
    acquire(quiet);
}

ClsCsp::~ClsCsp() = default;

ClsCsp* ClsCsp::createNewCls() { return new (std::nothrow) ClsCsp; }

// ---- The provider ----

bool ClsCsp::acquire(LogBase& log) {
    if (m_csp) return true;
    m_csp = CryptoSP::acquire({m_containerName, m_providerName, PROV_RSA_FULL, m_machineKeyset}, CryptoSP::kVerifyOnly,
                              log);
    if (!m_csp) return failWith(log, "Failed to acquire CSP (1)");
    m_algorithms = m_csp->algorithms();
    return true;
}

void ClsCsp::put_ProviderName(const XString& name) {
    MethodCall call(*this, "ProviderName");
    m_log.LogDataX("providerName", name);
    if (name.isEmpty()) {
        m_log.LogError("Empty provider name");
    } else if (m_providerName == name.getUtf8()) {
        m_log.LogInfo("Provider name did not change.");
    } else {
        m_csp.reset();
        m_algorithms.clear();
        m_providerName = name.getUtf8();
        chooseDefaults(m_log);
    }
}

void ClsCsp::put_KeyContainerName(const XString& name) {
    CritSecExitor lock(this);
    m_containerName = name.getUtf8();
}

void ClsCsp::put_MachineKeyset(bool on) {
    CritSecExitor lock(this);
    m_machineKeyset = on;
}

int ClsCsp::get_ProviderType() {
    CritSecExitor lock(this);
    LogNull quiet;
    return acquire(quiet) ? int(m_csp->providerType()) : 0;
}

bool ClsCsp::Initialize() {
    MethodCall call(*this, "Initialize");
    return call.ends(chooseDefaults(m_log));
}

bool ClsCsp::GetProviders(ClsStringTable& out) {
    MethodCall call(*this, "GetProviders");
    const std::vector<std::string> names = CryptoSP::installedOrPreferred(m_log);
    for (const std::string& name : names) out.appendUtf8(name.c_str(), m_log);
    return !names.empty();
}

// ---- Key containers ----

std::vector<std::string> ClsCsp::containerNames(LogBase& log) {
    return acquire(log) ? CryptoSP::containerNames(m_csp->handle(), log) : std::vector<std::string>();
}

int ClsCsp::get_NumKeyContainers() {
    CritSecExitor lock(this);
    LogNull quiet;
    return int(containerNames(quiet).size());
}

ClsStringArray* ClsCsp::GetKeyContainerNames() {
    constexpr size_t kMostLogged = 50;
    MethodCall call(*this, "GetKeyContainerNames");
    m_log.LogData("providerName", m_providerName.c_str());
    m_log.LogData("containerName", m_containerName.c_str());
    m_log.LogDataBool("machineKeyset", m_machineKeyset);
    const std::vector<std::string> names = containerNames(m_log);
    if (!m_csp) m_log.LogError("Could not acquire CSP.");
    m_log.LogDataLong("numContainers", int(names.size()));
    if (names.size() > kMostLogged) m_log.LogInfo("Logging 1st 50 container names...");
    ClsStringArray* array = ClsStringArray::createNewCls();
    for (size_t i = 0; array && i < names.size(); ++i) {
        if (i < kMostLogged) m_log.LogData("containerName", names[i].c_str());
        array->appendUtf8(names[i].c_str());
    }
    return array;
}

bool ClsCsp::NthKeyContainerName(int index, XString& out) {
    MethodCall call(*this, "NthKeyContainerName");
    const std::vector<std::string> names = containerNames(m_log);
    return giveName(size_t(index) < names.size() ? names[index] : "", out);
}

// ---- Algorithms ----

template <typename Test>
CryptoAlg ClsCsp::firstOf(CryptoAlg::Kind kind, Test test) const {
    for (const CryptoAlg& algorithm : m_algorithms) {
        if (algorithm.kind() == kind && test(algorithm)) return algorithm;
    }
    return {};
}

// Without numBits, of any length.
CryptoAlg ClsCsp::named(CryptoAlg::Kind kind, const char* name, int numBits) const {
    return firstOf(kind, [&](const CryptoAlg& listed) {
        return listed.isNamed(trimmed(name).c_str()) && (numBits == -1 || listed.numBits == numBits);
    });
}

int ClsCsp::count(CryptoAlg::Kind kind) const {
    CritSecExitor lock(this);
    return int(std::count_if(m_algorithms.begin(), m_algorithms.end(),
                             [kind](const CryptoAlg& listed) { return listed.kind() == kind; }));
}

CryptoAlg ClsCsp::nth(const char* method, CryptoAlg::Kind kind, int index) {
    MethodCall call(*this, method);
    acquire(m_log);
    int at = 0;
    return firstOf(kind, [&](const CryptoAlg&) { return at++ == index; });
}

bool ClsCsp::NthEncryptionAlgorithm(int index, XString& out) {
    return giveName(nth("NthEncryptionAlgorithm", CryptoAlg::kEncryption, index).name, out);
}

bool ClsCsp::NthHashAlgorithmName(int index, XString& out) {
    return giveName(nth("NthHashAlgorithmName", CryptoAlg::kHash, index).name, out);
}

bool ClsCsp::NthKeyExchangeAlgorithm(int index, XString& out) {
    return giveName(nth("NthKeyExchangeAlgorithm", CryptoAlg::kKeyExchange, index).name, out);
}

bool ClsCsp::NthSignatureAlgorithm(int index, XString& out) {
    return giveName(nth("NthSignatureAlgorithm", CryptoAlg::kSignature, index).name, out);
}

bool ClsCsp::HasEncryptAlgorithm(const XString& name, int numBits) {
    MethodCall call(*this, "HasEncryptAlgorithm");
    return acquire(m_log) && numBits >= 0 && named(CryptoAlg::kEncryption, name.getUtf8(), numBits).algId;
}

bool ClsCsp::HasHashAlgorithm(const XString& name, int numBits) {
    MethodCall call(*this, "HasHashAlgorithm");
    return acquire(m_log) && numBits >= 0 && named(CryptoAlg::kHash, name.getUtf8(), numBits).algId;
}

// ---- Choosing ----

bool ClsCsp::chooseDefaults(LogBase& log) {
    if (!acquire(log)) return false;
    m_hash = named(CryptoAlg::kHash, m_hash.name.c_str());
    for (const char* name : {"SHA-1", "MD2", "MD5", "MD4"}) {
        if (!m_hash.algId) m_hash = named(CryptoAlg::kHash, name);
    }
    constexpr auto kCipher = CryptoAlg::kEncryption;
    const CryptoAlg rc4 = firstOf(kCipher, [](const CryptoAlg& listed) {
        return StringBuffer(listed.name.c_str()).endsWithIgnoreCase("c4") || listed.isNamed("arcfour");
    });
    m_cipher = named(kCipher, m_cipher.name.c_str(), m_cipher.numBits);
    for (const CryptoAlg& next :
         {named(kCipher, "RC2", 40), named(kCipher, "RC2"), rc4, named(kCipher, "DES"), named(kCipher, "3DES")}) {
        if (!m_cipher.algId) m_cipher = next;
    }
    m_providerName = m_csp->providerName();
    m_containerName = m_csp->containerName();
    return true;
}

int ClsCsp::SetEncryptAlgorithm(const XString& name) {
    MethodCall call(*this, "SetEncryptAlgorithm");
    if (!acquire(m_log)) return call.ends(0);
    m_log.LogDataX("targetAlg", name);
    const CryptoAlg found = named(CryptoAlg::kEncryption, name.getUtf8());
    if (found.algId) m_cipher = found;
    m_log.LogDataLong("numBits", found.numBits);
    return found.numBits;
}

int ClsCsp::SetHashAlgorithm(const XString& name) {
    MethodCall call(*this, "SetHashAlgorithm");
    if (!acquire(m_log)) return call.ends(0);
    m_log.LogData("providerName", m_providerName.c_str());
    m_log.LogDataX("requestedHashAlgorithm", name);
    const std::string wanted = normalized(name.getUtf8());
    const CryptoAlg found =
        firstOf(CryptoAlg::kHash, [&](const CryptoAlg& listed) { return normalized(listed.name.c_str()) == wanted; });
    if (found.algId) m_hash = found;
    m_log.LogDataLong("numBits", found.numBits);
    return call.ends(found.numBits);
}
