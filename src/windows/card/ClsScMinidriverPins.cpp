#include <algorithm>
#include <climits>
#include <cstring>

#include "core/base/_clsOwner.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "windows/card/ScMinidriverMethod.h"

using cardmod::Byte;
using cardmod::call;

static const Byte* bytesOf(const StringBuffer& text) { return reinterpret_cast<const Byte*>(text.getString()); }

// The parser makes something of nearly any text, but a PIN that is half read costs a try.
static bool isWhole(const StringBuffer& json, int numMembers) {
    std::string outline;  // without strings and blanks
    bool inString = false;
    for (const char* c = json.getString(); *c; ++c) {
        if (*c == '"') inString = !inString;
        if (inString && *c == '\\' && c[1]) ++c;
        if (!inString && !strchr("\" \t\r\n0123456789", *c)) outline += *c;
    }
    std::string expected = "{";
    for (int i = 0; i < numMembers; ++i) expected += i ? ",:" : ":";
    return outline == expected + "}";
}

// Only a bare number names a further role: "role3" is the user.
cardmod::Dword ClsScMinidriver::roleOf(const char* pinId) {
    const StringBuffer role = keyword(pinId);
    if (role.containsSubstring("admin")) return cardmod::kAdmin;
    const Dword number = role.intValue();
    return number > cardmod::kAdmin && number <= cardmod::kLastRole ? number : cardmod::kUser;
}

int ClsScMinidriver::pinResult(Dword status, Dword triesLeft, LogBase& log) {
    m_pinRefused = status == cardmod::kWrongPin || status == cardmod::kPinBlocked;
    if (!m_pinRefused) return succeeded(status, log) ? 0 : kPinFailed;
    if (status == cardmod::kPinBlocked) {
        log.LogError("PIN is already blocked because of too many incorrect attempts.");
        return kPinBlocked;
    }
    log.LogError("Incorrect PIN.");
    log.LogDataLong("numAttemptsRemaining", static_cast<int>(triesLeft));
    if (triesLeft > INT_MAX) return kPinFailed;  // the card doesn't count
    return triesLeft ? static_cast<int>(triesLeft) : kPinBlocked;
}

bool ClsScMinidriver::pinWasRefused() const {
    CritSecExitor lock(this);
    return m_pinRefused;
}

int ClsScMinidriver::pinAuthenticate(Dword role, const void* pin, unsigned int size, LogBase& log) {
    CritSecExitor lock(this);
    if (!isAcquired(m_card.authenticateEx || m_card.authenticatePin, log)) return kPinFailed;
    const Byte* bytes = static_cast<const Byte*>(pin);
    Dword triesLeft = ~Dword(0), status;
    if (m_card.authenticateEx) {
        status = call(m_card, m_card.authenticateEx, role, 0, bytes, size, nullptr, nullptr, &triesLeft);
    } else {
        const wchar_t* const user = role == cardmod::kAdmin ? L"admin" : L"user";
        status = call(m_card, m_card.authenticatePin, user, bytes, size, &triesLeft);
    }
    if (status != cardmod::kOk || role != cardmod::kAdmin) m_pinAuthenticated = status == cardmod::kOk;
    return pinResult(status, triesLeft, log);
}

int ClsScMinidriver::PinAuthenticate(const XString& pinId, const XString& pin) {
    Method method(*this, "PinAuthenticate");
    const StringBuffer& ansi = secret(pin).getAnsiSb();
    return method.endsWithPinResult(pinAuthenticate(roleOf(pinId.getUtf8()), ansi.getString(), ansi.getSize(), m_log));
}

int ClsScMinidriver::PinAuthenticateHex(const XString& pinId, const XString& pinHex) {
    Method method(*this, "PinAuthenticateHex");
    SecretBytes pin;
    pin.appendEncoded(secret(pinHex).getUtf8(), "hex");
    return method.endsWithPinResult(pinAuthenticate(roleOf(pinId.getUtf8()), pin.getData2(), pin.getSize(), m_log));
}

int ClsScMinidriver::PinChange(const XString& pinId, const XString& currentPin, const XString& newPin) {
    constexpr Dword kChangePin = 2;
    Method method(*this, "PinChange");
    const StringBuffer &before = secret(currentPin).getAnsiSb(), &after = secret(newPin).getAnsiSb();
    if (!isAcquired(m_card.changeAuthenticatorEx, m_log)) return method.endsWithPinResult(kPinFailed);
    const Dword role = roleOf(pinId.getUtf8());
    Dword triesLeft = ~Dword(0);
    const Dword status = call(m_card, m_card.changeAuthenticatorEx, kChangePin, role, bytesOf(before), before.getSize(),
                              role, bytesOf(after), after.getSize(), 0, &triesLeft);
    return method.endsWithPinResult(pinResult(status, triesLeft, m_log));
}

bool ClsScMinidriver::PinDeauthenticate(const XString& pinId) {
    Method method(*this, "PinDeauthenticate");
    const bool ok = isAcquired(m_card.deauthenticateEx, m_log) &&
                    succeeded(call(m_card, m_card.deauthenticateEx, Dword(1) << roleOf(pinId.getUtf8()), 0), m_log);
    if (ok) m_pinAuthenticated = false;
    return method.ends(ok);
}

// In UTF-8, though PinAuthenticate sends ANSI: other bytes than before would be a wrong PIN, and cost a try.
bool ClsScMinidriver::multiPinAuthenticate(const XString& pins, LogBase& log) {
    CritSecExitor lock(this);
    const char* text = pins.getUtf8();
    if (text[strspn(text, " \t\r\n")] != '{')
        return pinAuthenticate(cardmod::kUser, text, pins.getSizeUtf8(), log) == 0;

    ClsJsonObject* roles = ClsJsonObject::createNewCls();
    _clsOwner owner;
    owner.m_object = roles;
    LogNull quiet;  // the parser quotes what it can't read
    if (!roles || !roles->load(text, pins.getSizeUtf8(), quiet) || !isWhole(pins.getUtf8Sb(), roles->get_Size()))
        return failWith(log, "The PINs are no valid JSON.");
    for (int i = 0; i < roles->get_Size(); ++i) {
        XString role;
        XBurnAfterUsing pin;
        if (!roles->NameAt(i, role) || !roles->StringAt(i, pin)) return false;
        log.LogDataX("role", role);
        if (pinAuthenticate(roleOf(role.getUtf8()), pin.getUtf8(), pin.getSizeUtf8(), log) != 0)
            return failWith(log, "PIN authentication failed for the role.");
        log.LogInfo("PIN authentication succeeded for the role.");
    }
    return true;
}

bool ClsScMinidriver::cardLoginEveryTime(LogBase& log) const {
    CritSecExitor lock(this);
    return log.hasOption("CardLoginEveryTime") || m_cardName.beginsWith("IDPrime MD") ||
           m_cardName.beginsWith("CryptoCard Graphite");
}

// Without PINs the card decides: a login may have outlived an earlier context.
bool ClsScMinidriver::loginAndSign(const XString& pins, const KeyPlace& place, const RsaPadding& padding,
                                   const DataBuffer& digest, DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    m_pinRefused = false;  // by this call
    log.LogDataBool("pin_authenticated", m_pinAuthenticated);
    const bool logsIn = !pins.isEmpty() && (!m_pinAuthenticated || cardLoginEveryTime(log));
    return (!logsIn || multiPinAuthenticate(pins, log)) && scSignData(place, padding, digest, out, log);
}
