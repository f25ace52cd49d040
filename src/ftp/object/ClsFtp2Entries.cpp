// Listings, and questions about their entries.

#include <cstring>

#include "core/log/LogNull.h"
#include "core/time/_zvDateParser.h"
#include "ftp/object/ClsFtp2Call.h"
#include "objects/ClsDateTime.h"

static int narrowed(int64_t size, LogBase& log) {
    if (size <= INT32_MAX) return static_cast<int>(size);
    log.LogError(size > UINT32_MAX ? "Size to large for 32-bits" : "Size to large for 32-bits.");
    return -1;
}

// ---- Whole listings ----

bool ClsFtp2::GetXmlDirListing(const XString& pattern, XString& out, ProgressEvent* event) {
    Call call(*this, "GetXmlDirListing", event);
    StringBuffer xml;
    return call.finish(call.mayRun() && m_ftp.getDirectoryAsXml(pattern.getUtf8(), xml, call.io), xml, out);
}

bool ClsFtp2::GetTextDirListing(const XString& pattern, XString& out, ProgressEvent* event) {
    Call call(*this, "GetTextDirListing", event);
    StringBuffer text;
    return call.finish(call.mayRun() && m_ftp.getDirectoryAsTextUtf8(pattern.getUtf8(), text, call.io), text, out);
}

bool ClsFtp2::NlstXml(const XString& pattern, XString& out, ProgressEvent* event) {
    Call call(*this, "NlstXml", event);
    StringBuffer xml;
    return call.finish(call.mayRun() && m_ftp.nlstXml(pattern.getUtf8(), xml, call.io), xml, out);
}

void ClsFtp2::TestParse(const char* listing) {
    Call call(*this, "TestParse");
    if (call.mayRun()) m_ftp.testParse(listing, call.log);
}

// ---- Entries ----

bool ClsFtp2::checkDirCache(Call& call, bool behindMove, const char* failure) {
    if (m_ftp.m_dirCacheFresh && !(m_asyncInProgress && m_asyncMayList)) return true;
    if (!call.mayRun()) return false;
    const bool ok = behindMove ? m_ftp.fetchBehindMove(call.io) : m_ftp.checkDirCache(call.io);
    return ok || failWith(call.log, failure);
}

int ClsFtp2::get_NumFilesAndDirs() {
    using Timeout = Temporarily<int, std::atomic<int>>;
    const auto brief = [](int ms) { return ms == 0 || ms > 5000 ? 5000 : ms; };
    CritSecExitor lock(this);
    if (m_asyncInProgress) return !m_asyncMayList && m_ftp.m_dirCacheFresh ? m_ftp.m_listing.size() : -1;
    LogNull quiet(m_log);
    SocketParams params(nullptr);
    const Timeout idle(m_ftp.m_idleTimeoutMs, brief(m_ftp.m_idleTimeoutMs));
    const Timeout read(m_ftp.m_receiveTimeoutMs, brief(m_ftp.m_receiveTimeoutMs));
    m_ftp.renewForCount(quiet);
    return m_ftp.isConnected(quiet) && m_ftp.checkDirCache({*this, params, quiet}) ? m_ftp.m_listing.size() : -1;
}

int ClsFtp2::GetDirCount(ProgressEvent* event) {
    Call call(*this, "GetDirCount", event);
    if (!m_asyncInProgress) m_ftp.renewForCount(call.log);
    const bool isListed = checkDirCache(call, false, "Failed to get and cache directory listing...");
    const int count = isListed ? m_ftp.m_listing.size() : -1;
    call.log.LogDataLong("N", count);
    call.finish(count >= 0);
    return count;
}

bool ClsFtp2::checkEntry(Call& call, int index, bool isName) {
    const bool hasMoved = !m_asyncInProgress && m_ftp.renewForEntry(index, isName, call.log);
    const bool isListed = checkDirCache(call, hasMoved);
    if (isListed) m_ftp.noteAsked(index);
    return isListed;
}

