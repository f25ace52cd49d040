// The properties that have rules, and single commands.

#include <algorithm>
#include <cstring>
#include <new>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "ftp/object/ClsFtp2Call.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsSecureString.h"

static StringBuffer keywordOf(const XString& text) {
    StringBuffer keyword = trimmedUtf8(text);
    asciiToLower(keyword.pCharAt(0), keyword.getSize());
    return keyword;
}

// Of a name or a URL.
static StringBuffer hostOf(const XString& text, std::initializer_list<const char*> schemes) {
    StringBuffer host = keywordOf(text);
    for (const char* scheme : schemes)
        if (host.beginsWith(scheme)) host.removeChunk(0, static_cast<unsigned int>(strlen(scheme)));
    host.removeChunk(0, static_cast<unsigned int>(strspn(host.getString(), "/")));
    host.chopAtFirstChar('/');
    return host;
}

ClsFtp2::ClsFtp2() {
    m_clsType = 48;
    m_httpProxyForHttp = false;
}

ClsFtp2* ClsFtp2::createNewCls() { return new (std::nothrow) ClsFtp2; }

// ---- Properties ----

void ClsFtp2::copyText(const XString& from, XString& to) const {
    CritSecExitor lock(this);
    to.copyFromX(from);
}

void ClsFtp2::setNumber(int64_t number, XString& out) {
    out.clear();
    out.appendInt64(number);
}

void ClsFtp2::put_Hostname(const XString& text) {
    m_ftp.m_hostname.setString(hostOf(text, {"ftp:"}));
    m_ftp.m_connectVerified = m_ftp.m_loginVerified = false;
}

void ClsFtp2::put_Username(const XString& text) {
    m_ftp.m_username.setString(text.getUtf8());
    m_ftp.m_loginVerified = false;
}

void ClsFtp2::put_Account(const XString& text) {
    m_ftp.m_account.setString(text.getUtf8());
    m_ftp.m_loginVerified = false;
}

void ClsFtp2::get_Password(XString& out) {
    CritSecExitor lock(this);
    m_ftp.get_FtpPassword(out);
}

void ClsFtp2::put_Password(const XString& password) {
    Call call(*this, "put_Password");
    m_ftp.put_FtpPassword(password, call.log);
}

bool ClsFtp2::setPassword(const char* method, ClsSecureString& password) {
    Call call(*this, method);
    XBurnAfterUsing text;
    password.getSecStringX(text, call.log);
    m_ftp.put_FtpPassword(text, call.log);
    return true;
}

void ClsFtp2::put_ProxyHostname(const XString& text) {
    CritSecExitor lock(this);
    m_proxyHostname.setFromSbUtf8(hostOf(text, {"http://", "https://"}));
}

void ClsFtp2::get_ProxyPassword(XString& out) {
    CritSecExitor lock(this);
    LogNull quiet;
    out.setSecureX(true);
    m_proxyPassword.getSecStringX(m_proxySecretKey, out, quiet);
}

void ClsFtp2::put_ProxyPassword(const XString& password) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_proxyPassword.setSecString(m_proxySecretKey, password.getUtf8(), quiet);
}

void ClsFtp2::put_CommandCharset(const XString& text) {
    const StringBuffer charset = keywordOf(text);
    for (SharedText* const setting : {&m_ftp.m_commandCharset, &m_ftp.m_chosenCharset})
        setting->setString(charset.equals("utf8") ? "utf-8" : charset.getString());
}

void ClsFtp2::put_DataProtection(const XString& text) {
    const StringBuffer level = keywordOf(text);
    if (level.equals("control") || level.equals("clear") || level.equals("private"))
        m_ftp.m_dataProtection.setString(level);
}

void ClsFtp2::put_UseEpsv(bool on) {
    m_ftp.m_useEpsv = on;
    m_ftp.m_useEpsvSetByApp = true;
}

