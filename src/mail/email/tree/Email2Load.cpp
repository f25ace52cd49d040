// From MIME entities to a tree, with the repairs that mail from the wild needs.
#include <algorithm>
#include <unordered_set>

#include "core/codings/Uu.h"
#include "core/time/_zvDateParser.h"
#include "mail/common/PrivateFields.h"
#include "mail/email/tree/EmailTree.h"
#include "mime/entity/MessageText.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/entity/UnwrapInfo.h"
#include "pki/cms/_clsCades.h"

using namespace mimetext;

// ---- Repairs of the entities ----

namespace {

using OwnedEntity = std::unique_ptr<MimeMessage2>;

// A message that is nothing but an attachment gets an empty text before it.
bool wrapBareAttachment(MimeMessage2& root, LogBase& log) {
    OwnedEntity text(MimeMessage2::createNewObject()), attachment(MimeMessage2::createNewObject());
    // Nothing in `root` has changed up to here. Later failures leave it half converted, and the
    // callers then give up the whole message.
    if (!text || !attachment) return false;
    text->setContentType("text/plain", true, log);
    // These three describe the content and move to the attachment. Subject, sender and the rest
    // stay with the root, which remains the message.
    for (const char* name : {"Content-Type", "Content-Disposition", "Content-Transfer-Encoding"}) {
        const MimeField* field = root.m_header.getMimeFieldByName(name);
        if (field && !attachment->m_header.appendMimeField(field->cloneMimeField())) return false;
    }
    // The fields went straight into the header, so what the entity keeps parsed from them has to
    // be read again.
    attachment->refreshCaches(log);
    DataBuffer body;
    root.extractMimeBody(body);
    attachment->takeMimeBody(body);
    // Left in place, these would describe the multipart, which would then count as an attachment
    // itself.
    root.m_header.removeMimeField("Content-Disposition", true);
    root.m_header.removeMimeField("Content-Transfer-Encoding", true);
    root.m_header.replaceMimeFieldUtf8("Content-Type", "multipart/mixed", log);
    root.refreshCaches(log);
    root.setNewBoundary(log);
    // The text goes in first, so that it becomes the body. Each release() hands its entity over to
    // the root.
    return root.addPart(text.release()) && root.addPart(attachment.release());
}

// Tells a text of the message from a file. A null is no body, which lets transformMmToMa ask for
// the part behind the last one.
bool isBody(const MimeMessage2* part, const char* type) {
    if (!part || !part->hasType(type) || part->isAttachment() || *part->getMimeFilename()) return false;
    // HTML with a name counts as an attachment, and so does what has one in base64.
    const bool isNamed = part->m_contentType.m_name.getSize();
    // A text/plain named note.txt is a body in quoted-printable and a file in base64.
    return !isNamed || (part->hasType("text/plain") && !equalsNoCase(part->getContentEncoding(), "base64"));
}

// A plain text with an HTML text right behind it are two forms of one. In any other order they are two texts.
bool transformMmToMa(MimeMessage2& mixed, LogBase& log) {
    int plain = 0;
    while (plain < mixed.getNumParts() && !isBody(mixed.getPart(plain), "text/plain")) plain++;
    // True means that nothing failed, not that something changed. Without a plain text, `plain`
    // equals the number of parts and this index lies past the end.
    if (!isBody(mixed.getPart(plain + 1), "text/html")) return true;
    // With nothing else beside the two, the container itself changes its type and no new level is
    // needed.
    if (mixed.getNumParts() == 2) {
        mixed.setContentType("multipart/alternative", true, log);
        return true;
    }
    OwnedEntity alternative(MimeMessage2::createNewObject());
    if (!alternative) return false;
    alternative->newMultipartAlternative(log);
    // Both calls use the same index, because the HTML moves up once the text is out. [text, html,
    // pdf] becomes [alternative [text, html], pdf].
    return alternative->addPart(mixed.extractPart(plain)) && alternative->addPart(mixed.extractPart(plain)) &&
           mixed.insertPart(plain, alternative.release());
}

// Mirrors the entity tree for judgeParts. The address in the facts is what the loader later finds
// a file by, and a part without a file name goes by the name of its type.
PartFacts factsOf(const MimeMessage2& entity) {
    const Text name = textOf(entity.m_contentType.m_name), filename = entity.getMimeFilename();
    PartFacts facts{&entity,
                    entity.getContentType(),
                    entity.getDisposition(),
                    name,
                    filename.empty() ? name : filename,
                    equalsNoCase(entity.getContentEncoding(), "base64"),
                    entity.hasType("text/plain") &&
                        entity.m_header.hasHeaderMatchingUtf8("Content-Class", "*content-classes:message*", true)};
    for (int i = 0; i < entity.getNumParts(); i++) facts.parts.push_back(factsOf(*entity.getPart(i)));
    return facts;
}

// Works on the entities before there are nodes. At most one of the two repairs applies, and false
// means that it failed, which ends the loading.
bool loadFromMimeTextProcessing(MimeMessage2& root, LogBase& log) {
    for (const char* name : {"To", "Cc", "Bcc"}) root.collapseMultiple(name, log);
    const Text type = root.getContentType();
    // PKCS #7 and EDIFACT stay at the root even when marked as attachments: a signed or encrypted
    // envelope is the message itself, and unwrap looks for it there.
    if (root.isAttachment() && !root.isMultipart() && !contains(type, "pkcs7") && !contains(type, "edifact"))
        return wrapBareAttachment(root, log);
    return !root.isMultipartMixed() || transformMmToMa(root, log);
}

// ---- Uuencoded files in a text ----

struct UuBlock {
    // Offsets into the text. `end` lies behind the line break of the "end" line, or at the end of
    // the text.
    size_t start, end;
};

// The next one that is whole, from its "begin" line through its "end" line.
bool findUuBlock(Text text, size_t from, UuBlock& block) {
    // "begin 644 a.txt" at the start of a line counts, "begin with" doesn't. The size test is for
    // a text that breaks off inside the mode.
    for (block.start = from; (block.start = find(text, "begin ", block.start)) != npos; block.start++) {
        const Text mode = text.substr(block.start + strlen("begin "), 3);
        if ((block.start == 0 || text[block.start - 1] == '\n') && mode.size() == 3 &&
            std::all_of(mode.begin(), mode.end(), isDigit))
            break;
    }
    // If no "begin" was found, start is npos, this search finds nothing either and the result is
    // false.
    for (block.end = block.start; (block.end = find(text, "\nend", block.end)) != npos;) {
        const size_t rest = block.end + strlen("\nend");
        block.end = std::min(text.find('\n', rest), text.size());
        // A line like "ending" is no end. The search goes on from the line break behind it, which
        // may itself belong to the real "\nend".
        if (!trimmed(text.substr(rest, block.end - rest)).empty()) continue;
        block.end = std::min(block.end + 1, text.size());
        return true;
    }
    return false;
}

}  // namespace

