#pragma once

#include "core/strings/StringBuffer.h"
#include "windows/platform/Registry.h"

// A kind of smart card, and what drives it. The providers' names may be empty.
struct CardType {
    StringBuffer cardName, dllFilename, cryptoProvider, keyStorageProvider;
};

// Cards whose drivers don't enter them into the system's database, by their ATR in upper-case hex. Only a driver that
// is installed counts; dllFilename is its path.
bool checkKnownAtrs(const StringBuffer& atr, CardType& type, LogBase& log);
// The same for those that are told by their reader.
bool checkKnownReaders(const char* reader, const StringBuffer& atr, CardType& type, LogBase& log);

// The system's database of card types.
class SmartcardCalais : private ZV_RegistryCb {
  public:
    // False only when there is no database: a card that it doesn't have counts as one of the PIV standard.
    bool calaisRegLookup(const char* atrHex, LogBase& log);

    CardType m_type;

  private:
    void onSubKey(const char* name, bool& stop, LogBase& log) override;
    bool matches(HKEY entry, LogBase& log) const;

    RegKeyOwner m_database;
    StringBuffer m_atr;
    bool m_found = false;
};
