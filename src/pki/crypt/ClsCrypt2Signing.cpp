// Making CMS signatures.
#include "core/files/FileSys.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/Pkcs7.h"
#include "pki/crypt/ClsCrypt2Ends.h"
#include "pki/crypt/Itida.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

// Takes effect for detached signatures alone. Both signBytes and signFile ask for it, and the two
// have to agree on when it applies.
static const char kItidaOption[] = "CanonicalizeITIDA";

// ---- The signers ----

bool ClsCrypt2::addSigningCert(ClsCert& cert) {
    if (!adoptCert(cert, m_signingCerts)) return false;
    // The holder just appended is the last one, at the size less 1. The list can't be empty here,
    // because adoptCert has succeeded.
    const Certificate& added = *CertificateHolder::getNthCert(m_signingCerts, m_signingCerts.getSize() - 1, m_log);
    XString subject, serial;
    added.getSubjectDN(subject, m_log);
    added.getSerialNumber(serial, m_log);
    m_log.LogDataX("SubjectDN", subject);
    m_log.LogDataX("SerialNumber", serial);
    // A missing private key is logged and doesn't keep the signer out, so success here doesn't
    // mean that signing will work.
    if (!added.hasPrivateKey(m_log)) m_log.LogError("Certificate may not have a private key.");
    return true;
}

bool ClsCrypt2::SetSigningCert(ClsCert& cert) {
    MethodCall call(*this, "SetSigningCert");
    // Emptied before the new certificate is examined. If that fails there is no signer, and sign
    // refuses, so nothing gets signed with the former one.
    m_signingCerts.removeAllObjects();
    return call.ends(addSigningCert(cert));
}

bool ClsCrypt2::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodCall call(*this, "SetSigningCert2");
    m_signingCerts.removeAllObjects();
    // The key is put into the caller's own certificate object and stays there after the call. It
    // has to come first, so that addSigningCert already sees a certificate with its key.
    return call.ends(cert.setPrivateKey(key, m_log) && addSigningCert(cert));
}

bool ClsCrypt2::AddSigningCert(ClsCert& cert) {
    MethodCall call(*this, "AddSigningCert");
    return call.ends(addSigningCert(cert));
}

void ClsCrypt2::ClearSigningCerts() {
    MethodCall call(*this, "ClearSigningCerts");
    m_signingCerts.removeAllObjects();
}

void ClsCrypt2::SetTsaHttpObj(ClsBase& http) {
    MethodCall call(*this, "SetTsaHttpObj");
    setTsaHttpObj(http);
}

// ---- Signatures ----

// A digest that isn't empty stands for the content. Opaque signatures for ICP-Brasil carry no chain.
bool ClsCrypt2::sign(_zvDataSource& content, const DataBuffer& digest, int hashId, bool detached, DataBuffer& out) {
    LogContextExitor context(m_log, detached ? "createDetachedSignature2" : "createOpaqueSignature");
    if (m_signingCerts.getSize() == 0) return failWith(m_log, "No signing certificate(s) has been set.");
    // An opaque signature leaves the chain out when detectUseConstructedOctets is true, even if
    // m_includeCertChain is set. A detached one follows m_includeCertChain alone.
    const Pkcs7::Signing how{hashId, detached, m_signingAlg,
                             m_includeCertChain && (detached || !detectUseConstructedOctets()), true};
    SystemCerts* repository = repositoryOrLog();
    return repository &&
           Pkcs7::createPkcs7Signature(content, digest, how, *this, m_signingCerts, *repository, out, m_log);
}

bool ClsCrypt2::signBytes(const DataBuffer& content, bool detached, DataBuffer& out) {
    _zvMemoryDataSource source;
    // The signature is then over the canonical text and not over the bytes that came in, so
    // whoever verifies it needs the same canonical form. An opaque signature carries its content
    // and is made from the bytes as they are.
    if (detached && cmsOption(kItidaOption)) {
        m_log.LogInfo("Canonicalizing ITIDA input...");
        StringBuffer canonical;
        if (!canonicalizeItida(content, canonical, m_log)) return false;
        m_log.LogDataSize("canonicalizedJson", canonical.getSize());
        // The source takes the text over, because canonical ends with this block and the source is
        // read after it.
        source.takeStringBuffer(canonical);
    } else {
        source.initializeMemSource(reinterpret_cast<const char*>(content.getData2()), content.getSize());
    }
    // The empty digest tells sign to hash the content itself.
    return sign(source, DataBuffer(), m_hashAlgorithm, detached, out);
}

