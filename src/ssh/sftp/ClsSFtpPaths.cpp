// Requests on paths, and listings.
#include "ssh/sftp/ClsSFtpOperation.h"
#include "ssh/sftp/entries/ClsSFtpDir.h"

using Fxp = SFtpChannel;

bool ClsSFtp::removeFile(const XString& path, SFtpIo io) {
    LogContextExitor context(io.log, "removeFile", !io.quiet);
    io.note("remotePath", path);
    beginRequest(Fxp::kRemove, {path});
    return readStatusResponse("FXP_REMOVE", io);
}

bool ClsSFtp::RemoveFile(const XString& path, ProgressEvent* event) {
    Operation call(*this, "RemoveFile", event);
    return call.ends(call.isReady() && removeFile(path, call.io()));
}

bool ClsSFtp::RemoveDir(const XString& path, ProgressEvent* event) {
    Operation call(*this, "RemoveDir", event);
    call.log.LogDataX("path", path);
    if (!call.isReady()) return call.ends(false);
    beginRequest(Fxp::kRmDir, {path});
    return call.ends(readStatusResponse("FXP_RMDIR", call.io()));
}

bool ClsSFtp::createDir(const XString& path, SFtpIo io) {
    LogContextExitor context(io.log, "createDir", !io.quiet);
    io.note("path", path);
    SFtpFileAttr attrs;
    attrs.m_type = SFtpFileAttr::kDirectory;
    attrs.packFileAttr(m_protocolVersion, beginRequest(Fxp::kMkDir, {path}));
    return readStatusResponse("FXP_MKDIR", io);
}

bool ClsSFtp::CreateDir(const XString& path, ProgressEvent* event) {
    Operation call(*this, "CreateDir", event);
    if (!call.isReady()) return call.ends(false);
    if (createDir(path, call.io())) return call.ends(true);
    call.log.LogInfo("Some SFTP servers require the path of the directory to be created to end in a \"/\" char.");
    return call.ends(false);
}

static void logPaths(const XString& oldPath, const XString& newPath, LogBase& log) {
    log.LogDataX("oldPath", oldPath);
    log.LogDataX("newPath", newPath);
}

bool ClsSFtp::RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* event) {
    Operation call(*this, "RenameFile", event);
    logPaths(oldPath, newPath, call.log);
    if (!call.isReady()) return call.ends(false);
    DataBuffer& request = beginRequest(Fxp::kRename, {oldPath});
    packHandleOrFilename({newPath}, request);
    if (m_protocolVersion >= 5) SshMessage::pack_uint32(0, request);  // flags
    return call.ends(readStatusResponse("FXP_RENAME", call.io()));
}

// Before version 6 the order is OpenSSH's, which is the reverse of the drafts'.
bool ClsSFtp::SymLink(const XString& target, const XString& linkPath, ProgressEvent* event) {
    Operation call(*this, "SymLink", event);
    logPaths(target, linkPath, call.log);
    if (!call.isReady()) return call.ends(false);
    const bool hasLink = m_protocolVersion >= 6;
    DataBuffer& request = beginRequest(hasLink ? Fxp::kLink : Fxp::kSymLink, {hasLink ? linkPath : target});
    packHandleOrFilename({hasLink ? target : linkPath}, request);
    if (hasLink) SshMessage::pack_bool(true, request);  // symbolic
    return call.ends(readStatusResponse("FXP_SYMLINK", call.io()));
}

bool ClsSFtp::requestExtension(const char* name, std::initializer_list<Target> targets, SFtpIo io) {
    DataBuffer& request = m_channel.beginRequest(Fxp::kExtended, m_requestId);
    m_requestPaths.clear();
    SshMessage::pack_string(name, request);
    for (const Target& target : targets) packHandleOrFilename(target, request);
    return readStatusResponse("FXP_EXTENDED", io);
}

bool ClsSFtp::HardLink(const XString& target, const XString& linkPath, ProgressEvent* event) {
    Operation call(*this, "HardLink", event);
    logPaths(target, linkPath, call.log);
    return call.ends(call.isReady() && requestExtension("hardlink@openssh.com", {{target}, {linkPath}}, call.io()));
}

bool ClsSFtp::Fsync(const XString& handle, ProgressEvent* event) {
    Operation call(*this, "Fsync", event);
    return call.ends(call.isReady() && requestExtension("fsync@openssh.com", {{handle, true}}, call.io()));
}

bool ClsSFtp::readFirstName(const char* requestName, const char* failure, XString& out, SFtpIo io) {
    Reply reply;
    if (!exchange(reply, failure, io) || !isExpected(reply, Fxp::kName, requestName, io.log)) return false;
    SshMessage::Reader fields(reply.fields);
    unsigned int count;
    SshBytes name;
    if (!fields.parseUint32(count)) return failWith(io.log, "Failed to parse count in FXP Name message.");
    if (count == 0) return failWith(io.log, "No filenames in response.");
    if (!fields.parseBytes(name)) return failWith(io.log, "Failed to parse filename in FXP Name message");
    return SshMessage::decodePath(name, m_filenameCharset.getUtf8(), emptiedText(out));
}

bool ClsSFtp::ReadLink(const XString& path, XString& out, ProgressEvent* event) {
    Operation call(*this, "ReadLink", event);
    out.clear();
    if (!call.isReady()) return call.ends(false);
    beginRequest(Fxp::kReadLink, {path});
    return call.ends(readFirstName("FXP_READLINK", "Failed to read response, disconnecting...", out, call.io()));
}

