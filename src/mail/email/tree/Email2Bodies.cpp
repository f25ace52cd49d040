// The texts of a message: finding them, setting them, and the charset that they need.
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/ConvertText.h"
#include "core/text/UnicodeInfo.h"
#include "html/_zvHtml.h"
#include "html/_zvHtmlHelp.h"
#include "mail/email/tree/EmailTree.h"

using namespace mimetext;

// ---- Finding ----

bool Email2::isNotAlternativeBody() const {
    // A container is not judged itself: the methods below go down into it and judge its parts one
    // by one.
    if (typeBeginsWith("multipart/")) return false;
    if (isMessage()) return isEmailAttachment(false);
    // A file name alone makes no attachment. A text named notes.txt in quoted-printable still
    // counts as a body, while the same text in base64 does not.
    return hasDisposition("attachment") || (*getName() && m_encoding.equalsIgnoreCase("base64")) ||
           m_contentType.m_name.endsWithIgnoreCase(".pem") || hasType("application/edifact") ||
           hasType("application/smil");
}

// Follows part 0 downwards until a node has no parts. A leaf returns itself, so the reference is
// valid for every node.
Email2& Email2::firstLeaf() { return getNumParts() ? getPart(0)->firstLeaf() : *this; }

bool Email2::getOwnText(StringBuffer& out, int codePage) const {
    const Text body = textOf(m_body);
    // A code page that belongs to this node wins over the one that the caller passes.
    if (m_ownCodePage) codePage = m_ownCodePage;
    // In a charset such as ISO-2022-JP, plain 7-bit bytes can stand for other characters. Such a
    // body would pass for Unicode text below, so it has to be converted all the same.
    const bool hasEscapes = !extendsAscii(codePage) && is7bit(body);
    // Only the body of a file can be in a foreign charset here. Text that went through
    // replaceEmailBody has m_isFile cleared and is handed out byte for byte.
    if (!m_isFile || (isUnicodeText(body) && !hasEscapes)) return appendExactly(out, body);
    if (codePage == kUsAscii) codePage = kWindows1252;  // it has 8-bit letters
    // A byte order mark overrules the code page only where it names a wide one. Other marks leave
    // the choice as it is.
    if (const int marked = codePageByMark(body); isWideCodePage(marked)) codePage = marked;
    DataBuffer utf8;
    convertText(codePage, kUtf8, body.data(), sizeOf(body), utf8);
    return !utf8.isIncomplete() && appendExactly(out, textOf(utf8));
}

bool Email2::getEffectiveText(StringBuffer& out) const {
    if (getNumParts()) {
        // Steps over a leading attachment only if a second part exists and is a body. Otherwise
        // part 0 is used, whatever it is.
        const bool skipsFirst = getPart(0)->isNotAlternativeBody() && getPart(1) && !getPart(1)->isNotAlternativeBody();
        return getPart(skipsFirst ? 1 : 0)->getEffectiveText(out);
    }
    for (const char* type : {"application", "image", "video", "audio"}) {
        // Success with out left untouched: data of these types has no text, but that is no failure
        // to the caller.
        if (typeBeginsWith(type)) return true;
    }
    return getOwnText(out);
}

static void addUnlessTypeIsListed(Email2& node, ExtPtrArray& list) {
    constexpr int kMostTypes = 1000;  // or a hostile message would take quadratic time
    // Nodes that aren't text, attachments, and anything beyond the limit are left out silently.
    if (!node.typeBeginsWith("text/") || node.isNotAlternativeBody() || list.getSize() >= kMostTypes) return;
    for (int i = 0; i < list.getSize(); i++) {
        // The first node of a type wins, so a message with two text/plain parts counts one plain
        // text. The indexes of getAlternative rest on this.
        if (nodeAt(list, i)->equalsContentType(node.getContentType())) return;
    }
    // The list merely points into the tree. That is why getAlternative may return a node after its
    // own list is gone.
    list.appendPtr(&node);
}

