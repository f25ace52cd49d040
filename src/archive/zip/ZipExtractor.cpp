/*
 * Puts single archive entries on disk. extract() turns an entry's name into one below the target
 * directory, opens that directory, then either makes a directory or lets extractFile() inflate the
 * data into an EnclosedOutput; rights, time and attributes follow once that has closed well.
 * existsOnDisk() and isNewer() go through the same place() and m_dir, so they look where extract()
 * would write. The Result tells the caller what became of the entry, and details of a failure go
 * to the log.
 */
#include "archive/zip/ZipExtractor.h"

#include <algorithm>

#include "archive/zip/format/ZipEntryInfo.h"
#include "archive/zip/ZipSystem.h"
#include "core/files/_zvFilePath.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/SystemFiles.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/EnclosedOutput.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

ZipExtractor::ZipExtractor(ZipSystem& system, const XString& dir, const Options& options, ProgressMonitor& monitor,
                           LogBase& log)
    : m_system(system), m_path(dir.getUtf8()), m_options(options), m_params(&monitor), m_log(log) {
    // A blank path means the current directory. Left empty, the path that hideIfHidden() joins
    // with "/" would begin at the root.
    m_path.trim2();
    if (m_path.getSize() == 0) m_path.setString(".");
    m_dir.m_source.setString(system.firstArchivePath());
}

// The name below the directory. False when there is none.
bool ZipExtractor::place(const ZipEntryBase& entry, std::string& name) const {
    if (!entry.getPathWithin(m_options.discardPaths, name)) return false;
    // A Windows name can depend on the archive's other entries, so the shared system works it out;
    // discardPaths chooses between its flat and its full tree.
    if (kIsWindows) name = m_system.windowsPathFor(name, entry._get_IsDirectory(), m_options.discardPaths);
    return true;
}

// ---- What is there ----

bool ZipExtractor::getStatus(const ZipEntryBase& entry, FileStatus& status) {
    std::string name;
    LogNull quiet;
    // Finding nothing is an ordinary answer here, so the steps report to a quiet log. A name
    // without a place and a directory that can't be opened also count as "no file".
    return place(entry, name) && m_dir.open(m_path.getString(), quiet) && m_dir.getStatus(name.c_str(), status, quiet);
}

bool ZipExtractor::existsOnDisk(const ZipEntryBase& entry) {
    FileStatus status;
    return getStatus(entry, status);
}

bool ZipExtractor::isNewer(const ZipEntryBase& entry) {
    FileStatus status;
    const ZipEntryInfo* const info = entry.info();
    // Without info or without a file the entry counts as newer. Equal times don't: 1000 against
    // 1000 is false.
    return !info || !getStatus(entry, status) || secondsOf(*info) > status.modified;
}

// Many archives have the time only as the clock showed it where they were made.
long long ZipExtractor::secondsOf(const ZipEntryInfo& info) {
    // A UTC time needs no conversion and goes first; the DOS fields are only the fallback.
    if (info.utcSeconds) return *info.utcSeconds;
    // The date takes the high 16 bits and the time the low ones, so one comparison covers both:
    // 0x5A21 and 0x6000 give 0x5A216000.
    const uint32_t both = uint32_t{info.record.date} << 16 | info.record.time;
    // A negative m_lastSeconds means that nothing is remembered yet. A time that itself converts
    // to a negative number is just converted again.
    if (m_lastSeconds < 0 || both != m_lastDosTime) {
        ZelvaneSysTime local;
        ZipEntryBase::DosTime{info.record.date, info.record.time}.toLocal(local);
        m_lastDosTime = both;
        m_lastSeconds = local.toUnixTime_gmt64();
    }
    return m_lastSeconds;
}

// ---- Writing ----

void ZipExtractor::setTime(const ZipEntryBase& entry, const char* name) {
    const ZipEntryInfo* const info = entry.info();
    // An empty name stands for the target directory itself, which keeps its own time.
    if (!info || !*name) return;
    ZelvaneFileTime time;
    time.fromUnixTime64(secondsOf(*info));
    if (entry._get_IsDirectory())
        m_dir.setDirTime(name, time);
    else
        m_dir.setFileTime(name, time, m_log);
}

void ZipExtractor::hideIfHidden(const ZipEntryBase& entry, const std::string& name) const {
    const ZipEntryInfo* const info = entry.info();
    // setAttributes() gets a full path, unlike the calls on m_dir, which take names below it.
    if (info && info->record.externalAttributes & Zip::kHiddenAttribute)
        SystemFiles::setAttributes((m_path.getString() + ("/" + name)).c_str(),
                                   Zip::kHiddenAttribute | Zip::kArchiveAttribute);
}