void ClsFtp2::put_ForcePortIpAddress(const XString& text) {
    const bool binds = text.beginsWithUtf8("bind-", false);
    m_ftp.m_forcePortIpAddress.setString(text.getUtf8() + (binds ? strlen("bind-") : 0));
    m_ftp.m_bindToForcePortIp = binds;
}

void ClsFtp2::put_ReadTimeout(int seconds) {
    m_ftp.m_receiveTimeoutMs = std::clamp(seconds, 0, INT32_MAX / 1000) * 1000;
}

void ClsFtp2::put_SendBufferSize(int size) {
    m_ftp.m_sendBufferSize = size <= 0 ? 65535 : std::clamp(size, 300, 3000000);
}

int ClsFtp2::get_ProgressMonSize() const {
    const int64_t size = m_ftp.m_progressMonSize;
    return size == static_cast<int>(size) ? static_cast<int>(size) : -1;
}

bool ClsFtp2::SetOption(const XString& keyword) {
    Call call(*this, "SetOption");
    const bool on = keyword.equalsIgnoreCaseUsAscii("Microsoft-TLS-1.2-Workaround");
    if (!on && !keyword.equalsIgnoreCaseUsAscii("No-Microsoft-TLS-1.2-Workaround"))
        return failWithName(call.log, keyword.getUtf8(), "option");
    m_ftp.m_tls12Workaround = on;
    return true;
}

void ClsFtp2::SleepMs(int ms) { Psdk::sleepMs(ms); }

// ---- Commands ----

bool ClsFtp2::Noop(ProgressEvent* event) {
    Call call(*this, "Noop", event);
    return call.mayRun() && call.finish(m_ftp.noop(call.io));
}

bool ClsFtp2::Site(const XString& text, ProgressEvent* event) {
    Call call(*this, "Site", event);
    return call.mayRun() && call.finish(m_ftp.site(text.getUtf8(), call.io));
}

bool ClsFtp2::Quote(const XString& command, ProgressEvent* event) {
    Call call(*this, "Quote", event);
    logCommand("cmd", command.getUtf8(), call.log);
    return call.mayRun() && call.finish(m_ftp.quote(command.getUtf8(), call.io));
}

bool ClsFtp2::SendCommand(const XString& command, XString& reply, ProgressEvent* event) {
    constexpr char kStartLoc[] = "NextDownloadStartLoc";
    Call call(*this, "SendCommand", event);
    StringBuffer line;
    line.setSecureBuf(true);
    line.append(command.getUtf8());
    reply.clear();
    if (line.beginsWith(kStartLoc)) {
        line.removeChunk(0, strlen(kStartLoc));
        line.trim2();
        m_ftp.m_nextDownloadStartLoc = line.int64Value();
        return reply.setFromUtf8("OK");
    }
    if (!call.mayRun()) return false;
    line.trimTrailingCRLFs();
    logCommand("command", line.getString(), call.log);
    FtpReply answer;
    const bool ok = m_ftp.simpleCommandUtf8(line.getString(), nullptr, answer, call.io);
    call.log.LogDataLong("statusCode", answer.code);
    return call.finish(ok, answer.text, reply);
}

bool ClsFtp2::Syst(XString& out, ProgressEvent* event) {
    Call call(*this, "Syst", event);
    StringBuffer text;
    return call.finish(call.mayRun() && m_ftp.syst(text, call.io), text, out);
}

bool ClsFtp2::Feat(XString& out, ProgressEvent* event) {
    Call call(*this, "Feat", event);
    StringBuffer text;
    return call.finish(call.mayRun() && m_ftp.feat(m_proxyMethod != 0, text, call.io), text, out);
}

bool ClsFtp2::Stat(XString& out, ProgressEvent* event) {
    Call call(*this, "Stat", event);
    StringBuffer text;
    return call.finish(call.mayRun() && m_ftp.stat(text, call.io), text, out);
}

