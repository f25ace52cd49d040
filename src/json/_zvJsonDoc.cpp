/*
 * Keeps the tree of a JSON document and changes it in place, with nodes, slots and anchors in one
 * pool. An object has two slots per entry, name and value, and an array has one. A node points to
 * its slots or, once something must find it again, to an anchor that holds them. Each change must
 * also keep three helpers right: the name index, the records of array searches, and the holes that
 * one object at a time may have. Callers hold the document's lock.
 */
#include "json/_zvJsonDoc.h"

#include <algorithm>
#include <climits>
#include <new>

#include "json/_zvJsonIndex.h"
#include "json/_zvJsonRecords.h"

// The root and its anchor are members of the document, not of the pool. The root is anchored from
// the start and stays so, which lets removeAll empty the pool while handles on the root go on
// working.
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
    // The anchor has taken over the slots by now, so the node's pointer to them may be
    // overwritten.
    node->setPointee(created);
    node->m_bits |= _zvJsonNode::kAnchored;
    return created;
}

_zvJsonAnchor* _zvJsonDoc::addHandle(_zvJsonNode* node) {
    _zvJsonAnchor* held = node ? anchor(node) : nullptr;
    // m_numHeld counts the nodes other than the root that have handles, not the handles: just the
    // first handle on a node raises it.
    if (held && held->handles++ == 0 && held != &m_rootAnchor) ++m_numHeld;
    return held;
}

void _zvJsonDoc::dropHandle(_zvJsonAnchor* held) {
    if (!held || --held->handles > 0 || held == &m_rootAnchor) return;
    --m_numHeld;
    // The node still needs its anchor for these two. When the node is gone, the anchor was left
    // for its last handle, and goes below.
    if (held->node && (held->index || held->searched)) return;
    if (held->node) {  // it does without an anchor again
        held->node->m_bits &= ~uint64_t{_zvJsonNode::kAnchored};
        held->node->setPointee(held->slots);
    }
    m_pool.release(held, sizeof *held);
}

