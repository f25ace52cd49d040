#include "core/files/_zvFilePath.h"

#include <cstring>

#include "core/platform/Psdk.h"
#include "core/strings/XString.h"

namespace {

constexpr char kSpaces[] = " \t\r\n";

void appendPart(StringBuffer& path, const char* part) {
    if (path.lastChar() != '/') path.appendChar('/');
    path.append(part);
}

void upOneDir(StringBuffer& path) {
    path.trim2();
    if (path.lastChar() == '/') path.shorten(1);
    if (path.chopAtLastChar('/')) path.appendChar('/');
}

}  // namespace

const char* _zvFilePath::finalPart(const char* path) {
    if (!path) return "";
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

void _zvFilePath::GetFinalFilenamePart(const XString& path, XString& out) {
    out.setFromUtf8(finalPart(path.getUtf8()));
}

void _zvFilePath::RemoveFilenamePart(XString& path) {
    const char* text = path.getUtf8();
    path.getUtf8Sb_rw().chopAt(static_cast<unsigned int>(finalPart(text) - text));
}

bool _zvFilePath::UpOneDir(XString& path) {
    upOneDir(path.getUtf8Sb_rw());
    return true;
}

void _zvFilePath::AbsoluteToRelative(XString& path) {
    const char* text = path.getUtf8();
    path.setFromUtf8(text + strspn(text, "/"));
}

bool _zvFilePath::IsAbsolutePath(const char* path) {
    if (!path) return false;
    path += strspn(path, kSpaces);
    return *path == '/' || *path == '\\';
}

void _zvFilePath::CombineDirAndFilename(const XString& dir, const XString& name, XString& out) {
    StringBuffer path(dir.getUtf8Sb());
    path.trim2();
    const char* part = finalPart(name.getUtf8());
    if (path.getSize() == 0) {
        path.append(part);
    } else {
        appendPart(path, part);
    }
    out.takeFromUtf8Sb(path);
}

void _zvFilePath::CombineDirAndFilepath(const XString& dir, const XString& relPath, XString& out) {
    StringBuffer path(dir.getUtf8Sb());
    path.trim2();
    const char* rest = relPath.getUtf8();
    const bool isHere = !strcmp(rest, ".");
    const bool isUp = !strcmp(rest, "..");
    if (path.getSize() == 0) {
        if (!isHere && !isUp) path.append(rest);
    } else if (isUp) {
        upOneDir(path);
    } else if (!isHere) {
        appendPart(path, rest + strspn(rest, "/"));
    }
    out.takeFromUtf8Sb(path);
}

void _zvFilePath::CombineDirAndFilepathSkipAbs(const XString& dir, const XString& path, XString& out) {
    if (IsAbsolutePath(path.getUtf8())) {
        out.copyFromX(path);
    } else {
        CombineDirAndFilepath(dir, path, out);
    }
}

bool _zvFilePath::staysBelow(const char* relPath) {
    int depth = 0;
    for (const char* p = relPath ? relPath : ""; *p;) {
        p += strspn(p, "/\\");
        size_t n = strcspn(p, "/\\");
        if (n == 2 && !strncmp(p, "..", 2)) {
            if (--depth < 0) return false;
        } else if (n > 1 || (n == 1 && *p != '.')) {
            depth++;
        }
        p += n;
    }
    return true;
}

void _zvFilePath::GetFullPathname(const XString& path, XString& out, LogBase* log) {
    getFullPathname_x(path, out, log);
}

bool _zvFilePath::getFullPathname_x(const XString& path, XString& out, LogBase*) {
    XString resolved;
    const bool found = Psdk::zv_realpath(path.getUtf8(), resolved);
    out.copyFromX(found ? resolved : path);
    return found;
}

void _zvFilePath::buildLongPath(const XString& path, XString& out, LogBase*) { out.copyFromX(path); }
