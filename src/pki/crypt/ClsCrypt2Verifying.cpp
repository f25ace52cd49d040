// Verifying CMS signatures, and who made them.
#include "asn1/BerSlice.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/time/ZelvaneSysTime.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cms/Pkcs7.h"
#include "pki/crypt/ClsCrypt2Ends.h"
#include "pki/system/SystemMessages.h"
#include "pki/x509/Certificate.h"

// First of all, so that a call which fails early doesn't leave the signers of the one before.
void ClsCrypt2::forgetVerification() {
    m_log.clearLastJsonData();
    clearLastSigningCertInfo(m_log);
}

bool ClsCrypt2::loadSignature(const DataBuffer& der, Pkcs7& message, bool* bySystem) {
    SystemCerts* repository = repositoryOrLog();
    if (!repository) return false;
    bool isGost = false;
    const bool loaded = message.loadPkcs7Der(der, nullptr, Pkcs7::kSignedData, isGost, repository, m_log);
    if (bySystem && (*bySystem = SystemMessages::takesVerifying(isGost, m_log))) return false;
    if (loaded) return true;
    if (!isGost) m_log.LogError("Failed to create PKCS7 from DER.");
    return false;
}

// The signature itself, which a file may have in base64 or in PEM.
static const DataBuffer& derOfFile(const DataBuffer& file, DataBuffer& decoded, LogBase& log) {
    constexpr unsigned int kBytesThatTell = 20000;
    StringBuffer text;
    if (!file.is7bit(kBytesThatTell) || !text.append(file)) return file;
    log.LogInfo("The file contains only 7bit bytes, perhaps this is Base64 encoded data?");
    dropPemArmour(text);
    decoded.appendEncoded(text.getString(), "base64");
    return decoded.firstByte() == BerSlice::kSequence ? decoded : file;
}

// ---- Opaque signatures ----

ClsCrypt2::Verdict ClsCrypt2::verifyOpaqueSignature(const DataBuffer& signature, DataBuffer& content) {
    LogContextExitor context(m_log, "verifyOpaqueSignature");
    if (signature.empty()) {
        m_log.LogError("No input data to verify");
        return Verdict::kUnreadable;
    }
    Pkcs7 message;
    DataBuffer decoded;
    const DataBuffer& der = derOfFile(signature, decoded, m_log);
    if (bool bySystem = false; !loadSignature(der, message, &bySystem)) {
        const bool valid = bySystem && SystemMessages::verifyOpaque(der, content, signersFoundElsewhere(), m_log);
        return valid ? Verdict::kValid : Verdict::kUnreadable;
    }
    const bool valid = message.verifyOwnContent(*this, *getSystemCertsPtr(), m_log);
    setLastSigningCertInfo(message, m_log);
    if (!message.takeOriginalData(content)) return Verdict::kUnreadable;
    return valid ? Verdict::kValid : Verdict::kInvalid;
}

bool ClsCrypt2::givesContent(Verdict verdict) const {
    return verdict == Verdict::kValid || (verdict == Verdict::kInvalid && m_log.hasOption("CMS_ALWAYS_EXTRACT"));
}

bool ClsCrypt2::verifyOpaque(const char* method, const From& signature, const To& to) {
    MethodCall call(*this, method);
    forgetVerification();
    DataBuffer converted, content;
    const DataBuffer* bytes = read(signature, converted);
    const Verdict verdict = bytes ? verifyOpaqueSignature(*bytes, content) : Verdict::kUnreadable;
    if (to.form == To::kText && signature.form == From::kBytes) cutAtZeroCharacter(m_charset.getCodePage(), content);
    if (verdict != Verdict::kValid) m_log.LogInfo("Failed to verify opaque signature.");  // the cause is in the log
    // As bytes the content also comes with a bad signature: callers show such a message, and go by the result.
    return call.ends(deliver(to.form == To::kBytes || givesContent(verdict), content, to) &&
                     verdict == Verdict::kValid);
}

bool ClsCrypt2::OpaqueVerifyBytes(const DataBuffer& signature, DataBuffer& out) {
    return verifyOpaque("OpaqueVerifyBytes", From::bytes(signature), To::bytes(out));
}

bool ClsCrypt2::OpaqueVerifyBytesENC(const XString& signature, DataBuffer& out) {
    return verifyOpaque("OpaqueVerifyBytesENC", From::armoured(signature), To::bytes(out));
}

bool ClsCrypt2::OpaqueVerifyString(const DataBuffer& signature, XString& out) {
    return verifyOpaque("OpaqueVerifyString", From::bytes(signature), To::text(out));
}

bool ClsCrypt2::OpaqueVerifyStringENC(const XString& signature, XString& out) {
    return verifyOpaque("OpaqueVerifyStringENC", From::armoured(signature), To::text(out));
}

bool ClsCrypt2::OpaqueVerifyBd(ClsBinData& data) {
    return verifyOpaque("OpaqueVerifyBd", From::bytes(data.m_data), To::inPlace(data.m_data));
}

bool ClsCrypt2::VerifyP7M(const XString& inPath, const XString& outPath) {
    MethodCall call(*this, "VerifyP7M");
    m_log.LogDataX("path", inPath);
    forgetVerification();
    DataBuffer signature, content;
    if (!signature.loadFileX(inPath, m_log)) return call.ends(false);
    const Verdict verdict = verifyOpaqueSignature(signature, content);
    const bool isSaved = givesContent(verdict) && content.saveToFileUtf8(outPath.getUtf8(), &m_log);
    return verdict == Verdict::kValid ? call.ends(isSaved) : call.endsFile(inPath, false);
}

