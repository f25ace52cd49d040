#include "ssh/scp/ClsScp.h"

#include "core/codings/_clsEncode.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/ReplacingOutput.h"
#include "core/streams/SizedFile.h"
#include "core/text/_zvCharset.h"
#include "objects/ClsBinData.h"
#include "objects/files/LocalPaths.h"
#include "ssh/auth/SshCall.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/scp/ScpTrees.h"

// One public method that transfers something.
class ClsScp::Transfer : public SshCall {
  public:
    Transfer(ClsScp& scp, const char* name, ProgressEvent* event) : SshCall(scp, name, event), m_scp(scp) {}

    bool begin();
    bool readModeOverride(int& mode) const;
    bool upload(const XString& remotePath, const char* name, unsigned int mode, int64_t size, _zvDataSource& source);
    bool upload(const XString& remotePath, const DataBuffer& data);
    // `create` gives the sink, or null, once the file is offered.
    template <typename Create>
    bool download(const XString& remotePath, Create create);
    bool download(const XString& remotePath, DataBuffer& out);
    ScpTreeJob treeJob(const XString& localRoot, const XString& remoteRoot, bool recurse);

  private:
    ClsScp& m_scp;
    ScpSession::Settings m_settings;
};

bool ClsScp::Transfer::begin() {
    if (!m_scp.m_ssh) return failWith(log, "No SSH object has been set.  Must call UseSsh first.");
    XString charset;
    m_scp.m_ssh->get_ReqExecCharset(charset);
    if (_zvCharset().setByName(charset.getUtf8())) m_settings.charset.setString(charset.getUtf8());
    m_settings.idleTimeoutMs = m_scp.m_ssh->get_IdleTimeoutMs();
    m_settings.environment.setString(m_scp.m_sendEnv.getUtf8());
    m_settings.transport = m_scp.m_ssh->getSshTransport(log);
    return static_cast<bool>(m_settings.transport);
}

// -1 when there is none.
bool ClsScp::Transfer::readModeOverride(int& mode) const {
    StringBuffer digits(m_scp.m_unixPermOverride.getUtf8());
    digits.trim2();
    mode = digits.getSize() ? 0 : -1;
    for (const char* digit = digits.getString(); *digit; ++digit) {
        if (*digit < '0' || *digit > '7' || mode > 0777) return failWith(log, "UnixPermOverride is no octal mode.");
        mode = mode * 8 + (*digit - '0');
    }
    return true;
}

bool ClsScp::Transfer::upload(const XString& remotePath, const char* name, unsigned int mode, int64_t size,
                              _zvDataSource& source) {
    int forcedMode;
    if (!readModeOverride(forcedMode)) return false;
    monitor.progressReset(size, log);
    source.m_consumeProgress = true;
    const bool isForced = forcedMode >= 0;
    if (isForced) mode = static_cast<unsigned int>(forcedMode);
    ScpSession session(m_settings, params, log);
    // Without -p a file that exists keeps its mode.
    if (!session.startUpload(isForced ? "-p " : "", remotePath)) return session.finish(false);
    return session.finish(session.sendFile(mode, size, XString(name), source) == ScpSession::kDone);
}

bool ClsScp::Transfer::upload(const XString& remotePath, const DataBuffer& data) {
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    const char* const slash = remotePath.findLastCharUtf8('/');
    return upload(remotePath, slash ? slash + 1 : remotePath.getUtf8(), 0644, data.getSize(), source);
}

template <typename Create>
bool ClsScp::Transfer::download(const XString& remotePath, Create create) {
    if (!begin()) return false;
    ScpSession session(m_settings, params, log);
    ScpRecord record;
    if (!session.startDownload("", remotePath) || !session.readRecord(record)) return session.finish(false);
    if (record.kind != ScpRecord::kFile) return session.finish(failWith(log, "The server offers no such file."));
    _zvOutput* const out = create();
    if (!out) return false;
    monitor.progressReset(record.size, log);
    out->m_consumeProgress = true;
    if (!session.finish(session.receiveFile(record.size, *out) == ScpSession::kDone)) return false;
    return session.readRecord(record) &&
           (record.kind == ScpRecord::kNoMore || failWith(log, "The server sends more than one file."));
}

// After a failure `out` is as it was.
bool ClsScp::Transfer::download(const XString& remotePath, DataBuffer& out) {
    DataBuffer bytes;
    OutputDataBuffer sink(&bytes);
    if (!download(remotePath, [&] { return &sink; })) return false;
    if (!out.empty()) return out.append(bytes);
    out.takeData(bytes);
    return true;
}

ScpTreeJob ClsScp::Transfer::treeJob(const XString& localRoot, const XString& remoteRoot, bool recurse) {
    m_scp.m_syncSpec.rebuildMustMatchArrays();
    log.LogBracketed("localBaseDir", localRoot.getUtf8());
    log.LogBracketed("remoteBaseDir", remoteRoot.getUtf8());
    return {m_settings, localRoot, remoteRoot, {}, recurse, m_scp.m_syncSpec, -1, emptiedText(m_scp.m_syncedFiles),
            params,     log};
}

