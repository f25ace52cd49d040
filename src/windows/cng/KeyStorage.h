#pragma once

#include <memory>
#include <string>
#include <vector>

class CertificateStore;
class DataBuffer;
class LogBase;
class XString;

// The key storage providers of CNG, and their keys by name. Without CNG everything fails, and lists are empty.
namespace KeyStorage {

inline constexpr char kSoftwareProvider[] = "Microsoft Software Key Storage Provider";
inline constexpr char kSmartCardProvider[] = "Microsoft Smart Card Key Storage Provider";

std::vector<std::string> installed(LogBase& log);

struct Entry {
    std::string name, algorithm;
    bool machineKey;
};
std::vector<Entry> listKeys(const char* provider, bool machineKeys, LogBase& log);

struct Address {
    std::string keyName, provider;
    bool machineKey;
    bool silent;  // the provider shows no window
};
struct Importing {
    bool overwrite, exportable;
};
bool importKey(const Address& address, const Importing& how, const DataBuffer& pkcs8, LogBase& log);

enum Export { kExported, kNoSuchKey, kNotExportable, kFailed };
// As PKCS #8. It leaves the provider under a password that is made for the occasion.
Export exportKey(const Address& address, DataBuffer& pkcs8, LogBase& log);
bool makeTransientPassword(XString& out);

// The certificates of the card behind a provider, or else behind that of Windows. Null means failure.
std::unique_ptr<CertificateStore> smartCardStore(const char* provider, LogBase& log);

}  // namespace KeyStorage
