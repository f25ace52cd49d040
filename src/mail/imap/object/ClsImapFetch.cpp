// Fetching one message, and the certificates that S/MIME is unwrapped with.

#include "mail/email/object/ClsEmail.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ImapFields.h"
#include "mime/entity/MessageText.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cert/ClsCert.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"

// Costs a command, so only when somebody watches.
bool ClsImap::expectSizeOf(Call& call, const std::vector<std::string>& sets, bool isUid) {
    if (!call.isWatched()) return true;
    uint64_t total = 0;
    for (const std::string& set : sets) {
        if (!call.heard(m_imap.fetch(set, isUid, "RFC822.SIZE", call.io)))
            return failWith(call.log, "Failed to get size for progress monitoring");
        for (const ImapMsgSummary& summary : parseMultipleSummaries(call.response, call.log))
            total += summary.totalSize;
    }
    call.log.LogDataInt64("totalSize", static_cast<int64_t>(total));
    call.expect(static_cast<int64_t>(total));
    return true;
}

// ---- All of it ----

ClsEmail* ClsImap::makeEmail(Call& call, ImapMessageRef message, const ImapMsgSummary& structure,
                             const ImapMsgSummary& facts, DataBuffer& mime) {
    ClsRef<ClsEmail> email(getSystemCertsPtr() ? ClsEmail::createFromMime(mime, *getSystemCertsPtr(), call.log)
                                               : nullptr);
    if (!email) {
        call.log.LogError("Failed to load MIME");
        return nullptr;
    }
    ImapFields fields;
    fields.add("internaldate", facts.internalDate);
    fields.addId(message, m_mailboxId);
    fields.addFlags(facts.flags);
    if (facts.totalSize > 0) fields.add("totalSize", std::to_string(facts.totalSize));
    if (structure.hasStructure && !structure.structureIsBroken) fields.addAttachments(structure.attachments);
    email->get_email2_careful()->setPrivateFields(fields.asText(false).c_str());
    email->checkFixAltRelatedNesting(call.log);
    email->checkFixRelMixNesting(call.log);
    return email.release();
}

ClsEmail* ClsImap::FetchSingle(int id, bool isUid, ProgressEvent* event) {
    Call call(*this, "FetchSingle", event);
    const ImapMessageRef message = call.logged(id, isUid);
    ImapMsgSummary structure, facts;
    DataBuffer mime;
    const bool ok = call.isValid(message) && expectSizeOf(call, {rangeText(id, 1)}, isUid) &&
                    call.heard(m_imap.fetchComplete_u(message, structure, facts, mime, call.io));
    return call.finish(ClsRef<ClsEmail>(ok ? makeEmail(call, message, structure, facts, mime) : nullptr));
}

bool ClsImap::fetchSingleToDb_u(Call& call, ImapMessageRef message, DataBuffer& out) {
    out.clear();
    ImapMsgSummary structure, facts;
    return call.isValid(message) && expectSizeOf(call, {std::to_string(message.id)}, message.isUid) &&
           call.heard(m_imap.fetchComplete_u(message, structure, facts, out, call.io));
}

bool ClsImap::FetchSingleBd(int id, bool isUid, ClsBinData& out, ProgressEvent* event) {
    Call call(*this, "FetchSingleBd", event);
    return call.finish(fetchSingleToDb_u(call, call.logged(id, isUid), out.m_data));
}

static bool takeMessageText(DataBuffer& mime, XString& out) {
    mime.replaceChar(0, ' ');  // a zero would end the text
    return mime.empty() || (messageToText(mime) && out.takeFromUtf8Db(mime));
}

bool ClsImap::fetchSingleAsMime_u(Call& call, ImapMessageRef message, XString& out) {
    out.clear();
    DataBuffer mime;
    if (!fetchSingleToDb_u(call, message, mime)) return false;
    return takeMessageText(mime, out);
}

bool ClsImap::FetchSingleAsMime(int id, bool isUid, XString& out, ProgressEvent* event) {
    Call call(*this, "FetchSingleAsMime", event);
    return call.finish(fetchSingleAsMime_u(call, call.logged(id, isUid), out));
}

