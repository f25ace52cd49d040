/*
 * Reads PEM text and PKCS #7 bundles into the object's lists. Block::readNext cuts one block after
 * another out of the text and moves a position along; addPemItem chooses by the label how the body
 * is decoded and which list receives it. A block that fails is noted and the loop goes on, while
 * an abort by the application ends it, with the items read so far kept. Text without any block is
 * tried as the bare base64 of a key. Unless append mode is on, a load first empties the lists.
 */
#include <algorithm>

#include "asn1/BerSlice.h"
#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/strings/chars/CStrings.h"
#include "pki/keys/ClsPem.h"
#include "pki/pkcs/SafeBagAttributes.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/PemBody.h"
#include "publickey/formats/SshKeyFormats.h"

// One block of a text. No search goes further than the next one, so a bundle is read in one pass.
struct ClsPem::Block {
    // kCutOff is a block that began but can't be used, and position has already moved past it.
    // Only kNone ends the reading.
    enum Outcome { kRead, kNone, kCutOff };

    // Label and body may both hold a private key, the label when its closing dashes are missing.
    Block() {
        label.setSecureBuf(true);
        body.setSecureBuf(true);
    }
    Outcome readNext(const char*& position, LogBase& log);

    StringBuffer label, body;
    // Where these headings stand between the last block and this one, or null.
    const char* bagAttributes = nullptr;
    // Both point into the text that is read, which therefore has to outlive the block.
    const char* keyAttributes = nullptr;
};

static constexpr size_t kMarkerSize = 5;  // "-----", or "---- " and " ----"

// The word with an opening marker in front of it; answers where the marker begins. Null as the end is that of the text.
static const char* findBoundary(const char* text, const char* word, const char* end = nullptr) {
    const auto findNext = [&](const char* from) {
        return end ? zv_binstrstr(from, static_cast<unsigned int>(end - from), word) : strstr(from, word);
    };
    for (const char* found = text; (found = findNext(found)); ++found) {
        // Without five characters in front of it the word can't have a marker, and looking for one
        // would read before the text. In "-----BEGIN" the word is found at 5 and the marker at 0.
        if (static_cast<size_t>(found - text) < kMarkerSize) continue;
        const char* marker = found - kMarkerSize;
        if (!memcmp(marker, "----", 4) && (found[-1] == '-' || found[-1] == ' ')) return marker;
    }
    return nullptr;
}

static const char* findClosingMarker(const char* boundary) {
    // The last character of the opening marker shows the style: after "-----" the line closes with
    // "-----", after "---- " with " ----".
    return strstr(boundary + kMarkerSize, boundary[kMarkerSize - 1] == '-' ? "-----" : " ----");
}

static bool setTrimmed(const char* from, const char* to, StringBuffer& out) {
    out.secureClear();
    // This may run past the end when there is nothing but white space between the two. The test
    // below then leaves the result empty.
    from += strspn(from, " \t\r\n");
    if (from < to && !out.appendN(from, static_cast<unsigned int>(to - from))) return false;
    out.trimRight2();
    return true;
}

// Behind a block that is cut off, the reading goes on with the next.
ClsPem::Block::Outcome ClsPem::Block::readNext(const char*& position, LogBase& log) {
    auto stop = [&log](const char* why, Outcome outcome) {
        if (log.m_verboseLogging) log.LogInfo(why);
        return outcome;
    };
    const char* begin = findBoundary(position, "BEGIN");
    if (!begin) return stop("No more -----BEGIN's found.", kNone);
    // Headings count only between the last block and this one, so the attributes of one key don't
    // pass to another.
    const auto gap = static_cast<unsigned int>(begin - position);
    bagAttributes = zv_binstrstr(position, gap, "Bag Attributes");
    keyAttributes = zv_binstrstr(position, gap, "Key Attributes");
    // From here on, each return that doesn't set position ends the reading, as the next call finds
    // no BEGIN in an empty text. When there was no BEGIN at all, position is left alone, and
    // loadPem relies on that.
    position = "";
    label.secureClear();
    const char* labelEnd = findClosingMarker(begin);
    if (!labelEnd) return stop("End of BEGIN found.", kCutOff);
    // "---- BEGIN" is ten characters long as well, so this length fits both styles.
    if (!setTrimmed(begin + strlen("-----BEGIN"), labelEnd, label)) return stop("Not enough memory.", kCutOff);
    const char* next = findBoundary(labelEnd + kMarkerSize, "BEGIN");
    // An END behind the next BEGIN belongs to that block. Without this limit, a block that is cut
    // off would swallow the one after it.
    const char* end = findBoundary(labelEnd + kMarkerSize, "END", next);
    if (!end && next) position = next;
    if (!end) return stop("No -----END found.", kCutOff);
    const char* last = findClosingMarker(end);
    if (!last) return stop("No end of END found.", kCutOff);
    if (!setTrimmed(labelEnd + kMarkerSize, end, body)) return stop("Not enough memory.", kCutOff);
    // In "-----END X-----BEGIN Y-----" the same five dashes close one block and open the next.
    // Stepping over them would lose block Y, so position stays on them.
    position = last == next ? next : last + kMarkerSize;
    return kRead;
}

