#include "json/_zvJsonDoc.h"

#include <climits>
#include <new>

#include "core/containers/KeyedHash.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonIndex.h"
#include "json/_zvJsonRecords.h"
#include "json/_zvJsonStack.h"

_zvJsonDoc::_zvJsonDoc() : m_pool(m_first, sizeof m_first), m_root{_zvJsonNode::kIsObject, 0, 0} {
    m_rootAnchor.node = &m_root;
    m_root.setPointee(&m_rootAnchor);
    m_root.m_bits |= _zvJsonNode::kAnchored;
}

_zvJsonDoc* _zvJsonDoc::createNewObject() {
    auto* doc = new (std::nothrow) _zvJsonDoc;
    if (doc) doc->incRefCount();
    return doc;
}

void _zvJsonDoc::setSecure() {
    m_text.m_secure = true;
    m_pool.setSecure();
}

// ---- Anchors ----

_zvJsonAnchor* _zvJsonDoc::anchor(_zvJsonNode* node) const {
    if (_zvJsonAnchor* existing = node->anchor()) return existing;
    auto* created = static_cast<_zvJsonAnchor*>(m_pool.allocate(sizeof(_zvJsonAnchor)));
    if (!created) return nullptr;
    *created = {node->slots(), node, nullptr, 0, 0};
    node->setPointee(created);
    node->m_bits |= _zvJsonNode::kAnchored;
    return created;
}

_zvJsonAnchor* _zvJsonDoc::addHandle(_zvJsonNode* node) {
    _zvJsonAnchor* held = node ? anchor(node) : nullptr;
    if (held && held->handles++ == 0 && held != &m_rootAnchor) ++m_numHeld;
    return held;
}

void _zvJsonDoc::dropHandle(_zvJsonAnchor* held) {
    if (!held || --held->handles > 0 || held == &m_rootAnchor) return;
    --m_numHeld;
    if (held->node && (held->index || held->searched)) return;
    if (held->node) {  // it does without an anchor again
        held->node->m_bits &= ~uint64_t{_zvJsonNode::kAnchored};
        held->node->setPointee(held->slots);
    }
    m_pool.release(held, sizeof *held);
}

void _zvJsonDoc::setSlots(_zvJsonNode* node, _zvJsonValue* slots, unsigned int count) const {
    if (_zvJsonAnchor* existing = node->anchor()) {
        existing->slots = slots;
    } else {
        node->setPointee(slots);
    }
    node->m_count = node->m_capacity = count;
}

// ---- Texts ----

_zvJsonText _zvJsonDoc::storedText(const _zvJsonValue& value) const {
    switch (value.kind()) {
        case _zvJsonValue::kShort:
            return {reinterpret_cast<const char*>(&value) + 1, value.shortLength()};
        case _zvJsonValue::kBareSpan:
        case _zvJsonValue::kStringSpan:
            return {reinterpret_cast<const char*>(m_text.getData2()) + value.spanOffset(), value.spanLength()};
        case _zvJsonValue::kBareOwn:
        case _zvJsonValue::kStringOwn: {
            auto* own = static_cast<const _zvJsonOwnText*>(value.pointee());
            return {own->text, own->length};
        }
        default:
            return {"", 0};
    }
}

bool _zvJsonDoc::appendText(const _zvJsonValue& value, StringBuffer& out) const {
    if (isSecure()) out.setSecureBuf(true);
    if (value.isContainer()) {
        if (value.node()) return emit(value.node(), _zvJsonEmitParams(), out);
        return out.append(value.kind() == _zvJsonValue::kObject ? "{}" : "[]");
    }
    if (value.isDecimal()) {
        char number[kDecimalRoom];
        return out.appendN(number, value.writeDecimal(number));
    }
    _zvJsonText text = storedText(value);
    return StringBuffer::jsonDecode(text.p, text.n, out);
}

int _zvJsonDoc::typeOf(const _zvJsonValue& value) const {
    if (value.kind() == _zvJsonValue::kNone) return kJsonNone;
    if (value.kind() == _zvJsonValue::kObject) return kJsonObject;
    if (value.kind() == _zvJsonValue::kArray) return kJsonArray;
    if (value.isString()) return kJsonString;
    if (value.isDecimal()) return kJsonNumber;

    auto is = [](const _zvJsonText& text, const char* word) {
        return text.n == strlen(word) && !memcmp(text.p, word, text.n);
    };
    _zvJsonText text = storedText(value);
    StringBuffer decoded;
    if (memchr(text.p, '\\', text.n)) {
        StringBuffer::jsonDecode(text.p, text.n, decoded);
        text = {decoded.getString(), decoded.getSize()};
    }
    if (is(text, "true") || is(text, "false")) return kJsonBool;
    return is(text, "null") ? kJsonNull : kJsonNumber;
}

