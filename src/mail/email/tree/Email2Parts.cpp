// Attachments, related items, attached messages and reports: which nodes they are, and how new ones are placed.
#include <algorithm>
#include <string>
#include <unordered_set>

#include "core/codings/_zvUrlEncode.h"
#include "core/files/FileSys.h"
#include "mail/email/tree/EmailTree.h"
#include "objects/ClsStringArray.h"

using namespace mimetext;

namespace {

// What an HTML text refers to by "cid:" and a Content-ID.
class ShownItems {
  public:
    // Every "cid:" is found without regard to case, and its id runs up to a quote, angle bracket,
    // closing parenthesis or white space, or to the end of the text. Ids in a URL may be
    // percent-encoded while the header's is not, so "cid:logo%40x" is stored as "logo@x". Each
    // round cuts off at least the scheme itself, which is what ends the loop.
    explicit ShownItems(Text html) {
        constexpr char kScheme[] = "cid:";
        for (size_t at; (at = findNoCase(html, kScheme)) != npos;) {
            html.remove_prefix(at + strlen(kScheme));
            const Text coded = html.substr(0, html.find_first_of("\"'<> )\t\r\n"));
            html.remove_prefix(coded.size());
            StringBuffer id;
            _zvUrlEncode::percentDecode(coded.data(), sizeOf(coded), id);
            m_ids.insert(id.getString());
        }
    }
    // A part without a Content-ID never matches, even if the HTML holds a bare "cid:" that put an
    // empty id into the set.
    bool has(const Email2& part) const {
        StringBuffer id;
        part.getBareContentId(id);
        return id.getSize() && m_ids.count(id.getString());
    }

  private:
    std::unordered_set<std::string> m_ids;
};

}  // namespace

// ---- Which nodes are attachments ----

PartFacts Email2::getFacts(bool withParts) const {
    // The values are given by position, so their order must follow that of the members of
    // PartFacts.
    PartFacts facts{
        this,
        textOf(m_contentType.m_mediaType),
        textOf(m_disposition),
        textOf(m_contentType.m_name),
        textOf(m_filename),
        m_encoding.equalsIgnoreCase("base64"),
        hasType("text/plain") && header().hasHeaderMatchingUtf8("Content-Class", "*content-classes:message*", true)};
    // Without parts the list stays empty and the facts describe this node alone; with them the
    // whole tree below is described.
    for (int i = 0; withParts && i < getNumParts(); i++) facts.parts.push_back(getPart(i)->getFacts(true));
    return facts;
}

// Says whether this part merely carries on the text of the letter. Both must be plain text or have
// no type, and this one must have neither a name nor the marks of an attachment, or a text file
// sent along would be merged into the letter.
bool Email2::continues(const Email2& letter) const {
    const auto isPlain = [](const Email2& part) { return isOneOf(part.getContentType(), {"text/plain", ""}); };
    return isPlain(*this) && isPlain(letter) && !*getName() && !isEmailAttachment(true);
}

// Moves the first child that is not a file to the front and leaves the order of the others alone:
// a PDF, a style sheet, a text and a picture become text, PDF, style sheet, picture. Nothing moves
// if the text already leads or if there are only files.
void Email2::putTextFirst() {
    const auto isFile = [](const Email2& part) {
        return part.isEmailAttachment(true) || part.isMessage() || part.hasType("text/css");
    };
    int i = 0;
    while (i < getNumParts() && isFile(*getPart(i))) i++;
    if (i > 0 && i < getNumParts()) insertSubPartAtIndex(extractSubpartByIndex(i), 0);
}

// Joins later plain pieces to the first part, so "Hi" and "Bye" become "Hi", a line break and
// "Bye". Relies on putTextFirst having brought the text to index 0. With no parts the letter is
// null, but the loop's first test then fails before it is used.
void Email2::gatherText() {
    putTextFirst();
    Email2* const letter = getPart(0);
    ExtPtrArray pieces;
    for (int i = 1; i < getNumParts() && !letter->isEmailAttachment(true); i++) {
        Email2* const part = getPart(i);
        if (!part->continues(*letter)) continue;
        DataBuffer& text = letter->editText();
        // A part is listed for removal only once its text has been appended, so a failed append
        // loses nothing. The removal itself waits until after the loop, because it would shift the
        // indexes still to be visited.
        if (text.appendStr("\r\n") && text.append(part->editText())) pieces.appendPtr(part);
    }
    if (pieces.getSize()) dropParts(pieces);
}

