/*
 * Keeps cached content in files, one for each key, with a small header in front that holds the
 * expiry and the ETag. The MD5 digest of the key picks the root, the subdirectories and the file
 * name, so an entry is found again only with the same roots and the same level. Fetching fills the
 * m_last members, from which the get_Last methods answer until the next fetch; an expired entry is
 * still delivered, and get_LastHitExpired tells. Other methods read or overwrite only the header,
 * or walk the directories to delete entries. Saving, fetching and updating stop working once
 * cleanupMemory has ended a use.
 */
#include "objects/files/ClsCache.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <new>

#include "core/base/MethodCall.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/strings/chars/CStrings.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneFileTime.h"
#include "crypto/hash/_zvMd5.h"
#include "objects/ClsDateTime.h"
#include "objects/files/_zvFileList.h"

ClsCache* ClsCache::createNewCls() { return new (std::nothrow) ClsCache; }

// ---- The end of all caches ----

namespace {

enum CacheUse { kUnused, kInUse, kFinalized };
// Shared by all caches of the process. It moves from kUnused to kInUse with the first save, fetch
// or update, and to kFinalized in cleanupMemory; nothing moves it back.
std::atomic<int> s_use{kUnused};

bool startUse(LogBase& log) {
    int before = kUnused;
    // A failed exchange puts the current state into before, so a use that is already running is
    // told from one that has ended.
    if (s_use.compare_exchange_strong(before, kInUse) || before == kInUse) return true;
    log.LogError("Cannot lock cache file -- already finalized.");
    log.logCommonError(1);
    return false;
}

}  // namespace

void ClsCache::cleanupMemory() {
    int before = kInUse;
    // Only a use that has begun can be ended. If no cache was used, the state stays kUnused and a
    // later save or fetch can still start.
    s_use.compare_exchange_strong(before, kFinalized);
}

// ---- The file of an entry: a header, then the content. Numbers are little-endian ----

namespace {

// Offsets from the start of the file. They are not aligned, the expiry being at 10, so the fields
// are written and read as bytes and not through a struct.
enum HeaderOffset : unsigned int {
    kContentStart = 0,  // 32 bits: the size of the header
    kVersion = 4,       // 16 bits
    kMarkers = 6,       // two bytes, in either order
    kReserved = 8,      // 16 bits
    kExpiry = 10,       // an OLE date as a double, in local time; 0: never
    kEtagSize = 18,     // 16 bits
    kEtag = 20          // ends with a zero byte
};
constexpr unsigned char kMarker1 = 0x9A, kMarker2 = 0xFE;
// The limit for the header with all its parts. It leaves 8000 - 20 - 1 = 7979 bytes for an ETag,
// which also fits the 16 bits of its size.
constexpr unsigned int kMaxHeader = 8000;

// The fields are simply appended, so their order and widths have to agree with HeaderOffset.
void writeHeader(double expiry, const char* etag, unsigned int etagSize, DataBuffer& out) {
    // Also the place where the content begins. An ETag of 5 bytes gives 20 + 5 + 1 = 26.
    out.appendUint32_le(kEtag + etagSize + 1);
    out.appendUint16_le(1);
    out.appendChar2(kMarker1, kMarker2);
    out.appendUint16_le(0);
    out.appendDouble_le(expiry);
    out.appendUint16_le(etagSize);
    out.append(etag, etagSize);
    out.appendChar(0);
}

// A header as it was loaded, without its size.
constexpr unsigned int inLoaded(HeaderOffset offset) { return offset - kVersion; }

// Tells a cache file from any other. Callers ask this before they believe the expiry or the ETag.
bool hasMarkers(const DataBuffer& header) {
    const unsigned char a = header.byteAt(inLoaded(kMarkers)), b = header.byteAt(inLoaded(kMarkers) + 1);
    return (a == kMarker1 && b == kMarker2) || (a == kMarker2 && b == kMarker1);
}

// The stored bytes are little-endian, and the first argument says whether this machine's order is
// the same.
bool readExpiry(const DataBuffer& header, double& out) {
    return header.getLittleEndian40(LogBase::m_isLittleEndian, inLoaded(kExpiry), sizeof out, &out);
}

bool readEtag(const DataBuffer& header, StringBuffer& out) {
    // In the loaded header the size is at 14. Reading it moves pos on to 16, where the ETag
    // starts.
    unsigned int pos = inLoaded(kEtagSize);
    unsigned short size;
    out.clear();
    return header.parseUint16(pos, true, size) && header.parseString(pos, size, out);
}

// Logs the path and the header bytes, then fails. The number in the message tells which caller
// refused the file: 1 for fetching, 2 for the ETag, 3 for the expiry.
bool notValid(const char* message, const XString& path, const DataBuffer& header, LogBase& log) {
    log.LogDataX("cacheFilePath", path);
    log.LogDataHexDb("cacheFileHeader", header);
    return failWith(log, message);
}

double toExpiry(const ZelvaneSysTime& time) {
    // A time without a year stands for no expiry, and becomes the 0 that means never in the
    // header.
    if (time.m_year == 0) return 0;
    ZelvaneSysTime local;
    local.copyFrom(time);
    return _zvDateParser::SystemTimeToVariant(local);
}

bool isOver(double expiry) {
    ZelvaneSysTime now;
    now.getCurrentLocal();
    // OLE dates count days, with the time of day as the fraction, so two of them compare as plain
    // numbers. An entry is over from the very moment of its expiry; 0 never is.
    return expiry != 0 && toExpiry(now) >= expiry;
}

// Holds the date object's lock only while copying, so no file is read or written under it.
void copyTime(ClsDateTime& from, ZelvaneSysTime& to) {
    CritSecExitor lock(&from);
    to.copyFrom(*from.getZelvaneSysTime());
}

}  // namespace