bool _zvJsonDoc::isNumber(const char* p, unsigned int n) {
    const char* const end = p + n;
    auto digits = [&p, end] {
        const char* first = p;
        while (p != end && *p >= '0' && *p <= '9') ++p;
        return p != first;
    };
    auto is = [&p, end](char c) { return p != end && *p == c && ++p; };
    is('-');
    if (!is('0') && !digits()) return false;
    if (is('.') && !digits()) return false;
    if (is('e') || is('E')) {
        if (!is('+')) is('-');
        if (!digits()) return false;
    }
    return p == end;
}

bool _zvJsonDoc::isNumber(const StringBuffer& text) { return isNumber(text.getString(), text.getSize()); }

static bool storeText(_zvJsonPool& pool, const char* p, unsigned int n, bool isString, _zvJsonValue& out) {
    if (n <= _zvJsonValue::kMaxShort) {
        out = _zvJsonValue::shortText(p, n, isString);
        return true;
    }
    if (!isString && _zvJsonValue::decimal(p, n, out)) return true;
    auto* own = static_cast<_zvJsonOwnText*>(pool.allocate(_zvJsonOwnText::bytes(n)));
    if (!own) return false;
    own->length = n;
    memcpy(own->text, p, n);
    out = _zvJsonValue::pointer(isString ? _zvJsonValue::kStringOwn : _zvJsonValue::kBareOwn, own);
    return true;
}

bool _zvJsonDoc::makeStored(const char* p, unsigned int n, bool isString, _zvJsonValue& out) {
    return storeText(m_pool, p, n, isString, out);
}

static bool needsEscape(char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte <= '\\' && (byte < 0x20 || byte == '"' || byte == '\\');  // most are letters beyond that
}

static bool isPlain(const char* p, unsigned int n) {
    const char* end = p + n;
    while (p != end && !needsEscape(*p)) ++p;
    return p == end;
}

static bool storeEscaped(_zvJsonPool& pool, const char* p, unsigned int n, _zvJsonValue& out) {
    if (isPlain(p, n)) return storeText(pool, p, n, true, out);
    StringBuffer escaped;
    escaped.setSecureBuf(pool.isSecure());
    return escaped.appendN(p, n) && escaped.jsonEscape() &&
           storeText(pool, escaped.getString(), escaped.getSize(), true, out);
}

bool _zvJsonDoc::makeString(const char* p, unsigned int n, _zvJsonValue& out) {
    return storeEscaped(m_pool, p, n, out);
}

bool _zvJsonDoc::makeText(const char* text, bool isString, _zvJsonValue& out, LogBase& log) {
    if (isString) return makeString(text, zvStrLen(text), out);
    StringBuffer bare(text);
    bare.trim2();
    bare.replaceCharAnsi(',', '.');
    if (isNumber(bare) || bare.equals("true") || bare.equals("false") || bare.equals("null"))
        return makeStored(bare.getString(), bare.getSize(), false, out);
    log.LogError("This isn't a JSON number.");
    log.LogData("failedPath", text);
    return false;
}

// ---- Names as callers give them ----

// Of the escape that begins at a backslash; 0 when it is none.
static unsigned int escapeLength(const char* p, const char* end) {
    if (end - p < 2 || !strchr("\"\\/bfnrtu", p[1]) || !p[1]) return 0;
    if (p[1] != 'u') return 2;
    if (end - p < 6) return 0;
    for (int i = 2; i < 6; ++i) {
        if (hexDigitValue(p[i]) < 0) return 0;
    }
    return 6;
}

// Escapes what can't stand between the quotes of a name, and leaves valid escapes alone. False when nothing had to be
// escaped; then `out` is as it was.
static bool escapeName(const char* p, unsigned int n, StringBuffer& out) {
    const char* end = p + n;
    const char* done = p;
    bool changed = false;
    while (p != end) {
        unsigned int escape = *p == '\\' ? escapeLength(p, end) : 0;
        if (escape || !needsEscape(*p)) {
            p += escape ? escape : 1;
            continue;
        }
        StringBuffer one;
        one.appendChar(*p);
        one.jsonEscape();
        out.appendN(done, static_cast<unsigned int>(p - done));
        out.append(one);
        done = ++p;
        changed = true;
    }
    if (changed) out.appendN(done, static_cast<unsigned int>(end - done));
    return changed;
}

bool _zvJsonDoc::makeName(const char* p, unsigned int n, _zvJsonValue& out) {
    if (isPlain(p, n)) return storeText(m_pool, p, n, true, out);
    StringBuffer escaped;
    if (!escapeName(p, n, escaped)) return storeText(m_pool, p, n, true, out);
    return storeText(m_pool, escaped.getString(), escaped.getSize(), true, out);
}

// ---- Lookups by name ----

namespace {

// A name to look for, in the form in which it would be stored if it is short.
struct Wanted {
    Wanted(const char* p, unsigned int n)
        : text{p, n}, stored(n <= _zvJsonValue::kMaxShort ? _zvJsonValue::shortText(p, n, true) : _zvJsonValue{0}) {}
    _zvJsonText text;
    _zvJsonValue stored;
};

}  // namespace

static bool isNamed(const _zvJsonDoc& doc, const _zvJsonValue& name, const Wanted& wanted) {
    if (wanted.stored.m_bits) return name.m_bits == wanted.stored.m_bits;
    _zvJsonText text = doc.storedText(name);
    return text.n == wanted.text.n && !memcmp(text.p, wanted.text.p, text.n);
}