// ---- Detached signatures ----

bool ClsCrypt2::verifySignature2(_zvDataSource& content, const DataBuffer& signature) {
    if (signature.empty()) return failWith(m_log, "Signature is empty");
    Pkcs7 message;
    if (bool bySystem = false; !loadSignature(signature, message, &bySystem))
        return bySystem && SystemMessages::verifyDetached(signature, content, signersFoundElsewhere(), m_log);
    const bool valid = message.verifyDetachedSignature(content, *this, *getSystemCertsPtr(), m_log);
    setLastSigningCertInfo(message, m_log);
    return valid;
}

bool ClsCrypt2::verifyDetached(const char* method, const From& content, const From& signature) {
    MethodCall call(*this, method);
    forgetVerification();
    DataBuffer convertedContent, convertedSignature;
    const DataBuffer* data = read(content, convertedContent);
    const DataBuffer* der = data ? read(signature, convertedSignature) : nullptr;
    if (!der) return call.ends(false);
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data->getData2()), data->getSize());
    return call.ends(verifySignature2(source, *der));
}

bool ClsCrypt2::VerifyBytes(const DataBuffer& data, const DataBuffer& signature) {
    return verifyDetached("VerifyBytes", From::bytes(data), From::bytes(signature));
}

bool ClsCrypt2::VerifyBytesENC(const DataBuffer& data, const XString& signature) {
    return verifyDetached("VerifyBytesENC", From::bytes(data), From::encoded(signature));
}

bool ClsCrypt2::VerifyString(const XString& text, const DataBuffer& signature) {
    return verifyDetached("VerifyString", From::signedText(text), From::bytes(signature));
}

bool ClsCrypt2::VerifyStringENC(const XString& text, const XString& signature) {
    return verifyDetached("VerifyStringENC", From::signedText(text), From::encoded(signature));
}

bool ClsCrypt2::VerifySbENC(const ClsStringBuilder& text, const XString& signature) {
    return verifyDetached("VerifySbENC", From::signedText(text.m_str), From::encoded(signature));
}

bool ClsCrypt2::VerifyBdENC(const ClsBinData& data, const XString& signature) {
    return verifyDetached("VerifyBdENC", From::bytes(data.m_data), From::encoded(signature));
}

bool ClsCrypt2::verifyFile(const char* method, const XString& path, const XString& signaturePath) {
    MethodCall call(*this, method);
    m_log.LogDataX("path", path);
    m_log.LogDataX("signaturePath", signaturePath);
    forgetVerification();
    DataBuffer signature, decoded;
    _zvFileDataSource content;
    if (!signature.loadFileX(signaturePath, m_log) || !content.openDataSourceFile(path, m_log)) return call.ends(false);
    return call.endsFile(signaturePath, verifySignature2(content, derOfFile(signature, decoded, m_log)));
}

bool ClsCrypt2::VerifyDetachedSignature(const XString& path, const XString& signaturePath) {
    return verifyFile("VerifyDetachedSignature", path, signaturePath);
}

bool ClsCrypt2::VerifyP7S(const XString& path, const XString& signaturePath) {
    return verifyFile("VerifyP7S", path, signaturePath);
}

// ---- The signers ----

ClsCert* ClsCrypt2::newSignerCert(const char* method, int index) {
    MethodCall call(*this, method);
    return call.ends(sharingRepository(getSignerCert(index, m_log)));
}

ClsCertChain* ClsCrypt2::GetSignerCertChain(int index) {
    MethodCall call(*this, "GetSignerCertChain");
    SystemCerts* repository = repositoryOrLog();
    return call.ends(repository ? getSignerCertChain(index, *repository, m_log) : nullptr);
}

void ClsCrypt2::get_LastCertSubject(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    if (const Certificate* signer = getSignerCertificate(0, m_log)) signer->getSubjectDN_noTags(out, m_log);
}

bool ClsCrypt2::HasSignatureSigningTime(int index) {
    MethodCall call(*this, "HasSignatureSigningTime");
    return hasSignatureSigningTime(index, m_log);
}

bool ClsCrypt2::GetSignatureSigningTime(int index, ZelvaneSysTime& out) {
    MethodCall call(*this, "GetSignatureSigningTime");
    return call.ends(getSignatureSigningTime(index, out, m_log));
}

bool ClsCrypt2::GetSignatureSigningTimeStr(int index, XString& out) {
    MethodCall call(*this, "GetSignatureSigningTimeStr");
    out.clear();
    ZelvaneSysTime time;
    const bool known = getSignatureSigningTime(index, time, m_log);
    if (known) time.getRfc822StringX(out);
    return call.ends(known);
}

bool ClsCrypt2::GetSignedAttributes(int index, const ClsBinData& signature, ClsStringBuilder& out) {
    MethodCall call(*this, "GetSignedAttributes");
    return call.ends(getSignedAttributes(index, signature, out, m_log));
}

bool ClsCrypt2::Pkcs7ExtractDigest(int index, const XString& signature, XString& out) {
    MethodCall call(*this, "Pkcs7ExtractDigest");
    DataBuffer der, value;
    Pkcs7 message;
    const bool ok = read(From::encoded(signature), der) && loadSignature(der, message) &&
                    message.getSignerSignature(index, value) && !value.empty();
    return call.ends(deliver(ok, value, To::encoded(out)));
}