// Turns the entities of one message into nodes. unwrap, if wanted, comes first and replaces signed
// or encrypted layers by their content. load then judges which parts are files, for the whole tree
// at once, and build goes down the tree, where fill gives each node its header, date, charset and
// body. What concerns the whole message, such as the charset and the signers, collects in
// m_common, so a loader serves one message.
class Email2::Loader {
  public:
    Loader(_zvEmailCommon& common, LogBase& log) : m_common(common), m_log(log) {}

    void unwrap(MimeMessage2& root, SystemCerts& certs);
    Email2* load(MimeMessage2& root);

  private:
    Email2* build(MimeMessage2& entity);
    void unwrapLayers(MimeMessage2& entity, SystemCerts& certs, UnwrapInfo& info);
    void logUnwrapping(const UnwrapInfo& info, bool isJustHeader);
    // Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] bool fill(Email2& node, MimeMessage2& entity);
    bool takeHeader(Email2& node, MimeMessage2& entity);
    void takeAddresses(Email2& node, const MimeMessage2& entity);
    void takeDate(Email2& node);
    void takeCharset(Email2& node);
    bool hasUuFiles(const Email2& node) const;
    bool splitOffUuFiles(Email2& node);
    bool isBodilessAttachment(const Email2& node, const MimeMessage2& entity) const;
    bool moveBodyIntoAttachment(Email2& node);
    void checkFixEmailTextBody(Email2& node);
    void checkFixUnicodeHtml(Email2& node);
    void detectAndSetCharset(Email2& node);
    bool convertBody(Email2& node, int codePage);

    _zvEmailCommon& m_common;
    LogBase& m_log;
    std::unordered_set<const void*> m_files;  // of the entities, those that are files
};

// ---- S/MIME ----

