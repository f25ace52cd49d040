// What the card tells of itself, as JSON.
#include <algorithm>
#include <vector>

#include "json/ClsJsonObject.h"
#include "windows/card/ScMinidriverMethod.h"

using namespace cardmod;
using std::string;

namespace {

using Words = std::initializer_list<const char*>;

// By their bit in a set of roles; the first stands for everybody.
const Words kRoles = {nullptr, "user", "admin", "role3", "role4", "role5", "role6", "role7"};

class Report {
  public:
    using Check = bool (*)(Dword status, LogBase& log);

    Report(CardData& card, Check check, ClsJsonObject& out, LogBase& log)
        : m_card(card), m_check(check), m_out(out), m_log(log) {}

    bool freeSpace();
    void abilities();
    void identity();
    void pins();
    void algorithms();

  private:
    // The value holds what the module is to find in it, such as a record's version.
    template <typename Value>
    bool get(const wchar_t* name, Dword flags, Value& value, const char* error) {
        m_size = 0;
        const Dword status = call(m_card, m_card.getProperty, name, &value, sizeof value, &m_size, flags);
        m_size = std::min<Dword>(m_size, sizeof value);
        if (status != kOk) m_log.LogError(error);
        return m_check(status, m_log);
    }
    template <size_t kRoom>
    void getNames(const wchar_t* name, Dword flags, const char* error, std::vector<string>& names);
    bool getPinInfo(Dword role, const char* roleName);

    void text(const string& path, const char* value) { m_out.updateString(path.c_str(), value, m_log); }
    void number(const string& path, Dword value) { m_out.updateInt(path.c_str(), static_cast<int>(value), m_log); }
    void flag(const string& path, Dword value) { m_out.updateBool(path.c_str(), value != 0, m_log); }
    void hex(const string& path, Dword value);
    void word(const string& path, Dword value, Words words, const char* otherwise = nullptr);
    void bits(const string& path, Dword value, Words words);

