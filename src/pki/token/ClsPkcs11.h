#pragma once

#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArray.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/XString.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/token/Pkcs11CkInfo.h"

class Certificate;
class ClsCert;
class ExtPtrArraySb;

// A smart card or token behind its vendor's PKCS #11 module: one session, its login, its certificates and their keys.
//
// - Each certificate that was found keeps the object alive until the session is closed.
// - A module is never finalised or unloaded: others in the process may use it.
// - Members that take a log serve the rest of the library. The public ones take the lock too.
class ClsPkcs11 : public ClsBase, public SystemCertsHolder {
  public:
    using Ulong = cryptoki::Ulong;

    ClsPkcs11();
    ~ClsPkcs11() override;
    static ClsPkcs11* createNewCls();

    // ---- The module and the session ----
    void get_SharedLibPath(XString& out);
    void put_SharedLibPath(const XString& path);
    bool Initialize();
    bool Discover(bool onlyTokensPresent, ClsJsonObject& out);
    bool OpenSession(int slotId, bool readWrite);  // -1: the first slot with a token
    bool CloseSession();

    // Makes a bare name a path where the system's own search isn't safe. False when there is no such file.
    static bool locateModule(StringBuffer& path);
    bool loadPkcs11Dll(bool stripDirectory, LogBase& log);
    bool pkcs11_initialize(LogBase& log);
    // With a reader's name, -1 is the token in that reader, if the module tells which one that is.
    bool openSession(int slotId, bool readWrite, LogBase& log, const char* reader = "");
    bool C_CloseSession(LogBase& log);
    bool hasOpenSession() const;
    void setAtr(const XString& atr);  // of the card; for the log

    // ---- PINs. One that is a JSON object has a member for each role: "user", "admin" or "so", and any other name for
    // the PIN that a key asks for at each use. ----
    bool Login(int userType, const XString& pin);
    bool Logout();
    bool SetPin(const XString& oldPin, const XString& newPin);
    bool InitPin(const XString& pin);
    bool InitToken(int slotId, const XString& soPin, const XString& label);

    bool login(int userType, const char* pin, LogBase& log);
    bool C_Login(int userType, const char* pin, bool force, LogBase& log);  // force: also when logged in
    bool C_LoginBinaryPin(int userType, const unsigned char* pin, unsigned int n, LogBase& log);
    bool C_Logout(LogBase& log);
    // Whether the token called the last login's PIN wrong or locked. Each further try brings the card nearer to
    // locking.
    bool pinWasRefused() const;

    // ---- Certificates ----
    int get_NumCerts();
    bool FindAllCerts();
    bool FindCert(const XString& part, const XString& value, ClsCert& out);
    bool GetCert(int index, ClsCert& out);

    bool findCert(const char* part, const char* value, ClsCert& out, LogBase& log);
    // Before a login: whether the token shows certificates of its holder, but not this one. Keeps nothing.
    bool showsOnlyOthers(const char* part, const char* value, LogBase& log);

    // ---- Signing. The signature replaces `out`; that of ECDSA and DSA is r ‖ s. ----
    enum Padding { kBare, kDigestInfo, kPss };  // for RSA; the first two are PKCS #1 v1.5
    struct Signing {
        Padding padding;
        int hashId;              // of _zvHash: what the data is a digest of
        bool retryLogin = true;  // once, when the token has forgotten the login
    };
    // On the token that the certificate came from, after a login with the certificate's PIN if one is needed. When it
    // fails, but not for a refused PIN, the key that Windows holds for the certificate signs.
    static bool signWithCert(const Certificate& cert, const Signing& how, const DataBuffer& data, DataBuffer& out,
                             LogBase& log);
    bool pkcs11_sign(Ulong key, int keyType, int signatureSize, const Signing& how, const DataBuffer& data,
                     DataBuffer& out, LogBase& log);
    bool doesNotSupportRsaPss() const;

    // ---- Which module serves a card. The ATR is in hex; the list owns the paths that it gets. ----
    static bool GetCardDataJson(ClsJsonObject& cards, LogBase& log);
    static bool CardDataLookupAtr(ClsJsonObject& cards, const char* atr, StringBuffer& name, bool& readOnly,
                                  ExtPtrArraySb& paths, LogBase& log);
    static bool staysPluggedIn(ClsJsonObject& cards, const char* atr);  // as keys do, whoever's card is beside them