void Email2::logAttachmentReason(const char* reason, LogBase& log) const {
    if (!log.m_verboseLogging) return;
    LogContextExitor context(log, "attachmentReason");
    log.LogData("contentType", getContentType());
    if (*getDisposition()) log.LogData("disposition", getDisposition());
    if (*getStoredFilename()) log.LogData("filename", getStoredFilename());
    if (*getName()) log.LogData("name", getName());
    log.LogInfo(reason);
}

// The list is kept until the change count of the tree moves on, so repeated calls by index are
// cheap. Verbose logging forces a new judgement, since the reasons are logged only while the parts
// are being judged. The result is the member itself, and a later call may refill it.
const ExtPtrArray& Email2::getAttachments(LogBase& log) {
    if (m_attachmentsAsOf != m_common.m_numChanges || log.m_verboseLogging) {
        m_attachments.removeAll();
        judgeParts(getFacts(true), [&](const PartFacts& facts, const PartRole& role) {
            // getFacts put the node's own pointer into the facts, so casting it back gives a node
            // of this tree, which is not const here.
            Email2* const part = const_cast<Email2*>(static_cast<const Email2*>(facts.part));
            part->logAttachmentReason(role.reason, log);
            // The reason is logged for whatever role was reported, but only the attachments enter
            // the list.
            if (role.kind == PartRole::kAttachment) m_attachments.appendPtr(part);
        });
        m_attachmentsAsOf = m_common.m_numChanges;
    }
    return m_attachments;
}

Email2* Email2::getAttachment(int i) {
    LogNull log;
    return nodeAt(getAttachments(log), i);
}

bool Email2::dropSingleAttachment(int i, LogBase& log) {
    // This call also brings m_attachments up to date, so it has to come before the next line reads
    // its size.
    Email2* const wanted = getAttachment(i);
    const int numBefore = getNumParts() - m_attachments.getSize();  // those that have the texts, mostly
    // The second argument is the index where the attachment probably sits: with five parts, three
    // of them attachments, attachment 1 is expected at 2 + 1 = 3. The detached node is owned here
    // and deleted on return.
    const OwnedEmail attachment(detach(wanted, numBefore + i));
    if (!attachment) return failWith(log, "Internal error in iterating attachments.");
    m_attachments.removeAt(i);  // the others stay attachments without it
    // Read after the detaching, so that the count covers this change too. Otherwise the next call
    // would judge the whole tree again, once for each attachment dropped in a row.
    m_attachmentsAsOf = m_common.m_numChanges;
    return true;
}

void Email2::dropAttachments() {
    LogNull log;
    // The attachments must be gone before the text is looked at, because a mixed part is unwrapped
    // only when a single part is left in it.
    dropParts(getAttachments(log));
    noteFormerText();
}

// One e-mail object often serves several recipients, and none of them is to get another's text.
void Email2::noteFormerText(const char* type) {
    // Marks the text as former only if it is the sole one, leaving calendars and style sheets out
    // of the count. HTML with a calendar beside it is marked, while plain text with HTML returns
    // at the second text and changes nothing.
    ExtPtrArray texts;
    enumerateAlternatives(texts);
    Email2* only = nullptr;
    for (int i = 0; i < texts.getSize(); i++) {
        Email2* const text = nodeAt(texts, i);
        if (text->hasType("text/calendar") || text->hasType("text/css")) continue;
        if (only) return;
        only = text;
    }
    // A caller that names a type wants only a text of that type marked, so a remaining text of
    // another type is left as it is.
    if (!only || (type && !only->equalsContentType(type))) return;
    Email2* const forms = findMultipartEnclosure(kAlternative);
    if (forms && forms->findMixedWithHtml()) return;  // its other pieces would stay
    // Later items belong to the next text.
    if (!only->m_isFormer) {
        for (int i = 0; i < getNumRelatedItems(); i++) getRelatedItem(i)->m_isFormer = true;
    }
    only->m_isFormer = true;
    // The flag lives in the common object, so it outlasts the node. An empty text does not set it,
    // nor does a text that is the only form but has related items.
    if (only->hasType("text/plain") && !only->m_body.empty() && (texts.getSize() > 1 || getNumRelatedItems() == 0))
        m_common.m_hadPlainText = true;
    // Without a type the text counts only as former; with one it is flagged as removed as well.
    if (type) only->m_isRemoved = true;
    if (isMultipartMixed() && getNumParts() == 1) unwrapLoneText();
}

