#include "asn1/Asn1Build.h"
#include "core/base/ClsRef.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_SignedData.h"
#include "pki/system/SystemMessages.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/HeldKey.h"

namespace SystemMessages {
namespace {

using WinCrypt32::kEncoding;

bool readAll(_zvDataSource& source, DataBuffer& out, LogBase& log) {
    OutputDataBuffer sink(&out);
    long long copied = 0;
    return source.copyToOutputPM(sink, copied, nullptr, log);
}

// Takes the context over; null is ignored.
void appendCert(PCCERT_CONTEXT context, ExtPtrArray& holders) {
    LogNull quiet;
    const auto cert = ClsRef<Certificate>::sharing(
        MsCertificate::toCertificate(MsCertificate::adopt(context), MsCertificate::kAvoidKey, quiet));
    if (cert) CertificateHolder::appendNewCertHolder(cert.get(), holders, quiet);
}

// ---- Verifying ----

// Not every system compares the digest that a signer has signed with that of the content. One under a hash that only
// the system knows is left to it.
bool digestsMatch(const SignedDataParts& parts, const DataBuffer& content, LogBase& log) {
    for (const BerSlice& element : parts.signerInfos) {
        SignerInfo signer;
        if (!signer.load(element, log)) return false;
        const int hashId = _zvHash::oidToHashAlg(signer.m_digestAlgOid);
        if (!hashId || !signer.m_signedAttrs) continue;
        DataBuffer digest;
        _zvHash::doHash(content.getData2(), content.getSize(), hashId, digest);
        if (!signer.hasOneDigest() || !signer.m_messageDigest.equals(digest))
            return failWith(log, "A signer's message digest is not that of the content.");
    }
    return true;
}

bool readSignedData(const DataBuffer& message, SignedDataParts& parts, LogBase& log) {
    BerSlice signedData;
    return Pkcs7::readContentInfo(BerSlice(message), signedData, log) == Pkcs7::kSignedData &&
           parts.read(signedData, log);
}

// verify(parameters, index, &signer) checks one signer. Only running out of them is a good end.
template <typename Verify>
bool verifyAllSigners(ExtPtrArray& signers, LogBase& log, Verify verify) {
    CRYPT_VERIFY_MESSAGE_PARA parameters = {};
    parameters.cbSize = offsetof(CRYPT_VERIFY_MESSAGE_PARA, pvGetArg) + sizeof(void*);
    parameters.dwMsgAndCertEncodingType = kEncoding;
    constexpr DWORD kMostSigners = 100;  // each costs a walk through the whole message
    for (DWORD index = 0; index < kMostSigners && WinCrypt32::dll.load(log); ++index) {
        log.LogDataUint32("signerIndex", index);
        PCCERT_CONTEXT signer = nullptr;
        const bool verified = verify(&parameters, index, &signer);
        const bool isPastTheLast = !verified && index > 0 && GetLastError() == DWORD(CRYPT_E_NO_SIGNER);
        if (!verified && !isPastTheLast) failWithOsError(log, "Failed to verify signature;");
        appendCert(signer, signers);
        if (isPastTheLast) log.LogInfo("No more signers...");
        if (!verified) return isPastTheLast;
        log.LogInfo("Signature verified (2)");
    }
    return false;
}

// ---- Encrypting ----

// The content's cipher as CryptEncryptMessage takes it.
class ContentCipher {
  public:
    bool describe(const CryptoAlg& cipher, CRYPT_ENCRYPT_MESSAGE_PARA& message, LogBase& log) {
        if (!cipher.algId) return failWith(log, "No encryption algorithms available.");
        log.LogData("alg_name", cipher.name.c_str());
        log.LogDataLong("alg_bits", cipher.numBits);
        const char* oid = cipher.cipherOid();
        if (!oid) return failWith(log, "Unsupported encryption algorithm.");
        log.LogData("encryptOid", oid);
        constexpr BYTE kZeros[11] = {};  // an initialisation vector, or a salt: the key is used once
        if (!strcmp(oid, szOID_RSA_RC4)) {
            message.pvEncryptionAuxInfo = &m_rc4;
            if (!encodeAndRelease(Asn1::newOctetString(kZeros, 11), m_parameters, log)) return false;
        } else if (!strcmp(oid, szOID_RSA_RC2CBC)) {
            int version = CRYPT_RC2_40BIT_VERSION;
            if (cipher.numBits == 56) version = CRYPT_RC2_56BIT_VERSION;
            if (cipher.numBits == 64) version = CRYPT_RC2_64BIT_VERSION;
            if (cipher.numBits == 128) version = CRYPT_RC2_128BIT_VERSION;
            Asn1* const parameters = sequenceOf({Asn1::newInteger(version), Asn1::newOctetString(kZeros, 8)});
            if (!encodeAndRelease(parameters, m_parameters, log)) return false;
        }
        message.ContentEncryptionAlgorithm = {const_cast<char*>(oid),
                                              {m_parameters.getSize(), const_cast<BYTE*>(m_parameters.getData2())}};
        return true;
    }

