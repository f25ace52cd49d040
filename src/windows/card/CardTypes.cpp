#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "windows/platform/VendorLibrary.h"
// The system's header comes last.
#include "windows/card/CardTypes.h"

namespace {

constexpr char kBaseProvider[] = "Microsoft Base Smart Card Crypto Provider";
constexpr char kStorageProvider[] = "Microsoft Smart Card Key Storage Provider";

constexpr struct KnownAtr {
    const char *atr, *mask, *dll, *cardName;
    const char *provider = kBaseProvider, *otherDll = nullptr;
} kKnownAtrs[] = {
    {"3BFF9600008131FE4380318065B085040120120FFF829000D0", nullptr, "pteidmdrv32.dll", "PTeid (GemSafe) 4", "Pteid CSP",
     "pteidmdrv.dll"},
    {"3BD218008131FE58C90316", nullptr, "cardoscm64.dll", "CardOS V5.3"},
    {"3B7F00000080318065B000000000120FFE829000", "FFFF00FFFFFFFFFFFFFF00000000FFFFFFFFFFFF", "AxaltoCM.dll",
     "IDPrime MD T=0"},
    {"3BFF9400008131804380318065B0850201F3120FFF82900079", nullptr, "nstcm.dll", "#Republic of Serbia ID card"},
    {"3BBF11008131FE4545504100000000000000000000000000", "FFFFFFFFFFFFFFFFFFFFFF00000000000000000000000000",
     "ASignMiniDriver.dll", "A-Trust Bankcard EPA"},
    {"3BDD96FF81B1FE451F038031B05202030000000000000000", "FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF0000000000000000",
     "ASignMiniDriver.dll", "A-Trust eCard G3"},
    {"3BDF18008131FE588031B05202046405C903AC73B7B1D422", nullptr, "ASignMiniDriver.dll", "A-Trust eCard G4"},
};

DataBuffer bytesOf(const char* hex) {
    StringBuffer digits(hex);
    for (char blank : {' ', '\t', '\r', '\n'}) digits.removeCharOccurances(blank);
    DataBuffer bytes;
    bytes.appendEncoded(digits.getString(), "hex");
    return bytes;
}

// Without a mask all bits count.
bool atrMatches(const char* atrHex, const char* patternHex, const char* maskHex) {
    const DataBuffer atr = bytesOf(atrHex), pattern = bytesOf(patternHex);
    if (!maskHex) return atr.equals(pattern);
    const DataBuffer mask = bytesOf(maskHex);
    if (atr.empty() || pattern.getSize() != atr.getSize() || mask.getSize() != atr.getSize()) return false;
    for (unsigned int i = 0; i < atr.getSize(); ++i)
        if ((atr.getData2()[i] ^ pattern.getData2()[i]) & mask.getData2()[i]) return false;
    return true;
}

bool findDriver(const char* dll, const char* logName, CardType& type, LogBase& log) {
    StringBuffer path;
    if (!appendSystemPath(dll, path)) return failWith(log, "Unable to get Win system directory path");
    log.LogDataSb(logName, path);
    if (!FileSys::fileExistsUtf8(path.getString(), nullptr, nullptr)) {
        log.LogInfo("DLL does not exist.");
        return false;
    }
    return type.dllFilename.setString(path);
}

}  // namespace

bool checkKnownAtrs(const StringBuffer& atr, CardType& type, LogBase& log) {
    for (const KnownAtr& known : kKnownAtrs) {
        if (!atrMatches(atr.getString(), known.atr, known.mask)) continue;
        log.LogData("cardName", known.cardName);
        if (!findDriver(known.dll, "checkingDllPath", type, log)) {
            if (!known.otherDll) return false;
            StringBuffer checking;
            checking.append3("Checking ", known.otherDll, "...");
            log.LogInfo(checking.getString());
            if (!findDriver(known.otherDll, "checkingDllPath", type, log)) return false;
        }
        return type.cardName.setString(known.cardName) && type.cryptoProvider.setString(known.provider) &&
               type.keyStorageProvider.setString(kStorageProvider);
    }
    return false;
}