void Email2::collectAlternatives(ExtPtrArray& out) {
    // Takes the test as a pointer to a member function and goes into those parts that pass it, in
    // their order.
    const auto descendInto = [&](Test isWanted) {
        for (int i = 0; i < getNumParts(); i++) {
            if ((getPart(i)->*isWanted)()) getPart(i)->collectAlternatives(out);
        }
    };
    if (getNumParts() == 0) {
        addUnlessTypeIsListed(*this, out);
    } else if (isMultipartMixed()) {
        for (int i = 0; i < getNumParts(); i++) getPart(i)->collectAlternatives(out);
    } else if (hasType("multipart/signed")) {
        // The signed content is the first part whose type doesn't mention pkcs7. The loop relies
        // on getPart returning null behind the last part, and a message of nothing but signatures
        // adds nothing.
        int i = 0;
        while (getPart(i) && contains(getPart(i)->getContentType(), "pkcs7")) i++;
        if (getPart(i)) getPart(i)->collectAlternatives(out);
    } else if (isMultipartRelated() || isMultipartAlternative()) {
        for (int i = 0; i < getNumParts(); i++) {
            Email2& part = *getPart(i);
            // Leaves and nested related or alternative parts are entered here. Other multiparts
            // are passed over, and of these only mixed ones get a turn, further down.
            if (!part.isMultipart() || part.isMultipartAlternative() || part.isMultipartRelated())
                part.collectAlternatives(out);
        }
        // Mixed parts come last, so their texts count only for types that no direct form has. For
        // alternative{mixed{html, pdf}, plain} the list is plain, then html.
        if (isMultipartAlternative()) descendInto(&Email2::isMultipartMixed);
    }
}

void Email2::enumerateAlternatives(ExtPtrArray& out) {
    // A node with neither type nor disposition is its own single alternative. collectAlternatives
    // would drop it, since its type doesn't begin with "text/".
    if (!*getContentType() && !*getDisposition()) {
        out.appendPtr(this);
    } else {
        collectAlternatives(out);
    }
}

int Email2::getNumAlternatives() {
    ExtPtrArray list;
    enumerateAlternatives(list);
    return list.getSize();
}

Email2* Email2::getAlternative(int i) {
    ExtPtrArray list;
    // The tree is walked anew on each call, so an index from getNumAlternatives holds only until
    // the tree changes.
    enumerateAlternatives(list);
    return nodeAt(list, i);
}

Email2* Email2::getAlternativeByContentType(const char* type) {
    ExtPtrArray list;
    enumerateAlternatives(list);
    for (int i = 0; i < list.getSize(); i++) {
        if (nodeAt(list, i)->equalsContentType(type)) return nodeAt(list, i);
    }
    return nullptr;
}

// Right behind it.
bool Email2::isHtmlOf(const Email2& text) const {
    return text.hasType("text/plain") && hasType("text/html") && !isNotAlternativeBody() && !m_isFile;
}

Email2* Email2::getHtmlOfLetter() {
    for (int i = 0; isMultipartMixed() && i < getNumParts(); i++) {
        Email2 &part = *getPart(i), *next = getPart(i + 1);
        // Parts without any text, such as a leading picture, are skipped. The first part that has
        // one decides the result, and later parts are not searched.
        if (part.getNumAlternatives() == 0) continue;
        // In mixed{plain, html, pdf} the HTML right behind the plain text is returned. In
        // mixed{pdf, alternative{plain, html}} the search goes on inside the alternative part.
        return next && next->isHtmlOf(part) ? next : part.getHtmlOfLetter();
    }
    // A mixed node gets here only if none of its parts has a text.
    return isMultipartMixed() ? nullptr : getHtmlAlternative();
}

// An attachment that comes first is no body: setting one would overwrite it.
Email2* Email2::findFirstBody(const char* type) {
    if (isMultipartAlternative()) return getAlternativeByContentType(type);
    // Mail without a Content-Type is plain text by the MIME standard, so it matches a search for
    // that type.
    const bool isUntypedText = !*getContentType() && equalsNoCase(type, "text/plain");
    if (!isMultipart()) return hasType(type) || isUntypedText ? this : nullptr;
    // Only the first part is followed. A body further back isn't found here, and setBody then
    // looks for another place.
    return getNumParts() && !getPart(0)->isStrictAttachment() ? getPart(0)->findFirstBody(type) : nullptr;
}