void Email2::Loader::logUnwrapping(const UnwrapInfo& info, bool isJustHeader) {
    if (!info.m_anyLayer) return;
    if (info.m_numSigned && info.m_numEncrypted) {
        m_log.LogInfo("A signed and encrypted email was received");
    } else if (info.m_numSigned) {
        m_log.LogInfo("A digitally signed email was received");
    } else if (info.m_numEncrypted) {
        m_log.LogInfo("An encrypted email was received");
    }
    if (!info.m_allSigsValid) m_log.LogError("Not all signatures were valid");
    if (info.m_allSigsValid && info.m_numSigned) m_log.LogInfo("All signatures are valid");
    if (!info.m_allDecrypted) m_log.LogError("Not all data was decrypted");
    if (info.m_allDecrypted && info.m_numEncrypted) m_log.LogInfo("All data successfully decrypted");
    if (info.m_numSigned) m_log.LogDataLong("num_parts_signed", info.m_numSigned);
    if (info.m_numEncrypted) m_log.LogDataLong("num_parts_encrypted", info.m_numEncrypted);
    // A header without a body gives nothing to verify or decrypt, so the warnings would mislead.
    if (isJustHeader) return;
    if (info.m_numSigned && !info.m_allSigsValid)
        m_log.LogData("warning", "A signature isn't valid: the e-mail may have been altered.");
    else if (!info.m_allDecrypted)
        m_log.LogData("warning", "The e-mail stays encrypted: no private key fits, or the log tells another reason.");
}

void Email2::Loader::unwrapLayers(MimeMessage2& entity, SystemCerts& certs, UnwrapInfo& info) {
    // These types aren't a security layer themselves, and what lies inside a mixed one is up to
    // unwrap.
    if (entity.isMultipartMixed() || entity.hasType("message/rfc822") || entity.typeBeginsWith("text/")) return;
    LogContextExitor context(m_log, "unwrapSecurity");
    _clsCades options;
    // Asked beforehand, since the unwrapping changes parts and body.
    const bool isJustHeader = entity.getNumParts() == 0 && entity.getMimeBodyDb().empty();
    // A failure counts against both results, whatever `info` had gathered until then.
    if (!entity.unwrapSecurity3(info, options, certs, m_log)) info.m_allSigsValid = info.m_allDecrypted = false;
    logUnwrapping(info, isJustHeader);
    // Added up, because this runs for the root and then for its parts. The certificates move over
    // from `info`.
    m_common.m_numSigned += info.m_numSigned;
    m_common.m_numEncrypted += info.m_numEncrypted;
    m_common.m_signerCerts.transferPtrs(info.m_signerCerts);
    m_common.m_encryptedByCerts.transferPtrs(info.m_recipientCerts);
}

// The parts of a mixed message stay as they are, unless that was inside a layer itself.
void Email2::Loader::unwrap(MimeMessage2& root, SystemCerts& certs) {
    UnwrapInfo whole;
    // Kept before the unwrapping, which can put the header of the inner entity in place of this
    // one.
    const SendingFields own(root.m_header);
    unwrapLayers(root, certs, whole);
    if (whole.m_anyLayer) own.restoreTo(root.m_header);  // those inside are somebody else's
    // The conditions are asked again in each round and look at the root as it is after its own
    // layer has gone.
    for (int i = 0; whole.m_anyLayer && root.isMultipartMixed() && i < root.getNumParts(); i++) {
        UnwrapInfo part;
        // The tally of key work passes through each part and back, so it runs on over the whole
        // message and doesn't start anew with each part.
        part.m_keyWork = whole.m_keyWork;
        unwrapLayers(*root.getPart(i), certs, part);
        whole.m_keyWork = part.m_keyWork;
        // One part that fails spoils the result for the whole.
        whole.m_allSigsValid = whole.m_allSigsValid && part.m_allSigsValid;
        whole.m_allDecrypted = whole.m_allDecrypted && part.m_allDecrypted;
    }
    // Beside a signed part, and into an envelope, anybody can put what he likes.
    m_common.m_allSignaturesValid = whole.m_rootSigned && whole.m_allSigsValid;
    // A message without anything encrypted gives false here, even though m_allDecrypted may be
    // true.
    m_common.m_allDataDecrypted = m_common.m_numEncrypted > 0 && whole.m_allDecrypted;
}

// ---- The header ----

