// Nodes, the tree that they form, and its copies.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <new>
#include <unordered_set>

#include "core/codings/ContentCoding.h"
#include "core/platform/Psdk.h"
#include "crypto/random/ZelvaneRand.h"
#include "mail/email/tree/EmailTree.h"

using namespace mimetext;

Email2::Email2(_zvEmailCommon& common) : m_common(common) {
    m_common.incRefCount();
    m_parts.m_ownsObjects = true;
    for (ExtPtrArray& list : m_recipients) list.m_ownsObjects = true;
    m_header.m_control.m_emailHeader = true;
    m_date.getCurrentGmt();
}

Email2::~Email2() {
    m_parts.removeAllObjects();
    m_common.decRefCount();
}

Email2* Email2::createNewObject0(_zvEmailCommon& common) { return new (std::nothrow) Email2(common); }

Email2* Email2::createNewObject(_zvEmailCommon& common) {
    Email2* node = createNewObject0(common);
    if (!node) return nullptr;
    LogNull log;
    node->replaceField("MIME-Version", "1.0");
    node->resetDate();
    node->generateMessageID(log);
    node->setContentTypeUtf8("text/plain", {});
    node->setContentEncodingNonRecursive("7bit");
    node->replaceField("X-Priority", "3 (Normal)");
    return node;
}

Email2* Email2::createEmptyMultipart(_zvEmailCommon& common, const char* type) {
    Email2* node = createNewObject0(common);
    if (node) node->setContentTypeUtf8(type, {});
    return node;
}

void Email2::use_codepage(int codePage) {
    if (codePage && codePage != get_charset_codepage()) m_common.m_charset.setByCodePage(codePage);
}

void Email2::forgetSources() {
    // Signed content has to keep its bytes, so the walk ends here, and the parts below keep their
    // sources, too. None of this is noted as a change.
    if (hasType("multipart/signed")) return;
    m_source.reset();
    for (int i = 0; i < getNumParts(); i++) getPart(i)->forgetSources();
}

bool Email2::getReceivedSigned() const {
    return m_common.m_numSigned > 0 || contains(getContentType(), "pkcs7-signature") || hasType("application/pkcs7");
}

bool Email2::getReceivedEncrypted() const {
    return m_common.m_numEncrypted > 0 || contains(getContentType(), "pkcs7-mime");
}

bool Email2::isReportPart() const {
    return !isMessage() && (typeBeginsWith("message/") || typeBeginsWith("text/rfc822-headers"));
}

// ---- Changes ----

void Email2::noteChange(bool inContent) {
    // The counter goes up for header changes, too. The cached list of attachments is dated by it,
    // so a change that bypassed this method could leave stale pointers there.
    m_common.m_numChanges++;
    m_isChanged = true;
    if (!inContent) return;
    // New content makes the bytes kept for this node and those of the whole message outdated. The
    // sources of other nodes stay.
    m_source.reset();
    m_common.m_received.reset();
}

DataBuffer& Email2::editBody() {
    noteChange(true);
    return m_body;
}

DataBuffer& Email2::editText() {
    // The conversion comes before the flag is cleared, because the flag says that the body isn't
    // UTF-8 yet.
    if (StringBuffer text; m_isFile && getOwnText(text)) m_body.takeString(text);
    m_isFile = false;
    return editBody();
}

// ---- Parts ----

ExtPtrArray& Email2::editParts() {
    noteChange(true);
    return m_parts;
}

bool Email2::insertSubPartAtIndex(Email2* node, int i) {
    // On failure the node is deleted, so callers can hand over a fresh clone unchecked: null gives
    // false, and no change is noted.
    if (node && editParts().insertAt(i < 0 ? getNumParts() : i, node)) return true;
    delete node;
    return false;
}

Email2* Email2::extractSubpartByIndex(int i) { return static_cast<Email2*>(editParts().removeAt(i)); }

void Email2::removeAllSubparts() { editParts().removeAllObjects(); }

// Null when it isn't below this one.
Email2* Email2::detach(const Email2* node, int guess) {
    // Without this test, null would equal getPart(guess) of a node that has no such part, and a
    // change would be noted for nothing.
    if (!node) return nullptr;
    if (getPart(guess) == node) return extractSubpartByIndex(guess);
    for (int i = 0; i < getNumParts(); i++) {
        if (getPart(i) == node) return extractSubpartByIndex(i);
        if (Email2* found = getPart(i)->detach(node)) return found;
    }
    return nullptr;
}

