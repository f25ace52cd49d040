#include <cstring>

#include "core/base/Lasting.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/XString.h"
#include "crypto/random/ZelvaneRand.h"

namespace {

constexpr int kMaxTaken = 201;  // names that exist already, before the search is given up
constexpr int kFirstLogged = 12;

// dir/name_XXXX.ext
void drawName(const XString& baseName, const XString& dir, XString& out) {
    StringBuffer stem(_zvFilePath::finalPart(baseName.getUtf8()));
    if (stem.getSize() == 0) stem.append("x");
    StringBuffer extension(".tmp");
    if (const char* dot = stem.findLastChar('.')) {
        extension.setString(dot);
        stem.chopAtLastChar('.');
    }
    stem.appendChar('_');
    FileSys::AppendRandomStr(stem);
    stem.append(extension);
    XString name;
    name.takeFromUtf8Sb(stem);
    _zvFilePath::CombineDirAndFilename(dir, name, out);
}

}  // namespace

void FileSys::getFinalFilenamePartLinuxUtf8(const char* path, XString& out) {
    out.setFromUtf8(_zvFilePath::finalPart(path));
}

void FileSys::getFinalFilenamePartLinuxSb(const char* path, StringBuffer& out) {
    out.setString(_zvFilePath::finalPart(path));
}

void FileSys::GetTemporaryPath(XString& out) {
    // Read once, so that a process never has its files in two places.
    struct Path : StringBuffer {
        Path() { SystemFiles::appendTemporaryDirectory(*this); }
    };
    out.setFromSbUtf8(lasting<Path>());
}

void FileSys::AppendRandomStr(StringBuffer& sb) {
    for (int i = 0; i < 4; i++) sb.appendChar("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"[ZelvaneRand::randomInt(0, 35)]);
}

bool FileSys::GetTempFilename3(const XString& baseName, const XString& dir, XString& out, LogBase& log) {
    LogContextExitor context(log, "getTempFilename");
    XString path;
    for (int taken = 0; taken < kMaxTaken; taken++) {
        drawName(baseName, dir, path);
        if (!fileExistsUtf8(path.getUtf8(), nullptr, nullptr)) return out.copyFromX(path);
        if (taken + 1 >= kFirstLogged) log.LogData("targetAlreadyExists", path.getUtf8());
    }
    out.clear();
    return false;
}

bool FileSys::GetTempFilename2(const XString& baseName, XString& out, LogBase& log) {
    XString dir;
    GetTemporaryPath(dir);
    return GetTempFilename3(baseName, dir, out, log);
}

bool FileSys::GetTempFilename3Utf8(const char* baseName, const char* dir, StringBuffer& out, LogBase& log) {
    XString path;
    return GetTempFilename3(XString(baseName), XString(dir), path, log) && out.append(path.getUtf8());
}

bool FileSys::GetTempFilename2Utf8(const char* baseName, StringBuffer& out, LogBase& log) {
    XString path;
    return GetTempFilename2(XString(baseName), path, log) && out.append(path.getUtf8());
}

bool FileSys::GetTemporaryFilename(const XString& dir, const XString& baseName, XString& out, LogBase& log) {
    return GetTempFilename3(baseName, dir, out, log);
}

// The file is created under its name in one step, for nobody else to have prepared or to read.
bool FileSys::WriteTempFile(const XString& dir, const XString& baseName, const char* data, unsigned int n, XString& out,
                            LogBase* log) {
    XString path;
    ZelvaneHandle* file = nullptr;
    int code = kExists;
    for (int taken = 0; !file && code == kExists && taken < kMaxTaken; taken++) {
        drawName(baseName, dir, path);
        file = createExclusive(path, code, nullptr);
    }
    out.clear();
    if (!file) {
        if (log) log->LogError("Failed to create a temporary file.");
        if (log) log->LogData("path", path.getUtf8());
        return false;
    }
    bool written = n == 0 || file->writeFile64(data, n, nullptr, log);
    written = file->closeHandle() && written;
    delete file;
    if (written && out.copyFromX(path)) return true;
    deleteFileX(path, nullptr);
    return false;
}
