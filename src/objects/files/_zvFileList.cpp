#include "objects/files/_zvFileList.h"

#include "core/files/_zvFileList2.h"
#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"

bool _zvFileList::getFilesInDirectory_3(const XString& pattern, ExtPtrArraySb& out, LogBase& log) {
    m_spec.rebuildMustMatchArrays();
    return _zvFileList2::getFilesInDirectory(m_dir, pattern, m_spec, out, log);
}

bool _zvFileList::getDirsInDirectory_3(const XString& pattern, ExtPtrArraySb& out, LogBase& log) {
    m_spec.rebuildMustMatchArrays();
    return _zvFileList2::getDirsInDirectory(m_dir, pattern, m_spec, out, log);
}

bool _zvFileList::treeSize(const XString& dir, bool recurse, const FileMatchingSpec& spec, TreeSize& out,
                           _zvTreeSizeCb* callback, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "treeSize");
    const unsigned int start = Psdk::getTickCount();
    const XString all("*");
    auto aborted = [&] { return monitor && monitor->abortCheck(log); };
    out = TreeSize();

    _zvFileList list;
    list.m_spec.copyFileMatchingSpec(spec);
    StringBuffer root(dir.getUtf8());
    root.trim2();
    root.replaceCharAnsi('\\', '/');
    ExtPtrArraySb pending;
    pending.m_ownsObjects = true;
    pending.appendString(root.getString());
    while (pending.getSize() > 0) {
        if (aborted()) return false;
        XString next;
        pending.popX(next);
        list.put_AppendFromDir(next);
        ExtPtrArraySb files;
        files.m_ownsObjects = true;
        list.getFilesInDirectory_3(all, files, log);
        for (int i = 0; i < files.getSize(); ++i) {
            bool ok = false;
            const long long size = FileSys::fileSizeUtf8_64(files.strAt(i), nullptr, ok);
            if (ok) out.numBytes += size;
        }
        out.numFiles += static_cast<unsigned int>(files.getSize());
        if (aborted() || (callback && !callback->_treeSize_cb(log))) return false;
        if (!recurse) break;
        ExtPtrArraySb dirs;
        dirs.m_ownsObjects = true;
        list.getDirsInDirectory_3(all, dirs, log);
        for (int i = 0; i < dirs.getSize(); ++i) pending.appendString(dirs.strAt(i));
        out.numDirs += static_cast<unsigned int>(dirs.getSize());
    }
    log.LogElapsedMs("treeSize", start);
    return true;
}