bool ClsFtp2::getEntryText(const char* method, int index, FtpListing::Field field, XString& out, ProgressEvent* event) {
    Call call(*this, method, event);
    const bool isListed = checkEntry(call, index, field == FtpListing::kName);
    const char* const text = isListed ? m_ftp.m_listing.text(index, field) : nullptr;
    if (isListed && !text) notFoundAt(call.log, "entry", index);
    return call.finish(text != nullptr, text, out);
}

bool ClsFtp2::GetFilename(int index, XString& out, ProgressEvent* event) {
    return getEntryText("GetFilename", index, FtpListing::kName, out, event);
}

bool ClsFtp2::GetPermType(int index, XString& out, ProgressEvent* event) {
    return getEntryText("GetPermType", index, FtpListing::kPermType, out, event);
}

bool ClsFtp2::GetPermissions(int index, XString& out, ProgressEvent* event) {
    return getEntryText("GetPermissions", index, FtpListing::kPermissions, out, event);
}

bool ClsFtp2::GetOwner(int index, XString& out, ProgressEvent* event) {
    return getEntryText("GetOwner", index, FtpListing::kOwner, out, event);
}

bool ClsFtp2::GetGroup(int index, XString& out, ProgressEvent* event) {
    return getEntryText("GetGroup", index, FtpListing::kGroup, out, event);
}

bool ClsFtp2::GetIsDirectory(int index, ProgressEvent* event) {
    Call call(*this, "GetIsDirectory", event);
    const FtpListing& listing = m_ftp.m_listing;
    if (!checkEntry(call, index) || !listing.entry(index)) return false;
    if (!listing.entry(index)->typeKnown && !(call.mayRun() && m_ftp.settleType(index, call.io))) return false;
    return listing.entry(index) && listing.entry(index)->isDirectory;
}

bool ClsFtp2::GetIsSymbolicLink(int index, ProgressEvent* event) {
    Call call(*this, "GetIsSymbolicLink", event);
    return checkEntry(call, index) && m_ftp.m_listing.entry(index) && m_ftp.m_listing.entry(index)->isSymlink;
}

// ---- Sizes ----

static int64_t sizeOf(const FtpEntry* entry) { return entry ? entry->size : 0; }

int64_t ClsFtp2::getSize64(Call& call, int index) {
    return checkEntry(call, index) ? sizeOf(m_ftp.m_listing.entry(index)) : -1;
}

int ClsFtp2::GetSize(int index, ProgressEvent* event) {
    Call call(*this, "GetSize", event);
    return narrowed(getSize64(call, index), call.log);
}

int64_t ClsFtp2::GetSize64(int index, ProgressEvent* event) {
    Call call(*this, "GetSize64", event);
    return getSize64(call, index);
}

bool ClsFtp2::GetSizeStr(int index, XString& out, ProgressEvent* event) {
    Call call(*this, "GetSizeStr", event);
    out.clear();
    return checkEntry(call, index) && out.appendInt64(sizeOf(m_ftp.m_listing.entry(index)));
}

int64_t ClsFtp2::getSize64ByName(const char* name, const FtpIo& io) {
    LogContextExitor context(io.log, "getSize64ByName");
    FtpListing& listing = m_ftp.m_listing;
    const bool hasChanged = m_ftp.hasChanged(name) || (m_ftp.hasRenamed() && m_ftp.m_supportsSize);
    const int index = m_ftp.m_dirCacheFresh && !hasChanged ? listing.dirHashLookup(name) : -1;
    const FtpEntry* entry = listing.entry(index);
    // A list of names has no sizes, and one that is written a little otherwise may be that of another file.
    const bool isSure =
        entry && entry->isSizeSure && listing.m_format != FtpListing::kNlst && strcmp(listing.name(index), name) == 0;
    if (entry && (isSure || !m_ftp.m_supportsSize)) return entry->size;
    if (m_ftp.m_supportsSize) return m_ftp.sizeCmd(name, io);

    if (!m_ftp.fetchDirListing("*", io)) io.log.LogError("Failed to get directory contents");
    if (!m_ftp.m_listPattern.equals("*")) m_ftp.m_dirCacheFresh = false;
    entry = listing.entry(listing.dirHashLookup(name));
    return entry ? entry->size : -1;
}

