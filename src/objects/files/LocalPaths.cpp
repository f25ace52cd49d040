#include "objects/files/LocalPaths.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/FailWith.h"
#include "core/platform/DirectoryReader.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "core/text/NameBytes.h"

bool mayHoldFile(const XString& path, LogBase& log) {
    bool failed = false;
    return !FileSys::IsExistingDirectory(path, failed, nullptr) ||
           failWith(log, "The local path is that of a directory, not of a file.");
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
    kIsWindows ? name.append(text) : appendPathBytes(text, "utf-8", name);
    return name;
}

StringBuffer textOfLocalName(const char* name) {
    StringBuffer text;
    kIsWindows ? text.append(name) : appendPathText(name, "utf-8", text);
    return text;
}
