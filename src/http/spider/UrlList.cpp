/*
 * Keeps URLs in an array whose start moves forward, so that taking the first one is cheap. Only
 * append and removeAt change the shared set, and the other methods go through them, which keeps
 * the counts in step with the list.
 */
#include "http/spider/UrlList.h"

#include <algorithm>

#include "core/codings/_zvUrlEncode.h"
#include "core/containers/StringSeen.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "net/url/ZelvaneUrl.h"

// Counting in and counting out must use the same key, or a URL would stay known forever. The list
// itself keeps the spelling it was given.
static StringBuffer keyOf(const char* url) {
    StringBuffer normal, key;
    ZelvaneUrl::normalizeUrl(url, normal);
    _zvUrlEncode::urlEncodeWritten(normal.getString(), key);
    return key;
}

const char* UrlList::at(int index) const {
    return index >= 0 && index < size() ? m_urls.strAt(m_first + index) : nullptr;
}

bool UrlList::isKnown(const char* url) const { return m_known->alreadySeen(keyOf(url)); }

void UrlList::append(const char* url) {
    if (m_urls.appendString(url)) m_known->countIn(keyOf(url));
}

void UrlList::prepend(const char* url) {
    const int count = m_urls.getSize();
    append(url);
    // The new URL sits in slot count, the old size. If the append failed, the size is unchanged
    // and nothing may be moved.
    if (m_urls.getSize() > count) m_urls.movePtr(count, m_first);
}

void UrlList::removeAt(int index) {
    if (!at(index)) return;
    // Must come before the deletion, since the key is made from the string that is about to go.
    m_known->countOut(keyOf(at(index)));
    StringBuffer* const url = m_urls.sbAt(m_first + index);
    if (index == 0) {
        m_urls.zeroAt(m_first++);
    } else {
        m_urls.removeAt(m_first + index);
    }
    StringBuffer::deleteSb(url);
    // The array is packed once the empty slots outnumber the URLs. Of five URLs, the third removal
    // from the front leaves 3 slots against 2 URLs and packs, so moving stays rare.
    if (m_first <= size()) return;
    m_urls.discardFirstN(m_first);
    m_first = 0;
}

void UrlList::remove(const char* url, int amongFirst) {
    // Runs backwards, so a removal doesn't shift the entries still to be compared.
    for (int i = std::min(amongFirst, size()) - 1; i >= 0; --i) {
        if (strcmp(at(i), url) == 0) removeAt(i);
    }
}

void UrlList::clear() {
    while (size() > 0) removeAt(0);
}
