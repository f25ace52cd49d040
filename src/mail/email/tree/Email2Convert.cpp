// One message made of another: replies, forwards, the form for a browser, and bodies under a password.
#include <vector>

#include "core/codings/ContentCoding.h"
#include "crypto/cipher/_zvCrypt.h"
#include "html/_zvHtmlHelp.h"
#include "mail/email/tree/EmailTree.h"

using namespace mimetext;

// ---- Replies and forwards ----

static StringBuffer readableRecipients(const Email2& email, Email2::RecipientKind kind) {
    StringBuffer list;
    for (int i = 0; i < email.getNumRecipients(kind); i++) {
        if (i > 0) list.append(", ");
        // Appends to the list, so the separator has to be written before each name but the first.
        email.getRecipientFullUtf8(kind, i, list);
    }
    return list;
}

static StringBuffer quotedHeader(const Email2& email, const StringBuffer& subject, bool asHtml) {
    StringBuffer from, date, block(asHtml ? "<p>-----Original Message-----" : "-----Original Message-----");
    email.getFromFullUtf8(from);
    email.getHeaderFieldUtf8("Date", date);
    const auto addLine = [&](const char* label, const StringBuffer& value, bool always) {
        // From, Sent and Subject appear even when empty. To and CC lines are left out if there is
        // nobody to name.
        if (!always && value.getSize() == 0) return;
        block.append2(asHtml ? "<br>" : "\r\n", label);
        // An address in angle brackets would be taken for a tag, so values are escaped for HTML.
        // Labels are fixed and need no escaping.
        block.append(asHtml ? escapedForHtml(textOf(value)) : value);
    };
    addLine("From: ", from, true);
    addLine("Sent: ", date, true);
    addLine("To: ", readableRecipients(email, Email2::kTo), false);
    addLine("CC: ", readableRecipients(email, Email2::kCc), false);
    addLine("Subject: ", subject, true);
    block.append(asHtml ? "<p>" : "\r\n\r\n");
    return block;
}

static bool looksLikeHtml(const DataBuffer& body) {
    // Only the first 2000 bytes are searched, which keeps this cheap for large bodies.
    const Text start = textOf(body).substr(0, 2000);
    return contains(start, "<html") || contains(start, "<HTML") || contains(start, "<body") || contains(start, "<BODY");
}

void Email2::quoteHeaderInBodies(const StringBuffer& subject, LogBase& log) {
    // Several forms are told apart by type. In any other message the first leaf is the letter, and
    // it may turn out to be HTML.
    Email2* plain = isMultipartAlternative() ? getPlainTextAlternative() : &firstLeaf();
    // Else it is a picture or an invitation, whose HTML follows.
    if (plain && !plain->hasType("text/plain") && !plain->hasType("text/html")) plain = nullptr;
    Email2* const enclosure = findMultipartEnclosure(kAlternative);
    // If there is an enclosure, only its HTML is taken, so an attached page outside it gets no
    // quoted header.
    Email2* html = (enclosure ? enclosure : this)->getHtmlAlternative();
    if (html && html != plain && html->m_isFile && !enclosure) html = nullptr;
    // Some mail labels HTML as plain text. Such a body is treated as the HTML one, unless a real
    // HTML form exists; then it gets no header at all.
    if (plain && looksLikeHtml(plain->m_body)) {
        if (!html) html = plain;
        plain = nullptr;
    }
    for (Email2* const text : {plain, html}) {
        if (text) text->m_isFormer = text->m_isRemoved = false;  // the answer is to have it
    }
    // In a message of HTML only, both pointers name the same leaf. Without this test it would get
    // the plain block as well as the HTML one.
    if (plain && plain != html) {
        log.LogInfo("Prepending to plain-text body");
        const StringBuffer block = quotedHeader(*this, subject, false);
        plain->editText().prepend(block.getString(), block.getSize());
    }
    if (!html) return;
    log.LogInfo("Prepending to HTML body");
    const StringBuffer block = quotedHeader(*this, subject, true);
    // A copy from before the insertion. It gives the place to insert at, and later the charset
    // that the page declared originally.
    const StringBuffer page = stringOf(html->editText());
    html->m_body.insertAt(_zvHtmlHelp::findBodyStart(page), block.getString(), block.getSize());
    // The names and the subject in the block may hold letters that the message's charset lacks, so
    // the choice is made again.
    chooseCharsetIfNecessary(html->m_body, log);
    StringBuffer charset;
    _zvHtmlHelp::getCharset(page, charset);
    const bool fits = codePageOf(textOf(charset)) == get_charset_codepage();
    // Only a declared charset that no longer matches is corrected. A page without a declaration
    // gets none here.
    if (charset.getSize() && !fits) prepHtmlBody(html->m_body, log);  // the quoted names need another
}

