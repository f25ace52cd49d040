#include "mime/header/MimeHeader.h"

#include <memory>
#include <unordered_map>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "mime/header/BoundaryGen.h"
#include "mime/header/ParameterReader.h"

using namespace mimetext;

// ---- The index ----

static uint64_t hashOf(const MimeField& field) { return hashOfName(textOf(field.getNameSb())); }
static uint64_t hashOfItem(const ZelvaneObject& item) { return hashOf(static_cast<const MimeField&>(item)); }

bool MimeHeader::isIndexed() const {
    constexpr int kLongHeader = 64;
    if (m_index && m_index->isSparse()) ItemIndex::drop(m_index);
    if (!m_index && getNumFields() >= kLongHeader) m_index = ItemIndex::create(m_fields, hashOfItem);
    return m_index && m_index->knowNames();
}

MimeField* MimeHeader::findField(const char* name, size_t length) const {
    if (!length) return nullptr;
    if (isIndexed()) return fieldInSlot(m_index->firstWith(hashOfName(Text(name, length))));
    return getMimeField(indexOf(name, length));
}

int MimeHeader::indexOf(const char* name, size_t length, int from) const {
    for (int i = from; length && i < getNumFields(); i++) {
        if (fieldAt(i).nameEquals(name, length)) return i;
    }
    return -1;
}

bool MimeHeader::insertField(int index, MimeField* field) {
    if (!field) return false;
    if (index == 0 && m_index) {
        if (m_index->prepend(field)) return true;
        ItemIndex::drop(m_index);
    }
    const bool isLast = index == getNumFields();
    if (!(isLast ? m_fields.appendPtr(field) : fields().insertAt(index, field))) {
        delete field;
        return false;
    }
    if (m_index && !m_index->add()) ItemIndex::drop(m_index);
    return true;
}

// One pass, however many go.
template <typename Condition>
void MimeHeader::removeIf(int from, Condition goes) {
    ExtPtrArray& all = fields();
    int kept = from;
    for (int i = from; i < all.getSize(); i++) {
        MimeField* field = fieldInSlot(i);
        if (goes(*field)) {
            all.zeroAt(i);
            delete field;
        } else {
            all.swap(kept++, i);
        }
    }
    all.trimNulls();
}

bool MimeHeader::describesContent(const MimeField& field) {
    return isOneOf(textOf(field.getNameSb()), {"content-type", "content-disposition", "content-transfer-encoding"});
}

// ---- Copying ----

void MimeHeader::clear() {
    fields().removeAllObjects();
    m_detectedCP = 0;
}

bool MimeHeader::copyMimeHeaderFrom(const MimeHeader& other) {
    if (&other == this) return true;
    clear();
    for (int i = 0; i < other.getNumFields(); i++) {
        if (!appendMimeField(other.fieldAt(i).cloneMimeField())) return false;
    }
    return true;
}

void MimeHeader::copySettings(const MimeHeader& other) {
    m_detectedCP = other.m_detectedCP;
    m_allowFieldFolding = other.m_allowFieldFolding;
    m_control.m_httpHeader = other.m_control.m_httpHeader;
    m_control.m_emailHeader = other.m_control.m_emailHeader;
}

bool MimeHeader::cloneMimeHeader(const MimeHeader& other) {
    const bool copied = copyMimeHeaderFrom(other);
    copySettings(other);
    return copied;
}

bool MimeHeader::takeMimeHeader(MimeHeader& other) {
    clear();
    copySettings(other);
    return other.getNumFields() == 0 || m_fields.transferPtrs(other.fields());
}

// Merging two headers from outside mustn't take the product of their sizes.
using FirstFields = std::unordered_map<uint64_t, MimeField*>;

static FirstFields firstFieldsOf(const MimeHeader& header) {
    FirstFields first;
    for (int i = 0; i < header.getNumFields(); i++)
        first.emplace(hashOf(*header.getMimeField(i)), header.getMimeField(i));
    return first;
}

bool MimeHeader::copyMimeHeaderFrom2(const MimeHeader& other) {
    FirstFields present = firstFieldsOf(*this);
    for (int i = 0; i < other.getNumFields(); i++) {
        const MimeField& field = other.fieldAt(i);
        if (describesContent(field) || isOneOf(field.getName(), {"received", "message-id", "content-id"})) continue;
        if (present.emplace(hashOf(field), nullptr).second && !appendMimeField(field.cloneMimeField())) return false;
    }
    return true;
}