// ---- Directories ----

int ClsCache::get_Level() const {
    CritSecExitor lock(this);
    return m_level;
}

void ClsCache::put_Level(int level) {
    CritSecExitor lock(this);
    // Other numbers are brought into range rather than refused: 5 becomes 2. Files that were saved
    // under another level stay where they are and are no longer found.
    m_level = std::clamp(level, 0, 2);
}

void ClsCache::AddRoot(const XString& dir) {
    MethodCall call(*this, "AddRoot");
    if (dir.isEmpty()) return;  // never the system's root
    StringBuffer root(dir.getUtf8());
    // With one kind of separator, the same directory written in two ways is recognized as one
    // root.
    if (kIsWindows) root.replaceCharAnsi('/', kNativeSeparator);
    // Each root ends with a separator, so getFilenameUtf8 can append to it directly.
    if (root.lastChar() != kNativeSeparator) root.appendChar(kNativeSeparator);
    // The number of roots takes part in the choice of a root, so a repeated directory is left out.
    // Adding a new one sends many keys elsewhere: a first digest byte of 5 picks root 1 of two,
    // but root 2 of three.
    if (!m_roots.containsString(root.getString(), true)) m_roots.appendString(root.getString());
}

void ClsCache::ClearRoots() {
    CritSecExitor lock(this);
    // Only the list is emptied. The files stay, and without a root no key has a file name.
    m_roots.removeAllSbs();
}

int ClsCache::get_NumRoots() const {
    CritSecExitor lock(this);
    return m_roots.getSize();
}

bool ClsCache::GetRoot(int index, XString& out) {
    MethodCall call(*this, "GetRoot");
    out.clear();
    if (m_roots.getStringX(index, out)) return true;
    notFoundAt(m_log, "directory", index);
    m_log.LogError("Failed to get root at index");
    m_log.LogDataLong("index", index);
    return false;
}

