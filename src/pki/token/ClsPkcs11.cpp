#include "pki/token/ClsPkcs11.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"

using namespace cryptoki;

namespace {

const struct {
    Ulong value;
    const char* name;
} kReturnValues[] = {
#include "pki/token/ReturnValueNames.inc"
};

void bindAll(const SharedLibrary& library, Functions& f) {
    const auto bind = [&](auto&... functions) { (library.bind(functions.name, functions.call), ...); };
    bind(f.initialize, f.getInfo, f.getSlotList, f.getSlotInfo, f.getTokenInfo, f.getMechanismList, f.getMechanismInfo,
         f.openSession, f.closeSession, f.login, f.logout, f.setPin, f.initPin, f.initToken, f.findObjectsInit,
         f.findObjects, f.findObjectsFinal, f.getAttributeValue, f.signInit, f.sign);
}

// Of a long name the description has what fits.
bool isOfReader(const SlotInfo& slot, const char* reader) {
    char name[sizeof slot.description] = {};
    memcpy(name, reader, std::min(strlen(reader), sizeof name));
    return unpadded(slot.description).equals(unpadded(name));
}

}  // namespace

void Pkcs11CkInfo::loadCkInfo(const Info& info, LogBase& log) {
    m_cryptoki = info.cryptokiVersion;
    m_library = info.libraryVersion;
    m_manufacturerId = unpadded(info.manufacturerId);
    m_libraryDescription = unpadded(info.libraryDescription);
    log.LogDataLong("cryptoki_version_major", m_cryptoki.majorNumber);
    log.LogDataLong("cryptoki_version_minor", m_cryptoki.minorNumber);
    log.LogDataSb("manufactureID", m_manufacturerId);
    log.LogDataSb("libraryDescrip", m_libraryDescription);
    log.LogDataLong("library_version_major", m_library.majorNumber);
    log.LogDataLong("library_version_minor", m_library.minorNumber);
    log.LogDataLong("cryptoki_version", m_cryptoki.majorNumber * 100 + m_cryptoki.minorNumber);
}

ClsPkcs11::ClsPkcs11() { m_certs.m_ownsObjects = m_replacedCerts.m_ownsObjects = m_rsaKeys.m_ownsObjects = true; }

ClsPkcs11::~ClsPkcs11() {
    LogNull quiet;
    releaseModule(quiet);
}

ClsPkcs11* ClsPkcs11::createNewCls() { return new (std::nothrow) ClsPkcs11; }

// ---- Failures ----

bool ClsPkcs11::noFunc(const char* name, LogBase& log) const {
    log.LogDataSb("sharedLibPath", m_loadedLibPath);
    notFound(log, "function", name);
    log.LogError("Function not found");
    log.LogData("functionName", name);
    return false;
}

bool ClsPkcs11::check(Ulong rv, const char* failure, LogBase& log) {
    m_lastRv = rv;
    if (rv == kOk) return true;
    if (rv == kUserNotLoggedIn) m_userLoggedIn = false;
    StringBuffer code, message(failure);
    for (const auto& known : kReturnValues) {
        if (known.value == rv && !code.getSize()) code.append(known.name);
    }
    if (failure && code.getSize()) message.append3(" (", code.getString(), ")");
    if (failure) log.LogError(message.getString());
    code.getSize() ? log.LogDataSb("pkcs11_error_code", code)
                   : log.LogHex("pkcs11_error_code", static_cast<unsigned int>(rv));
    if (rv == kTokenNotPresent) log.LogError("(There is no smart card in the reader)");
    return false;
}

// ---- The module ----

void ClsPkcs11::get_SharedLibPath(XString& out) {
    CritSecExitor lock(this);
    out.copyFromX(m_sharedLibPath);
}

void ClsPkcs11::put_SharedLibPath(const XString& path) {
    CritSecExitor lock(this);
    m_sharedLibPath.copyFromX(path);
}