bool Email2::Loader::takeHeader(Email2& node, MimeMessage2& entity) {
    MimeHeader& header = node.m_header;
    if (!header.takeMimeHeader(entity.m_header)) return false;
    // Set before the loop, which writes some fields anew under the changed control settings.
    header.m_control.m_emailHeader = true;
    for (int i = 0; i < header.getNumFields(); i++) {
        MimeField& field = *header.getMimeField(i);
        if (!isOneOf(textOf(field.getNameSb()), {"Received", "DKIM-Signature", "DomainKey-Signature"})) continue;
        // Copies, so that setMfContents doesn't read from the field it is writing to.
        const StringBuffer name(field.getNameSb()), value(field.getValueSb());
        field.setMfContents(name.getString(), value.getString(), header.m_control, m_log);  // by the rules for mail
    }
    node.m_contentType.copyFrom(entity.m_contentType);
    entity.getDisposition(node.m_disposition);
    entity.getContentEncoding(node.m_encoding);
    entity.getContentId(node.m_contentId);
    // Many mailers name a file only in the Content-Type, so that name steps in.
    node.m_filename.setString(*entity.getMimeFilename() ? entity.getMimeFilename() : node.getName());
    return true;
}

void Email2::Loader::takeAddresses(Email2& node, const MimeMessage2& entity) {
    if (const MimeField* from = entity.m_header.getMimeFieldByName("From")) {
        node.m_from.loadSingleEmailAddr(from->getValue(), 0, m_log);
        node.m_from.decodeFriendlyName(m_log);
    }
    entity.getEmailAddresses("To", node.recipients(kTo), m_log);
    entity.getEmailAddresses("Cc", node.recipients(kCc), m_log);
    entity.getEmailAddresses("Bcc", node.recipients(kBcc), m_log);
}

void Email2::Loader::takeDate(Email2& node) {
    StringBuffer text;
    for (const char* name : {"Date", "Delivery-Date"}) {
        // getHeaderFieldUtf8 appends, so what the last round left must go.
        text.weakClear();
        // A Date that is missing or doesn't parse gives Delivery-Date its turn. The header has the
        // field already, hence false.
        if (!node.m_isDated && node.getHeaderFieldUtf8(name, text)) node.setDate(text.getString(), false);
    }
    text.weakClear();
    if (node.m_isDated || !node.getHeaderFieldUtf8("Received", text) || !text.containsChar(';')) return;
    // In a Received field the date follows the last semicolon. The test above makes sure there is
    // one, and + 1 steps over it.
    const StringBuffer date = stringOf(trimmed(text.findLastChar(';') + 1));
    m_log.LogDataSb("date_from_Received", date);
    ZelvaneSysTime time;
    node.m_isDated = _zvDateParser::parseRFC822Date(date.getString(), time, m_log);
    // Copied only on success, so a bad date doesn't touch m_date.
    if (node.m_isDated) node.m_date.copyFrom(time);
}

void Email2::Loader::takeCharset(Email2& node) {
    const MimeField* field = node.m_header.getMimeFieldByName("Content-Type");
    if (!field || !containsNoCase(field->getValue(), "charset")) return;
    _zvCharset charset;
    // Only the charset is wanted. The parsed type goes away with the temporary, as the node has
    // its own already.
    _zvContentType().loadFromMimeHeaderValue(field->getValue(), charset, m_log);
    if (node.m_isFile) node.m_ownCodePage = charset.getCodePage();
    // The first charset wins for the whole message. A node is filled before its parts, so the root
    // comes first, and strict attachments have no say.
    if (!node.isStrictAttachment() && !node.get_charset_codepage()) m_common.m_charset.copy(charset);
}

// ---- Files inside a body ----

bool Email2::Loader::hasUuFiles(const Email2& node) const {
    constexpr size_t kFurthestStart = 50000;
    // Only this much of the text is searched, which keeps long bodies cheap. A first block that
    // starts further down isn't noticed.
    const Text start = textOf(node.m_body).substr(0, kFurthestStart);
    if (containsNoCase(node.getContentEncoding(), "uue")) return !node.isMultipart() && !node.isMessage();
    if (!isOneOf(node.getContentType(), {"text/plain", ""}) || node.isEmailAttachment(false) ||
        !contains(start, "begin 6"))
        return false;
    if (!*node.getContentType() && node.m_header.hasFieldWithValueIgnoreCaseUtf8("X-MS-Has-Attach", "yes"))
        return contains(start, "<<");
    // Stricter than findUuBlock: one of these four modes has to occur before the body is split at
    // all, and then blocks with any three digits are taken.
    return contains(start, "begin 644") || contains(start, "begin 666") || contains(start, "begin 664") ||
           contains(start, "begin 600");
}