void _zvJsonDoc::setSlots(_zvJsonNode* node, _zvJsonValue* slots, unsigned int count, size_t capacity) {
    if (_zvJsonAnchor* existing = node->anchor()) {
        existing->slots = slots;
    } else {
        node->setPointee(slots);
    }
    node->m_count = count;
    node->m_capacity = static_cast<uint32_t>(capacity);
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
    // Without its path the set can't be matched later, so it is given up, and the search has to
    // walk the array.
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

void _zvJsonDoc::entryChanges(const _zvJsonNode* node, unsigned int index) {
    if (node->isObject()) {
        memberChanges(node->nameAt(index), node->valueAt(index));
    } else {
        forgetRecords();
    }
}

// ---- Changing ----

_zvJsonNode* _zvJsonDoc::nodeOf(_zvJsonValue& value) {
    // An empty container may do without a node. It gets one here, and `value` is changed in place
    // to point to it, so `value` must be the slot in the tree and not a copy.
    if (value.node()) return value.node();
    auto* node = static_cast<_zvJsonNode*>(m_pool.allocate(sizeof(_zvJsonNode)));
    if (!node) return nullptr;
    *node = {value.kind() == _zvJsonValue::kObject ? _zvJsonNode::kIsObject : 0u, 0, 0};
    value = _zvJsonValue::pointer(value.kind(), node);
    return node;
}

bool _zvJsonDoc::setCapacity(_zvJsonNode* node, size_t capacity) {
    const size_t entrySize = node->slotsPerEntry() * sizeof(_zvJsonValue);
    void* slots = m_pool.resize(node->slots(), node->m_capacity * entrySize, capacity * entrySize);
    if (slots) setSlots(node, static_cast<_zvJsonValue*>(slots), node->m_count, capacity);
    return slots != nullptr;
}

// Opens a gap for one entry, whose slots the caller fills. Null when memory is short.
_zvJsonValue* _zvJsonDoc::makeRoom(_zvJsonNode* node, int index) {
    const size_t stride = node->slotsPerEntry();
    const unsigned int count = node->m_count;
    // Room grows from 4 entries to 8, 16 and so on, so that appending seldom moves the slots. The
    // limit keeps positions within int.
    if (count == INT_MAX || (count == node->m_capacity && !setCapacity(node, count ? size_t{count} * 2 : 4)))
        return nullptr;
    // A negative index, or one beyond the end, appends.
    unsigned int at = index < 0 || static_cast<unsigned int>(index) > count ? count : static_cast<unsigned int>(index);
    if (at < count) shiftIndex(node, 1);
    // The slots are fetched this late because setCapacity may have moved them.
    _zvJsonValue* slots = node->slots();
    if (at < count) {
        memmove(slots + (at + 1) * stride, slots + at * stride, (count - at) * stride * sizeof *slots);
    }
    ++node->m_count;
    node->m_bits |= _zvJsonNode::kHadMembers;
    return slots + at * stride;
}

// The same before the first of many members: a hole. Many are made at once, so that the members seldom move.
_zvJsonValue* _zvJsonDoc::makeRoomInFront(_zvJsonNode* object) {
    // With 40 members and no holes, 20 holes are made, the members move up by 20 and m_count
    // becomes 60. The new member takes the hole at 19, next to the old ones, the following one
    // that at 18, and so on without moving anything.
    if (object != m_holed || m_numHolesInFront == 0) {
        if (indexOf(object)) return makeRoom(object, 0);  // until so many have come that the index goes
        closeHoles();
        // The count is read after closeHoles, which may lower it.
        const uint32_t count = object->m_count, numNew = count / 2;
        if (object->m_capacity - count < numNew && !setCapacity(object, size_t{count} * 2)) return nullptr;
        _zvJsonValue* slots = object->slots();
        memmove(slots + size_t{numNew} * 2, slots, object->numSlots() * sizeof *slots);
        // Holes must be recognisable by their kind, as closeUp drops entries by it.
        std::fill_n(slots, size_t{numNew} * 2, _zvJsonValue{_zvJsonValue::kNone});
        object->m_count += numNew;
        m_holed = object;
        m_numHoles = m_numHolesInFront = numNew;
    }
    --m_numHoles;
    return &object->nameAt(--m_numHolesInFront);
}

bool _zvJsonDoc::insertMember(_zvJsonNode* object, int index, _zvJsonValue name, _zvJsonValue value) {
    memberChanges(name, {_zvJsonValue::kNone});
    // A position counts members as callers see them, so holes before it would mislead. The front
    // and the end are the same place with holes or without.
    if (index > 0) closeHoles();
    const bool isBeforeMany = index == 0 && object->m_count > kFewMembers;
    _zvJsonValue* const place = isBeforeMany ? makeRoomInFront(object) : makeRoom(object, index);
    if (!place) {
        // Name and value belong to this function from the call on, so a failure releases them and
        // the caller mustn't.
        release(name);
        release(value);
        return false;
    }
    place[0] = name;
    place[1] = value;
    // The position comes from the place itself, since a member put in front may stand in a hole at
    // 19 rather than at 0.
    addToIndex(object, static_cast<uint32_t>((place - object->slots()) / 2));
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
        // The insertion stands before `ok`, so that it runs after a failure too: each entry has to
        // be handed over or released, or its memory would stay taken.
        ok = (from->isObject() ? insertMember(node, -1, from->nameAt(i), from->valueAt(i))
                               : insertElement(node, -1, from->valueAt(i))) &&
             ok;
    }
    // The entries have moved to the other node, so just the emptied node goes. Releasing the
    // container as a value would take them along.
    releaseNode(from);
    return ok;
}

bool _zvJsonDoc::mergeMembers(_zvJsonNode* object, _zvJsonValue members) {
    _zvJsonNode* from = members.node();
    if (!from) return true;
    bool ok = true;
    for (unsigned int i = 0; i < from->m_count; ++i) {
        // The look-up sees what earlier turns have inserted, so of two equal names in `members`
        // the later value wins.
        const int found = findStored(object, storedText(from->nameAt(i)));
        if (from->valueAt(i).kind() == _zvJsonValue::kNone) {
            release(from->nameAt(i));
        } else if (found < 0) {
            ok = insertMember(object, -1, from->nameAt(i), from->valueAt(i)) && ok;
        } else {
            release(from->nameAt(i));
            // The member keeps its place and its old name, and just the value changes.
            replace(object->valueAt(static_cast<unsigned int>(found)), from->valueAt(i));
        }
    }
    releaseNode(from);
    return ok;
}

void _zvJsonDoc::put(_zvJsonValue& place, _zvJsonValue value) {
    _zvJsonValue old = place;
    place = value;
    release(old);
}