  private:
    DataBuffer m_parameters;
    CMSG_RC4_AUX_INFO m_rc4 = {sizeof(CMSG_RC4_AUX_INFO), 88};
};

std::unique_ptr<CryptoSP> providerOf(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(&cert);
    MsCertificate* half = MsCertificate::of(cert, log);
    const KeyProvInfo* info = half ? half->keyProvInfo(log) : nullptr;
    return info ? CryptoSP::acquire(info->address, CryptoSP::kVerifyOnly, log) : nullptr;
}

// ---- Decrypting ----

bool decryptMessage(const DataBuffer& der, DataBuffer& out, ExtPtrArray& recipients, LogBase& log) {
    LogContextExitor context(log, "msDecryptInner");
    std::vector<CertificateStore::Owner> stores;
    std::vector<HCERTSTORE> handles;
    for (const auto location : {CertificateStore::kCurrentUser, CertificateStore::kLocalMachine}) {
        stores.push_back(CertificateStore::openSystemStore(location, "MY", CertificateStore::kRead, log));
        if (stores.back()) handles.push_back(stores.back()->handle());
    }
    if (handles.empty()) return failWith(log, "Failed to open Windows certificate stores.");
    CRYPT_DECRYPT_MESSAGE_PARA parameters = {sizeof parameters, kEncoding, DWORD(handles.size()), handles.data()};
    PCCERT_CONTEXT recipient = nullptr;
    DWORD size = der.getSize();  // the content is shorter
    if (!out.ensureBuffer(size)) return false;
    if (!WinCrypt32::CryptDecryptMessage(&parameters, der.getData2(), der.getSize(), out.getData2(), &size, &recipient))
        return failWith(log, "cryptoAPI decrypt failed (2)");  // why would tell the sender about his block's padding
    out.setDataSize_CAUTION(size);
    appendCert(recipient, recipients);
    return true;
}

// For the first recipient, with the provider that his certificate in the user's store names.
bool decryptStepByStep(const DataBuffer& der, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "msDecryptInnerAlt");
    CapiProvider provider;  // it outlives the message
    const std::unique_ptr<void, void (*)(HCRYPTMSG)> message(
        WinCrypt32::CryptMsgOpenToDecode(kEncoding, 0, 0, 0, nullptr, nullptr),
        [](HCRYPTMSG handle) { WinCrypt32::CryptMsgClose(handle); });
    auto fetch = [&message](DWORD parameter, DataBuffer& value) {
        return fetchSized(value, [&](BYTE* to, DWORD* size) {
            return WinCrypt32::CryptMsgGetParam(message.get(), parameter, 0, to, size);
        });
    };
    if (!message || !WinCrypt32::CryptMsgUpdate(message.get(), der.getData2(), der.getSize(), TRUE))
        return failWithOsError(log, "CryptMsgOpenToDecode failed.");
    DataBuffer id;
    if (!fetch(CMSG_RECIPIENT_INFO_PARAM, id) || id.getSize() < sizeof(CERT_INFO))
        return failWithOsError(log, "CryptMsgGetParam CMSG_RECIPIENT_INFO_PARAM failed.");
    const auto store =
        CertificateStore::openSystemStore(CertificateStore::kCurrentUser, "MY", CertificateStore::kRead, log);
    if (!store) return failWith(log, "Failed to open current-user cert store.");
    const auto cert = MsCertificate::adopt(WinCrypt32::CertGetSubjectCertificateFromStore(
        store->handle(), kEncoding, reinterpret_cast<CERT_INFO*>(id.getData2())));
    if (!cert) return failWithOsError(log, "CertGetSubjectCertificateFromStore failed.");
    const KeyProvInfo* info = cert->keyProvInfo(log);
    if (!info) return failWith(log, "CertGetCertificateContextProperty failed.");
    if (!info->address.acquire(info->silent ? CRYPT_SILENT : 0, provider))
        return failWithOsError(log, "CryptAcquireContext failed.");
    CMSG_CTRL_DECRYPT_PARA parameters = {sizeof parameters, {provider}, info->keySpec, 0};
    return (WinCrypt32::CryptMsgControl(message.get(), 0, CMSG_CTRL_DECRYPT, &parameters) &&
            fetch(CMSG_CONTENT_PARAM, out)) ||
           failWith(log, "CryptMsgControl failed.");
}

}  // namespace

bool takesVerifying(bool isGost, const LogBase& log) { return isGost || log.hasOption("MsLegacyVerify"); }

