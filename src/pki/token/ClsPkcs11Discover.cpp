#include <algorithm>
#include <iterator>
#include <string>

#include "json/ClsJsonObject.h"
#include "pki/token/ClsPkcs11.h"

using namespace cryptoki;

namespace {

struct Named {
    Ulong value;
    const char* name;
};

const Named kMechanisms[] = {
#include "pki/token/MechanismNames.inc"
};

const Named kTokenFlags[] = {{0x1, "CKF_RNG"},
                             {0x2, "CKF_WRITE_PROTECTED"},
                             {0x4, "CKF_LOGIN_REQUIRED"},
                             {0x8, "CKF_USER_PIN_INITIALIZED"},
                             {0x20, "CKF_RESTORE_KEY_NOT_NEEDED"},
                             {0x40, "CKF_CLOCK_ON_TOKEN"},
                             {0x100, "CKF_PROTECTED_AUTHENTICATION_PATH"},
                             {0x200, "CKF_DUAL_CRYPTO_OPERATIONS"},
                             {0x400, "CKF_TOKEN_INITIALIZED"},
                             {0x800, "CKF_SECONDARY_AUTHENTICATION"},
                             {0x10000, "CKF_USER_PIN_COUNT_LOW"},
                             {0x20000, "CKF_USER_PIN_FINAL_TRY"},
                             {0x40000, "CKF_USER_PIN_LOCKED"},
                             {0x80000, "CKF_USER_PIN_TO_BE_CHANGED"},
                             {0x100000, "CKF_SO_PIN_COUNT_LOW"},
                             {0x200000, "CKF_SO_PIN_FINAL_TRY"},
                             {0x400000, "CKF_SO_PIN_LOCKED"},
                             {0x800000, "CKF_SO_PIN_TO_BE_CHANGED"}};

const char* const kCounters[] = {"maxSessionCount",    "sessionCount",     "maxRwSessionCount", "rwSessionCount",
                                 "maxPinLen",          "minPinLen",        "totalPublicMemory", "freePublicMemory",
                                 "totalPrivateMemory", "freePrivateMemory"};

StringBuffer mechanismName(Ulong type) {
    for (const Named& known : kMechanisms)
        if (known.value == type) return known.name;
    StringBuffer hex;
    hex.appendHex(static_cast<unsigned int>(type), false, 8);
    return hex;
}

// Writes the members below one path.
struct Members {
    void text(const std::string& name, const StringBuffer& value) const {
        json.updateString((prefix + name).c_str(), value.getString(), log);
    }
    void number(const std::string& name, Ulong value) const {  // "unavailable", which has all bits set, becomes -1
        json.updateInt((prefix + name).c_str(), static_cast<int>(value), log);
    }
    void flag(const std::string& name, bool value) const { json.updateBool((prefix + name).c_str(), value, log); }
    void version(const std::string& name, Version value) const {
        number(name + ".major", value.majorNumber);
        number(name + ".minor", value.minorNumber);
    }

    ClsJsonObject& json;
    std::string prefix;
    LogBase& log;
};

void describeSlot(Ulong id, const SlotInfo& info, const Members& slot) {
    slot.number("id", id);
    slot.text("slotDescription", unpadded(info.description));
    slot.text("manufacturerID", unpadded(info.manufacturerId));
    slot.flag("tokenPresent", info.flags & kTokenPresent);
    slot.flag("removableDevice", info.flags & kRemovableDevice);
    slot.flag("hardwareSlot", info.flags & kHardwareSlot);
    slot.version("hardwareVersion", info.hardwareVersion);
    slot.version("firmwareVersion", info.firmwareVersion);
}

}  // namespace

bool ClsPkcs11::Discover(bool onlyTokensPresent, ClsJsonObject& out) {
    return runMethod("Discover", [&] {
        out.clear(m_log);
        if (m_sharedLibPath.isEmpty()) return scan(out, m_log);
        m_log.LogDataX("sharedLibPath", m_sharedLibPath);
        put_VerboseLogging(true);  // it stays on afterwards, as callers may rely on it
        if (!loadPkcs11Dll_2(m_log)) return failWith(m_log, "Failed to load the PKCS11 shared library.");
        if (!m_initialized && !pkcs11_initialize(m_log)) return failWith(m_log, "Failed to Initialize");
        if (!C_GetInfo(out, m_log)) return failWith(m_log, "Failed to GetInfo");
        const int callersIndex = out.get_I();
        const bool ok = C_GetSlotsInfo(onlyTokensPresent, out, m_log);
        out.put_I(callersIndex);
        return ok || failWith(m_log, "Failed to GetSlotsInfo");
    });
}