bool ClsSFtp::RealPath(const XString& path, const XString& composePath, XString& out, ProgressEvent* event) {
    constexpr unsigned int kNoCheck = 1;
    Operation call(*this, "RealPath", event);
    out.clear();
    call.log.LogDataX("originalPath", path);
    call.log.LogDataX("composePath", composePath);
    if (!call.isReady()) return call.ends(false);
    DataBuffer& request = beginRequest(Fxp::kRealPath, {path});
    if (!composePath.isEmpty() && m_protocolVersion >= 5) {
        SshMessage::pack_byte(kNoCheck, request);
        packHandleOrFilename({composePath}, request);
    }
    return call.ends(
        readFirstName("FXP_REALPATH", "Failed to read response to RealPath, disconnecting...", out, call.io()));
}

// ---- Listings ----

// A quiet caller who may skip the directory gets true and no handle.
bool ClsSFtp::openDir(const XString& given, XString& handle, SFtpIo io) {
    LogContextExitor context(io.log, "openDir", !io.quiet);
    handle.clear();
    io.note("path", given);
    XString path(given.getUtf8());
    while (path.getSizeUtf8() > 1 && path.getUtf8Sb().lastChar() == '/') path.shortenNumUtf8Bytes(1);
    if (!path.equalsX(given)) io.note("autoAdjustedPath", path);

    SFtpFileAttr attrs;
    if (serverVersion().equals("SSH-2.0-mod_sftp/0.9.9") &&
        fetchAttributes({path, false, false}, kSizeOnly, attrs, io) != kAnswered)
        return failWith(io.log, "Directory does not exist.");
    beginRequest(Fxp::kOpenDir, {path});
    Reply reply;
    if (!exchange(reply, "Failed to receive response to FXP_OPENDIR, disconnecting...", io)) return false;
    if (isExpected(reply, Fxp::kHandle, "FXP_OPENDIR", io.log)) return adoptHandle(reply, path, handle, io);

    SshMessage::logPeerText("path", path.getUtf8Sb(), io.log);
    constexpr char kSkip[] = "SkipInaccessibleRemoteDirs";
    const unsigned int code = m_channel.m_lastStatus.code;
    const bool isInaccessible =
        reply.type == Fxp::kStatus && (code == Fxp::kPermissionDenied || code == Fxp::kNoSuchPath);
    const bool maySkip = io.quiet && (io.log.hasOption(kSkip) || hasDirective(kSkip));
    if (!isInaccessible || !maySkip) return false;
    io.log.LogInfo("skipping path due to likely permissions issue.");
    return true;
}

bool ClsSFtp::OpenDir(const XString& path, XString& handle, ProgressEvent* event) {
    Operation call(*this, "OpenDir", event);
    handle.clear();
    if (!call.isReady()) return call.ends(false);
    if (path.containsSubstringUtf8("+mode=binary") || path.containsSubstringUtf8("+mode=text")) m_coZServer = true;
    XString slashed(path.getUtf8());
    slashed.replaceChar('\\', '/');
    if (openDir(slashed, handle, call.io())) return call.ends(true);
    // Outside Windows it is a letter like others.
    const unsigned int code = m_channel.isOpen() ? m_channel.m_lastStatus.code : Fxp::kOk;
    const bool isMissing = code == Fxp::kNoSuchFile || code == Fxp::kNoSuchPath;
    return call.ends(isMissing && !slashed.equalsX(path) && openDir(path, handle, call.io()));
}

bool ClsSFtp::readDir(const XString& handle, std::vector<_zvSFtpFile>& entries, SFtpIo io) {
    constexpr int kMostEmptyReplies = 3;
    constexpr uint64_t kMostBytes = 512 * 1024 * 1024;
    constexpr size_t kMostEntries = 5000000;  // a hostile one has few bytes there, and hundreds here
    LogContextExitor context(io.log, "readDir", !io.quiet);
    io.note("handle", handle);
    SFtpNameReader reader(m_protocolVersion, m_filenameCharset.getUtf8());
    reader.filter(m_readDirMustMatch, m_readDirMustNotMatch, m_includeDotDirs);
    uint64_t numBytes = 0;
    for (int numEmpty = 0; numEmpty <= kMostEmptyReplies;) {
        beginRequest(Fxp::kReadDir, {handle, true});
        Reply reply;
        if (!exchange(reply, "Failed to read response to READDIR, disconnecting...", io)) return false;
        if (reply.type == Fxp::kStatus && m_channel.m_lastStatus.code == Fxp::kEof) break;
        if (!isExpected(reply, Fxp::kName, "FXP_READDIR", io.log)) return false;
        unsigned int count = 0;
        if (!reader.loadSshFxpName(reply.fields, entries, count, io.log))
            return failWith(io.log, "Failed to parse FXP_NAME response.");
        numEmpty = count ? 0 : numEmpty + 1;
        numBytes += reply.fields.size;
        if (numBytes > kMostBytes || entries.size() > kMostEntries)
            return failWith(io.log, "The server doesn't stop listing.");
    }
    return true;
}

ClsSFtpDir* ClsSFtp::ReadDir(const XString& handle, ProgressEvent* event) {
    Operation call(*this, "ReadDir", event);
    const SftpLastRead* const record =
        call.checkEmptyHandle(handle) && call.isReady() ? findHandle(handle, &call.log) : nullptr;
    ClsSFtpDir* const dir = record ? ClsSFtpDir::createNewCls() : nullptr;
    if (dir) dir->m_originalPath = record->path;
    return call.ends(keptIf(dir && readDir(handle, dir->m_entries, call.io()), dir));
}
