// Asking for attributes, and changing them.
#include <algorithm>

#include "core/files/zvFileInfo.h"
#include "objects/ClsDateTime.h"
#include "ssh/sftp/ClsSFtpOperation.h"

using Fxp = SFtpChannel;
using Attr = SFtpFileAttr;

// ---- Asking ----

// Any request that may change something empties the cache, and so does a new connection.
bool ClsSFtp::findAttrInCache(const Target& target, Attr& attrs) {
    if (m_cachedAtChange != m_channel.m_numChanges) m_attrCache.clear();
    m_cachedAtChange = m_channel.m_numChanges;
    for (const CachedAttrs& cached : m_attrCache) {
        if (cached.followLinks != target.followLinks || cached.path != target.name.getUtf8()) continue;
        attrs = cached.attrs;
        return true;
    }
    return false;
}

void ClsSFtp::ClearCache() {
    MethodCall call(*this, "ClearCache");
    m_attrCache.clear();
}

static Fxp::Type requestFor(bool isHandle, bool followsLinks) {
    if (isHandle) return Fxp::kFstat;
    return followsLinks ? Fxp::kStat : Fxp::kLstat;
}

// Without a reply the connection stays.
ClsSFtp::Answer ClsSFtp::fetchAttributes(const Target& target, Fetch how, Attr& attrs, SFtpIo io) {
    constexpr size_t kMostCached = 20;
    constexpr unsigned int kAllOfVersion4 = 0xFD, kAllOfLaterOnes = 0x8000FFFD;  // sums of Attr::Flag
    LogContextExitor context(io.log, "fetchAttributes", !io.quiet);
    const bool caches = how == kMayBeCached && m_enableCache && !target.isHandle;
    if (caches && findAttrInCache(target, attrs)) {
        io.info("Using cached file information.");
        return kAnswered;
    }
    io.note(target.isHandle ? "handle" : "filename", target.name);
    const Fxp::Type type = requestFor(target.isHandle, target.followLinks);
    DataBuffer& request = beginRequest(type, target);
    if (m_protocolVersion >= 4) {
        unsigned int wanted = m_protocolVersion == 4 ? kAllOfVersion4 : kAllOfLaterOnes;
        if (how == kSizeOnly) wanted = Attr::kSize;
        SshMessage::pack_uint32(wanted, request);
    }

    Reply reply;
    if (!m_channel.sendRequests(io) || !m_channel.readReply(m_requestId, reply, io)) {
        io.log.LogError("Failed to read response to fetch attributes.");
        return kNoAnswer;
    }
    if (reply.type == Fxp::kStatus && io.quiet) return kRefused;
    if (!isExpected(reply, Fxp::kAttrs, Fxp::fxpMsgName(type) + strlen("SSH_"), io.log))
        return reply.type == Fxp::kStatus ? kRefused : kNoAnswer;
    SshMessage::Reader fields(reply.fields);
    attrs = {};
    if (!attrs.unpackFileAttr(m_protocolVersion, fields, io.log)) {
        io.log.LogError("Failed to unpack ATTRS");
        return kNoAnswer;
    }
    if (caches) m_attrCache.push_back({target.name.getUtf8(), target.followLinks, attrs});
    if (m_attrCache.size() > kMostCached) m_attrCache.pop_front();
    return kAnswered;
}

bool ClsSFtp::query(Operation& call, const Target& target, Attr& attrs) {
    call.log.LogDataBool("followLinks", target.followLinks);
    call.log.LogDataBool("isHandle", target.isHandle);
    return call.isReady() && fetchAttributes(target, kMayBeCached, attrs, call.io()) == kAnswered;
}

int ClsSFtp::FileExists(const XString& path, bool followLinks, ProgressEvent* event) {
    Operation call(*this, "FileExists", event);
    Attr attrs;
    const Answer answer =
        call.isReady() ? fetchAttributes({path, false, followLinks}, kMayBeCached, attrs, call.io()) : kNoAnswer;
    if (call.ends(answer == kAnswered)) return attrs.m_type == Attr::kNoType ? int{Attr::kUnknown} : attrs.m_type;
    // Servers have several codes for a missing file.
    return answer == kRefused && m_channel.m_lastStatus.code != Fxp::kPermissionDenied ? 0 : -1;
}

