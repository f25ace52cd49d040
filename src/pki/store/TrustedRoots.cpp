/*
 * Keeps two sets of root certificates for the process, each a map from a subject name to the DER
 * of the roots that bear it. A set is filled by replace, from a list, or by loadOnce, from a PEM
 * file: both build a new map with add, and take puts it in place under the lock and raises the
 * count of changes. Readers go through lookUp, which copies one DER out under the lock, so that
 * they hold nothing that a later change could free. cleanUp ends a set for good.
 */
#include "pki/store/TrustedRoots.h"

#include <memory>
#include <new>
#include <utility>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArray.h"
#include "core/files/zvFileInfo.h"
#include "core/log/LogNull.h"
#include "pki/store/UnparsedCert.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

std::atomic<bool> TrustedRoots::m_strongValidation{false};
std::atomic<unsigned int> TrustedRoots::m_numChanges{0};

namespace {

// Those of one name.
struct Roots : NonRefCountedObj {
    // The list frees its buffers, which add hands over with appendPtr.
    Roots() { ders.m_ownsObjects = true; }
    const DataBuffer* at(int n) const { return static_cast<const DataBuffer*>(ders.elementAt(n)); }

    ExtPtrArray ders;
};

class RootSet {
  public:
    // kEmpty and kGone are kept apart because isTrustedRoot may let a name pass for the first, but
    // not for the second.
    enum Answer { kListed, kNotListed, kEmpty, kGone };

    Answer lookUp(const char* subjectDN, int n, DataBuffer& der) const;
    bool contains(const ZelvaneX509& x509, LogBase& log) const;
    bool replace(const ExtPtrArray& roots);
    void loadOnce(const char* path);
    void cleanUp();

  private:
    static constexpr int kNumBuckets = 400;
    static bool add(const UnparsedCert& cert, _zvHashMap& roots);
    bool take(std::unique_ptr<_zvHashMap>& roots);

    mutable ProcessLock m_lock;
    std::unique_ptr<_zvHashMap> m_roots;  // null until it is filled
    // Set by cleanUp and never reset, so that a late replace or loadOnce can't fill the set again.
    bool m_gone = false;
    long long m_triedSize = -1, m_triedTime = -1;  // of a file that couldn't be read
};

RootSet::Answer RootSet::lookUp(const char* subjectDN, int n, DataBuffer& der) const {
    const std::lock_guard<std::mutex> lock(m_lock);
    der.clear();
    if (m_gone) return kGone;
    if (!m_roots || !m_roots->getNumEntries()) return kEmpty;
    const auto* roots = static_cast<const Roots*>(m_roots->hashLookup(subjectDN));
    // An n past the last root ends in kNotListed, which is how callers find the end. So does a
    // copy that fails.
    const DataBuffer* root = roots ? roots->at(n) : nullptr;
    return root && der.append(*root) ? kListed : kNotListed;
}

bool RootSet::contains(const ZelvaneX509& x509, LogBase& log) const {
    XString subject;
    DataBuffer der;
    if (!x509.getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, subject, log)) return false;
    // Each lookUp takes the lock anew, and it is free while a root is parsed. With two roots of
    // that name, n = 0 and n = 1 are compared, and n = 2 ends the loop.
    for (int n = 0; lookUp(subject.getUtf8(), n, der) == kListed; ++n) {
        const ZelvaneX509Holder holder;
        ZelvaneX509* root = holder.getX509Ptr();
        if (root && root->loadX509Der(der, log) && root->hasSameKey(x509)) return true;
    }
    return false;
}

bool RootSet::add(const UnparsedCert& cert, _zvHashMap& roots) {
    const char* const name = cert.m_subjectDN.getUtf8();
    auto* same = static_cast<Roots*>(roots.hashLookup(name));
    if (!same) {
        same = new (std::nothrow) Roots;
        // What the map hasn't taken still has to be deleted here.
        if (!same || !roots.hashInsert(name, same)) {
            ZelvaneObject::deleteObject(same);
            return false;
        }
    }
    // The same DER is kept once, and meeting it again is a success: A, B, A under one name leaves
    // A at 0 and B at 1.
    for (int n = 0; n < same->ders.getSize(); ++n) {
        if (same->at(n)->equals(cert.m_der)) return true;
    }
    DataBuffer* der = DataBuffer::createNewObject();
    if (der && der->append(cert.m_der) && same->ders.appendPtr(der)) return true;
    ZelvaneObject::deleteObject(der);
    return false;
}

// All at once, so that nobody meets a set that is empty, and trusts everything, on the way. With the lock.
bool RootSet::take(std::unique_ptr<_zvHashMap>& roots) {
    if (m_gone) return false;
    // The old map goes back through the parameter. In replace it is freed after the lock is
    // released, because the lock was declared later.
    m_roots.swap(roots);
    ++TrustedRoots::m_numChanges;
    return true;
}

