/*
 * Decides for each entry of a tar archive whether and where it is unpacked, and writes it below
 * the target directory. beginEntry works out the name, asks the filter and the handler, and makes
 * the directory, link or file; for a file it hands back the sink for the data. endEntry closes
 * that file, gives it rights and time, and counts the entry. m_name, m_file and m_counts carry the
 * state from one to the other, so the two calls belong together. Links whose content isn't there
 * don't stop the run, but make isComplete answer false at the end.
 */
#include "archive/tar/TarExtractor.h"

#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "archive/PathFilter.h"
#include "core/files/_zvFilePath.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/progress/RaiseEvent.h"
#include "core/streams/EnclosedOutput.h"
#include "core/time/ZelvaneFileTime.h"

TarExtractor::TarExtractor(const Settings& settings, const PathFilter& filter, ProgressEvent* event)
    : TarReader(settings.charset.getUtf8()),
      m_extracts(!settings.suppressOutput),
      m_settings(settings),
      m_filter(filter),
      m_event(event) {
    m_dir.m_replacesEmptyDirs = true;
    m_dir.m_source.setString(settings.source.getUtf8());
}

// m_file is still set when reading ended between beginEntry and endEntry.
TarExtractor::~TarExtractor() { delete m_file; }

// ---- Where entries go ----

static constexpr unsigned int kRights = 0777;

// On Windows, or to whoever reads the path there, '\\' is a separator.
static bool leadsUp(const XString& path) {
    // With a slash at both ends, one search finds ".." at the start, in the middle and at the end,
    // while a name like "a..b" passes.
    StringBuffer text("/");
    text.append2(path.getUtf8(), "/");
    text.replaceCharAnsi('\\', '/');
    return text.containsSubstring("/../");
}

// Of a drive or the root. "B::Lint.3" is on no drive.
static size_t rootLength(const char* path) {
    // Leading separators all belong to the root: "//etc/x" gives 2, which leaves "etc/x".
    if (_zvFilePath::isSeparator(*path)) return strspn(path, kIsWindows ? "/\\" : "/");
    const size_t length = _zvFilePath::rootLength(path);
    return length > 0 && _zvFilePath::isSeparator(path[length - 1]) ? length : 0;
}

// Tells the name without what the settings drop of it. False when it would lead out.
bool TarExtractor::place(const StringBuffer& name, XString& relative) const {
    getPath(name, relative);
    const char* text = relative.getUtf8();
    if (m_settings.discardPaths) text = _zvFilePath::finalPart(text);
    if (m_settings.noAbsolutePaths) text += rootLength(text);
    relative.getUtf8Sb_rw().setString(text);
    // Tested on what is left of the name: with discardPaths "../a.txt" has become "a.txt" and is
    // accepted.
    return !leadsUp(relative);
}

void TarExtractor::toLocal(XString& relative) {
    if (!kIsWindows) return;
    const std::string path = relative.getUtf8();
    const size_t root = rootLength(path.c_str());
    relative.getUtf8Sb_rw().setString((path.substr(0, root) + m_windowsTree.pathFor(path.substr(root))).c_str());
}

// One way to write it.
static std::string withoutDots(const XString& path) {
    std::string parts;
    for (const char* next = path.getUtf8(); *next;) {
        // Drops empty parts and ".", but keeps "..": "./a//b" and "a/b" both become "/a/b", and
        // "." alone gives an empty text.
        const size_t n = strcspn(next, "/");
        if (n > 1 || (n == 1 && *next != '.')) parts.append("/").append(next, n);
        next += n;
        if (*next == '/') ++next;
    }
    return parts;
}

// A file's own path in the archive.
std::string TarExtractor::pathOf(const StringBuffer& name) const {
    XString path;
    getPath(name, path);
    return withoutDots(path);
}

// Without their directories, names can be equal.
std::string& TarExtractor::originOf(const XString& relative) {
    XString key(relative.getUtf8());
    if (kIsWindows) key.toLowerCase();
    // A name not seen before gets an empty text here, which openFile takes to mean that no earlier
    // entry was written there.
    return m_origins[key.getUtf8()];
}

