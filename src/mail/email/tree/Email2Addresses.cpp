// Sender and recipients, and mail merge.
#include <algorithm>
#include <string>
#include <unordered_set>

#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringPair.h"
#include "mail/email/tree/EmailTree.h"

using namespace mimetext;

static bool hasControlByte(Text text) {
    return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

// The name is decoded only after parsing: before, it could pass for the address.
static bool parseMailbox(const char* text, _zvEmailAddress& out) {
    LogNull log;
    if (!text || !out.loadSingleEmailAddr(text, 0, log)) return false;
    out.decodeFriendlyName(log);
    return !hasControlByte(out.m_address.getString());
}

// False when a reader of the field would find more than one mailbox in the text, or the end of the field. Of
// "Ann <a@b>" it takes the name, too.
static bool takeAddress(const char* text, _zvEmailAddress& out) {
    if (hasControlByte(text)) return false;
    LogNull log;
    ExtPtrArray mailboxes;
    mailboxes.m_ownsObjects = true;
    _zvEmailAddress::parseAndLoadList(text, mailboxes, 0, log);
    const size_t bracket = findUnquoted(text, '<');
    if (mailboxes.getSize() > 1 || findUnquoted(text, '>') < bracket) return false;
    return bracket == npos ? out.m_address.setN(text, strlen(text)) : parseMailbox(text, out);
}

static _zvEmailAddress& addressAt(const ExtPtrArray& list, int i) {
    return *static_cast<_zvEmailAddress*>(list.elementAt(i));
}

static void appendMailboxes(const char* text, ExtPtrArray& list) {
    LogNull log;
    const int before = list.getSize();
    if (text) _zvEmailAddress::parseAndLoadList(text, list, 0, log);
    for (int i = before; i < list.getSize(); i++) addressAt(list, i).decodeFriendlyName(log);
}

static bool qbChooseForEmailAddrEncoding(int codePage) { return !prefersBase64(codePage); }

static StringBuffer asFieldValue(const _zvEmailAddress& mailbox, int codePage) {
    StringBuffer value;
    mailbox.emitSelfAsMimeField(codePage, true, true, qbChooseForEmailAddrEncoding(codePage), value);
    return value;
}

static StringBuffer asFieldValue(const ExtPtrArray& mailboxes, int codePage) {
    LogNull log;
    StringBuffer value;
    _zvEmailAddress::emitAsMimeField(mailboxes, codePage, true, true, qbChooseForEmailAddrEncoding(codePage), value,
                                     log);
    return value;
}

static bool appendReadable(const _zvEmailAddress& mailbox, StringBuffer& out) {
    return mailbox.emitSelfAsMimeField(kUtf8, true, false, false, out);
}

// ---- The sender ----

void Email2::updateFromInHeader() {
    replaceField("From", asFieldValue(m_from, get_charset_codepage()).getString());
    if (!hasHeaderField(kBounceAddressField)) replaceField(kBounceAddressField, m_from.m_address.getString());
}

bool Email2::setFromFullUtf8(const char* text) {
    _zvEmailAddress mailbox;
    if (!parseMailbox(text, mailbox)) return false;
    m_from.copyEmailAddress(mailbox);
    updateFromInHeader();
    return true;
}

void Email2::setFromName(const char* name) {
    StringBuffer line;
    appendOneLine(line, textOf(name));
    if (m_from.m_friendlyName.set(line) && line.getSize()) updateFromInHeader();
}

bool Email2::setFromAddr(const char* address) {
    _zvEmailAddress mailbox;
    if (!contains(textOf(address), '@') || !takeAddress(address, mailbox)) return false;
    if (!m_from.m_address.set(mailbox.m_address)) return false;
    updateFromInHeader();
    return true;
}

void Email2::getFromFullUtf8(StringBuffer& out) const {
    if (!m_from.m_address.isEmpty()) {
        appendReadable(m_from, out);
        return;
    }
    LogNull log;
    StringBuffer field;
    getHeaderFieldUtf8("From", field);
    if (hasQBIndicators(textOf(field))) ContentCoding::QB_DecodeToUtf8(field, log);
    appendOneLine(out, textOf(field));
}

void Email2::getFromNameUtf8(StringBuffer& out) const {
    if (!m_from.m_address.isEmpty() || !m_from.m_friendlyName.isEmpty()) {
        out.append(m_from.m_friendlyName.getString());
        return;
    }
    StringBuffer name;
    getFromFullUtf8(name);
    name.chopAtFirstChar('<');
    name.trim2();
    name.replaceFirstOccurance("\"", "", false);
    name.replaceLastOccurance("\"", "");
    out.append(name);
}

void Email2::setReplyToUtf8(const char* text) {
    ExtPtrArray mailboxes;
    mailboxes.m_ownsObjects = true;
    appendMailboxes(text, mailboxes);
    replaceField("Reply-To", mailboxes.getSize() ? asFieldValue(mailboxes, get_charset_codepage()).getString() : "");
}

void Email2::getReplyToUtf8(StringBuffer& out) const {
    StringBuffer field;
    ExtPtrArray mailboxes;
    mailboxes.m_ownsObjects = true;
    if (getHeaderFieldUtf8("Reply-To", field)) appendMailboxes(field.getString(), mailboxes);
    for (int i = 0; i < mailboxes.getSize(); i++) {
        if (i > 0) out.append(", ");
        appendReadable(addressAt(mailboxes, i), out);
    }
}

void Email2::getSmtpReversePathUtf8(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getSmtpReversePath", log.m_verboseLogging);
    const auto takes = [&](const char* source, const char* text) {
        out.setString(text);
        out.removeCharOccurances('<');
        out.removeCharOccurances('>');
        out.trim2();
        if (out.getSize() && log.m_verboseLogging) log.LogDataSb(source, out);
        return out.getSize() != 0;
    };
    const auto field = [this](const char* name) {
        const MimeField* found = header().getMimeFieldByName(name);
        return found ? found->getValue() : "";
    };
    // Of 'Jo <jo@example.com>' only the address is a path.
    const auto takesMailbox = [&](const char* source, const char* text) {
        _zvEmailAddress mailbox;
        const bool hasName = contains(text, '<') && !beginsWith(text, "<") && parseMailbox(text, mailbox);
        return takes(source, hasName ? mailbox.m_address.getString() : text);
    };
    _zvEmailAddress from;
    if (takesMailbox("fromZvxBounceAddr", field(kBounceAddressField)) ||
        takesMailbox("fromReturnPath", field("Return-Path")) || takes("fromAddr822", m_from.m_address.getString()) ||
        (parseMailbox(field("From"), from) && takes("fromMimeHeader", from.m_address.getString())) ||
        takesMailbox("fromReplyTo", field("Reply-To"))) {
        return;
    }
    if (log.m_verboseLogging) log.LogData("fromNothing", "");
}

// ---- Recipients ----

void Email2::writeRecipientFields() const {
    LogNull log;
    for (RecipientKind kind : {kTo, kCc}) {
        const char*& name = m_dueFields[kind - kTo];
        if (!name) continue;
        StringBuffer value;
        getAllRecipients(kind, value);
        m_header.replaceMimeFieldUtf8(name, value.getString(), log);
        name = nullptr;
    }
}

// A new field is written at once, so that it has its place among the others.
void Email2::noteRecipients(RecipientKind kind, const char* fieldName) {
    noteChange(false);
    if (kind == kBcc) return;
    m_dueFields[kind - kTo] = fieldName;
    if (!m_header.hasField(fieldName)) writeRecipientFields();
}

bool Email2::addRecipient(RecipientKind kind, const char* name, const char* address) {
    std::unique_ptr<_zvEmailAddress> mailbox(_zvEmailAddress::createNewObject());
    if (!mailbox || !takeAddress(stringOf(trimmed(textOf(address))).getString(), *mailbox)) return false;
    StringBuffer line;
    appendOneLine(line, trimmed(textOf(name)));
    if (mailbox->m_address.isEmpty() || (line.getSize() && !mailbox->m_friendlyName.set(line)) ||
        !recipients(kind).appendPtr(mailbox.get()))
        return false;
    mailbox.release();
    noteRecipients(kind, kind == kTo ? "To" : "Cc");
    return true;
}

int Email2::addMultipleRecip(RecipientKind kind, const char* list) {
    const int before = getNumRecipients(kind);
    appendMailboxes(list, recipients(kind));
    if (getNumRecipients(kind) > before) noteRecipients(kind, kind == kTo ? "To" : "CC");
    return getNumRecipients(kind) - before;
}

void Email2::clearRecipients(RecipientKind kind) {
    static constexpr const char* kNames[] = {"To", "Cc", "Bcc"};
    const char* const name = kNames[kind - kTo];
    editHeader(name).removeMimeField(name, true);
    recipients(kind).removeAllObjects();
}

const _zvEmailAddress* Email2::recipient(RecipientKind kind, int i) const {
    return static_cast<const _zvEmailAddress*>(recipients(kind).elementAt(i));
}

bool Email2::getRecipientFullUtf8(RecipientKind kind, int i, StringBuffer& out) const {
    return recipient(kind, i) && appendReadable(*recipient(kind, i), out);
}

bool Email2::getRecipientNameUtf8(RecipientKind kind, int i, StringBuffer& out) const {
    return recipient(kind, i) && out.append(recipient(kind, i)->m_friendlyName.getString());
}

bool Email2::getRecipientAddrUtf8(RecipientKind kind, int i, StringBuffer& out) const {
    return recipient(kind, i) && out.append(recipient(kind, i)->m_address.getString());
}

void Email2::getAllRecipients(RecipientKind kind, StringBuffer& out) const {
    out.append(asFieldValue(recipients(kind), get_charset_codepage()));
}

static std::string folded(const StringBuffer& address) {
    std::string key(textOf(address));
    std::transform(key.begin(), key.end(), key.begin(), lowered);
    return key;
}

bool Email2::addRecipientsForType(RecipientKind kind, ExtPtrArraySb& list, const ExtPtrArray* replacements) const {
    if (getNumRecipients(kind) == 0) return true;
    std::unordered_set<std::string> seen;
    for (int i = 0; i < list.getSize(); i++) seen.insert(folded(*list.sbAt(i)));
    for (int i = 0; i < getNumRecipients(kind); i++) {
        StringBuffer address;
        getRecipientAddrUtf8(kind, i, address);
        if (replacements) replaceStringsSb(*replacements, address);
        if (address.getSize() && seen.insert(folded(address)).second && !list.appendString(address.getString()))
            return false;
    }
    return true;
}

bool Email2::getAllRecipientAddressesA(ExtPtrArraySb& list, const ExtPtrArray* replacements) const {
    return addRecipientsForType(kTo, list, replacements) && addRecipientsForType(kCc, list, replacements) &&
           addRecipientsForType(kBcc, list, replacements);
}

// ---- Mail merge ----

static const StringPair& pairAt(const ExtPtrArray& pairs, int i) {
    return *static_cast<StringPair*>(pairs.elementAt(i));
}

void Email2::replaceStringsSb(const ExtPtrArray& replacements, StringBuffer& text) {
    for (int i = 0; i < replacements.getSize(); i++)
        text.replaceAllOccurances(pairAt(replacements, i).getKey(), pairAt(replacements, i).getValue());
}

// True when its field must be written anew: a name may be encoded there, or need quotes now. A mailbox whose address
// has become several is left out.
static bool replaceInMailbox(_zvEmailAddress& mailbox, const char* pattern, const char* replacement) {
    const bool inName = contains(textOf(mailbox.m_friendlyName), pattern);
    if (!mailbox.replaceString(pattern, replacement)) return false;
    if (_zvEmailAddress only; takeAddress(mailbox.m_address.getString(), only)) return inName;
    mailbox.clearEmailAddress();
    return true;
}

void Email2::replaceInHeader(const char* pattern, const char* replacement, LogBase& log) {
    ExtPtrArray replyTo;
    replyTo.m_ownsObjects = true;
    if (const MimeField* field = header().getMimeFieldByName("Reply-To")) appendMailboxes(field->getValue(), replyTo);
    header();
    if (m_header.replacePattern(pattern, replacement, log)) noteChange(false);
    m_contentType.m_name.replaceAllOccurances(pattern, replacement);  // of which writing makes the field anew

    const auto changes = [&](const ExtPtrArray& list) {
        bool any = false;
        for (int i = 0; i < list.getSize(); i++) {
            if (replaceInMailbox(addressAt(list, i), pattern, replacement)) any = true;
        }
        return any;
    };
    if (replaceInMailbox(m_from, pattern, replacement))
        replaceField("From", asFieldValue(m_from, get_charset_codepage()).getString());
    if (changes(replyTo)) replaceField("Reply-To", asFieldValue(replyTo, get_charset_codepage()).getString());
    for (RecipientKind kind : {kTo, kCc, kBcc}) {
        if (changes(recipients(kind))) noteRecipients(kind, kind == kTo ? "To" : "Cc");
    }
}

void Email2::replaceStrings(const ExtPtrArray& replacements, LogBase& log) {
    for (int i = 0; i < replacements.getSize(); i++) {
        const Text pattern = pairAt(replacements, i).getKey(), value = pairAt(replacements, i).getValue();
        if (typeBeginsWith("text") && contains(textOf(m_body), pattern))
            editBody().replaceAllOccurances(pattern.data(), sizeOf(pattern), value.data(), sizeOf(value));
        replaceInHeader(pattern.data(), value.data(), log);
    }
    for (int i = 0; i < getNumParts(); i++) getPart(i)->replaceStrings(replacements, log);
}