// Beside it in a multipart/alternative, a picture would be another form, which readers show instead.
void Email2::unwrapLoneText() {
    // The alternative looked at is either the first part of a mixed node or this node itself. A
    // mixed part with an alternative around one plain text, then a PDF, becomes a mixed part with
    // the text and the PDF. An alternative around a lone HTML that is not former is kept.
    Email2* const forms = isMultipartMixed() && getNumParts() ? getPart(0) : this;
    const Email2* const only =
        forms->isMultipartAlternative() && forms->getNumParts() == 1 ? forms->getPart(0) : nullptr;
    if (only && (only->m_isFormer || only->hasType("text/plain"))) forms->becomeItsOnlyPart();
}

void Email2::warnOfMissingAttachments(LogBase& log) {
    // Counting uses a log of its own, so the reasons for each attachment do not end up in the
    // caller's log.
    LogNull quiet;
    StringBuffer count;
    if (getHeaderFieldUtf8("zvx-imap-numAttach", count) && count.intValue() > getNumAttachments(quiet))
        log.LogData("warning", "This e-mail was fetched without its attachments, so they stay behind.");
}

// Keeps the pictures that the HTML refers to and drops the other attachments along with attached
// messages, reports and digests. Without any HTML the set of shown items is empty, so no
// attachment is spared.
void Email2::dropAllButTexts() {
    LogNull log;
    const Email2* const html = findHtmlPart();
    const ShownItems shown(html ? textOf(html->m_body) : Text());
    ExtPtrArray pictures, others;
    // The call in the loop's condition also refreshes m_attachments, which the body reads. Nothing
    // may change the tree in here, which is why the parts are first sorted into two lists.
    for (int i = 0; i < getNumAttachments(log); i++) {
        Email2* const attachment = nodeAt(m_attachments, i);
        (shown.has(*attachment) ? pictures : others).appendPtr(attachment);
    }
    for (const Test isOther : {&Email2::isMessage, &Email2::isReportPart, &Email2::isMultipartDigest})
        collectEnclosed(isOther, true, others);
    dropParts(others);
    // Otherwise they would still count as attachments.
    for (int i = 0; i < pictures.getSize(); i++) nodeAt(pictures, i)->setContentDisposition1("inline");
}

void Email2::dropAttachmentsForTempMht(const StringBuffer& html, LogBase& log) {
    // Goes backwards, so that deleting a part does not shift those still to be visited.
    for (int i = getNumParts() - 1; i >= 0; i--) {
        Email2& part = *getPart(i);
        if (part.isMultipartRelated() || part.isMultipartMixed()) part.dropAttachmentsForTempMht(html, log);
        if (!part.isStrictAttachment()) continue;
        StringBuffer id;
        part.getBareContentId(id);
        // The id is looked for anywhere in the given HTML as a plain substring, with or without
        // "cid:" before it.
        if (id.getSize() && html.containsSubstring(id.getString())) {
            log.LogInfo("Not removing attachment because Content-ID is found in HTML body.");
            log.LogDataSb("contentId", id);
            continue;
        }
        LogContextExitor context(log, "removingStrictAttachment");
        log.LogData("contentType", part.getContentType());
        delete extractSubpartByIndex(i);
    }
}

// ---- New attachments and related items ----

static const char* withoutDirectory(const char* path) {
    // A backslash counts as a separator only if the path has no slash: "C:\docs\a.pdf" gives
    // "a.pdf", but "dir/a\b.txt" gives "a\b.txt". The result points into the path and lives no
    // longer than it does.
    const char* separator = strrchr(path, '/');
    if (!separator) separator = strrchr(path, '\\');
    return separator ? separator + 1 : path;
}

// Empty for an extension that isn't known.
static StringBuffer typeOfName(const char* path) {
    // The extension is lowered before the lookup, so "REPORT.PDF" is looked up as "pdf". A name
    // without a dot gets the general binary type, unlike one with an unknown extension.
    const char* dot = strrchr(path, '.');
    if (!dot) return "application/octet-stream";
    StringBuffer extension, type;
    setLowerCase(extension, dot + 1);
    Email2::getTypeFromExtension(extension.getString(), type);
    return type;
}