int64_t ClsSFtp::GetFileSize64(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event) {
    Operation call(*this, "GetFileSize64", event);
    Attr attrs;
    const bool ok = query(call, {pathOrHandle, isHandle, followLinks}, attrs) &&
                    (attrs.hasSize() || failWith(call.log, "SFTP server is not providing the file size upon request."));
    if (ok) call.log.LogDataInt64("fileSize", attrs.m_size);
    return call.ends(ok) ? attrs.m_size : -1;
}

int ClsSFtp::GetFileSize32(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event) {
    const int64_t size = GetFileSize64(pathOrHandle, followLinks, isHandle, event);
    return size > INT32_MAX ? -1 : static_cast<int>(size);
}

bool ClsSFtp::GetFileSizeStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                             ProgressEvent* event) {
    const int64_t size = GetFileSize64(pathOrHandle, followLinks, isHandle, event);
    return emptiedText(out).appendInt64(size) && size >= 0;
}

int ClsSFtp::GetFilePermissions(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event) {
    Operation call(*this, "GetFilePermissions", event);
    Attr attrs;
    const bool ok = query(call, {pathOrHandle, isHandle, followLinks}, attrs);
    return call.ends(ok) ? static_cast<int>(attrs.m_permissions) : -1;
}

bool ClsSFtp::getOwnerOrGroup(const char* method, bool ofGroup, const Target& target, XString& out,
                              ProgressEvent* event) {
    Operation call(*this, method, event);
    out.clear();
    Attr attrs;
    if (!query(call, target, attrs)) return call.ends(false);
    if (m_protocolVersion < 4) return call.ends(out.appendUint32(ofGroup ? attrs.m_gid : attrs.m_uid));
    const std::string& name = ofGroup ? attrs.m_group : attrs.m_owner;
    return call.ends(out.setFromUtf8(name.c_str()));
}

bool ClsSFtp::GetFileOwner(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                           ProgressEvent* event) {
    return getOwnerOrGroup("GetFileOwner", false, {pathOrHandle, isHandle, followLinks}, out, event);
}

bool ClsSFtp::GetFileGroup(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                           ProgressEvent* event) {
    return getOwnerOrGroup("GetFileGroup", true, {pathOrHandle, isHandle, followLinks}, out, event);
}

// ---- Changing ----

static Attr changeOf(unsigned int flags) {
    Attr attrs;
    attrs.m_type = Attr::kUnknown;
    attrs.m_validFlags = flags;
    return attrs;
}

bool ClsSFtp::changeAttributes(const Target& target, const Attr& attrs, const char* requestName, SFtpIo io) {
    io.note(target.isHandle ? "handle" : "filename", target.name);
    attrs.packFileAttr(m_protocolVersion, beginRequest(target.isHandle ? Fxp::kFsetStat : Fxp::kSetStat, target));
    return readStatusResponse(requestName, io);
}

bool ClsSFtp::SetPermissions(const XString& pathOrHandle, bool isHandle, unsigned int permissions,
                             ProgressEvent* event) {
    Operation call(*this, "SetPermissions", event);
    Attr attrs = changeOf(Attr::kPermissions);
    attrs.m_permissions = permissions;
    return call.ends(call.isReady() && changeAttributes({pathOrHandle, isHandle}, attrs, "SetPermissions", call.io()));
}

static bool readId(const XString& text, unsigned int& id) {
    const StringBuffer& digits = text.getUtf8Sb();
    id = digits.uintValue();
    return digits.getSize() > 0 && digits.getSize() <= 10 &&
           strspn(digits.getString(), "0123456789") == digits.getSize() && digits.int64Value() <= UINT32_MAX;
}

bool ClsSFtp::SetOwnerAndGroup(const XString& pathOrHandle, bool isHandle, const XString& owner, const XString& group,
                               ProgressEvent* event) {
    Operation call(*this, "SetOwnerAndGroup", event);
    if (!call.isReady()) return call.ends(false);
    Attr attrs = changeOf(m_protocolVersion >= 4 ? Attr::kOwnerGroup : Attr::kUidGid);
    attrs.m_owner = owner.getUtf8();
    attrs.m_group = group.getUtf8();
    if (m_protocolVersion < 4 && !(readId(owner, attrs.m_uid) && readId(group, attrs.m_gid)))
        return call.ends(failWith(call.log, "Version 3 of the protocol takes owner and group only as numbers."));
    return call.ends(changeAttributes({pathOrHandle, isHandle}, attrs, "SetOwnerAndGroup", call.io()));
}