int64_t ClsFtp2::getSizeByName(Call& call, const XString& name) {
    call.log.LogDataX("fileName", name);
    int64_t size = -1;
    if (!m_asyncInProgress) {
        size = getSize64ByName(name.getUtf8(), call.io);
    } else if (checkDirCache(call)) {
        const FtpEntry* const entry = m_ftp.m_listing.entry(m_ftp.m_listing.dirHashLookup(name.getUtf8()));
        if (entry) size = entry->size;
    }
    call.log.LogDataInt64("sizeInBytes", size);
    return size;
}

int ClsFtp2::GetSizeByName(const XString& name, ProgressEvent* event) {
    Call call(*this, "GetSizeByName", event);
    const int size = narrowed(getSizeByName(call, name), call.log);
    call.finish(size >= 0);
    return size;
}

int64_t ClsFtp2::GetSizeByName64(const XString& name, ProgressEvent* event) {
    Call call(*this, "GetSizeByName64", event);
    const int64_t size = getSizeByName(call, name);
    call.finish(size >= 0);
    return size;
}

bool ClsFtp2::GetSizeStrByName(const XString& name, XString& out, ProgressEvent* event) {
    Call call(*this, "GetSizeStrByName", event);
    const int64_t size = getSizeByName(call, name);
    out.clear();
    return call.finish(size >= 0 && out.appendInt64(size));
}

// ---- Times ----

bool ClsFtp2::getTime(const TimeQuery& query, ZelvaneFileTime& out, const char* failure) {
    Call call(*this, query.method, query.event);
    if (query.name)
        call.log.LogDataX("fileName", *query.name);
    else
        call.log.LogDataLong("index", query.index);
    const bool mayAsk = query.name && query.kind == kModified && !m_asyncInProgress && m_ftp.m_supportsMdtm;
    ZelvaneSysTime utc;
    if (mayAsk && m_ftp.getMdtm(query.name->getUtf8(), utc, call.io)) {
        utc.toFileTime_gmt(out);
        return call.finish(true);
    }
    if (query.name && !m_asyncInProgress && m_ftp.hasChanged(query.name->getUtf8())) m_ftp.m_dirCacheFresh = false;
    if (!(query.name ? checkDirCache(call) : checkEntry(call, query.index))) return call.finish(false);
    FtpListing& listing = m_ftp.m_listing;
    const int index = query.name ? listing.dirHashLookup(query.name->getUtf8()) : query.index;
    const FtpEntry* const entry = listing.entry(index);
    if (!entry) {
        if (query.name)
            notFound(call.log, "entry", query.name->getUtf8());
        else
            notFoundAt(call.log, "entry", query.index);
        if (failure) call.log.LogError(failure);
        return call.finish(false);
    }
    out = query.kind == kCreated ? entry->created : entry->lastModified;
    return call.finish(true);
}

bool ClsFtp2::getTime(const TimeQuery& query, ZelvaneSysTime& out) {
    const char* failure = nullptr;
    if (query.kind == kModified)
        failure = query.name ? "Failed to get directory information (13)" : "Failed to get directory information (14)";
    if (query.kind == kCreated)
        failure = query.name ? "Failed to get directory information (11)" : "Failed to get directory information (9)";
    ZelvaneFileTime time;
    if (!getTime(query, time, failure)) return false;
    time.toSystemTime_gmt(out);
    _zvDateParser::checkFixSystemTime(out);
    out.toLocalSysTime();
    return true;
}

bool ClsFtp2::getTime(const TimeQuery& query, XString& out) {
    ZelvaneSysTime time;
    const bool ok = getTime(query, time);
    out.clear();
    if (ok) time.getRfc822StringX(out);
    return ok;
}

