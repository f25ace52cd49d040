// Finding the card's module, and the context in it.
#include <algorithm>
#include <new>

#include "core/log/LogNull.h"
#include "pki/smartcard/ClsSCard.h"
#include "pki/x509/Certificate.h"
#include "windows/card/ScMinidriverMethod.h"
#include "windows/platform/VendorLibrary.h"
// The system's header comes last.
#include "windows/card/CardTypes.h"

using namespace cardmod;

namespace {

// ---- What a module keeps with us ----

using ModuleCache = std::map<std::wstring, std::string>;

Dword cacheAdd(void* cache, const wchar_t* tag, Dword, const Byte* data, Dword size) {
    if (!cache || !tag || (size && !data)) return kFailed;
    (*static_cast<ModuleCache*>(cache))[tag].assign(data, data + size);
    return kOk;
}

Dword cacheLookup(void* cache, const wchar_t* tag, Dword, Byte** data, Dword* size) {
    const ModuleCache* entries = static_cast<ModuleCache*>(cache);
    if (!entries || !tag || !entries->count(tag)) return kFailed;
    const std::string& bytes = entries->at(tag);
    *data = static_cast<Byte*>(allocate(bytes.size()));
    *size = *data ? static_cast<Dword>(bytes.size()) : 0;
    std::copy_n(bytes.data(), *size, *data);
    return *size == bytes.size() ? kOk : kFailed;
}

Dword cacheDelete(void* cache, const wchar_t* tag, Dword) {
    if (!cache || !tag) return kFailed;
    static_cast<ModuleCache*>(cache)->erase(tag);
    return kOk;
}

}  // namespace

ClsScMinidriver* ClsScMinidriver::createNewCls() { return new (std::nothrow) ClsScMinidriver; }

ClsScMinidriver::~ClsScMinidriver() {
    LogNull quiet;
    deleteContext(quiet);
}

void ClsScMinidriver::getText(const StringBuffer& text, XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(text.getString());
}

void ClsScMinidriver::putText(StringBuffer& text, const XString& value) {
    CritSecExitor lock(this);
    text.setString(value.getUtf8());
}

int ClsScMinidriver::get_MaxContainers() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_freeSpace.maxContainers);
}

StringBuffer ClsScMinidriver::keyword(const char* text) {
    StringBuffer word(text);
    word.trim2();
    word.toLowerCase();
    return word;
}

bool ClsScMinidriver::isAcquired(bool hasFunction, LogBase& log) {
    return hasFunction || failWith(log, "Must first AcquireContext.");
}

bool ClsScMinidriver::succeeded(Dword status, LogBase& log) {
    if (status == kOk || log.isDiscarding()) return status == kOk;
    StringBuffer text;
    text.appendWindowsErrorText(status);
    log.LogDataSb("WindowsError", text);
    log.LogHex("scardError", status);
    return false;
}

// ---- Acquiring ----

bool ClsScMinidriver::connect(const char* readerName, LogBase& log) {
    m_reader = ClsSCard::createNewCls();
    if (!m_reader) return failWith(log, "Failed to create internal SCard object.");
    if (!m_reader->establishContext("user", log)) return false;
    log.LogData("readerName", readerName);
    if (!m_reader->connectToCardInReader(readerName, "shared", "no_preference", log)) return false;
    XString status, atr;
    m_reader->get_ReaderStatus(status);
    if (!status.getUtf8Sb().equals("specific")) {
        log.LogError("No card is in the reader.");
        log.LogDataX("readerStatus", status);
        return false;
    }
    m_reader->get_CardAtr(atr);
    return m_atr.setString(atr.getUtf8());
}

bool ClsScMinidriver::identifyCard(const char* readerName, CardType& type, LogBase& log) {
    if (!checkKnownAtrs(m_atr, type, log) && !m_reader->lookupCardInfoByAtr(m_atr.getString(), type, log) &&
        !checkKnownReaders(readerName, m_atr, type, log))
        return false;
    log.LogDataSb("cardName", type.cardName);
    log.LogDataSb("dllFilename", type.dllFilename);
    log.LogDataSb("cryptoProv", type.cryptoProvider);
    log.LogDataSb("keyStorageProv", type.keyStorageProvider);
    if (type.dllFilename.equals("lasermd.dll"))
        log.LogInfo("Using Microsoft Smart Card Key Storage Provider with lasermd.dll");
    if (type.cardName.equals("Giesecke & Devrient Sm@rtCafe 3.2")) {
        log.LogError("This card does not support the ScMinidriver API.");
        return failWith(log, "It supports CNG or PKCS11.");
    }
    if (!type.dllFilename.getSize()) {
        log.LogError("This card may not not support the ScMinidriver API.");
        log.LogError("It may support CNG and/or PKCS11..");
        log.LogInfo("Using the default Windows minidriver msclmd.dll");
        type.dllFilename.append("msclmd.dll");
    }
    return m_cardName.setString(type.cardName);
}

