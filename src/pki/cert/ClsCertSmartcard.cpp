// Certificates from smart cards: the reader gives an ATR, the ATR names PKCS #11 modules, and a module finds the card.
#include <initializer_list>

#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "json/ClsJsonObject.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/smartcard/ClsSCard.h"
#include "pki/token/ClsPkcs11.h"

namespace {

// False for a selector that leaves the choice open.
bool parseSelector(const StringBuffer& selector, const char*& part, const char*& value, LogBase& log) {
    static const struct {
        const char *prefix, *part, *logName;
    } kSelectors[] = {{"cn=", "subjectCN", "lookingForSubjectCN"},
                      {"serial=", "serial", "lookingForSerial"},
                      {"policyoid=", "policyOid", "lookingForPolicyOid"}};
    part = "privateKey";
    value = "";
    for (const auto& known : kSelectors) {
        if (!selector.beginsWithIgnoreCase(known.prefix)) continue;
        part = known.part;
        value = selector.getString() + strlen(known.prefix);
        log.LogDataSb("certSpec", selector);
        log.LogData(known.logName, value);
        return true;
    }
    return false;
}

// Of the reader at the list's index I, with its name; false when it has no card that answers.
bool readAtr(ClsJsonObject& readers, StringBuffer& name, StringBuffer& atr, LogBase& log) {
    LogNull quiet;
    StringBuffer state;
    readers.sbOfPathUtf8("reader[i].name", name, quiet);
    readers.sbOfPathUtf8("reader[i].state", state, quiet);
    log.LogDataSb("name", name);
    log.LogDataSb("state", state);
    if (state.containsSubstring("mute")) {
        log.LogInfo(
            "The card in this reader is mute, meaning that it is in an unresponsive state.  Try removing and "
            "re-inserting the card.");
    }
    if (!readers.sbOfPathUtf8("reader[i].card.atr", atr, quiet)) return false;
    log.LogDataSb("cardAtr", atr);
    return true;
}

bool findModules(ClsJsonObject& cards, const StringBuffer& atr, ExtPtrArraySb& paths, LogBase& log) {
    StringBuffer name;
    bool readOnly;
    if (!ClsPkcs11::CardDataLookupAtr(cards, atr.getString(), name, readOnly, paths, log)) {
        log.LogInfo("ATR not found in the JSON card data.");
        log.LogInfo("This means the card vendor likely does not support PKCS11.");
        log.LogInfo("If the card has a PKCS11 library, load it with the Pkcs11 object.");
        return false;
    }
    log.LogInfo("Found ATR in known cards...");
    log.LogDataSb("name", name);
    log.LogDataBool("readOnly", readOnly);
    paths.logStrings(log, "libPaths");
    return true;
}

// Where the system looks for modules that are given by their bare names.
void logLibraryPath(LogBase& log) {
    StringBuffer path;
    if (zvGetEnv("LD_LIBRARY_PATH", path)) {
        log.LogDataSb("LD_LIBRARY_PATH", path);
    } else {
        log.LogInfo("Informational: LD_LIBRARY_PATH not defined (this is not an error)");
    }
}

}  // namespace

void ClsCert::closePkcs11Session(LogBase& log) { static_cast<ClsPkcs11*>(m_pkcs11)->C_CloseSession(log); }

ClsCert::TokenSearch ClsCert::loadFromPkcs11Lib2a(const char* path, const char* part, const char* value, LogBase& log,
                                                  const char* reader) {
    LogContextExitor context(log, "loadFromPkcs11Lib2a");
    log.LogData("sharedLibPath", path);
    ClsRef<ClsPkcs11> token(ClsPkcs11::createNewCls());  // its end closes a session that no certificate holds
    StringBuffer located(path);
    if (!token || !ClsPkcs11::locateModule(located)) return kNoToken;
    token->put_SharedLibPath(XString(located.getString()));
    // When the module is there, what failed before it is no cause any more.
    LogNull quiet(log);
    if (FileSys::fileExistsUtf8(located.getString(), nullptr, nullptr) || token->loadPkcs11Dll(false, quiet))
        log.goOn();
    if (!token->loadPkcs11Dll(false, log) || !token->pkcs11_initialize(log) ||
        !token->openSession(-1, true, log, reader))
        return kNoToken;
    if (*value && token->showsOnlyOthers(part, value, log)) {
        log.LogError("The card has other certificates than the one that is wanted, so it doesn't get the PIN.");
        return kCertNotPresent;
    }
    log.LogInfo("Trying to PKCS11 login with smart card PIN...");
    if (!token->login(cryptoki::kUser, m_smartCardPin.getUtf8(), log))
        return token->pinWasRefused() ? kPinRefused : kNoToken;
    if (!token->findCert(part, value, *this, log)) {
        // No logout: it would hold for the token's other sessions too, and closing the last one logs out.
        token->C_CloseSession(log);
        return kCertNotPresent;
    }
    token->setAtr(m_cardAtr);
    checkPropagateSmartCardPin(log);
    m_pkcs11 = token.release();
    log.LogInfo("Success. Using PKCS11.");
    return kFound;
}

