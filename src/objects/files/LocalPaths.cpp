#include "objects/files/LocalPaths.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/platform/DirectoryReader.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "core/text/NameBytes.h"

bool mayHoldFile(const XString& path, LogBase& log) {
    bool failed = false;
    if (path.isEmpty()) return failWith(log, "The local path is empty.");
    return !FileSys::IsExistingDirectory(path, failed, nullptr) ||
           failWith(log, "The local path is that of a directory, not of a file.");
}

bool isLocalTree(const XString& dir, LogBase& log) {
    bool failed = false;
    if (FileSys::IsExistingDirectory(dir, failed, nullptr)) return true;
    log.LogError(failed ? "Local root directory not accessible. Check to make sure the local directory exists."
                        : "The local root is a file, not a directory.");
    log.LogDataX("failedPath", dir);
    return false;
}

void logSkippedLinks(const char* dir, LogBase& log) {
    DirectoryReader entry;
    if (!entry.open(dir)) return;
    while (entry.next()) {
        if (entry.type() != FileStatus::kLink) continue;
        XString path;
        _zvFilePath::join(dir, entry.name(), path.getUtf8Sb_rw());
        log.LogDataX("skippedLink", path);
    }
}

StringBuffer localNameOf(const char* text) {
    StringBuffer name;
    if (!kIsWindows) {
        appendPathBytes(text, "utf-8", name);
        return name;
    }
    // A plan has whole paths.
    const size_t root = _zvFilePath::rootLength(text);
    const bool hasRoot = root > 0 && _zvFilePath::isSeparator(text[root - 1]);
    if (hasRoot) name.appendN(text, static_cast<unsigned int>(root));
    name.append(toWindowsPath(text + (hasRoot ? root : 0)).c_str());
    return name;
}

StringBuffer textOfLocalName(const char* name) {
    StringBuffer text;
    if (kIsWindows)
        text.append(fromWindowsPath(name).c_str());
    else
        appendPathText(name, "utf-8", text);
    return text;
}

StringBuffer LocalNamesOfTree::nameFor(const char* text) {
    return kIsWindows ? m_tree.pathFor(text).c_str() : localNameOf(text);
}