// Common start of files added by name, whether attachments or related items. The body is still
// empty, and the caller owns the node. Text is sent as quoted-printable, which stays mostly
// readable, and anything else as base64.
Email2* Email2::createNamedPart(_zvEmailCommon& common, const char* name, const StringBuffer& type) {
    Email2* node = createNewObject0(common);
    if (!node) return nullptr;
    node->m_isFile = true;
    node->setContentTypeUtf8(type.getString(), {name});
    node->setContentEncodingNonRecursive(type.beginsWithIgnoreCase("text") ? "quoted-printable" : "base64");
    return node;
}

Email2* Email2::createAttachmentFromDataUtf8(_zvEmailCommon& common, const char* filename, const char* type,
                                             const DataBuffer& data) {
    if (!filename || !*filename) filename = "attach.dat";
    // A type of mere white space counts as none, and the name then decides. The lookup uses the
    // full name, while the headers get it without the directory: "C:/tmp/a.pdf" is stored as
    // "a.pdf" with the type for "pdf".
    StringBuffer mediaType = trimmed(textOf(type)).empty() ? typeOfName(filename) : stringOf(trimmed(type));
    if (mediaType.getSize() == 0) mediaType.append("application/octet-stream");
    OwnedEmail node(createNamedPart(common, withoutDirectory(filename), mediaType));
    if (!node || !node->m_body.append(data)) return nullptr;
    node->setContentDispositionUtf8("attachment", withoutDirectory(filename));
    node->refreshContentTypeHeader();
    return node.release();
}

Email2* Email2::createAttachmentFromFileX(_zvEmailCommon& common, const XString& path, const char* type, LogBase& log) {
    LogContextExitor context(log, "createEmailAttachmentFromFile");
    // The node is built around an empty body and the file is then loaded straight into it, so its
    // data need not be copied from a second buffer.
    OwnedEmail node(createAttachmentFromDataUtf8(common, path.getUtf8(), type, DataBuffer()));
    if (node && node->m_body.loadFileX(path, log)) return node.release();
    LogNull quiet;
    bool unableToCheck;
    // The call fills unableToCheck, so it has to stand before the flag is read. A file is reported
    // as absent only if the check itself could be made.
    if (!FileSys::fileExistsX(path, unableToCheck, &quiet) && !unableToCheck) log.LogError("file does not exist");
    log.LogError("Failed to load file.");
    return nullptr;
}

// Takes over the node whatever the outcome: it is released only once this node is known to be
// mixed, and is deleted here if the conversion fails.
bool Email2::addAttachment(Email2* node) {
    OwnedEmail attachment(node);
    if (node) node->labelUtf8();
    return node && (isMultipartMixed() || convertToMultipartX("multipart/mixed")) &&
           appendSubPart(attachment.release());
}

// Nodes without a name are passed over, since setting one would make a plain body look like a
// file. The whole tree is walked.
void Email2::removeAttachmentPaths() {
    if (m_filename.getSize() || *getName()) {
        StringBuffer name;
        getFilenameUtf8(name);
        name.stripDirectory();
        setFilenameUtf8(name.getString());
    }
    for (int i = 0; i < getNumParts(); i++) getPart(i)->removeAttachmentPaths();
}

// Takes over the node and hands it back to the caller. It must not be null, so callers test it
// first.
static Email2* locatedAt(const char* name, OwnedEmail node) {
    node->setContentDispositionUtf8("inline", name);
    node->setHeaderField("Content-Location", name);
    return node.release();
}

// For items that the HTML is to refer to by "cid:", so a node that gets no Content-ID is given up.
// An empty name gives null as well.
Email2* Email2::createRelatedFromDataUtf8(_zvEmailCommon& common, const char* name, const DataBuffer& data,
                                          LogBase& log) {
    OwnedEmail node(*name ? createNamedPart(common, name, typeOfName(name)) : nullptr);
    if (!node || !node->m_body.append(data)) return nullptr;
    if (node->generateContentId(log)) return node.release();
    log.LogError("Failed to generate Content-ID for related item (2)");
    return nullptr;
}

