#include "windows/certstore/CardProviders.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "windows/capi/CryptoSP.h"
#include "windows/cng/KeyStorage.h"

namespace {

// A text with '*' at its beginning, its end or both. One that is all in lower case stands for any case.
bool matches(const std::string& name, const char* pattern) {
    const bool hasCapital =
        std::any_of(pattern, pattern + strlen(pattern), [](char c) { return c >= 'A' && c <= 'Z'; });
    return StringBuffer(name.c_str()).matches(pattern, hasCapital);
}

template <size_t n>
bool matchesAny(const std::string& name, const char* const (&patterns)[n]) {
    return std::any_of(patterns, patterns + n, [&name](const char* pattern) { return matches(name, pattern); });
}

// clang-format off
const char* const kCardCsps[] = {
    "Bit4id Universal Middleware Provider", "Bit4id Key Storage Provider", "eToken Base Cryptographic Provider",
    "Chave M*", "FTSafe ePass1000 RSA Cryptographic Service Provider", "SecureStoreCSP", "*Yubi*", "*EnterSafe*",
    "*ePass2003*", "*Gemalto*", "*ID Prime*", "PROXKey CSP India V1.0", "PROXKey CSP India V2.0", "TRUST KEY CSP V1.0",
    "Watchdata Brazil CSP V1.0", "Luna Cryptographic Services for Microsoft Windows",
    "Luna SChannel Cryptographic Services for Microsoft Windows", "*safenet*", "nCipher Enhanced Cryptographic Provider",
    "SafeSign Standard Cryptographic Service Provider", "SafeSign Standard RSA and AES Cryptographic Service Provider",
    "MySmartLogon NFC CSP", "*CryptoPlus CS CSP*", "*Gemplus GemSAFE Card CSP*",
    "*Infineon SICRYPT Base Smart Card CSP*", "NFC Connector Enterprise", "ActivClient Cryptographic Service Provider",
    "Oberthur Card Systems Cryptographic Provider", "OpenSC CSP", "Athena ASECard Crypto CSP"};

const char* const kCardKsps[] = {
    "*Bit4id*", "eToken *", "FTSafe *", "Chave M*", "*ePass1000*", "SecureStore*", "EnterSafe*", "*ePass2003*",
    "*Gemalto*", "*ID Prime*", "*PROXKey*", "*TRUST KEY*", "*Watchdata*", "Luna *", "*safenet *", "nCipher *",
    "SafeSign *", "MySmartLogon*", "CryptoPlus*", "Gemplus*", "Infineon*", "NFC Connector*", "ActivClient*",
    "Oberthur*", "OpenSC*", "Athena*"};

// In lower case for what is preferred, and as they stand for what is installed. The last counts for CryptoAPI only.
const char* const kVendors[] = {
    "*EnterSafe*", "*Bit4id*", "*SecureStore*", "*Gemalto*", "Luna*", "*Safenet*", "*SafeSign*", "*nCipher*", "*Yubi*"};

const struct {
    const char *preferred, *installed, *module;  // the first may be null
} kModules[] = {
    {"safesign standard*", "*SafeSign Standard*",          "aetpkss1.dll"},
    {nullptr,              "*SafeSign Key*",               "aetpkss1.dll"},
    {"*epass3003*",        "*ePass3003*",                  "ShuttleCsp11_3003.dll"},
    {"*bit4id*",           "*Bit4id*",                     "bit4xpki.dll"},
    {"*gemplus gemsafe*",  "*Gemplus GemSAFE*",            "gtop11dotnet.dll"},
    {"*pteid*",            "*Pteid CSP*",                  "pteidpkcs11.dll"},
    {"*activclient*",      "*ActivClient*",                "acpkcs211.dll"},
    {"*athena asecard*",   "*Athena ASECard*",             "asepkcs.dll"},
    {"*schlumberger*",     "*Schlumberger Cryptographic*", "slbcsp.dll"},
    {nullptr,              "*Infineon SICRYPT*",           "sccbase.dll"}};
// clang-format on

struct Choice {
    std::vector<std::string> installed;
    bool (*isKnownCard)(const std::string&);
    size_t numVendors;
    const char* windowsOwn;

