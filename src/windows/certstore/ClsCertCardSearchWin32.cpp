// The ways to a certificate on a smart card: PKCS #11 modules and the card's own, then the providers of CNG and
// CryptoAPI.

#include <list>

#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/smartcard/ClsSCard.h"
#include "windows/card/ClsScMinidriver.h"
#include "windows/certstore/CardProviders.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/KeyStorage.h"

namespace {

// What follows the prefix; null for a selector that doesn't begin so.
const char* valueAfter(const char* prefix, const XString& selector) {
    return selector.beginsWithUtf8(prefix, true) ? selector.getUtf8() + strlen(prefix) : nullptr;
}

bool namesCertificate(const XString& selector) {
    return valueAfter("cn=", selector) || valueAfter("serial=", selector) || valueAfter("policyoid=", selector);
}

CertificateStore::Found select(CertificateStore& store, const XString& selector, LogBase& log) {
    CertificateStore::Found found;
    if (const char* name = valueAfter("cn=", selector)) {
        found = store.findBySubjectPart("CN", name);
        if (!found) log.LogError("Failed to find certificate by subject CN.");
    } else if (const char* serial = valueAfter("serial=", selector)) {
        found = store.findBySerial(serial);
        if (!found) log.LogError("Failed to find certificate by serial number.");
    } else if (const char* oid = valueAfter("policyoid=", selector)) {
        found = store.findByPolicy(oid, log);
    } else {
        log.LogInfo("Choosing 1st certificate...");
        found = store.getNthCertificate(0);
    }
    return found;
}

Certificate* loadByCng(const std::string& provider, const XString& selector, LogBase& log) {
    LogContextExitor context(log, "loadFromSmartcard_cng");
    log.LogData("cspName", provider.c_str());
    log.LogDataX("specCert", selector);
    const CertificateStore::Owner store = KeyStorage::smartCardStore(provider.c_str(), log);
    if (!store) return nullptr;
    store->logCertificates(log);
    return MsCertificate::toCertificate(select(*store, selector, log), MsCertificate::kAvoidKey, log);
}

// The kind of key that had the certificate last time is tried first.
Certificate* loadByCapi(const CryptoSP& provider, const XString& pin, bool& pinWasRefused, LogBase& log) {
    static std::atomic<DWORD> lastKeySpec{AT_SIGNATURE};
    LogContextExitor context(log, "loadFromSmartcard_capi");
    if (!pin.isEmpty() && !CryptoSP::setPin(provider.handle(), pin, 44, log)) {
        const DWORD error = GetLastError();
        pinWasRefused = error == DWORD(SCARD_W_WRONG_CHV) || error == DWORD(SCARD_W_CHV_BLOCKED);
    }
    const DWORD first = lastKeySpec, second = first == AT_SIGNATURE ? AT_KEYEXCHANGE : AT_SIGNATURE;
    if (Certificate* cert = provider.keyCertificate(first, log)) return cert;
    log.LogInfo("retry with opposite choice...");
    Certificate* cert = provider.keyCertificate(second, log);
    if (cert)
        lastKeySpec = second;
    else
        log.LogError("Unable to get the key provider certificate.");
    return cert;
}

// What Windows knows of the cards that are present.
struct Card {
    StringBuffer reader, atr, module, provider;

    // Some cards have a module that doesn't work.
    bool hasUsableModule() const {
        for (const char* known :
             {"3BFF1300008131FE450031B9640444ECC17394018082900012", "3B7F96000080318065B0850300EF120268829000",
              "3B9F958131FE9F006646530501001171DF000046000055", "3B9F958131FE9F006646530540081871DF000046000015"}) {
            if (atr.equalsIgnoreCase(known)) return false;
        }
        return module.getSize();
    }
};

// Those of the preferred provider come first.
std::list<Card> presentCards(const XString& preferred, LogBase& log) {
    LogNull quiet(log);
    const ClsRef<ClsSCard> service(ClsSCard::createNewCls());
    const ClsRef<ClsJsonObject> readers(ClsJsonObject::createNewCls());
    std::list<Card> cards;
    if (!service || !readers || !service->findSmartcards(*readers, false, quiet)) return cards;
    for (int i = 0, count = readers->sizeOfArray("reader", quiet); i < count; ++i) {
        readers->put_I(i);
        Card card;
        if (!readers->sbOfPathUtf8("reader[i].card.atr", card.atr, quiet)) continue;
        readers->sbOfPathUtf8("reader[i].name", card.reader, quiet);
        readers->sbOfPathUtf8("reader[i].card.windows.miniDriver", card.module, quiet);
        readers->sbOfPathUtf8("reader[i].card.windows.cryptoProvider", card.provider, quiet);
        const bool isPreferred =
            card.provider.getSize() && card.provider.equalsIgnoreCase(trimmed(preferred.getUtf8()).c_str());
        cards.insert(isPreferred ? cards.begin() : cards.end(), card);
    }
    return cards;
}

bool findOnCard(ClsScMinidriver& card, const XString& selector, ClsCert& out, LogBase& log) {
    if (const char* name = valueAfter("cn=", selector)) return card.findCert("subjectCN", name, out, log);
    if (const char* serial = valueAfter("serial=", selector)) return card.findCert("serial", serial, out, log);
    if (const char* oid = valueAfter("policyoid=", selector)) return card.findCert("policyOid", oid, out, log);
    return card.getCert(-1, "any", out, log);
}

// Of the first card that has no module of its own; empty when there is none.
std::string providerOfPresentCard(LogBase& log) {
    for (const Card& card : presentCards(XString(), log)) {
        if (card.module.getSize() || !card.provider.getSize()) continue;
        log.LogDataSb("autoDetectedPreferredCSP", card.provider);
        return card.provider.getString();
    }
    return "";
}

}  // namespace

