#include "mail/imap/object/ImapFields.h"

#include <algorithm>

#include "core/log/FailWith.h"
#include "core/strings/AsciiText.h"
#include "mail/common/PrivateFields.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/imap/engine/ImapTexts.h"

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

void ImapFields::addAttachments(const std::vector<ImapMsgPart>& attachments) {
    add("numAttach", std::to_string(attachments.size()));
    for (size_t i = 0; i < attachments.size(); ++i) {
        const std::string number = std::to_string(i + 1);
        add("attach-nm-" + number, attachments[i].filename);
        add("attach-sz-" + number, std::to_string(attachments[i].size));
        add("attach-pt-" + number, attachments[i].part);
        add("attach-enc-" + number, attachments[i].encoding);
    }
}

void ImapFields::writeTo(ClsEmail& email, LogBase& log) const {
    for (const auto& [name, value] : m_fields)
        value.empty() ? email.removeHeaderField(name.c_str()) : email.addHeaderField(name.c_str(), value.c_str(), log);
}

bool ImapFields::appendToHeader(std::string_view header, StringBuffer& out) const {
    // With one kind of line end and no empty line, the header ends where we say, whoever reads it.
    StringBuffer text;
    while (!header.empty()) {
        size_t length = 0;
        while (length < header.size() && header[length] != '\r' && header[length] != '\n' && header[length]) ++length;
        const std::string_view line = header.substr(0, length);
        header.remove_prefix(std::min(line.size() + 1, header.size()));
        if (!trimmedView(line).empty())
            text.appendN(line.data(), static_cast<unsigned int>(line.size())) && text.append("\r\n");
    }
    if (text.containsSubstringNoCase("zvx") || text.containsSubstringNoCase("zvz")) {
        text.append("\r\n");
        removePrivateFields(text);
        text.trimTrailingCRLFs();
        if (text.getSize() > 0) text.append("\r\n");
    }
    out.append(text);
    for (const auto& [name, value] : m_fields) out.append2(name.c_str(), ": ") && out.append2(value.c_str(), "\r\n");
    return out.append("\r\n") && !text.isIncomplete() && !out.isIncomplete();
}

std::string ImapFields::read(const ClsEmail& email, const std::string& name) {
    StringBuffer value;
    email._getHeaderFieldUtf8((kPrefix + name).c_str(), value);
    return std::string(trimmedView(value.getString()));
}

std::string ImapFields::readOfAttachment(const ClsEmail& email, const char* what, int index) {
    return read(email, std::string("attach-") + what + "-" + std::to_string(int64_t{index} + 1));
}

bool ImapFields::readId(const ClsEmail& email, ImapMessageRef& message, LogBase& log) {
    const std::string kind = read(email, "isUid");
    message.isUid = kind.empty() || sameWord(kind, "YES");
    return parseId(read(email, "uid"), message.id) || failWith(log, "zvx-imap-uid header field not found.");
}