// Works out the path without looking at the disk. Callers that hold the lock already take it again
// here, so the critical section has to let the same thread in twice.
bool ClsCache::getFilenameUtf8(const char* key, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    if (m_roots.getSize() == 0)
        return failWith(log, "No cache roots have been set.  Need to call AddRoot at least once.");
    unsigned char digest[16];
    _zvMd5::digestString(StringBuffer(key), digest);
    // The first digest byte picks the root, and the next ones name the subdirectories. With two
    // roots, level 1 and a digest that begins with 05 10, the path is root 1, directory 16 and a
    // file name that begins with 0510.
    StringBuffer path(m_roots.strAt(digest[0] % m_roots.getSize()));
    for (int level = 1; level <= m_level; ++level) {
        // The directory names are decimal, from 0 to 255, unlike the hexadecimal file name.
        path.append(static_cast<int>(digest[level]));
        path.appendChar(kNativeSeparator);
    }
    DataBuffer::toHexString2(digest, sizeof digest, false, path);
    path.append(".dat");
    return out.takeFromUtf8Sb(path);
}

bool ClsCache::GetFilename(const XString& key, XString& out) {
    MethodCall call(*this, "GetFilename");
    return getFilenameUtf8(key.getUtf8(), out, m_log);
}

// ---- Saving ----

bool ClsCache::saveToCache(const XString& key, const ZelvaneSysTime& expiry, const char* etag, const void* data,
                           unsigned int n, LogBase& log) {
    // Held until the file is written, so threads that share this object save one after another.
    CritSecExitor lock(this);
    XString path;
    StringBuffer dir;
    if (!getFilenameUtf8(key.getUtf8(), path, log)) return false;
    const auto etagSize = static_cast<unsigned int>(strlen(etag));
    // Checked before anything is created on disk. A longer header would be over the limit that the
    // loading methods pass.
    if (etagSize > kMaxHeader - kEtag - 1) {
        log.LogError("The ETag is too long.");
        log.LogDataUint32("etagSize", etagSize);
        return false;
    }
    // The subdirectories for the level may not exist yet, so they are made before the file is
    // written.
    if (!DirAutoCreate::ensureFileUtf8(path.getUtf8(), dir, log) || !startUse(log)) return false;
    DataBuffer header;
    writeHeader(toExpiry(expiry), etag, etagSize, header);
    // Header and content are handed over separately, so the content needn't be copied behind the
    // header here.
    return FileSys::writeFileWithHeaderX(path, reinterpret_cast<const char*>(header.getData2()), header.getSize(),
                                         static_cast<const char*>(data), n, &log);
}

bool ClsCache::saveToCache2(const XString& key, const ZelvaneSysTime& expiry, const XString& etag,
                            const DataBuffer& data, LogBase& log) {
    LogContextExitor context(log, "saveToCache");
    return saveToCache(key, expiry, etag.getUtf8(), data.getData2(), data.getSize(), log);
}

// An empty time is passed as the expiry. This relies on a default ZelvaneSysTime having the year
// 0, which toExpiry turns into never.
bool ClsCache::saveToCacheNoExpire2(const XString& key, const DataBuffer& data, LogBase& log) {
    return saveToCache(key, ZelvaneSysTime(), "", data.getData2(), data.getSize(), log);
}

bool ClsCache::saveToCacheNoExpireSb(const XString& key, const StringBuffer& text, LogBase& log) {
    return saveToCache(key, ZelvaneSysTime(), "", text.getString(), text.getSize(), log);
}

bool ClsCache::SaveToCache(const XString& key, const ZelvaneSysTime& expiry, const XString& etag,
                           const DataBuffer& data) {
    MethodCall call(*this, "SaveToCache");
    return saveToCache(key, expiry, etag.getUtf8(), data.getData2(), data.getSize(), m_log);
}

bool ClsCache::SaveToCacheDt(const XString& key, ClsDateTime& expiry, const XString& etag, const DataBuffer& data) {
    MethodCall call(*this, "SaveToCacheDt");
    ZelvaneSysTime time;
    copyTime(expiry, time);
    return saveToCache(key, time, etag.getUtf8(), data.getData2(), data.getSize(), m_log);
}

bool ClsCache::SaveToCacheStr(const XString& key, const XString& expiry, const XString& etag, const DataBuffer& data) {
    MethodCall call(*this, "SaveToCacheStr");
    ZelvaneSysTime time;
    // The date is parsed first, so a text that isn't a date saves nothing and leaves an existing
    // entry as it is.
    return call.ends(time.setFromRfc822String(expiry.getUtf8(), m_log) &&
                     saveToCache(key, time, etag.getUtf8(), data.getData2(), data.getSize(), m_log));
}