static bool loadRelated(const char* path, DataBuffer& body, LogBase& log) {
    return body.loadFileUtf8(path, &log) || failWith(log, "File does not exist, or cannot open file.");
}

Email2* Email2::createRelatedFromFileUtf8(_zvEmailCommon& common, const char* path, LogBase& log) {
    // A path that ends in a separator leaves an empty name, which gives null before the file is
    // opened.
    OwnedEmail node(createRelatedFromDataUtf8(common, withoutDirectory(path), DataBuffer(), log));
    return node && loadRelated(path, node->m_body, log) ? node.release() : nullptr;
}

// The item is found by its Content-Location instead of a Content-ID, so the name is kept whole,
// directories included, to match what the HTML says.
Email2* Email2::createRelatedFromDataNoCid(_zvEmailCommon& common, const char* name, const DataBuffer& data) {
    OwnedEmail node(*name ? createNamedPart(common, name, typeOfName(name)) : nullptr);
    return node && node->m_body.append(data) ? locatedAt(name, std::move(node)) : nullptr;
}

Email2* Email2::createRelatedFromFileNoCid(_zvEmailCommon& common, const char* path, const char* name, LogBase& log) {
    // The type comes from the path on disk and the name from the caller, so "tmp/x.png" may be
    // sent as "images/logo" and still be typed as a PNG.
    OwnedEmail node(createNamedPart(common, name, typeOfName(path)));
    return node && loadRelated(path, node->m_body, log) ? locatedAt(name, std::move(node)) : nullptr;
}

// ---- Related items ----

static int firstItemIn(const Email2& related) {
    // HTML that leads the enclosure is the body and not an item. With HTML and two pictures, items
    // 0 and 1 are children 1 and 2; with the pictures alone they are children 0 and 1.
    return related.getNumParts() && related.getPart(0)->equalsContentType("text/html") ? 1 : 0;
}

int Email2::getNumRelatedItems() {
    const Email2* related = findMultipartEnclosure(kRelated);
    return related ? related->getNumParts() - firstItemIn(*related) : 0;
}

Email2* Email2::getRelatedItem(int i) {
    const Email2* related = findMultipartEnclosure(kRelated);
    return related && i >= 0 && i < related->getNumParts() ? related->getPart(i + firstItemIn(*related)) : nullptr;
}

// A plain text that leads the enclosure is the body as well, unless it was added by a name.
static int firstDroppableIn(const Email2& related) {
    // Stricter than firstItemIn, which skips only HTML. A leading multipart, such as an
    // alternative with the texts, is counted as item 0 yet must not be deleted, as the letter
    // would go with it.
    const Email2* first = related.getPart(0);
    return first && (firstItemIn(related) || first->isMultipart() ||
                     (first->typeBeginsWith("text/") && !*first->getName()))
               ? 1
               : 0;
}

void Email2::dropRelatedItem(int i) {
    // An item can only come from an existing enclosure, so the pointer in the next line is known
    // not to be null.
    if (!getRelatedItem(i)) return;
    Email2& related = *findMultipartEnclosure(kRelated);
    const int index = i + firstItemIn(related);
    if (index >= firstDroppableIn(related)) delete related.extractSubpartByIndex(index);
}

// A list's footer, or a file without a disposition. Behind a lone text, new related items would take it along.
static bool hasTextBehindFirst(const Email2& letter) {
    for (int i = 1; letter.isMultipartMixed() && i < letter.getNumParts(); i++) {
        if (letter.getPart(i)->typeBeginsWith("text/") && !letter.getPart(i)->isStrictAttachment()) return true;
    }
    return false;
}

// Its text takes its place, unless that would count as an attachment or as another letter there.
static void dropEnclosure(Email2& parent, int i) {
    const Email2* const text = parent.getPart(i)->getPart(0);
    // In an alternative the index is just the rank of the form, so a text may take over any place
    // there. Elsewhere only index 0 belongs to the letter. On these returns the enclosure stays
    // around its text.
    if (text && (text->isEmailAttachment(true) || (i > 0 && !parent.isMultipartAlternative()))) return;
    if (text && hasTextBehindFirst(parent)) return;
    // The enclosure is owned here, so it is deleted once its first child has moved to the place it
    // had. An empty one simply goes.
    const OwnedEmail enclosure(parent.extractSubpartByIndex(i));
    if (text) parent.insertSubPartAtIndex(enclosure->extractSubpartByIndex(0), i);
}

