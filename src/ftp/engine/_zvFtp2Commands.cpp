// The commands that need no data connection.

#include <cstdio>
#include <cstring>

#include "core/files/_zvFilePath.h"
#include "core/strings/parse/_zvStdio.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/engine/_zvFtp2.h"

static bool takePath(const char* given, StringBuffer& path, LogBase& log) {
    path.setString(given);
    path.trimTrailingCRLFs();
    return path.getSize() > 0 || failWith(log, "Remote path (filename or directory) is empty or NULL");
}

bool _zvFtp2::noop(const FtpIo& io) {
    LogContextExitor context(io.log, "noop");
    return simpleCommandUtf8("NOOP", nullptr, io);
}

bool _zvFtp2::quote(const char* line, const FtpIo& io) {
    LogContextExitor context(io.log, "quote");
    StringBuffer trimmed;
    trimmed.setSecureBuf(true);
    trimmed.append(line);
    trimmed.trim2();
    return simpleCommandUtf8("", trimmed.getString(), io);
}

bool _zvFtp2::site(const char* text, const FtpIo& io) {
    LogContextExitor context(io.log, "site");
    return simpleCommandUtf8("SITE", text, io);
}

bool _zvFtp2::stat(StringBuffer& out, const FtpIo& io) {
    LogContextExitor context(io.log, "stat");
    FtpReply reply;
    const bool ok = simpleCommandUtf8("STAT", nullptr, reply, io);
    out.takeSb(reply.text);
    return ok;
}

// ---- Type and mode ----

bool _zvFtp2::setTransferMode(bool binary, bool acceptReply500, const FtpIo& io) {
    LogContextExitor context(io.log, "setTransferMode", io.showsSteps());
    FtpReply reply;
    if (!simpleCommandUtf8("TYPE", binary ? "I" : "A", reply, io)) return acceptReply500 && reply.code == 500;
    m_typeIsBinary = binary;
    return true;
}

bool _zvFtp2::ensureCorrectMode(const FtpIo& io) {
    const bool binary = m_binaryMode;
    return binary == m_typeIsBinary || setTransferMode(binary, false, io);
}

bool _zvFtp2::setMode(const char* mode, const FtpIo& io) {
    LogContextExitor context(io.log, "setMode");
    if (!simpleCommandUtf8("MODE", mode, io)) return false;
    m_modeZActive = strcmp(mode, "Z") == 0;
    return true;
}

// ---- Files and directories ----

bool _zvFtp2::simplePathCommandUtf8(const char* command, const char* given, const FtpIo& io, PathRule rule) {
    LogContextExitor context(io.log, "simplePathCommand", io.showsSteps());
    StringBuffer path;
    if (!checkConnected(io.log) || !takePath(given, path, io.log)) return false;
    for (const char* rest = path.getString();; ++rest) {
        FtpReply reply;
        if (simpleCommandUtf8(command, rest, reply, io)) return true;
        io.log.LogError("Simple path command failed.");
        if (reply.code) io.log.LogDataLong("statusCode", reply.code);
        if (reply.text.getSize() > 0) io.log.LogDataSb("reply", reply.text);
        io.params.logSocketResults("socketResults", io.log);
        if (strcmp(command, "MKD") == 0 && reply.says("already exists")) return true;
        if (rule == kExactly || reply.code != 550 || rest[0] != '/' || !rest[1]) return false;
        io.log.LogInfo("Do not use the leading forward slash.");
        io.log.LogInfo("Retrying without forward slash.");
    }
}

bool _zvFtp2::pwd(StringBuffer& path, const FtpIo& io) {
    LogContextExitor context(io.log, "pwd", io.showsSteps());
    path.clear();
    FtpReply reply;
    StringBuffer bytes;
    if (!simpleCommandUtf8("PWD", nullptr, reply, io)) return false;
    if (!parsePwdReply(reply.text, bytes)) return failWith(io.log, "Failed to parse response");
    if (hasQuirk(kEscapesFF)) bytes.replaceAllOccurances("\xFF\xFF", "\xFF");
    return appendPathFromServer(bytes, path);
}

bool _zvFtp2::changeWorkingDirUtf8(const char* path, const FtpIo& io, PathRule rule) {
    LogContextExitor context(io.log, "changeRemoteDir", io.showsSteps());
    m_dirCacheFresh = false;
    return simplePathCommandUtf8("CWD", path, io, rule);
}

bool _zvFtp2::returnToDir(const StringBuffer& path, const FtpIo& io) {
    StringBuffer reached;
    for (const char* way : {"..", path.getString()})
        if (changeWorkingDirUtf8(way, io, kExactly) && pwd(reached, io) && reached.equals(path)) return true;
    return failWith(io.log, "Failed to move back up remote directory");
}

bool _zvFtp2::createRemoteDirUtf8(const char* path, const FtpIo& io, PathRule rule) {
    LogContextExitor context(io.log, "createRemoteDir", io.showsSteps());
    return simplePathCommandUtf8("MKD", path, io, rule);
}

bool _zvFtp2::removeRemoteDirUtf8(const char* path, const FtpIo& io) {
    LogContextExitor context(io.log, "removeRemoteDir", io.showsSteps());
    return simplePathCommandUtf8("RMD", path, io);
}