bool Email2::getHtmlBodyUtf8(StringBuffer& out) {
    const Email2* part = hasType("text/html") ? this : getHtmlAlternative();
    return part && part->getEffectiveText(out);
}

bool Email2::getPlainTextBodyUtf8(StringBuffer& out) {
    // The first part of a report is the explanation for people, and the others are meant for
    // programs.
    if (isMultipartReport() && getNumParts()) return getPart(0)->getEffectiveText(out);
    const Email2* part = hasType("text/plain") ? this : getPlainTextAlternative();
    return part && part->getEffectiveText(out);
}

void Email2::captureHyperlinkUrls(ExtPtrArraySb& urls) {
    // The plain text goes through the HTML parser as well, with a fresh document for each text.
    // Texts that are missing or can't be read are skipped, and the others still add their links.
    for (const Email2* part : {getPlainTextAlternative(), getHtmlAlternative(), this}) {
        StringBuffer html;
        if (!part || !part->getEffectiveText(html)) continue;
        _zvHtml document;
        document.setHtml(html);
        document.unSpam();
        document.getHyperlinkUrls2(urls);
    }
}

// ---- The charset ----

static bool fits(const DataBuffer& utf8, int codePage) {
    // Pure 7-bit text reads the same in each code page that extends ASCII, so the conversion is
    // spared.
    if (is7bit(textOf(utf8)) && extendsAscii(codePage)) return true;
    DataBuffer converted;
    return codePage != kUsAscii && convertToLabelled(codePage, textOf(utf8), converted);
}

// For 8-bit text in a message that has no charset yet.
int Email2::chooseFirstCharset(const DataBuffer& utf8, LogBase& log) const {
    // The order of preference is the code page detected in the header, then the one suggested by
    // the scripts in the text, then iso-8859-1, iso-8859-2 and at last utf-8, which can hold
    // everything.
    if (const int detected = m_header.getDetectedCP(); detected > 0 && fits(utf8, detected)) return detected;
    DataBuffer utf16;
    convertWhole(kUtf8, kUtf16, textOf(utf8), utf16);
    UnicodeInfo scripts;
    // The size is in bytes and a UTF-16 unit takes two, so 10 bytes are passed as 5 units.
    scripts.ExamineUnicode(utf16.getData2(), static_cast<int>(utf16.getSize() / 2));
    _zvCharset suggested;
    const XString& preferred = m_common.m_preferredCharset;
    scripts.suggestCharset(suggested, preferred.isEmpty() ? nullptr : preferred.getUtf8(), utf8, log);
    if (suggested.getCodePage()) return suggested.getCodePage();
    if (fits(utf8, kLatin1)) return kLatin1;
    // A Polish "ł" is missing in iso-8859-1 but present in iso-8859-2, whereas Cyrillic letters
    // are in neither and end up as utf-8.
    return fits(utf8, kLatin2) ? kLatin2 : kUtf8;
}

void Email2::chooseCharsetIfNecessary(const DataBuffer& utf8, LogBase& log) {
    int codePage = get_charset_codepage();
    // Utf-8 needs no change. An empty body settles nothing, so a later one can still choose the
    // charset.
    if (codePage == kUtf8 || utf8.empty()) return;
    const bool isPlain = is7bit(textOf(utf8));
    // Without a charset, 7-bit text becomes us-ascii. That isn't final: the next step replaces
    // us-ascii once a text with 8-bit letters arrives.
    if (codePage == 0) return use_codepage(isPlain ? kUsAscii : chooseFirstCharset(utf8, log));
    if (codePage == kUsAscii && !isPlain) {
        // If no preferred charset is known, us-ascii stays here, fails the test with fits below,
        // and the text falls through to utf-8.
        if (const int preferred = codePageOf(m_common.m_preferredCharset.getUtf8())) codePage = preferred;
    }
    // Wide code pages are accepted without a trial conversion. The others must be able to hold
    // this text.
    if (codePage == kUtf8 || isWideCodePage(codePage) || fits(utf8, codePage)) return use_codepage(codePage);
    logVerbose(log, "Unable to convert text body to existing code page.  Choosing utf-8 for all text bodies...");
    use_codepage(kUtf8);
}