// The copies are made before the lock is taken, and one failure leaves the old set as it was. An
// empty list is accepted: lookUp then answers kEmpty, but loadOnce no longer reads a file, since
// m_roots isn't null.
bool RootSet::replace(const ExtPtrArray& roots) {
    std::unique_ptr<_zvHashMap> copies(_zvHashMap::createNewObject(kNumBuckets));
    if (!copies) return false;
    for (int i = 0; i < roots.getSize(); ++i) {
        const auto* cert = static_cast<const UnparsedCert*>(roots.elementAt(i));
        if (cert && !add(*cert, *copies)) return false;
    }
    const std::lock_guard<std::mutex> lock(m_lock);
    return take(copies);
}

void RootSet::loadOnce(const char* path) {
    // Held during the whole load: a second thread waits, and then finds the set filled instead of
    // parsing the file again.
    const std::lock_guard<std::mutex> lock(m_lock);
    zvFileInfo file;
    if (m_roots || m_gone || !file.loadFileInfoUtf8(path, nullptr)) return;
    if (file.m_size == m_triedSize && file.m_lastModified.toUnixTime64() == m_triedTime) return;
    StringBuffer bundle;
    // A file that can't be opened may be readable next time, though it hasn't changed.
    if (!bundle.loadFromFile(XString(path), nullptr)) return;
    // These were taken before the read. A bundle that yields nothing is thus parsed again only
    // when its size or time has changed.
    m_triedSize = file.m_size;
    m_triedTime = file.m_lastModified.toUnixTime64();

    std::unique_ptr<_zvHashMap> roots(_zvHashMap::createNewObject(kNumBuckets));
    if (!roots) return;
    LogNull quiet;
    UnparsedCert cert;
    const char* text = bundle.getString();
    for (UnparsedCert::Outcome outcome; (outcome = cert.readNextPem(text, quiet)) != UnparsedCert::kNoMore;) {
        if (outcome == UnparsedCert::kRead) add(cert, *roots);
    }
    // An empty map isn't taken, so m_roots stays null and a later call may still fill the set.
    if (roots->getNumEntries()) take(roots);
}

void RootSet::cleanUp() {
    const std::lock_guard<std::mutex> lock(m_lock);
    m_roots.reset();
    m_gone = true;
}

template <class Owner>
RootSet& setOf() {
    return lasting<RootSet, Owner>();
}

}  // namespace

// ---- The application's ----

bool TrustedRoots::isTrustedRoot(const char* subjectDN, DataBuffer& der, bool& notListed) {
    if (!subjectDN) return false;
    const RootSet::Answer answer = setOf<TrustedRoots>().lookUp(subjectDN, 0, der);
    notListed = answer != RootSet::kListed;
    // A listed name gives true with notListed false. An empty set gives true with notListed true,
    // or false when validation is strong. A name missing from a filled set, or a set that is gone,
    // gives false.
    return !notListed || (answer == RootSet::kEmpty && !m_strongValidation);
}

bool TrustedRoots::getRoot(const char* subjectDN, int n, DataBuffer& der) {
    return setOf<TrustedRoots>().lookUp(subjectDN, n, der) == RootSet::kListed;
}

bool TrustedRoots::contains(const ZelvaneX509& x509, LogBase& log) { return setOf<TrustedRoots>().contains(x509, log); }
bool TrustedRoots::setTrustedRoots(const ExtPtrArray& roots, LogBase&) { return setOf<TrustedRoots>().replace(roots); }
void TrustedRoots::cleanupMemory() { setOf<TrustedRoots>().cleanUp(); }

// ---- The system's ----

bool SysTrustedRoots::getRoot(const char* subjectDN, int n, DataBuffer& der) {
    return setOf<SysTrustedRoots>().lookUp(subjectDN, n, der) == RootSet::kListed;
}

bool SysTrustedRoots::contains(const ZelvaneX509& x509, LogBase& log) {
    return setOf<SysTrustedRoots>().contains(x509, log);
}

bool SysTrustedRoots::setTrustedRoots(const ExtPtrArray& roots, LogBase&) {
    return setOf<SysTrustedRoots>().replace(roots);
}

bool SysTrustedRoots::isFilled() {
    DataBuffer der;
    // The name doesn't matter, because lookUp tests for emptiness before it searches. A set that
    // is gone counts as filled, which keeps loadRoots from looking for a file.
    return setOf<SysTrustedRoots>().lookUp("", 0, der) != RootSet::kEmpty;
}

void SysTrustedRoots::loadOnce(const char* bundlePath) { setOf<SysTrustedRoots>().loadOnce(bundlePath); }
void SysTrustedRoots::cleanupMemory() { setOf<SysTrustedRoots>().cleanUp(); }
