#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

class CryptoSP;
class LogBase;

// What the name of a provider tells of the smart card behind it.
namespace CardProviders {

// The installed one that comes nearest to the preferred name; without a name, the first of a known vendor; else that of
// Windows. Empty when there is no list to choose from.
std::string chooseForCng(const char* preferred, LogBase& log);
std::string chooseForCapi(const char* preferred, LogBase& log);

// A card, a token or a hardware module: one that shouldn't be asked for a signature just to measure it.
bool isHardware(const std::string& provider);

// The file names of the PKCS #11 modules that vendors install beside their providers.
const char* moduleFor(const char* preferred);  // null when none is known
std::vector<const char*> modulesOfInstalled(LogBase& log);

}  // namespace CardProviders

// The two ways to a card, CNG and CryptoAPI. The one that has failed last is tried second the next time.
class CardRoutes {
  public:
    constexpr explicit CardRoutes(const char* loaded) : m_loaded(loaded) {}  // what that is, for the log

    using ByCng = std::function<bool(const std::string& provider)>;
    using ByCapi = std::function<bool(const CryptoSP& provider)>;
    bool tryBoth(const char* preferred, const ByCng& byCng, const ByCapi& byCapi, LogBase& log);

  private:
    const char* m_loaded;
    std::atomic<bool> m_cngFirst{true};
};