ClsDateTime* ClsFtp2::getDt(const TimeQuery& query) {
    ZelvaneSysTime time;
    ClsDateTime* const result = getTime(query, time) ? ClsDateTime::createNewCls() : nullptr;
    if (result) result->getZelvaneSysTime()->copyFrom(time);
    return result;
}

bool ClsFtp2::GetLastModifiedTime(int index, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetLastModifiedTime", event, kModified, index}, out);
}

bool ClsFtp2::GetLastModifiedTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetLastModifiedTimeByName", event, kModified, -1, &name}, out);
}

bool ClsFtp2::GetLastModifiedFTime(int index, ZelvaneFileTime& out, ProgressEvent* event) {
    return getTime({"GetLastModifiedFTime", event, kModified, index}, out);
}

bool ClsFtp2::GetLastModifiedTimeStr(int index, XString& out, ProgressEvent* event) {
    return getTime({"GetLastModifiedTimeStr", event, kModified, index}, out);
}

bool ClsFtp2::GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* event) {
    return getTime({"GetLastModifiedTimeByNameStr", event, kModified, -1, &name}, out);
}

ClsDateTime* ClsFtp2::GetLastModDt(int index, ProgressEvent* event) {
    return getDt({"GetLastModDt", event, kModified, index});
}

ClsDateTime* ClsFtp2::GetLastModDtByName(const XString& name, ProgressEvent* event) {
    return getDt({"GetLastModDtByName", event, kModified, -1, &name});
}

bool ClsFtp2::GetLastAccessTime(int index, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetLastAccessTime", event, kAccessed, index}, out);
}

bool ClsFtp2::GetLastAccessTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetLastAccessTimeByName", event, kAccessed, -1, &name}, out);
}

bool ClsFtp2::GetLastAccessFTime(int index, ZelvaneFileTime& out, ProgressEvent* event) {
    return getTime({"GetLastAccessFTime", event, kAccessed, index}, out);
}

bool ClsFtp2::GetLastAccessTimeStr(int index, XString& out, ProgressEvent* event) {
    return getTime({"GetLastAccessTimeStr", event, kAccessed, index}, out);
}

bool ClsFtp2::GetLastAccessTimeByNameStr(const XString& name, XString& out, ProgressEvent* event) {
    return getTime({"GetLastAccessTimeByNameStr", event, kAccessed, -1, &name}, out);
}

ClsDateTime* ClsFtp2::GetLastAccessDt(int index, ProgressEvent* event) {
    return getDt({"GetLastAccessDt", event, kAccessed, index});
}

ClsDateTime* ClsFtp2::GetLastAccessDtByName(const XString& name, ProgressEvent* event) {
    return getDt({"GetLastAccessDtByName", event, kAccessed, -1, &name});
}

bool ClsFtp2::GetCreateTime(int index, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetCreateTime", event, kCreated, index}, out);
}

bool ClsFtp2::GetCreateTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event) {
    return getTime({"GetCreateTimeByName", event, kCreated, -1, &name}, out);
}

bool ClsFtp2::GetCreateFTime(int index, ZelvaneFileTime& out, ProgressEvent* event) {
    return getTime({"GetCreateFTime", event, kCreated, index}, out, "Failed to get directory information (7)");
}

bool ClsFtp2::GetCreateTimeStr(int index, XString& out, ProgressEvent* event) {
    return getTime({"GetCreateTimeStr", event, kCreated, index}, out);
}

bool ClsFtp2::GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* event) {
    return getTime({"GetCreateTimeByNameStr", event, kCreated, -1, &name}, out);
}

ClsDateTime* ClsFtp2::GetCreateDt(int index, ProgressEvent* event) {
    return getDt({"GetCreateDt", event, kCreated, index});
}

ClsDateTime* ClsFtp2::GetCreateDtByName(const XString& name, ProgressEvent* event) {
    return getDt({"GetCreateDtByName", event, kCreated, -1, &name});
}
