/*
 * Decides which files a tree synchronisation copies, and gathers the local side of the comparison.
 * A mode number is looked up in one table, in the column for uploads or for downloads, and gives a
 * rule of four flags, which decide applies to a source and its target. The listing reads a single
 * directory without going down into it, and its sizes and times can serve as either of the two.
 */
#include "ssh/scp/SyncRule.h"

#include <algorithm>

#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFindFile.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/files/LocalPaths.h"

// Upload mode 5 takes missing, newer and differently sized files, but download mode 5 leaves out
// the merely newer ones. Download mode 4 is in no row, and so it is refused.
static constexpr struct Mode {
    int ofUpload, ofDownload;
    SyncRule rule;  // all, missing, newer, otherSize
    const char* what;
} kModes[] = {
    {0, 0, {true, true, false, false}, "all files."},
    {1, 1, {false, true, false, false}, "only missing files."},
    {2, 2, {false, true, true, false}, "missing and newer files."},
    {3, 3, {false, false, true, false}, "only newer (already existing) files."},
    {4, 5, {false, true, false, true}, "missing or files with size differences."},
    {5, 6, {false, true, true, true}, "missing, newer, or files with size differences."},
};

// Without a matching row `rule` stays untouched, and forUpload relies on that for its fallback.
static bool findMode(int Mode::*number, int mode, const char* verb, SyncRule& rule, LogBase& log) {
    for (const Mode& row : kModes) {
        if (row.*number != mode) continue;
        StringBuffer line;
        line.append_d("mode %d: ", mode);
        line.append2(verb, row.what);
        log.LogInfo(line.getString());
        rule = row.rule;
        return true;
    }
    return false;
}

SyncRule SyncRule::forUpload(int mode, LogBase& log) {
    SyncRule rule = kModes[1].rule;
    if (!findMode(&Mode::ofUpload, mode, "Upload ", rule, log))
        log.LogData("warning", "The mode isn't known, and was taken for 1: only missing files are uploaded.");
    return rule;
}

bool SyncRule::forDownload(int mode, SyncRule& rule, LogBase& log) {
    return findMode(&Mode::ofDownload, mode, "Download ", rule, log) || failWith(log, "Not a valid mode");
}

// The first flag that applies gives the reason. With `newer` and `otherSize`, a source of 10 bytes
// against 12 gives kSizeDiffers even if it is older. Equal times aren't newer.
SyncRule::Reason SyncRule::decide(const File& source, const File* target) const {
    if (all) return kAll;
    if (!target) return missing ? kMissing : kSkip;
    if (otherSize && source.size != target->size) return kSizeDiffers;
    return newer && source.modified > target->modified ? kNewer : kSkip;
}

bool listLocalEntries(const XString& dir, const FileMatchingSpec& patterns, bool withDirs,
                      std::vector<LocalEntry>& entries, LogBase& log) {
    _zvFindFile found;
    if (!found.ffOpenDir2(dir, log)) return false;
    for (XString name; found.m_hasEntry; found.ffNextDirEntry2(log)) {
        found.getFfFilename(name);
        if (name.equalsUtf8(".") || name.equalsUtf8("..")) continue;
        if (found.isDirectory()) {
            if (!withDirs || patterns.skipDirectory(name.getUtf8Sb())) continue;
        } else if (patterns.skipFile(name.getUtf8Sb())) {
            continue;
        }
        ZelvaneFileTime modified;
        found.getLastWriteTime(modified);
        entries.push_back({textOfLocalName(name.getUtf8()).getString(),
                           found.isDirectory(),
                           {found.getFileSize64(), modified.toUnixTime64()}});
    }
    logSkippedLinks(dir.getUtf8(), log);
    // The order in which a file system lists its entries varies; sorted, the same tree is always
    // handled in the same order.
    std::sort(entries.begin(), entries.end(), [](const LocalEntry& a, const LocalEntry& b) { return a.name < b.name; });
    return true;
}

void appendSyncedPath(const char* path, StringBuffer& lines) { lines.append2(path, kIsWindows ? "\r\n" : "\n"); }
