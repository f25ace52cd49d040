/*
 * Answers which e-mail of a bundle is the first with a given value of a header field. A search
 * takes returned e-mails back into the indexes, looks the value up, and reads the lent e-mails
 * that stand before the hit. Only if that finds nothing does it load e-mails from the index's end
 * on. Entries are keyed by place, not by position, so a removal leaves the others right. An
 * indexed e-mail must still have the value it was entered with, because that is how its entry is
 * found again.
 */
#include "mail/email/object/EmailFinder.h"

#include <algorithm>

#include "core/containers/ExtPtrArray.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"

_clsEmailContainer* EmailFinder::containerAt(int i) const {
    return static_cast<_clsEmailContainer*>(m_containers.elementAt(i));
}

// A binary search, which needs places in ascending order. With places 3, 7 and 9, place 7 gives 1,
// place 8 gives 2, and place 10 gives 3, the size of the list.
int EmailFinder::positionOf(uint64_t place) const {
    int first = 0;
    for (int end = m_containers.getSize(); first < end;) {
        const int middle = first + (end - first) / 2;
        containerAt(middle)->m_place < place ? first = middle + 1 : end = middle;
    }
    return first;
}

// A field that is missing counts as empty.
std::string EmailFinder::valueOf(_clsEmailContainer& container, const std::string& name) const {
    LogNull quiet;
    StringBuffer value;
    if (const ClsEmail* email = container.email(m_certs.getSystemCertsPtr(), quiet))
        email->_getHeaderFieldUtf8(name.c_str(), value);
    return {value.getString(), value.getSize()};
}

// ---- The indexes ----

EmailFinder::Index& EmailFinder::indexOf(const char* name) {
    constexpr size_t kMostIndexes = 4;
    for (Index& index : m_indexes) {
        if (!zvStrICmp(index.name.c_str(), name)) return index;
    }
    // The index that was made first goes, however recently it was used. Erasing moves the others,
    // so a reference from here holds only until the next call.
    if (m_indexes.size() == kMostIndexes) m_indexes.erase(m_indexes.begin());
    m_indexes.emplace_back();
    m_indexes.back().name = name;
    return m_indexes.back();
}

void EmailFinder::addTo(Index& index, _clsEmailContainer& container) const {
    index.byValue[valueOf(container, index.name)].emplace(container.m_place, &container);
}

void EmailFinder::removeFromAll(_clsEmailContainer& container) {
    for (Index& index : m_indexes) {
        if (container.m_place >= index.end) continue;
        const auto found = index.byValue.find(valueOf(container, index.name));
        // A value without e-mails must go as well, since find takes the first e-mail of an entry
        // without a test.
        if (found != index.byValue.end() && found->second.erase(container.m_place) && found->second.empty())
            index.byValue.erase(found);
    }
}

// ---- E-mails that others hold, too ----

void EmailFinder::lend(_clsEmailContainer& container) {
    if (container.m_isLent) return;
    removeFromAll(container);
    container.m_isLent = true;
    m_lent.push_back(&container);
}

void EmailFinder::takeBack() {
    const auto isBack = [this](_clsEmailContainer* container) {
        if (container->isShared()) return false;
        container->m_isLent = false;
        for (Index& index : m_indexes) {
            if (container->m_place < index.end) addTo(index, *container);
        }
        return true;
    };
    m_lent.erase(std::remove_if(m_lent.begin(), m_lent.end(), isBack), m_lent.end());
}

void EmailFinder::remove(_clsEmailContainer& container) {
    if (container.m_isLent) {
        m_lent.erase(std::find(m_lent.begin(), m_lent.end(), &container));
    } else {
        removeFromAll(container);
    }
}

// ---- Searching ----

int EmailFinder::find(const char* name, const StringBuffer& value) {
    takeBack();
    Index& index = indexOf(name);
    const std::string wanted(value.getString(), value.getSize());
    const auto entry = index.byValue.find(wanted);
    const _clsEmailContainer* found = entry == index.byValue.end() ? nullptr : entry->second.begin()->second;
    for (_clsEmailContainer* lent : m_lent) {
        // Lent e-mails from the index's end on are left to the loop below.
        const bool mayBeFirst = lent->m_place < (found ? found->m_place : index.end);
        if (mayBeFirst && valueOf(*lent, index.name) == wanted) found = lent;
    }
    if (found) return positionOf(found->m_place);

    LogNull quiet;
    for (int i = positionOf(index.end); _clsEmailContainer* container = containerAt(i); i++) {
        if (!container->email(m_certs.getSystemCertsPtr(), quiet)) return -1;
        if (container->isShared()) lend(*container);
        // The end moves past lent e-mails, too: takeBack enters them only in indexes that have
        // passed them. After a failed load it stays, and the next search tries again there.
        index.end = container->m_place + 1;
        if (!container->m_isLent) addTo(index, *container);
        if (valueOf(*container, index.name) == wanted) return i;
    }
    return -1;
}