// An empty path gives an empty block.
bool ClsSFtp::localAttrs(const XString& localPath, Attr& attrs, LogBase& log) const {
    attrs.m_type = Attr::kRegular;
    if (localPath.isEmpty()) return true;
    zvFileInfo info;
    if (!info.loadFileInfoX(localPath, &log)) return false;
    attrs.m_validFlags = Attr::kAccessTime;
    if (m_protocolVersion >= 4) attrs.m_validFlags |= Attr::kCreateTime | Attr::kModifyTime;
    if (m_protocolVersion >= 5) attrs.m_validFlags |= Attr::kSubsecondTimes | Attr::kBits;
    attrs.m_atime.seconds = info.m_lastAccess.toUnixTime64();
    attrs.m_createTime.seconds = info.m_created.toUnixTime64();
    attrs.m_mtime.seconds = info.m_lastModified.toUnixTime64();
    const std::pair<Attr::Bit, bool> bits[] = {{Attr::kReadOnly, info.isReadOnly()},
                                               {Attr::kHidden, info.isHidden()},
                                               {Attr::kArchive, info.isArchive()},
                                               {Attr::kEncrypted, info.isEncrypted()},
                                               {Attr::kCompressed, info.isCompressed()}};
    for (const auto& [bit, isSet] : bits) {
        attrs.m_attribBitsValid |= bit;
        if (isSet) attrs.m_attribBits |= bit;
    }
    return true;
}

bool ClsSFtp::CopyFileAttr(const XString& localPath, const XString& pathOrHandle, bool isHandle, ProgressEvent* event) {
    Operation call(*this, "CopyFileAttr", event);
    call.log.LogDataX("localFilenameOrHandle", localPath);
    Attr attrs;
    if (localPath.isEmpty()) return call.ends(failWith(call.log, "The path of the local file is empty."));
    return call.ends(call.isReady() && localAttrs(localPath, attrs, call.log) &&
                     changeAttributes({pathOrHandle, isHandle}, attrs, "copyFileAttr", call.io()));
}

// ---- Times ----

// In the order of ClsSFtp::WhichTime.
static constexpr struct {
    const char *getter, *setter;
    Attr::WhichTime field;
    Attr::Flag flag;
} kTimes[] = {
    {"GetFileLastModified", "SetLastModifiedTime", &Attr::m_mtime, Attr::kModifyTime},
    {"GetFileLastAccess", "SetLastAccessTime", &Attr::m_atime, Attr::kAccessTime},
    {"GetFileCreateTime", "SetCreateTime", &Attr::m_createTime, Attr::kCreateTime},
};

bool ClsSFtp::getTime(WhichTime which, const Target& target, ZelvaneSysTime& out, ProgressEvent* event) {
    Operation call(*this, kTimes[which].getter, event);
    Attr attrs;
    if (!query(call, target, attrs)) return call.ends(false);
    (attrs.*kTimes[which].field).getSysTimeUTC(out);
    if (!m_utcMode) out.toLocalSysTime();
    call.log.LogSystemTime("dateTime", out);
    return call.ends(true);
}

bool ClsSFtp::getTimeText(WhichTime which, const Target& target, XString& out, ProgressEvent* event) {
    out.clear();
    ZelvaneSysTime time;
    if (!getTime(which, target, time, event)) return false;
    time.getRfc822StringX(out);
    return true;
}

ClsDateTime* ClsSFtp::getTimeObject(WhichTime which, const Target& target, ProgressEvent* event) {
    ClsDateTime* const time = ClsDateTime::createNewCls();
    return keptIf(time && getTime(which, target, *time->getZelvaneSysTime(), event), time);
}

bool ClsSFtp::changeTime(WhichTime which, const Target& target, int64_t seconds, SFtpIo io) {
    Attr attrs = changeOf(kTimes[which].flag);
    (attrs.*kTimes[which].field).seconds = seconds;
    // Version 3 sets these two only together.
    if (m_protocolVersion < 4 && which != kCreated) {
        Attr now;
        if (which == kAccessed && fetchAttributes(target, kFresh, now, io) == kNoAnswer) return false;
        attrs.m_validFlags = Attr::kAccessTime;
        attrs.m_atime.seconds = seconds;
        attrs.m_mtime.seconds = now.m_validFlags & Attr::kAccessTime ? now.m_mtime.seconds : seconds;
    }
    m_channel.m_lastStatus = {};
    if (changeAttributes(target, attrs, kTimes[which].setter, io)) return true;
    // So says a mailbox, which has taken the file and keeps no times.
    const Fxp::Status& status = m_channel.m_lastStatus;
    return which == kModified && status.code == Fxp::kNoSuchFile &&
           status.message.containsSubstring("is not extractable");
}

