/*
 * Keeps the text of a dictionary in one byte buffer and describes its entries as offsets and
 * lengths into it. Parsing copies the token once and notes where the keys and values lie; an edit
 * appends new text and points an entry at it, so replaced bytes stay behind unused until clear().
 * Lookups go through a linear search, and the typed getters hand the raw token to the scanner,
 * some after the document has resolved a reference. Writing walks the entries in order, which
 * leaves the unused bytes out. A failed edit sets a flag that writing and copying check.
 */
#include "pdf/syntax/_zvPdfDict.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

void _zvPdfDict::clear() {
    m_bytes.clear();
    m_entries.clear();
    m_editFailed = false;
}

// The ranges are measured in `token` but used on m_bytes; that works because the copy starts at
// offset 0 of the emptied buffer. For "<</A 1>>" the key is at offset 2 with length 2 and the
// value at offset 5 with length 1. The token must not come from this dictionary, since clear()
// runs first. After a failure the entries read so far remain.
bool _zvPdfDict::parsePdfDict(PdfText token, LogBase& log) {
    clear();
    if (token.empty()) return pdfParseError(1039, log);
    if (!m_bytes.ensureBuffer(sizeOf(token)) || !appendText(m_bytes, token)) return pdfParseError(1044, log);
    PdfScanner scanner(token);
    if (!scanner.skip("<<")) return pdfParseError(1040, log);
    auto rangeOf = [&](PdfText part) { return Range{static_cast<uint32_t>(part.data() - token.data()), sizeOf(part)}; };
    for (scanner.skipWs(); !scanner.skip(">>"); scanner.skipWs()) {
        PdfText key, value;
        // A single '>' where a key or ">>" should stand, as in "<</A 1>", has an error number of
        // its own.
        if (scanner.peek() != '/') return pdfParseError(scanner.peek() == '>' ? 1041 : 1042, log);
        scanner.parseDirectObject(key, log);
        scanner.skipWs();
        if (!scanner.parseDirectObject(value, log)) return pdfParseError(1043, log);
        if (!m_entries.append({rangeOf(key), rangeOf(value)})) return pdfParseError(1044, log);
    }
    return true;
}

bool _zvPdfDict::copyFromDict(const _zvPdfDict& src) {
    clear();
    // The ranges fit without change because the bytes are copied whole, unused ones included.
    // `src` must be another dictionary, as clear() has already run. If it has a failed edit, this
    // one is marked as failed too.
    if (src.m_editFailed || !m_bytes.append(src.m_bytes) || !m_entries.resize(src.getSize())) return fail();
    std::copy(src.m_entries.begin(), src.m_entries.end(), m_entries.begin());
    return true;
}

// ---- Entries ----

uint32_t _zvPdfDict::findDictEntry(PdfText key, uint32_t from) const {
    while (from < getSize() && getDictKey(from) != key) ++from;
    // Equal to getSize() when nothing matched, which callers use as the sign for a missing key.
    return from;
}

// Keys are compared byte for byte with their slash: "/Length" can find an entry, "Length" can't. A
// missing key gives an empty text.
PdfText _zvPdfDict::getDictRawData(PdfText key) const {
    const uint32_t index = findDictEntry(key, 0);
    return index < getSize() ? getDictRawDataByIndex(index) : PdfText();
}

void _zvPdfDict::logDict(const char* name, LogBase& log) const {
    constexpr size_t kMostShown = 256;
    LogContextExitor context(log, name);
    for (uint32_t i = 0; i < getSize(); ++i) {
        StringBuffer key;
        // At most 64 bytes of the key are shown, in quoted-printable form, so that unprintable
        // bytes don't reach the log as they are.
        DataBuffer::encodeDB2("qp", getDictKey(i).data(), sizeOf(getDictKey(i).substr(0, 64)), key);
        logRawPdfBytesQP(key.getString(), getDictRawDataByIndex(i), kMostShown, log);
    }
}

// ---- Direct values ----

bool _zvPdfDict::getDictIndirectObjRefNums(PdfText key, PdfId& id) const {
    return PdfScanner::readReference(getDictRawData(key), id);
}

PdfText _zvPdfDict::getDictNameValue(PdfText key) const {
    const PdfText value = getDictRawData(key);
    return beginsWith(value, "/") ? value : PdfText();
}

bool _zvPdfDict::getDictBool(PdfText key, bool& value) const {
    // On false `value` keeps what the caller put there.
    if (getDictKeyObjectType(key) != PdfKind::kBoolean) return false;
    value = dictKeyValueEquals(key, "true");
    return true;
}