bool ClsImap::FetchSingleAsMimeSb(int id, bool isUid, ClsStringBuilder& out, ProgressEvent* event) {
    Call call(*this, "FetchSingleAsMimeSb", event);
    return call.finish(fetchSingleAsMime_u(call, call.logged(id, isUid), out.m_str));
}

// ---- Its header ----

bool ClsImap::fetchSummary_u(Call& call, ImapMessageRef message, ImapMsgSummary& summary) {
    if (!call.isValid(message)) return false;
    if (call.heard(m_imap.fetchMsgSummary_u(message, kHeaderItems, summary, call.io))) return true;
    if (call.response.hasStatus("NO") || call.response.hasStatus("BAD"))
        call.log.LogError("Failed to fetch email summary");
    call.explainLastResponse("imapFetchSummaryResponse");
    call.log.LogError("parseSummary failed.");
    return failWith(call.log, "fetchSummary failed.");
}

ClsEmail* ClsImap::FetchSingleHeader(int id, bool isUid, ProgressEvent* event) {
    Call call(*this, "FetchSingleHeader", event);
    const ImapMessageRef message = call.logged(id, isUid);
    ImapMsgSummary summary;
    ClsRef<ClsEmail> email(ClsEmail::createNewCls());
    if (!email || !getSystemCertsPtr() || !fetchSummary_u(call, message, summary))
        return call.finish(std::move(email), false);

    ImapFields fields;
    fields.addId(summary.hasUid ? ImapMessageRef{summary.uid, true} : message, m_mailboxId);
    fields.addFlags(summary.flags);
    fields.add("totalSize", std::to_string(summary.totalSize));
    fields.addAttachments(summary.attachments);
    StringBuffer header;
    const bool ok = mimetext::appendExactly(header, summary.header) &&
                    email->setFromMimeText(header, true, *getSystemCertsPtr(), false, call.log);
    email->get_email2_careful()->setPrivateFields(fields.asText(true).c_str());
    return call.finish(std::move(email), ok);
}

bool ClsImap::FetchSingleHeaderAsMime(int id, bool isUid, XString& out, ProgressEvent* event) {
    Call call(*this, "FetchSingleHeaderAsMime", event);
    out.clear();
    ImapMsgSummary summary;
    if (!fetchSummary_u(call, call.logged(id, isUid), summary)) return call.finish(false);
    DataBuffer header;
    return call.finish(header.append(summary.header.data(), static_cast<unsigned int>(summary.header.size())) &&
                       takeMessageText(header, out));
}

// ---- Certificates ----

bool ClsImap::UseCertVault(ClsXmlCertVault& vault) {
    Call call(*this, "UseCertVault");
    CertMgr* const contents = vault.getCertMgr();
    return call.finish(addVault(contents, call.log));
}

bool ClsImap::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
    Call call(*this, "AddPfxSourceData");
    return call.finish(addPfx(pfx, password, call.log));
}

bool ClsImap::AddPfxSourceFile(const XString& path, const XString& password) {
    Call call(*this, "AddPfxSourceFile");
    call.log.LogDataX("path", path);
    DataBuffer pfx;
    pfx.m_secure = true;
    return call.finish(pfx.loadFileX(path, call.log) && addPfx(pfx, password, call.log));
}

bool ClsImap::SetDecryptCert(ClsCert& cert) {
    Call call(*this, "SetDecryptCert");
    return call.finish(addDecryptCert(cert, nullptr, call.log));
}

bool ClsImap::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& key) {
    Call call(*this, "SetDecryptCert2");
    return call.finish(addDecryptCert(cert, &key, call.log));
}

bool ClsImap::addDecryptCert(ClsCert& cert, ClsPrivateKey* key, LogBase& log) {
    CritSecExitor lock(&cert);
    Certificate* const held = cert.getCertificateDoNotDelete();
    if (!held) return failWith(log, "Certificate is empty.");
    return getSystemCertsPtr() && (!key || cert.setPrivateKey(*key, log)) &&
           getSystemCertsPtr()->addCertificate(held, log) && mergeSysCerts(cert, log);
}