void Email2::dropRelatedItems() {
    _zvParentEmailPtr place;
    if (Email2* const related = findMultipartEnclosureV2(kRelated, place)) {
        // The number to keep is fixed before anything is deleted. With HTML and two pictures,
        // children 2 and 1 go and child 0 stays.
        for (int i = related->getNumParts() - 1, kept = firstDroppableIn(*related); i >= kept; i--)
            delete related->extractSubpartByIndex(i);
        // An enclosure without a parent has nowhere to hand its text, so it stays.
        if (place.m_parent) dropEnclosure(*place.m_parent, place.m_index);
    }
    noteFormerText();
}

// Some mailers put pictures between several pieces of HTML, which together are one of the forms. Null when that is a
// single text.
Email2* Email2::findMixedWithHtml() {
    // Meant to be called on the alternative. The HTML is compared by pointer and only two levels
    // are searched, so just the mixed form that directly holds it is returned.
    const Email2* const html = getHtmlAlternative();
    for (int i = 0; i < getNumParts(); i++) {
        Email2& form = *getPart(i);
        for (int k = 0; form.isMultipartMixed() && k < form.getNumParts(); k++) {
            if (form.getPart(k) == html) return &form;
        }
    }
    return nullptr;
}

// Takes over the node and places it by the shape of the tree. An existing enclosure gets it at its
// end, and a letter that is neither mixed nor has an alternative becomes an enclosure itself.
// Otherwise a new enclosure is made inside the alternative, or at the front of the mixed part.
bool Email2::addRelatedContent(Email2* node) {
    OwnedEmail item(node);
    if (!item) return false;
    item->labelUtf8();
    Email2* related = findMultipartEnclosure(kRelated);
    if (related) return related->appendSubPart(item.release());
    // Has to come before the alternative is looked up, since it may remove that very node.
    if (!hasTextBehindFirst(*this)) unwrapLoneText();
    Email2* alternative = findMultipartEnclosure(kAlternative);
    if (!alternative && !isMultipartMixed())
        return convertToMultipartX("multipart/related") && appendSubPart(item.release());

    related = createEmptyMultipart(m_common, "multipart/related");
    // The enclosure takes the place of the first HTML within the mixed form: picture, HTML,
    // picture becomes picture, enclosure with HTML and the new item, picture. The search loop
    // needs no end test, because the form was chosen for having the HTML among its parts.
    if (Email2* const inner = alternative ? alternative->findMixedWithHtml() : nullptr) {
        int i = 0;
        while (!inner->getPart(i)->hasType("text/html")) i++;
        if (!inner->insertSubPartAtIndex(related, i)) return false;
        inner->moveFirstHtmlTo(*related, -1);
        return related->appendSubPart(item.release());
    }
    // In an alternative the last form is the preferred one, so the enclosure with the HTML goes to
    // the end. In a mixed part it goes to the front, where the letter is expected.
    if (!(alternative ? alternative->appendSubPart(related) : insertSubPartAtIndex(related, 0))) return false;
    if (alternative) alternative->moveFirstHtmlTo(*related, -1);
    // Without an alternative, the loose parts of the letter move behind each other into the
    // enclosure. Taking one out shifts the next to its index, so i steps back: with enclosure,
    // HTML and an attached PDF, the HTML at 1 moves, then the PDF at 1 is tested and stays.
    for (int i = 1; !alternative && i < getNumParts(); i++) {
        const Email2& part = *getPart(i);
        if (!part.isMultipart() && !part.isMessage() && !part.isEmailAttachment(true))
            related->appendSubPart(extractSubpartByIndex(i--));
    }
    return related->appendSubPart(item.release());
}