bool ClsCache::SaveToCacheNoExpire(const XString& key, const XString& etag, const DataBuffer& data) {
    MethodCall call(*this, "SaveToCacheNoExpire");
    return saveToCache(key, ZelvaneSysTime(), etag.getUtf8(), data.getData2(), data.getSize(), m_log);
}

// Text is cached as its UTF-8 bytes, in the same kind of file as binary data, so FetchFromCache
// can read it too.
bool ClsCache::saveText(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const XString& text) {
    return saveToCache(key, expiry, etag.getUtf8(), text.getUtf8(), text.getSizeUtf8(), m_log);
}

bool ClsCache::SaveText(const XString& key, const ZelvaneSysTime& expiry, const XString& etag, const XString& text) {
    MethodCall call(*this, "SaveText");
    return saveText(key, expiry, etag, text);
}

bool ClsCache::SaveTextDt(const XString& key, ClsDateTime& expiry, const XString& etag, const XString& text) {
    MethodCall call(*this, "SaveTextDt");
    ZelvaneSysTime time;
    copyTime(expiry, time);
    return saveText(key, time, etag, text);
}

bool ClsCache::SaveTextStr(const XString& key, const XString& expiry, const XString& etag, const XString& text) {
    MethodCall call(*this, "SaveTextStr");
    ZelvaneSysTime time;
    return call.ends(time.setFromRfc822String(expiry.getUtf8(), m_log) && saveText(key, time, etag, text));
}

bool ClsCache::SaveTextNoExpire(const XString& key, const XString& etag, const XString& text) {
    MethodCall call(*this, "SaveTextNoExpire");
    return saveText(key, ZelvaneSysTime(), etag, text);
}

// ---- Fetching ----

bool ClsCache::fetchFromCache(const XString& key, DataBuffer& out, LogBase& log) {
    // Loads content and header in one go. An expired entry counts as a hit as well; whether it can
    // still be used is for the caller to ask with get_LastHitExpired.
    CritSecExitor lock(this);
    out.clear();
    XString path;
    if (!getFilenameUtf8(key.getUtf8(), path, log) || !startUse(log)) return false;
    // Cleared before loading, so that after a miss the get_Last methods don't answer with the
    // entry before it.
    m_fetched = false;
    m_lastKey.clear();
    m_lastEtag.clear();
    m_lastExpiry = 0;

    // Most misses are entries that nobody has saved, which is no error; any other failure is met again for the log.
    DataBuffer header;
    auto load = [&](LogBase* to) { return out.loadFileWithHeaderUtf8(path.getUtf8(), header, kMaxHeader, to); };
    if (!load(nullptr)) {
        // No file means a plain miss, which returns false without a word in the log.
        if (!FileSys::fileExistsUtf8(path.getUtf8(), nullptr, nullptr)) return false;
        // The second attempt is there to log the reason. If it succeeds, the fetch goes on as if
        // the first one had.
        if (!load(&log)) return failWith(log, "Failed to load cache file");
    }
    // The markers are tested first, since the other fields mean nothing in a foreign file.
    if (!hasMarkers(header) || !readExpiry(header, m_lastExpiry) || !readEtag(header, m_lastEtag)) {
        // The content has been loaded and the expiry perhaps read by now, so both are taken back
        // before failing.
        out.clear();
        m_lastExpiry = 0;
        return notValid("Not a valid cache file. (1)", path, header, log);
    }
    m_lastKey.setString(key.getUtf8());
    // Set last, so it is true only when content, expiry and ETag all belong to this key.
    m_fetched = true;
    return true;
}

static constexpr char kNotCached[] = "Nothing is cached for this key.";

bool ClsCache::FetchFromCache(const XString& key, DataBuffer& out) {
    MethodCall call(*this, "FetchFromCache");
    // fetchFromCache says nothing about a plain miss, so the message for the caller is added here.
    // After any other failure it follows the reason.
    return fetchFromCache(key, out, m_log) || failWith(m_log, kNotCached);
}

