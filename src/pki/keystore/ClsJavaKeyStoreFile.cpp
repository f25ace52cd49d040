/*
 * Reads and writes the binary form of a Java key store, JKS or JCEKS, for files, byte buffers and
 * encoded text. Loading parses a header with magic number, version and entry count, then that many
 * entries, and last checks the keyed digest over all the bytes before it; one read position is
 * handed from step to step. Writing builds the same layout from the three entry lists and ends
 * with a digest made by the same function. The header that is loaded sets the version and the
 * JCEKS flag that a later write uses. Each load first removes the entries held so far.
 */
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "asn1/BerSlice.h"
#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/HashState.h"
#include "objects/ClsBinData.h"
#include "pki/cms/CmsOid.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/keystore/JavaData.h"
#include "pki/keystore/JksEntry.h"

namespace {

constexpr unsigned int kJksMagic = 0xFEEDFEED, kJceksMagic = 0xCECECECE;
// Holds in both directions, so that a store written here isn't refused here for its size: 10000
// entries pass, 10001 fail.
constexpr unsigned int kMostEntries = 10000;
constexpr unsigned int kDigestSize = 20;

// SHA-1 over the password in big-endian UTF-16, then the whitener, then the first end bytes of the
// file. Writer and checker both come here, so another order or character encoding would make
// existing stores fail to verify. An empty password adds no bytes, and the rest is hashed all the
// same.
bool keyedDigest(const XString& password, const DataBuffer& file, unsigned int end, Digest& digest) {
    constexpr char kWhitener[] = "Mighty Aphrodite";
    SecretBytes units;
    if (!password.isEmpty() && !password.getUtf16_be(false, units)) return false;
    HashState hash(kSha1);
    hash.add(units.getData2(), units.getSize());
    // The terminating null stays out of the hash: the array has 17 bytes, 16 are added.
    hash.add(kWhitener, sizeof kWhitener - 1);
    hash.add(file.getData2(), end);
    hash.finish(digest);
    return true;
}

// In PKCS #12 the outer sequence holds a version and then the content info, which begins with its
// type. Part 1, counted from zero, is that info, and its first element is the OID compared here.
bool isPfx(const DataBuffer& file) { return BerSlice(file).part(1).first().isOid(CmsOid::kData); }

// The aliases that the entries have in a file. Those that came from one get theirs first, so that they keep them.
std::vector<std::string> uniqueAliases(const std::vector<const JksEntry*>& entries) {
    std::vector<std::string> aliases(entries.size());
    std::unordered_map<std::string, int> lastNumber;  // for each that is taken
    // Aliases that weren't read from a file are put in lower case and take what the first pass
    // left free. Each result goes to the index of its entry, so the two passes don't change the
    // order in the file.
    for (const bool asRead : {true, false}) {
        for (size_t i = 0; i < entries.size(); ++i) {
            if (entries[i]->m_aliasIsAsRead != asRead) continue;
            XString wanted(entries[i]->m_alias.getString());
            if (!asRead) wanted.toLowerCase();
            const std::string base = asRead ? entries[i]->m_alias.getString() : wanted.getUtf8();
            // A taken alias gets the next number of its base until one is free. Three new entries
            // named Key become key, key-2 and key-3. If key-2 came from a file, the second new one
            // finds it taken and becomes key-3.
            for (aliases[i] = base; !lastNumber.emplace(aliases[i], 1).second;)
                aliases[i] = base + "-" + std::to_string(++lastNumber[base]);
        }
    }
    return aliases;
}

}  // namespace

// ---- Writing ----