void Email2::chooseCharsetIfNecessaryX(const XString& text, LogBase& log) {
    DataBuffer utf8;
    utf8.borrowData(text.getUtf8(), text.getSizeUtf8());
    chooseCharsetIfNecessary(utf8, log);
}

bool declareHtmlCharset(StringBuffer& html, const char* charset, LogBase& log) {
    StringBuffer declared;
    _zvHtmlHelp::getCharset(html, declared);
    // Returns false with html untouched if the right charset is declared already. Callers take
    // true as the sign to store the page.
    if (declared.equalsIgnoreCase(charset)) return false;
    // The old tag goes first, or the page would declare two charsets.
    _zvHtmlHelp::removeCharsetMetaTag(html);
    _zvHtmlHelp::addCharsetMetaTag(html, charset, log);
    return true;
}

void Email2::prepHtmlBody(DataBuffer& body, LogBase& log) {
    LogContextExitor context(log, "prepHtmlBody", log.m_verboseLogging);
    // The tag below is derived from the message's charset, so one has to be chosen before. An
    // existing charset is kept here even if the text doesn't fit: callers check that with
    // chooseCharsetIfNecessary.
    if (!get_charset_codepage()) chooseCharsetIfNecessary(body, log);
    const int codePage = get_charset_codepage();
    // Text with zero bytes, such as UTF-16, can't be edited as a plain string and stays as it is.
    if (codePage == 0 || contains(textOf(body), '\0')) return;
    StringBuffer html = stringOf(body), declared;
    bool changed = _zvHtmlHelp::ensureStructure(html);
    _zvHtmlHelp::getCharset(html, declared);
    // ASCII letters look the same in all these charsets, so a page that declares nothing needs no
    // tag. A page that declares another charset is still corrected below.
    const bool needsNoTag =
        codePage == kUsAscii || (is7bit(textOf(body)) && (extendsAscii(codePage) || codePage == kUtf8));
    // Leaves body untouched, since the structure was only added to the local copy.
    if (declared.getSize() == 0 && needsNoTag) return;
    // Code pages are compared rather than names, so another name for the same charset causes no
    // rewrite.
    if (codePageOf(textOf(declared)) != codePage)
        changed = declareHtmlCharset(html, get_charset_name(), log) || changed;
    if (changed && !html.isIncomplete()) body.takeString(html);
}

bool Email2::updateHtmlMetaCharset(LogBase& log) {
    // Without a charset there is nothing to declare, and the result is false. True means that an
    // HTML part was found, not that it changed.
    Email2* part = get_charset_codepage() ? findHtmlPart() : nullptr;
    if (part) prepHtmlBody(part->m_body, log);
    return part != nullptr;
}

// ---- Setting ----

// An empty type leaves the one that is there.
void Email2::replaceEmailBody(DataBuffer& body, bool isText, const char* type) {
    if (*type) setLowerCase(m_contentType.m_mediaType, type);
    if (!isText) {
        setContentEncodingNonRecursive("base64");
    } else if (get_charset_codepage()) {
        // The transfer encoding depends on the charset, so callers choose the charset before they
        // come here. Without one, the former encoding stays.
        setEncodingViaCodePage(get_charset_codepage());
    }
    // Flowed lines and delsp describe how the former text was wrapped. If they were kept, readers
    // would join the lines of the new one.
    m_contentType.m_formatFlowed = false;
    m_contentType.m_params.removeParam("delsp", true);
    editBody().takeData(body);
    // From now on getOwnText hands the body out without converting it, so text must arrive here as
    // utf-8.
    m_isFile = false;
    m_isFormer = false;
    m_isRemoved = false;
    // Comes last, so that the header shows the type and the parameters as changed above.
    refreshContentTypeHeader();
}