static int findLinear(const _zvJsonDoc& doc, const _zvJsonNode* object, const Wanted& wanted) {
    const _zvJsonValue* name = object->slots();
    for (unsigned int i = 0; i < object->m_count; ++i, name += 2) {
        if (isNamed(doc, *name, wanted)) return static_cast<int>(i);
    }
    return -1;
}

static void noteWork(_zvJsonAnchor* anchored, uint32_t comparisons) {
    if (comparisons < UINT32_MAX - anchored->searched) anchored->searched += comparisons;
}

bool _zvJsonDoc::isIndexed(_zvJsonNode* object, _zvJsonAnchor* anchored) const {
    // An index costs about as much as so many comparisons a member.
    static constexpr unsigned int kIndexCost = 8;
    if (anchored->index) return true;
    return object->m_count && anchored->searched / kIndexCost >= object->m_count && buildIndex(object, anchored);
}

int _zvJsonDoc::findStored(_zvJsonNode* object, const char* p, unsigned int n) const {
    static constexpr unsigned int kFewMembers = 32;

    Wanted wanted(p, n);
    if (object->m_count <= kFewMembers) return findLinear(*this, object, wanted);
    _zvJsonAnchor* anchored = anchor(object);
    if (!anchored) return findLinear(*this, object, wanted);
    if (!isIndexed(object, anchored)) {
        int found = findLinear(*this, object, wanted);
        noteWork(anchored, found < 0 ? object->m_count : static_cast<uint32_t>(found) + 1);
        return found;
    }
    const _zvJsonIndex& index = *anchored->index;
    const _zvJsonIndex::Entry& entry = entryFor(object, *anchored->index, wanted.text);
    return entry.member ? static_cast<int>(index.positionOf(entry.number())) : -1;
}

int _zvJsonDoc::find(_zvJsonNode* object, const char* name, unsigned int n) const {
    if (isPlain(name, n)) return findStored(object, name, n);
    StringBuffer escaped;
    if (escapeName(name, n, escaped)) {
        int found = findStored(object, escaped.getString(), escaped.getSize());
        if (found >= 0) return found;
    }
    return findStored(object, name, n);  // parsed names may hold any bytes
}

const _zvJsonValue* _zvJsonDoc::findDecoded(const _zvJsonNode* object, const char* name) const {
    StringBuffer decoded;
    for (unsigned int i = 0; i < object->m_count; ++i) {
        decoded.weakClear();
        if (appendText(object->nameAt(i), decoded) && decoded.equals(name)) return &object->valueAt(i);
    }
    return nullptr;
}

bool _zvJsonDoc::buildIndex(_zvJsonNode* object, _zvJsonAnchor* anchored, bool leaveNumbersInFront) const {
    uint64_t numEntries = 64;
    while (numEntries < uint64_t{object->m_count} * 2) numEntries *= 2;
    if (numEntries > UINT32_MAX / 2) return false;
    auto* index = static_cast<_zvJsonIndex*>(m_pool.allocate(_zvJsonIndex::bytes(numEntries)));
    if (!index) return false;
    memset(static_cast<void*>(index), 0, _zvJsonIndex::bytes(numEntries));
    index->mask = static_cast<uint32_t>(numEntries - 1);
    anchored->index = index;
    if (leaveNumbersInFront) {
        index->numbered = static_cast<uint32_t>(numEntries - object->m_count) / 2;
        if (!countPresent(object, index->numbered)) {
            dropIndex(object);
            return false;
        }
    }
    for (uint32_t i = 0; i < object->m_count; ++i) addToIndex(object, *index, index->numbered++);
    return true;
}

// The entry of that name, or the free one where it belongs, which has the hash already.
_zvJsonIndex::Entry& _zvJsonDoc::entryFor(const _zvJsonNode* object, _zvJsonIndex& index,
                                          const _zvJsonText& name) const {
    const Wanted wanted(name.p, name.n);
    const auto hash = static_cast<uint32_t>(zvKeyedHash(name.p, name.n));
    uint32_t i = hash & index.mask;
    for (; index.entries()[i].member; i = (i + 1) & index.mask) {
        const _zvJsonIndex::Entry& entry = index.entries()[i];
        if (entry.hash == hash && isNamed(*this, object->nameAt(index.positionOf(entry.number())), wanted)) break;
    }
    if (!index.entries()[i].member) index.entries()[i].hash = hash;
    return index.entries()[i];
}

void _zvJsonDoc::addToIndex(const _zvJsonNode* object, _zvJsonIndex& index, uint32_t number) const {
    using Entry = _zvJsonIndex::Entry;
    Entry& entry = entryFor(object, index, storedText(object->nameAt(index.positionOf(number))));
    if (!entry.member) {
        entry.member = number + 1;
        ++index.used;
    } else {
        entry.member = (number < entry.number() ? number + 1 : entry.member) | Entry::kRepeated;
    }
}