bool ClsSFtp::setTime(WhichTime which, const Target& target, const ZelvaneSysTime& time, ProgressEvent* event) {
    Operation call(*this, kTimes[which].setter, event);
    call.log.LogSystemTime("DateTime", time);
    return call.ends(call.isReady() && changeTime(which, target, time.toUnixTime_gmt64(), call.io()));
}

bool ClsSFtp::setTimeText(WhichTime which, const Target& target, const XString& rfc822, ProgressEvent* event) {
    Operation call(*this, kTimes[which].setter, event);
    call.log.LogDataX("DateTime", rfc822);
    ZelvaneSysTime time;
    return call.ends(time.setFromRfc822String(rfc822.getUtf8(), call.log) && call.isReady() &&
                     changeTime(which, target, time.toUnixTime_gmt64(), call.io()));
}

bool ClsSFtp::GetFileLastModified(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                                  ProgressEvent* event) {
    return getTime(kModified, {pathOrHandle, isHandle, followLinks}, out, event);
}

bool ClsSFtp::GetFileLastModifiedStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                                     ProgressEvent* event) {
    return getTimeText(kModified, {pathOrHandle, isHandle, followLinks}, out, event);
}

ClsDateTime* ClsSFtp::GetFileLastModifiedDt(const XString& pathOrHandle, bool followLinks, bool isHandle,
                                            ProgressEvent* event) {
    return getTimeObject(kModified, {pathOrHandle, isHandle, followLinks}, event);
}

bool ClsSFtp::SetLastModifiedTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time,
                                  ProgressEvent* event) {
    return setTime(kModified, {pathOrHandle, isHandle}, time, event);
}

bool ClsSFtp::SetLastModifiedTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822,
                                     ProgressEvent* event) {
    return setTimeText(kModified, {pathOrHandle, isHandle}, rfc822, event);
}

bool ClsSFtp::SetLastModifiedDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event) {
    return setTime(kModified, {pathOrHandle, isHandle}, *time.getZelvaneSysTime(), event);
}

bool ClsSFtp::GetFileLastAccess(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                                ProgressEvent* event) {
    return getTime(kAccessed, {pathOrHandle, isHandle, followLinks}, out, event);
}

bool ClsSFtp::GetFileLastAccessStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* event) {
    return getTimeText(kAccessed, {pathOrHandle, isHandle, followLinks}, out, event);
}

ClsDateTime* ClsSFtp::GetFileLastAccessDt(const XString& pathOrHandle, bool followLinks, bool isHandle,
                                          ProgressEvent* event) {
    return getTimeObject(kAccessed, {pathOrHandle, isHandle, followLinks}, event);
}

bool ClsSFtp::SetLastAccessTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time,
                                ProgressEvent* event) {
    return setTime(kAccessed, {pathOrHandle, isHandle}, time, event);
}

bool ClsSFtp::SetLastAccessTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822,
                                   ProgressEvent* event) {
    return setTimeText(kAccessed, {pathOrHandle, isHandle}, rfc822, event);
}

bool ClsSFtp::SetLastAccessDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event) {
    return setTime(kAccessed, {pathOrHandle, isHandle}, *time.getZelvaneSysTime(), event);
}

bool ClsSFtp::GetFileCreateTime(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                                ProgressEvent* event) {
    return getTime(kCreated, {pathOrHandle, isHandle, followLinks}, out, event);
}

bool ClsSFtp::GetFileCreateTimeStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* event) {
    return getTimeText(kCreated, {pathOrHandle, isHandle, followLinks}, out, event);
}

ClsDateTime* ClsSFtp::GetFileCreateDt(const XString& pathOrHandle, bool followLinks, bool isHandle,
                                      ProgressEvent* event) {
    return getTimeObject(kCreated, {pathOrHandle, isHandle, followLinks}, event);
}

bool ClsSFtp::SetCreateTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time,
                            ProgressEvent* event) {
    return setTime(kCreated, {pathOrHandle, isHandle}, time, event);
}

bool ClsSFtp::SetCreateTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822,
                               ProgressEvent* event) {
    return setTimeText(kCreated, {pathOrHandle, isHandle}, rfc822, event);
}

bool ClsSFtp::SetCreateDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event) {
    return setTime(kCreated, {pathOrHandle, isHandle}, *time.getZelvaneSysTime(), event);
}