bool _zvPdfDict::getDecodedDictStringBytes(PdfText key, DataBuffer& out, LogBase& log) const {
    return getDictKeyObjectType(key) == PdfKind::kString && unescapePdfString(getDictRawData(key), out, log);
}

bool _zvPdfDict::getDecodedDictString(PdfText key, StringBuffer& utf8, LogBase& log) const {
    DataBuffer bytes;
    return getDecodedDictStringBytes(key, bytes, log) && decodePdfTextString(textOf(bytes), utf8);
}

// References are not followed here, neither for the array nor for its elements. Values are
// appended as they are read: "[3 1.5]" adds 3 and then fails, so the list can have grown even when
// the result is false.
bool _zvPdfDict::getDictArrayIntValues(PdfText key, PdfList<int32_t>& values, LogBase& log) const {
    const PdfKind kind = getDictKeyObjectType(key);
    if (kind == PdfKind::kNothing) return false;
    if (kind != PdfKind::kArray) return pdfParseError(kind == PdfKind::kReference ? 6792 : 6764, log);
    PdfElements elements(getDictRawData(key));
    for (PdfText element; elements.next(element);) {
        // One sign is taken off for the digit check alone; integerOf() still gets the element with
        // it. So "-12" passes, while "+", "--5" and "1.5" are refused.
        PdfText digits = element;
        if (digits[0] == '-' || digits[0] == '+') digits.remove_prefix(1);
        const int64_t value = PdfScanner::integerOf(element);
        if (digits.empty() || digits.size() > 40 || digits.find_first_not_of("0123456789") != PdfText::npos ||
            value < INT32_MIN || value > INT32_MAX || !values.append(static_cast<int32_t>(value)))
            return pdfParseError(6764, log);
    }
    return true;
}

// ---- Values that may stand in objects of their own ----

bool _zvPdfDict::getDictInt(_zvPdf& doc, PdfText key, int64_t& value, LogBase& log) const {
    if (!hasDictKey(key)) return false;
    const PdfText token = doc.resolve(getDictRawData(key), log);
    // The key exists at this point, so an empty token means that its value could not be resolved,
    // and gets a different number from a value of the wrong kind.
    if (PdfScanner::kindOf(token) != PdfKind::kNumeric) return pdfParseError(token.empty() ? 6721 : 6720, log);
    value = PdfScanner::integerOf(token);
    return true;
}

// Unlike getDictInt(), this sets `value` to 0 when it returns false. A negative number is refused
// without a message.
bool _zvPdfDict::getDictUint32(_zvPdf& doc, PdfText key, uint32_t& value, LogBase& log) const {
    int64_t number = 0;
    const bool found = getDictInt(doc, key, number, log) && number >= 0;
    value = found ? static_cast<uint32_t>(number) : 0;
    return found;
}

bool _zvPdfDict::getDictRect(_zvPdf& doc, PdfText key, PdfRect& rect, LogBase& log) const {
    constexpr size_t kLongest = 1024;
    if (!hasDictKey(key)) return false;
    const PdfText array = doc.resolve(getDictRawData(key), log);
    if (!beginsWith(array, "[") || array.size() > kLongest) return pdfParseError(67464, log);
    PdfElements elements(array);
    double corners[4];
    for (double& corner : corners) {
        PdfText element;
        // An element may be a reference of its own, so each of the four is resolved by itself.
        // What follows the fourth is not read.
        if (elements.next(element)) element = doc.resolve(element, log);
        if (PdfScanner::kindOf(element) != PdfKind::kNumeric) return pdfParseError(67464, log);
        corner = PdfScanner::numberOf(element);
    }
    // The corners may be given in either order: [100 700 50 20] becomes {50, 20, 100, 700}.
    rect = {std::min(corners[0], corners[2]), std::min(corners[1], corners[3]), std::max(corners[0], corners[2]),
            std::max(corners[1], corners[3])};
    return true;
}

bool _zvPdfDict::getSubDictionary(_zvPdf& doc, PdfText key, _zvPdfDict& out, LogBase& log) const {
    // Emptied before the lookup, so that a missing key doesn't leave older entries in `out`. For
    // the same reason `out` must not be this dictionary.
    out.clear();
    if (!hasDictKey(key)) return false;
    const PdfText token = doc.resolve(getDictRawData(key), log);
    if (PdfScanner::kindOf(token) != PdfKind::kDictionary) return pdfParseError(token.empty() ? 3445 : 3444, log);
    return out.parsePdfDict(token, log);
}