// For a member whose name goes, but is still there.
void _zvJsonDoc::takeFromIndex(const _zvJsonNode* object, _zvJsonIndex& index, uint32_t number) const {
    uint32_t position = index.positionOf(number);
    const _zvJsonText name = storedText(object->nameAt(position));
    _zvJsonIndex::Entry& entry = entryFor(object, index, name);
    if (entry.number() != number) return;
    if (entry.member & _zvJsonIndex::Entry::kRepeated) {
        const Wanted wanted(name.p, name.n);
        while (++position < object->m_count) {
            if (!isNamed(*this, object->nameAt(position), wanted)) continue;
            entry.member = (index.numberAt(position) + 1) | _zvJsonIndex::Entry::kRepeated;
            return;
        }
    }
    index.erase(entry);
}

// The slots before the first member are free again.
void _zvJsonDoc::closeGap(_zvJsonNode* object) const {
    const _zvJsonAnchor* anchored = object->anchor();
    if (!anchored || !anchored->index || !anchored->index->numFree) return;
    const uint32_t numFree = anchored->index->numFree;
    const uint32_t count = object->m_count, capacity = object->m_capacity + numFree;
    _zvJsonValue* slots = object->slots() - 2 * size_t{numFree};
    memmove(slots, object->slots(), object->numSlots() * sizeof *slots);
    setSlots(object, slots, count);
    object->m_capacity = capacity;
    anchored->index->numFree = 0;
}

void _zvJsonDoc::dropIndex(_zvJsonNode* node) const {
    _zvJsonAnchor* anchored = node->anchor();
    if (!anchored || !anchored->index) return;
    closeGap(node);
    _zvJsonIndex* index = anchored->index;
    if (index->present) m_pool.release(index->present, PlaceCounts::numCounts(index->size()) * sizeof(uint32_t));
    m_pool.release(index, index->bytes());
    anchored->index = nullptr;
    anchored->searched = 0;
}

_zvJsonNode* _zvJsonDoc::findObjectWithMember(_zvJsonNode* node, const char* name, unsigned int n) {
    _zvJsonStack open;  // containers that were entered, each with the next entry to look at
    unsigned int next = 0;
    if (node->isObject() && find(node, name, n) >= 0) return node;
    for (;;) {
        while (next < node->m_count) {
            const _zvJsonValue& value = node->valueAt(next++);
            _zvJsonNode* inner = value.isContainer() ? value.node() : nullptr;
            if (!inner || inner->m_count == 0) continue;
            if (inner->isObject() && find(inner, name, n) >= 0) return inner;
            if (!open.push(node, next)) return nullptr;
            node = inner;
            next = 0;
        }
        if (open.m_size == 0) return nullptr;
        next = static_cast<unsigned int>(open.pop());
        node = static_cast<_zvJsonNode*>(open.popPointer());
    }
}

// ---- Records ----

_zvJsonRecords* _zvJsonDoc::records(const _zvJsonNode* array, const char* path, char delimiter, bool caseSensitive) {
    if (m_records && m_records->isFor(array, path, delimiter, caseSensitive)) return m_records;
    forgetRecords();
    m_records = new (std::nothrow) _zvJsonRecords;
    if (!m_records) return nullptr;
    m_records->array = array;
    m_records->delimiter = delimiter;
    m_records->caseSensitive = caseSensitive;
    if (!m_records->path.setString(path)) forgetRecords();
    return m_records;
}

void _zvJsonDoc::deleteRecords() {
    delete m_records;
    m_records = nullptr;
}

// The array may stand in a container that goes.
bool _zvJsonDoc::recordsOutlive(const _zvJsonValue& name, const _zvJsonValue& oldValue) const {
    return !oldValue.isContainer() && m_records->isFreeOf(storedText(name));
}

// ---- Changing ----

_zvJsonNode* _zvJsonDoc::nodeOf(_zvJsonValue& value) {
    if (value.node()) return value.node();
    auto* node = static_cast<_zvJsonNode*>(m_pool.allocate(sizeof(_zvJsonNode)));
    if (!node) return nullptr;
    *node = {value.kind() == _zvJsonValue::kObject ? _zvJsonNode::kIsObject : 0u, 0, 0};
    value = _zvJsonValue::pointer(value.kind(), node);
    return node;
}

// Gives a node free slots at its end, so many that this is seldom needed. False when memory is short.
bool _zvJsonDoc::addSlots(_zvJsonNode* node) {
    closeGap(node);
    const unsigned int count = node->m_count;
    if (node->m_capacity - count > count / 4) return true;
    if (count == INT_MAX) return false;
    const size_t capacity = count ? size_t{count} * 2 : 4;
    const size_t entrySize = node->slotsPerEntry() * sizeof(_zvJsonValue);
    void* slots = m_pool.resize(node->slots(), node->m_capacity * entrySize, capacity * entrySize);
    if (!slots) return false;
    setSlots(node, static_cast<_zvJsonValue*>(slots), count);
    node->m_capacity = static_cast<unsigned int>(capacity);
    return true;
}