// A reply names the message that it answers, and those before it: mail programs sort by that.
void Email2::joinThread(bool isReply) {
    StringBuffer answered, references;
    getHeaderFieldUtf8("Message-ID", answered);
    // In-Reply-To stands in for a missing References, so that the thread goes on.
    if (!getHeaderFieldUtf8("References", references)) getHeaderFieldUtf8("In-Reply-To", references);
    // Removed for forwards too, which thereby start a thread of their own.
    for (const char* name : {"In-Reply-To", "References"}) removeHeaderField(name);
    answered.trim2();
    references.trimInsideSpaces();
    if (!isReply || answered.getSize() == 0) return;
    if (references.getSize()) references.appendChar(' ');
    // If the answered message lists a and b and has the ID c, the reply lists a, b, c, from the
    // oldest to the newest.
    references.append(answered);
    setHeaderField("In-Reply-To", answered.getString());
    setHeaderField("References", references.getString());
}

// Of texts that change now.
void Email2::dropSignatures() {
    // Inner parts come first, so nested signed parts are dissolved before the outer one.
    for (int i = 0; i < getNumParts(); i++) getPart(i)->dropSignatures();
    if (!hasType("multipart/signed")) return;
    for (int i = getNumParts() - 1; i >= 0; i--) {
        // Matches both application/pkcs7-signature and application/pgp-signature. The loop runs
        // backwards because each removal shifts the parts behind it.
        if (contains(getPart(i)->getContentType(), "-signature")) delete extractSubpartByIndex(i);
    }
    setContentTypeUtf8("multipart/mixed", {});
    becomeItsOnlyPart();
}

// Readers show the last form that they know, and in the others nobody will write.
static void keepOnlyTextsToAnswer(Email2& alternative) {
    for (int i = alternative.getNumParts() - 1; i >= 0; i--) {
        const Email2& form = *alternative.getPart(i);
        const bool isKept =
            form.isMultipart() || form.equalsContentType("text/plain") || form.equalsContentType("text/html");
        // The last part is spared, so an invitation that is the only form stays and the
        // alternative part is never emptied.
        if (!isKept && alternative.getNumParts() > 1) delete alternative.extractSubpartByIndex(i);
    }
}

// With the letter in front, and as nothing but a letter.
void Email2::reshapeToAnswer(bool isReply) {
    dropSignatures();
    // Puts the text first on each level along the first parts, and stops at an alternative part,
    // whose order carries meaning.
    for (Email2* node = this; node && !node->isMultipartAlternative(); node = node->getPart(0)) node->putTextFirst();
    // A multipart without parts is one that couldn't be read, so people see it as it is.
    if (Email2& first = firstLeaf(); first.isMultipart() || (!*first.getContentType() && !first.isStrictAttachment()))
        first.setContentTypeUtf8("text/plain", {});
    if (isMultipartReport()) setContentTypeUtf8("multipart/mixed", {});  // programs would take the answer for a report
    // A forward passes on all forms, an invitation included.
    if (Email2* const forms = isReply ? findMultipartEnclosure(kAlternative) : nullptr) keepOnlyTextsToAnswer(*forms);
}