// This and createDetachedSignature2 share the form that run expects of an operation, and differ in
// the flag alone.
bool ClsCrypt2::createOpaqueSignature(const DataBuffer& in, DataBuffer& out) {
    m_log.clearLastJsonData();
    return signBytes(in, false, out);
}

bool ClsCrypt2::createDetachedSignature2(const DataBuffer& in, DataBuffer& out) {
    m_log.clearLastJsonData();
    return signBytes(in, true, out);
}

// Reads, signs and then writes the file. The signature is kept in memory and saved at the end, so
// a failure to sign leaves outPath untouched.
bool ClsCrypt2::signFile(const char* method, bool detached, const XString& inPath, const XString& outPath,
                         ProgressEvent* event) {
    MethodCall call(*this, method);
    m_log.LogDataX(detached ? "inFilename" : "inPath", inPath);
    m_log.LogDataX(detached ? "outFilename" : "outPath", outPath);
    // A detached signature doesn't contain the content, so writing it over the input would lose
    // that. An opaque one does contain it, and may replace its source.
    if (detached && FileSys::isSameFile(inPath.getUtf8(), outPath.getUtf8()))
        return call.ends(failWith(m_log, "The signature would replace what is signed."));
    DataBuffer signature;
    bool ok;
    // Set for the time of the signing and reset below on success and failure alike, so that no
    // pointer to the caller's object stays behind. A return between the two would break that.
    m_progressEvent = event;
    if (detached && cmsOption(kItidaOption)) {
        // The canonical form is made from the whole text, so the file is loaded at once. Otherwise
        // it is read as a stream.
        DataBuffer invoice;
        ok = invoice.loadFileX(inPath, m_log) && signBytes(invoice, true, signature);
    } else {
        // The source goes out of scope before the signature is saved, which matters when an opaque
        // signature is written to the path it was read from.
        _zvFileDataSource file;
        ok = file.openDataSourceFile(inPath, m_log) && sign(file, DataBuffer(), m_hashAlgorithm, detached, signature);
    }
    m_progressEvent = nullptr;
    if (ok) m_log.LogDataUint32("sigSize", signature.getSize());
    return call.ends(ok && signature.saveToFileUtf8(outPath.getUtf8(), &m_log));
}

bool ClsCrypt2::CreateP7M(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return signFile("CreateP7M", false, inPath, outPath, event);
}

bool ClsCrypt2::CreateP7S(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return signFile("CreateP7S", true, inPath, outPath, event);
}

bool ClsCrypt2::CreateDetachedSignature(const XString& inPath, const XString& outPath) {
    return signFile("CreateDetachedSignature", true, inPath, outPath, nullptr);
}

bool ClsCrypt2::SignHashENC(const XString& hash, const XString& hashAlg, const XString& encoding, XString& out,
                            ProgressEvent* event) {
    MethodCall call(*this, "SignHashENC");
    m_log.clearLastJsonData();
    DataBuffer digest, signature;
    // Decoded before out is emptied, since hash and out may be the same string.
    const bool decoded = _clsEncode(encoding).decodeData(hash, digest, m_log);
    out.clear();
    if (!decoded) {
        m_log.LogError("Failed to decode input.");
        m_log.LogDataX("encodedHash", hash);
        m_log.LogDataX("hashEncoding", encoding);
        return call.ends(false);
    }
    // To sign, an empty digest means that the content is to be hashed. It would then sign empty
    // content instead of reporting that the hash is missing.
    if (digest.empty()) return call.ends(failWith(m_log, "Hash to be signed is empty."));
    // There is no content, just its digest, so the source stays empty. The signature is detached
    // for the same reason: nothing is there to be included.
    _zvMemoryDataSource nothing;
    m_progressEvent = event;
    // The algorithm is the one that the caller names for this hash, and m_hashAlgorithm isn't
    // used. An unknown name gives a negative id and stops the call.
    const int hashId = _zvHash::hashId(hashAlg.getUtf8(), m_log);
    const bool ok = hashId >= 0 && sign(nothing, digest, hashId, true, signature);
    m_progressEvent = nullptr;
    return call.ends(deliver(ok, signature, To::encoded(out)));
}