// They become attachments; the text around them stays.
bool Email2::Loader::splitOffUuFiles(Email2& node) {
    constexpr int kMostFiles = 1000;  // a node takes a hundred times the bytes of a small block
    // A view into m_body, which must stay as it is until the text behind the last block has been
    // copied.
    const Text body = textOf(node.m_body);
    ExtPtrArray files;
    // On an early return the files made so far are freed with the array.
    files.m_ownsObjects = true;
    DataBuffer text;
    size_t done = 0;
    for (UuBlock block; files.getSize() < kMostFiles && findUuBlock(body, done, block); done = block.end) {
        DataBuffer data;
        StringBuffer mode, name;
        const bool decodes =
            Uu::uu_decode2aa(stringOf(body.substr(block.start, block.end - block.start)).getString(), data, mode, name);
        // With done at 0 and a block from 100 to 400, a block that decodes adds the bytes 0 to 100
        // to the text. One that doesn't adds 0 to 400 and so stays readable. Both go on from 400.
        append(text, body.substr(done, (decodes ? block.start : block.end) - done));
        Email2* file = decodes ? createAttachmentFromDataUtf8(m_common, name.getString(), nullptr, data) : nullptr;
        if (decodes && (!file || !files.appendPtr(file))) return false;
    }
    if (files.getSize() == 0) return true;
    logVerbose(m_log, "UU decoding MIME body and adding as attachment...");
    // The rest, including further blocks once kMostFiles is reached.
    append(text, body.substr(done));
    const bool isJustTheFile = files.getSize() == 1 && trimmed(textOf(text)).empty();
    // An attachment that holds just the one file becomes that file, keeping its own name if it has
    // one, instead of turning into a multipart.
    if (isJustTheFile && node.isEmailAttachment(true)) {
        node.m_body.takeData(nodeAt(files, 0)->m_body);
        if (node.m_filename.getSize() == 0) node.m_filename = nodeAt(files, 0)->m_filename;
        node.setContentEncodingNonRecursive("base64");
        return true;
    }
    node.editBody().takeData(text);
    // Needs the new body and has to come before the encoding, which depends on the code page found
    // here.
    detectAndSetCharset(node);
    node.removeHeaderField("Content-Disposition");
    node.setContentTypeUtf8("text/plain", {});
    node.setEncodingViaCodePage(node.get_charset_codepage());
    // The text becomes the first part and the files follow it. transferPtrs takes them out of
    // `files`, which would free them otherwise.
    return node.convertToMultipartX("multipart/mixed") && node.editParts().transferPtrs(files);
}

// Here the header announces an attachment and the entity is nothing but that. An S/MIME envelope
// is excluded, because its body isn't a file.
bool Email2::Loader::isBodilessAttachment(const Email2& node, const MimeMessage2& entity) const {
    return node.hasDisposition("attachment") && node.m_filename.getSize() && !node.isMultipart() &&
           !entity.getNumParts() && !contains(node.getContentType(), "pkcs7-mime") &&
           node.m_header.hasFieldWithValueIgnoreCaseUtf8("X-MS-Has-Attach", "yes");
}

bool Email2::Loader::moveBodyIntoAttachment(Email2& node) {
    m_log.LogInfo("This email has no body and is simply an attachment...");
    // Made before the disposition is removed, since that clears the file name too. It starts empty
    // and then takes the body over, which saves a copy.
    Email2* attachment = createAttachmentFromDataUtf8(m_common, node.getStoredFilename(), nullptr, DataBuffer());
    if (attachment) attachment->m_body.takeData(node.m_body);
    node.removeHeaderField("Content-Disposition");
    node.setContentTypeUtf8("text/plain", {});
    return node.addAttachment(attachment);
}

// ---- Texts become UTF-8 ----

bool Email2::Loader::convertBody(Email2& node, int codePage) {
    DataBuffer utf8;
    // On failure the body is unchanged, so detectAndSetCharset can try one code page after
    // another.
    if (!convertWhole(codePage, kUtf8, textOf(node.m_body), utf8)) return false;
    node.m_body.takeData(utf8);
    return true;
}