// ---- The object ----

ClsScp::ClsScp() { m_clsType = kClassId; }
ClsScp::~ClsScp() = default;
ClsScp* ClsScp::createNewCls() { return new (std::nothrow) ClsScp; }

void ClsScp::copyLocked(const XString& from, XString& to) const {
    CritSecExitor lock(this);
    to.setFromUtf8(from.getUtf8());
}

bool ClsScp::UseSsh(ClsSsh& ssh) {
    MethodCall call(*this, "UseSsh");
    m_ssh = ClsRef<ClsSsh>::sharing(&ssh);
    ssh.put_StderrToStdout(false);
    return call.ends(true);
}

bool ClsScp::UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* event) {
    Transfer call(*this, "UploadFile", event);
    m_log.LogDataX("localPath", localPath);
    _zvFileDataSource source;
    if (!call.begin() || !source.openDataSourceFile(localPath, m_log)) return call.ends(false);
    unsigned int mode = 0644;
    source.getUnixModePerms(mode);
    SizedFile content;
    bool failed = false;
    if (FileSys::IsExistingDirectory(localPath, failed, nullptr) || !content.measure(source, m_log))
        return call.ends(failWith(m_log, "The local path is no file."));
    return call.endsTransfer(call.upload(remotePath, _zvFilePath::finalPart(localPath.getUtf8()), mode & 0777,
                                         content.size(), content.source()));
}

bool ClsScp::UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* event) {
    Transfer call(*this, "UploadBinary", event);
    return call.endsTransfer(call.begin() && call.upload(remotePath, data));
}

bool ClsScp::UploadBd(const XString& remotePath, const ClsBinData& data, ProgressEvent* event) {
    Transfer call(*this, "UploadBd", event);
    return call.endsTransfer(call.begin() && call.upload(remotePath, data.m_data));
}

bool ClsScp::UploadString(const XString& remotePath, const XString& text, const XString& charset,
                          ProgressEvent* event) {
    Transfer call(*this, "UploadString", event);
    DataBuffer bytes;
    return call.endsTransfer(call.begin() && prepInputString2(charset, text, bytes, true, false, m_log) &&
                             call.upload(remotePath, bytes));
}

bool ClsScp::UploadBinaryEncoded(const XString& remotePath, const XString& encoded, const XString& encoding,
                                 ProgressEvent* event) {
    Transfer call(*this, "UploadBinaryEncoded", event);
    if (!call.begin()) return call.ends(false);
    DataBuffer bytes;
    if (!encoded.isEmpty() && (!_clsEncode(encoding).decodeBinary(encoded, bytes, false, m_log) || bytes.empty()))
        return call.ends(failWith(m_log, "Failed to decode the text."));
    return call.endsTransfer(call.upload(remotePath, bytes));
}

bool ClsScp::DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* event) {
    Transfer call(*this, "DownloadFile", event);
    m_log.LogDataX("localPath", localPath);
    ReplacingOutput file;
    const auto create = [&] {
        return mayHoldFile(localPath, m_log) && file.create(localPath.getUtf8(), m_log) ? &file : nullptr;
    };
    const bool ok = call.download(remotePath, create);
    return call.endsTransfer(file.close(ok, m_log));
}

bool ClsScp::DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* event) {
    Transfer call(*this, "DownloadBinary", event);
    out.clear();
    return call.endsTransfer(call.download(remotePath, out));
}

bool ClsScp::DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event) {
    Transfer call(*this, "DownloadBd", event);
    return call.endsTransfer(call.download(remotePath, out.m_data));
}

bool ClsScp::DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* event) {
    Transfer call(*this, "DownloadString", event);
    out.clear();
    DataBuffer bytes;
    return call.endsTransfer(call.download(remotePath, bytes) && dbToXStringLossy(charset, bytes, out, m_log));
}

bool ClsScp::DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out,
                                   ProgressEvent* event) {
    Transfer call(*this, "DownloadBinaryEncoded", event);
    out.clear();
    DataBuffer bytes;
    return call.endsTransfer(call.download(remotePath, bytes) &&
                             (bytes.empty() || _clsEncode(encoding).encodeBinary(bytes, out, false, m_log)));
}

bool ClsScp::SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int mode, bool recurse,
                            ProgressEvent* event) {
    Transfer call(*this, "SyncTreeUpload", event);
    ScpTreeJob job = call.treeJob(localRoot, remoteRoot, recurse);
    job.rule = SyncRule::forUpload(mode, m_log);
    return call.ends(call.begin() && call.readModeOverride(job.modeOverride) && job.upload());
}

bool ClsScp::SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                              ProgressEvent* event) {
    Transfer call(*this, "SyncTreeDownload", event);
    ScpTreeJob job = call.treeJob(localRoot, remoteRoot, recurse);
    return call.ends(call.begin() && SyncRule::forDownload(mode, job.rule, m_log) && job.download());
}