bool ClsJavaKeyStore::jksToDb(const XString& password, DataBuffer& out, LogBase& log) const {
    // The lock is held to the end because the entry count is written before the entries and has to
    // agree with them. The caller gets a complete store or an empty buffer, whichever step fails.
    CritSecExitor lock(this);
    LogContextExitor context(log, "jksToDb");
    out.clear();
    if (m_secretKeys.getSize()) log.LogInfo("Symmetric keys exist, must use JCEKS");
    log.LogDataLong("numTrustedCerts", m_trustedCerts.getSize());
    log.LogDataLong("numPrivateKeys", m_privateKeys.getSize());
    log.LogDataLong("numSecretKeys", m_secretKeys.getSize());
    std::vector<const JksEntry*> entries;
    for (const ExtPtrArray* list : {&m_trustedCerts, &m_secretKeys, &m_privateKeys}) {
        for (int i = 0; i < list->getSize(); ++i) entries.push_back(static_cast<const JksEntry*>(list->elementAt(i)));
    }
    if (entries.size() > kMostEntries) return failWith(log, "Invalid number of entries.");

    // A single secret key makes the whole file JCEKS, which is written as version 2. A store
    // loaded as JKS version 1 thus stays version 1 until a secret key is added.
    const bool isJceks = m_isJceks || m_secretKeys.getSize();
    const unsigned int version = isJceks ? 2 : m_version;
    const std::vector<std::string> aliases = uniqueAliases(entries);
    bool ok = out.appendUint32_be(isJceks ? kJceksMagic : kJksMagic) && out.appendUint32_be(version) &&
              out.appendUint32_be(static_cast<unsigned int>(entries.size()));
    for (size_t i = 0; ok && i < entries.size(); ++i) {
        // The order must mirror readEntry: tag, alias, creation time, then the data of the entry.
        // The first failure ends the loop through ok.
        ok = out.appendUint32_be(entries[i]->tag()) &&
             (JavaData::appendUtf8(aliases[i].c_str(), out) || failWith(log, "An alias is too long.")) &&
             out.appendInt64_be(entries[i]->m_created) && entries[i]->write(version == 2, out, log);
    }
    Digest digest;
    // The digest covers everything appended so far, the header included, so nothing may be
    // appended between computing and storing it.
    if (ok && keyedDigest(secret(password), out, out.getSize(), digest) && out.append(digest.bytes, kDigestSize))
        return true;
    out.clear();
    return false;
}

bool ClsJavaKeyStore::ToBinary(const XString& password, DataBuffer& out) {
    MethodCall call(*this, "ToBinary");
    return call.ends(jksToDb(password, out, m_log));
}

bool ClsJavaKeyStore::ToFile(const XString& password, const XString& path) {
    MethodCall call(*this, "ToFile");
    m_log.LogDataX("outPath", path);
    DataBuffer file;
    // Everybody may read whom somebody trusts.
    const auto write =
        sizeOf(m_privateKeys) + sizeOf(m_secretKeys) > 0 ? FileSys::writePrivateFile : FileSys::writeFileX;
    return call.ends(jksToDb(password, file, m_log) && write(path, file.getData2(), file.getSize(), &m_log));
}

bool ClsJavaKeyStore::ToEncodedString(const XString& password, const XString& encoding, XString& out) {
    MethodCall call(*this, "ToEncodedString");
    m_log.LogDataX("encoding", encoding);
    StringBuffer& text = emptiedText(out);
    DataBuffer file;
    return call.ends(jksToDb(password, file, m_log) && file.encodeDB(encoding.getUtf8(), text, m_log));
}

// ---- Reading ----

bool ClsJavaKeyStore::loadJksBinary(const XString& password, const DataBuffer& file, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadJksBinary");
    removeAllEntries();
    unsigned int pos = 0, count = 0;
    bool ok = readHeader(file, pos, count, log);
    // After the last entry pos stands where the digest begins, which is also the length of the
    // data that it covers.
    for (unsigned int i = 0; ok && i < count; ++i) ok = readEntry(file, pos, log);
    if (ok && verifyDigest(secret(password), file, pos, log)) return true;
    removeAllEntries();  // nothing vouches for them, and a caller may overlook the result
    return false;
}

bool ClsJavaKeyStore::readHeader(const DataBuffer& file, unsigned int& pos, unsigned int& count, LogBase& log) {
    unsigned int magic, version;
    constexpr char kNoStore[] = "The data are no Java key store. ZvPfxU loads what keytool has written since Java 9.";
    if (!file.parseUint32(pos, false, magic)) return failWith(log, "Failed to parse magic number.", kNoStore);
    if (magic != kJksMagic && magic != kJceksMagic) {
        failWith(log, "Invalid JKS magic number.", kNoStore);
        // The load fails either way; for a PFX the log also says what the data are.
        if (!isPfx(file)) return false;
        log.LogError("This is actually a PFX file (not a Java KeyStore)");
        return failWith(log, "It should be loaded using the Zelvane PFX class.");
    }
    if (!file.parseUint32(pos, false, version)) return failWith(log, "Failed to parse JKS version.");
    if (version != 1 && version != 2) return failWith(log, "Invalid JKS version.");
    log.LogDataUint32("JksVersion", version);
    m_version = version;
    // Format and version are set before the entries are read, because readEntry tells each entry
    // whether the version is 2.
    m_isJceks = magic == kJceksMagic;
    if (!file.parseUint32(pos, false, count)) return failWith(log, "Failed to parse num entries.");
    log.LogDataUint32("numEntries", count);
    return count <= kMostEntries || failWith(log, "Invalid number of entries.");
}