// All doomed nodes go in one pass, with a hash set to tell them. What lies inside a doomed part
// goes along with it and isn't visited, so a node that is listed beside its own ancestor isn't
// deleted twice.
void Email2::dropParts(const ExtPtrArray& nodes, ExtPtrArray* taken) {
    std::unordered_set<const Email2*> doomed;
    for (int i = 0; i < nodes.getSize(); i++) doomed.insert(nodeAt(nodes, i));
    const auto sweep = [&doomed, taken](Email2& node, const auto& again) -> void {
        int numKept = 0;
        for (int i = 0; Email2* part = node.getPart(i); i++) {
            // The slot is emptied before the part is deleted or moved forward, so setAt must leave
            // the old occupant alive. Of A, B, C and D with B and C doomed, A goes to 0 and D to
            // 1, and the empty slots 3 and 2 are removed from the end.
            node.m_parts.setAt(i, nullptr);
            if (doomed.count(part)) {
                if (!taken || !taken->appendPtr(part)) delete part;
                continue;
            }
            again(*part, again);
            node.m_parts.setAt(numKept++, part);
        }
        while (node.getNumParts() > numKept) node.editParts().removeAt(node.getNumParts() - 1);
    };
    sweep(*this, sweep);
}

bool Email2::convertToMultipartX(const char* multipartType) {
    OwnedEmail child(createNewObject0(m_common));
    if (!child) return false;
    // Copied now, because editParts below resets the source of this node. The content goes to the
    // child unchanged, so the bytes still hold there.
    child->m_source = m_source;
    // This must be judged before parts and body move out. A message fresh from createNewObject
    // qualifies: it becomes an empty multipart, and the child is deleted on return.
    const bool holdsNothing = isOneOf(getContentType(), {"text/plain", ""}) && m_body.empty() && getNumParts() == 0;
    child->m_contentType.copyFrom(m_contentType);
    child->m_ownCodePage = m_ownCodePage;
    child->m_isFile = m_isFile;
    child->m_isFormer = m_isFormer;
    child->m_isRemoved = m_isRemoved;
    child->refreshContentTypeHeader();
    child->setContentEncodingNonRecursive(getContentEncoding());
    if (m_disposition.getSize() && !isMultipart()) {  // an attachment takes its name along
        child->setContentDispositionUtf8(getDisposition(), getStoredFilename());
        removeHeaderField("Content-Disposition");
    }
    if (!child->m_parts.transferPtrs(editParts())) return false;
    child->m_body.takeData(m_body);
    m_filename.clear();
    m_isFile = false;
    m_isFormer = false;
    m_isRemoved = false;
    setContentTypeUtf8(multipartType, {});
    setContentEncodingNonRecursive("");
    return holdsNothing || appendSubPart(child.release());
}

void Email2::becomeItsOnlyPart() {
    // The inverse of convertToMultipartX: the node keeps its own header, such as sender and
    // subject, and takes over what the part holds. With no part or several, nothing happens.
    if (getNumParts() != 1) return;
    const OwnedEmail part(extractSubpartByIndex(0));
    m_parts.transferPtrs(part->m_parts);
    m_body.takeData(part->m_body);
    // Set after the extraction, whose noteChange has reset the source.
    m_source = part->m_source;
    m_ownCodePage = part->m_ownCodePage;
    m_isFile = part->m_isFile;
    m_isFormer = part->m_isFormer;
    m_isRemoved = part->m_isRemoved;
    m_contentType.copyFrom(part->m_contentType);
    setContentEncodingNonRecursive(part->getContentEncoding());
    setContentDispositionUtf8(part->getDisposition(), part->getStoredFilename());
    refreshContentTypeHeader();
}

void Email2::moveFirstHtmlTo(Email2& other, int index) {
    for (int i = 0; i < getNumParts(); i++) {
        if (!getPart(i)->hasType("text/html")) continue;
        other.insertSubPartAtIndex(extractSubpartByIndex(i), index);
        return;
    }
}

// ---- Searches ----

Email2* Email2::findContentType(const char* type) {
    // The search goes depth first: a match deep inside the first part comes before the second part
    // itself.
    if (equalsContentType(type)) return this;
    for (int i = 0; i < getNumParts(); i++) {
        if (Email2* found = getPart(i)->findContentType(type)) return found;
    }
    return nullptr;
}

bool Email2::isEnclosure(Enclosure kind) const {
    // The entries follow the order of Enclosure, which begins at kMixed = 1, so kRelated, 3, takes
    // entry 2. A new kind needs its test at the matching place.
    static constexpr Test kTests[] = {&Email2::isMultipartMixed, &Email2::isMultipartAlternative,
                                      &Email2::isMultipartRelated, &Email2::isMultipartDigest,
                                      &Email2::isMultipartReport};
    return (this->*kTests[kind - kMixed])();
}

