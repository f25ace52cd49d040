/*
 * Collects the files and directories that go into a tar archive, then writes them plain or through
 * gzip or bzip2. The Add methods append to m_files and m_dirRoots, which stay filled after a
 * write, so that a second one packs the same sources until they are cleared. The three Write
 * methods go through writeArchive to a Writing, which holds the state of one archive. Its run
 * refuses a listed file that is the output, adds up the sizes if somebody listens, and then writes
 * the listed files before the directory roots. Listed files and what walk finds below a root meet
 * in writeEntry, where the filter, the handler and an abort are heeded.
 */
#include <memory>
#include <new>

#include "archive/CompressedOutput.h"
#include "archive/tar/ClsTar.h"
#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/files/_zvFilePath.h"
#include "core/files/_zvFindFile.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/files/zvFileInfo.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/RaiseEvent.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReplacingOutput.h"
#include "core/streams/SizedFile.h"
#include "core/time/ZelvaneFileTime.h"

// ---- What goes in ----

// These two only take a note, and log nothing about their success.
bool ClsTar::AddFile(const XString& path) {
    MethodCall call(*this, "AddFile");
    // No name is stored here, so writeFile takes the last part of the path and puts m_dirPrefix in
    // front.
    m_files.push_back({path.getUtf8(), {}});
    return true;
}

bool ClsTar::AddFile2(const XString& path, const XString& pathInTar) {
    MethodCall call(*this, "AddFile2");
    // A stored name is used without m_dirPrefix, and its backslashes become slashes. An empty one
    // is accepted here, but makes the write fail with "pathInTar is empty."
    m_files.push_back({path.getUtf8(), pathInTar.getUtf8()});
    return true;
}

bool ClsTar::addDirRoot(const XString& dirPath, const XString& pathPrefix) {
    m_log.LogDataX("dirPath", dirPath);
    zvFileInfo info;
    // One that can't be read is taken, so that no archive passes for whole without it.
    if (!info.loadFileInfoX(dirPath, &m_log) && !info.m_isDirectory) return false;
    if (!info.m_isDirectory) return failWith(m_log, "Not a directory.");
    // The prefix is stored even when it is empty, because writeSources dereferences a root's name
    // without asking whether there is one.
    m_dirRoots.push_back({dirPath.getUtf8(), pathPrefix.getUtf8()});
    return true;
}

bool ClsTar::AddDirRoot(const XString& dirPath) {
    MethodCall call(*this, "AddDirRoot");
    return call.ends(addDirRoot(dirPath, XString()));
}

bool ClsTar::AddDirRoot2(const XString& pathPrefix, const XString& dirPath) {
    MethodCall call(*this, "AddDirRoot2");
    m_log.LogDataX("pathPrefix", pathPrefix);
    return call.ends(addDirRoot(dirPath, pathPrefix));
}

bool ClsTar::ClearDirRootsAndFiles() {
    MethodCall call(*this, "ClearDirRootsAndFiles");
    m_files.clear();
    m_dirRoots.clear();
    return call.ends(true);
}

int ClsTar::get_NumDirRoots() const {
    // Keeps the size from being read while another thread that holds this lock changes the list.
    CritSecExitor lock(this);
    return static_cast<int>(m_dirRoots.size());
}

bool ClsTar::GetDirRoot(int index, XString& out) {
    MethodCall call(*this, "GetDirRoot");
    // Cleared first, so that after a bad index the caller doesn't go on with an old path.
    out.clear();
    // The sign is tested before the cast, which would turn -1 into a huge number. With two roots,
    // 0 and 1 are there, and -1 and 2 are not.
    const bool isThere = index >= 0 && static_cast<size_t>(index) < m_dirRoots.size();
    if (isThere) {
        out.setFromUtf8(m_dirRoots[static_cast<size_t>(index)].path.c_str());
    } else {
        m_log.LogError("Index out of range");
        m_log.LogDataLong("index", index);
    }
    return call.ends(isThere);
}

// ---- One archive ----

class ClsTar::Writing {
  public:
    Writing(ClsTar& tar, ProgressEvent* event)
        : m_tar(tar),
          m_log(tar.m_log),
          m_event(event),
          m_monitor(event, tar.m_heartbeatMs, tar.m_percentDoneScale, 0),
          m_params(m_monitor.getPm()) {}

    bool run(Packing packing, const XString& archivePath);

  private:
    template <class Visit>
    static bool forEach(const std::vector<Source>& list, Visit visit);
    template <class Visit>
    bool walk(const Source& root, Visit visit);
    bool addUpSizes();
    bool writeSources(TarWriter& writer);
    bool writeFile(TarWriter& writer, const Source& file);
    bool writeEntry(TarWriter& writer, const XString& path, const StringBuffer& pathInTar, bool isDirectory);
    bool writeContent(TarWriter& writer, const XString& path, const StringBuffer& pathInTar, bool isDirectory);
    bool isSkipped(const XString& path, bool isDirectory) const;