// Opens a gap for one entry, whose slots the caller fills. Null when memory is short.
_zvJsonValue* _zvJsonDoc::makeRoom(_zvJsonNode* node, int index) {
    const size_t stride = node->slotsPerEntry();
    const unsigned int count = node->m_count;
    if (count == INT_MAX || (count == node->m_capacity && !addSlots(node))) return nullptr;
    unsigned int at = index < 0 || static_cast<unsigned int>(index) > count ? count : static_cast<unsigned int>(index);
    if (at < count) dropIndex(node);
    _zvJsonValue* slots = node->slots();
    if (at < count) {
        memmove(slots + (at + 1) * stride, slots + at * stride, (count - at) * stride * sizeof *slots);
    }
    ++node->m_count;
    node->m_bits |= _zvJsonNode::kHadMembers;
    return slots + at * stride;
}

// Whether a member can come first while the others stay where they are: the index has a free slot and a number for it.
bool _zvJsonDoc::hasRoomInFront(_zvJsonNode* object) {
    if (!isIndexedToSpare(object, object->m_count)) return false;
    _zvJsonAnchor* anchored = object->anchor();
    if (anchored->index->numFree && anchored->index->hasNumberInFront()) return true;
    closeHoles();
    if (!anchored->index || !anchored->index->hasNumberInFront()) {
        dropIndex(object);
        if (!buildIndex(object, anchored, true)) return false;
    }
    if (anchored->index->numFree) return true;
    if (!addSlots(object)) return false;
    const uint32_t count = object->m_count, capacity = object->m_capacity, numFree = (capacity - count + 1) / 2;
    _zvJsonValue* slots = object->slots() + 2 * size_t{numFree};
    memmove(slots, object->slots(), object->numSlots() * sizeof *slots);
    setSlots(object, slots, count);
    object->m_capacity = capacity - numFree;
    anchored->index->numFree = numFree;
    return true;
}

void _zvJsonDoc::insertFirst(_zvJsonNode* object, _zvJsonValue name, _zvJsonValue value) {
    _zvJsonIndex& index = *object->anchor()->index;
    const uint32_t number = index.numberAt(0) - 1, capacity = object->m_capacity + 1;
    setSlots(object, object->slots() - 2, object->m_count + 1);
    object->m_capacity = capacity;
    object->m_bits |= _zvJsonNode::kHadMembers;
    object->nameAt(0) = name;
    object->valueAt(0) = value;
    --index.numFree;
    ++index.firstHole;
    ++index.lastHole;
    index.counts().take(number);
    addToIndex(object, index, number);
}

bool _zvJsonDoc::insertMember(_zvJsonNode* object, int index, _zvJsonValue name, _zvJsonValue value) {
    memberChanges(name, {_zvJsonValue::kNone});
    if (index == 0 && hasRoomInFront(object)) {
        insertFirst(object, name, value);
        return true;
    }
    if (object == m_holed) {
        const _zvJsonIndex& names = *object->anchor()->index;
        const bool isRoomNeeded = object->m_count == object->m_capacity && names.numHoles > object->m_count / 8;
        if (index >= 0 || isRoomNeeded || names.isFull()) closeHoles();
    }
    _zvJsonValue* place = makeRoom(object, index);
    if (!place) {
        release(name);
        release(value);
        return false;
    }
    place[0] = name;
    place[1] = value;
    _zvJsonAnchor* anchored = object->anchor();
    if (!anchored || !anchored->index) return true;
    if (anchored->index->isFull()) {
        dropIndex(object);
        buildIndex(object, anchored);
    } else {
        addToIndex(object, *anchored->index, anchored->index->numbered++);
    }
    return true;
}

bool _zvJsonDoc::insertElement(_zvJsonNode* array, int index, _zvJsonValue value) {
    forgetRecords();
    _zvJsonValue* place = makeRoom(array, index);
    if (place) {
        *place = value;
    } else {
        release(value);
    }
    return place != nullptr;
}

bool _zvJsonDoc::appendEntries(_zvJsonNode* node, _zvJsonValue container) {
    _zvJsonNode* from = container.node();
    if (!from) return true;
    bool ok = true;
    for (unsigned int i = 0; i < from->m_count; ++i) {
        ok = (from->isObject() ? insertMember(node, -1, from->nameAt(i), from->valueAt(i))
                               : insertElement(node, -1, from->valueAt(i))) &&
             ok;
    }
    releaseNode(from);
    return ok;
}

bool _zvJsonDoc::mergeMembers(_zvJsonNode* object, _zvJsonValue members) {
    _zvJsonNode* from = members.node();
    if (!from) return true;
    bool ok = true;
    for (unsigned int i = 0; i < from->m_count; ++i) {
        _zvJsonText name = storedText(from->nameAt(i));
        int found = findStored(object, name.p, name.n);
        if (from->valueAt(i).kind() == _zvJsonValue::kNone) {
            release(from->nameAt(i));
        } else if (found < 0) {
            ok = insertMember(object, -1, from->nameAt(i), from->valueAt(i)) && ok;
        } else {
            release(from->nameAt(i));
            replace(object->valueAt(static_cast<unsigned int>(found)), from->valueAt(i));
        }
    }
    releaseNode(from);
    return ok;
}