// Turns attachments that the HTML shows by "cid:" into related items. A mixed part with an
// alternative and a logo first becomes a mixed part with only the alternative, whose HTML now
// shares an enclosure with the logo; the needless mixed part is then replaced by the alternative.
void Email2::fixRelated(LogBase& log) {
    LogContextExitor context(log, "fixRelated");
    const Email2* htmlPart = findHtmlPart();
    if (!htmlPart || getNumAttachments(log) == 0) return;
    const ShownItems shown(textOf(htmlPart->m_body));
    ExtPtrArray found, items;
    // The matches are gathered first, as dropParts changes the tree that m_attachments describes.
    // With a second list it hands over the nodes, which addRelatedContent then takes.
    for (int i = 0; i < m_attachments.getSize(); i++) {
        if (shown.has(*nodeAt(m_attachments, i))) found.appendPtr(nodeAt(m_attachments, i));
    }
    dropParts(found, &items);
    for (int i = items.getSize() - 1; i >= 0; i--) {
        nodeAt(items, i)->setContentDisposition1("inline");  // or it would still count as an attachment
        addRelatedContent(nodeAt(items, i));
    }

    if (!isMultipartMixed() || getNumParts() != 1 || !getPart(0)->isMultipartAlternative()) return;
    becomeItsOnlyPart();
}

// ---- Attached messages and reports ----

// Below a mixed part or a report, only other mixed parts are searched, and on request other reports.
void Email2::collectEnclosed(Test isWanted, bool inReportsOfReports, ExtPtrArray& out) {
    // A match ends the descent, so a message inside an attached message is not listed by itself.
    // This node is tested too and may be the only result.
    if ((this->*isWanted)()) {
        out.appendPtr(this);
        return;
    }
    // A message inside a related part is thus found if that part is the root, but not if it lies
    // in a mixed part.
    const bool isChoosy = isMultipartMixed() || isMultipartReport();
    for (int i = 0; i < getNumParts(); i++) {
        Email2& part = *getPart(i);
        if (!isChoosy || (part.*isWanted)() || part.isMultipartMixed() ||
            (inReportsOfReports && part.isMultipartReport()))
            part.collectEnclosed(isWanted, inReportsOfReports, out);
    }
}

// The MIME text becomes the body as it is and is parsed only when loadMessageInside reads it back.
bool Email2::attachMessage(const DataBuffer& mime) {
    OwnedEmail node(createNewObject0(m_common));
    if (!node || !node->m_body.append(mime)) return false;
    node->setContentTypeUtf8("message/rfc822", {});
    return addAttachment(node.release());
}

// Counting, fetching and removing use the same walk with the same arguments, so an index means the
// same message in each. They must be changed together.
int Email2::getNumAttachedMessages() {
    ExtPtrArray messages;
    collectEnclosed(&Email2::isMessage, false, messages);
    return messages.getSize();
}

Email2* Email2::getAttachedMessagePart(int index) {
    ExtPtrArray messages;
    collectEnclosed(&Email2::isMessage, false, messages);
    return nodeAt(messages, index);
}

// Parses the body into a tree with a common object of its own, so the result does not depend on
// this e-mail. Null if the text could not be copied in full or not be parsed.
Email2* Email2::loadMessageInside(SystemCerts* unwrapWith, LogBase& log) const {
    StringBuffer text;
    if (!appendExactly(text, textOf(m_body))) return nullptr;
    Email2* message = onFreshCommon([&](_zvEmailCommon& common) {
        return createFromMimeText2(common, text, {unwrapWith, true}, log);
    });
    if (message) message->removePrivateFields();
    return message;
}

Email2* Email2::getAttachedMessage(int index, SystemCerts* unwrapWith, LogBase& log) {
    LogContextExitor context(log, "getAttachedMessage");
    const Email2* part = getAttachedMessagePart(index);
    return part ? part->loadMessageInside(log.hasOption("NoUnwrapAttachedMessage") ? nullptr : unwrapWith, log)
                : nullptr;
}

// The temporary owner deletes the detached message at the end of the statement; the result says
// whether there was one.
bool Email2::removeAttachedMessage(int index) { return OwnedEmail(detach(getAttachedMessagePart(index))) != nullptr; }

void Email2::removeAttachedMessages() {
    ExtPtrArray messages;
    collectEnclosed(&Email2::isMessage, false, messages);
    dropParts(messages);
}

// Only a node that is itself a digest is counted; for others the loop never starts and the result
// is 0.
int Email2::getNumDigests() const {
    int count = 0;
    for (int i = 0; isMultipartDigest() && i < getNumParts(); i++) {
        if (getPart(i)->isMessage()) count++;
    }
    return count;
}