bool _zvFtp2::deleteFileUtf8(const char* path, const FtpIo& io) {
    LogContextExitor context(io.log, "deleteFile", io.showsSteps());
    if (!simplePathCommandUtf8("DELE", path, io)) return false;
    noteGone(path);
    return true;
}

bool _zvFtp2::renameFileUtf8(const char* from, const char* to, const FtpIo& io) {
    LogContextExitor context(io.log, "renameFile");
    if (!checkConnected(io.log)) return false;
    StringBuffer path(from);
    path.trimTrailingCRLFs();
    if (path.getSize() == 0) return failWith(io.log, "From path (filename or directory) is empty or NULL");
    FtpReply reply;
    if (!exchange("RNFR", path.getString(), reply, io) || !reply.wantsMore() || !simplePathCommandUtf8("RNTO", to, io))
        return false;
    noteChange(from);
    noteChange(to);
    m_hasRenamed = true;
    noteGone(from);
    return true;
}

// ---- Sizes, checksums and times ----

int64_t _zvFtp2::sizeCmd(const char* given, const FtpIo& io) {
    LogContextExitor context(io.log, "sizeCmd", io.showsSteps());
    constexpr size_t kMostDigits = 18;
    StringBuffer path;
    FtpReply reply;
    if (!takePath(given, path, io.log)) return -1;
    if (!simpleCommandUtf8("SIZE", path.getString(), reply, io)) {
        m_lacksSize = reply.code == 500 || reply.code == 502;
        return -1;
    }
    const size_t numDigits = strspn(reply.afterCode(), "0123456789");
    return numDigits > 0 && numDigits <= kMostDigits ? StringBuffer(reply.afterCode()).int64Value() : -1;
}

int64_t _zvFtp2::trustedSize(const char* path, const FtpIo& io) {
    const bool proves =
        m_typeIsBinary && !m_lacksSize && !hasQuirk(kAnnouncesWrongSizes) && m_listingFormat != FtpListing::kOpenVms;
    return proves ? sizeCmd(path, io) : -1;
}

bool _zvFtp2::xcrc(const char* path, unsigned int localCrc, const FtpIo& io) {
    LogContextExitor context(io.log, "xcrc");
    io.log.LogHex("localFileCrc", localCrc);
    const char* const quote = strpbrk(path, " ,") ? "\"" : "";
    StringBuffer argument;
    argument.append3(quote, path, quote);
    FtpReply reply;
    if (!simpleCommandUtf8("XCRC", argument.getString(), reply, io)) return failWith(io.log, "XCRC failed");
    StringBuffer lastLine = m_lastReply.copy();  // some servers first say that they are working on it
    reply.text.takeSb(lastLine);
    io.log.LogData("remoteFileCrc", reply.afterCode());
    return StringBuffer::hexValueUint32(reply.afterCode()) == localCrc ||
           failWith(io.log, "Local and remote CRCs do not match.");
}

bool _zvFtp2::getMdtm(const char* path, ZelvaneSysTime& utc, const FtpIo& io) {
    LogContextExitor context(io.log, "getMdtm");
    FtpReply reply;
    if (!simpleCommandUtf8("MDTM", path, reply, io)) return false;
    int n[6] = {};
    if (_zvStdio::_zvSscanf6(reply.afterCode(), "%04d%02d%02d%02d%02d%02d", n, n + 1, n + 2, n + 3, n + 4, n + 5) !=
            6 ||
        n[1] < 1 || n[1] > 12)
        return failWith(io.log, "Failed to parse MDTM successful response.");
    utc.clear();
    utc.m_local = false;
    uint16_t* const fields[] = {&utc.m_year, &utc.m_month, &utc.m_day, &utc.m_hour, &utc.m_minute, &utc.m_second};
    for (int i = 0; i < 6; ++i) *fields[i] = static_cast<uint16_t>(n[i]);
    return true;
}

bool _zvFtp2::setRemoteFileDateTime(const ZelvaneSysTime& time, const char* path, const FtpIo& io) {
    LogContextExitor context(io.log, "setRemoteFileDateTime");
    ZelvaneSysTime t;
    t.copyFrom(time);
    t.toGmtSysTime();
    char digits[40];
    snprintf(digits, sizeof digits, "%04d%02d%02d%02d%02d%02d", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute,
             t.m_second);
    const auto command = [&digits](const char* word) {
        StringBuffer line(word);
        line.append2(" ", digits);
        return line;
    };
    if (m_supportsMfmt) return simpleCommandUtf8(command("MFMT").getString(), path, io);

    if (m_fileTimeMethod != kBySiteUtime) {
        FtpReply reply;
        const bool ok = simpleCommandUtf8(command("MDTM").getString(), path, reply, io);
        if (ok) m_fileTimeMethod = kByMdtm;
        if (m_fileTimeMethod == kByMdtm || reply.code == 0) return ok;
    }
    if (!simpleCommandUtf8(command("SITE UTIME").getString(), path, io)) return false;
    m_fileTimeMethod = kBySiteUtime;
    return true;
}