// All other fields tell of the sender, his program, the way or the time of the e-mail that is answered.
static bool servesAnswers(const MimeField& field) {
    // From, Date, Message-ID and the like are kept only for a while: the quoted header and
    // joinThread still read them, and convertToAnswer then removes or replaces the sender's.
    const Text name = textOf(field.getNameSb());
    return beginsWithNoCase(name, "content-") || beginsWithNoCase(name, "thread-") ||
           isOneOf(name, {"mime-version", "subject", "date", "from", "reply-to", "to", "cc", "bcc", "message-id",
                          "in-reply-to", "references"});
}

void Email2::convertToAnswer(bool isReply, LogBase& log) {
    LogContextExitor context(log, isReply ? "convertToReply" : "convertToForward");
    reshapeToAnswer(isReply);
    if (!isReply) warnOfMissingAttachments(log);
    editHeader("").keepOnly(servesAnswers);
    if (!hasPlainTextBody() && !hasHtmlBody()) {
        log.LogInfo("This email has no plain-text or HTML body...");
        DataBuffer nothing;
        // A message that is just a file is wrapped first, so that the file stays an attachment
        // beside the new empty text and doesn't become one of its forms.
        if (isEmailAttachment(false)) convertToMultipartX("multipart/mixed");
        addAlternativeBody(nothing, true, "text/plain", log);
    }
    StringBuffer subject;
    getSubjectUtf8(subject);
    // Has to come before the subject gets its prefix and the recipients are cleared, because the
    // block quotes them as they were.
    quoteHeaderInBodies(subject, log);
    subject.prepend(isReply ? "RE: " : "FW: ");
    setHeaderField("Subject", subject.getString());

    for (RecipientKind kind : {kTo, kCc, kBcc}) clearRecipients(kind);
    StringBuffer replyTo, from;
    // Reply-To wins if it holds an address and at least one recipient could be taken from it.
    // Otherwise the reply goes to the sender.
    const bool goesElsewhere = isReply && getHeaderFieldUtf8("Reply-To", replyTo) && replyTo.containsChar('@') &&
                               addMultipleRecip(kTo, replyTo.getString());
    getHeaderFieldUtf8("From", from);
    from.trim2();
    if (isReply && !goesElsewhere && m_from.m_address.getSize() && !from.endsWith("<>"))  // as of MAILER-DAEMON
        addRecipient(kTo, m_from.m_friendlyName.getString(), m_from.m_address.getString());
    for (const char* name : {"From", "Reply-To"}) removeHeaderField(name);
    // Reads the Message-ID of the answered message, so it must run before generateMessageID sets a
    // new one.
    joinThread(isReply);
    replaceField("MIME-Version", "1.0");
    resetDate();
    generateMessageID(log);
    replaceField("X-Priority", "3 (Normal)");
}

// ---- For a browser ----

Email2* Email2::cloneToMht2(const StringBuffer& html, LogBase& log) const {
    // All changes are made to the copy, and this message stays as it is. The caller owns the
    // result.
    OwnedEmail copy(clone_v3(false));
    if (!copy) return nullptr;
    LogContextExitor context(log, "cloneToMht2");
    copy->dropAttachmentsForTempMht(html, log);
    // A page is made only if there is no HTML to show: for an alternative part without an HTML
    // form, or for a single plain text.
    const bool needsHtml = copy->isMultipartAlternative() ? !copy->getHtmlAlternative() : copy->hasType("text/plain");
    StringBuffer text;
    if (!needsHtml || !copy->getPlainTextBodyUtf8(text)) return copy.release();

    text.toCRLF();
    StringBuffer page;
    // The pre element keeps the line breaks and spaces of the text, and escaping keeps its "<" and
    // "&" from being read as markup.
    page.append3("<html><head></head><body><pre>", escapedForHtml(textOf(text)).getString(), "</pre></body></html>");
    _zvHtmlHelp::addCharsetMetaTag(page, "utf-8", log);
    DataBuffer body;
    body.takeString(page);
    // Set before setBody, which then keeps this charset, and it agrees with the tag that was just
    // added.
    copy->use_codepage(kUtf8);
    return copy->setBody(body, true, "text/html", log) ? copy.release() : nullptr;
}

// ---- Under a password ----

static constexpr char kOriginalEncodingField[] = "x-original-encoding";

