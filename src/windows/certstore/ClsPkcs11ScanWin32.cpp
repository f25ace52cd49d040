// The PKCS #11 modules that vendors put into the system's directory.

#include <set>

#include "core/base/ClsRef.h"
#include "json/ClsJsonObject.h"
#include "pki/token/ClsPkcs11.h"
#include "windows/capi/CryptoSP.h"
#include "windows/cng/KeyStorage.h"
#include "windows/platform/VendorLibrary.h"

namespace {

struct Module {
    const char *description, *file;
    const char* provider = nullptr;  // it is looked for when this one is installed
};

const Module kModules[] = {
    {"various", "pkcs11.dll"},
    {"various", "cryptoki.dll"},
    {"OpenSC", "opensc-pkcs11.dll"},
    {"Cryptware SmartOS CK", "smaoscki.dll"},
    {"Bit4ID", "bit4opki.dll"},
    {"Bit4ID", "bit4ipki.dll"},
    {"ACS ACOS5 smartcards", "acospkcs11.dll"},
    {"Aladdin eToken PRO, eToken R2", "etpkcs11.dll"},
    {" Algorithmic Research MiniKey", "sadaptor.dll"},
    {"Aloaha Smart Card Connector", "aloaha_pkcs11.dll"},
    {"A-Sign", "psepkcs11.dll"},
    {"A-Trust a-sign", "asignp11.dll"},
    {"Chrysalis", "cryst32.dll"},
    {"LUNA", "cryst201.dll"},
    {"Dallas Semiconductors iButton", "dspkcs.dll"},
    {"ePass 3003", "ShuttleCsp11_3003.dll"},
    {"ePass 1000", "EP1PK111.dll"},
    {"ePass 2000", "ep2pk11.dll"},
    {"ePass 2000_FT11", "ngp11v211.dll"},
    {"Gemplus", "gclib.dll"},
    {"Gemplus", "pk2priv.dll"},
    {"GemPlus/GemSoft GemPlus/GemSoft Smartcard", "w32pk2ig.dll"},
    {"IBM Digital Signature for the Internet (DSI) for MFC cards", "CccSigIT.dll"},
    {"IBM Embededded Security Subsystem", "csspkcs11.dll"},
    {"IBM Netfinity PSG Chip1", "ibmpkcss.dll"},
    {"IBM SecureWay Smartcard ID2", "id2cbox.dll"},
    {"Mozilla/Netscape Mozilla or Netscape crypto module", "softokn3.dll"},
    {"nShield", "cknfast.dll"},
    {"Nexus", "nxpkcs11.dll"},
    {"Orga Micardo", "micardoPKCS11.dll"},
    {"Rainbow CryptoSwift Accelerator, Ikey 1000", "Cryptoki22.dll"},
    {"CryptoSwift HSM", "iveacryptoki.dll"},
    {"iKey 1000/1032", "k1pk112.dll"},
    {"iKey 2000 series and for DataKey cards", "dkck201.dll"},
    {"iKey 2000/2032", "dkck232.dll"},
    {"Safelayer HSM", "p11card.dll"},
    {"Schlumberger Cryptoflex", "acpkcs.dll"},
    {"Schlumberger Technology", "slbck.dll"},
    {"SeTec SeTokI", "SetTokI.dll"},
    {"Siemens HiPath SIcurity Card", "siecap11.dll"},
    {"SmartTrust", "smartp11.dll"},
    {"Spyrus", "SpyPK11.dll"},
    {"Utimaco Cryptoki for SafeGuard", "pkcs201n.dll"},
    {"201 Fortezza Module", "fort32.dll"},
    {"Oberthur AuthentIC", "AuCryptoki2-0.dll"},
    {"SCW PKCS 3GI 3-G International", "3gp11csp.dll"},
    {"SmartKey", "FortanixKmsPkcs11.dll"},
    {"ATOS CardOS API", "cardos11.dll"},
    {"Charismathics Smart Security Interface", "cmP11.dll"},
    {"T-Systems NetKey 3.0", "P11TCOS3NetKey.dll"},
    {"ID Go 800", "idprimepkcs11.dll"},
    {"CryptoTech", "graphitep11.dll"},
    {"Technotrade uaToken", "utPKCS11.dll"},
    {"AET Cryptographic Token Interface", "aetpkss1.dll", "SafeSign Key Storage Provider"},
    {"Athena Smartcard System ASE Card", "asepkcs.dll", "Athena ASECard Crypto CSP"},
    {"ActivClient", "acpkcs211.dll", "ActivClient Cryptographic Service Provider"},
    {"Gemalto .NET Card", "gtop11dotnet.dll", "Gemplus GemSAFE Card CSP v1.0"},
    {"Gemalto .NET Card", "gtop11dotnet64.dll", "Gemplus GemSAFE Card CSP v1.0"},
    {"AET Cryptographic Token Interface", "aetpkss1.dll"},
    {"Entrust Cryptoki Wrapper", "aetpksse.dll"},
    {"Athena Smartcard System ASE Card", "asepkcs.dll"},
    {"ActivClient", "acpkcs211.dll"},
};

bool isAvailable(const Module& module, const std::wstring& directory, LogBase& log) {
    const std::wstring path = directory + L'\\' + Win32::toWide(module.file);
    if (GetFileAttributesW(path.c_str()) == INVALID_FILE_ATTRIBUTES) {
        if (module.provider) log.LogData("dllNotExist", utf8Of(path.c_str()).c_str());
        return false;
    }
    LogContextExitor context(log, "checkDll");
    if (module.provider) log.LogData("csp", module.provider);
    log.LogData("descrip", module.description);
    log.LogData("dllName", module.file);
    const ClsRef<ClsPkcs11> token(ClsPkcs11::createNewCls());
    if (token) token->put_SharedLibPath(XString(utf8Of(path.c_str()).c_str()));
    const bool available = token && token->Initialize();
    log.LogInfo(available ? "Available" : "Unavailable");
    return available;
}

}  // namespace

bool ClsPkcs11::locateModule(StringBuffer& path) { return findVendorLibrary(path); }

bool ClsPkcs11::scan(ClsJsonObject& out, LogBase& log) {
    log.LogInfo("SharedLibPath is empty, scanning CSP's...");
    LogContextExitor context(log, "scan");
    const std::wstring directory = Win32::textFrom(GetSystemDirectoryW);
    if (directory.empty()) return failWith(log, "Unable to get Win system directory path");
    std::set<std::string> providers, found;
    for (const auto& names : {KeyStorage::installed(log), CryptoSP::installed(log)})
        providers.insert(names.begin(), names.end());
    for (const Module& module : kModules) {
        if ((module.provider && !providers.count(module.provider)) || found.count(module.file) ||
            !isAvailable(module, directory, log))
            continue;
        const std::string entry = "pkcs11[" + std::to_string(found.size()) + "].";
        found.insert(module.file);
        out.updateString((entry + "descrip").c_str(), module.description, log);
        if (module.provider) out.updateString((entry + "csp").c_str(), module.provider, log);
        out.updateString((entry + "dll").c_str(), module.file, log);
    }
    return true;
}
