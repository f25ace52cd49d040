/*
 * Holds one counted link to a progress callback object for the life of the API object.
 * attachCallback counts the new link first, and _setEventCallbackObj then takes that count over
 * and gives back the one on the old link, so a failed match or a null callback never leaves a
 * count behind.
 */
#include "zelvane/ZvClassWithCallbacksU.h"

#include "core/base/_zvWeakPtr.h"
#include "zelvane/ZvBaseProgressU.h"

ZvClassWithCallbacksU::~ZvClassWithCallbacksU() {
    releaseImpl();
    // Runs after releaseImpl, so the implementation is gone before its callback. An object that
    // isn't owned stays with the caller.
    if (ZvBaseProgressU* callback = m_ownsCallbackObject ? attachedCallback() : nullptr) {
        static_cast<_zvWeakPtr*>(m_callbackObj)->setPointer(nullptr);  // waits for a handler that runs
        delete callback;
    }
    _setEventCallbackObj(nullptr, 0);
}

void ZvClassWithCallbacksU::_setEventCallbackObj(void* link, int kind) {
    if (link == m_callbackObj) return;
    if (m_callbackObj) static_cast<_zvWeakPtr*>(m_callbackObj)->decRefCount();
    m_callbackObj = link;
    m_callbackKind = kind;
}

void ZvClassWithCallbacksU::attachCallback(ZvBaseProgressU* callback, int kind) {
    auto* link = callback ? static_cast<_zvWeakPtr*>(callback->getProgressImpl()) : nullptr;
    if (link == m_callbackObj) return;
    if (link) link->incRefCount();
    _setEventCallbackObj(link, link ? kind : m_callbackKind);
}

ZvBaseProgressU* ZvClassWithCallbacksU::attachedCallback() const {
    constexpr int kFirstKind = 21, kLastKind = 27;  // others implement interfaces of other families
    // Kind 21 or 27 passes; 20 or 28 gives null, as the cast below would be wrong for it.
    if (!m_callbackObj || m_callbackKind < kFirstKind || m_callbackKind > kLastKind) return nullptr;
    auto* link = static_cast<_zvWeakPtr*>(m_callbackObj);
    void* target = link->lockPointer();
    if (target) link->unlockPointer();
    return static_cast<ZvBaseProgressU*>(target);
}
