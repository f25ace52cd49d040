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

// A file, or a directory with all that is in it.
struct ClsTar::Source : ZelvaneObject {
    XString path;
    XString name;  // in the archive; for a directory, what is put in front of the names
    bool hasName = false;
};

bool ClsTar::addSource(ExtPtrArray& list, const XString& path, const XString* name) {
    auto* const source = new (std::nothrow) Source;
    if (!source) return false;
    source->path.copyFromX(path);
    source->hasName = name != nullptr;
    if (name) source->name.copyFromX(*name);
    if (list.appendPtr(source)) return true;
    delete source;
    return false;
}

bool ClsTar::AddFile(const XString& path) {
    MethodCall call(*this, "AddFile");
    return addSource(m_files, path, nullptr);
}

bool ClsTar::AddFile2(const XString& path, const XString& pathInTar) {
    MethodCall call(*this, "AddFile2");
    return addSource(m_files, path, &pathInTar);
}

bool ClsTar::addDirRoot(const XString& dirPath, const XString* pathPrefix) {
    if (pathPrefix) m_log.LogDataX("pathPrefix", *pathPrefix);
    m_log.LogDataX("dirPath", dirPath);
    zvFileInfo info;
    const bool isThere = info.loadFileInfoX(dirPath, &m_log);
    if (isThere && !info.m_isDirectory) m_log.LogError("Not a directory.");
    const bool ok = info.m_isDirectory && addSource(m_dirRoots, dirPath, pathPrefix);
    logSuccessFailure(ok);
    return ok;
}

bool ClsTar::AddDirRoot(const XString& dirPath) {
    MethodCall call(*this, "AddDirRoot");
    return addDirRoot(dirPath, nullptr);
}

bool ClsTar::AddDirRoot2(const XString& pathPrefix, const XString& dirPath) {
    MethodCall call(*this, "AddDirRoot2");
    return addDirRoot(dirPath, &pathPrefix);
}

bool ClsTar::ClearDirRootsAndFiles() {
    MethodCall call(*this, "ClearDirRootsAndFiles");
    m_files.removeAllObjects();
    m_dirRoots.removeAllObjects();
    return call.ends(true);
}

int ClsTar::get_NumDirRoots() const {
    CritSecExitor lock(this);
    return m_dirRoots.getSize();
}

bool ClsTar::GetDirRoot(int index, XString& out) {
    MethodCall call(*this, "GetDirRoot");
    out.clear();
    const auto* const root = static_cast<const Source*>(m_dirRoots.elementAt(index));
    if (root) {
        out.copyFromX(root->path);
    } else {
        m_log.LogError("Index out of range");
        m_log.LogDataLong("index", index);
    }
    return call.ends(root != nullptr);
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
    bool walk(const Source& root, Visit visit);
    bool addUpSizes();
    bool writeSources(TarWriter& writer);
    bool writeFile(TarWriter& writer, const Source& file);
    bool writeEntry(TarWriter& writer, const XString& path, const StringBuffer& pathInTar, bool isDirectory);
    bool writeContent(TarWriter& writer, const XString& path, const StringBuffer& pathInTar, bool isDirectory);
    bool fail(const char* message) {
        m_log.LogError(message);
        return false;
    }

    ClsTar& m_tar;
    LogBase& m_log;
    ProgressEvent* const m_event;
    ProgressMonitorPtr m_monitor;
    _zvIoParams m_params;
    bool m_isEmpty = true;
    XString m_archivePath;
    XString m_pathMeanwhile;  // where it is written until it is whole
};

