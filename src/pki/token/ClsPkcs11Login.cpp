#include <algorithm>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/token/ClsPkcs11.h"

using namespace cryptoki;

namespace {

// False for a PIN that stands for itself.
bool loadRoles(const char* pin, ClsJsonObject& roles) {
    if (*pin != '{') return false;
    DataBuffer text;
    text.m_secure = true;
    LogNull quiet;
    return text.appendStr(pin) && roles.loadJson(text, quiet) && roles.get_Size() > 0;
}

int userTypeOf(const StringBuffer& role) {
    if (role.equals("user")) return kUser;
    return role.equals("admin") || role.equalsIgnoreCase("so") ? kSecurityOfficer : kContextSpecific;
}

}  // namespace

void ClsPkcs11::forgetLogin() {
    m_userLoggedIn = m_soLoggedIn = false;
    m_userPin.secureClear();
    m_contextSpecificPin.secureClear();
    clearPrivateKeyCaches();  // the handles of private objects end with the login
}

bool ClsPkcs11::pinWasRefused() const {
    CritSecExitor lock(this);
    return m_pinRefused;
}

bool ClsPkcs11::sendLogin(int userType, const void* pin, size_t n, LogBase& log) {
    log.LogDataLong("userType", userType);
    if (!has(log, m_module.login)) return false;
    m_lastRv = m_module.login.call(m_hSession, static_cast<Ulong>(userType), pin, static_cast<Ulong>(n));
    m_pinRefused =
        m_lastRv == kPinIncorrect || m_lastRv == kPinInvalid || m_lastRv == kPinLenRange || m_lastRv == kPinLocked;
    if (m_lastRv == kUserAlreadyLoggedIn)  // a login holds for all sessions of the process
        log.LogError("C_Login -- already logged in.");
    else if (!check(m_lastRv, "C_Login failed.", log))
        return false;
    if (userType == kUser) m_userLoggedIn = true;
    if (userType == kSecurityOfficer) m_soLoggedIn = true;
    return true;
}

// Only a PIN that the token has checked is kept.
bool ClsPkcs11::loginWithText(int userType, const char* pin, LogBase& log) {
    if (!sendLogin(userType, pin, strlen(pin), log)) return false;
    if (userType == kUser && m_lastRv == kOk) m_userPin.setFromUtf8(pin);
    return true;
}

bool ClsPkcs11::loginWithRoles(int userType, ClsJsonObject& roles, LogBase& log) {
    StringBuffer role, pin, keyPin;
    pin.setSecureBuf(true);
    keyPin.setSecureBuf(true);
    bool loggedIn = false;
    for (int i = 0; roles.nameValueAtUtf8(i, role, pin); i++) {
        const int type = userTypeOf(role);
        log.LogData("role", type == kSecurityOfficer ? "admin" : role.getString());
        if (type == kContextSpecific) keyPin.setString(pin.getString());
        if (type != std::min<int>(userType, kContextSpecific)) continue;
        if (!loginWithText(userType, pin.getString(), log)) return false;
        log.LogInfo("PIN authentication succeeded for the role.");
        loggedIn = true;
    }
    if (!loggedIn) return failWith(log, "The JSON has no PIN for this user type.");
    if (keyPin.getSize()) m_contextSpecificPin.setFromUtf8(keyPin.getString());
    return true;
}