void ClsPkcs11::releaseModule(LogBase& log) {
    if (m_hSession) C_CloseSession(log);
    m_hSession = 0;
    forgetLogin();
    m_initialized = false;
    m_module = {};
    m_library.abandon();  // and no C_Finalize: others in the process may use the module
    m_loadedLibPath.clear();
}

bool ClsPkcs11::loadPkcs11Dll(bool stripDirectory, LogBase& log) {
    CritSecExitor lock(this);
    if (m_library.isLoaded() && m_loadedFor.equalsX(m_sharedLibPath)) return true;
    LogContextExitor context(log, "loadPkcs11Dll_nonWindows");
    StringBuffer path(m_sharedLibPath.getUtf8());
    if (stripDirectory && path.containsAnyOf("/\\")) {
        path.stripDirectory();
        log.LogDataSb("filename", path);
        if (!locateModule(path)) return failWith(log, "There is no PKCS11 shared library of this name.");
    }
    log.LogDataX("sharedLib", m_sharedLibPath);
    releaseModule(log);
    if (path.getSize() == 0) return failWith(log, "The SharedLibPath property is not yet set.");
    if (path.containsAnyOf("/\\") && !FileSys::fileExistsUtf8(path.getString(), nullptr, nullptr))
        return failWith(log, "There is no file at SharedLibPath.");

    StringBuffer reason;
    if (!m_library.load(path.getString(), reason)) {
        StringBuffer message("Failed to load PKCS11 shared library: ");
        message.append(reason);
        failWith(log, "Failed to load PKCS11 shared library.", message.getString());
        log.LogDataSb("dlerror", reason);
        return false;
    }
    m_loadedFor.copyFromX(m_sharedLibPath);
    m_loadedLibPath = path;
    bindAll(m_library, m_module);
    return true;
}

// The first failure is that of the path which was set.
bool ClsPkcs11::loadPkcs11Dll_2(LogBase& log) {
    LogNull quiet(log);
    return loadPkcs11Dll(false, log) || loadPkcs11Dll(true, quiet);
}

bool ClsPkcs11::readModuleInfo(Pkcs11CkInfo& out, LogBase& log) {
    Info info{};
    if (!has(log, m_module.getInfo) || !check(m_module.getInfo.call(&info), nullptr, log)) return false;
    out.loadCkInfo(info, log);
    return true;
}

bool ClsPkcs11::pkcs11_initialize(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11_initialize");
    if (!loadPkcs11Dll_2(log) || !has(log, m_module.initialize)) return false;
    InitializeArgs threaded{{}, kOsLockingOk, nullptr};
    Ulong rv = m_module.initialize.call(&threaded);
    if (rv == kCantLock) rv = m_module.initialize.call(nullptr);
    m_initialized = (rv == kAlreadyInitialized || check(rv, nullptr, log)) && readModuleInfo(m_moduleInfo, log);
    logSuccessFailure2(m_initialized, log);
    return m_initialized;
}

bool ClsPkcs11::Initialize() {
    return runMethod("Initialize", [&] {
        if (m_initialized && m_loadedFor.equalsX(m_sharedLibPath)) {
            m_log.LogInfo("Already initialized.");
            return true;
        }
        put_VerboseLogging(true);  // it stays on afterwards, as callers may rely on it
        return pkcs11_initialize(m_log);
    });
}

// ---- The session ----

bool ClsPkcs11::hasOpenSession() const {
    CritSecExitor lock(this);
    return m_hSession != 0;
}

void ClsPkcs11::setAtr(const XString& atr) {
    CritSecExitor lock(this);
    m_atr.copyFromX(atr);
}

// A change of module ends the session, so it is looked at again after the load.
bool ClsPkcs11::requireSession(LogBase& log) {
    if (m_hSession && !loadPkcs11Dll_2(log)) return false;
    return m_hSession || failWith(log, "No PKCS11 session is open.");
}