bool ClsJavaKeyStore::readEntry(const DataBuffer& file, unsigned int& pos, LogBase& log) {
    unsigned int tag;
    StringBuffer alias;
    int64_t created;
    if (!file.parseUint32(pos, false, tag)) return failWith(log, "Failed to parse tag.");
    if (!JavaData::parseUtf8(file, pos, alias, log)) return failWith(log, "Failed to parse alias.");
    log.LogDataSb("alias", alias);
    if (!file.parseInt64(pos, false, created)) return failWith(log, "Failed to parse date.");
    // The tag is judged only after alias and date, so that the log shows which entry it belongs
    // to. An unknown tag ends the load, since the format gives no entry length by which to skip
    // it.
    std::unique_ptr<JksEntry> entry(JksEntry::createByTag(tag));
    if (!entry) {
        log.LogError("Invalid tag.");
        log.LogDataUint32("tag", tag);
        return false;
    }
    entry->m_alias.takeSb(alias);
    // Lets uniqueAliases keep the case of this alias and serve it before the new ones.
    entry->m_aliasIsAsRead = true;
    entry->m_created = created;
    if (!entry->read(file, pos, m_version == 2, log)) return false;
    // Until this point the unique_ptr owns the entry and deletes it when its data can't be read;
    // from here on keep is responsible for it.
    return keep(entry.release());
}

bool ClsJavaKeyStore::verifyDigest(const XString& password, const DataBuffer& file, unsigned int end,
                                   LogBase& log) const {
    // The subtraction is unsigned, so end must not lie beyond the data. A store without entries
    // has 12 header bytes and 20 digest bytes: 32 - 12 = 20, so its digest is found.
    const bool hasDigest = file.getSize() - end >= kDigestSize;
    // Only with m_verifyKeyedDigest off may a missing digest or an empty password pass. A digest
    // together with a password is checked even then, and with the setting on an empty password is
    // hashed like any other.
    if (!m_verifyKeyedDigest && (!hasDigest || password.isEmpty())) {
        log.LogInfo(hasDigest ? "Warning: No keyed digest verification performed because the password is empty and the "
                                "application explicitly allows it."
                              : "Warning: No keyed digest verification performed.");
        return true;
    }
    if (!hasDigest)
        return failWith(log, "Requires keyed digest verification, but no digest found at the end of the keystore.");
    Digest digest;
    const bool verified = keyedDigest(password, file, end, digest) &&
                          equalInConstantTime(digest.bytes, file.getData2() + end, kDigestSize);
    if (!verified)
        failWith(log, "keyed digest verification failed.",
                 "keyed digest verification failed: the password is wrong, or the file was changed.");
    log.LogDataBool("keyedDigestVerified", verified);
    return verified;
}

bool ClsJavaKeyStore::LoadFile(const XString& password, const XString& path) {
    MethodCall call(*this, "LoadFile");
    m_log.LogDataX("path", path);
    // Done before the file is read, so that an unreadable file leaves an empty store and not the
    // previous entries.
    removeAllEntries();
    DataBuffer file;
    return call.endsFile(path, file.loadFileX(path, m_log) && loadJksBinary(password, file, m_log));
}

bool ClsJavaKeyStore::LoadBinary(const XString& password, const DataBuffer& data) {
    MethodCall call(*this, "LoadBinary");
    m_log.LogDataUint32("dataLen", data.getSize());
    return call.ends(loadJksBinary(password, data, m_log));
}

bool ClsJavaKeyStore::LoadBd(const XString& password, ClsBinData& data) {
    MethodCall call(*this, "LoadBd");
    m_log.LogDataUint32("dataLen", data.m_data.getSize());
    return call.ends(loadJksBinary(password, data.m_data, m_log));
}

bool ClsJavaKeyStore::LoadEncoded(const XString& password, const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "LoadEncoded");
    m_log.LogDataUint32("encodedStrLen", encoded.getSizeUtf8());
    m_log.LogDataX("encoding", encoding);
    removeAllEntries();
    DataBuffer file;
    if (!file.appendEncoded(encoded.getUtf8(), encoding.getUtf8(), m_log))
        return call.ends(failWith(m_log, "Invalid encoded data."));
    return call.ends(loadJksBinary(password, file, m_log));
}