    CardData& m_card;
    const Check m_check;
    ClsJsonObject& m_out;
    LogBase& m_log;
    Dword m_size = 0;  // of the last value
};

StringBuffer lowerHex(const Byte* bytes, Dword size) {
    StringBuffer hex;
    hex.appendHexDataNoWS(bytes, size, false);
    hex.toLowerCase();
    return hex;
}

void Report::hex(const string& path, Dword value) {
    char digits[9];
    snprintf(digits, sizeof digits, "%08x", value);
    text(path, digits);
}

void Report::word(const string& path, Dword value, Words words, const char* otherwise) {
    if (const char* chosen = value < words.size() ? words.begin()[value] : otherwise) text(path, chosen);
}

void Report::bits(const string& path, Dword value, Words words) {
    for (const char* name : words) {
        if (name && (value & 1)) text(path + "[]", name);
        value >>= 1;
    }
}

// Adds those that aren't there yet.
template <size_t kRoom>
void Report::getNames(const wchar_t* name, Dword flags, const char* error, std::vector<string>& names) {
    wchar_t list[kRoom / sizeof(wchar_t)] = {};
    if (!get(name, flags, list, error)) return;
    const wchar_t* const end = list + m_size / sizeof(wchar_t);
    for (const wchar_t* at = list; at < end && *at;) {
        const wchar_t* const stop = std::find(at, end, 0);
        XString found;
        found.appendUtf16N_le(reinterpret_cast<const Byte*>(at), static_cast<unsigned int>(stop - at));
        if (!std::count(names.begin(), names.end(), found.getUtf8())) names.push_back(found.getUtf8());
        at = stop == end ? end : stop + 1;
    }
}

bool Report::freeSpace() {
    FreeSpace space;
    if (!get(L"Free Space", 0, space, "Unable to get CP_CARD_FREE_SPACE")) return false;
    number("bytesAvailable", space.bytes);
    number("containersAvailable", space.containers);
    number("maxKeyContainers", space.maxContainers);
    return true;
}

void Report::abilities() {
    struct {
        Dword version = 1, compresses = 0, generates = 0;
    } can;
    if (get(L"Capabilities", 0, can, "Unable to get CP_CARD_CAPABILITIES")) {
        flag("capabilities.fCertificateCompression", can.compresses);
        flag("capabilities.fKeyGen", can.generates);
    }
    struct {
        Dword version = 1, least = 0, usual = 0, most = 0, step = 0;
    } sizes;
    if (get(L"Key Sizes", kRsaExchange, sizes, "Unable to get CP_CARD_KEYSIZES")) {
        number("keySizes.minimumBitlen", sizes.least);
        number("keySizes.defaultBitlen", sizes.usual);
        number("keySizes.maximumBitlen", sizes.most);
        number("keySizes.incrementalBitlen", sizes.step);
    }
    Dword value = 0;
    if (get(L"Read Only Mode", 0, value, "Unable to get CP_CARD_READ_ONLY")) flag("readOnly", value);
    if (get(L"Cache Mode", 0, value, "Unable to get CP_CARD_CACHE_MODE"))
        word("cacheMode", value, {nullptr, "global", "session", "none"});
    if (get(L"Supports Windows x.509 Enrollment", 0, value, "Unable to get CP_SUPPORTS_WIN_X509_ENROLLMENT"))
        flag("supportsWinX509Enrollment", value);
}

void Report::identity() {
    constexpr Dword kGuidSize = 16;
    Byte bytes[512] = {};
    const bool hasGuid = get(L"Card Identifier", 0, bytes, "Unable to get CP_CARD_GUID");
    if (hasGuid && m_size == kGuidSize) {
        std::reverse(bytes, bytes + 4);
        std::swap(bytes[4], bytes[5]);
        std::swap(bytes[6], bytes[7]);
        StringBuffer guid = lowerHex(bytes, kGuidSize);
        for (unsigned int at : {20, 16, 12, 8}) guid.insertCharAt('-', at);
        text("guid", guid.getString());
    } else if (hasGuid) {
        m_log.LogError("GUID is not 16 bytes");
        m_log.LogDataUint32("guidLen", m_size);
    }
    if (get(L"Card Serial Number", 0, bytes, "Unable to get CP_CARD_SERIAL_NO."))
        text("serial", lowerHex(bytes, m_size).getString());
    else
        m_log.LogInfo("The serial number is an optional property not supported by all cards.");
}

bool Report::getPinInfo(Dword role, const char* roleName) {
    constexpr Dword kChallenge = 2, kNoPin = 3, kPlainText = 1, kSessionPin = 2;
    struct {
        Dword version = 6, type = 0, purpose = 0, mayChange = 0, mayUnblock = 0;
        Dword policyVersion = 6, policy = 0, policyInfo = 0, flags = 0;
    } pin;
    if (!get(L"PIN Information", role, pin, "Unable to get CP_CARD_PIN_INFO")) return false;
    const string at = string("pin.") + roleName + ".";
    word(at + "type", pin.type, {"regular", "biometric", "challenge/response", "none"}, "unknown");
    word(at + "purpose", pin.purpose,
         {"authentication", "digitalSignature", "encryption", "nonRepudiation", "administrator", "primaryCard",
          "unblockOnly"},
         "unknown");
    bits(at + "changePermission", pin.mayChange, kRoles);
    bits(at + "unblockPermission", pin.mayUnblock, kRoles);
    word(at + "cachePolicy", pin.policy, {"normal", "timed", "none", "alwaysPrompt"});
    hex(at + "policyInfo", pin.policyInfo);
    hex(at + "flags", pin.flags);
    if (pin.type == kChallenge || pin.type == kNoPin) return true;
    Dword strength = 0;
    if (!get(L"PIN Strength Verify", role, strength, "Unable to get CP_CARD_PIN_STRENGTH_VERIFY")) return false;
    flag(at + "acceptPlainTextPin", strength & kPlainText);
    flag(at + "generateSessionPin", strength & kSessionPin);
    return true;
}

void Report::pins() {
    Dword roles = 0;
    if (get(L"PIN List", 0, roles, "Unable to get CP_CARD_LIST_PINS")) {
        bits("pins", roles, kRoles);
        for (Dword role = kUser; role <= kLastRole; ++role)
            if ((roles >> role & 1) && !getPinInfo(role, kRoles.begin()[role]))
                m_log.LogData("pinRole", kRoles.begin()[role]);
    }
    if (get(L"Authenticated State", 0, roles, "Unable to get CP_CARD_AUTHENTICATED_STATE"))
        bits("authenticatedState", roles, kRoles);
}

void Report::algorithms() {
    constexpr Dword kCiphers = 1, kAsymmetric = 2;
    Dword set = 0;
    if (get(L"Key Import Support", 0, set, "Unable to get CP_KEY_IMPORT_SUPPORT"))
        bits("importSupport", set, {"plainText", "rsaKeyest", "eccKeyest", "symmetric"});
    std::vector<string> names, modes;
    for (Dword kind : {kCiphers, kAsymmetric})
        getNames<1024>(L"Algorithms", kind, "Unable to get CP_ENUM_ALGORITHMS.", names);
    for (const string& name : names) text("algorithms[]", name.c_str());
    if (get(L"Padding Schemes", kCiphers, set, "Unable to get CP_PADDING_SCHEMES"))
        bits("paddingSchemes", set, {"block"});
    if (get(L"Padding Schemes", kAsymmetric, set, "Unable to get CP_PADDING_SCHEMES"))
        bits("paddingSchemes", set, {nullptr, "pkcs1", "pss", "oaep"});
    getNames<512>(L"Chaining Modes", 0, "Unable to get CP_CHAINING_MODES .", modes);
    for (const string& mode : modes) text("chainingModes[]", mode.c_str());
}

}  // namespace

bool ClsScMinidriver::GetCardProperties(ClsJsonObject& out) {
    Method method(*this, "GetCardProperties");
    out.clear(m_log);
    if (!isAcquired(m_card.getProperty, m_log)) return method.ends(false);
    Report report(m_card, succeeded, out, m_log);
    const bool ok = report.freeSpace();
    report.abilities();
    report.identity();
    report.pins();
    report.algorithms();
    return method.ends(ok);
}