    ClsTar& m_tar;
    LogBase& m_log;
    ProgressEvent* const m_event;
    // Has to be declared before m_params: members are built in the order of their declaration, and
    // the constructor fills m_params from m_monitor.getPm().
    ProgressMonitorPtr m_monitor;
    _zvIoParams m_params;
    // Turned false by the first header that is written, be it a file's or a directory's. If it
    // stays true, run logs a warning but still succeeds.
    bool m_isEmpty = true;
    // Full path of the output. It is empty until run has added up the sizes, and walk tells by
    // this which of its two rounds it is in.
    XString m_archivePath;
    XString m_pathMeanwhile;  // where it is written until it is whole
};

// Until visit is false. The application's handlers may clear the list meanwhile, so that what is visited is a copy.
template <class Visit>
bool ClsTar::Writing::forEach(const std::vector<Source>& list, Visit visit) {
    // The size is asked anew in each round, so that the loop ends when a handler has cleared the
    // list, instead of reading past its end.
    for (size_t i = 0; i < list.size(); ++i) {
        const Source source = list[i];
        if (!visit(source)) return false;
    }
    return true;
}

// Calls visit for all that lies below a directory, until that answers false. What is in a directory comes right behind
// it: who unpacks them gives it its time as soon as an entry lies elsewhere.
template <class Visit>
bool ClsTar::Writing::walk(const Source& root, Visit visit) {
    const XString rootPath(root.path.c_str());
    bool missing;
    if (!FileSys::IsExistingDirectory(rootPath, missing, &m_log)) {
        m_log.LogDataX("dirRoot", rootPath);
        return failWith(m_log, "Not a directory.");
    }
    XString dir, path, name;
    // Found paths are built upon this one. It has to be a full path, or they wouldn't equal
    // m_archivePath and m_pathMeanwhile, which run makes full in the same way.
    _zvFilePath::GetFullPathname(rootPath, dir);
    const unsigned int rootLength = dir.getSizeUtf8();
    // Cuts the root off a found path, and the slashes behind it: with the root "/srv/data",
    // "/srv/data/a/b.txt" becomes "a/b.txt". The length is taken once, as dir is reused for the
    // directories below.
    const auto below = [rootLength](const XString& found) {
        const char* const relative = found.getUtf8() + rootLength;
        return relative + strspn(relative, "/");
    };
    // Directories wait here instead of being walked by recursion. The files of a directory are
    // visited while it is being read, its subdirectories when they are popped later.
    ExtPtrArraySb pending;
    pending.m_ownsObjects = true;
    bool ok = pending.appendString(dir.getUtf8());
    while (ok && pending.popX(dir)) {
        // The root itself gives no entry: it is the one directory whose path isn't longer than
        // rootLength. The others are visited before their content is, so that a directory's header
        // stands in front of its files.
        if (dir.getSizeUtf8() > rootLength && !visit(dir, below(dir), true)) return false;
        _zvFindFile entry;
        entry.m_logsPassedOver = !m_archivePath.isEmpty();  // not while the sizes are added up
        // A directory that can't be opened ends the walk with false, unless the filter doesn't
        // want it anyway.
        ok = entry.ffOpenDir2(dir, m_log) || m_tar.m_filter.isUnwanted(dir);
        for (; ok && entry.m_hasEntry; entry.ffNextDirEntry2(m_log)) {
            entry.getFfFilename(name);
            if (name.equalsUtf8(".") || name.equalsUtf8("..")) continue;
            _zvFilePath::join(dir.getUtf8(), name.getUtf8(), path.getUtf8Sb_rw());
            // The archive and the file it is being written to may both lie below the root, and are
            // passed over without ending the walk. While the sizes are added up both paths are
            // empty and equal nothing.
            if (entry.isDirectory())
                ok = pending.appendString(path.getUtf8());
            else if (path.equalsX(m_archivePath))  // it doesn't hold itself
                m_log.LogDataX("leftOutTheArchiveItself", path);
            else
                ok = path.equalsX(m_pathMeanwhile) || visit(path, below(path), false);
        }
    }
    return ok;
}