ClsCert::TokenSearch ClsCert::loadFromPkcs11Lib2(const ExtPtrArraySb& paths, const char* part, const char* value,
                                                 LogBase& log, const char* reader) {
    CritSecExitor lock(this);
    if (m_smartCardPin.isEmpty()) {
        log.LogError("SmartCardPin must be set prior to calling LoadFromSmartcard.");
        log.LogError("Failed because not smart card PIN has been set.");
        return kNoToken;
    }
    log.LogData("certPart", part);
    log.LogData("partValue", value);
    ExtPtrArraySb tried;
    tried.m_ownsObjects = true;
    for (const bool bareNames : {false, true}) {
        StringBuffer path;
        if (bareNames) logLibraryPath(log);
        for (int i = 0; paths.getStringSb(i, path); i++) {
            if (bareNames) path.stripDirectory();
            if (path.getSize() == 0 || tried.containsString(path.getString())) continue;
            const TokenSearch result = loadFromPkcs11Lib2a(path.getString(), part, value, log, reader);
            if (result != kNoToken) return result;
            tried.appendString(path.getString());
        }
    }
    return kNoToken;
}

ClsCert::TokenSearch ClsCert::findLoadCertFromSmartcard(const XString& selector, LogBase& log) {
    const char *part, *value;
    const bool selected = parseSelector(selector.getUtf8Sb(), part, value, log);
    const ClsRef<ClsSCard> service(ClsSCard::createNewCls());
    const ClsRef<ClsJsonObject> readers(ClsJsonObject::createNewCls()), cards(ClsJsonObject::createNewCls());
    if (!service || !readers || !cards || !ClsPkcs11::GetCardDataJson(*cards, log)) return kNoToken;
    {
        LogContextExitor context(log, "findingSmartcards");
        if (!service->findSmartcards(*readers, false, log)) return kNoToken;
    }
    LogContextExitor context(log, "choosingSmartcardReader");
    const bool usesModules = !log.hasOption("NoPkcs11");
    const int count = readers->sizeOfArray("reader", log);
    for (int i = 0; i < 2 * count; i++) {
        LogNull quiet;
        StringBuffer reader, atr;
        readers->put_I(i % count);
        readers->sbOfPathUtf8("reader[i].card.atr", atr, quiet);
        // Keys that stay plugged in come last: the PIN is for the card that was put in.
        if (ClsPkcs11::staysPluggedIn(*cards, atr.getString()) != (i >= count)) continue;
        LogContextExitor readerContext(log, "reader");
        ExtPtrArraySb paths;
        if (!readAtr(*readers, reader, atr, log) || !usesModules) continue;
        LogContextExitor tokenContext(log, "check_pkcs11");
        if (!findModules(*cards, atr, paths, log)) continue;
        m_cardAtr.setFromUtf8(atr.getString());
        const TokenSearch result = loadFromPkcs11Lib2(paths, part, value, log, reader.getString());
        if (result == kFound) return result;
        m_cardAtr.clear();
        if (result == kPinRefused || (result == kCertNotPresent && !selected)) {
            log.LogError(result == kPinRefused ? "The card refused the PIN."
                                               : "The desired certificate is not present.");
            return result;
        }
        if (result == kNoToken) log.LogInfo("Failed to load PKCS11 lib.");
    }
    log.LogInfo(selected ? "Did not find the certificate yet..." : "Did not find a reader with a smart card present.");
    return kNoToken;
}

bool ClsCert::LoadFromSmartcard(const XString& selector) {
    put_VerboseLogging(true);  // it stays on afterwards, as callers may rely on it
    const Call call(*this, "LoadFromSmartcard", nullptr);
    m_cardAtr.clear();
    if (m_log.hasOption("NoScMinidriver")) m_log.LogInfo("NoScminidriver present in UncommonOptions");
    if (m_log.hasOption("NoPkcs11")) m_log.LogInfo("NoPkcs11 present in UncommonOptions");
    return searchCards(selector, m_log);
}