// The owner of the place isn't known here, so the records go in any case. setValue knows the entry
// and can spare them.
void _zvJsonDoc::replace(_zvJsonValue& place, _zvJsonValue value) {
    forgetRecords();
    put(place, value);
}

void _zvJsonDoc::setValue(_zvJsonNode* node, unsigned int index, _zvJsonValue value) {
    entryChanges(node, index);
    put(node->valueAt(index), value);
}

void _zvJsonDoc::rename(_zvJsonNode* object, unsigned int index, _zvJsonValue name) {
    // The index must let go of the entry while the old name still stands there. The new name is
    // added once it is in place.
    if (_zvJsonIndex* const names = indexOf(object)) names->remove(index);
    // Both names count: the old one may have been part of the records' path, and the new one may
    // become part of it.
    memberChanges(object->nameAt(index), {_zvJsonValue::kNone});
    memberChanges(name, {_zvJsonValue::kNone});
    put(object->nameAt(index), name);
    addToIndex(object, index);
}

void _zvJsonDoc::remove(_zvJsonNode* node, unsigned int index) {
    // This reads the entry's name and value, so it has to come before they are moved over.
    entryChanges(node, index);
    if (_zvJsonIndex* const names = indexOf(node)) names->remove(index);
    const size_t stride = node->slotsPerEntry();
    _zvJsonValue* place = node->slots() + index * stride;
    // In an array the stride is 1 and both are the same value, which is why the second is released
    // for objects alone.
    const _zvJsonValue first = place[0], second = place[stride - 1];
    memmove(place, place + stride, (node->m_count - index - 1) * stride * sizeof *place);
    if (index < --node->m_count) shiftIndex(node, 1);
    release(first);
    if (stride == 2) release(second);
}

// ---- Holes ----

void _zvJsonDoc::removeLeavingHole(_zvJsonNode* object, unsigned int index) {
    // In a small object, moving the members up costs little, and a hole isn't worth its upkeep.
    if (object->m_count <= kFewMembers) return remove(object, index);
    if (object != m_holed) {
        closeHoles();
        m_holed = object;
        m_numHoles = m_numHolesInFront = 0;
    }
    entryChanges(object, index);
    _zvJsonIndex* const names = indexOf(object);
    if (names) names->remove(index);
    // The entry stays as a hole, so the members behind it keep their positions, and the index its
    // entries for them.
    put(object->nameAt(index), {_zvJsonValue::kNone});
    put(object->valueAt(index), {_zvJsonValue::kNone});
    // Up to half of the entries may be holes: of 100, the 51st removal closes them all. A long row
    // of removals thus moves the members just now and then.
    if (++m_numHoles <= object->m_count / 2) return;
    closeHoles();
    // `names` merely tells that there was an index. It is built anew for the positions that the
    // members have now.
    if (names) buildIndex(object);
}

unsigned int _zvJsonDoc::numMembers(const _zvJsonNode* node) const {
    return node->m_count - (node == m_holed ? m_numHoles : 0);
}

void _zvJsonDoc::closeAllHoles() {
    // Holes in front shift the members by one common distance, which the index takes in one step.
    // The others shift them by differing distances and are reported apart. There must be an object
    // with holes when this is called.
    if (_zvJsonIndex* const names = indexOf(m_holed)) names->closeFront(m_numHolesInFront);
    shiftIndex(m_holed, m_numHoles - m_numHolesInFront);
    closeUp(m_holed);
    m_holed = nullptr;
}

// Takes out members without a name, and elements without a value.
void _zvJsonDoc::closeUp(_zvJsonNode* node) {
    const size_t stride = node->slotsPerEntry();
    const _zvJsonValue *entry = node->slots(), *const end = entry + node->numSlots();
    _zvJsonValue* to = node->slots();
    for (; entry != end; entry += stride) {
        // What stays keeps its order, and `to` never overtakes `entry`, so nothing is overwritten
        // unread. The capacity stays as it was.
        if (entry->kind() == _zvJsonValue::kNone) continue;
        to[0] = entry[0];
        to[stride - 1] = entry[stride - 1];
        to += stride;
    }
    node->m_count = static_cast<uint32_t>(static_cast<size_t>(to - node->slots()) / stride);
}

void _zvJsonDoc::removeNones(_zvJsonNode* array) {
    forgetRecords();
    closeUp(array);
}

// ---- Changing places ----

