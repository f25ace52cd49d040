// What an e-mail was fetched without. Where its header says nothing of that, the e-mail itself answers.

#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/streams/EnclosedOutput.h"
#include "core/text/_zvCharset.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mail/imap/object/ImapFields.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

namespace {

// -1 when it is none.
int numberOf(const std::string& field) {
    uint64_t number = 0;
    return parseNumber(field, number) ? static_cast<int>(std::min<uint64_t>(number, INT32_MAX)) : -1;
}

bool hasNamesake(const ClsEmail& email, int index) {
    const std::string name = ImapFields::readOfAttachment(email, "nm", index);
    for (int i = 0; i < email.getNumAttachments(); ++i)
        if (i != index && ImapFields::readOfAttachment(email, "nm", i) == name) return true;
    return false;
}

// Whether the e-mail's own attachment of that index is the one that its header describes.
bool holdsAttachment(const ClsEmail& email, int index, LogBase& log) {
    LogNull quiet;
    if (email.getAttachmentSize(index, quiet) < 0) return false;
    if (!ImapFields::readOfAttachment(email, "pt", index).empty()) {
        // The e-mail may lack some, or count them in another order.
        XString ownName;
        email.getAttachmentFilename(index, ownName, quiet);
        if (email.getNumAttachments() != numberOf(ImapFields::read(email, "numAttach")) ||
            ImapFields::readOfAttachment(email, "nm", index) != ownName.getUtf8() || hasNamesake(email, index) ||
            email.getAttachmentSize(index, quiet) == 0)
            return false;
    }
    log.LogInfo("Attachment is already downloaded and available.");
    return true;
}

bool decodeMessageBody(const std::string& encoding, DataBuffer& bytes, LogBase& log) {
    std::string_view text = viewOf(bytes);
    DataBuffer decoded;
    if (sameWord(encoding, "base64")) {
        // Some servers send the part's header with it.
        const size_t colon = text.find(':'), blankLine = colon == text.npos ? colon : text.find("\r\n\r\n", colon);
        if (blankLine != text.npos && text.substr(0, colon).find("\r\n\r\n") == text.npos)
            text.remove_prefix(blankLine + 4);
        if (!trimmedView(text).empty() &&
            !ContentCoding::decodeBase64ToDb(text.data(), static_cast<unsigned int>(text.size()), decoded))
            return failWith(log, "Failed to decode from base64.");
    } else if (sameWord(encoding, "quoted-printable")) {
        if (!text.empty() && !ContentCoding().decodeQuotedPrintable(text.data(), bytes.getSize(), decoded))
            return failWith(log, "Failed to decode from quoted-printable.");
    } else if (sameWord(encoding, "x-uuencode") || sameWord(encoding, "uuencode")) {
        if (!Uu().uu_decode(StringBuffer(std::string(text).c_str()), decoded))
            return failWith(log, "Failed to decode from uuencode.");
    } else {
        return true;
    }
    bytes.takeData(decoded);
    return true;
}

// The name is the sender's.
bool saveInDirectory(const XString& dirPath, ClsEmail& email, int index, const DataBuffer& bytes, LogBase& log) {
    StringBuffer name(ImapFields::readOfAttachment(email, "nm", index).c_str());
    ClsEmail::cleanFilename(name, false);
    if (!isSingleEntryName(name.getString())) name.setString("attachment.dat");
    log.LogDataSb("savingToFile", name);
    if (!email.get_OverwriteExisting()) {
        if (!ClsEmail::saveBesideOthers(dirPath, name, bytes, log)) return false;
        ImapFields::writeNameOfAttachment(email, index, name.getString(), log);
        return true;
    }
    EnclosedDir dir;
    EnclosedOutput file(dir, name.getString());
    _zvOutput* const output = dir.open(dirPath.getUtf8(), log) ? file.createForDownload(log) : nullptr;
    return output && file.close(output->writeDbPM(bytes, nullptr, log), log);
}

}  // namespace

// ---- Questions ----

int ClsImap::GetMailSize(ClsEmail& email) {
    Call call(*this, "GetMailSize");
    const int size = numberOf(ImapFields::read(email, "totalSize"));
    return size >= 0 ? size : email.get_Size();
}

int ClsImap::GetMailNumAttach(ClsEmail& email) {
    Call call(*this, "GetMailNumAttach");
    const int count = numberOf(ImapFields::read(email, "numAttach"));
    return count >= 0 ? count : email.getNumAttachments();
}

