/*
 * Turns the entries that the base class reads into directories and files on disk. For each one,
 * beginEntry works out the path, asks the filter and the event handler, and then makes the
 * directory, copies a linked file or opens a file as the sink. endEntry closes that file, sets its
 * time and counts the entry. Between the two, m_file owns the open file and m_counts tells whether
 * the entry counts.
 */
#include "archive/TarExtractor.h"

#include <cstring>
#include <memory>
#include <new>

#include "archive/PathFilter.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/progress/RaiseEvent.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/OutputFile.h"
#include "core/time/ZelvaneFileTime.h"

TarExtractor::TarExtractor(const Settings& settings, const PathFilter& filter, ProgressEvent* event)
    : TarReader(settings.charset.getUtf8()),
      m_extracts(!settings.suppressOutput),
      m_settings(settings),
      m_filter(filter),
      m_event(event) {}

// A file is still open here when reading broke off within an entry.
TarExtractor::~TarExtractor() { delete m_file; }

// ---- Where entries go ----

// Blanks around the dots count as nothing, since some systems drop them.
static bool leadsUp(const char* path) {
    // In "a/ .. /b" the second part leads up. In "a/..b" none does, as more than blanks follows
    // the dots.
    for (const char* part = path; *part;) {
        const size_t n = strcspn(part, "/");
        const char* const dots = part + strspn(part, " \t\r\n");
        if (!strncmp(dots, "..", 2) && dots + 2 + strspn(dots + 2, " \t\r\n") == part + n) return true;
        // Steps over the slash, but not past the end of the text.
        part += n + (part[n] == '/');
    }
    return false;
}

// Tells the name without what the settings drop of it, and the path below the directory. False when it would lead out.
bool TarExtractor::place(const StringBuffer& name, XString& relative, XString& path) const {
    getPath(name, relative);
    if (m_settings.discardPaths) _zvFilePath::GetFinalFilenamePart(relative, relative);
    if (m_settings.noAbsolutePaths) _zvFilePath::AbsoluteToRelative(relative);
    // Checked after the settings had their effect: with discarded paths, "../a.txt" is just
    // "a.txt" by now and passes.
    if (leadsUp(relative.getUtf8())) return false;
    if (m_settings.untarFromDir.isEmpty())
        path.copyFromX(relative);
    else
        _zvFilePath::CombineDirAndFilepath(m_settings.untarFromDir, relative, path);
    return true;
}

// False for "docs/" and "docs/.", which mean a directory whatever the header says.
static bool namesFile(const XString& relative) {
    const char* const last = _zvFilePath::finalPart(relative.getUtf8());
    return *last && strcmp(last, ".") != 0;
}

bool TarExtractor::beginEntry(const TarHeader& header, _zvOutput*& sink, LogBase& log) {
    XString relative, path;
    m_counts = place(header.fullPath, relative, path) && !m_filter.excludeByMatch(relative);
    if (!m_counts || !m_extracts) {
        // place fills relative even when it returns false, so the log can name what is skipped.
        if (m_settings.debugLog) log.LogDataX(m_counts ? "entry" : "skipping", relative);
        return true;
    }
    const bool isDirectory = header.isDirectory() || !namesFile(relative);
    bool skip = false;
    raiseEvent(m_event, [&](ProgressEvent& event) {
        event.pevTarNextFile(path.getUtf8(), isDirectory ? 0 : header.size, isDirectory, skip);
    });
    // An entry that the handler skips is neither written nor counted.
    m_counts = !skip;
    if (skip) return true;
    if (m_settings.debugLog) log.LogDataX(isDirectory ? "dir" : "file", relative);

    if (isDirectory) {
        // With discarded paths no file goes into a subdirectory, so none is made.
        if (m_settings.discardPaths || DirAutoCreate::ensureDirUtf8(path.getUtf8(), log)) return true;
        log.LogError("Unable to create directory");
        log.LogDataX("dirPath", path);
        return false;
    }
    // A hard link that brings its own data is written like a plain file.
    if (header.typeflag == TarBlock::kHardLink && header.size == 0) return copyLinked(header, path, log);
    if (!createFile(path, log)) return false;
    sink = m_file;
    return true;
}

