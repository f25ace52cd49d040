/*
 * Writes the certificate out as DER, PEM, XML, PKI path or PFX, to memory or to a file, and turns
 * a PEM file into a DER file. The exports of the certificate alone open a Call, test it for a
 * certificate and let that certificate do the encoding, while the PFX ones share exportToPfx. The
 * PEM conversion uses no certificate of the object: it decodes the first block of a file and picks
 * the way of writing by whether the text has a private key.
 */
#include <cstring>

#include "core/codings/ContentCoding.h"
#include "core/files/FileSys.h"
#include "objects/ClsBinData.h"
#include "pki/cert/ClsCertCall.h"

// ---- DER ----

bool ClsCert::exportCertDer(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return certOrLog(log) && m_cert->getDEREncodedCert(out);
}

bool ClsCert::ExportCertDer(DataBuffer& out) {
    const Call cert(*this, "ExportCertDer");
    // Emptied before the certificate is tested, so that a call without one doesn't leave the
    // caller with older bytes.
    out.clear();
    return cert.finish(cert && cert->getDEREncodedCert(out));
}

bool ClsCert::ExportCertDerBd(ClsBinData& out) {
    const Call cert(*this, "ExportCertDerBd");
    const bool ok = cert && cert->getDEREncodedCert(out.m_data);
    if (ok) checkPropagateSmartCardPin(m_log);
    return cert.finish(ok);
}

bool ClsCert::ExportCertDerFile(const XString& path) {
    const Call cert(*this, "ExportCertDERFile");
    return cert && cert->saveCert(path.getUtf8(), m_log);
}

bool ClsCert::SaveToFile(const XString& path) {
    const Call cert(*this, "SaveToFile");
    return cert.finish(cert && cert->saveCert(path.getUtf8(), m_log));
}

// ---- Texts ----

bool ClsCert::GetEncoded(XString& out) {
    const Call cert(*this, "GetEncoded", out);
    StringBuffer& text = out.getUtf8Sb_rw();
    const bool ok = cert && cert->getEncodedCertForPem(text);
    // Either the property or the option is enough. `text` refers to the string inside `out`, so
    // the line breaks go from the caller's result itself.
    if (m_getEncoded_as_singleLine || m_log.hasOption("Base64CertNoCRLF")) text.removeFws();
    return cert.finish(ok);
}

bool ClsCert::ExportCertPem(XString& out) {
    const Call cert(*this, "ExportCertPEM", out);
    return cert && cert->getPem(out.getUtf8Sb_rw());
}

bool ClsCert::ExportCertPemFile(const XString& path) {
    const Call cert(*this, "ExportCertPEMFile");
    StringBuffer pem;
    return cert && cert->getPem(pem) && pem.saveToFileUtf8(path.getUtf8(), &m_log);
}

bool ClsCert::ExportCertXml(XString& out) {
    const Call cert(*this, "ExportCertXml", out);
    return cert.finish(cert && cert->toXml(out));
}

bool ClsCert::X509PKIPathv1(XString& out) {
    const Call cert(*this, "X509PKIPathv1", out);
    return cert && cert->getX509PKIPathv1(out.getUtf8Sb_rw(), m_log);
}

// ---- PFX ----

bool ClsCert::ExportToPfxData(const XString& password, bool includeChain, DataBuffer& out) {
    const Call call(*this, "ExportToPfxData", nullptr);
    return call.finish(exportToPfx(out, password, includeChain, m_log));
}

bool ClsCert::ExportToPfxBd(const XString& password, bool includeChain, ClsBinData& out) {
    const Call call(*this, "ExportToPfxBd", nullptr);
    return call.finish(exportToPfx(out.m_data, password, includeChain, m_log));
}

bool ClsCert::ExportToPfxFile(const XString& path, const XString& password, bool includeChain) {
    const Call call(*this, "ExportToPfxFile", nullptr);
    m_log.LogDataX("pfxFilename", path);
    m_log.LogDataBool("includeCertChain", includeChain);
    DataBuffer pfx;
    // The file is written only after the whole PFX has been built in memory, so a failed export
    // doesn't touch the path.
    return call.finish(exportToPfx(pfx, password, includeChain, m_log) &&
                       FileSys::writePrivateFile(path, pfx.getData2(), pfx.getSize(), &m_log));
}

// ---- Any PEM file ----

static bool decodeFirstBlock(StringBuffer& pem, DataBuffer& der, LogBase& log) {
    pem.trim2();
    // Blanks before the block were trimmed, but other text in front of it is refused.
    if (!pem.beginsWith("---"))
        return failWith(log, "The file doesn't begin with a line such as -----BEGIN CERTIFICATE-----");
    // The searches below look for "\n---" and "\n\n", which CRLF line ends would hide.
    pem.toLF();
    const char* body = pem.findFirstChar('\n');
    if (!body) return failWith(log, "Failed to find base64 content");
    // Header lines are looked for in this block only: a later one may have some.
    const char *end = strstr(body, "\n---"), *colon = strchr(body, ':');
    // Base64 has no colon, so one before the end line means headers, such as "Proc-Type:
    // 4,ENCRYPTED", and the content starts after the blank line that closes them. Without an end
    // line, any colon counts.
    if (colon && (!end || colon < end)) {
        body = strstr(body, "\n\n");
        if (!body) return failWith(log, "Failed to find base64 content after header");
    }
    // Decoding stops at the first dash, which is where the end line starts, or at the end of the
    // text. Content that decodes to nothing is a failure too.
    return (ContentCoding::decodeBase64ToDb(body, static_cast<unsigned int>(strcspn(body, "-")), der) &&
            !der.empty()) ||
           failWith(log, "Failed to find base64 content");
}

bool ClsCert::PemFileToDerFile(const XString& inPath, const XString& outPath) {
    const Call call(*this, "PemFileToDerFile", nullptr);
    StringBuffer pem;
    DataBuffer der;
    // The file may hold a private key, so both buffers are marked before anything is read into
    // them.
    pem.setSecureBuf(true);
    der.m_secure = true;
    if (!pem.loadFromFile(inPath, &m_log)) return false;
    if (!decodeFirstBlock(pem, der, m_log)) {
        m_log.LogDataX("failedPath", inPath);
        return false;
    }
    // Matches "RSA PRIVATE KEY-----" as well as "PRIVATE KEY-----". The whole text is searched, so
    // a key in a later block also leads to writePrivateFile, though only the first block is
    // written.
    const auto write = pem.containsSubstring("PRIVATE KEY-") ? FileSys::writePrivateFile : FileSys::writeFileX;
    return write(outPath, der.getData2(), der.getSize(), &m_log);
}
