#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "windows/platform/Registry.h"

static constexpr REGSAM kMayCreate = KEY_READ | KEY_CREATE_SUB_KEY, kMayWrite = kMayCreate | KEY_SET_VALUE;

// ---- Opening and closing ----

void regCloseKeyIfOpened(HKEY key) {
    for (const HKEY kept : {HKEY{}, HKEY_CLASSES_ROOT, HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE, HKEY_USERS})
        if (key == kept) return;
    RegCloseKey(key);
}

// These two leave the reason for a null as the thread's last error. A name that isn't UTF-8 would open the parent.
static HKEY openRegKey(HKEY parent, const char* name, REGSAM access) {
    const std::wstring wide = Win32::toWide(name);
    HKEY key = nullptr;
    const LSTATUS status = wide.empty() ? ERROR_INVALID_NAME : RegOpenKeyExW(parent, wide.c_str(), 0, access, &key);
    return status == ERROR_SUCCESS || Win32::fail(status) ? key : nullptr;
}

static HKEY createRegKey(HKEY parent, const char* name, REGSAM access) {
    const std::wstring wide = Win32::toWide(name);
    HKEY key = nullptr;
    const LSTATUS status = wide.empty() ? ERROR_INVALID_NAME
                                        : RegCreateKeyExW(parent, wide.c_str(), 0, nullptr, REG_OPTION_NON_VOLATILE,
                                                          access, nullptr, &key, nullptr);
    return status == ERROR_SUCCESS || Win32::fail(status) ? key : nullptr;
}

// Goes down a path. `step` is given a key, the next name and whether that is the last, and answers the key of that
// name.
template <typename Step>
static HKEY walk(HKEY root, const char* path, Step step) {
    if (!path) return nullptr;
    HKEY at = root;
    RegKeyOwner opened;
    for (path += strspn(path, "/"); *path && at;) {
        const std::string name(path, strcspn(path, "/"));
        path += name.size();
        path += strspn(path, "/");
        at = step(at, name.c_str(), *path == 0);
        opened.reset(at);
    }
    opened.release();
    return at;
}

HKEY regOpenKeyPath(HKEY root, const char* path, bool readOnly, LogBase* log, bool verbose) {
    return walk(root, path, [&](HKEY parent, const char* name, bool isLast) {
        const HKEY key = openRegKey(parent, name, isLast && !readOnly ? kMayWrite : KEY_READ);
        if (!log || !verbose) return key;
        if (key) {
            log->LogData("openedKey", name);
        } else {
            log->LogLastErrorOS();
            log->LogError("RegOpenKeyExA function failed.");
        }
        return key;
    });
}

HKEY regOpenKeyCurrentUser(const char* path, bool readOnly, LogBase* log) {
    return regOpenKeyPath(HKEY_CURRENT_USER, path, readOnly, log, false);
}

HKEY regOpenKeyLocalMachine(const char* path, bool readOnly, LogBase* log, bool verbose) {
    return regOpenKeyPath(HKEY_LOCAL_MACHINE, path, readOnly, log, verbose);
}

// A key on the way may grant nothing but reading, as Software does, and still have one below it that grants more.
static HKEY openOrCreatePath(HKEY root, const char* path) {
    return walk(root, path, [](HKEY parent, const char* name, bool isLast) {
        const REGSAM access = isLast ? kMayWrite : kMayCreate;
        HKEY key = openRegKey(parent, name, access);
        if (!key && !isLast) key = openRegKey(parent, name, KEY_READ);
        return key ? key : createRegKey(parent, name, access);
    });
}

HKEY regOpenOrCreateKeyCurrentUser(const char* path) { return openOrCreatePath(HKEY_CURRENT_USER, path); }
HKEY regOpenOrCreateKeyLocalMachine(const char* path) { return openOrCreatePath(HKEY_LOCAL_MACHINE, path); }

HKEY regOpenSubKey(HKEY parent, const char* name, bool readOnly) {
    HKEY key = readOnly ? nullptr : openRegKey(parent, name, kMayWrite);
    if (!key && !readOnly) key = openRegKey(parent, name, kMayCreate);
    return key ? key : openRegKey(parent, name, KEY_READ);
}

// ---- Listing ----

bool regEnumSubKeys(HKEY key, ZV_RegistryCb& callback, LogBase& log) {
    bool stop = false;
    for (DWORD index = 0; !stop; ++index) {
        wchar_t wide[512];
        DWORD length = std::size(wide);
        const LSTATUS status = RegEnumKeyExW(key, index, wide, &length, nullptr, nullptr, nullptr, nullptr);
        if (status != ERROR_SUCCESS) return status == ERROR_NO_MORE_ITEMS;
        StringBuffer name;
        if (!Win32::appendUtf8({wide, length}, name)) return false;
        callback.onSubKey(name.getString(), stop, log);
    }
    return true;
}

// ---- Values ----

static bool queryFailed(const char* tag, LSTATUS status, const char* valueName, LogBase& log) {
    StringBuffer reason;
    reason.appendWindowsErrorText(status);
    log.LogDataTrimmed(tag, reason);
    log.LogData("ValueName", valueName);
    return false;
}