static bool decodeBody(const StringBuffer& body, DataBuffer& out, LogBase& log) {
    if (ContentCoding::decodeBase64ToDb(body.getString(), body.getSize(), out)) return true;
    return failWith(log, "Failed to base64 decode");
}

static bool readKeyBytes(const StringBuffer& body, const XString& password, DataBuffer& out, LogBase& log) {
    StringBuffer unused;
    // A DEK-Info header marks a body that is encrypted as a whole. The value itself isn't needed
    // here, only whether the field is there.
    if (!PemBody::getHeaderField(body, "DEK-Info", unused)) return PemBody::getData(body, out);
    if (PemBody::decrypt(body, password, out, log)) return true;
    return failWith(log, "Failed to decrypt OPENSSH PEM.");
}

static bool loadKeyWithAttributes(const DataBuffer& der, const XString& password, const char* bagAttributes,
                                  const char* keyAttributes, _zvPublicKey& key, LogBase& log) {
    if (SshKeyFormats::isOpenSshKeyV1(der)) {
        log.LogInfo("This is an openssh-key-v1 key...");
        // This format is read with the password directly, and headings in front of the block are
        // not applied to it.
        return key.loadOpenSshKeyV1(der, password, log);
    }
    if (!key.loadDerPw(der, password, log)) return false;
    key.setKeyAttributes(keyAttributes, log);
    if (!bagAttributes) return true;
    SafeBagAttributes* attributes = key.editBagAttrs();
    if (attributes) attributes->setBagAttributes(bagAttributes, log);
    // When there are bag attributes but no place to keep them, the key counts as not loaded.
    return attributes != nullptr;
}

bool ClsPem::addPrivateKeyBlock(const Block& block, const XString& password, LogBase& log) {
    SecretBytes der;
    _zvPublicKey* key = _zvPublicKey::createNewObject();
    const bool loaded = key && readKeyBytes(block.body, password, der, log) &&
                        loadKeyWithAttributes(der, password, block.bagAttributes, block.keyAttributes, *key, log);
    if (!loaded) log.LogError("Failed to load private key...");
    return keepKey(m_privateKeys, key, loaded);
}

// Where the line's closing dashes are missing, the label runs on into the body, which may be a key.
static void logLabel(const StringBuffer& label, LogBase& log) {
    constexpr size_t kLongestLabel = 32;
    // Stops at the first dash or line end, and after 32 characters at most. A label that runs on
    // as "RSA PRIVATE KEY", a line end and base64 is logged as its first 15 characters.
    const size_t length = std::min(strcspn(label.getString(), "-\r\n"), kLongestLabel);
    StringBuffer start;
    start.appendN(label.getString(), static_cast<unsigned int>(length));
    log.LogDataSb("itemType", start);
}

bool ClsPem::addPemItem(const Block& block, const XString& password, LogBase& log) {
    const StringBuffer& label = block.label;
    // A bundle has thousands of certificates, which would all say the same.
    const bool isCertificate = label.equalsIgnoreCase("CERTIFICATE"), isLogged = !isCertificate || log.m_verboseLogging;
    LogContextExitor context(log, "addPemItem", isLogged);
    if (isLogged) logLabel(label, log);
    DataBuffer der;
    if (isCertificate) {
        if (!decodeBody(block.body, der, log)) return false;
        // Windows gives a PKCS #7 bundle the same label.
        if (BerSlice(der).first().is(BerSlice::kOid)) return addP7bCerts(der, nullptr, log);
        // A certificate begins with the SEQUENCE of its signed part, a PKCS #7 message with an
        // OID, so the first part is enough to tell them apart.
        return addCertDer(der.getData2(), der.getSize(), block.bagAttributes, log);
    }
    // Matched by a part of the label, so RSA, EC, ENCRYPTED and OPENSSH private keys all come
    // here.
    if (label.containsSubstringNoCase("PRIVATE KEY")) return addPrivateKeyBlock(block, password, log);
    // The body is stored undecoded, so base64 that is broken shows only when the item is asked for
    // in another encoding.
    if (label.equalsIgnoreCase("CERTIFICATE REQUEST")) return m_csrs.appendString(block.body.getString());
    if (label.equalsIgnoreCase("X509 CRL")) return m_crls.appendString(block.body.getString());
    if (label.equalsIgnoreCase("PKCS7")) return decodeBody(block.body, der, log) && addP7bCerts(der, nullptr, log);
    if (!label.equalsIgnoreCase("PUBLIC KEY") && !label.equalsIgnoreCase("RSA PUBLIC KEY")) {
        if (!label.endsWithIgnoreCase(" PARAMETERS"))  // a key has its own, and those of DH are a server's
            log.LogData("warning", "A block is passed over: its label is none of those that are read.");
        // An unknown label is no failure: a text with only such blocks loads with true and adds
        // nothing.
        return true;
    }
    if (decodeBody(block.body, der, log) && addPublicKeyDer(der, log)) return true;
    return failWith(log, "Failed to load public key");
}

