/*
 * Makes sure that a directory, or the one a file lies in, exists. The path is brought to forward
 * slashes and trimmed, then tried as a whole; if that fails, its levels are made one by one from
 * the top. Each attempt goes through createAndRecord, which notes just the levels that were really
 * created, so a caller can tell them from those that were there before.
 */
#include "core/files/DirAutoCreate.h"

#include <algorithm>
#include <cstring>

#include "core/containers/ExtPtrArraySb.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

static void normalise(const char* path, StringBuffer& out) {
    out.setString(path);
    std::replace(out.pCharAt(0), out.pCharAt(out.getSize()), '\\', '/');
    out.trim2();
}

bool DirAutoCreate::checkCreateFinalUtf8(const char* dir, bool& created, LogBase& log) {
    created = false;
    // No path and the current directory need no work and count as there, but not as created.
    if (!dir || !*dir || strcmp(dir, ".") == 0) return true;
    if (bool missing; FileSys::IsExistingDirectory(XString(dir), missing, nullptr)) return true;
    created = FileSys::createDir(XString(dir), &log);
    return created;
}

static bool createAndRecord(const char* dir, ExtPtrArraySb* record, LogBase& log) {
    bool created;
    if (!DirAutoCreate::checkCreateFinalUtf8(dir, created, log)) return false;
    if (!created || !record) return true;
    StringBuffer entry(dir);
    entry.appendChar('D');
    return record->appendString(entry.getString());
}

static bool cannotEnsure(const char* message, const char* path, LogBase& log) {
    log.LogError(message);
    log.LogData("path", path);
    return false;
}

bool DirAutoCreate::ensureDirUtf8_2(const char* dir, ExtPtrArraySb* created, LogBase& log) {
    LogContextExitor context(log, "ensureDir");
    StringBuffer path;
    normalise(dir, path);
    if (path.getSize() == 0) return true;
    char* text = path.pCharAt(0);
    // The search begins behind the root, so the root is never treated as a level to create.
    // Without a further slash there is just one level, and the first attempt is the final one.
    char* slash = strchr(text + _zvFilePath::rootLength(text), '/');
    LogNull quiet;  // mostly all levels but the last exist; when not, this is no failure yet
    if (createAndRecord(text, created, slash ? quiet : log)) return true;
    if (!slash) return cannotEnsure("Cannot ensure directory existence (1)", text, log);
    // The path is cut in place: for "a/b/c" the zero stands first behind "a", then behind "a/b".
    // The slash must be back before the next search, which would otherwise stop at the zero.
    for (; slash; slash = strchr(slash + 1, '/')) {
        *slash = 0;
        if (!createAndRecord(text, created, log))
            return cannotEnsure("Cannot ensure directory existence (2)", text, log);
        *slash = '/';
    }
    return createAndRecord(text, created, log) || cannotEnsure("Cannot ensure directory existence (3)", text, log);
}

bool DirAutoCreate::ensureFileUtf8_2(const char* filePath, StringBuffer& dirOut, ExtPtrArraySb* created, LogBase& log) {
    LogContextExitor context(log, "ensureFile");
    if (!filePath) return failWith(log, "No filePath");
    normalise(filePath, dirOut);
    const char* last = strrchr(dirOut.getString(), '/');
    if (!last || last == dirOut.getString()) return true;
    // For "x/y/f.txt" the last slash is at 3, which leaves "x/y".
    dirOut.chopAt(static_cast<unsigned int>(last - dirOut.getString()));
    return ensureDirUtf8_2(dirOut.getString(), created, log);
}