static bool appendValue(DWORD type, const DataBuffer& bytes, StringBuffer& text) {
    if (type == REG_SZ || type == REG_EXPAND_SZ) {
        const auto* units = reinterpret_cast<const wchar_t*>(bytes.getData2());
        return Win32::appendUtf8({units, wcsnlen(units, bytes.getSize() / sizeof(wchar_t))}, text);
    }
    unsigned int at = 0, number = 0;
    if (type == REG_DWORD && bytes.getSize() == sizeof number && bytes.parseUint32(at, true, number))
        return text.appendInt64(number);
    return text.appendHexData(bytes.getData2(), bytes.getSize());
}

bool regQueryValue(HKEY key, const char* valueName, StringBuffer& text, LogBase& log) {
    const std::wstring name = Win32::toWide(valueName);
    DWORD type = 0, size = 0;
    LSTATUS status = RegQueryValueExW(key, name.c_str(), nullptr, &type, nullptr, &size);
    if (status != ERROR_SUCCESS) return queryFailed("RegistryQueryError", status, valueName, log);
    DataBuffer bytes;
    do {  // somebody else may make it longer meanwhile
        if (size == 0 || !bytes.ensureBuffer(size)) return false;
        status = RegQueryValueExW(key, name.c_str(), nullptr, &type, bytes.getData2(), &size);
    } while (status == ERROR_MORE_DATA && size > bytes.getBufSize());
    if (status != ERROR_SUCCESS) return queryFailed("RegistryQueryError2", status, valueName, log);
    bytes.addToSize(size);
    return size > 0 && appendValue(type, bytes, text);
}

bool readCurrentUserValue(const char* path, const char* valueName, StringBuffer& text, LogBase& log) {
    if (!path || !valueName) return false;
    const RegKeyOwner key(regOpenKeyCurrentUser(path, true, &log));
    if (!key) {
        log.LogError("Failed to open CURRENT USER key");
        log.LogData("path", path);
        return false;
    }
    if (regQueryValue(key, valueName, text, log)) return true;
    log.LogError("Failed to get key value");
    log.LogData("valueName", valueName);
    return false;
}

bool readLocalMachineValue(const char* path, const char* valueName, StringBuffer& text, LogBase& log) {
    const RegKeyOwner key(regOpenKeyLocalMachine(path, true, &log, false));
    return key && valueName && regQueryValue(key, valueName, text, log);
}

// ---- The keys of a company and its products ----

static HKEY openOrCreateSubKey(HKEY parent, const char* name) {
    const HKEY key = regOpenSubKey(parent, name, false);
    return key ? key : createRegKey(parent, name, kMayWrite);
}

static HKEY openOrCreateCompanyKey(const char* company, LogBase& log) {
    const RegKeyOwner software(openRegKey(HKEY_LOCAL_MACHINE, "Software", KEY_READ));
    if (!software) {
        log.LogError("Failed to open HKEY_LOCAL_MACHINE/Software");
        return nullptr;
    }
    if (const HKEY key = regOpenSubKey(software, company, false)) return key;
    log.LogError("Failed to open company key");
    log.LogData("companyName", company);
    return createRegKey(software, company, kMayWrite);
}

bool readProductValue(const char* company, const char* product, const char* valueName, StringBuffer& text,
                      LogBase& log) {
    text.clear();
    const RegKeyOwner companyKey(openOrCreateCompanyKey(company, log));
    if (!companyKey) return failWith(log, "Failed to open or create Zelvane company registry key");
    const RegKeyOwner productKey(openOrCreateSubKey(companyKey, product));
    if (productKey) return regQueryValue(productKey, valueName, text, log);
    log.LogError("Failed to open or create Zelvane product registry key");
    log.LogData("product", product);
    return false;
}

// ---- The system's proxy ----

#define INTERNET_SETTINGS "/Software/Microsoft/Windows/CurrentVersion/Internet Settings"

static bool readProxyValues(StringBuffer& servers, StringBuffer& enable, LogBase& log) {
    if (readCurrentUserValue(INTERNET_SETTINGS, "ProxyServer", servers, log)) {
        return readCurrentUserValue(INTERNET_SETTINGS, "ProxyEnable", enable, log) ||
               failWith(log, "Failed to read registry: CURRENT_USER" INTERNET_SETTINGS "/ProxyEnable");
    }
    log.LogError("Failed to read registry: CURRENT_USER" INTERNET_SETTINGS "/ProxyServer");
    log.LogInfo("Retry with LOCAL_MACHINE...");
    if (!readLocalMachineValue(INTERNET_SETTINGS, "ProxyServer", servers, log))
        return failWith(log, "Retry with LOCAL_MACHINE failed.");
    return readLocalMachineValue(INTERNET_SETTINGS, "ProxyEnable", enable, log) ||
           failWith(log, "Failed to read registry: LOCAL_MACHINE" INTERNET_SETTINGS "/ProxyEnable");
}

bool getIEProxySettings(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log) {
    proxy.clear();
    enabled = false;
    StringBuffer servers, enable;
    if (!readProxyValues(servers, enable, log)) return false;
    enabled = enable.equals("1");
    if (!servers.containsChar('=')) return proxy.append(servers);

    // As in "http=a:8080;https=b:8443".
    StringBuffer label(scheme);
    label.trim2();
    label.appendChar('=');
    const char* const entry = strstr(servers.getString(), label.getString());
    if (!entry) return true;
    const char* const server = entry + label.getSize();
    return proxy.appendN(server, static_cast<unsigned int>(strcspn(server, ";")));
}