bool ClsPem::addBareBase64(const char* text, LogBase& log) {
    SecretBytes der;
    _zvPublicKey* key = _zvPublicKey::createNewObject();
    // Most texts that get here are no key at all, so the parser's messages are held back and one
    // plain error is logged instead.
    LogNull quiet(log);
    const bool loaded =
        key && ContentCoding::decodeBase64ToDb(text, zvStrLen(text), der) && key->loadAnyDer(der, quiet);
    if (!loaded) log.LogError("There is no PEM in the text: no line begins with -----BEGIN");
    // The list matters only for a key that was loaded, by whether it has a private part. Otherwise
    // keepKey deletes the key.
    return keepKey(loaded && key->isPrivateKey() ? m_privateKeys : m_publicKeys, key, loaded);
}

bool ClsPem::isAborted(ProgressMonitor* monitor, LogBase& log) {
    if (!monitor || !monitor->abortCheck(log)) return false;
    log.LogError("Aborted by application.");
    return true;
}

bool ClsPem::loadPem(const char* text, const XString& password, ProgressMonitor* monitor, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "clsLoadPem");
    if (!m_appendMode) clearPem();
    const char* position = text ? text : "";
    bool ok = true, isEmpty = true, isCutOff = false;
    Block block;
    for (Block::Outcome outcome; (outcome = block.readNext(position, log)) != Block::kNone;) {
        if (outcome == Block::kCutOff) {
            log.LogError("A PEM block has no end, and is passed over.");
            isCutOff = true;
            // readNext clears the label before it can report a cut, so this is the label of the
            // block at hand. A lost private key makes the load false; for other kinds the error is
            // only logged.
            if (block.label.containsSubstringNoCase("PRIVATE KEY")) ok = false;
            continue;
        }
        isEmpty = false;
        if (!addPemItem(block, password, log)) {
            log.LogError("Failed to add PEM item.");
            ok = false;
        }
        if (isAborted(monitor, log)) return false;
    }
    // No block was complete. If one was cut off, the answer is false, even where ok is still true,
    // as with a lone certificate. Otherwise position still stands at the start of the text, and
    // all of it is tried as base64.
    if (isEmpty) return !isCutOff && addBareBase64(position, log);
    return ok;
}

// As DER or in PEM.
bool ClsPem::loadP7b(const DataBuffer& data, ProgressMonitor* monitor, LogBase& log) {
    CritSecExitor lock(this);
    if (!m_appendMode) clearPem();
    // DER begins with the tag of a SEQUENCE, so the first byte is enough to choose. Everything
    // else is searched for a PEM block.
    if (data.getSize() && data.getData2()[0] == BerSlice::kSequence) return addP7bCerts(data, monitor, log);
    StringBuffer text;
    Block block;
    DataBuffer der;
    const char* position = text.append(data) ? text.getString() : "";
    // Data without a usable block goes to the parser as it is, which then logs why it is no PKCS
    // #7. Only the first block is read, and its label isn't looked at.
    if (block.readNext(position, log) != Block::kRead) return addP7bCerts(data, monitor, log);
    return decodeBody(block.body, der, log) && addP7bCerts(der, monitor, log);
}

// ---- Public members ----

bool ClsPem::LoadPem(const XString& text, const XString& password, ProgressEvent* progress) {
    MethodCall call(*this, "LoadPem");
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    const bool ok = loadPem(secret(text).getUtf8(), secret(password), monitor.getPm(), m_log);
    return call.ends(ok);
}

bool ClsPem::LoadPemFile(const XString& path, const XString& password, ProgressEvent* progress) {
    MethodCall call(*this, "LoadPemFile");
    secret(password);
    m_log.LogDataX("path", path);
    StringBuffer text;
    // Set before loading, since the file may hold private keys.
    text.setSecureBuf(true);
    if (!text.loadFromFile(path, &m_log)) {
        m_log.LogError("Failed to load PEM file.");
        // Returns before loadPem can empty the lists, so a file that can't be read leaves the
        // earlier items in place.
        return call.ends(false);
    }
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    const bool ok = loadPem(text.getString(), password, monitor.getPm(), m_log);
    return call.endsFile(path, ok);
}

bool ClsPem::LoadP7b(const DataBuffer& der, ProgressEvent* progress) {
    MethodCall call(*this, "LoadP7b");
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    return call.ends(loadP7b(der, monitor.getPm(), m_log));
}

bool ClsPem::LoadP7bFile(const XString& path, ProgressEvent* progress) {
    MethodCall call(*this, "LoadP7bFile");
    m_log.LogDataX("path", path);
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    DataBuffer der;
    // The file is read first: if that fails, loadP7b isn't reached, and the lists stay as they
    // were.
    return call.endsFile(path, der.loadFileUtf8(path.getUtf8(), &m_log) && loadP7b(der, monitor.getPm(), m_log));
}