bool ClsCache::fetchText(const XString& key, XString& out, LogBase& log) {
    DataBuffer bytes;
    out.clear();
    if (!fetchFromCache(key, bytes, log)) return false;
    // Text ends at the first zero byte: an entry with the bytes "ab\0cd" gives ab.
    if (const unsigned char* zero = bytes.findByte(0)) bytes.resize(static_cast<unsigned int>(zero - bytes.getData2()));
    return out.takeFromUtf8Db(bytes);
}

bool ClsCache::FetchText(const XString& key, XString& out) {
    MethodCall call(*this, "FetchText");
    return fetchText(key, out, m_log) || failWith(m_log, kNotCached);
}

bool ClsCache::get_LastKeyFetched(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_lastKey);
    // A fetch empties the key before it loads, so after a miss the answer is false.
    return !out.isEmpty();
}

bool ClsCache::get_LastEtagFetchedSb(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.setString(m_lastEtag);
    // The answer tells whether the last fetch was a hit, not whether it had an ETag. After a hit,
    // true with an empty text means that the entry has none.
    return m_fetched;
}

bool ClsCache::get_LastEtagFetched(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_lastEtag);
    return m_fetched;
}

bool ClsCache::get_LastExpirationFetched(ZelvaneSysTime& out) const {
    CritSecExitor lock(this);
    out.clear();
    // As an OLE date, 0 would be 30 December 1899. So an entry without an expiry leaves the time
    // cleared, and the result is still true.
    if (m_lastExpiry != 0) _zvDateParser::VariantToSystemTime(m_lastExpiry, out);
    return m_fetched;
}

bool ClsCache::get_LastExpirationFetchedStr(XString& out) const {
    ZelvaneSysTime time;
    const bool fetched = get_LastExpirationFetched(time);
    out.clear();
    time.getRfc822StringX(out);
    return fetched;
}

bool ClsCache::get_LastHitExpired() const {
    CritSecExitor lock(this);
    // Compares with the clock at each call, so the same hit can be fresh now and expired later.
    // After a miss the answer is false.
    return m_fetched && isOver(m_lastExpiry);
}

// ---- One entry ----

bool ClsCache::isCachedUtf8(const char* key) const {
    // Being cached means only that the file exists; neither the header nor the expiry is looked
    // at. Without roots the answer is false, and the null log keeps that quiet.
    LogNull log;
    XString path;
    return getFilenameUtf8(key, path, log) && FileSys::fileExistsUtf8(path.getUtf8(), nullptr, nullptr);
}

bool ClsCache::IsCached(const XString& key) { return isCachedUtf8(key.getUtf8()); }

// For questions about an entry that don't need its content. It leaves the m_last members alone,
// and unlike fetching it logs a missing file as an error.
bool ClsCache::loadHeader(const XString& key, XString& path, DataBuffer& header, LogBase& log) const {
    if (!getFilenameUtf8(key.getUtf8(), path, log)) return false;
    if (header.loadCacheHeaderUtf8(path.getUtf8(), kMaxHeader, &log)) return true;
    log.LogError("Failed to load cache file header");
    log.LogDataX("filename", path);
    return false;
}

bool ClsCache::GetEtag(const XString& key, XString& out) {
    MethodCall call(*this, "GetEtag");
    out.clear();
    XString path;
    DataBuffer header;
    StringBuffer etag;
    if (!loadHeader(key, path, header, m_log)) return false;
    if (!hasMarkers(header) || !readEtag(header, etag))
        return notValid("Not a valid cache file. (2)", path, header, m_log);
    return out.takeFromUtf8Sb(etag);
}

bool ClsCache::getExpiration(const XString& key, ZelvaneSysTime& out, LogBase& log) const {
    out.clear();
    XString path;
    DataBuffer header;
    double expiry;
    if (!loadHeader(key, path, header, log)) return false;
    if (!hasMarkers(header) || !readExpiry(header, expiry))
        return notValid("Not a valid cache file. (3)", path, header, log);
    _zvDateParser::VariantToSystemTime(expiry, out);
    return true;
}

