// The tree, and what an entity is.
#include "mime/entity/MimeMessage2.h"

#include <new>

#include "core/log/LogNull.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

// Builds, copies and takes apart the tree of entities, then answers questions about what an entity
// is from its type, its disposition and, for one mailer, its header and body. Parts belong to the
// entity that holds them, so deleting or clearing an entity takes its subtree along, and a part
// leaves alive only by extraction, transfer or replacement. Searches and the contains tests
// recurse through the parts. The S/MIME tests build on one another: enveloped is decided first,
// encrypted narrows it, and signed data is what remains of the pkcs7-mime types.
MimeMessage2* MimeMessage2::createNewObject() { return new (std::nothrow) MimeMessage2; }

void MimeMessage2::clear() {
    m_body.clearWithDeallocate();
    m_source.reset();
    m_contentType.clear();
    m_header.clear();
    removeSubparts();
    m_labelCodePage = 0;
    for (StringBuffer* cache : {&m_disposition, &m_encoding, &m_filename, &m_contentId}) cache->weakClear();
}

void MimeMessage2::copyTypedFieldsFrom(const MimeMessage2& other) {
    m_contentType.copyFrom(other.m_contentType);
    m_charset.copy(other.m_charset);
    m_labelCodePage = other.m_labelCodePage;
    m_disposition.setString(other.m_disposition);
    m_encoding.setString(other.m_encoding);
    m_filename.setString(other.m_filename);
    m_contentId.setString(other.m_contentId);
}

void MimeMessage2::takeMimeMessage(MimeMessage2& other) {
    // Without this, clear() would wipe the very content that is to be taken.
    if (&other == this) return;
    clear();
    copyTypedFieldsFrom(other);
    m_header.copyMimeHeaderFrom(other.m_header);
    m_body.takeData(other.m_body);
    m_source = std::move(other.m_source);
    takePartsFrom(other.m_parts);
}

MimeMessage2* MimeMessage2::cloneMimeMessage() const {
    MimeMessage2* copy = createNewObject();
    bool ok = copy && copy->m_header.cloneMimeHeader(m_header) && copy->m_body.append(m_body);
    // A child that can't be cloned arrives as null, which addPart refuses, so one failure at any
    // depth ends the whole copy. Deleting the copy then frees the parts it already has.
    for (int i = 0; ok && i < getNumParts(); i++) ok = copy->addPart(getPart(i)->cloneMimeMessage());
    if (!ok) {
        delete copy;
        return nullptr;
    }
    // Comes after the parts on purpose: while the copy has no type yet, insertPart doesn't see a
    // multipart/related and so leaves the cloned header alone.
    copy->copyTypedFieldsFrom(*this);
    copy->m_useMmMessage = m_useMmMessage;
    copy->m_source = m_source;
    copy->m_isChanged = m_isChanged;
    return copy;
}

// ---- Parts ----

bool MimeMessage2::insertPart(int index, MimeMessage2* part) {
    // The part is deleted on failure too, so callers must not touch it after a false result.
    if (!part || !m_parts.insertAt(index, part)) {
        delete part;
        return false;
    }
    // Its first part is what the others belong to; readers want to know beforehand what that is.
    if (getNumParts() == 1 && isMultipartRelated() && m_contentType.m_type.getSize() == 0) {
        LogNull log;
        setSubType(part->getContentType(), log);
    }
    return true;
}

bool MimeMessage2::takePartsFrom(ExtPtrArray& parts) { return parts.getSize() == 0 || m_parts.transferPtrs(parts); }

MimeMessage2* MimeMessage2::extractPart(int i) { return static_cast<MimeMessage2*>(m_parts.removeAt(i)); }

void MimeMessage2::replacePart(int i, MimeMessage2* part) {
    // The old pointer isn't returned, so callers fetch it with getPart beforehand. If nothing is
    // replaced, `part` remains theirs.
    if (part && getPart(i)) m_parts.setAt(i, part);
}

// ---- Searches ----

MimeMessage2* MimeMessage2::findByZelvaneObjectId(uint64_t id) {
    if (m_objectId == id) return this;
    for (int i = 0; i < getNumParts(); i++) {
        if (MimeMessage2* found = getPart(i)->findByZelvaneObjectId(id)) return found;
    }
    return nullptr;
}

// Depth first, in document order: a match inside an earlier multipart beats a later sibling.
// `parent` is written only on a hit, and gets the direct parent.
MimeMessage2* MimeMessage2::findContentType(MimeMessage2** parent, const char* type) {
    for (int i = 0; i < getNumParts(); i++) {
        MimeMessage2* part = getPart(i);
        if (part->m_contentType.m_mediaType.equalsIgnoreCase(type)) {
            if (parent) *parent = this;
            return part;
        }
        if (MimeMessage2* found = part->isMultipart() ? part->findContentType(parent, type) : nullptr) return found;
    }
    return nullptr;
}

