#pragma once

#include <map>
#include <set>
#include <string>

#include "core/base/ClsBase.h"
#include "core/platform/SharedLibrary.h"
#include "windows/card/CardModule.h"
#include "windows/formats/CardFiles.h"

class Certificate;
class ClsBinData;
class ClsCert;
class ClsJsonObject;
class ClsPrivateKey;
class ClsPublicKey;
class ClsSCard;
class ClsStringTable;
class _zvPublicKey;
struct CardType;

// A smart card, through the card module that Windows has for it.
//
// - A certificate that is found here keeps a reference on the object, and signs through it until DeleteContext.
// - Members that take a log serve the rest of the library; they take the lock, too. The private ones expect it held.
// - A module that crashes makes the call fail.
class ClsScMinidriver : public ClsBase {
  public:
    ~ClsScMinidriver() override;
    static ClsScMinidriver* createNewCls();

    void get_Atr(XString& out) const { getText(m_atr, out); }
    void get_CardName(XString& out) const { getText(m_cardName, out); }
    int get_MaxContainers() const;
    void get_RsaPaddingHash(XString& out) const { getText(m_rsaPaddingHash, out); }
    void put_RsaPaddingHash(const XString& name) { putText(m_rsaPaddingHash, name); }
    void get_RsaPaddingScheme(XString& out) const { getText(m_rsaPaddingScheme, out); }
    void put_RsaPaddingScheme(const XString& name) { putText(m_rsaPaddingScheme, name); }

    // ---- The card ----
    bool AcquireContext(const XString& readerName);
    bool DeleteContext();
    bool GetCardProperties(ClsJsonObject& out);

    // When the module itself refuses, the reader stays taken until the context is deleted.
    bool acquireContext(const char* readerName, LogBase& log);
    bool deleteContext(LogBase& log);

    // ---- PINs. An int is 0, the tries that are left after a wrong PIN, or one of these. ----
    enum PinResult { kPinBlocked = -1, kPinFailed = -2 };
    int PinAuthenticate(const XString& pinId, const XString& pin);
    int PinAuthenticateHex(const XString& pinId, const XString& pinHex);
    int PinChange(const XString& pinId, const XString& currentPin, const XString& newPin);
    bool PinDeauthenticate(const XString& pinId);

    int pinAuthenticate(cardmod::Dword role, const void* pin, unsigned int size, LogBase& log);
    // The user's PIN, or a JSON object of roles and their PINs. It stops at the first that is refused.
    bool multiPinAuthenticate(const XString& pins, LogBase& log);
    bool cardLoginEveryTime(LogBase& log) const;
    // Whether the last PIN was called wrong or blocked. Nobody should try it on another road then.
    bool pinWasRefused() const;

    // ---- Files. An empty directory is the root. ----
    bool ReadFile(const XString& dirName, const XString& fileName, ClsBinData& out);
    bool WriteFile(const XString& dirName, const XString& fileName, ClsBinData& data);
    bool CardDeleteFile(const XString& dirName, const XString& fileName);
    bool EnumFiles(const XString& dirName, ClsStringTable& out);

    // ---- Keys ----
    bool GenerateKey(int containerIndex, const XString& keySpec, const XString& keyType, int keySize,
                     const XString& pinId);
    bool ImportKey(int containerIndex, const XString& keySpec, ClsPrivateKey& key, const XString& pinId);
    bool DeleteKeyContainer(int containerIndex);
    bool GetContainerKeys(int containerIndex, ClsPublicKey& sigKey, ClsPublicKey& kexKey);
    bool SignData(int containerIndex, const XString& keySpec, const XString& hashAlg, ClsBinData& data,
                  ClsBinData& out);

    struct RsaPadding {
        cardmod::Padding scheme;
        int hashId;  // of _zvHash: what the data is a digest of; none for data that is padded as it is
    };
    struct KeyPlace {
        int containerIndex;
        KeyUse use;
        const Certificate* cert = nullptr;  // whose key it has to be; the container may have got a new one
    };
    // The signature replaces `out`; that of ECDSA is r ‖ s.
    bool scSignData(const KeyPlace& place, const RsaPadding& padding, const DataBuffer& digest, DataBuffer& out,
                    LogBase& log);
    // The same after a login, where one is needed and there are PINs.
    bool loginAndSign(const XString& pins, const KeyPlace& place, const RsaPadding& padding, const DataBuffer& digest,
                      DataBuffer& out, LogBase& log);

