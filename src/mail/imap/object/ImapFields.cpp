#include "mail/imap/object/ImapFields.h"

#include <algorithm>

#include "core/log/FailWith.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/AsciiText.h"
#include "mail/common/PrivateFields.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/MimeText.h"
#include "mime/header/MimeTypes.h"

static constexpr char kPrefix[] = "zvx-imap-";

void ImapFields::add(const std::string& name, std::string value) {
    value.erase(std::remove_if(value.begin(), value.end(), [](unsigned char c) { return c < ' '; }), value.end());
    m_fields.emplace_back(kPrefix + name, std::move(value));
}

void ImapFields::addId(ImapMessageRef message) {
    add("uid", std::to_string(message.id));
    add("isUid", message.isUid ? "YES" : "NO");
}

void ImapFields::addFlags(const ImapFlags& flags) {
    for (std::string name : kSystemFlags) {
        const bool isSet = flags.isFlagSet("\\" + name);
        asciiToLower(name.data(), name.size());
        add(name, isSet ? "YES" : "NO");
    }
    add("flags", flags.getAllFlags());
}

// As ClsEmail names it.
static std::string nameOf(const ImapMsgPart& attachment) {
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
    for (const auto& [name, value] : m_fields)
        value.empty() ? email.removeHeaderField(name.c_str()) : email.addHeaderField(name.c_str(), value.c_str(), log);
}

void ImapFields::addTo(Email2& tree) const {
    for (const auto& [name, value] : m_fields)
        if (!value.empty()) tree.addHeaderField2(name.c_str(), value.c_str(), false);
}

// With one kind of line end and no empty line, the header ends where we say, whoever reads it.
static std::string withPlainLines(std::string_view header) {
    std::string text;
    text.reserve(header.size());
    while (!header.empty()) {
        size_t length = 0;
        while (length < header.size() && header[length] != '\r' && header[length] != '\n' && header[length]) ++length;
        const std::string_view line = header.substr(0, length);
        header.remove_prefix(std::min(line.size() + 1, header.size()));
        if (!trimmedView(line).empty()) text.append(line).append("\r\n");
    }
    return text;
}

static std::string withoutPrivateFields(const std::string& header) {
    StringBuffer text((header + "\r\n").c_str());
    removePrivateFields(text);
    return withPlainLines(text.getString());
}

// Such bytes make the parser convert a charset, after which any line may be any field.
static bool invitesConversion(char c) { return (c & 0x80) || c == '\x1B'; }

bool ImapFields::write(const std::string& header, StringBuffer& out) const {
    out.setString(header.c_str());
    for (const auto& [name, value] : m_fields) out.append2(name.c_str(), ": ") && out.append2(value.c_str(), "\r\n");
    return out.append("\r\n") && !out.isIncomplete();
}

// Whether the parser finds these fields in the text, and no other private ones.
bool ImapFields::areAloneIn(const StringBuffer& text) const {
    LogNull quiet;
    MimeMessage2 entity;
    StringBuffer copy(text);
    if (!entity.loadMimeComplete(copy, quiet, false)) return false;
    MimeHeader& header = entity.m_header;
    const int numOthers = header.getNumFields() - static_cast<int>(m_fields.size());
    if (numOthers < 0) return false;
    int index = numOthers;
    for (const auto& [name, value] : m_fields) {
        const MimeField& found = *header.getMimeField(index++);
        const bool mayBeDecoded = name.find("-nm-") != name.npos;
        if (!sameWord(found.getName(), name) || (!mayBeDecoded && trimmedView(value) != found.getValue())) return false;
    }
    removePrivateFields(header);
    return header.getNumFields() == numOthers;
}

bool ImapFields::joinToHeader(std::string_view header, StringBuffer& out) const {
    std::string text = withPlainLines(header);
    if (!write(text, out)) return false;
    const bool isHarmless = std::none_of(text.begin(), text.end(), invitesConversion) &&
                            !mimetext::containsNoCase(text, "zvx") && !mimetext::containsNoCase(text, "zvz");
    if (isHarmless || areAloneIn(out)) return true;
    // Ever more of the sender's text is given up.
    if (write(withoutPrivateFields(text), out) && areAloneIn(out)) return true;
    std::replace_if(text.begin(), text.end(), invitesConversion, '?');
    return (write(withoutPrivateFields(text), out) && areAloneIn(out)) || write("", out);
}

std::string ImapFields::read(const ClsEmail& email, const std::string& name) {
    StringBuffer value;
    email._getHeaderFieldUtf8((kPrefix + name).c_str(), value);
    return std::string(trimmedView(value.getString()));
}

static std::string fieldOfAttachment(const char* what, int index) {
    return std::string("attach-") + what + "-" + std::to_string(int64_t{index} + 1);
}

std::string ImapFields::readOfAttachment(const ClsEmail& email, const char* what, int index) {
    return read(email, fieldOfAttachment(what, index));
}

void ImapFields::writeNameOfAttachment(ClsEmail& email, int index, const char* name, LogBase& log) {
    ImapFields fields;
    fields.add(fieldOfAttachment("nm", index), name);
    fields.writeTo(email, log);
}

bool ImapFields::readId(const ClsEmail& email, ImapMessageRef& message, LogBase& log) {
    const std::string kind = read(email, "isUid");
    message.isUid = kind.empty() || sameWord(kind, "YES");
    return parseId(read(email, "uid"), message.id) || failWith(log, "zvx-imap-uid header field not found.");
}