void _zvJsonDoc::move(_zvJsonNode* node, unsigned int from, unsigned int to) {
    if (from == to) return;
    forgetRecords();
    dropIndex(node);
    const size_t stride = node->slotsPerEntry(), size = stride * sizeof(_zvJsonValue);
    _zvJsonValue* const slots = node->slots();
    _zvJsonValue moved[2];
    memcpy(moved, slots + from * stride, size);
    if (from < to) {
        memmove(slots + from * stride, slots + (from + 1) * stride, (to - from) * size);
    } else {
        memmove(slots + (to + 1) * stride, slots + to * stride, (from - to) * size);
    }
    memcpy(slots + to * stride, moved, size);
}

void _zvJsonDoc::swap(_zvJsonNode* node, unsigned int index1, unsigned int index2) {
    if (index1 == index2) return;
    forgetRecords();
    _zvJsonIndex* const names = indexOf(node);
    // Both names leave the index while they stand at their old positions, and come back after the
    // exchange.
    for (unsigned int i : {index1, index2}) {
        if (names) names->remove(i);
    }
    const size_t stride = node->slotsPerEntry();
    _zvJsonValue* const slots = node->slots();
    std::swap_ranges(slots + index1 * stride, slots + (index1 + 1) * stride, slots + index2 * stride);
    for (unsigned int i : {index1, index2}) {
        if (names) names->add(i);
    }
}

// ---- Releasing ----

void _zvJsonDoc::removeAll(_zvJsonNode* node) {
    forgetRecords();
    node->m_bits |= _zvJsonNode::kHadMembers;
    // Emptying the pool at once is quick, but would pull the anchors from under handles on inner
    // nodes. Handles on the root don't matter, as its anchor lies outside.
    if (node == &m_root && m_numHeld == 0) {  // no handle needs anything of the pool
        m_pool.clear();
        // What these referred to is gone with the pool, so they are reset and not released one by
        // one.
        m_holed = nullptr;
        m_rootAnchor.index = nullptr;
        m_rootAnchor.searched = 0;
        setSlots(node, nullptr, 0, 0);
    } else {
        // The slow way leaves the anchors that handles still hold, with their node set to null.
        for (size_t i = 0, n = node->numSlots(); i < n; ++i) release(node->slots()[i]);
        releaseSlots(node);
    }
    if (node == &m_root) {
        // The next text may have room in a small block.
        static constexpr unsigned int kSmall = 512;
        if (m_text.getBufSize() > kSmall || isSecure()) m_text.clearWithDeallocate();
        m_text.clear();
        m_parsedSize = 0;
        m_hasLosses = false;
    }
}

void _zvJsonDoc::releaseSlots(_zvJsonNode* node) {
    if (node == m_holed) m_holed = nullptr;
    dropIndex(node);
    // The size comes from the capacity, which setSlots then sets to 0.
    m_pool.release(node->slots(), node->m_capacity * size_t{node->slotsPerEntry()} * sizeof(_zvJsonValue));
    setSlots(node, nullptr, 0, 0);
}

// Frees the node and its slots but not what the values in them own: the caller has released that
// or moved it elsewhere.
void _zvJsonDoc::releaseNode(_zvJsonNode* node) {
    releaseSlots(node);
    if (_zvJsonAnchor* anchored = node->anchor()) {
        // Handles keep the anchor and learn from the null that their node was removed. The last of
        // them releases it in dropHandle.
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
            // The first value must be taken out before the link overwrites it. When it is a
            // container, the loop goes down into it. With [[1],2] the outer array gets in line,
            // then the inner one, and the 1 is dealt with. The inner one is freed first, then the
            // 2 and the outer one.
            v = node->slots()[0];
            node->slots()[0].m_bits = reinterpret_cast<uintptr_t>(waiting);
            waiting = node;
        }
        if (v.isOwn()) {
            auto* own = static_cast<_zvJsonOwnText*>(v.pointee());
            m_pool.release(own, _zvJsonOwnText::bytes(own->length));
        }
    };
    add(value);
    while (_zvJsonNode* node = waiting) {
        // The link has to be read before the node is released. The loop starts at 1 because slot 0
        // holds the link, and its value has been dealt with.
        waiting = reinterpret_cast<_zvJsonNode*>(static_cast<uintptr_t>(node->slots()[0].m_bits));
        for (size_t i = 1, n = node->numSlots(); i < n; ++i) add(node->slots()[i]);
        releaseNode(node);
    }
}
