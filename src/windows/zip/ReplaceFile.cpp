#include "windows/zip/ReplaceFile.h"

#include <memory>

#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/log/LogBase.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/streams/OutputFile.h"

// Wine replaces such a file, too.
static bool isReadOnly(const XString& path) {
    constexpr unsigned int kReadOnly = 1;
    FileStatus status;
    return Psdk::zv_stat(path.getUtf8(), &status) == 0 && status.attributes & kReadOnly;
}

static bool moveIntoPlace(const XString& from, const XString& to, LogBase& log) {
    if (!isReadOnly(to) && StandIn::putInPlace(from, to, StandIn::kNewFile, &log)) return true;
    if (FileSys::fileExistsUtf8(to.getUtf8(), nullptr, nullptr)) log.LogError("Failed to delete existing EXE file");
    log.LogDataX("fromFilename", from);
    log.LogDataX("toFilename", to);
    return failWith(log, "Failed to move EXE file");
}

bool replaceExeFile(const XString& path, const char* cannotCreate, LogBase& log,
                    const std::function<bool(_zvOutput&)>& write) {
    constexpr int kMode = 0755;
    XString beside;
    const std::unique_ptr<ZelvaneHandle> handle(StandIn::createBeside(path, kMode, beside, &log));
    if (!handle) return failWith(log, cannotCreate);
    const DraftRemover remover(beside);
    OutputFile file(beside.getUtf8(), *handle);
    const bool isWritten = write(file);
    if (!file.closeHandle(&log) || !isWritten || !moveIntoPlace(beside, path, log)) return false;
    beside.clear();
    return true;
}