bool verifyOpaque(const DataBuffer& message, DataBuffer& content, ExtPtrArray& signers, LogBase& log) {
    LogContextExitor context(log, "msLegacyVerifySignature");
    content.clear();
    if (message.empty()) return failWith(log, "input message is empty.");
    SignedDataParts parts;
    DataBuffer octets, given;
    if (!readSignedData(message, parts, log) || !parts.getContent(octets)) return false;
    DWORD contentSize = 0;
    auto verify = [&](CRYPT_VERIFY_MESSAGE_PARA* parameters, DWORD index, PCCERT_CONTEXT* signer) {
        DWORD size = message.getSize();  // the content is shorter
        const bool verified = WinCrypt32::CryptVerifyMessageSignature(
            parameters, index, message.getData2(), message.getSize(), given.getData2(), &size, signer);
        if (verified) contentSize = size;
        return verified;
    };
    if (!given.ensureBuffer(message.getSize()) || !verifyAllSigners(signers, log, verify)) return false;
    given.setDataSize_CAUTION(contentSize);
    // What isn't plain data comes with its header.
    if (!given.equals(octets) && !BerSlice(given).contentEquals(octets.getDataSafe4(), octets.getSize()))
        return failWith(log, "The verified content is not that of the message.");
    if (!digestsMatch(parts, octets, log)) return false;
    content.takeData(octets);
    log.LogInfo("Opaque signature verified.");
    return true;
}

bool verifyDetached(const DataBuffer& signature, _zvDataSource& source, ExtPtrArray& signers, LogBase& log) {
    LogContextExitor context(log, "msLegacyVerifyDetachedSignature");
    DataBuffer content;
    if (!readAll(source, content, log)) return false;
    if (content.empty()) return failWith(log, "length of signed data is 0");
    if (signature.empty()) return failWith(log, "signature is empty");
    const BYTE* data = content.getData2();
    DWORD size = content.getSize();
    auto verify = [&](CRYPT_VERIFY_MESSAGE_PARA* parameters, DWORD index, PCCERT_CONTEXT* signer) {
        return WinCrypt32::CryptVerifyDetachedMessageSignature(parameters, index, signature.getData2(),
                                                               signature.getSize(), 1, &data, &size, signer);
    };
    SignedDataParts parts;
    return readSignedData(signature, parts, log) && verifyAllSigners(signers, log, verify) &&
           digestsMatch(parts, content, log);
}

bool takesEncrypting(const LogBase& log) { return log.hasOption("MsLegacyEncrypt"); }

bool encrypt(_zvDataSource& source, const ExtPtrArray& recipients, DataBuffer& out, LogBase& log) {
    log.LogInfo("Using MS Crypto API for encryption...");
    LogContextExitor context(log, "msLegacyEncrypt");
    DataBuffer content;
    if (!readAll(source, content, log)) return false;
    if (content.empty()) return failWith(log, "Nothing to encrypt, data size is zero");
    if (!recipients.getSize()) return failWith(log, "Must encrypt with at least one certificate.");
    log.LogDataLong("numCerts", recipients.getSize());
    std::vector<PCCERT_CONTEXT> contexts;
    for (int i = 0; i < recipients.getSize(); ++i) {
        const Certificate* cert = CertificateHolder::getNthCert(recipients, i, log);
        const MsCertificate* half = cert ? MsCertificate::of(*cert, log) : nullptr;
        if (!half) return failWith(log, "Internal error with certificate array.");
        log.LogData("certSubjectDN", half->view().subjectText().c_str());
        contexts.push_back(half->view().context());
    }
    const std::unique_ptr<CryptoSP> provider = providerOf(*CertificateHolder::getNthCert(recipients, 0, log), log);
    if (!provider) return failWith(log, "Unable to get the certificate's storage provider (CSP)");
    CRYPT_ENCRYPT_MESSAGE_PARA parameters = {sizeof parameters, kEncoding, provider->handle(), {}, nullptr, 0, 0};
    ContentCipher cipher;
    auto run = [&](BYTE* to, DWORD* size) {
        return WinCrypt32::CryptEncryptMessage(&parameters, DWORD(contexts.size()), contexts.data(), content.getData2(),
                                               content.getSize(), to, size);
    };
    return cipher.describe(provider->strongestCipher(), parameters, log) &&
           (fetchSized(out, run) || failWithOsError(log));
}

bool decrypt(Pkcs7& envelope, const DataBuffer& der, SystemCerts& repository, const Certificate* given, DataBuffer& out,
             ExtPtrArray& recipients, LogBase& log) {
    log.LogInfo("Decrypting using CNG or CryptoAPI to avoid private key export");
    if (given) {
        LogNull quiet(log);
        if (HeldKey(*given, quiet).checkPin() == HeldKey::kRefused && given->getSmartCardNoDialog())
            return failWith(log, "Incorrect Smartcard PIN");
    }
    CertificateHolder* used = nullptr;
    const bool opened = envelope.decryptNonExportable(repository, out, &used, log);
    if (used) {  // a key that has had its try is not asked again
        if (!opened || !recipients.appendPtr(used)) delete used;
        return opened;
    }
    LogContextExitor context(log, "msDecrypt");
    return decryptMessage(der, out, recipients, log) || decryptStepByStep(der, out, log);
}

}  // namespace SystemMessages
