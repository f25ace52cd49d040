#pragma once

// The registry. Names and texts are UTF-8. A path has '/' between its keys; empty parts mean nothing. Whoever gets a
// key closes it, best through a RegKeyOwner. Failure is false or null.

#include "core/platform/Win32.h"

class LogBase;
class StringBuffer;

// ---- Opening and closing

// Quiet unless verbose. The log may be null.
HKEY regOpenKeyPath(HKEY root, const char* path, bool readOnly, LogBase* log, bool verbose);
HKEY regOpenKeyCurrentUser(const char* path, bool readOnly, LogBase* log);
HKEY regOpenKeyLocalMachine(const char* path, bool readOnly, LogBase* log, bool verbose);
// For writing; the keys that are missing on the way are made.
HKEY regOpenOrCreateKeyCurrentUser(const char* path);
HKEY regOpenOrCreateKeyLocalMachine(const char* path);
// A key right below another one. Unless readOnly, with as many rights as are granted.
HKEY regOpenSubKey(HKEY parent, const char* name, bool readOnly);

// Leaves null and the predefined roots alone.
void regCloseKeyIfOpened(HKEY key);

class RegKeyOwner {
  public:
    explicit RegKeyOwner(HKEY key = nullptr) : m_key(key) {}
    ~RegKeyOwner() { reset(nullptr); }
    RegKeyOwner(const RegKeyOwner&) = delete;
    RegKeyOwner& operator=(const RegKeyOwner&) = delete;

    operator HKEY() const { return m_key; }
    void reset(HKEY key) {
        regCloseKeyIfOpened(m_key);
        m_key = key;
    }
    HKEY release() {
        const HKEY key = m_key;
        m_key = nullptr;
        return key;
    }

  private:
    HKEY m_key;
};

// ---- Listing

class ZV_RegistryCb {
  public:
    virtual ~ZV_RegistryCb() = default;
    virtual void onSubKey(const char* name, bool& stop, LogBase& log) = 0;
};

// Tells the callback of every key right below this one, until it asks to stop.
bool regEnumSubKeys(HKEY key, ZV_RegistryCb& callback, LogBase& log);

// ---- Values

// Appends a string as it is stored, a 32-bit number in decimal, and all else as StringBuffer::appendHexData does. A
// value without any byte is a failure.
bool regQueryValue(HKEY key, const char* valueName, StringBuffer& text, LogBase& log);
bool readCurrentUserValue(const char* path, const char* valueName, StringBuffer& text, LogBase& log);
bool readLocalMachineValue(const char* path, const char* valueName, StringBuffer& text, LogBase& log);
// Replaces text by a value of the machine's Software/company/product. These two keys are made when they are missing.
bool readProductValue(const char* company, const char* product, const char* valueName, StringBuffer& text,
                      LogBase& log);

// The system's proxy for "http" or "https", as "host" or "host:port"; empty when it has none for that scheme. The
// user's settings go before the machine's.
bool getIEProxySettings(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log);