bool ClsPkcs11::C_GetInfo(ClsJsonObject& out, LogBase& log) {
    LogContextExitor context(log, "get_cryptoki_info");
    Pkcs11CkInfo info;
    if (!readModuleInfo(info, log)) return false;
    const Members top{out, "", log};
    top.version("cryptokiVersion", info.m_cryptoki);
    top.text("manufacturerID", info.m_manufacturerId);
    top.text("libraryDescription", info.m_libraryDescription);
    top.version("libraryVersion", info.m_library);
    return true;
}

bool ClsPkcs11::C_GetSlotsInfo(bool onlyWithTokens, ClsJsonObject& out, LogBase& log) {
    constexpr Ulong kMaxSlots = 256;
    LogContextExitor context(log, "get_slots_info");
    log.LogDataBool("onlyWithTokensPresent", onlyWithTokens);
    const Functions& f = m_module;
    if (!has(log, f.getSlotList, f.getSlotInfo, f.getTokenInfo, f.getMechanismList, f.getMechanismInfo)) return false;

    Ulong slots[kMaxSlots], count = 0;
    {
        LogContextExitor listContext(log, "getSlotList");
        if (!check(f.getSlotList.call(onlyWithTokens, nullptr, &count), "C_GetSlotList failed (1).", log)) return false;
        log.LogDataInt64("slotCount", count);
        if (count > kMaxSlots) return failWith(log, "Too many slots");
        count = kMaxSlots;
        if (!check(f.getSlotList.call(onlyWithTokens, slots, &count), "C_GetSlotList failed.", log)) return false;
        log.LogDataInt64("slotCount2", count);
    }
    int written = 0;
    for (Ulong i = 0; i < std::min(count, kMaxSlots); i++) {
        LogContextExitor slotContext(log, "getSlotInfo");
        SlotInfo info{};
        if (!check(f.getSlotInfo.call(slots[i], &info), "C_GetSlotInfo failed.", log)) return false;
        if (unpadded(info.description).beginsWith("UNAVAILABLE")) continue;
        out.put_I(written++);
        describeSlot(slots[i], info, {out, "slot[i].", log});
        if (!(info.flags & kTokenPresent)) continue;
        if (!describeToken(slots[i], out, log) || !describeMechanisms(slots[i], out, log)) return false;
    }
    return true;
}

bool ClsPkcs11::describeToken(Ulong slot, ClsJsonObject& out, LogBase& log) {
    TokenInfo info{};
    if (!check(m_module.getTokenInfo.call(slot, &info), "C_GetTokenInfo failed.", log)) return false;
    const Members token{out, "slot[i].token.", log};
    token.text("label", unpadded(info.label));
    token.text("manufacturerID", unpadded(info.manufacturerId));
    token.text("model", unpadded(info.model));
    token.text("serialNumber", unpadded(info.serialNumber));
    for (const Named& flag : kTokenFlags)
        if (info.flags & flag.value) token.text("flags[]", flag.name);
    for (size_t i = 0; i < std::size(kCounters); i++) token.number(kCounters[i], info.counters[i]);
    token.version("hardwareVersion", info.hardwareVersion);
    token.version("firmwareVersion", info.firmwareVersion);
    token.text("utcTime", unpadded(info.utcTime));
    return true;
}

bool ClsPkcs11::describeMechanisms(Ulong slot, ClsJsonObject& out, LogBase& log) {
    constexpr Ulong kMaxMechanisms = 512;
    LogContextExitor context(log, "getMechanisms");
    const Functions& f = m_module;
    Ulong types[kMaxMechanisms], count = 0;
    if (!check(f.getMechanismList.call(slot, nullptr, &count), "C_GetMechanismList failed (1).", log)) return false;
    log.LogDataInt64("mechCount", count);
    if (count > kMaxMechanisms) return failWith(log, "Too many mechanisms");
    if (!check(f.getMechanismList.call(slot, types, &count), "C_GetMechanismList failed.", log)) return false;
    log.LogDataInt64("mechCount2", count);

    const Members token{out, "slot[i].token.", log};
    for (Ulong i = 0; i < std::min(count, kMaxMechanisms); i++) {
        MechanismInfo info{};
        if (types[i] == kRsaPkcs &&
            check(f.getMechanismInfo.call(slot, kRsaPkcs, &info), "C_GetMechanismInfo failed.", log)) {
            token.number("rsa.minKeySize", info.minKeySize);
            token.number("rsa.maxKeySize", info.maxKeySize);
        }
        token.text("mechanism[]", mechanismName(types[i]));
    }
    return true;
}