bool ClsCache::GetExpiration(const XString& key, ZelvaneSysTime& out) {
    MethodCall call(*this, "GetExpiration");
    return call.ends(getExpiration(key, out, m_log));
}

// Returns null when the header can't be read. Otherwise the caller gets a new object.
ClsDateTime* ClsCache::GetExpirationDt(const XString& key) {
    MethodCall call(*this, "GetExpirationDt");
    ZelvaneSysTime time;
    ClsDateTime* result = getExpiration(key, time, m_log) ? ClsDateTime::createNewCls() : nullptr;
    if (result) result->setFromZelvaneSysTime(time);
    return result;
}

bool ClsCache::GetExpirationStr(const XString& key, XString& out) {
    MethodCall call(*this, "GetExpirationStr");
    out.clear();
    ZelvaneSysTime time;
    const bool ok = getExpiration(key, time, m_log);
    if (ok) time.getRfc822StringX(out);
    return call.ends(ok);
}

// Overwrites just the 8 bytes of the expiry. They have a fixed place and size, so the ETag and the
// content needn't be read or moved. Writing also makes the file newer, which counts for
// DeleteOlder. The values of the last fetch stay as they were.
bool ClsCache::updateExpiration(const XString& key, const ZelvaneSysTime& expiry, LogBase& log) {
    CritSecExitor lock(this);
    XString path;
    if (!getFilenameUtf8(key.getUtf8(), path, log) || !startUse(log)) return false;
    DataBuffer bytes;
    bytes.appendDouble_le(toExpiry(expiry));
    int code;
    const char* problem = nullptr;
    // The mode r+ opens a file for writing without emptying it, and fails when there is none, so
    // no entry is created here.
    std::unique_ptr<ZelvaneHandle> file(FileSys::openFileLinux(path, "r+", code, &log));
    if (!file) {
        problem = "Failed to open file";
    } else if (!file->setFilePointerAbsolute(kExpiry, &log)) {
        problem = "Failed to seek to position in cache file.";
    } else if (!file->writeFile64(bytes.getData2(), bytes.getSize(), nullptr, &log) || !file->closeHandle()) {
        problem = "Failed to update cache file.";
    }
    if (!problem) return true;
    log.LogError(problem);
    log.LogDataX("filename", path);
    return false;
}

bool ClsCache::UpdateExpiration(const XString& key, const ZelvaneSysTime& expiry) {
    MethodCall call(*this, "UpdateExpiration");
    return updateExpiration(key, expiry, m_log);
}

bool ClsCache::UpdateExpirationDt(const XString& key, ClsDateTime& expiry) {
    MethodCall call(*this, "UpdateExpirationDt");
    ZelvaneSysTime time;
    copyTime(expiry, time);
    return updateExpiration(key, time, m_log);
}

bool ClsCache::UpdateExpirationStr(const XString& key, const XString& expiry) {
    MethodCall call(*this, "UpdateExpirationStr");
    ZelvaneSysTime time;
    return call.ends(time.setFromRfc822String(expiry.getUtf8(), m_log) && updateExpiration(key, time, m_log));
}

bool ClsCache::DeleteFromCache(const XString& key) {
    MethodCall call(*this, "DeleteFromCache");
    m_log.LogDataX("key", key);
    XString path;
    if (!getFilenameUtf8(key.getUtf8(), path, m_log)) return false;
    // An entry that isn't there counts as deleted. Existence is asked after the attempt, so it
    // doesn't matter if someone else removed the file in the meantime.
    const bool ok = FileSys::deleteFileX(path, nullptr) || !FileSys::fileExistsUtf8(path.getUtf8(), nullptr, nullptr);
    if (!ok) m_log.LogError("Failed to delete file");
    m_log.LogDataX("filename", path);
    return ok;
}

// ---- All entries ----