void MimeHeader::addFrom(const MimeHeader& other, LogBase& log) {
    if (&other == this) return;
    FirstFields first = firstFieldsOf(*this), replaced;
    for (int i = 0; i < other.getNumFields(); i++) {
        const MimeField& source = other.fieldAt(i);
        const uint64_t key = hashOf(source);
        MimeField*& target = first[key];
        if (!target) {
            target = MimeField::createNewObject();
            if (target) target->setMfContents(source.getName(), source.getValue(), m_control, log);
            if (!appendMimeField(target)) return;
        } else {
            target->setMfContents(source.getName(), source.getValue(), m_control, log);
        }
        replaced[key] = target;
    }
    removeIf(0, [&replaced](const MimeField& field) {
        const auto found = replaced.find(hashOf(field));
        return found != replaced.end() && (found->second != &field || field.getValueSb().getSize() == 0);
    });
}

// ---- Looking up ----

MimeField* MimeHeader::getMimeFieldByName(const char* name) const { return findField(name, zvStrLen(name)); }

bool MimeHeader::getFieldNameUtf8(int i, StringBuffer& out) const {
    return getMimeField(i) && out.append(fieldAt(i).getNameSb());
}

bool MimeHeader::getFieldValueUtf8(int i, StringBuffer& out) const {
    return getMimeField(i) && out.append(fieldAt(i).getValueSb());
}

bool MimeHeader::getMimeFieldUtf8(const char* name, StringBuffer& out) const {
    return getMimeFieldUtf8_2(name, zvStrLen(name), out);
}

bool MimeHeader::getMimeFieldUtf8_2(const char* name, unsigned int nameLength, StringBuffer& out) const {
    const MimeField* field = name ? findField(name, nameLength) : nullptr;
    return field && out.append(field->getValueSb());
}

template <typename Condition>
static const StringBuffer* findValue(const MimeHeader& header, const char* name, Condition fits) {
    const size_t length = zvStrLen(name);
    for (int i = 0; length && i < header.getNumFields(); i++) {
        const MimeField& field = *header.getMimeField(i);
        if (field.nameEquals(name, length) && fits(field.getValueSb())) return &field.getValueSb();
    }
    return nullptr;
}

bool MimeHeader::getMimeFieldStartingWith(const char* name, const char* prefix, StringBuffer& out) const {
    const StringBuffer* value = findValue(*this, name, [=](const StringBuffer& v) { return v.beginsWith(prefix); });
    return value && out.append(*value);
}

bool MimeHeader::hasHeaderMatchingUtf8(const char* name, const char* pattern, bool ignoreCase) const {
    return findValue(*this, name, [=](const StringBuffer& v) { return v.matches(pattern, !ignoreCase); });
}

bool MimeHeader::hasFieldWithValueIgnoreCaseUtf8(const char* name, const char* value) const {
    return findValue(*this, name, [=](const StringBuffer& v) { return v.equalsIgnoreCase(value); });
}

bool MimeHeader::getSubFieldUtf8(const char* name, const char* attribute, StringBuffer& out) const {
    out.clear();
    const MimeField* field = getMimeFieldByName(name);
    if (!field || !attribute) return false;
    const Text value = textOf(field->getValueSb());
    ExtendedValue extended(attribute);
    bool hasPlain = false;
    for (size_t start = 0, end = 0; end != npos; start = end + 1) {
        end = findUnquoted(value, ';', start);
        const Text piece = value.substr(start, end - start);
        const size_t equals = piece.find('=');
        const Text name = trimmed(piece.substr(0, equals));
        if (equals == npos || !beginsWithNoCase(name, attribute)) continue;
        StringBuffer content;
        captureAttrValue(piece.substr(equals + 1), content);
        if (!extended.take(name, content) && !hasPlain && equalsNoCase(name, attribute)) {
            out.takeSb(content);
            hasPlain = true;
        }
    }
    LogNull log;
    extended.replacePlain(out, log);
    return hasPlain || out.getSize();
}

unsigned int MimeHeader::getMimeHeaderSize() const {
    unsigned int size = 0;
    for (int i = 0; i < getNumFields(); i++) size += fieldAt(i).getMimeFieldSize();
    return size;
}

// ---- Changing ----

void MimeHeader::replaceMimeFieldUtf8_a(const char* name, const char* value, bool atFront, bool allowEmpty,
                                        LogBase& log) {
    if (!value || (!allowEmpty && trimmed(value).empty())) return removeMimeField(name, true);
    MimeField* field = getMimeFieldByName(name);
    if (!field) return addMimeField(name, value, atFront, log);
    field->setMfContents(name, value, m_control, log);  // first: name and value may be those of a later field
    getFirstAndRemoveDuplicates(field->getName());
}

void MimeHeader::addMimeField(const char* name, const char* value, bool atFront, LogBase& log) {
    MimeField* field = value && !trimmed(textOf(name)).empty() ? MimeField::createNewObject() : nullptr;
    if (!field) return;
    field->setMfContents(name, value, m_control, log);
    insertField(atFront ? 0 : getNumFields(), field);
}