bool checkKnownReaders(const char* reader, const StringBuffer& atr, CardType& type, LogBase& log) {
    const auto has = [&](const char* dll, const char* cardName, const char* message) {
        if (!findDriver(dll, "checkDllExists", type, log)) return false;
        log.LogInfo(message);
        return type.cardName.setString(cardName);
    };
    const bool isHypersecu = strcmp(reader, "HYPERSECU USB Token 0") == 0;
    if (isHypersecu) log.LogInfo("Checking HYPERSECU USB Token 0...");
    if (isHypersecu && has("HyperPKICsp11_2003.dll", "ePass2003", "Found HyperSECU driver...")) return true;
    if ((isHypersecu || strcmp(reader, "FS USB Token 0") == 0) &&
        has("eps2003csp11.dll", "ePass2003", "Found ePass2003 driver..."))
        return true;
    return atr.beginsWith("3B7F") && atr.getSize() > 12 && strncmp(atr.getString() + 12, "6A444E4965", 10) == 0 &&
           has("DNIeCMx64.dll", "DNIeCM", "Found HID Global OMNIKEY 3x21 driver...");
}

bool SmartcardCalais::calaisRegLookup(const char* atrHex, LogBase& log) {
    LogContextExitor context(log, "calaisRegLookup");
    m_found = false;
    m_type = CardType();
    m_atr.setString(atrHex);
    m_atr.trim2();
    m_atr.toLowerCase();
    log.LogDataSb("atrToFind", m_atr);
    m_database.reset(regOpenKeyLocalMachine("SOFTWARE/Microsoft/Cryptography/Calais/SmartCards", true, &log, true));
    if (!m_database) return failWith(log, "Failed to open SOFTWARE/Microsoft/Cryptography/Calais/SmartCards");
    log.LogInfo("Opened SOFTWARE/Microsoft/Cryptography/Calais/SmartCards");
    regEnumSubKeys(m_database, *this, log);
    m_database.reset(nullptr);
    if (!m_found) m_type = {"Identity Device (NIST SP 800-73 [PIV])", "msclmd.dll", kBaseProvider, kStorageProvider};
    return true;
}

bool SmartcardCalais::matches(HKEY entry, LogBase& log) const {
    LogNull quiet;
    StringBuffer pattern, mask;
    return regQueryValue(entry, "ATR", pattern, quiet) && regQueryValue(entry, "ATRMask", mask, log) &&
           atrMatches(m_atr.getString(), pattern.getString(), mask.getString());
}

void SmartcardCalais::onSubKey(const char* name, bool& stop, LogBase& log) {
    const RegKeyOwner entry(regOpenSubKey(m_database, name, true));
    if (!entry) {
        log.LogError("Failed to open SmartCards subkey");
        log.LogData("subKey", name);
        return;
    }
    if (!matches(entry, log)) return;
    stop = m_found = true;
    m_type.cardName.setString(name);
    regQueryValue(entry, "80000001", m_type.dllFilename, log);
    regQueryValue(entry, "Crypto Provider", m_type.cryptoProvider, log);
    regQueryValue(entry, "Smart Card Key Storage Provider", m_type.keyStorageProvider, log);
    m_type.dllFilename.trim2();
    if (!m_type.dllFilename.getSize() && m_type.cardName.equals("ePass2003")) m_type.dllFilename.append("eps2003csp11");
    log.LogDataSb("dllFilename", m_type.dllFilename);
    if (!m_type.dllFilename.getSize())
        log.LogInfo("The missing 80000001 entry indicates this card may not have a Minidriver interface...");
    log.LogDataSb("cryptoProvider", m_type.cryptoProvider);
    log.LogDataSb("smartCardKeyStorageProvider", m_type.keyStorageProvider);
}