void _zvJsonDoc::removeNones(_zvJsonNode* array) {
    forgetRecords();
    unsigned int kept = 0;
    for (unsigned int i = 0; i < array->m_count; ++i) {
        if (array->valueAt(i).kind() != _zvJsonValue::kNone) array->valueAt(kept++) = array->valueAt(i);
    }
    array->m_count = kept;
}

void _zvJsonDoc::put(_zvJsonValue& place, _zvJsonValue value) {
    _zvJsonValue old = place;
    place = value;
    release(old);
}

void _zvJsonDoc::replace(_zvJsonValue& place, _zvJsonValue value) {
    forgetRecords();
    put(place, value);
}

void _zvJsonDoc::setValue(_zvJsonNode* node, unsigned int index, _zvJsonValue value) {
    _zvJsonValue& place = node->valueAt(index);
    node->isObject() ? memberChanges(node->nameAt(index), place) : forgetRecords();
    put(place, value);
}

void _zvJsonDoc::rename(_zvJsonNode* object, unsigned int index, _zvJsonValue name) {
    const _zvJsonAnchor* anchored = object->anchor();
    _zvJsonIndex* names = anchored ? anchored->index : nullptr;
    const uint32_t number = names ? names->numberAt(index) : 0;
    if (names) takeFromIndex(object, *names, number);
    memberChanges(object->nameAt(index), {_zvJsonValue::kNone});
    memberChanges(name, {_zvJsonValue::kNone});
    put(object->nameAt(index), name);
    if (names) addToIndex(object, *names, number);
}

// Lets the index, whose numbers begin with this one, tell them from positions. False when memory is short.
bool _zvJsonDoc::countPresent(_zvJsonNode* object, uint32_t first) const {
    _zvJsonIndex& index = *object->anchor()->index;
    if (index.present) return true;
    index.present = static_cast<uint32_t*>(m_pool.allocate(PlaceCounts::numCounts(index.size()) * sizeof(uint32_t)));
    if (index.present) index.counts().takeOnly(first, static_cast<uint32_t>(index.size()));
    return index.present != nullptr;
}

// Whether there is an index that spares so many members a move. An object with many gets one when that pays.
bool _zvJsonDoc::isIndexedToSpare(_zvJsonNode* object, unsigned int numMoved) {
    constexpr unsigned int kManyMembers = 1000, kMovedByComparison = 8;
    _zvJsonAnchor* anchored = object->m_count >= kManyMembers ? anchor(object) : object->anchor();
    if (!anchored) return false;
    if (!anchored->index && object->m_count >= kManyMembers) noteWork(anchored, numMoved / kMovedByComparison);
    return isIndexed(object, anchored);
}

// Whether an index goes on without this member, which is still there.
bool _zvJsonDoc::keepsIndexWithout(_zvJsonNode* object, unsigned int member) {
    if (!isIndexedToSpare(object, object->m_count - member)) return false;
    if (!countPresent(object)) {
        dropIndex(object);
        return false;
    }
    _zvJsonIndex& index = *object->anchor()->index;
    const uint32_t number = index.numberAt(member);
    takeFromIndex(object, index, number);
    index.counts().free(number);
    return true;
}

unsigned int _zvJsonDoc::numMembers(const _zvJsonNode* node) const {
    return node->m_count - (node == m_holed ? node->anchor()->index->numHoles : 0);
}

void _zvJsonDoc::removeLeavingHole(_zvJsonNode* object, unsigned int index) {
    static constexpr unsigned int kFewMoved = 64;
    if (m_holed != object) {
        closeHoles();
        const _zvJsonAnchor* anchored = object->anchor();
        const bool isNearEnd = index < kFewMoved || object->m_count - index <= kFewMoved;
        if (isNearEnd || !anchored || !anchored->index) return remove(object, index);
    }
    _zvJsonIndex& names = *object->anchor()->index;
    _zvJsonValue &name = object->nameAt(index), &value = object->valueAt(index);
    memberChanges(name, value);
    takeFromIndex(object, names, names.numberAt(index));
    put(name, {_zvJsonValue::kNone});
    put(value, {_zvJsonValue::kNone});
    if (m_holed != object) names.firstHole = names.lastHole = index;
    m_holed = object;
    ++names.numHoles;
    if (index < names.firstHole) names.firstHole = index;
    if (index > names.lastHole) names.lastHole = index;
    if (names.numHoles > object->m_count / 2) closeHoles();
}

void _zvJsonDoc::closeAllHoles() {
    _zvJsonNode* object = m_holed;
    m_holed = nullptr;
    _zvJsonIndex& names = *object->anchor()->index;
    const uint32_t first = names.firstHole, last = names.lastHole;
    names.numHoles = 0;
    const auto isHole = [object](uint32_t i) { return object->nameAt(i).kind() == _zvJsonValue::kNone; };
    const bool keepsIndex = countPresent(object);
    for (uint32_t i = last + 1; keepsIndex && i-- > first;) {
        if (isHole(i)) names.counts().free(names.numberAt(i));
    }
    uint32_t kept = first;
    for (uint32_t i = first; i < last; ++i) {
        if (isHole(i)) continue;
        object->nameAt(kept) = object->nameAt(i);
        object->valueAt(kept++) = object->valueAt(i);
    }
    if (!keepsIndex) dropIndex(object);
    closeSlots(object, kept, last + 1 - kept, keepsIndex);
}