int ClsImap::GetMailAttachSize(ClsEmail& email, int index) {
    Call call(*this, "GetMailAttachSize");
    const int size = numberOf(ImapFields::readOfAttachment(email, "sz", index));
    return size >= 0 ? size : email.getAttachmentSize(index, call.log);
}

bool ClsImap::GetMailAttachFilename(ClsEmail& email, int index, XString& out) {
    Call call(*this, "GetMailAttachFilename");
    out.setFromUtf8(ImapFields::readOfAttachment(email, "nm", index).c_str());
    if (out.isEmpty()) email.getAttachmentFilename(index, out, call.log);
    return call.finish(!out.isEmpty());
}

// ---- Downloads ----

bool ClsImap::downloadAttachment(Call& call, ClsEmail& email, int index, DataBuffer& out) {
    ImapMessageRef message{};
    const std::string part = ImapFields::readOfAttachment(email, "pt", index);
    if (!ImapFields::readId(email, message, call.log)) return false;
    if (part.empty())
        return failWith(call.log,
                        "Header field not found. The message has no attachment with this index, or was fetched "
                        "without a list of them.");
    if (!isOfSelectedMailbox(email, call.log)) return false;
    call.log.LogDataUint32("uid", message.id);
    call.log.LogData("attachmentMsgPart", part.c_str());
    call.expect(numberOf(ImapFields::readOfAttachment(email, "sz", index)));
    return call.heard(m_imap.fetchAttachment_u(message, part, out, call.io)) &&
           decodeMessageBody(ImapFields::readOfAttachment(email, "enc", index), out, call.log);
}

bool ClsImap::fetchAttachmentToDb(Call& call, ClsEmail& email, int index, DataBuffer& out) {
    CritSecExitor lock(&email);
    call.log.LogDataLong("attachIndex", index);
    out.clear();
    StringBuffer contentType;
    return holdsAttachment(email, index, call.log) ? email.getAttachmentData(index, out, contentType, call.log)
                                                   : downloadAttachment(call, email, index, out);
}

bool ClsImap::fetchAttachmentToXs(Call& call, ClsEmail& email, int index, const XString& charset, XString& out) {
    CritSecExitor lock(&email);
    call.log.LogDataLong("attachIndex", index);
    call.log.LogDataX("charset", charset);
    out.clear();
    if (holdsAttachment(email, index, call.log)) return email.getAttachmentString(index, charset, false, out, call.log);
    if (!_zvCharset().setByName(charset.getUtf8())) return failWith(call.log, "Unrecognized charset.");
    DataBuffer bytes;
    return downloadAttachment(call, email, index, bytes) &&
           out.appendFromEncodingDb(bytes, charset.getUtf8(), &call.log);
}

bool ClsImap::FetchAttachment(ClsEmail& email, int index, const XString& path, ProgressEvent* event) {
    Call call(*this, "FetchAttachment", event);
    CritSecExitor lock(&email);
    call.log.LogDataX("saveToPath", path);
    bool failed = false;
    const bool isDirectory = FileSys::IsExistingDirectory(path, failed, nullptr);
    if (isDirectory && holdsAttachment(email, index, call.log))
        return call.finish(email.saveAttachedFile(index, path, call.log));
    DataBuffer bytes;
    if (!fetchAttachmentToDb(call, email, index, bytes)) return call.finish(false);
    return call.finish(isDirectory ? saveInDirectory(path, email, index, bytes, call.log)
                                   : FileSys::writeFileUtf8(path.getUtf8(), bytes, &call.log));
}

bool ClsImap::FetchAttachmentBytes(ClsEmail& email, int index, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "FetchAttachmentBytes", event);
    return call.finish(fetchAttachmentToDb(call, email, index, out));
}

bool ClsImap::FetchAttachmentBd(ClsEmail& email, int index, ClsBinData& out, ProgressEvent* event) {
    Call call(*this, "FetchAttachmentBd", event);
    return call.finish(fetchAttachmentToDb(call, email, index, out.m_data));
}

bool ClsImap::FetchAttachmentString(ClsEmail& email, int index, const XString& charset, XString& out,
                                    ProgressEvent* event) {
    Call call(*this, "FetchAttachmentString", event);
    return call.finish(fetchAttachmentToXs(call, email, index, charset, out));
}

bool ClsImap::FetchAttachmentSb(ClsEmail& email, int index, const XString& charset, ClsStringBuilder& out,
                                ProgressEvent* event) {
    Call call(*this, "FetchAttachmentSb", event);
    return call.finish(fetchAttachmentToXs(call, email, index, charset, out.m_str));
}