Email2* Email2::replaceOrAddNonMultipart(bool htmlFirst, DataBuffer& body, bool isText, const char* type) {
    Email2* leaf = nullptr;
    bool followsAttachment = false;  // then a text with a file name is one, too
    for (int i = 0; i < getNumParts() && !leaf; i++) {
        // An untyped part counts as plain text only in first place, where the letter is expected.
        const bool isUntypedBody = i == 0 && !*getPart(i)->getContentType() && equalsNoCase(type, "text/plain");
        // In mixed{pdf, notes.txt}, where the text came as a file, a new plain text doesn't
        // overwrite notes.txt but gets a part of its own.
        if (getPart(i)->isStrictAttachment())
            followsAttachment = true;
        else if ((isUntypedBody || getPart(i)->equalsContentType(type)) && !(followsAttachment && getPart(i)->m_isFile))
            leaf = getPart(i);
    }
    if (!leaf) {
        // Plain text goes in front, since forms are ordered from the simplest to the richest. HTML
        // goes in front only where the caller asks, as in a related part, whose first part is the
        // root. Index -1 appends.
        const bool goesFirst = equalsNoCase(type, "text/plain") || (htmlFirst && equalsNoCase(type, "text/html"));
        leaf = createNewObject0(m_common);
        if (!insertSubPartAtIndex(leaf, goesFirst ? 0 : -1)) return nullptr;
    }
    leaf->replaceEmailBody(body, isText, type);
    return leaf;
}

Email2* Email2::ensureAlternativeEnclosure() {
    if (Email2* enclosure = findMultipartEnclosure(kAlternative)) return enclosure;
    if (isMultipartMixed()) gatherText();
    // The type has to be there before the text becomes one of several forms: the searches by type
    // would not find an untyped part inside.
    if (Email2& text = firstLeaf(); !*text.getContentType() && !text.isStrictAttachment())
        text.setContentTypeUtf8("text/plain", {});
    // A message that isn't mixed becomes the alternative part itself. A mixed one keeps its
    // attachments outside and gets a new enclosure in front.
    if (!isMultipartMixed()) return convertToMultipartX("multipart/alternative") ? this : nullptr;
    Email2* enclosure = createEmptyMultipart(m_common, "multipart/alternative");
    if (!insertSubPartAtIndex(enclosure, 0)) return nullptr;
    // The body that is there already is one of the forms; behind the enclosure it would count as an attachment.
    const Email2* former = getPart(1);
    // The new enclosure took index 0, so the former body is now at 1. A text that is attached as a
    // file stays where it is.
    const bool isFile = former && former->m_isFile && former->isEmailAttachment(true);
    if (former && !isFile && (former->typeBeginsWith("text/") || former->isMultipartRelated())) {
        // Must be asked before the move, because isHtmlOf compares neighbours. From mixed{plain,
        // html, pdf} comes mixed{alternative{plain, html}, pdf}; both moves take index 1, as the
        // HTML slides up after the first.
        const bool hasHtml = getPart(2) && getPart(2)->isHtmlOf(*former);
        enclosure->appendSubPart(extractSubpartByIndex(1));
        if (hasHtml) enclosure->appendSubPart(extractSubpartByIndex(1));
    }
    return enclosure;
}

// One that it begins with, as the letter's only plain text. A text with a name is one of its items.
Email2* Email2::findPlainTextInRelated() {
    Email2* const related = findMultipartEnclosure(kRelated);
    Email2* const forms = findMultipartEnclosure(kAlternative);
    Email2* const first = related ? related->getPart(0) : nullptr;
    // If there are several forms, the text must be the very one that they offer as plain text.
    // Otherwise it is just an item of the related part.
    if (!first || (forms && forms->getPlainTextAlternative() != first)) return nullptr;
    return first->hasType("text/plain") && !*first->getName() ? first : nullptr;
}

// A plain text in it becomes the other form.
Email2* Email2::findRelatedForHtml() {
    Email2* const related = findMultipartEnclosure(kRelated);
    if (!findPlainTextInRelated()) return related;
    // Owned here while the tree is rebuilt, so the text is freed if there is no enclosure.
    OwnedEmail text(related->extractSubpartByIndex(0));
    Email2* const enclosure = ensureAlternativeEnclosure();
    // The related part is looked up again, since the rebuilding may have moved it. From
    // related{plain, png} comes alternative{plain, related{png}}, and the caller then puts the
    // HTML in front of the picture.
    return enclosure && enclosure->insertSubPartAtIndex(text.release(), 0) ? findMultipartEnclosure(kRelated) : nullptr;
}