void MimeHeader::removeMimeField(const char* name, bool all) {
    const MimeField* first = all ? getFirstAndRemoveDuplicates(name) : getMimeFieldByName(name);
    if (!first) return;
    if (isIndexed()) {
        delete m_index->remove(m_index->firstWith(hashOf(*first)));
        return;
    }
    int i = 0;
    while (getMimeField(i) != first) i++;
    removeMimeFieldAtIndex(i);
}

void MimeHeader::removeMimeFieldAtIndex(int i) {
    delete (m_index ? m_index->remove(m_index->slotOf(i)) : m_fields.removeAt(i));
}

void MimeHeader::removeHeadersBeginningWith(const char* prefix) {
    if (!prefix || !*prefix) return;
    removeIf(0, [prefix](const MimeField& field) { return field.getNameSb().beginsWithIgnoreCase(prefix); });
}

void MimeHeader::keepOnly(bool (*stays)(const MimeField&)) {
    removeIf(0, [stays](const MimeField& field) { return !stays(field); });
}

void MimeHeader::removeHeaderFieldsAfterSig() { keepOnly(describesContent); }

void MimeHeader::removeEmpty() {
    removeIf(0, [](const MimeField& field) { return field.getValueSb().getSize() == 0; });
}

MimeField* MimeHeader::getFirstAndRemoveDuplicates(const char* name) {
    MimeField* first = getMimeFieldByName(name);
    if (!first) return nullptr;
    if (isIndexed()) {
        int slot = m_index->firstWith(hashOf(*first));
        while ((slot = m_index->nextLike(slot)) >= 0) delete m_index->remove(slot);
        return first;
    }
    const int index = indexOf(name, zvStrLen(name));
    const Text kept = textOf(first->getNameSb());
    removeIf(index + 1, [kept](const MimeField& field) { return field.nameEquals(kept.data(), kept.size()); });
    return first;
}

void MimeHeader::moveToBottom(const char* name) {
    const int index = indexOf(name, zvStrLen(name));
    if (index >= 0) fields().movePtr(index, -1);
}

void MimeHeader::collapseMultiple(const char* name, LogBase& log) {
    const size_t length = zvStrLen(name);
    const int first = indexOf(name, length);
    if (first < 0 || indexOf(name, length, first + 1) < 0) return;
    StringBuffer joined;
    for (int i = first; i >= 0; i = indexOf(name, length, i + 1))
        joined.append2(i == first ? "" : ",", fieldAt(i).getValue());
    if (joined.isIncomplete()) return;
    MimeField* field = getFirstAndRemoveDuplicates(name);
    field->setMfContents(field->getName(), joined.getString(), m_control, log);
}

bool MimeHeader::replacePattern(const char* pattern, const char* replacement, LogBase& log) {
    bool any = false;
    for (int i = 0; i < getNumFields(); i++) {
        MimeField& field = fieldAt(i);
        if (!field.replaceInValue(pattern, replacement)) continue;
        any = true;
        if (!log.m_verboseLogging) continue;
        StringBuffer note;
        note.append3("updated ", field.getName(), " to [");
        MimeField::appendMaskedValue(field.getName(), field.getValue(), note);
        note.appendChar(']');
        log.LogInfo(note.getString());
    }
    return any;
}

void MimeHeader::setAllowEncoding(bool allow) {
    for (int i = 0; i < getNumFields(); i++) fieldAt(i).m_allowEncoding = allow;
}

bool MimeHeader::getAddBoundary(StringBuffer& out, LogBase& log) {
    if (getSubFieldUtf8("Content-Type", "boundary", out) && out.getSize()) return true;
    StringBuffer value;
    getMimeFieldUtf8("Content-Type", value);
    if (!value.beginsWithIgnoreCase("multipart")) return false;
    BoundaryGen::generateBoundary(out);
    value.append2("; boundary=", out.getString());
    replaceMimeFieldUtf8("Content-Type", value.getString(), log);
    return true;
}

// ---- Writing ----

void MimeHeader::getMimeHeader(StringBuffer& out, const char* skipPrefix, int codePage, bool contentOnly,
                               LogBase& log) const {
    StringBuffer line;
    for (int i = 0; i < getNumFields(); i++) {
        const MimeField& field = fieldAt(i);
        if (skipPrefix && *skipPrefix && field.getNameSb().beginsWithIgnoreCase(skipPrefix)) continue;
        if (contentOnly && !describesContent(field)) continue;
        field.emitMfEncoded(line, emitCodePage(codePage), m_control, log);
        out.append(line);
        out.appendChar2('\r', '\n');
    }
    while (out.endsWith("\r\n")) out.shorten(2);
}

void MimeHeader::logMimeHeader(LogBase& log) const {
    LogContextExitor context(log, "mimeHeader");
    for (int i = 0; i < getNumFields(); i++) fieldAt(i).logMfNameAndValue(log);
}