static bool namesFile(const XString& relative) {
    // An empty last part or "." can't be a file's name, so beginEntry makes a directory of it
    // whatever type the header has.
    const char* const last = _zvFilePath::finalPart(relative.getUtf8());
    return *last && strcmp(last, ".") != 0;
}

// A small compressed archive can have more entries than there is memory for their lines.
void TarExtractor::logSkipped(const char* reason, LogBase& log) {
    constexpr int64_t kMostLines = 10000;
    if (++m_numSkipped <= kMostLines) log.LogDataX(reason, m_name);
    if (m_numSkipped == kMostLines + 1) log.LogInfo("More entries are skipped than are named here.");
}

bool TarExtractor::beginEntry(const TarHeader& header, _zvOutput*& sink, LogBase& log) {
    const bool staysInside = place(header.fullPath, m_name);
    if (!staysInside) logSkipped("skippedNameThatLeadsUp", log);
    // Set before skip is worked out: with suppressOutput entries still count, though nothing is
    // written.
    m_counts = staysInside && !m_filter.excludeByMatch(m_name);
    const bool isDirectory = header.isDirectory() || !namesFile(m_name);
    bool skip = !m_counts || !m_extracts;
    XString path;
    // A file's name doesn't hang on what is chosen: it would replace another one's from an earlier time.
    if (staysInside && m_extracts) toLocal(m_name);
    // The joined path is for the handler and the messages. What is written goes through m_dir by
    // m_name.
    if (!skip) {
        _zvFilePath::CombineDirAndFilepath(m_settings.untarFromDir, m_name, path);
        raiseEvent(m_event, [&](ProgressEvent& event) {
            event.pevTarNextFile(path.getUtf8(), isDirectory ? 0 : header.size, isDirectory, skip);
        });
        // What the handler skips doesn't use up the maximum count.
        m_counts = !skip;
    }
    const char* const kind = isDirectory ? "dir" : "file";
    if (m_settings.debugLog || log.m_verboseLogging) log.LogDataX(skip ? "skipping" : kind, m_name);
    if (skip) return true;
    // When paths are dropped, directories have no use and are passed over as a success.
    if (isDirectory) return m_settings.discardPaths || createDir(header, path, log);
    return createFile(header, path, sink, log);
}

bool TarExtractor::endEntry(const TarHeader& header, LogBase& log) {
    bool ok = true;
    if (m_file) {
        ok = m_file->close(true, log) || failWith(log, noFile());
        ZelvaneFileTime time;
        time.fromUnixTime64(header.mtime);
        // Rights and time wait until the file is closed, as writing would change the time again. A
        // mode without rights leaves those that the file got when it was created.
        if (ok && header.mode & kRights) m_dir.setRights(m_name.getUtf8(), header.mode & kRights, log);
        if (ok) m_dir.setFileTime(m_name.getUtf8(), time, log);
        delete m_file;
        m_file = nullptr;
    }
    if (m_counts) ++m_count;
    // A maximum of 0 sets no limit. With 2, reading stops behind the second entry that counts,
    // after its file has been finished.
    if (m_count == m_maxCount && m_maxCount > 0 && m_extracts) {
        log.LogInfo("Reached untar maximum count");
        log.LogDataLong("UntarMaxCount", m_maxCount);
        stop();
    }
    return ok;
}

bool TarExtractor::isComplete(LogBase& log) const {
    if (m_lacksData) log.LogError("The archive has links to files that weren't extracted.");
    return !m_lacksData;
}

// ---- Files and directories ----

// Without a directory an absolute name counts from the root.
bool TarExtractor::openDir(LogBase& log) {
    const XString& dir = m_settings.untarFromDir;
    const char* const top = *m_name.getUtf8() == '/' ? "/" : ".";
    return m_dir.open(dir.isEmpty() ? top : dir.getUtf8(), log);
}

const char* TarExtractor::noFile() const {
    return m_fromSource ? "Failed to extract to file." : "Failed to create output file for untar.";
}