ZipExtractor::Result ZipExtractor::failed(const char* tag, const std::string& name) {
    StringBuffer path;
    _zvFilePath::join(m_path.getString(), name.c_str(), path);
    // Logs the name as it is below the directory, then the joined path under the caller's tag. The
    // result is fixed, so that callers can return it directly.
    m_log.LogData("failedPath", name.c_str());
    m_log.LogDataSb(tag, path);
    return kFailed;
}

ZipExtractor::Result ZipExtractor::failedFile(const std::string& name) { return failed("UnzipFailedFilename", name); }

ZipExtractor::Result ZipExtractor::failedDir(const std::string& name) {
    // insert() tells whether the directory is new to the set. If 500 files need a directory that
    // can't be made, it is logged once, yet each file returns kFailed.
    return m_failedDirs.insert(name).second ? failed("UnzipFailedDir", name) : kFailed;
}

ZipExtractor::Result ZipExtractor::extract(ZipEntryBase& entry) {
    const bool isDirectory = entry._get_IsDirectory();
    // Flat extraction has no use for directories: they count as done, and the disk isn't touched.
    if (isDirectory && m_options.discardPaths) return kDirectory;
    std::string name;
    // A directory may have an empty name, which is the target itself; a file needs a name to be
    // written to.
    if (!place(entry, name) || (name.empty() && !isDirectory)) {
        m_log.LogError("The entry's name is none within the directory.");
        return failedFile(entry._get_FileNameUtf8());
    }
    // The flag stays set for the life of this object, so after one failure later entries fail
    // without another attempt.
    if (m_hasNoDir || !m_dir.open(m_path.getString(), m_log)) {
        m_hasNoDir = true;  // said once, not for each entry
        return kFailed;
    }
    // The parent directories come first. For "a/b/c.txt" a failure is reported for "a/b", so its
    // other files don't log it again.
    if (!isDirectory)
        return m_dir.createDirOf(name.c_str(), m_log) ? extractFile(entry, name)
                                                      : failedDir(name.substr(0, name.rfind('/')));
    if (!m_dir.createDir(name.c_str(), m_log)) return failedDir(name);
    // Rights of 0, like missing info, mean that there is nothing to apply.
    if (const uint32_t rights = entry.info() ? entry.info()->record.unixRights() : 0)
        m_dir.setDirRights(name.c_str(), rights, m_log);
    setTime(entry, name.c_str());
    return kDirectory;
}

ZipExtractor::Result ZipExtractor::notCreated(const ZipEntryBase& entry, const std::string& name) {
    // Nothing will be inflated, so the entry's whole size is counted as progress here; otherwise
    // the total would fall short.
    m_params.m_progressMonitor->consumeProgressNoAbort(entry._get_UncompressedLength64(), m_log);
    // The file manager of Windows keeps Thumbs.db open, and makes it anew when it's missing.
    const bool isTolerated =
        StringBuffer(name.c_str()).endsWith("Thumbs.db") || (m_dir.refused() && m_options.ignoreAccessDenied);
    if (!isTolerated) return failedFile(name);
    m_log.LogData("skippedFile", name.c_str());
    return kLeftOut;
}

ZipExtractor::Result ZipExtractor::extractFile(ZipEntryBase& entry, const std::string& name) {
    FileStatus status;
    const bool isEmpty = entry._get_UncompressedLength64() == 0;  // so cloud stores list directories, too
    // The disk is asked only where the answer matters. Without overwrite, whatever has the name
    // stays. With it, an empty entry "photos" is left out if "photos" is a directory, but still
    // replaces a file.
    if ((isEmpty || !m_options.overwrite) && m_dir.getStatus(name.c_str(), status, m_log) &&
        (!m_options.overwrite || status.type == FileStatus::kDirectory))
        return kLeftOut;

    EnclosedOutput file(m_dir, name.c_str());
    _zvOutput* const content = file.create(m_log);
    if (!content) return notCreated(entry, name);
    content->m_consumeProgress = true;
    // The argument is evaluated first: the entry is inflated, then close() learns whether that
    // worked. Both must succeed before anything is applied to the file.
    if (file.close(entry._inflateToOutput(*content, m_params, m_log), m_log)) {
        if (const uint32_t rights = entry.info() ? entry.info()->record.unixRights() : 0)
            m_dir.setRights(name.c_str(), rights, m_log);
        // The time is set after the content is complete, since writing would change it.
        setTime(entry, name.c_str());
        hideIfHidden(entry, name);
        // insert() fails when this object has already written the same name, as with two entries
        // "a.txt" and overwrite on. Names are compared exactly, case included.
        if (!m_files.insert(name).second)
            m_log.LogData("warning", ("Of several files with this name, only the last one stays: " + name).c_str());
        if (entry.info() && entry.info()->record.isLink())
            m_log.LogData("warning", ("This link became a file that holds its target: " + name).c_str());
        return kFile;
    }
    m_log.LogError("Unzip failed");
    return failedFile(name);
}