bool ClsFtp2::SetTypeBinary(ProgressEvent* event) {
    Call call(*this, "SetTypeBinary", event);
    if (!call.mayRun()) return false;
    m_ftp.m_binaryMode = true;
    return call.finish(m_ftp.setTransferMode(true, false, call.io));
}

bool ClsFtp2::SetTypeAscii(ProgressEvent* event) {
    Call call(*this, "SetTypeAscii", event);
    if (!call.mayRun()) return false;
    m_ftp.m_binaryMode = false;
    return call.finish(m_ftp.setTransferMode(false, false, call.io));
}

bool ClsFtp2::SetModeZ(ProgressEvent* event) {
    Call call(*this, "SetModeZ", event);
    return call.mayRun() && call.finish(m_ftp.setMode("Z", call.io));
}

bool ClsFtp2::ChangeRemoteDir(const XString& dir, ProgressEvent* event) {
    Call call(*this, "ChangeRemoteDir", event);
    call.log.LogDataX("dir", dir);
    return call.mayRun() && call.finish(m_ftp.changeWorkingDirUtf8(dir.getUtf8(), call.io));
}

bool ClsFtp2::GetCurrentRemoteDir(XString& out, ProgressEvent* event) {
    Call call(*this, "GetCurrentRemoteDir", event);
    StringBuffer path;
    return call.finish(call.mayRun() && m_ftp.pwd(path, call.io), path, out);
}

bool ClsFtp2::CreateRemoteDir(const XString& dir, ProgressEvent* event) {
    Call call(*this, "CreateRemoteDir", event);
    call.log.LogDataX("dir", dir);
    return call.mayRun() && call.finish(m_ftp.createRemoteDirUtf8(dir.getUtf8(), call.io));
}

bool ClsFtp2::RemoveRemoteDir(const XString& dir, ProgressEvent* event) {
    Call call(*this, "RemoveRemoteDir", event);
    call.log.LogBracketed("dir", dir.getUtf8());
    return call.mayRun() && call.finish(m_ftp.removeRemoteDirUtf8(dir.getUtf8(), call.io));
}

bool ClsFtp2::DeleteRemoteFile(const XString& path, ProgressEvent* event) {
    Call call(*this, "DeleteRemoteFile", event);
    call.log.LogBracketed("filename", path.getUtf8());
    return call.mayRun() && call.finish(m_ftp.deleteFileUtf8(path.getUtf8(), call.io));
}

bool ClsFtp2::RenameRemoteFile(const XString& path, const XString& newPath, ProgressEvent* event) {
    Call call(*this, "RenameRemoteFile", event);
    call.log.LogDataX("existingFilename", path);
    call.log.LogDataX("newFilename", newPath);
    return call.mayRun() && call.finish(m_ftp.renameFileUtf8(path.getUtf8(), newPath.getUtf8(), call.io));
}

bool ClsFtp2::SetRemoteFileDateTime(const ZelvaneSysTime& time, const XString& path, ProgressEvent* event) {
    Call call(*this, "SetRemoteFileDateTime", event);
    call.log.LogSystemTime("DateTime", time);
    return call.mayRun() && call.finish(m_ftp.setRemoteFileDateTime(time, path.getUtf8(), call.io));
}

bool ClsFtp2::SetRemoteFileDateTimeStr(const XString& text, const XString& path, ProgressEvent* event) {
    Call call(*this, "SetRemoteFileDateTimeStr", event);
    ZelvaneSysTime time;
    return call.mayRun() && call.finish(time.setFromRfc822String(text.getUtf8(), call.log) &&
                                        m_ftp.setRemoteFileDateTime(time, path.getUtf8(), call.io));
}

bool ClsFtp2::SetRemoteFileDt(ClsDateTime& time, const XString& path, ProgressEvent* event) {
    return SetRemoteFileDateTime(*time.getZelvaneSysTime(), path, event);
}
