#pragma once

#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/ClsPrivateKey.h"
#include "support/Certs.h"
#include "support/Hex.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/KeyStorage.h"
#include "windows/crypto/KeyStorageStandIn.h"
#include "zelvane/ZvSettings.h"

using X = Text;
inline std::string file(const std::string& name) { return TempDir::read(TEST_DATA_DIR "/windows/" + name); }

inline Ref<ClsCert> certObject(const std::string& bytes) {
    Ref<ClsCert> cert(ClsCert::createNewCls());
    EXPECT_TRUE(cert->LoadFromBinary(Bytes(bytes)));
    return cert;
}

inline Ref<ClsPrivateKey> keyObject(const std::string& name) {
    Ref<ClsPrivateKey> key(ClsPrivateKey::createNewCls());
    EXPECT_TRUE(key->LoadPem(X(file(name + ".key"))));
    return key;
}

// The system's stores are searched, and are as they were afterwards.
class WindowsFixture : public testing::Test {
  protected:
    WindowsFixture() { ZvSettings::m_autoSearchWinCertStores = true; }
    ~WindowsFixture() override {
        for (const auto& [store, der] : m_installed)
            open(store.c_str())->remove(BerSlice(bytesOf(der), der.size()), log);
        CapiProvider none;
        EXPECT_TRUE(!m_hasContainer || kContainer.acquire(CRYPT_DELETEKEYSET, none));
        EXPECT_EQ(ksp.openHandles, 0);
        ksp = {};
    }

    // Wine lets nobody write to the user's roots.
    CertificateStore::Owner open(const char* name) {
        return CertificateStore::openSystemStore(
            strcmp(name, "ROOT") ? CertificateStore::kCurrentUser : CertificateStore::kLocalMachine, name,
            CertificateStore::kWrite, log);
    }

    // Type 0 is a key storage provider.
    static MsCertificate::Owner context(const std::string& bytes, std::wstring keyName = L"", DWORD type = 0,
                                        std::wstring provider = kSoftware) {
        const std::string der = derOf(parseCert(bytes).get());
        auto cert =
            MsCertificate::adopt(WinCrypt32::CertCreateCertificateContext(X509_ASN_ENCODING, bytesOf(der), der.size()));
        const CRYPT_KEY_PROV_INFO info = {keyName.data(), provider.data(), type, 0, 0, nullptr, AT_KEYEXCHANGE};
        if (cert && !keyName.empty())
            WinCrypt32::CertSetCertificateContextProperty(cert->view().context(), CERT_KEY_PROV_INFO_PROP_ID, 0, &info);
        return cert;
    }

    void install(const char* store, const MsCertificate::Owner& cert) {
        ASSERT_TRUE(cert);
        ASSERT_TRUE(open(store)->add(*cert, CERT_STORE_ADD_REPLACE_EXISTING, log));
        removeLater(store,
                    std::string(reinterpret_cast<const char*>(cert->view().der().data()), cert->view().der().size()));
    }
    void removeLater(const char* store, const std::string& der) { m_installed.emplace_back(store, der); }

    // "rsa" or "ec", in MY; the object that comes back was loaded from the file.
    Ref<ClsCert> installWithCngKey(const std::string& name) {
        keyObject(name)->toPrivateKey(ksp.keys[Win32::toWide(name.c_str())].key);
        install("MY", context(file(name + ".pem"), Win32::toWide(name.c_str())));
        return certObject(file(name + ".pem"));
    }

    // The key of "rsa", which CryptoAPI keeps to itself.
    Ref<ClsCert> installWithCapiKey() {
        const std::string blob = file("private.blob");
        CapiProvider provider;
        kContainer.acquire(CRYPT_DELETEKEYSET, provider);
        m_hasContainer = kContainer.acquire(CRYPT_NEWKEYSET, provider);
        EXPECT_TRUE(m_hasContainer);
        EXPECT_TRUE(CryptImportKey(provider, bytesOf(blob), blob.size(), 0, 0, CapiKey().receive()));
        install("MY", context(file("rsa.pem"), Win32::toWide(kContainer.container.c_str()), PROV_RSA_FULL,
                              MS_ENHANCED_PROV_W));
        return certObject(file("rsa.pem"));
    }

    LogNull log;

  private:
    static constexpr wchar_t kSoftware[] = L"Microsoft Software Key Storage Provider";
    const ContainerAddress kContainer{"Zelvane Held Key Test", MS_ENHANCED_PROV_A};
    bool m_hasContainer = false;
    std::vector<std::pair<std::string, std::string>> m_installed;
};