static void collectNodes(Email2& node, std::vector<Email2*>& out) {
    // Each node comes before its parts. The methods below use the position in this list to match a
    // node with its new body.
    out.push_back(&node);
    for (int i = 0; i < node.getNumParts(); i++) collectNodes(*node.getPart(i), out);
}

// The body is base64 itself, and is encoded once more when it is written: stored messages are like that.
bool Email2::aesStandardEncryptAnsi(_zvCrypt& aes, _zvSymSettings& settings, LogBase& log) {
    std::vector<Email2*> nodes;
    collectNodes(*this, nodes);
    std::vector<StringBuffer> texts(nodes.size());
    // Works in two passes: everything is encrypted before the first node changes, so a failure
    // leaves the message as it was. Empty bodies, as containers have, are skipped in both.
    for (size_t i = 0; i < nodes.size(); i++) {
        DataBuffer encrypted;
        if (!nodes[i]->m_body.empty() &&
            !(aes.encryptAll(settings, nodes[i]->m_body, encrypted, log) &&
              ContentCoding().encodeBase64(encrypted.getData2(), encrypted.getSize(), texts[i]))) {
            return false;
        }
    }
    for (size_t i = 0; i < nodes.size(); i++) {
        if (nodes[i]->m_body.empty()) continue;
        nodes[i]->editBody().takeString(texts[i]);
        // The old encoding must be saved before the next step sets base64. Decryption restores it
        // from this field.
        nodes[i]->setHeaderField(kOriginalEncodingField, nodes[i]->getContentEncoding());
        nodes[i]->setContentEncodingNonRecursive("base64");
    }
    return true;
}

static bool decryptBody(const DataBuffer& body, _zvCrypt& aes, bool legacy, _zvSymSettings& settings, DataBuffer& out,
                        LogBase& log) {
    DataBuffer decoded;
    // Legacy bodies are taken as raw encrypted bytes. Others are decoded only if they look like
    // base64, so raw bytes work there too.
    const bool isEncoded = !legacy && ContentCoding::isBase64(body.getData2(), body.getSize());
    if (isEncoded && !ContentCoding::decodeBase64ToDb(body.getData2(), body.getSize(), decoded)) return false;
    // With the right password the padding comes off: 20 bytes, encrypted to 32, come back as 20.
    // If 32 bytes come back as 32, the padding was wrong, and so was the password. A size that
    // isn't a multiple of the block size is refused before decrypting.
    const DataBuffer& encrypted = isEncoded ? decoded : body;
    // The cipher leaves padding that is wrong where it is.
    return (encrypted.getSize() % aes.m_blockSize == 0 && aes.decryptAll(settings, encrypted, out, log) &&
            out.getSize() < encrypted.getSize()) ||
           failWith(log, "The password is wrong, or the body isn't encrypted.");
}

bool Email2::aesStandardDecryptAnsi(_zvCrypt& aes, bool legacy, _zvSymSettings& settings, LogBase& log) {
    LogContextExitor context(log, "email_aesDecrypt");
    std::vector<Email2*> nodes;
    collectNodes(*this, nodes);
    std::vector<DataBuffer> bodies(nodes.size());
    // Decrypts every body first, so a wrong password changes nothing in the message.
    for (size_t i = 0; i < nodes.size(); i++) {
        if (!nodes[i]->m_body.empty() && !decryptBody(nodes[i]->m_body, aes, legacy, settings, bodies[i], log))
            return false;
    }
    for (size_t i = 0; i < nodes.size(); i++) {
        if (nodes[i]->m_body.empty()) continue;
        StringBuffer encoding;
        // If the field is missing, the present encoding stays.
        if (nodes[i]->getHeaderFieldUtf8(kOriginalEncodingField, encoding))
            nodes[i]->setContentEncodingNonRecursive(encoding.getString());
        nodes[i]->removeHeaderField(kOriginalEncodingField);
        // Since both loops skip nodes with empty bodies, only buffers that the first loop filled
        // are moved here.
        nodes[i]->editBody().takeData(bodies[i]);
    }
    return true;
}