bool ClsScMinidriver::loadMinidriverDll(const StringBuffer& name, LogBase& log) {
    if (m_module.isLoaded() && m_moduleName.equals(name)) return true;
    StringBuffer reason;
    if (!loadVendorLibrary(m_module, name.getString(), reason)) {
        log.LogError("LoadLibraryW failed.");
        log.LogDataSb("WindowsError", reason);
        log.LogDataSb("dllFilename", name);
        return false;
    }
    if (m_module.bind("CardAcquireContext", m_cardAcquireContext)) return m_moduleName.setString(name);
    m_module.unload();
    return failWith(log, "CardAcquireContext function not found.");
}

bool ClsScMinidriver::fillCardData(LogBase& log) {
    DataBuffer atr;
    if (!atr.appendEncoded(m_atr.getString(), "hex") || atr.getSize() >= kMaxAtr)
        return failWith(log, "Card ATR is too long");
    std::copy_n(atr.getData2(), atr.getSize(), m_atrBytes);
    log.LogDataHexDb("cardData_atr", atr);
    const std::wstring name = Win32::toWide(m_cardName.getString());
    if (name.size() >= kMaxName) return failWith(log, "Card name is too long");
    std::copy_n(name.c_str(), name.size() + 1, m_wideName);
    log.LogDataSb("cardData_cardName", m_cardName);

    m_card.atr = m_atrBytes;
    m_card.atrSize = atr.getSize();
    m_card.cardName = m_wideName;
    m_card.alloc = allocate;
    m_card.reAlloc = reallocate;
    m_card.free = release;
    m_card.cache = &m_moduleCache;
    m_card.cacheAdd = cacheAdd;
    m_card.cacheLookup = cacheLookup;
    m_card.cacheDelete = cacheDelete;
    m_card.padData = padData;
    m_card.unpadData = [](void*, Dword*, Byte**) -> Dword { return kUnsupported; };
    m_card.context = m_reader->contextHandle();
    m_card.card = m_reader->cardHandle();
    return true;
}

bool ClsScMinidriver::negotiateVersion(LogBase& log) {
    const auto takes = [&](Dword version, const char* message) {
        log.LogInfo(message);
        m_card.version = version;
        return succeeded(call(m_card, m_cardAcquireContext, 0), log);
    };
    if (takes(7, "Calling CardAcquireContext with CARD_DATA version=7")) return true;
    const Dword wanted = m_card.version;
    if (wanted != 7) log.LogDataUint32("requested_card_data_version", wanted);
    if (wanted != 7 && wanted != 0) return takes(wanted, "Retry CardAcquireContext with requested CARD_DATA version");
    return takes(6, "Retry CardAcquireContext with CARD_DATA version=6") ||
           takes(5, "Retry CardAcquireContext with CARD_DATA version=5");
}

bool ClsScMinidriver::cacheFreeSpace(LogBase& log) {
    if (!isAcquired(m_card.queryFreeSpace, log)) return false;
    m_freeSpace = FreeSpace();
    const Dword status = call(m_card, m_card.queryFreeSpace, 0, &m_freeSpace);
    log.LogDataLong("bytesAvailable", static_cast<int>(m_freeSpace.bytes));
    log.LogDataLong("keyContainersAvailable", static_cast<int>(m_freeSpace.containers));
    log.LogDataLong("maxKeyContainers", static_cast<int>(m_freeSpace.maxContainers));
    return succeeded(status, log);
}

bool ClsScMinidriver::acquireContext(const char* readerName, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "acquireContext");
    if (m_reader) {
        return failWith(
            log, "A context is already established. Call DeleteContext before trying to establish a new context.");
    }
    CardType type;
    if (connect(readerName, log) && identifyCard(readerName, type, log) && loadMinidriverDll(type.dllFilename, log)) {
        log.LogInfo("Loaded minidriver DLL.");
        if (fillCardData(log)) return negotiateVersion(log) && cacheFreeSpace(log);
    }
    forgetCard(log);
    return false;
}

bool ClsScMinidriver::AcquireContext(const XString& readerName) {
    MethodCall method(*this, "AcquireContext");
    put_VerboseLogging(true);  // it stays on afterwards, as callers may rely on it
    return method.ends(acquireContext(readerName.getUtf8(), m_log));
}

// ---- Letting go ----

void ClsScMinidriver::forgetCard(LogBase& log) {
    if (m_reader) {
        if (m_reader->cardHandle()) m_reader->disconnectFromReader("leave", log);
        if (m_reader->contextHandle()) {
            log.LogInfo("Releasing SCard context...");
            m_reader->releaseContext(log);
        }
        m_reader->deleteSelf();
        m_reader = nullptr;
    }
    m_cardName.clear();
    m_atr.clear();
    m_card = {};
    m_freeSpace = FreeSpace();
    m_pinAuthenticated = m_pinRefused = false;
    m_moduleCache.clear();
    m_map.m_bytes.clear();
    for (const auto& entry : m_certs) entry.second->decRefCount();
    m_certs.clear();
}

bool ClsScMinidriver::deleteContext(LogBase& log) {
    CritSecExitor lock(this);
    const bool ok = m_card.deleteContext ? succeeded(call(m_card, m_card.deleteContext), log)
                                         : failWith(log, "No context was acquired.");
    forgetCard(log);
    return ok;
}

bool ClsScMinidriver::DeleteContext() {
    Method method(*this, "DeleteContext");
    return method.ends(deleteContext(m_log));
}
