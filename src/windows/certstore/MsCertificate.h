#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "core/strings/XString.h"
#include "windows/capi/CryptoSP.h"
#include "windows/certstore/CertView.h"

class Certificate;

// Where a certificate says that its private key is.
struct KeyProvInfo {
    bool isSmartCardOrThirdParty() const;
    void log(LogBase& log) const;

    ContainerAddress address;  // the type is 0 for a key storage provider
    bool silent = false;
    DWORD keySpec = AT_KEYEXCHANGE;
};

// A certificate as CryptoAPI sees it, with the way to its private key. It is the Windows half of a Certificate, whose
// lock covers it, or belongs to whoever found it in a store. What is costly is asked for once.
class MsCertificate {
  public:
    using Owner = std::unique_ptr<MsCertificate>;

    explicit MsCertificate(PCCERT_CONTEXT context) : m_view(context) {}  // takes the reference over
    ~MsCertificate();
    static Owner adopt(PCCERT_CONTEXT context);  // null for null

    // ---- As the half of a Certificate ----
    // The copy in a system store if there is one, since that knows of the key. Lent; null means failure.
    static MsCertificate* of(const Certificate& cert, LogBase& log);
    static MsCertificate* ifBuilt(const Certificate& cert);
    enum KeyAccess { kAvoidKey, kCopyKey };  // the second takes the key of a software provider along, if it may
    // With a count of 0; null for null and for what doesn't parse.
    static Certificate* toCertificate(Owner found, KeyAccess access, LogBase& log);

    const CertView& view() const { return m_view; }

    // ---- Trust ----
    bool hasTrustedRoot(LogBase& log);
    int checkRevoked(LogBase& log) const;  // 1, 0, or -1 when Windows can't tell

    // ---- Where the key is ----
    const KeyProvInfo* keyProvInfo(LogBase& log);  // null when it doesn't say
    bool setKeyName(const std::string& name, LogBase& log);

    // ---- The key. Handles stay this object's, which holds one at a time; 0 means failure. ----
    enum Dialogs { kSilent, kMayAsk };
    bool hasPrivateKey(Dialogs dialogs, LogBase& log);
    bool keyIsCng() const { return m_keySpec == CERT_NCRYPT_KEY_SPEC; }  // of the handle that is held
    DWORD keySpec() const { return m_keySpec; }
    ULONG_PTR acquireCngKey(LogBase& log);
    HCRYPTPROV acquireCapiKey(LogBase& log);  // 0 also while a key of CNG is held
    void releaseKey();
    bool exportPrivateKey(DataBuffer& der, LogBase& log);

    // The provider, opened on the key's container by name. Lent; null means failure.
    CryptoSP* provider(LogBase& log);
    CryptoSP* switchToAesProvider(LogBase& log);  // which knows SHA-2, and shares the containers of the older ones

    // Calls `send` unless the handle has accepted this PIN already, or the card has refused it before.
    enum PinAnswer { kAccepted, kAcceptedBefore, kRefused };
    PinAnswer presentPin(ULONG_PTR handle, const XString& pin, const std::function<bool()>& send);
    void forgetAcceptedPin() { m_pinHandle = 0; }

  private:
    bool acquireKey(DWORD flags);
    ULONG_PTR acquireForUse(DWORD flags, LogBase& log);
    bool exportFromCng(const KeyProvInfo& info, DataBuffer& der, LogBase& log);
    bool exportFromCapi(DataBuffer& der, LogBase& log);

    CertView m_view;
    std::optional<bool> m_hasTrustedRoot;
    bool m_keyProvInfoRead = false;
    std::optional<KeyProvInfo> m_keyProvInfo;

    ULONG_PTR m_key = 0;
    DWORD m_keySpec = 0;
    BOOL m_mustFreeKey = FALSE;
    bool m_keyIsSilent = false;
    bool m_notExportable = false;
    std::unique_ptr<CryptoSP> m_provider;

    ULONG_PTR m_pinHandle = 0;  // the one that has accepted m_acceptedPin
    XBurnAfterUsing m_acceptedPin, m_refusedPin;
};
