/*
 * Handles drafts, copies and delayed directory times, and leaves the system's part to
 * createIfFree, createUnnamed and replace. Content goes into a draft, which takes the wanted name
 * only when it is closed and whole. Directory times wait in m_dirTimes, since each file that comes
 * into a directory changes its time.
 */
#include "core/files/EnclosedDir.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneFileTime.h"

static constexpr char kDraftStart[] = "zvz_", kDraftEnd[] = ".tmp";

bool EnclosedDir::fail(const char* message, const char* name, LogBase& log) const {
    if (log.isDiscarding()) return false;
    StringBuffer path;
    _zvFilePath::join(m_path.getString(), name, path);
    SystemFiles::logFailure(message, "path", XString(path.getString()), log);
    return false;
}

void EnclosedDir::setDirTime(const char* name, const ZelvaneFileTime& time) {
    std::string dir = name;
    // "a/b/" and "a/b" become one key. With the slash left on, the last part would be empty and
    // getStatus would look for nothing.
    dir.erase(dir.find_last_not_of('/') + 1);
    m_dirTimes[dir] = time.toUnixTime64();
}

void EnclosedDir::finishDirTimes() {
    LogNull log;
    FileStatus status;
    ZelvaneFileTime time;
    for (const auto& [name, seconds] : m_dirTimes) {
        time.fromUnixTime64(seconds);
        // A name that is gone by now, or belongs to a file or link, is passed over.
        if (getStatus(name.c_str(), status, log) && status.type == FileStatus::kDirectory)
            setFileTime(name.c_str(), time, log);
    }
    m_dirTimes.clear();
}

bool EnclosedDir::isDraft(const char* name) {
    const StringBuffer last(_zvFilePath::finalPart(name));
    return last.beginsWith(kDraftStart) && last.endsWith(kDraftEnd);
}

void EnclosedDir::drawDraftName(const char* name, StringBuffer& draft) {
    draft.weakClear();
    draft.appendN(name, static_cast<unsigned int>(_zvFilePath::finalPart(name) - name));
    draft.append(kDraftStart);
    FileSys::AppendRandomStr(draft);
    draft.append(kDraftEnd);
}

bool EnclosedDir::createDraft(const char* name, StringBuffer& draft, ZelvaneHandle& file, LogBase& log) {
    constexpr int kMostTries = 100;
    Creation creation = isFileName(_zvFilePath::finalPart(name)) ? kNameTaken : kFailed;
    // The empty draft name is the sign by which replace, placeIfFree and discard know a file
    // without a name.
    if (creation == kNameTaken && createUnnamed(name, file, log)) {
        draft.clear();
        creation = kCreated;
    }
    // Only a taken name is worth another random one; other failures end the loop at once.
    for (int i = 0; creation == kNameTaken && i < kMostTries; ++i) {
        drawDraftName(name, draft);
        creation = createIfFree(draft.getString(), file, log);
    }
    m_refused = creation == kDenied;
    if (creation == kCreated) {
        file.useLargeBuffer();
        return true;
    }
    return fail("Failed to create file.", name, log);
}

bool EnclosedDir::copyFile(ZelvaneHandle& from, const char* name, LogBase& log) {
    StringBuffer draft;
    ZelvaneHandle to;
    if (!from.isHandleOpen() || !createDraft(name, draft, to, log)) return false;
    const bool isWhole = FileSys::copyFileData(from, to, from.fileSize64(&log), false, nullptr, &log);
    // The close comes first so that it happens even after a failed copy, and its own failure also
    // keeps the draft from getting the name.
    if (to.closeHandle() && isWhole && replace(draft.getString(), name, log)) return true;
    discard(draft.getString(), log);
    return false;
}