Email2* Email2::findMultipartEnclosure(Enclosure kind) {
    _zvParentEmailPtr place;
    return findMultipartEnclosureV2(kind, place);
}

Email2* Email2::findMultipartEnclosureV2(Enclosure kind, _zvParentEmailPtr& place) {
    constexpr int kMostLevels = 4;
    // The parts of a node are all tested before one is entered, but then it goes branch by branch:
    // a match on level 3 of the first part wins over one on level 2 of the second. At depth 4
    // parts are still tested, but no longer entered.
    const auto searchBelow = [&](Email2& node, int depth, const auto& again) -> Email2* {
        for (int i = 0; i < node.getNumParts(); i++) {
            if (!node.getPart(i)->isEnclosure(kind)) continue;
            place = {&node, i, depth};
            return node.getPart(i);
        }
        for (int i = 0; i < node.getNumParts() && depth < kMostLevels; i++) {
            if (Email2* found = again(*node.getPart(i), depth + 1, again)) return found;
        }
        return nullptr;
    };
    place = {};
    return isEnclosure(kind) ? this : searchBelow(*this, 1, searchBelow);
}

Email2* Email2::getNthPartOfType(int index, const char* type, bool inlineOnly, bool excludeAttachments, int& count) {
    count = 0;
    ExtPtrArray queue;
    queue.appendPtr(this);
    for (int next = 0; next < queue.getSize(); next++) {
        Email2* node = nodeAt(queue, next);
        for (int i = 0; i < node->getNumParts(); i++) queue.appendPtr(node->getPart(i));
        if (node->getNumParts() || !node->equalsContentType(type)) continue;
        // inlineOnly wins over excludeAttachments, and it leaves out parts without a disposition
        // as well.
        const bool isLeftOut =
            inlineOnly ? !node->hasDisposition("inline") : excludeAttachments && node->hasDisposition("attachment");
        // The node that the search began with counts whatever its disposition. On a hit `count` is
        // index + 1, otherwise the total: of three matches, index 1 gives the second and count 2,
        // index 5 gives null and count 3.
        if ((node == this || !isLeftOut) && count++ == index) return node;
    }
    return nullptr;
}

// ---- Copies ----

static bool copyAddresses(const ExtPtrArray& from, ExtPtrArray& to) {
    for (int i = 0; i < from.getSize(); i++) {
        std::unique_ptr<_zvEmailAddress> copy(_zvEmailAddress::createNewObject());
        // The copy is released only once the list has it, so it isn't leaked when the list can't
        // grow.
        if (!copy || !to.appendPtr(copy.get())) return false;
        copy.release()->copyEmailAddress(*static_cast<const _zvEmailAddress*>(from.elementAt(i)));
    }
    return true;
}

// Into a bare node.
bool Email2::copyHeader(const Email2& source) {
    m_contentType.copyFrom(source.m_contentType);
    m_ownCodePage = source.m_ownCodePage;
    m_isFile = source.m_isFile;
    m_disposition = source.m_disposition;
    m_encoding = source.m_encoding;
    m_contentId = source.m_contentId;
    m_filename = source.m_filename;
    m_from.copyEmailAddress(source.m_from);
    m_date.copyFrom(source.m_date);
    m_isDated = source.m_isDated;
    m_isOwnDate = source.m_isOwnDate;
    for (RecipientKind kind : {kTo, kCc, kBcc}) {
        if (!copyAddresses(source.recipients(kind), recipients(kind))) return false;
    }
    // header() first writes the To and Cc fields that are due, so the copy needs no m_dueFields of
    // its own.
    return m_header.cloneMimeHeader(source.header());
}

Email2* Email2::clone_v3_inner(_zvEmailCommon& common, bool borrowLargeBodies) const {
    OwnedEmail copy(createNewObject0(common));
    if (!copy || !copy->copyHeader(*this)) return nullptr;
    if (borrowLargeBodies && !typeBeginsWith("text")) {  // mail merge changes texts
        copy->m_body.borrowData(m_body.getData2(), m_body.getSize());
    } else if (!copy->m_body.append(m_body)) {
        return nullptr;
    }
    for (int i = 0; i < getNumParts(); i++) {
        if (!copy->appendSubPart(getPart(i)->clone_v3_inner(common, borrowLargeBodies))) return nullptr;
    }
    // This has to follow appendSubPart, which notes a change and would reset the source and set
    // m_isChanged.
    copy->m_source = m_source;
    copy->m_isChanged = m_isChanged;
    copy->m_isFormer = m_isFormer;
    copy->m_isRemoved = m_isRemoved;
    return copy.release();
}