bool ClsPkcs11::getFirstSlotIdWithTokenPresent(const char* reader, Ulong& slot, LogBase& log) {
    constexpr Ulong kMaxSlots = 1000;
    LogContextExitor context(log, "getFirstSlotIdWithTokenPresent");
    if (!loadPkcs11Dll_2(log) || !has(log, m_module.getSlotList)) return false;
    Ulong slots[kMaxSlots], count = 0;
    if (!check(m_module.getSlotList.call(true, nullptr, &count), "C_GetSlotList failed.", log)) return false;
    log.LogDataInt64("slotCount", count);
    if (count == 0 || count > kMaxSlots) return failWith(log, "Unexpected slot count.");
    if (!check(m_module.getSlotList.call(true, slots, &count), "C_GetSlotList failed (2)", log)) return false;
    if (count == 0) return failWith(log, "Unexpected slot count.");
    slot = slots[0];
    const auto isWanted = [&](Ulong id) {
        SlotInfo info{};
        return m_module.getSlotInfo.call && m_module.getSlotInfo.call(id, &info) == kOk && isOfReader(info, reader);
    };
    // With a card that the module can't read, the reader has no token, and no other card is to get the PIN.
    for (const bool withToken : {true, false}) {
        count = kMaxSlots;
        if (!*reader || m_module.getSlotList.call(withToken, slots, &count) != kOk) break;
        Ulong *const end = slots + std::min(count, kMaxSlots), *const found = std::find_if(slots, end, isWanted);
        if (found == end) continue;
        slot = *found;
        break;
    }
    log.LogDataInt64("slotId", slot);
    return true;
}

bool ClsPkcs11::C_OpenSession(Ulong slot, bool readWrite, LogBase& log) {
    LogContextExitor context(log, "openPkcs11Session");
    if (!loadPkcs11Dll_2(log)) return false;
    if (m_hSession) return failWith(log, "PKCS11 session is already open.");
    clearPrivateKeyCaches();
    log.LogDataInt64("slotId", slot);
    log.LogDataBool("exclusive", false);
    log.LogDataBool("readWrite", readWrite);
    if (!has(log, m_module.openSession)) return false;
    Ulong session = 0;
    const Ulong flags = kSerialSession | (readWrite ? kRwSession : 0);
    if (!check(m_module.openSession.call(slot, flags, nullptr, nullptr, &session), "C_OpenSession failed.", log))
        return false;
    m_hSession = session;
    return true;
}

bool ClsPkcs11::openSession(int slotId, bool readWrite, LogBase& log, const char* reader) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "openSession");
    Ulong slot = static_cast<unsigned int>(slotId);
    if (slotId == -1 && !getFirstSlotIdWithTokenPresent(reader, slot, log))
        return failWith(log, "Failed to get the first slot ID");
    return C_OpenSession(slot, readWrite, log);
}

bool ClsPkcs11::C_CloseSession(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "closePkcs11Session");
    clearPrivateKeyCaches();
    clearCertCache(log);
    if (!m_hSession) return failWith(log, "No PKCS11 session is open.");
    if (!has(log, m_module.closeSession)) return false;
    const bool closed = check(m_module.closeSession.call(m_hSession), "C_CloseSession failed.", log);
    // A session that went with its card can't be closed, and must not stand in the way of a new one.
    const bool gone = m_lastRv == kDeviceRemoved || m_lastRv == kSessionClosed || m_lastRv == kSessionHandleInvalid;
    if (closed || gone) {
        m_hSession = 0;
        forgetLogin();
    }
    return closed;
}

bool ClsPkcs11::OpenSession(int slotId, bool readWrite) {
    return runMethod("OpenSession", [&] { return openSession(slotId, readWrite, m_log); });
}

bool ClsPkcs11::CloseSession() {
    MethodCall call(*this, "CloseSession");
    return C_CloseSession(m_log);
}