bool ClsCrypt2::CoSign(const ClsBinData& signature, ClsCert& cert, ClsBinData& out) {
    MethodCall call(*this, "CoSign");
    // The signer is held in a list of its own, which owns its holder and frees it on return. The
    // certificates from SetSigningCert and AddSigningCert neither take part nor change.
    ExtPtrArray signers;
    signers.m_ownsObjects = true;
    if (!adoptCert(cert, signers)) return call.ends(failWith(m_log, "Certificate object was empty."));
    Pkcs7::Signing how;
    how.signingAlg = m_signingAlg;
    // Unlike in sign, the chain is left out here whenever detectUseConstructedOctets is true,
    // whatever kind of signature is extended.
    how.includeChain = m_includeCertChain && !detectUseConstructedOctets();
    SystemCerts* repository = repositoryOrLog();
    DataBuffer result;
    const bool ok =
        repository && Pkcs7::coSign(signature.m_data, how, *this, *CertificateHolder::getNthCert(signers, 0, m_log),
                                    *repository, result, m_log);
    // The same object may be given for input and output. Then inPlace is chosen, so that a failure
    // leaves the existing signature in it.
    return call.ends(deliver(ok, result, &out == &signature ? To::inPlace(out.m_data) : To::bytes(out.m_data)));
}

// This method and those that follow differ in where the bytes come from and where the signature
// goes. run gets both ends along with the operation, so a new variant needs no signing code of its
// own.
bool ClsCrypt2::OpaqueSignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* event) {
    return run("OpaqueSignBytes", &ClsCrypt2::createOpaqueSignature, From::bytes(data), To::bytes(out), event);
}

bool ClsCrypt2::OpaqueSignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* event) {
    return run("OpaqueSignBytesENC", &ClsCrypt2::createOpaqueSignature, From::bytes(data), To::encoded(out), event);
}

bool ClsCrypt2::OpaqueSignString(const XString& text, DataBuffer& out, ProgressEvent* event) {
    return run("OpaqueSignString", &ClsCrypt2::createOpaqueSignature, From::text(text), To::bytes(out), event);
}

bool ClsCrypt2::OpaqueSignStringENC(const XString& text, XString& out, ProgressEvent* event) {
    return run("OpaqueSignStringENC", &ClsCrypt2::createOpaqueSignature, From::text(text), To::encoded(out), event);
}

// The signature, which contains the data, replaces them. With inPlace the data are still there if
// signing fails.
bool ClsCrypt2::OpaqueSignBd(ClsBinData& data, ProgressEvent* event) {
    return run("OpaqueSignBd", &ClsCrypt2::createOpaqueSignature, From::bytes(data.m_data), To::inPlace(data.m_data),
               event);
}

// From here on the operation is the detached one, so the result doesn't contain the data and the
// caller has to keep them for verifying.
bool ClsCrypt2::SignBytes(const DataBuffer& data, DataBuffer& out, ProgressEvent* event) {
    return run("SignBytes", &ClsCrypt2::createDetachedSignature2, From::bytes(data), To::bytes(out), event);
}

bool ClsCrypt2::SignBytesENC(const DataBuffer& data, XString& out, ProgressEvent* event) {
    return run("SignBytesENC", &ClsCrypt2::createDetachedSignature2, From::bytes(data), To::encoded(out), event);
}

// What is signed is the text as converted to the Charset property. The same text under another
// charset can give other bytes, and the signature then doesn't fit them.
bool ClsCrypt2::SignString(const XString& text, DataBuffer& out, ProgressEvent* event) {
    return run("SignString", &ClsCrypt2::createDetachedSignature2, From::text(text), To::bytes(out), event);
}

bool ClsCrypt2::SignStringENC(const XString& text, XString& out, ProgressEvent* event) {
    return run("SignStringENC", &ClsCrypt2::createDetachedSignature2, From::text(text), To::encoded(out), event);
}

bool ClsCrypt2::SignSbENC(const ClsStringBuilder& text, XString& out, ProgressEvent* event) {
    return run("SignSbENC", &ClsCrypt2::createDetachedSignature2, From::text(text.m_str), To::encoded(out), event);
}

bool ClsCrypt2::SignBdENC(const ClsBinData& data, XString& out, ProgressEvent* event) {
    return run("SignBdENC", &ClsCrypt2::createDetachedSignature2, From::bytes(data.m_data), To::encoded(out), event);
}