// As mail has them: quoted-printable and base64 would keep others, and readers then show one line.
static void endLinesWithCrLf(DataBuffer& text) {
    if (contains(textOf(text), '\0')) return;
    StringBuffer lines = stringOf(textOf(text));
    if (lines.toCRLF() && !lines.isIncomplete()) text.takeString(lines);
}

static const char* asBodyType(const char* type, bool isText, LogBase& log) {
    // A body is a run of bytes and can't stand for a container, so a multipart type is logged and
    // replaced by a type for a leaf.
    if (!beginsWithNoCase(type, "multipart/")) return type;
    log.LogError("Invalid body content type.");
    return isText ? "text/plain" : "application/octet-stream";
}

Email2* Email2::addAlternativeBody(DataBuffer& body, bool isText, const char* type, LogBase& log) {
    // A report keeps its layout: the new form goes into the explanation, its first part.
    if (isMultipartReport() && getNumParts()) return getPart(0)->addAlternativeBody(body, isText, type, log);
    if (hasType("multipart/signed")) dropSignatures();
    if (isMultipartMixed()) gatherText();
    // Every type but HTML, a calendar for example, is checked against the HTML form.
    const char* const otherType = equalsNoCase(type, "text/html") ? "text/plain" : "text/html";
    if (Email2* const other = isText ? getAlternativeByContentType(otherType) : nullptr; other && other->m_isRemoved) {
        other->m_isRemoved = false;  // setBody may come back here
        // As one of several forms it stays when Body sets another.
        if (!isMultipart() && !convertToMultipartX("multipart/alternative")) return nullptr;
        return setBody(body, isText, type, log);
    }
    LogContextExitor context(log, "addAlternativeBody", log.m_verboseLogging);
    type = asBodyType(type, isText, log);
    if (isText) {
        // The order matters: line ends first, then the charset for the final text, then the HTML
        // tag that names this charset.
        endLinesWithCrLf(body);
        chooseCharsetIfNecessary(body, log);
    }
    if (isText && equalsNoCase(type, "text/html")) {
        prepHtmlBody(body, log);
        // The HTML belongs in the related part, because its pictures are found from there.
        if (Email2* related = findRelatedForHtml()) return related->replaceOrAddNonMultipart(true, body, true, type);
    }
    // A plain text that opens a related part is replaced on the spot, without a new enclosure.
    if (Email2* former = isText && equalsNoCase(type, "text/plain") ? findPlainTextInRelated() : nullptr) {
        former->replaceEmailBody(body, true, type);
        return former;
    }
    Email2* enclosure = ensureAlternativeEnclosure();
    if (!enclosure) log.LogError("Failed to find alternative enclosure after just adding it.");
    // An HTML form with files between its texts is a mixed part inside the enclosure. The new HTML
    // goes in there, or the message would offer two HTML forms.
    Email2* const mixed =
        enclosure && isText && equalsNoCase(type, "text/html") ? enclosure->findMixedWithHtml() : nullptr;
    if (mixed) enclosure = mixed;
    // With htmlFirst false, new HTML is appended behind the plain text. Readers show the last form
    // that they can, so it is preferred.
    return enclosure ? enclosure->replaceOrAddNonMultipart(false, body, isText, type) : nullptr;
}

// One that is no file.
Email2* Email2::findPlainTextBeside() {
    for (int i = 0; isMultipartMixed() && i < getNumParts(); i++) {
        Email2* const part = getPart(i);
        if (part->hasType("text/plain") && !*part->getName() && !part->isEmailAttachment(true)) return part;
    }
    return nullptr;
}

