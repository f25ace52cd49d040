/*
 * Base of the API objects: it owns one implementation object and a ring of result strings, and
 * forwards the calls that implementations have in common. Texts go into a ZvString that the caller
 * supplies; nextResult supplies one from the ring to callers that hand out bare pointers. Without
 * an implementation the setters do nothing and the flags read false.
 */
#include "zelvane/ZvHandle.h"

#include <new>

#include "core/base/ClsBase.h"
#include "core/base/MemoryWatch.h"
#include "core/strings/XString.h"
#include "zelvane/ZvString.h"

ZvObject::~ZvObject() { objcUtf8_free(); }

void ZvObject::objcUtf8_free() {
    delete[] m_objcBuf;
    m_objcBuf = nullptr;
}

ZvHandle::~ZvHandle() {
    releaseImpl();
    clearResultStrings();
    m_signature = 0;
}

// m_impl is emptied before the deletion, so a second call, or one made during deleteSelf, finds
// nothing to delete. An object that fails checkObjectValidity isn't deleted.
void ZvHandle::releaseImpl() {
    ClsBase* impl = m_impl;
    m_impl = nullptr;
    if (impl && impl->checkObjectValidity()) impl->deleteSelf();
}

// Takes ownership of impl. Null is ignored and leaves the present implementation in place.
void ZvHandle::inject(ClsBase* impl) {
    if (!impl) return;
    releaseImpl();
    m_impl = impl;
}

void ZvHandle::dispose() {
    if (m_impl) m_impl->dotNetDispose();
}

// ---- Texts that the object keeps ----

ZvString* ZvHandle::nextResult() {
    // The index moves before use, so a slot comes round again after kResults calls, and a pointer
    // into it holds until then.
    m_resultIdx = (m_resultIdx + 1) % kResults;
    ZvString*& slot = m_results[m_resultIdx];
    if (slot)
        slot->clear();
    else
        slot = ZvString::createNew();
    // Null when createNew had no memory. The slot stays null and is tried again on the next round.
    return slot;
}

void ZvHandle::clearResultStrings() {
    if (!isIntact()) return;
    for (ZvString*& slot : m_results) {
        delete slot;
        slot = nullptr;
    }
    m_resultIdx = 0;
}

// ---- What every implementation object has ----

static constexpr char kNotValid[] = "Not a valid Zelvane object.";

// A missing object's message follows what the string holds already.
static void renderLog(const ClsBase* impl, bool intact, void (ClsBase::*render)(XString&) const, ZvString& out) {
    XString* text = out.getImpl();
    if (!text) return;
    if (!intact)
        text->setFromUtf8(kNotValid);
    else if (!impl)
        text->appendUtf8("m_base is NULL.");
    else
        (impl->*render)(*text);
}

void ZvHandle::LastErrorText(ZvString& out) const { renderLog(m_impl, isIntact(), &ClsBase::get_LastErrorText, out); }
void ZvHandle::LastErrorXml(ZvString& out) const { renderLog(m_impl, isIntact(), &ClsBase::get_LastErrorXml, out); }
void ZvHandle::LastErrorHtml(ZvString& out) const { renderLog(m_impl, isIntact(), &ClsBase::get_LastErrorHtml, out); }

bool ZvHandle::get_LastMethodSuccess() const { return m_impl && m_impl->get_LastMethodSuccess(); }

void ZvHandle::put_LastMethodSuccess(bool success) {
    if (m_impl) m_impl->put_LastMethodSuccess(success);
}

bool ZvHandle::get_VerboseLogging() const { return m_impl && m_impl->get_VerboseLogging(); }

void ZvHandle::put_VerboseLogging(bool verbose) {
    if (m_impl) m_impl->put_VerboseLogging(verbose);
}

// An object that isn't intact leaves out as it was, whereas get_Version writes the message into
// it.
void ZvHandle::get_DebugLogFilePath(ZvString& out) const {
    XString* text = isIntact() ? out.getImpl() : nullptr;
    if (!text) return;
    text->clear();
    if (m_impl) m_impl->get_DebugLogFilePath(*text);
}

void ZvHandle::get_Version(ZvString& out) const {
    XString* text = out.getImpl();
    if (!text) return;
    text->clear();
    if (!isIntact())
        text->setFromUtf8(kNotValid);
    else if (m_impl)
        m_impl->get_Version(*text);
}

void ZvHandle::setDebugLogFilePath(const XString& path) {
    if (m_impl) m_impl->put_DebugLogFilePath(path);
}

// False means a missing implementation as well as a failed save.
bool ZvHandle::saveLastError(const XString& path) const {
    const MemoryWatch memory;
    return m_impl && m_impl->SaveLastError(path);
}