// Moves what stands on one side of these entries over them. An index knows of free slots at the beginning.
void _zvJsonDoc::closeSlots(_zvJsonNode* node, unsigned int index, unsigned int count, bool isIndexed) const {
    const size_t stride = node->slotsPerEntry();
    _zvJsonValue* slots = node->slots();
    _zvJsonValue* place = slots + index * stride;
    if (isIndexed && index < node->m_count / 2) {
        memmove(slots + count * stride, slots, index * stride * sizeof *slots);
        const uint32_t capacity = node->m_capacity - count;
        setSlots(node, slots + count * stride, node->m_count);
        node->m_capacity = capacity;
        node->anchor()->index->numFree += count;
    } else {
        memmove(place, place + count * stride, (node->m_count - index - count) * stride * sizeof *place);
    }
    node->m_count -= count;
}

void _zvJsonDoc::remove(_zvJsonNode* node, unsigned int index) {
    node->isObject() ? memberChanges(node->nameAt(index), node->valueAt(index)) : forgetRecords();
    const bool isIndexed = node->isObject() && keepsIndexWithout(node, index);
    const size_t stride = node->slotsPerEntry();
    const _zvJsonValue* place = node->slots() + index * stride;
    const _zvJsonValue first = place[0], second = place[stride - 1];
    closeSlots(node, index, 1, isIndexed);
    release(first);
    if (stride == 2) release(second);
}

void _zvJsonDoc::move(_zvJsonNode* node, unsigned int from, unsigned int to) {
    if (from == to) return;
    forgetRecords();
    dropIndex(node);
    size_t stride = node->slotsPerEntry();
    _zvJsonValue* slots = node->slots();
    _zvJsonValue moved[2];
    memcpy(moved, slots + from * stride, stride * sizeof *slots);
    if (from < to) {
        memmove(slots + from * stride, slots + (from + 1) * stride, (to - from) * stride * sizeof *slots);
    } else {
        memmove(slots + (to + 1) * stride, slots + to * stride, (from - to) * stride * sizeof *slots);
    }
    memcpy(slots + to * stride, moved, stride * sizeof *slots);
}

void _zvJsonDoc::swap(_zvJsonNode* node, unsigned int index1, unsigned int index2) {
    if (index1 == index2) return;
    forgetRecords();
    const _zvJsonAnchor* anchored = node->anchor();
    _zvJsonIndex* names = anchored ? anchored->index : nullptr;
    const uint32_t numbers[] = {names ? names->numberAt(index1) : 0, names ? names->numberAt(index2) : 0};
    for (uint32_t number : numbers) {
        if (names) takeFromIndex(node, *names, number);
    }
    const size_t stride = node->slotsPerEntry();
    for (size_t i = 0; i < stride; ++i) {
        _zvJsonValue& a = node->slots()[index1 * stride + i];
        _zvJsonValue& b = node->slots()[index2 * stride + i];
        _zvJsonValue kept = a;
        a = b;
        b = kept;
    }
    for (uint32_t number : numbers) {
        if (names) addToIndex(node, *names, number);
    }
}

// ---- Releasing ----

void _zvJsonDoc::removeAll(_zvJsonNode* node) {
    forgetRecords();
    node->m_bits |= _zvJsonNode::kHadMembers;
    if (node == &m_root && m_numHeld == 0) {  // no handle needs anything of the pool
        m_pool.clear();
        m_holed = nullptr;
        m_rootAnchor.index = nullptr;
        m_rootAnchor.searched = 0;
        setSlots(node, nullptr, 0);
    } else {
        for (size_t i = 0, n = node->numSlots(); i < n; ++i) release(node->slots()[i]);
        releaseSlots(node);
    }
    if (node == &m_root) {
        // The next text may have room in a small block.
        static constexpr unsigned int kSmall = 512;
        m_text.getBufSize() > kSmall || isSecure() ? m_text.clearWithDeallocate() : m_text.clear();
        m_parsedSize = 0;
        m_hasLosses = false;
    }
}

void _zvJsonDoc::releaseSlots(_zvJsonNode* node) {
    if (node == m_holed) m_holed = nullptr;
    dropIndex(node);
    m_pool.release(node->slots(), node->m_capacity * size_t{node->slotsPerEntry()} * sizeof(_zvJsonValue));
    setSlots(node, nullptr, 0);
}

void _zvJsonDoc::releaseNode(_zvJsonNode* node) {
    releaseSlots(node);
    if (_zvJsonAnchor* anchored = node->anchor()) {
        anchored->node = nullptr;
        if (anchored->handles == 0) m_pool.release(anchored, sizeof *anchored);
    }
    m_pool.release(node, sizeof *node);
}