Email2* Email2::setBody(DataBuffer& body, bool isText, const char* type, LogBase& log) {
    if (hasType("multipart/signed")) dropSignatures();
    if (isMultipartMixed()) gatherText();
    LogContextExitor context(log, "setBody", log.m_verboseLogging);
    type = asBodyType(type, isText, log);
    if (isText) {
        endLinesWithCrLf(body);
        chooseCharsetIfNecessary(body, log);
    }
    const bool isHtml = isText && equalsNoCase(type, "text/html");
    const bool isPlain = isText && equalsNoCase(type, "text/plain");
    // For other text types this is the type itself, so the search for another form finds nothing
    // new.
    const char* const otherType = isHtml ? "text/plain" : isPlain ? "text/html" : type;
    // Mailing lists put a footer behind a letter with its signature.
    if (isMultipartMixed() && isText && (findFirstBody(type) || findFirstBody(otherType))) getPart(0)->dropSignatures();
    Email2* leaf = isText ? findFirstBody(type) : nullptr;
    if (!leaf) {
        // A message of a single part has no other form to keep. Setting plain text on an HTML
        // message therefore turns that node into text/plain.
        Email2* other = isMultipart() && isText ? findFirstBody(otherType) : nullptr;
        Email2* const related = isHtml && other && other->m_isFormer ? findMultipartEnclosure(kRelated) : nullptr;
        // Here the former plain text stands outside the related part. With other cleared, isFormer
        // is false, and the related part sends the HTML to addAlternativeBody.
        if (related && related->findFirstBody(otherType) != other) {  // the HTML goes there
            delete detach(other);
            other = nullptr;
        }
        // In mixed{html, plain, pdf} a new plain text replaces the one beside the HTML, and the
        // HTML stays.
        Email2* const plainBehindHtml = isPlain && other && other == getPart(0) ? findPlainTextBeside() : nullptr;
        const bool isFormer = other && other->m_isFormer;
        // The body becomes an additional form if there is an enclosure for it or another text
        // worth keeping. An other form with an empty body is simply overwritten further down.
        if (!isFormer && (findMultipartEnclosure(kAlternative) || (isHtml && findMultipartEnclosure(kRelated)) ||
                          (other && !other->m_body.empty() && !plainBehindHtml)))
            return addAlternativeBody(body, isText, type, log);
        if (isHtml) prepHtmlBody(body, log);
        // A multipart with attachments but no body gets a new part, in front if it is plain text
        // or HTML.
        if (isMultipart() && !other) return replaceOrAddNonMultipart(true, body, isText, type);
        leaf = plainBehindHtml ? plainBehindHtml : other ? other : this;
    }
    leaf->replaceEmailBody(body, isText, type);
    return leaf;
}

Email2* Email2::addCalendarAlternative(DataBuffer& body, const char* method, LogBase& log) {
    endLinesWithCrLf(body);
    chooseCharsetIfNecessary(body, log);
    OwnedEmail calendar(createNewObject0(m_common));
    // The calendar node is created before the tree is touched, so a failure there changes nothing.
    Email2* enclosure = calendar ? ensureAlternativeEnclosure() : nullptr;
    if (!enclosure) return nullptr;
    calendar->setContentTypeUtf8("text/calendar", {});
    calendar->m_contentType.m_params.addParam("method", method, false);
    calendar->refreshContentTypeHeader();
    calendar->setContentEncodingNonRecursive("base64");
    calendar->m_body.takeData(body);
    // Has to come before the append: removal takes the first match, which would otherwise be the
    // new calendar if there was no older one.
    enclosure->removeAlternative("text/calendar", log);
    Email2* added = calendar.release();
    return enclosure->appendSubPart(added) ? added : nullptr;
}

// The texts of a form that has files between them. The files stay, beside the other forms.
void Email2::removeTextsOf(Email2& mixed, const char* type) {
    // Goes backwards, so that a removal doesn't shift the parts still to be checked.
    for (int i = mixed.getNumParts() - 1; i >= 0; i--) {
        const Email2& part = *mixed.getPart(i);
        if (part.equalsContentType(type) && !part.isNotAlternativeBody()) delete mixed.extractSubpartByIndex(i);
    }
    // Keeps the detached part alive until its remaining files have moved. Of mixed{html, pdf,
    // html} only the pdf is left, which then stands beside the other forms.
    const OwnedEmail files(detach(&mixed));
    if (convertToMultipartX("multipart/mixed")) takeSubpartsOf(*files);
}