// Calls visit for all that lies below a directory, until that answers false. What is in a directory comes right behind
// it: who unpacks them gives it its time as soon as an entry lies elsewhere.
template <class Visit>
bool ClsTar::Writing::walk(const Source& root, Visit visit) {
    bool missing;
    if (!FileSys::IsExistingDirectory(root.path, missing, &m_log)) {
        m_log.LogDataX("dirRoot", root.path);
        return fail("Not a directory.");
    }
    XString dir, path, name;
    _zvFilePath::GetFullPathname(root.path, dir);
    const unsigned int rootLength = dir.getSizeUtf8();
    const auto below = [rootLength](const XString& found) {
        const char* const relative = found.getUtf8() + rootLength;
        return relative + strspn(relative, "/");
    };
    ExtPtrArraySb pending;
    pending.m_ownsObjects = true;
    bool ok = pending.appendString(dir.getUtf8());
    while (ok && pending.popX(dir)) {
        if (dir.getSizeUtf8() > rootLength && !visit(dir, below(dir), true)) return false;
        _zvFindFile entry;
        entry.m_logsPassedOver = !m_archivePath.isEmpty();  // not while the sizes are added up
        ok = entry.ffOpenDir2(dir, m_log) || m_tar.m_filter.isUnwanted(dir);
        for (; ok && entry.m_hasEntry; entry.ffNextDirEntry2(m_log)) {
            entry.getFfFilename(name);
            if (name.equalsUtf8(".") || name.equalsUtf8("..")) continue;
            _zvFilePath::join(dir.getUtf8(), name.getUtf8(), path.getUtf8Sb_rw());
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
    const auto add = [&](const XString& path) {
        bool known;
        if (!m_tar.m_filter.excludeByMatch(path)) total += FileSys::fileSizeX_64(path, nullptr, known);
    };
    for (int i = 0; i < m_tar.m_dirRoots.getSize(); ++i) {
        const auto visit = [&](const XString& path, const char*, bool isDirectory) {
            if (!isDirectory) add(path);
            return !m_monitor.abortCheck(m_log);
        };
        if (!walk(*static_cast<Source*>(m_tar.m_dirRoots.elementAt(i)), visit)) return false;
    }
    for (int i = 0; i < m_tar.m_files.getSize(); ++i) add(static_cast<Source*>(m_tar.m_files.elementAt(i))->path);
    m_monitor.progressReset(total, m_log);
    return true;
}

bool ClsTar::Writing::run(Packing packing, const XString& archivePath) {
    XString format;
    m_tar.get_WriteFormat(format);
    m_log.LogDataX("tarFormat", format);
    static const char* const kNames[] = {"outputFile", "tarGzFilePath", "tarBz2FilePath"};  // as in Packing
    m_log.LogDataX(kNames[packing], archivePath);
    for (int i = 0; i < m_tar.m_files.getSize(); ++i) {
        const XString& path = static_cast<Source*>(m_tar.m_files.elementAt(i))->path;
        if (FileSys::isSameFile(archivePath.getUtf8(), path.getUtf8()))
            return fail("The input file and the output file are the same.");
    }
    if (m_event && !addUpSizes()) return false;

    ReplacingOutput file;
    if (!file.create(archivePath.getUtf8(), m_log)) return false;
    _zvFilePath::GetFullPathname(archivePath, m_archivePath);
    _zvFilePath::GetFullPathname(file.pathMeanwhile(), m_pathMeanwhile);
    CompressedOutput packed(packing == kBzip2 ? CompressedOutput::kBzip2 : CompressedOutput::kGzip, file);
    TarWriter writer(m_tar.m_writing, packing == kPlain ? static_cast<_zvOutput&>(file) : packed, m_params);
    const bool ok =
        writeSources(writer) && writer.writeEnd(m_log) && (packing == kPlain || packed.end(m_params, m_log));
    if (!file.close(ok, m_log)) return false;
    if (m_isEmpty) m_log.LogData("warning", "The archive is empty: no file and no directory was written.");
    m_monitor.consumeRemaining(m_log);
    return true;
}

// What the application writes may have '\\' between directories; a file that is found may have one in its name.
static void useSlashes(StringBuffer& path) { path.replaceCharAnsi('\\', '/'); }

static void joinTarPath(const XString& dir, const char* path, StringBuffer& out) {
    out.setString(dir.getUtf8Sb());
    useSlashes(out);
    if (!dir.isEmpty()) out.appendChar('/');
    out.append(path);
}

bool ClsTar::Writing::writeSources(TarWriter& writer) {
    LogContextExitor context(m_log, "writeTarToOutput");
    for (int i = 0; i < m_tar.m_files.getSize(); ++i) {
        if (!writeFile(writer, *static_cast<Source*>(m_tar.m_files.elementAt(i)))) return false;
    }
    for (int i = 0; i < m_tar.m_dirRoots.getSize(); ++i) {
        const Source& root = *static_cast<Source*>(m_tar.m_dirRoots.elementAt(i));
        XString prefix;
        prefix.copyFromX(root.name);  // the application's handlers may clear the list
        StringBuffer withPrefix, pathInTar;
        const bool ok = walk(root, [&](const XString& path, const char* relative, bool isDirectory) {
            joinTarPath(prefix, relative, withPrefix);
            joinTarPath(m_tar.m_dirPrefix, withPrefix.getString(), pathInTar);
            return writeEntry(writer, path, pathInTar, isDirectory);
        });
        if (!ok) return false;
    }
    return true;
}

bool ClsTar::Writing::writeFile(TarWriter& writer, const Source& file) {
    XString path;
    path.copyFromX(file.path);
    const char* const name = file.hasName ? file.name.getUtf8() : _zvFilePath::finalPart(path.getUtf8());
    if (!*name) return fail("pathInTar is empty.");
    if (m_tar.m_filter.excludeByMatch(path)) return true;
    StringBuffer pathInTar(name);
    XString resolved;
    if (file.hasName || !_zvFilePath::getFullPathname_x(path, resolved)) useSlashes(pathInTar);
    if (!file.hasName) joinTarPath(m_tar.m_dirPrefix, StringBuffer(pathInTar).getString(), pathInTar);
    // Opening a pipe would wait for its other end.
    const int type = FileSys::filePathType(path, false, m_log);
    if (type == FileSys::kRegularFile || type == FileSys::kDirectory)
        return writeEntry(writer, path, pathInTar, type == FileSys::kDirectory);
    StringBuffer cause(type == FileSys::kMissing ? "There is no such file or directory: "
                                                 : "Not a file or directory: ");
    cause.append(path.getUtf8());
    m_log.LogDataSb("cause", cause);
    return fail("Not a file or directory.");
}

bool ClsTar::Writing::writeEntry(TarWriter& writer, const XString& path, const StringBuffer& pathInTar,
                                 bool isDirectory) {
    if (m_tar.m_filter.excludeByMatch(path)) return true;
    if (!writeContent(writer, path, pathInTar, isDirectory)) {
        m_log.LogDataX("fullFilePath", path);
        m_log.LogDataSb("relFilePath", pathInTar);
        return fail("Failed to write file to output.");
    }
    return !m_monitor.abortCheck(m_log) || fail("Write TAR to output aborted by application.");
}

bool ClsTar::Writing::writeContent(TarWriter& writer, const XString& path, const StringBuffer& pathInTar,
                                   bool isDirectory) {
    _zvFileDataSource source;
    ZelvaneFileTime created, accessed, modified;
    const bool isOpen = isDirectory
                            ? FileSys::GetFileLastModTimeGmt(path, modified, &m_log)
                            : source.openDataSourceFile(path, m_log) && source.getFileTime(created, accessed, modified);
    SizedFile content;
    if (!isOpen || (!isDirectory && !content.measure(source, m_log)))
        return fail("Failed to open source file for TAR archive.");
    const int64_t size = content.size();

    bool skip = false;
    raiseEvent(m_event, [&](ProgressEvent& event) { event.pevTarNextFile(path.getUtf8(), size, isDirectory, skip); });
    if (skip) return true;
    ProgressMonitor::pprogressInfo(m_event, "pathInTar", pathInTar.getString());

    if (!writer.writeHeader(pathInTar.getString(), isDirectory, size, modified.toUnixTime64(), m_log))
        return fail("Failed to write TAR header.");
    m_isEmpty = false;
    content.source().m_consumeProgress = true;
    return size == 0 || writer.writeData(content.source(), size, m_log) || fail("Failed to copy file contents to TAR.");
}

bool ClsTar::writeArchive(const char* methodName, Packing packing, const XString& path, ProgressEvent* event) {
    MethodCall call(*this, methodName);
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