bool ClsCert::findLoadCertFromScMinidriver(const XString& selector, LogBase& log) {
    if (log.hasOption("NoScMinidriver")) return false;
    LogContextExitor context(log, "check_scminidriver");
    bool hasSearched = false;
    for (const Card& card : presentCards(selector, log)) {
        const ClsRef<ClsScMinidriver> driver(card.hasUsableModule() ? ClsScMinidriver::createNewCls() : nullptr);
        if (!driver || !driver->acquireContext(card.reader.getString(), log)) continue;
        hasSearched = true;
        if (!findOnCard(*driver, selector, *this, log)) continue;
        log.LogDataSb("chosenReader", card.reader);
        log.LogInfo("Success. Using ScMinidriver.");
        m_cardAtr.setFromSbUtf8(card.atr);
        checkPropagateSmartCardPin(log);
        return true;
    }
    return hasSearched && failWith(log, "Checked one or more cards via ScMinidriver, but no desired certs found.");
}

// A card that has refused the PIN, or has shown that it lacks the certificate, ends the search.
ClsCert::TokenSearch ClsCert::searchModules(const XString& selector, LogBase& log) {
    auto tryModule = [&](const char* module) {
        ExtPtrArraySb paths;
        paths.m_ownsObjects = true;
        return module && paths.appendString(module) ? loadFromPkcs11Lib2(paths, "privateKey", "", log) : kNoToken;
    };
    const bool byVendor = !namesCertificate(selector) && !log.hasOption("NoPkcs11");
    TokenSearch result = byVendor ? tryModule(CardProviders::moduleFor(selector.getUtf8())) : kNoToken;
    if (result == kNoToken && findLoadCertFromScMinidriver(selector, log)) return kFound;
    if (result != kNoToken || !byVendor) return result;
    LogContextExitor context(log, "pkcs11_csp_check");
    for (const char* module : CardProviders::modulesOfInstalled(log)) {
        if (result == kNoToken) result = tryModule(module);
    }
    return result;
}

bool ClsCert::searchCards(const XString& selector, LogBase& log) {
    static CardRoutes routes("cert");
    if (const TokenSearch result = searchModules(selector, log); result != kNoToken) return result == kFound;
    bool pinWasRefused = false;
    auto take = [&](Certificate* found) {
        const auto cert = ClsRef<Certificate>::sharing(found);
        if (!cert || !setFromCertificate(found, log)) return false;
        checkPropagateSmartCardPin(log);
        if (!pinWasRefused) log.LogInfo("Success. Using the card's provider.");
        return true;
    };
    auto byCng = [&](const std::string& provider) { return take(loadByCng(provider, selector, log)); };
    auto byCapi = [&](const CryptoSP& provider) {
        return take(loadByCapi(provider, m_smartCardPin, pinWasRefused, log));
    };
    // The module of a known card comes last: the PIN may be for another card, and what Windows finds can do more.
    auto byModule = [&] { return !pinWasRefused && findLoadCertFromSmartcard(selector, log) == kFound; };
    if (selector.isEmpty()) return routes.tryBoth(providerOfPresentCard(log).c_str(), byCng, byCapi, log) || byModule();
    if (!namesCertificate(selector)) return routes.tryBoth(selector.getUtf8(), byCng, byCapi, log);
    // The card is one that Windows serves itself, or that of an installed vendor.
    if (byCng(KeyStorage::kSmartCardProvider)) return true;
    const std::string vendors = CardProviders::chooseForCng("", log);
    return (!vendors.empty() && vendors != KeyStorage::kSmartCardProvider && byCng(vendors)) || byModule();
}