// Appends the files that lie so many levels below a directory.
static void listLevel(const char* dir, int level, ExtPtrArraySb& out, LogBase& log) {
    // Goes down one directory for each level and collects files only at the bottom. With level 2
    // that is root, directory, directory, files. Files higher up, or saved under another level,
    // are not listed.
    const XString all("*");
    _zvFileList list;
    list.put_AppendFromDirUtf8(dir);
    if (level == 0) {
        list.getFilesInDirectory_3(all, out, log);
        return;
    }
    ExtPtrArraySb dirs;
    dirs.m_ownsObjects = true;
    list.getDirsInDirectory_3(all, dirs, log);
    for (int i = 0; i < dirs.getSize(); ++i) listLevel(dirs.strAt(i), level - 1, out, log);
}

void ClsCache::listFiles(ExtPtrArraySb& out, LogBase& log) const {
    // The array owns the path strings, so they are freed together with it.
    out.m_ownsObjects = true;
    for (int i = 0; i < m_roots.getSize(); ++i) listLevel(m_roots.strAt(i), m_level, out, log);
}

// Goes through a finished list, so no directory is being read while its files vanish. A file that
// can't be deleted is logged and not counted, and the rest still get their turn. Directories stay.
static int deleteThose(const ExtPtrArraySb& files, const std::function<bool(const char*)>& isMeant, LogBase& log) {
    int count = 0;
    for (int i = 0; i < files.getSize(); ++i)
        if (isMeant(files.strAt(i)) && FileSys::deleteFileUtf8(files.strAt(i), &log)) ++count;
    return count;
}

int ClsCache::DeleteAll() {
    MethodCall call(*this, "DeleteAll");
    ExtPtrArraySb files;
    listFiles(files, m_log);
    // Each listed file is meant, whatever its name or content. A root should therefore be a
    // directory that holds nothing but the cache.
    const int count = deleteThose(
        files, [](const char*) { return true; }, m_log);
    m_log.LogDataLong("numFilesDeleted", count);
    return count;
}

int ClsCache::DeleteAllExpired() {
    MethodCall call(*this, "DeleteAllExpired");
    ExtPtrArraySb files;
    listFiles(files, m_log);
    auto hasExpired = [](const char* path) {
        DataBuffer header;
        double expiry;
        // A file whose header can't be loaded or has no markers is kept. Nothing is logged for it,
        // since it is passed over and not an error.
        return header.loadCacheHeaderUtf8(path, kMaxHeader, nullptr) && hasMarkers(header) &&
               readExpiry(header, expiry) && isOver(expiry);
    };
    const int count = deleteThose(files, hasExpired, m_log);
    m_log.LogDataLong("NumFilesDeleted", count);
    return count;
}

// Goes by the time at which the file was last changed, not by the expiry in its header, so entries
// that never expire can be deleted too.
int ClsCache::deleteOlder(const ZelvaneSysTime& time) {
    ExtPtrArraySb files;
    listFiles(files, m_log);
    const long long limit = time.toUnixTime_gmt64();
    auto isOlder = [&](const char* path) {
        ZelvaneFileTime changed;
        // Files changed in the very second of the limit stay, and so do those whose time can't be
        // read.
        return FileSys::GetFileLastModTimeGmt(XString(path), changed, nullptr) && changed.toUnixTime64() < limit;
    };
    const int count = deleteThose(files, isOlder, m_log);
    m_log.LogDataLong("NumFilesDeleted", count);
    return count;
}

int ClsCache::DeleteOlder(const ZelvaneSysTime& time) {
    MethodCall call(*this, "DeleteOlder");
    return deleteOlder(time);
}

int ClsCache::DeleteOlderDt(ClsDateTime& time) {
    MethodCall call(*this, "DeleteOlderDt");
    ZelvaneSysTime limit;
    copyTime(time, limit);
    return deleteOlder(limit);
}

int ClsCache::DeleteOlderStr(const XString& time) {
    MethodCall call(*this, "DeleteOlderStr");
    ZelvaneSysTime limit;
    // A text that isn't a date gives -1, which the caller can tell from 0, when no file was old
    // enough.
    return limit.setFromRfc822String(time.getUtf8(), m_log) ? deleteOlder(limit) : -1;
}