bool TarExtractor::endEntry(const TarHeader& header, LogBase& log) {
    bool ok = true;
    if (m_file) {
        ok = m_file->closeHandle(&log);
        ZelvaneFileTime time;
        time.fromUnixTime64(header.mtime);
        // Set after the last write, which would change the time again. A failure here doesn't fail
        // the entry.
        if (ok) m_file->setFileTimeUtc(time, &log);
        delete m_file;
        m_file = nullptr;
    }
    if (m_counts) ++m_count;
    // A limit of 0 or less means none. Without extraction the limit isn't applied, so a check
    // reads on to the end.
    if (m_count == m_maxCount && m_maxCount > 0 && m_extracts) {
        log.LogInfo("Reached untar maximum count");
        log.LogDataLong("UntarMaxCount", m_maxCount);
        stop();
    }
    return ok;
}

// ---- Files ----

// Most files lie where the one before did.
bool TarExtractor::ensureParent(const XString& path, LogBase& log) {
    const char* const text = path.getUtf8();
    // For "out/a/x.txt" n is 6, the length of "out/a/". For a bare name it is 0, which equals an
    // empty m_parent, so no directory is made.
    const auto n = static_cast<unsigned int>(_zvFilePath::finalPart(text) - text);
    if (n == m_parent.getSize() && !memcmp(m_parent.getString(), text, n)) return true;
    m_parent.weakClear();
    m_parent.appendN(text, n);
    if (DirAutoCreate::ensureDirUtf8(m_parent.getString(), log)) return true;
    // Forgotten after a failure, or the next file in that directory would pass as if it existed.
    m_parent.clear();
    log.LogError("Failed to ensure directory exists.");
    log.LogDataX("filePath", path);
    return false;
}

// An old file is replaced. So is a link, wherever it leads.
static OutputFile* createNewFile(const XString& path, LogBase& log) {
    int code = 0;
    const std::unique_ptr<ZelvaneHandle> handle(FileSys::createExclusive(path, code, nullptr));
    if (handle) return new (std::nothrow) OutputFile(path.getUtf8(), *handle);
    LogNull quiet;
    // The name may be taken by a symbolic link. It is deleted first, since opening the path would
    // write to the file it leads to.
    if (FileSys::filePathType(path, true, quiet) == FileSys::kSymbolicLink && !FileSys::deleteFileX(path, &log))
        return nullptr;
    return OutputFile::createFileUtf8(path.getUtf8(), log);
}

bool TarExtractor::createFile(const XString& path, LogBase& log) {
    if (!ensureParent(path, log)) return false;
    m_file = createNewFile(path, log);
    if (m_file) return true;
    log.LogError("Failed to extract to file.");
    log.LogDataX("filePath", path);
    return false;
}

// The archive has the content only once, with the first of the names that the file had.
bool TarExtractor::copyLinked(const TarHeader& header, const XString& path, LogBase& log) {
    XString relative, first;
    LogNull quiet;
    const bool found =
        place(header.linkname, relative, first) && FileSys::filePathType(first, true, quiet) == FileSys::kRegularFile;
    // With discarded paths "a/x" and "b/x" are one file, and creating it anew would empty the
    // source before the copy.
    if (found && FileSys::isSameFile(first.getUtf8(), path.getUtf8())) return true;
    if (!createFile(path, log)) return false;
    _zvFileDataSource source;
    long long copied;
    // Without a first file, the entry becomes an empty file and still succeeds.
    return !found || (source.openDataSourceFile(first, log) && source.copyToOutputPM(*m_file, copied, nullptr, log));
}
