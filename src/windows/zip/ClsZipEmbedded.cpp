// The ZIP object keeps archives among the resources of a program.
#include "archive/zip/ClsZip.h"
#include "core/files/FileSys.h"
#include "windows/formats/ExeImage.h"
#include "windows/zip/ReplaceFile.h"
// The system's header comes last.
#include "core/platform/Win32.h"

static bool exists(const XString& path) { return FileSys::fileExistsUtf8(path.getUtf8(), nullptr, nullptr); }

static bool rewrite(const XString& exePath, LogBase& log, const std::function<void(ExeImage&)>& change) {
    const std::unique_ptr<ExeImage> exe = ExeImage::loadExe(exePath.getUtf8(), log);
    if (!exe) return false;
    change(*exe);
    return replaceExeFile(exePath, "Failed to get temp filename.", log,
                          [&](_zvOutput& output) { return exe->writeExe(output, log); });
}

bool ClsZip::AddEmbedded(const XString& exePath, const XString& name, const XString& zipPath) {
    Call call(*this, "AddEmbedded");
    return call.ends(
        rewrite(exePath, m_log, [&](ExeImage& exe) { exe.addNamedResource(name.getUtf8(), zipPath.getUtf8()); }));
}

bool ClsZip::ReplaceEmbedded(const XString& exePath, const XString& name, const XString& zipPath) {
    Call call(*this, "ReplaceEmbedded");
    return exists(zipPath) && exists(exePath) && rewrite(exePath, m_log, [&](ExeImage& exe) {
               exe.removeNamedResource(name.getUtf8());
               exe.addNamedResource(name.getUtf8(), zipPath.getUtf8());
           });
}

bool ClsZip::RemoveEmbedded(const XString& exePath, const XString& name) {
    Call call(*this, "RemoveEmbedded");
    return exists(exePath) && rewrite(exePath, m_log, [&](ExeImage& exe) { exe.removeNamedResource(name.getUtf8()); });
}

bool ClsZip::openResource(const ExeImage& exe, const XString& name, const char* notFound) {
    std::string_view bytes;
    if (exe.getNamedResource(name.getUtf8(), bytes)) return openFromMemory(bytes.data(), bytes.size(), m_log);
    m_log.LogError(notFound);
    m_log.LogDataX("resourceName", name);
    return false;
}

bool ClsZip::OpenEmbedded(const XString& exePath, const XString& name) {
    Call call(*this, "OpenEmbedded");
    if (const std::unique_ptr<ExeImage> exe = ExeImage::loadExe(exePath.getUtf8(), m_log))
        return openResource(*exe, name, "Resource not found within EXE");
    m_log.LogError("Failed to open EXE");
    m_log.LogDataX("exeFile", exePath);
    return false;
}

bool ClsZip::OpenMyEmbedded(const XString& name) {
    Call call(*this, "OpenMyEmbedded");
    m_log.LogDataLong("oemCodePage", m_system->oemCodePage);
    StringBuffer path;
    const std::unique_ptr<ExeImage> exe =
        Win32::appendProgramPath(path) ? ExeImage::loadExe(path.getString(), m_log) : nullptr;
    return exe ? openResource(*exe, name, "Resource not found within my EXE")
               : failWith(m_log, "Failed to open my EXE");
}