  private:
    static bool scan(ClsJsonObject& out,
                     LogBase& log);  // for the modules that vendors install; Windows only has a list
    static constexpr Ulong kMaxObjects = 512;
    struct Handles {
        Ulong items[kMaxObjects];
        Ulong count = 0;
    };

    template <typename Operation>
    bool runMethod(const char* name, Operation operation) {
        MethodCall call(*this, name);
        return call.ends(operation());
    }
    // False, with an entry in the log, when the module lacks one of the functions.
    template <typename... Functions>
    bool has(LogBase& log, const Functions&... functions) const {
        return ((functions.call || noFunc(functions.name, log)) && ...);
    }
    bool noFunc(const char* name, LogBase& log) const;
    bool check(Ulong rv, const char* failure, LogBase& log);  // keeps the value, and logs it unless it is success

    bool loadPkcs11Dll_2(LogBase& log);
    void releaseModule(LogBase& log);
    bool readModuleInfo(Pkcs11CkInfo& out, LogBase& log);
    bool getFirstSlotIdWithTokenPresent(const char* reader, Ulong& slot, LogBase& log);
    bool C_OpenSession(Ulong slot, bool readWrite, LogBase& log);
    bool requireSession(LogBase& log);

    bool C_GetInfo(ClsJsonObject& out, LogBase& log);
    bool C_GetSlotsInfo(bool onlyWithTokens, ClsJsonObject& out, LogBase& log);
    bool describeToken(Ulong slot, ClsJsonObject& out, LogBase& log);
    bool describeMechanisms(Ulong slot, ClsJsonObject& out, LogBase& log);

    bool loginWithRoles(int userType, ClsJsonObject& roles, LogBase& log);
    bool loginWithText(int userType, const char* pin, LogBase& log);
    bool sendLogin(int userType, const void* pin, size_t n, LogBase& log);
    void forgetLogin();

    bool findAllCerts(LogBase& log);
    bool findObjects(Ulong objectClass, Ulong typeAttribute, Ulong type, Handles& out, LogBase& log);
    Ulong readAttribute(Ulong object, Ulong type, DataBuffer& out);
    bool readCert(Ulong object, LogBase& log);
    void linkCert(Certificate& cert, LogBase& log);
    void linkCerts(const ExtPtrArray& holders, LogBase& log);
    void refreshCertsAfterLogin(LogBase& log);
    bool cacheRsaPrivateKeys(LogBase& log);
    bool readKeyAttribute(Ulong key, Ulong type, const char* whenAbsent, DataBuffer& out, LogBase& log);
    Ulong findPrivKeyHandle(const Certificate& cert, int& keyType, int& signatureSize, LogBase& log);
    Ulong findRsaKey(const DataBuffer& modulus, const DataBuffer& subject, LogBase& log) const;
    Certificate* findCertWithKey(LogBase& log) const;
    void clearPrivateKeyCaches();
    void clearCertCache(LogBase& log);

    bool loginAndSign(const Certificate& cert, const Signing& how, const DataBuffer& data, DataBuffer& out,
                      LogBase& log);
    bool authenticateForKey(LogBase& log);

    XString m_sharedLibPath;
    XString m_loadedFor;  // the property's value when the module was loaded
    StringBuffer m_loadedLibPath;
    SharedLibrary m_library;
    cryptoki::Functions m_module;
    Pkcs11CkInfo m_moduleInfo;
    bool m_initialized = false;
    Ulong m_hSession = 0;
    Ulong m_lastRv = 0;
    XString m_atr;

    bool m_soLoggedIn = false, m_userLoggedIn = false, m_pinRefused = false;
    XBurnAfterUsing m_userPin, m_contextSpecificPin;  // for cards that ask again at each signature

    ExtPtrArray m_certs;          // of CertificateHolder
    ExtPtrArray m_replacedCerts;  // those of earlier searches, which stay linked until the session is closed
    bool m_certsLoaded = false;
    ExtPtrArray m_rsaKeys;  // of Pkcs11_PrivateKey
    bool m_rsaKeysCached = false;
};
