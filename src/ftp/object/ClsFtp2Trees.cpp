// Many files.

#include "core/base/_clsOwner.h"
#include "ftp/object/ClsFtp2Call.h"
#include "xml/ClsXml.h"

// A walk with the object's settings.
class ClsFtp2::Walk : public FtpWalk {
  public:
    Walk(ClsFtp2& object, Call& call)
        : FtpWalk(object.m_ftp, call.io, call.event, object.m_syncSpec, object.m_syncedFiles) {
        if (object.m_oldestDate.m_day != 0) m_oldestDate = object.m_oldestDate.toUnixTime_gmt64();
        m_sizesFirst = object.m_autoGetSizeForProgress;
    }
};

void ClsFtp2::get_SyncedFiles(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer paths(m_syncedFiles);
    paths.trimTrailingCRLFs();
    out.setFromSbUtf8(paths);
}

void ClsFtp2::put_SyncedFiles(const XString& paths) {
    CritSecExitor lock(this);
    m_syncedFiles.setString(paths.getUtf8());
}

void ClsFtp2::get_SyncPreview(XString& out) const { out.setFromSbUtf8(m_syncPreview.copy()); }

void ClsFtp2::SetOldestDate(const ZelvaneSysTime& time) {
    CritSecExitor lock(this);
    m_oldestDate.copyFrom(time);
}

void ClsFtp2::SetOldestDateStr(const XString& text) {
    Call call(*this, "SetOldestDateStr");
    if (ZelvaneSysTime time; time.setFromRfc822String(text.getUtf8(), call.log)) m_oldestDate.copyFrom(time);
}

// ---- One directory ----

int ClsFtp2::DeleteMatching(const XString& pattern, ProgressEvent* event) {
    Call call(*this, "DeleteMatching", event);
    return call.mayRun() ? Walk(*this, call).deleteMatching(trimmedUtf8(pattern).getString()) : -1;
}

int ClsFtp2::MGetFiles(const XString& pattern, const XString& localDir, ProgressEvent* event) {
    TransferCall call(*this, "MGetFiles", event);
    if (!call.mayRun()) return 0;
    return Walk(*this, call).getMatching(trimmedUtf8(pattern).getString(), XString(trimmedUtf8(localDir).getString()));
}

int ClsFtp2::MPutFiles(const XString& pattern, ProgressEvent* event) {
    TransferCall call(*this, "MPutFiles", event);
    return call.mayRun() ? Walk(*this, call).putMatching(XString(trimmedUtf8(pattern).getString())) : 0;
}

// ---- Upwards ----

bool ClsFtp2::putTree(Call& call, const XString& localDir, int mode, bool recurse, bool previewOnly) {
    m_syncedFiles.clear();
    StringBuffer preview;
    const bool ok =
        call.mayRun() && Walk(*this, call).putTree2(localDir, {mode, recurse, previewOnly ? &preview : nullptr});
    m_syncPreview.setString(preview);
    return call.finish(ok);
}

bool ClsFtp2::PutTree(const XString& localDir, ProgressEvent* event) {
    TransferCall call(*this, "PutTree", event);
    return putTree(call, localDir, FtpWalk::kUpAll, true, false);
}

bool ClsFtp2::SyncRemoteTree(const XString& localDir, int mode, ProgressEvent* event) {
    TransferCall call(*this, "SyncRemoteTree", event);
    return putTree(call, localDir, mode, true, false);
}

bool ClsFtp2::SyncRemoteTree2(const XString& localDir, int mode, bool recurse, bool previewOnly, ProgressEvent* event) {
    if (previewOnly) {
        Call call(*this, "SyncRemoteTree2", event);
        return putTree(call, localDir, mode, recurse, true);
    }
    TransferCall call(*this, "SyncRemoteTree2", event);
    return putTree(call, localDir, mode, recurse, false);
}

bool ClsFtp2::CreatePlan(const XString& localDir, XString& out, ProgressEvent* event) {
    Call call(*this, "CreatePlan", event);
    m_syncPreview.clear();
    StringBuffer plan;
    FtpWalk::Upload upload;
    upload.plan = &plan;
    return call.finish(call.mayRun() && Walk(*this, call).putTree2(localDir, upload), plan, out);
}

bool ClsFtp2::PutPlan(const XString& plan, const XString& donePath, ProgressEvent* event) {
    TransferCall call(*this, "PutPlan", event);
    return call.mayRun() && call.finish(Walk(*this, call).putPlan(plan.getUtf8Sb(), donePath));
}

// ---- Downwards ----

bool ClsFtp2::syncLocalTree(Call& call, const XString& localDir, int mode, bool recurse) {
    return call.mayRun() &&
           call.finish(Walk(*this, call).syncLocalTree(trimmedUtf8(localDir).getString(), mode, recurse));
}

bool ClsFtp2::DownloadTree(const XString& localDir, ProgressEvent* event) {
    TransferCall call(*this, "DownloadTree", event);
    return syncLocalTree(call, localDir, FtpWalk::kDownAll, true);
}

bool ClsFtp2::SyncLocalTree(const XString& localDir, int mode, ProgressEvent* event) {
    TransferCall call(*this, "SyncLocalTree", event);
    m_syncedFiles.clear();
    return syncLocalTree(call, localDir, mode, true);
}

bool ClsFtp2::SyncLocalDir(const XString& localDir, int mode, ProgressEvent* event) {
    TransferCall call(*this, "SyncLocalDir", event);
    m_syncedFiles.clear();
    return syncLocalTree(call, localDir, mode, false);
}

bool ClsFtp2::SyncDeleteRemote(const XString& localDir, ProgressEvent* event) {
    Call call(*this, "SyncDeleteRemote", event);
    m_syncedFiles.clear();
    return syncLocalTree(call, localDir, FtpWalk::kDeleteWhatIsMissing, true);
}

bool ClsFtp2::DirTreeXml(XString& out, ProgressEvent* event) {
    Call call(*this, "DirTreeXml", event);
    StringBuffer compact, indented;
    ClsXml* const xml = ClsXml::createNewCls();
    _clsOwner owner;
    owner.m_object = xml;
    return call.finish(xml && call.mayRun() && Walk(*this, call).dirTreeXml(compact) && xml->loadXml(compact, false) &&
                           xml->getXml(false, indented),
                       indented, out);
}

bool ClsFtp2::DeleteTree(ProgressEvent* event) {
    Call call(*this, "DeleteTree", event);
    return call.mayRun() && call.finish(Walk(*this, call).deleteTree());
}