// For the monitor.
bool ClsTar::Writing::addUpSizes() {
    int64_t total = 0;
    // Asks the filter just as writeEntry does, so that excluded files don't swell the total.
    const auto add = [&](const XString& path) {
        bool known;
        if (!m_tar.m_filter.excludeByMatch(path)) total += FileSys::fileSizeX_64(path, nullptr, known);
    };
    const auto visit = [&](const XString& path, const char*, bool isDirectory) {
        if (!isDirectory) add(path);
        return !m_monitor.abortCheck(m_log);
    };
    // An abort by the application makes visit answer false. That ends the walk and then run,
    // before an output has been created.
    if (!forEach(m_tar.m_dirRoots, [&](const Source& root) { return walk(root, visit); })) return false;
    for (const Source& file : m_tar.m_files) add(XString(file.path.c_str()));
    m_monitor.progressReset(total, m_log);
    return true;
}

bool ClsTar::Writing::run(Packing packing, const XString& archivePath) {
    XString format;
    m_tar.get_WriteFormat(format);
    m_log.LogDataX("tarFormat", format);
    static const char* const kNames[] = {"outputFile", "tarGzFilePath", "tarBz2FilePath"};  // as in Packing
    m_log.LogDataX(kNames[packing], archivePath);
    // Done before the output is created, so that a refused call doesn't touch it. This looks at
    // the listed files alone; an archive that lies below a root is left out by walk.
    for (const Source& source : m_tar.m_files)
        if (FileSys::isSameFile(archivePath.getUtf8(), source.path.c_str()))
            return failWith(m_log, "The input file and the output file are the same.");
    // Without a handler the extra walk through the directories is spared. It has to come before
    // the two paths are set below.
    if (m_event && !addUpSizes()) return false;

    ReplacingOutput file;
    if (!file.create(archivePath.getUtf8(), m_log)) return false;
    _zvFilePath::GetFullPathname(archivePath, m_archivePath);
    _zvFilePath::GetFullPathname(file.pathMeanwhile(), m_pathMeanwhile);
    // It is built for a plain tar as well, but stays unused then: the writer gets the file itself,
    // and packed.end isn't called.
    CompressedOutput packed(packing == kBzip2 ? CompressedOutput::kBzip2 : CompressedOutput::kGzip, file);
    TarWriter writer(m_tar.m_writing, packing == kPlain ? static_cast<_zvOutput&>(file) : packed, m_params);
    // The order matters: the end of the tar has to be in the packer before packed.end finishes the
    // compressed stream. A failure passes over the steps behind it.
    const bool ok =
        writeSources(writer) && writer.writeEnd(m_log) && (packing == kPlain || packed.end(m_params, m_log));
    // Reached after a failure, too, so that the output learns from ok whether what was written is
    // whole.
    if (!file.close(ok, m_log)) return false;
    if (m_isEmpty) m_log.LogData("warning", "The archive is empty: no file and no directory was written.");
    // Files that the handler skipped are in the total, though their bytes were not copied. This
    // uses up what is left of it.
    m_monitor.consumeRemaining(m_log);
    return true;
}

// What the application writes may have '\\' between directories; a file that is found may have one in its name.
static void useSlashes(StringBuffer& path) { path.replaceCharAnsi('\\', '/'); }

// Joins "backup\2020" and "a.txt" to "backup/2020/a.txt"; an empty dir adds no slash. Backslashes
// are replaced in dir alone, since path may come from the disk.
static void joinTarPath(const XString& dir, const char* path, StringBuffer& out) {
    out.setString(dir.getUtf8Sb());
    useSlashes(out);
    if (!dir.isEmpty()) out.appendChar('/');
    out.append(path);
}

bool ClsTar::Writing::writeSources(TarWriter& writer) {
    LogContextExitor context(m_log, "writeTarToOutput");
    // Two prefixes are put in front, the root's own one inside m_dirPrefix: with "x" as
    // m_dirPrefix and "y" as the root's, "a/b" is stored as "x/y/a/b".
    const auto writeRoot = [&](const Source& root) {
        const XString prefix(root.name->c_str());
        StringBuffer withPrefix, pathInTar;
        return walk(root, [&](const XString& path, const char* relative, bool isDirectory) {
            joinTarPath(prefix, relative, withPrefix);
            joinTarPath(m_tar.m_dirPrefix, withPrefix.getString(), pathInTar);
            return writeEntry(writer, path, pathInTar, isDirectory);
        });
    };
    return forEach(m_tar.m_files, [&](const Source& file) { return writeFile(writer, file); }) &&
           forEach(m_tar.m_dirRoots, writeRoot);
}