// Only direct children count, and HTML marked as an attachment is passed over.
MimeMessage2* MimeMessage2::htmlAlternative() const {
    for (int i = 0; i < getNumParts(); i++) {
        if (getPart(i)->hasType("text/html") && !getPart(i)->isAttachment()) return getPart(i);
    }
    return nullptr;
}

MimeMessage2* MimeMessage2::getHtmlBodyObject() {
    if (isMultipartAlternative()) return htmlAlternative();
    MimeMessage2* firstMultipart = nullptr;
    for (int i = 0; i < getNumParts(); i++) {
        MimeMessage2* part = getPart(i);
        // The first alternative settles the search, even when it has no HTML and the result is
        // null.
        if (part->isMultipartAlternative()) return part->htmlAlternative();
        if (contains(part->getContentType(), "text/html")) return part;
        if (!firstMultipart && part->isMultipart()) firstMultipart = part;
    }
    // Nested multiparts wait until all direct children were seen: in mixed[related[html], html]
    // the second child wins.
    if (firstMultipart) return firstMultipart->getHtmlBodyObject();
    return hasType("text/html") ? this : nullptr;
}

bool MimeMessage2::getHtmlBody(DataBuffer& out) const {
    const MimeMessage2* entity = this;
    while (!entity->isMultipartAlternative() && entity->getPart(0)) entity = entity->getPart(0);
    // May become null here, which the next line turns into false with `out` untouched.
    if (entity->isMultipartAlternative()) entity = entity->htmlAlternative();
    return entity && entity->hasType("text/html") && out.append(entity->m_body);
}

MimeMessage2* MimeMessage2::getAppleDoubleAttachment() {
    return hasType("multipart/appledouble") ? extractPart(1) : nullptr;
}

// ---- S/MIME layers ----

bool MimeMessage2::isSignaturePart() const {
    return hasType("application/pkcs7-signature") || hasType("application/x-pkcs7-signature");
}

bool MimeMessage2::isPkcs7Mime() const {
    return hasType("application/pkcs7-mime") || hasType("application/x-pkcs7-mime");
}

bool MimeMessage2::isMultipartSigned() const {
    // A missing protocol counts as S/MIME.
    return hasType("multipart/signed") && !equalsNoCase(textOf(m_contentType.m_protocol), "application/pgp-signature");
}

bool MimeMessage2::isFromGroupWise() const {
    const MimeField* mailer = m_header.getMimeFieldByName("X-Mailer");
    return mailer && mailer->getValueSb().containsSubstringNoCase("GroupWise");
}

// That mailer labels signed data as if they were encrypted.
bool MimeMessage2::isGroupWiseSigned() const {
    // The size test comes first, so that the byte at index 2 exists.
    return m_body.getSize() > 3 && m_body.byteAt(2) == '2' && isFromGroupWise();
}

bool MimeMessage2::isEnvelopedData() const {
    // Without an smime-type the content is taken as enveloped, unless the GroupWise test says
    // otherwise.
    return isPkcs7Mime() && !equalsNoCase(textOf(m_contentType.m_smimeType), "signed-data") && !isGroupWiseSigned();
}

bool MimeMessage2::isSmimeEncrypted() const {
    return isEnvelopedData() && !contains(textOf(m_contentType.m_protocol), "signature");
}

// Each pkcs7-mime entity is thus either encrypted or signed, never both. With smime-type
// signed-data, isEnvelopedData is false, so isSmimeEncrypted is false and this is true.
bool MimeMessage2::isSignedData() const { return isPkcs7Mime() && !isSmimeEncrypted(); }

bool MimeMessage2::containsSignedParts() const {
    for (int i = 0; i < getNumParts(); i++) {
        if (getPart(i)->containsSignedParts()) return true;
    }
    return isMultipartSigned() || isSignedData();
}

bool MimeMessage2::containsSecuredParts() const {
    for (int i = 0; i < getNumParts(); i++) {
        if (getPart(i)->containsSecuredParts()) return true;
    }
    // Asks for the bare type instead of isMultipartSigned, which would leave out PGP.
    return isPkcs7Mime() || hasType("multipart/signed");
}

bool MimeMessage2::containsEncryptedParts() const {
    for (int i = 0; i < getNumParts(); i++) {
        if (getPart(i)->containsEncryptedParts()) return true;
    }
    return isSmimeEncrypted();
}
