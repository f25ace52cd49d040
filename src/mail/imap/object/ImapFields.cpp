/*
 * Carries what is known of a message as name and value pairs between the IMAP code and an e-mail's
 * header. The add methods collect pairs, and writeTo or asText then puts them out. The static
 * readers go the other way and look fields up in an e-mail. Both directions put the same prefix
 * before the name, so callers leave it out.
 */
#include "mail/imap/object/ImapFields.h"

#include <algorithm>

#include "core/strings/chars/AsciiText.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mime/header/MimeTypes.h"

static constexpr char kPrefix[] = "zvx-imap-";

void ImapFields::add(const std::string& name, std::string value) {
    // A line break in a value would otherwise start a new header line: "a", CR, LF, "b" becomes
    // "ab". The unsigned char keeps UTF-8 bytes from 128 up, which may be negative as char and
    // would be removed.
    value.erase(std::remove_if(value.begin(), value.end(), [](unsigned char c) { return c < ' '; }), value.end());
    m_fields.emplace_back(kPrefix + name, std::move(value));
}

void ImapFields::addId(ImapMessageRef message, const StringBuffer& mailbox) {
    add("uid", std::to_string(message.id));
    add("isUid", message.isUid ? "YES" : "NO");
    if (mailbox.getSize()) add("mailbox", mailbox.getString());
}

void ImapFields::addFlags(const ImapFlags& flags) {
    // A copy, because the name is put into lower case in place for the field.
    for (std::string name : kSystemFlags) {
        const bool isSet = flags.isFlagSet("\\" + name);
        asciiToLower(name.data(), name.size());
        add(name, isSet ? "YES" : "NO");
    }
    add("flags", flags.getAllFlags());
}

// As ClsEmail names it.
static std::string nameOf(const ImapMsgPart& attachment) {
    // The file name wins if there is one. Otherwise the lower-case type picks the extension, and a
    // type without a known one gives "attachedFile.dat".
    if (!attachment.filename.empty()) return attachment.filename;
    std::string type = attachment.type + "/" + attachment.subType;
    asciiToLower(type.data(), type.size());
    const char* const extension = zvContentTypeToExtension(type.c_str());
    return std::string("attachedFile.") + (extension ? extension : "dat");
}

void ImapFields::addAttachments(const std::vector<ImapMsgPart>& attachments) {
    add("numAttach", std::to_string(attachments.size()));
    for (size_t i = 0; i < attachments.size(); ++i) {
        const std::string number = std::to_string(i + 1);
        add("attach-nm-" + number, nameOf(attachments[i]));
        add("attach-sz-" + number, std::to_string(attachments[i].size));
        add("attach-pt-" + number, attachments[i].part);
        add("attach-enc-" + number, attachments[i].encoding);
    }
}

void ImapFields::writeTo(ClsEmail& email, LogBase& log) const {
    for (const auto& [name, value] : m_fields) {
        // An empty value removes the field, so that an older value doesn't stay behind in the
        // e-mail.
        if (value.empty()) {
            email.removeHeaderField(name.c_str());
        } else {
            email.addHeaderField(name.c_str(), value.c_str(), log);
        }
    }
}

std::string ImapFields::asText(bool withEmpty) const {
    std::string text;
    for (const auto& [name, value] : m_fields)
        if (withEmpty || !value.empty()) text.append(name).append(": ").append(value).append("\r\n");
    return text;
}

std::string ImapFields::read(const ClsEmail& email, const std::string& name) {
    StringBuffer value;
    email._getHeaderFieldUtf8((kPrefix + name).c_str(), value);
    return std::string(trimmedView(value.getString()));
}

static std::string fieldOfAttachment(const char* what, int index) {
    // The index counts from 0 and the fields from 1, so index 0 with "sz" gives "attach-sz-1". The
    // sum has 64 bits, so the largest int doesn't overflow.
    return std::string("attach-") + what + "-" + std::to_string(int64_t{index} + 1);
}

std::string ImapFields::readOfAttachment(const ClsEmail& email, const char* what, int index) {
    return read(email, fieldOfAttachment(what, index));
}

void ImapFields::writeNameOfAttachment(ClsEmail& email, int index, const char* name, LogBase& log) {
    ImapFields fields;
    // The name must not be null, as a std::string is made from it. An empty one makes writeTo
    // remove the field.
    fields.add(fieldOfAttachment("nm", index), name);
    fields.writeTo(email, log);
}

bool ImapFields::readId(const ClsEmail& email, ImapMessageRef& message, LogBase& log) {
    const std::string kind = read(email, "isUid");
    // Without the field the id counts as a UID; a value other than YES makes it a sequence number.
    // This is set even when the uid then turns out to be missing, in which case message.id keeps
    // its old value.
    message.isUid = kind.empty() || sameWord(kind, "YES");
    return parseId(read(email, "uid"), message.id) || failWith(log, "zvx-imap-uid header field not found.");
}