bool ClsTar::Writing::writeFile(TarWriter& writer, const Source& file) {
    const XString path(file.path.c_str());
    StringBuffer pathInTar;
    if (file.name) {
        pathInTar.setString(file.name->c_str());
        useSlashes(pathInTar);
    } else {
        StringBuffer name(_zvFilePath::finalPart(path.getUtf8()));
        XString resolved;
        // Where the path can't be resolved, backslashes in the name are taken for separators.
        // Otherwise one may belong to the file's name and is kept.
        if (!_zvFilePath::getFullPathname_x(path, resolved)) useSlashes(name);
        // An empty name has to leave pathInTar empty for the check below. Joined with a prefix it
        // would pass that check as a bare "prefix/".
        if (name.getSize() > 0) joinTarPath(m_tar.m_dirPrefix, name.getString(), pathInTar);
    }
    if (pathInTar.getSize() == 0) return failWith(m_log, "pathInTar is empty.");
    // Asked before the type is looked up, so that a listed file that is missing but excluded
    // doesn't fail the archive.
    if (m_tar.m_filter.excludeByMatch(path)) return true;
    // Opening a pipe would wait for its other end.
    const int type = FileSys::filePathType(path, false, m_log);
    // A directory that was added as a file gives a single entry, without what is in it.
    if (type == FileSys::kRegularFile || type == FileSys::kDirectory)
        return writeEntry(writer, path, pathInTar, type == FileSys::kDirectory);
    StringBuffer cause(type == FileSys::kMissing ? "There is no such file or directory: "
                                                 : "Not a file or directory: ");
    cause.append(path.getUtf8());
    m_log.LogDataSb("cause", cause);
    return failWith(m_log, "Not a file or directory.");
}

bool ClsTar::Writing::writeEntry(TarWriter& writer, const XString& path, const StringBuffer& pathInTar,
                                 bool isDirectory) {
    // What is excluded counts as written. For entries that walk finds this is where the filter is
    // asked, while writeFile has asked it already.
    if (m_tar.m_filter.excludeByMatch(path)) return true;
    if (!writeContent(writer, path, pathInTar, isDirectory)) {
        m_log.LogDataX("fullFilePath", path);
        m_log.LogDataSb("relFilePath", pathInTar);
        return failWith(m_log, "Failed to write file to output.");
    }
    return !m_monitor.abortCheck(m_log) || failWith(m_log, "Write TAR to output aborted by application.");
}

// Asked before the file is opened, so that the application can leave out one that can't be.
bool ClsTar::Writing::isSkipped(const XString& path, bool isDirectory) const {
    bool skip = false;
    raiseEvent(m_event, [&](ProgressEvent& event) {
        bool known = true;
        const int64_t size = isDirectory ? 0 : FileSys::fileSizeX_64(path, nullptr, known);
        // When a file's size can't be told the handler isn't asked. skip stays false then, and
        // writeContent goes on to try the file.
        if (known) event.pevTarNextFile(path.getUtf8(), size, isDirectory, skip);
    });
    return skip;
}

bool ClsTar::Writing::writeContent(TarWriter& writer, const XString& path, const StringBuffer& pathInTar,
                                   bool isDirectory) {
    if (isSkipped(path, isDirectory)) return true;
    _zvFileDataSource source;
    ZelvaneFileTime created, accessed, modified;
    SizedFile content;
    bool isOpen;
    // Opening, times and size come before the header, because a header that is out can't be taken
    // back and must be followed by as many bytes as it tells.
    if (isDirectory)
        isOpen = FileSys::GetFileLastModTimeGmt(path, modified, &m_log);
    else
        isOpen = source.openDataSourceFile(path, m_log) && source.getFileTime(created, accessed, modified) &&
                 content.measure(source, m_log);
    if (!isOpen) return failWith(m_log, "Failed to open source file for TAR archive.");
    // For a directory nothing was measured. The code counts on a size of 0 then, which goes into
    // the header and makes the return below pass over writeData.
    const int64_t size = content.size();
    ProgressMonitor::pprogressInfo(m_event, "pathInTar", pathInTar.getString());

    if (!writer.writeHeader(pathInTar.getString(), isDirectory, size, modified.toUnixTime64(), m_log))
        return failWith(m_log, "Failed to write TAR header.");
    m_isEmpty = false;
    content.source().m_consumeProgress = true;
    return size == 0 || writer.writeData(content.source(), size, m_log) ||
           failWith(m_log, "Failed to copy file contents to TAR.");
}

bool ClsTar::writeArchive(const char* methodName, Packing packing, const XString& path, ProgressEvent* event) {
    MethodCall call(*this, methodName);
    // A new Writing for each call lets m_isEmpty and the two paths start afresh.
    return call.ends(Writing(*this, event).run(packing, path));
}

bool ClsTar::WriteTar(const XString& path, ProgressEvent* event) {
    return writeArchive("WriteTar", kPlain, path, event);
}

bool ClsTar::WriteTarGz(const XString& path, ProgressEvent* event) {
    return writeArchive("WriteTarGz", kGzip, path, event);
}

bool ClsTar::WriteTarBz2(const XString& path, ProgressEvent* event) {
    return writeArchive("WriteTarBz2", kBzip2, path, event);
}