    // ---- Certificates ----
    bool GetCspContainerMap(ClsJsonObject& out);
    bool ListCerts(const XString& certPart, ClsStringTable& out);
    bool FindCert(const XString& certPart, const XString& partValue, ClsCert& out);
    bool GetCert(int containerIndex, const XString& keySpec, ClsCert& out);
    bool DeleteCert(ClsCert& cert, bool deletePrivateKey);
    bool ImportCert(ClsCert& cert, int containerIndex, const XString& keySpec, const XString& pinId);

    bool findCert(const char* certPart, const char* partValue, ClsCert& out, LogBase& log);
    // A negative index takes the first that has one. The key spec is "sig", "kex", or anything else for either.
    bool getCert(int containerIndex, const char* keySpec, ClsCert& out, LogBase& log);

  private:
    class Method;
    using Dword = cardmod::Dword;
    using Names = std::set<std::string>;
    static constexpr unsigned int kMaxAtr = 512, kMaxName = 512;

    void getText(const StringBuffer& text, XString& out) const;
    void putText(StringBuffer& text, const XString& value);
    static StringBuffer keyword(const char* text);  // trimmed and in lower case
    static Dword roleOf(const char* pinId);
    static KeyUse useOf(const XString& keySpec);
    // These log why they are false.
    static bool isAcquired(bool hasFunction, LogBase& log);
    static bool succeeded(Dword status, LogBase& log);
    bool isContainer(int index, LogBase& log) const;

    bool connect(const char* readerName, LogBase& log);
    bool identifyCard(const char* readerName, CardType& type, LogBase& log);
    bool loadMinidriverDll(const StringBuffer& name, LogBase& log);
    bool fillCardData(LogBase& log);
    bool negotiateVersion(LogBase& log);
    bool cacheFreeSpace(LogBase& log);
    void forgetCard(LogBase& log);

    int pinResult(Dword status, Dword triesLeft, LogBase& log);

    bool cardReadFile(const char* dir, const char* file, Dword& status, DataBuffer& out, LogBase& log);
    bool cardWriteFile(const char* dir, const char* file, const DataBuffer& data, LogBase& log);
    bool cardDeleteFile(const char* dir, const char* file, LogBase& log);
    template <typename Take>
    bool enumFiles(const char* dir, LogBase& log, Take take);
    bool enumMscpCertFiles(Names& names, LogBase& log);
    void dropCached(const char* dir, const char* file);
    bool readCmapFile(Dword& status, LogBase& log);  // unless it is cached
    bool readCmapFile(LogBase& log);
    bool writeCmapFile(const ContainerMap& map, LogBase& log);
    const Certificate* cachedCert(int index, KeyUse use, LogBase& log);  // lent; null when there is none

    bool createContainer(int index, cardmod::Creation how, Dword keySpec, Dword bits, const DataBuffer& blob,
                         const XString& pinId, LogBase& log);
    bool importKey(int index, KeyUse use, const _zvPublicKey& key, const XString& pinId, LogBase& log);
    bool deleteKeyContainer(int index, LogBase& log);
    bool getContainerKeys(int index, _zvPublicKey& sigKey, _zvPublicKey& kexKey, LogBase& log);
    static Dword padData(cardmod::SigningInfo* info, Dword maxSize, Dword* size, cardmod::Byte** padded);

    bool handOut(int index, KeyUse use, ClsCert& out, LogBase& log);
    bool getCertAt(int index, bool signature, bool exchange, ClsCert& out, LogBase& log);
    bool deleteCert(const Certificate& cert, bool deletePrivateKey, LogBase& log);
    bool importCert(const Certificate& cert, int index, KeyUse use, const XString& pinId, LogBase& log);

    SharedLibrary m_module;  // stays loaded for the next card of the kind
    StringBuffer m_moduleName;
    cardmod::CardData::Call<Dword> m_cardAcquireContext = nullptr;
    cardmod::CardData m_card = {};
    cardmod::Byte m_atrBytes[kMaxAtr] = {};
    wchar_t m_wideName[kMaxName] = {};
    cardmod::FreeSpace m_freeSpace;

    ClsSCard* m_reader = nullptr;  // owned, as long as there is a context
    StringBuffer m_cardName, m_atr;
    StringBuffer m_rsaPaddingScheme{"PSS"}, m_rsaPaddingHash{"SHA256"};
    bool m_pinAuthenticated = false;  // for signing, which the administrator's PIN doesn't allow
    bool m_pinRefused = false;

    std::map<std::wstring, std::string> m_moduleCache;
    ContainerMap m_map;                           // empty until it is read
    std::map<std::string, Certificate*> m_certs;  // by file name; a reference each
};