Email2* Email2::clone_v3(bool borrowLargeBodies) const {
    return onFreshCommon([&](_zvEmailCommon& common) {
        Email2* const copy = common.copyFrom(m_common) ? clone_v3_inner(common, borrowLargeBodies) : nullptr;
        // Set after the tree is built, for a like reason: noteChange clears it in the common
        // record with every part that is appended.
        common.m_received = m_common.m_received;
        return copy;
    });
}

// ---- Sizes and names ----

static unsigned int capped(uint64_t n) { return static_cast<unsigned int>(std::min<uint64_t>(n, UINT32_MAX)); }

uint64_t Email2::estimateSize() const {
    if (isAsItCame()) return m_source->bytes().getSize();
    StringBuffer note;
    if (getHeaderFieldUtf8(kHeaderOnlyField, note) && note.getSize()) {
        // Getters append, so without this the first note would stand in front of the digits.
        note.clear();
        getHeaderFieldUtf8("ZVZ-Size", note);
        return note.uintValue();
    }
    const bool isBase64 = m_encoding.equalsIgnoreCase("base64");
    uint64_t size = isBase64 ? ContentCoding::computeBase64Size(m_body.getSize(), 76) : m_body.getSize();
    size += header().getMimeHeaderSize() + 4;
    const unsigned int boundary = m_contentType.m_boundary.getSize();
    // Each part is preceded by "--", the boundary and CRLF; the closing line has two more hyphens.
    // With a boundary of 20 characters, two parts add 2 * 24 + 26 = 74 bytes to their own sizes.
    for (int i = 0; i < getNumParts(); i++) size += boundary + 4 + getPart(i)->estimateSize();
    return getNumParts() ? size + boundary + 6 : size;
}

// The sum is formed in 64 bits and capped at 4294967295 here, instead of wrapping to a small
// number.
unsigned int Email2::getEmailSize() const { return capped(estimateSize()); }

uint64_t Email2::estimateSendCost() const {
    constexpr unsigned int kCostOfSigning = 2000;
    if (isAsItCame()) return m_source->bytes().getSize();
    uint64_t cost = uint64_t{m_body.getSize()} + header().getSendCost();
    for (int i = 0; i < getNumParts(); i++) cost += getPart(i)->estimateSendCost();
    if (getSendSigned()) cost += kCostOfSigning;
    return capped(getSendEncrypted() ? cost * 100 / 80 : cost);
}

unsigned int Email2::getSendCost() const { return capped(estimateSendCost()); }

void Email2::genEmailFilename2(const ZelvaneSysTime& date, StringBuffer& out) {
    static std::atomic<unsigned int> counter{0};
    char name[80];
    // Tick count, counter and random number help to keep names apart within one second. The
    // counter's remainder fits three hex digits, 999 being 3e7. With a four-digit year the name
    // has 39 characters, well within the buffer.
    snprintf(name, sizeof name, "e_%04d%02d%02d_%02d%02d%02d_%06x%03x%08X.eml", date.m_year, date.m_month, date.m_day,
             date.m_hour, date.m_minute, date.m_second, Psdk::getTickCount() & 0xFFFFFF, counter++ % 1000,
             ZelvaneRand::randomUnsignedLong());
    out.append(name);
}

void Email2::logEmailStructure(LogBase& log) const {
    StringBuffer name(m_contentType.m_mediaType), from, subject;
    // The type becomes the name of the log context, so text/plain appears as text_plain. The
    // context stays open while the parts are logged, which nests them like the tree.
    name.replaceCharAnsi('/', '_');
    LogContextExitor context(log, name.getSize() ? name.getString() : "part");
    getHeaderFieldUtf8("From", from);
    getSubjectUtf8(subject);
    if (from.getSize()) log.LogDataSb("From", from);
    if (subject.getSize()) log.LogDataSb("Subject", subject);
    if (m_encoding.getSize()) log.LogDataSb("ContentTransferEncoding", m_encoding);
    if (m_filename.getSize()) log.LogDataSb("Filename", m_filename);
    if (*getName()) log.LogData("Name", getName());
    log.LogDataUint32("bodySize", m_body.getSize());
    for (int i = 0; i < getNumParts(); i++) getPart(i)->logEmailStructure(log);
}