bool ClsPkcs11::C_Login(int userType, const char* pin, bool force, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11Login");
    m_pinRefused = false;
    if (!requireSession(log)) return false;
    if (userType < 0) userType = kUser;
    if (!force && userType == kUser && m_userLoggedIn)
        return failWith(log, "User already logged in.  Must first logout.");
    if (!force && userType == kSecurityOfficer && m_soLoggedIn)
        return failWith(log, "Security officer already logged in.  Must first logout.");
    if (!pin) return failWith(log, "Null PIN.");

    const ClsRef<ClsJsonObject> roles(ClsJsonObject::createNewCls());
    if (!roles) return false;
    const bool wasLoggedIn = m_userLoggedIn, hasRoles = loadRoles(pin, *roles);
    // A wrong PIN would cost one of the few tries.
    if (hasRoles && !jsonSettings::areReadable(*roles, {}, log)) return false;
    const bool isIn = hasRoles ? loginWithRoles(userType, *roles, log)
                               : loginWithText(userType > kContextSpecific ? kUser : userType, pin, log);
    if (!isIn) return false;
    if (m_userLoggedIn && !wasLoggedIn) refreshCertsAfterLogin(log);
    if (hasRoles) return true;
    logSuccessFailure2(true, log);
    return true;
}

bool ClsPkcs11::C_LoginBinaryPin(int userType, const unsigned char* pin, unsigned int n, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11Login_binaryPin");
    if (!requireSession(log)) return false;
    if (!pin) return failWith(log, "Null PIN.");
    if (n == 0) return failWith(log, "0-length PIN.");
    if (!sendLogin(userType < 0 || userType > kContextSpecific ? kUser : userType, pin, n, log)) return false;
    logSuccessFailure2(true, log);
    return true;
}

bool ClsPkcs11::login(int userType, const char* pin, LogBase& log) {
    LogContextExitor context(log, "Login");
    return C_Login(userType, pin, false, log);
}

bool ClsPkcs11::C_Logout(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11Logout");
    if (!requireSession(log)) return false;
    if (!m_userLoggedIn && !m_soLoggedIn) return failWith(log, "Not logged in.");
    if (!has(log, m_module.logout) || !check(m_module.logout.call(m_hSession), "C_Logout failed.", log)) return false;
    forgetLogin();
    return true;
}

bool ClsPkcs11::Login(int userType, const XString& pin) {
    MethodCall call(*this, "Login");
    return C_Login(userType, pin.getUtf8(), false, m_log);
}

bool ClsPkcs11::Logout() {
    MethodCall call(*this, "Logout");
    return C_Logout(m_log);
}

bool ClsPkcs11::SetPin(const XString& oldPin, const XString& newPin) {
    return runMethod("SetPin", [&] {
        LogContextExitor context(m_log, "pkcs11SetPin");
        if (!requireSession(m_log) || !has(m_log, m_module.setPin)) return false;
        const Ulong rv = m_module.setPin.call(m_hSession, oldPin.getUtf8(), oldPin.getSizeUtf8(), newPin.getUtf8(),
                                              newPin.getSizeUtf8());
        if (!check(rv, "C_SetPIN failed.", m_log)) return false;
        // The old one would be sent again with each signature, until the card is locked.
        if (m_userLoggedIn) m_userPin.setFromUtf8(newPin.getUtf8());
        return true;
    });
}

bool ClsPkcs11::InitPin(const XString& pin) {
    return runMethod("InitPin", [&] {
        LogContextExitor context(m_log, "pkcs11InitPin");
        return requireSession(m_log) && has(m_log, m_module.initPin) &&
               check(m_module.initPin.call(m_hSession, pin.getUtf8(), pin.getSizeUtf8()), "C_InitPIN failed.", m_log);
    });
}

bool ClsPkcs11::InitToken(int slotId, const XString& soPin, const XString& label) {
    return runMethod("InitToken", [&] {
        LogContextExitor context(m_log, "pkcs11InitToken");
        if (!loadPkcs11Dll_2(m_log) || !has(m_log, m_module.initToken)) return false;
        char field[sizeof(TokenInfo::label)];
        memset(field, ' ', sizeof field);
        memcpy(field, label.getUtf8(), std::min<size_t>(label.getSizeUtf8(), sizeof field));
        const Ulong slot = static_cast<unsigned int>(slotId);
        return check(m_module.initToken.call(slot, soPin.getUtf8(), soPin.getSizeUtf8(), field), "C_InitToken failed.",
                     m_log);
    });
}