static bool fail(const char* message, const XString& path, LogBase& log) {
    log.LogError(message);
    log.LogDataX("failedPath", path);
    return false;
}

bool TarExtractor::createDir(const TarHeader& header, const XString& path, LogBase& log) {
    if (!openDir(log) || !m_dir.createDir(m_name.getUtf8(), log))
        return fail(m_fromSource ? "Unable to create directory" : "Failed to ensure untar directory.", path, log);
    // A directory that is known by its name alone has a header of another type, whose rights and
    // time aren't applied.
    if (!header.isDirectory()) return true;
    if (header.mode & kRights) m_dir.setDirRights(m_name.getUtf8(), header.mode, log);
    ZelvaneFileTime time;
    time.fromUnixTime64(header.mtime);
    // The name is empty for the target directory itself, such as "./", whose time is left as it
    // is.
    if (const std::string name = withoutDots(m_name); !name.empty()) m_dir.setDirTime(name.c_str(), time);
    return true;
}

bool TarExtractor::createFile(const TarHeader& header, const XString& path, _zvOutput*& sink, LogBase& log) {
    // The directories above are made first, as an archive need not have entries for them.
    if (!openDir(log) || !m_dir.createDirOf(m_name.getUtf8(), log))
        return fail(m_fromSource ? "Failed to ensure directory exists."
                                 : "Failed to ensure ability to create output file for untar.",
                    path, log);
    const bool ok = header.typeflag == TarBlock::kHardLink ? createLink(header, log) : openFile(header, sink, log);
    return ok || fail(noFile(), path, log);
}

// The archive has the content only once, with the first of the names that the file had.
bool TarExtractor::createLink(const TarHeader& header, LogBase& log) {
    XString first;
    // The target takes the same way as a file's own name, through place and toLocal, so that it
    // leads to where that file was put.
    const bool staysInside = place(header.linkname, first);
    toLocal(first);
    const bool isThere = staysInside && m_dir.isFile(first.getUtf8(), log);
    // With discardPaths "a/x" and "b/x" both land in "x". If "b/x" came last, a link to "a/x"
    // would get the wrong content, and so counts as lacking its data.
    const bool isReplaced = isThere && m_settings.discardPaths && originOf(first) != pathOf(header.linkname);
    if (!isThere || isReplaced) {
        logSkipped("linkToWhatIsNotExtracted", log);
        m_lacksData = true;
        // The remaining entries are still unpacked; m_lacksData makes isComplete report the
        // failure later.
        return true;
    }
    if (!m_dir.createLink(m_name.getUtf8(), first.getUtf8(), log)) return false;
    if (m_settings.discardPaths) originOf(m_name) = pathOf(header.fullPath);
    return true;
}

bool TarExtractor::openFile(const TarHeader& header, _zvOutput*& sink, LogBase& log) {
    const char* const name = m_name.getUtf8();
    // Such an entry has no content to unpack. A file that is there under its name is kept;
    // otherwise an empty one is made below.
    if (header.isLinkOrDevice() && header.size == 0) {
        logSkipped("skippedLinkOrDevice", log);
        if (m_dir.isFile(name, log)) return true;
    }
    if (header.isSparse) {
        // A sparse file isn't unpacked, so it doesn't count towards the maximum either.
        m_counts = false;
        return leaveOutSparse(log);
    }
    delete m_file;
    m_file = new (std::nothrow) EnclosedOutput(m_dir, name);
    // Without memory for the object sink becomes null, and the entry fails like one whose file
    // can't be created.
    sink = m_file ? m_file->create(log) : nullptr;
    if (sink && m_settings.discardPaths) {
        std::string& origin = originOf(m_name);
        // The same path twice in an archive is a newer version of the file and replaces it
        // silently. A warning is logged when another path had led to this name.
        const std::string former = std::exchange(origin, pathOf(header.fullPath));
        if (!former.empty() && former != origin)
            log.LogData("warning", ("This file replaced another one: " + origin).c_str());
    }
    return sink != nullptr;
}