// Nodes that wait for their turn are linked through their first slot, whose value is released when they get in line. So
// a tree of any depth goes without a stack.
void _zvJsonDoc::release(_zvJsonValue value) {
    _zvJsonNode* waiting = nullptr;
    auto add = [this, &waiting](_zvJsonValue v) {
        while (v.isContainer() && v.node()) {
            _zvJsonNode* node = v.node();
            if (node->m_count == 0) {
                releaseNode(node);
                return;
            }
            v = node->slots()[0];
            node->slots()[0].m_bits = reinterpret_cast<uintptr_t>(waiting);
            waiting = node;
        }
        if (v.kind() == _zvJsonValue::kBareOwn || v.kind() == _zvJsonValue::kStringOwn) {
            auto* own = static_cast<_zvJsonOwnText*>(v.pointee());
            m_pool.release(own, _zvJsonOwnText::bytes(own->length));
        }
    };
    add(value);
    while (_zvJsonNode* node = waiting) {
        waiting = reinterpret_cast<_zvJsonNode*>(static_cast<uintptr_t>(node->slots()[0].m_bits));
        for (size_t i = 1, n = node->numSlots(); i < n; ++i) add(node->slots()[i]);
        releaseNode(node);
    }
}

// ---- Copies ----

// Decoded, an escaped half is U+FFFD.
static bool mayHaveHalfOfPair(const StringBuffer& utf8) {
    if (utf8.containsSubstring("\xEF\xBF\xBD")) return true;
    for (const char* p = utf8.getString(); *p; ++p) {
        if (*p == '\xED' && static_cast<unsigned char>(p[1]) >= 0xA0) return true;
    }
    return false;
}

// Stores a string as if its text had been given anew. One with what only escapes can hold stays as it is: zero bytes,
// and half of a surrogate pair.
static bool storeAnew(_zvJsonPool& pool, const _zvJsonText& text, _zvJsonValue& out) {
    if (isPlain(text.p, text.n)) return storeText(pool, text.p, text.n, true, out);
    StringBuffer decoded;
    decoded.setSecureBuf(pool.isSecure());
    if (!StringBuffer::jsonDecode(text.p, text.n, decoded)) return false;
    if (findBytes(text.p, text.n, "\\u0000", 6) || mayHaveHalfOfPair(decoded))
        return storeText(pool, text.p, text.n, true, out);
    return storeEscaped(pool, decoded.getString(), decoded.getSize(), out);
}

bool _zvJsonDoc::copyValue(const _zvJsonDoc& from, const _zvJsonValue& value, _zvJsonPool& pool, _zvJsonValue& out) {
    if (from.isSecure()) pool.setSecure();
    auto copyText = [&](const _zvJsonValue& source, bool isName, _zvJsonValue& copy) {
        if (source.kind() == _zvJsonValue::kShort && (!source.isString() || isName)) {
            copy = source;
            return true;
        }
        _zvJsonText text = from.storedText(source);
        if (source.isString() && !isName) return storeAnew(pool, text, copy);
        return storeText(pool, text.p, text.n, source.isString(), copy);
    };

    _zvJsonStack open;  // containers to copy, each with the place of its copy
    auto copyOne = [&](const _zvJsonValue& source, _zvJsonValue& copy) {
        if (!source.isContainer()) return copyText(source, false, copy);
        copy = makeEmpty(source.kind() == _zvJsonValue::kObject);
        return !source.node() || source.node()->m_count == 0 ||
               open.push(source.node(), reinterpret_cast<uintptr_t>(&copy));
    };

    if (!copyOne(value, out)) return false;
    while (open.m_size) {
        auto* place = static_cast<_zvJsonValue*>(open.popPointer());
        auto* source = static_cast<_zvJsonNode*>(open.popPointer());
        auto* node = static_cast<_zvJsonNode*>(pool.allocate(sizeof(_zvJsonNode)));
        auto* slots = static_cast<_zvJsonValue*>(pool.allocate(source->numSlots() * sizeof(_zvJsonValue)));
        if (!node || !slots) return false;
        *node = {0, 0, source->m_count};
        node->setPointee(slots);
        if (source->isObject()) node->m_bits |= _zvJsonNode::kIsObject | _zvJsonNode::kHadMembers;
        *place = _zvJsonValue::pointer(place->kind(), node);
        for (unsigned int i = 0; i < source->m_count; ++i) {
            if (source->valueAt(i).kind() == _zvJsonValue::kNone) continue;
            unsigned int at = node->m_count++;
            if (source->isObject() && !copyText(source->nameAt(i), true, node->nameAt(at))) return false;
            if (!copyOne(source->valueAt(i), node->valueAt(at))) return false;
        }
    }
    return true;
}

bool _zvJsonDoc::adopt(_zvJsonPool& pool, _zvJsonValue& copy) {
    if (pool.isSecure()) setSecure();
    if (pool.isSmall()) {
        _zvJsonValue source = copy;
        return copyValue(*this, source, m_pool, copy);
    }
    m_pool.absorb(pool);
    return true;
}