void Email2::Loader::checkFixEmailTextBody(Email2& node) {
    // FF FE is the byte order mark of little-endian UTF-16. It is cut off first, so that it
    // doesn't end up in the text. A body of just the mark stays.
    if (node.m_body.getSize() > 2 && beginsWith(textOf(node.m_body), "\xFF\xFE")) {
        m_log.LogInfo("Converting text email body from utf16 to utf-8...");
        node.m_body.removeHead(2);
        convertBody(node, kUtf16);
    } else if (node.get_charset_codepage() == kUtf8 && contains(textOf(node.m_body), '\0')) {
        // A zero byte would end the text for code that reads it as a C string. A blank keeps the
        // length.
        node.m_body.replaceChar(0, ' ');
    }
}

void Email2::Loader::checkFixUnicodeHtml(Email2& node) {
    using namespace std::string_view_literals;
    const Text body = textOf(node.m_body);
    // In little-endian UTF-16 a zero byte follows each ASCII character, so "<" is 3C 00. The sv
    // suffix keeps that zero in the literal, which would end at it otherwise.
    if (!node.hasType("text/html") || node.get_charset_codepage() || !contains(body, "<\0"sv) ||
        !contains(body, ">\0"sv))
        return;
    StringBuffer filename;
    node.getFilenameUtf8(filename);
    // Binary documents sent as HTML can contain such pairs by chance, and a conversion would ruin
    // them.
    if (filename.containsSubstringNoCase(".doc") || filename.containsSubstringNoCase(".pdf")) return;
    m_log.LogInfo("Converting email body from utf-16 to utf-8...");
    node.use_codepage(kUtf8);
    convertBody(node, kUtf16);
}

// For 8-bit text that names no charset, or one that nobody knows.
void Email2::Loader::detectAndSetCharset(Email2& node) {
    const Text body = textOf(node.m_body);
    StringBuffer named;
    // Pure ASCII reads the same in UTF-8, and zero bytes speak against plain 8-bit text.
    if (is7bit(body) || contains(body, '\0')) return;
    const bool isLabelled =
        node.m_header.getSubFieldUtf8("Content-Type", "charset", named) && codePageOf(textOf(named));
    // With a known label, a few broken bytes are no reason to convert the whole text.
    if (isLabelled && isMostlyUtf8(body)) return;
    int codePage = kUtf8;
    if (!isUtf8(body)) {
        const int detected = node.m_header.getDetectedCP();
        // The detected code page comes first, unless it is UTF-8, which the body has just failed.
        // Windows-1252 takes its place then.
        const int guesses[] = {detected > 0 && detected != kUtf8 ? detected : kWindows1252, kLatin1, kLatin2};
        // The test itself converts the body, so the search stops at the first guess that works. If
        // none does, the body stays and codePage remains UTF-8.
        const int* fitting =
            std::find_if(guesses, std::end(guesses), [&](int guess) { return convertBody(node, guess); });
        if (fitting != std::end(guesses)) codePage = *fitting;
    }
    if (!node.get_charset_codepage()) node.use_codepage(codePage);
}

// ---- Nodes ----

bool Email2::Loader::fill(Email2& node, MimeMessage2& entity) {
    // Looked up by address, so load must have filled m_files before.
    node.m_isFile = m_files.count(&entity);
    node.m_source = entity.getSource();
    // Before takeHeader, which takes the header from the entity that the addresses are read from.
    takeAddresses(node, entity);
    if (!takeHeader(node, entity)) return false;
    takeDate(node);
    takeCharset(node);
    // A container has no body of its own; build adds its parts.
    if (entity.getNumParts()) return true;

    if (!node.m_isFile || !node.typeBeginsWith("text/")) {
        entity.extractMimeBody(node.m_body);
    } else if (!entity.getMimeBodyForFile(node.m_body)) {
        return false;
    }
    // Ahead of the charset steps, because a body with files in it has to be split before its text
    // can be judged.
    if (hasUuFiles(node) && !splitOffUuFiles(node)) return false;
    if (isBodilessAttachment(node, entity)) return moveBodyIntoAttachment(node);
    if (node.m_isFile) {
        const bool isMislabelled = node.hasType("text/html") && node.m_filename.endsWithIgnoreCase(".pdf");
        // Only the member changes here; the header field keeps what was received.
        if (isMislabelled) node.m_contentType.m_mediaType.setString("application/pdf");
    } else if (node.typeBeginsWith("text/") || !*node.getContentType()) {
        // Only texts of the message become UTF-8, files keep their bytes. The mark at the start is
        // looked at first, then HTML without one, and the guessing comes last, for what is still
        // not UTF-8.
        checkFixEmailTextBody(node);
        checkFixUnicodeHtml(node);
        detectAndSetCharset(node);
    }
    return true;
}

