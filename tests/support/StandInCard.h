#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "support/SystemStandIns.h"

class _zvPublicKey;

// For Windows: a reader with a card in it, and the card's module, as long as the object lives. There is one at a time.
// The module is that of the PIV standard, which serves every card that the system's database doesn't know; that
// database, with all of the machine's registry, is an empty one of the test's own meanwhile.
class StandInCard {
  public:
    static constexpr char kReader[] = "Reader 0", kPin[] = "12:34";
    using Slot = std::pair<int, bool>;  // a container, and whether it is the signature key

    StandInCard();
    ~StandInCard();

    // Enters a card type into the database. The ATR and its mask are bytes.
    static void addType(const char* name, const std::string& atr, const std::string& mask, const wchar_t* module);

    // ---- What it is like
    std::string atr = "\x3B\x02\x14\x50";
    bool isInserted = true;
    unsigned int version = 7;  // of the interface
    bool tellsVersion = false;
    bool reversesEcdsa = false;
    std::string failingFunction, crashingFunction;  // "writeFile", say
    std::function<void()> whileSigning;

    // ---- What it holds
    std::map<std::string, std::string> files = {{"mscp/cmapfile", ""}};
    std::map<Slot, std::shared_ptr<_zvPublicKey>> keys;
    std::map<unsigned int, std::string> pins = {{1, kPin}, {2, "admin"}, {3, "333"}};
    std::set<unsigned int> loggedIn;  // writing and signing need role 1
    unsigned int triesLeft = 3;

    // ---- What has happened
    std::map<std::string, int> calls;
    int openHandles = 0;
    unsigned int lastKeySpec = 0;

  private:
    struct System;
    std::unique_ptr<System> m_system;
};