bool _zvPdfDict::getDictArrayRefValues(_zvPdf& doc, PdfText key, Others others, PdfList<PdfId>& ids,
                                       LogBase& log) const {
    if (!hasDictKey(key)) return false;
    const PdfText array = doc.resolve(getDictRawData(key), log);
    if (!beginsWith(array, "[")) return pdfParseError(array.empty() ? 6762 : 6767, log);
    PdfElements elements(array);
    for (PdfText element; elements.next(element);) {
        PdfId id;
        const bool isReference = PdfScanner::readReference(element, id);
        // With kSkipOthers "[3 0 R null 5 0 R]" gives the objects 3 and 5; with kRefuseOthers it
        // adds 3 and fails at "null".
        if (!isReference && others == kSkipOthers) continue;
        if (!isReference || !ids.append(id)) return pdfParseError(6764, log);
    }
    return true;
}

PdfObject _zvPdfDict::getDictIndirectObjRef(_zvPdf& doc, PdfText key, LogBase& log) const {
    PdfId id;
    return getDictIndirectObjRefNums(key, id) ? doc.fetchPdfObject(id, log) : PdfObject();
}

PdfObject _zvPdfDict::getKeyObj(_zvPdf& doc, PdfText key, LogBase& log) const {
    // The value is wrapped in an object first, so that followRefRecursive() can treat a direct
    // value and a reference alike.
    PdfObject object = _zvPdfIndirectObj3::create({}, getDictRawData(key));
    object = doc.followRefRecursive(object, log);
    return object && object->m_objType != PdfKind::kNull ? object : PdfObject();
}

// ---- Editing ----

bool _zvPdfDict::fail() {
    // Stays set until clear(), which parsePdfDict() and copyFromDict() also call.
    m_editFailed = true;
    return false;
}

bool _zvPdfDict::store(PdfText text, Range& range) {
    // The offset has to be taken before the text is appended. Offsets stay good when the buffer
    // moves as it grows, which pointers would not.
    range = {m_bytes.getSize(), sizeOf(text)};
    return !text.empty() && appendText(m_bytes, text);
}

// Drops the entries but not their bytes, and keeps the order of the others.
void _zvPdfDict::removeFrom(PdfText key, uint32_t from) {
    auto hasKey = [&](const _zvPdfDictEntry& entry) { return textAt(entry.key) == key; };
    const _zvPdfDictEntry* end = std::remove_if(m_entries.begin() + from, m_entries.end(), hasKey);
    m_entries.resize(static_cast<uint32_t>(end - m_entries.begin()));
}

// An existing key keeps its place: setting /A to 9 in "<</A 1/B 2/A 3>>" gives "<</A 9/B 2>>".
// `key` is still read after the buffer has grown, so it must not be a text that this dictionary
// handed out. If storing fails, the entries stay as they were.
bool _zvPdfDict::addOrUpdateKeyValue(PdfText key, PdfText value) {
    const uint32_t index = findDictEntry(key, 0);
    _zvPdfDictEntry entry;
    if (!store(value, entry.value) || !store(key, entry.key)) return fail();
    if (index == getSize()) return m_entries.append(entry) || fail();
    m_entries[index] = entry;
    removeFrom(key, index + 1);  // other readers take the last one
    return true;
}

bool _zvPdfDict::addIfNotExistKeyValueStr(PdfText key, PdfText value) {
    return hasDictKey(key) || addOrUpdateKeyValue(key, value);
}

bool _zvPdfDict::addOrUpdateKeyValueUint32(PdfText key, uint32_t value) {
    return addOrUpdateKeyValue(key, PdfSyntax(value));
}

bool _zvPdfDict::addOrUpdateRef(PdfText key, PdfId id) { return addOrUpdateKeyValue(key, PdfSyntax(id)); }

// The other dictionary is written out and stored as text, so later edits of `sub` don't show here.
// If it can't be written, this dictionary counts as failed as well.
bool _zvPdfDict::addOrUpdateSubDict(PdfText key, const _zvPdfDict& sub, LogBase& log) {
    DataBuffer token;
    return sub.writeToDb(token, log) ? addOrUpdateKeyValue(key, textOf(token)) : fail();
}

bool _zvPdfDict::writeToDb(DataBuffer& out, LogBase& log) const {
    if (m_editFailed) return pdfParseError(88100, log);
    out.appendStr("<<");
    for (uint32_t i = 0; i < getSize(); ++i) {
        const PdfText key = getDictKey(i), value = getDictRawDataByIndex(i);
        if (key[0] != '/') return pdfParseError(88101, log);
        appendText(out, key);
        // A value that starts with a delimiter needs no blank: "/Type/Page", but "/Length 12".
        if (PdfText("(/<[").find(value[0]) == PdfText::npos) out.appendChar(' ');
        appendText(out, value);
    }
    return out.appendStr(">>") && !out.isIncomplete();
}