Email2* Email2::getNthDigest(int index, SystemCerts* unwrapWith, LogBase& log) const {
    constexpr int kLastIndex = 10000;
    for (int i = 0, count = 0; isMultipartDigest() && index <= kLastIndex && i < getNumParts(); i++) {
        // The count rises only at messages, so with a text and two messages, index 1 gives the
        // second message, which is child 2.
        if (getPart(i)->isMessage() && count++ == index) return getPart(i)->loadMessageInside(unwrapWith, log);
    }
    return nullptr;
}

int Email2::getNumReports() {
    ExtPtrArray reports;
    // Reports nested in reports are included, unlike in the search for messages. getReport must
    // pass the same flag, or its indexes would not fit this count.
    collectEnclosed(&Email2::isReportPart, true, reports);
    return reports.getSize();
}

bool Email2::getReport(int index, StringBuffer& out) {
    out.clear();
    ExtPtrArray reports;
    collectEnclosed(&Email2::isReportPart, true, reports);
    return nodeAt(reports, index) && out.append(nodeAt(reports, index)->m_body);
}

// ---- The fields of a report ----

const DataBuffer* Email2::findDeliveryStatus(int callerNumber, LogBase& log) {
    // The order is a ranking: the first type that has a part decides, and if its body is empty the
    // later types are not tried. The result points into that part's body and is valid only as long
    // as the part is. The caller's number serves only to tell the callers apart in the log.
    for (const char* type : {"message/delivery-status", "message/global-delivery-status",
                             "message/disposition-notification", "message/feedback-report"}) {
        const Email2* part = findContentType(type);
        if (!part) continue;
        if (part->m_body.empty()) log.LogError("Delivery-status information is empty");
        return part->m_body.empty() ? nullptr : &part->m_body;
    }
    StringBuffer message;
    message.append_d("No message/delivery-status MIME part found (%d)", callerNumber);
    log.LogError(message.getString());
    return nullptr;
}

bool Email2::getDeliveryStatusContent(XString& out, LogBase& log) {
    out.clear();
    const DataBuffer* status = findDeliveryStatus(3, log);
    if (!status) return false;
    const StringBuffer text = stringOf(*status);
    // Old mailers may send other encodings, so bytes that are not valid UTF-8 are read as ANSI.
    return text.isValidUtf8() ? out.appendSbUtf8(text) : out.appendAnsi(text.getString());
}

// Its blocks, about the message and about each recipient, become one.
static bool loadStatusFields(const DataBuffer* status, MimeHeader& fields, LogBase& log) {
    if (!status) return false;
    StringBuffer text;
    // An empty line would end a MIME header, so such lines are left out: "A: 1", an empty line and
    // "B: 2" become two adjoining fields. The lines kept are not trimmed, as leading white space
    // marks a folded field.
    for (Text rest = textOf(*status); !rest.empty();) {
        const Text line = rest.substr(0, rest.find_first_of("\r\n"));
        if (!trimmed(line).empty()) append(text, line) && text.append("\r\n");
        // Removes one character of the line break. After "\r\n" the "\n" remains and is then read
        // as an empty line, which is skipped. The minimum guards the last line, which may have no
        // break after it.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    fields.loadWholeText(text.getString(), text.getSize(), 0, nullptr, log);
    return true;
}

bool Email2::getDeliveryStatusInfo(const char* fieldName, StringBuffer& out, LogBase& log) {
    out.clear();
    MimeHeader fields;
    // A field that exists but is empty gives false, the same as one that is absent.
    return loadStatusFields(findDeliveryStatus(1, log), fields, log) && fields.getMimeFieldUtf8(fieldName, out) &&
           out.getSize();
}

// Adds one entry for each Final-Recipient field, behind whatever the array already holds. "rfc822;
// someone" gives "someone": the prefix goes first, then the space it leaves is trimmed. A status
// without such fields still gives true.
bool Email2::getDsnFinalRecipients(ClsStringArray& addresses, LogBase& log) {
    MimeHeader fields;
    if (!loadStatusFields(findDeliveryStatus(2, log), fields, log)) return false;
    for (int i = 0; i < fields.getNumFields(); i++) {
        if (!fields.getMimeField(i)->nameEquals("Final-Recipient")) continue;
        StringBuffer address(fields.getMimeField(i)->getValueSb());
        address.replaceFirstOccurance("rfc822;", "", true);
        address.trim2();
        if (!addresses.appendUtf8(address.getString())) return false;
    }
    return true;
}