Email2* Email2::Loader::build(MimeMessage2& entity) {
    // Each early return frees the node with the parts it has so far.
    OwnedEmail node(createNewObject0(m_common));
    if (!node || !fill(*node, entity)) return nullptr;
    ExtPtrArray parts;
    parts.m_ownsObjects = true;
    if (!entity.extractParts(parts)) return nullptr;
    for (int i = 0; i < parts.getSize(); i++) {
        // It goes as soon as its node is there: a message of many parts would be in memory twice.
        const OwnedEntity owned(static_cast<MimeMessage2*>(parts.elementAt(i)));
        // Takes the part out of the owning array, which would free it a second time.
        parts.setAt(i, nullptr);
        MimeMessage2* part = owned.get();
        const OwnedEntity dataFork(part->hasType("multipart/appledouble") ? part->getAppleDoubleAttachment() : nullptr);
        // An AppleDouble pair counts as its data fork alone. The container stays alive in `owned`
        // until the node is built.
        if (dataFork) (part = dataFork.get())->setDisposition("attachment", m_log);
        if (equalsNoCase(part->getContentEncoding(), "X-UUencode")) part->uuDecodeAttachment(m_log);
        if (!node->appendSubPart(build(*part))) return nullptr;
    }
    if (node->isMultipartRelated()) node->putTextFirst();
    // fill has set it already, but parts have been added to the node since.
    if (parts.getSize()) node->m_source = entity.getSource();
    return node.release();
}

Email2* Email2::Loader::load(MimeMessage2& root) {
    // The whole tree is judged before build takes it apart.
    judgeParts(factsOf(root), [this](const PartFacts& facts, const PartRole& role) {
        if (role.kind != PartRole::kOther) m_files.insert(facts.part);
    });
    return build(root);
}

// ---- The tree's members ----

Email2* Email2::createFromMimeObject2(_zvEmailCommon& common, MimeMessage2& entity, SystemCerts* unwrapWith,
                                      LogBase& log) {
    Loader loader(common, log);
    // First, since the nodes are made from what the layers hold. With null the layers stay closed.
    if (unwrapWith) loader.unwrap(entity, *unwrapWith);
    return loader.load(entity);
}

static Email2* createFromMime(_zvEmailCommon& common, MimeMessage2& entity, SystemCerts* unwrapWith, LogBase& log) {
    // Before the unwrapping, so that what unwrap keeps and restores is the header without these
    // fields.
    SendingFields::removeFrom(entity.m_header);
    return Email2::createFromMimeObject2(common, entity, unwrapWith, log);
}

// Of a message with signed or encrypted parts, `received` has the bytes, which are taken over.
Email2* Email2::asItCame(Email2* root, DataBuffer& received) {
    if (!root) return nullptr;
    // Building the tree goes through the ordinary setters, whose marks mustn't look like a user's
    // edits. m_received follows last, as a change of the disposition would drop it.
    root->forgetChanges();
    if (!received.empty()) root->m_common.m_received = EntitySource::create(received);
    return root;
}

Email2* Email2::createFromMimeText2(_zvEmailCommon& common, StringBuffer& text, const Loading& how, LogBase& log) {
    LogContextExitor context(log, "createFromMimeText", log.m_verboseLogging);
    MimeMessage2 entity;
    const bool parses = entity.loadMimeComplete(text, log, how.sourceIsUtf8);
    DataBuffer secured, bytes;
    const bool isHeaderOnly = entity.getNumParts() == 0 && entity.getMimeBodyDb().empty();
    if (parses && !isHeaderOnly && entity.containsSecuredParts()) {
        bytes.borrowData(text.getString(), text.getSize());
        if (how.sourceIsUtf8 && !textToMessage(text.getString(), text.getSize(), bytes)) return nullptr;
        // A copy of its own, because `bytes` may only borrow from `text`, which is released below
        // if the caller wants that.
        if (!secured.append(bytes)) return nullptr;
    }
    if (how.clearInput) text.releaseBuffer();
    return parses && loadFromMimeTextProcessing(entity, log)
               ? asItCame(createFromMime(common, entity, how.unwrapWith, log), secured)
               : nullptr;
}