void Email2::removeAlternative(const char* type, LogBase& log) {
    Email2* enclosure = findMultipartEnclosure(kAlternative);
    if (!enclosure) {
        noteFormerText(type);
        const Email2* const html = equalsNoCase(type, "text/html") ? findHtmlPart() : nullptr;
        const bool takesItems = html && html->m_isRemoved && m_common.m_hadPlainText;
        // Without an enclosure nothing is deleted but these related items, and only if the HTML is
        // marked as removed and there was a plain text. Backwards again, as indexes shift.
        for (int i = getNumRelatedItems() - 1; takesItems && i >= 0; i--) {
            if (getRelatedItem(i)->m_isFormer) dropRelatedItem(i);
        }
        return;
    }
    if (Email2* const mixed = equalsNoCase(type, "text/html") ? enclosure->findMixedWithHtml() : nullptr)
        return enclosure->removeTextsOf(*mixed, type);
    for (int i = 0; i < enclosure->getNumParts(); i++) {
        Email2& part = *enclosure->getPart(i);
        // A related part stands for its main text, told by its type parameter or its first leaf.
        // It is removed whole, with its pictures.
        const bool holdsIt = part.isMultipartRelated() && (equalsNoCase(textOf(part.m_contentType.m_type), type) ||
                                                           part.firstLeaf().equalsContentType(type));
        if (!holdsIt && !part.equalsContentType(type)) continue;
        delete enclosure->extractSubpartByIndex(i);
        return;
    }
}

void Email2::moveMtMixedPlainTextToAlt() {
    const Email2* const text = isMultipartMixed() ? findPlainTextPart() : nullptr;
    // Ensures the enclosure for its side effect: it moves the first text, and HTML right behind
    // it, inside. A message that begins with a multipart is left alone.
    if (text && !text->m_isFormer && !getPart(0)->isMultipart()) ensureAlternativeEnclosure();
}

void Email2::unSpamify() {
    Email2* part = getHtmlAlternative();
    if (!part || part->m_body.empty()) return;
    _zvHtml document;
    if (!document.setHtml(stringOf(part->editText()))) return;
    document.unSpam();
    // The body is replaced by the page as the parser writes it after unSpam, so markup can change
    // beyond the links.
    part->m_body.copyData(document.getHtml().getString(), document.getHtml().getSize());
}

void Email2::safeguardBodies() {
    for (int i = 0; i < getNumParts(); i++) getPart(i)->safeguardBodies();
    safeguardBody();
}

void Email2::avoidEightBit() {
    for (int i = 0; i < getNumParts(); i++) getPart(i)->avoidEightBit();
    // Only bodies that are declared as 8bit or binary are touched here, while safeguardBodies also
    // looks at what the bytes are.
    if (isOneOf(textOf(m_encoding), {"8bit", "binary"})) safeguardBody();
}

void Email2::safeguardBody() {
    const Text encoding = textOf(m_encoding), body = textOf(m_body);
    // Containers hold no data of their own to encode, and these two encodings yield 7-bit lines
    // already.
    if (isMultipart() || isOneOf(encoding, {"quoted-printable", "base64"})) return;
    const int codePage = get_charset_codepage();
    if (typeBeginsWith("text/") || !*getContentType()) {
        // Text gets an encoding that suits its charset. HTML gets one even if it is 7-bit, unless
        // the charset is us-ascii.
        const bool needsOne = isOneOf(encoding, {"8bit", "binary"}) || !is7bit(body);
        // For us-ascii that is 7bit, which writing mends where it isn't true.
        if (needsOne || (hasType("text/html") && codePage != kUsAscii)) setEncodingViaCodePage(codePage);
    } else if (equalsNoCase(encoding, "binary") ||
               (!typeBeginsWith("message/") && (!is7bit(body) || contains(body, '\0')))) {
        // Zero bytes are 7-bit but not allowed in mail lines, hence the extra test. Enclosed
        // messages with 8-bit letters are left alone, since MIME allows no base64 for
        // message/rfc822.
        setContentEncodingNonRecursive("base64");
    }
}