    std::string nearest(const std::string& preferred) const {
        for (const std::string& name : installed) {
            if (preferred.empty() ? isKnownCard(name) : StringBuffer(name.c_str()).equalsIgnoreCase(preferred.c_str()))
                return name;
        }
        for (size_t i = 0; i < numVendors; ++i) {
            if (!StringBuffer(preferred.c_str()).matches(kVendors[i], false)) continue;
            const auto last = std::find_if(installed.rbegin(), installed.rend(),
                                           [i](const std::string& name) { return matches(name, kVendors[i]); });
            if (last != installed.rend()) return *last;
        }
        return windowsOwn;
    }

    std::string choose(const char* preferred, const char* noList, LogBase& log) const {
        log.LogData("preferredCsp", trimmed(preferred).c_str());
        if (installed.empty()) {
            log.LogError(noList);
            return "";
        }
        {
            LogContextExitor context(log, "listOfProvidersOnThisSystem");
            for (const std::string& name : installed) log.LogData("cspName", name.c_str());
        }
        const std::string chosen = nearest(trimmed(preferred));
        log.LogData("chosenCsp", chosen.c_str());
        return chosen;
    }
};

}  // namespace

namespace CardProviders {

std::string chooseForCng(const char* preferred, LogBase& log) {
    LogContextExitor context(log, "msCng_chooseSmartcardCsp");
    const Choice choice{KeyStorage::installed(log), [](const std::string& name) { return matchesAny(name, kCardKsps); },
                        std::size(kVendors) - 1, KeyStorage::kSmartCardProvider};
    return choice.choose(preferred, "Unable to get list of CNG storage providers on this system.", log);
}

std::string chooseForCapi(const char* preferred, LogBase& log) {
    LogContextExitor context(log, "chooseSmartcardLegacyCsp");
    const Choice choice{CryptoSP::installedOrPreferred(log),
                        [](const std::string& name) { return matchesAny(name, kCardCsps); }, std::size(kVendors),
                        MS_SCARD_PROV_A};
    return choice.choose(preferred, "Unable to get list of CSP's on this system.", log);
}

bool isHardware(const std::string& provider) {
    return matchesAny(provider, {"*Smart Card*", "YubiHSM*"}) || matchesAny(provider, kCardKsps);
}

const char* moduleFor(const char* preferred) {
    for (const auto& row : kModules) {
        if (row.preferred && matches(preferred, row.preferred)) return row.module;
    }
    return nullptr;
}

std::vector<const char*> modulesOfInstalled(LogBase& log) {
    std::vector<std::string> names = KeyStorage::installed(log);
    for (std::string& name : CryptoSP::installed(log)) names.push_back(std::move(name));
    std::vector<const char*> modules;
    for (const auto& row : kModules) {
        const bool isThere = std::any_of(names.begin(), names.end(),
                                         [&row](const std::string& name) { return matches(name, row.installed); });
        if (isThere && (modules.empty() || strcmp(modules.back(), row.module))) modules.push_back(row.module);
    }
    return modules;
}

}  // namespace CardProviders

bool CardRoutes::tryBoth(const char* preferred, const ByCng& byCng, const ByCapi& byCapi, LogBase& log) {
    if (matches(preferred, "*epass3003*")) m_cngFirst = false;
    if (matches(preferred, "*safesign standard*")) m_cngFirst = true;
    bool hasOnlyCng = false;
    auto attempt = [&](bool cng) {
        const std::string name = (cng ? CardProviders::chooseForCng : CardProviders::chooseForCapi)(preferred, log);
        if (name.empty()) return false;
        hasOnlyCng = cng && matches(name, "YubiHSM*");
        const auto csp = cng ? nullptr : CryptoSP::acquire({"", name}, CryptoSP::kVerifyOnly, log);
        if (cng ? byCng(name) : csp && byCapi(*csp)) return true;
        m_cngFirst = !cng;
        return false;
    };
    const bool cngFirst = m_cngFirst;
    if (attempt(cngFirst)) return true;
    if (hasOnlyCng) return false;
    log.LogError((std::string("Unable to load the ") + m_loaded + " on the smartcard using " +
                  (cngFirst ? "MS CNG.  Retrying with CryptoAPI..." : "CryptoAPI.  Retrying with MS CNG..."))
                     .c_str());
    return attempt(!cngFirst);
}
