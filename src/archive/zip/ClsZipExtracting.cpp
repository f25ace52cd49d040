/*
 * Unzips entries of the object's archive to a directory in two passes under one ZipSystem::Pass.
 * The first walks the archive in order, drops what exists already, isn't newer, doesn't match or
 * is refused by the application, and sums up the sizes, so that progress has its total before
 * extraction starts. The second extracts what was selected and counts the files. A single entry,
 * which may belong to another archive, is extracted on its own without any selection.
 */
#include <algorithm>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "archive/zip/ZipEvents.h"
#include "archive/zip/ZipExtractor.h"
#include "core/base/MethodCall.h"
#include "core/progress/ProgressMonitor.h"
#include "core/strings/names/FilePattern.h"

static constexpr char kAborted[] = "Unzip aborted by application";

// `selected` gets plain pointers that it doesn't own, so the entries must outlive unzipSelected().
// False means that the application aborted; an empty selection is still true.
bool ClsZip::selectForUnzip(ZipExtractor& extractor, bool onlyNewer, const XString* pattern, ProgressMonitor& monitor,
                            ProgressEvent* event, std::vector<ZipEntryBase*>& selected) {
    constexpr unsigned int kEntriesPerCheck = 50;
    uint64_t total = 0;
    for (unsigned int i = 0; ZipEntryBase* entry = m_system->zipEntryAt(i); ++i) {
        if (i % kEntriesPerCheck == 0 && monitor.abortCheck(m_log)) return failWith(m_log, kAborted);
        const std::string name = entry->_get_FileNameUtf8();
        const int64_t packed = entry->_get_CompressedLength64(), size = entry->_get_UncompressedLength64();
        const bool isDirectory = entry->_get_IsDirectory();
        // Tested before the pattern, so the skip events also come for files that the pattern would
        // have left out. isNewer() isn't asked about directories, and existsOnDisk() isn't called
        // when overwriting is on.
        if ((onlyNewer && !isDirectory && !extractor.isNewer(*entry)) ||
            (!m_system->overwriteExisting && extractor.existsOnDisk(*entry))) {
            raiseEvent(event, [&](ProgressEvent& e) { e.pevSkippedForUnzip(name.c_str(), packed, size, isDirectory); });
            raiseInfo(event, "skippedForUnzip", name.c_str());
            continue;
        }
        if (pattern && !matchesFilePattern(name.c_str(), pattern->getUtf8(), m_system->caseSensitive)) continue;
        bool skip = false;
        raiseEvent(event, [&](ProgressEvent& e) { e.pevToBeUnzipped(name.c_str(), packed, size, isDirectory, skip); });
        if (skip) continue;
        selected.push_back(entry);
        // Capped so that the total still fits the signed log value: with both terms between 0 and
        // INT64_MAX the unsigned sum can't wrap.
        if (!isDirectory) total = std::min<uint64_t>(total + size, INT64_MAX);
    }
    m_log.LogDataInt64("totalSizeToUnzip", total);
    monitor.progressReset(total, m_log);
    return true;
}

// An entry that fails doesn't stop the others.
int ClsZip::unzipSelected(ZipExtractor& extractor, const std::vector<ZipEntryBase*>& selected, ProgressMonitor& monitor,
                          ProgressEvent* event) {
    int count = 0;
    bool ok = true, stop = false;
    for (size_t i = 0; i < selected.size() && !stop; ++i) {
        ZipEntryBase& entry = *selected[i];
        const ZipExtractor::Result result = extractor.extract(entry);
        ok &= result != ZipExtractor::kFailed;
        // Directories raise events below but aren't counted.
        count += result == ZipExtractor::kFile;
        if (event && (result == ZipExtractor::kFile || result == ZipExtractor::kDirectory)) {
            const std::string name = entry._get_FileNameUtf8();
            raiseEvent(event, [&](ProgressEvent& e) {
                e.pevFileUnzipped(name.c_str(), entry._get_CompressedLength64(), entry._get_UncompressedLength64(),
                                  entry._get_IsDirectory(), stop);
            });
            if (!stop) raiseInfo(event, "fileUnzipped", name.c_str());
        }
        // A stop set in pevFileUnzipped isn't a failure and leaves the count as the result,
        // whereas an abort found here makes the result -1.
        if (!stop && monitor.abortCheck(m_log)) {
            ok = failWith(m_log, kAborted);
            stop = true;
        }
    }
    if (!stop) monitor.consumeRemaining(m_log);
    m_log.LogDataLong("numUnzipped", count);
    // With five files selected and one failing, the log says 4 but the caller gets -1.
    return ok ? count : -1;
}

int ClsZip::UnzipCommon(const char* method, const XString& dir, Extraction how, const XString* pattern,
                        ProgressEvent* event) {
    Call call(*this, method);
    ZipSystem::Pass pass(*m_system);
    raiseStage(event, &ProgressEvent::pevUnzipBegin, "unzipBegin");
    m_log.LogDataLong("oemCodePage", m_system->oemCodePage);
    m_log.LogDataX("unzipDir", dir);
    if (pattern) m_log.LogDataX("matchPattern", *pattern);
    m_log.LogDataLong("onlyNewer", how == kNewer);
    m_log.LogDataLong("ignoreZipDirs", how == kFlat);

    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    ZipExtractor extractor(*m_system, dir, {how == kFlat, m_system->overwriteExisting, m_system->ignoreAccessDenied},
                           monitor, m_log);
    std::vector<ZipEntryBase*> selected;
    const int count = selectForUnzip(extractor, how == kNewer, pattern, monitor, event, selected)
                          ? unzipSelected(extractor, selected, monitor, event)
                          : -1;
    if (count < 0) m_log.LogError("Not all files extracted successfully.");
    // An empty selection gives 0, which counts as success, so an archive without entries only
    // earns this warning.
    if (m_system->numZipEntries() == 0) m_log.LogData("warning", "No archive is open, or it has no entries.");
    raiseStage(event, &ProgressEvent::pevUnzipEnd, "unzipEnd");
    call.ends(count >= 0);
    return count;
}

// The entry may be another archive's, so this one's ZipSystem isn't locked.
bool ClsZip::ExtractOne(ClsZipEntry& entry, const XString& dir, ProgressEvent* event) {
    MethodCall call(*this, "ExtractOne");
    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    const bool ok = entry.extract(dir, false, monitor, m_log);
    // The ID is 0 once the entry is gone, which gives the log this reason beside whatever
    // extract() noted.
    if (entry.get_EntryID() == 0) m_log.LogError(entry.kGone);
    return call.ends(ok);
}