// Some mailers give each related item an enclosure of its own.
void Email2::mergeRelatedSiblings() {
    _zvParentEmailPtr place;
    Email2* kept = findMultipartEnclosureV2(kRelated, place);
    // Kept over the regrouping and put back at the end. If there is no enclosure, or it is the
    // root, m_parent is null and nothing below happens.
    const EntitySource::Ptr source = place.m_parent ? place.m_parent->m_source : nullptr;
    ExtPtrArray emptied;
    for (int i = place.m_index + 1; place.m_parent && i < place.m_parent->getNumParts(); i++) {
        Email2* sibling = place.m_parent->getPart(i);
        // Emptied siblings are only noted here and dropped after the loop, so the indices stay
        // right while it runs.
        if (sibling->isMultipartRelated() && kept->takeSubpartsOf(*sibling)) emptied.appendPtr(sibling);
    }
    if (emptied.getSize()) place.m_parent->dropParts(emptied);
    if (place.m_parent) place.m_parent->m_source = source;
}

Email2* Email2::createFromMimeDb(_zvEmailCommon& common, DataBuffer& bytes, const Loading& how, LogBase& log) {
    LogContextExitor context(log, "createFromMimeDb", log.m_verboseLogging);
    MimeMessage2 entity;
    // It leaves the bytes where they are needed again.
    const bool parses = entity.takeMimeComplete(bytes, true, log, how.sourceIsUtf8);
    if (!parses || !loadFromMimeTextProcessing(entity, log)) return nullptr;
    Email2* const root = createFromMime(common, entity, how.unwrapWith, log);
    // Before asItCame, which forgets the changes that the merging makes.
    if (root) root->mergeRelatedSiblings();
    return asItCame(root, bytes);
}

// Without the repairs of the others: programs know the parts of fetched mail by their places.
Email2* Email2::createFromPop3(_zvEmailCommon& common, DataBuffer& bytes, SystemCerts* unwrapWith, LogBase& log) {
    LogContextExitor context(log, "createFromPop3", log.m_verboseLogging);
    MimeMessage2 entity;
    if (!entity.takeMimeComplete(bytes, false, log, false)) return nullptr;
    // The nodes copy their file names from the entity, so this has to come before they are built.
    entity.makeAttachmentFilenamesRelative(log);
    return asItCame(createFromMime(common, entity, unwrapWith, log), bytes);
}

// related [X [text, html], image] becomes X [text, related [html, image]]. The two nodes stay where they are and trade
// their types and parts.
void Email2::liftOutOfRelated(Enclosure kind, LogBase& log) {
    _zvParentEmailPtr place;
    Email2* const outer = findMultipartEnclosure(kRelated);
    Email2* const inner = outer ? findMultipartEnclosureV2(kind, place) : nullptr;
    // Only an enclosure directly inside the related one is turned round.
    if (!inner || place.m_parent != outer) return;
    // Both are put back below, because the edits in between may drop them although the message is
    // still the one that came.
    const EntitySource::Ptr received = m_common.m_received, source = outer->m_source;
    LogContextExitor context(log, kind == kMixed ? "checkFixRelMixNesting" : "checkFixAltRelatedNesting");
    log.LogDataLong(kind == kMixed ? "mixDepth" : "altDepth", place.m_depth);
    log.LogDataLong("relDepth", place.m_depth - 1);
    // Taken out first, or after the trade it would be among its own parts. Until it is inserted
    // again below, no parent holds it.
    outer->extractSubpartByIndex(place.m_index);
    // The HTML goes to the front of the related parts: [image] becomes [html, image], and [text]
    // remains in `inner`.
    inner->moveFirstHtmlTo(*outer, 0);

    ExtPtrArray parts;
    parts.transferPtrs(outer->m_parts);
    outer->m_parts.transferPtrs(inner->m_parts);
    inner->m_parts.transferPtrs(parts);
    _zvContentType type;
    type.copyFrom(outer->m_contentType);
    outer->m_contentType.copyFrom(inner->m_contentType);
    inner->m_contentType.copyFrom(type);
    // The type parameter of a related enclosure names the type of its first part. That was the
    // enclosure X and is the HTML now.
    if (inner->firstLeaf().hasType("text/html") && type.m_type.getSize()) inner->m_contentType.m_type.set("text/html");
    outer->refreshContentTypeHeader();
    inner->refreshContentTypeHeader();
    // In a mixed message the related part leads. In an alternative it goes behind the plain text,
    // as the richer form comes last.
    outer->insertSubPartAtIndex(inner, kind == kMixed ? 0 : -1);
    m_common.m_received = received;
    outer->m_source = source;
    forgetChanges();
}
