#include "core/files/_zvFilePath.h"

#include <cstring>

#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/XString.h"

namespace {

constexpr char kSpaces[] = " \t\r\n";
constexpr const char* kSeparators = kIsWindows ? "/\\" : "/";

void appendPart(StringBuffer& path, const char* part) {
    if (!_zvFilePath::isSeparator(path.lastChar())) path.appendChar('/');
    path.append(part);
}

void upOneDir(StringBuffer& path) {
    path.trim2();
    if (_zvFilePath::isSeparator(path.lastChar())) path.shorten(1);
    const auto dirLength = static_cast<unsigned int>(_zvFilePath::finalPart(path.getString()) - path.getString());
    if (dirLength > 0) path.chopAt(dirLength);
}

bool beginsWithDrive(const char* path) {
    return kIsWindows && (*path | 0x20) >= 'a' && (*path | 0x20) <= 'z' && path[1] == ':';
}

}  // namespace

bool _zvFilePath::isSeparator(char c) { return c == '/' || c == kNativeSeparator; }

size_t _zvFilePath::rootLength(const char* path) {
    const char* end = path + (beginsWithDrive(path) ? 2 : 0);
    if (kIsWindows && strspn(path, kSeparators) == 2) {
        // A server and its share; in the long form "?" and a drive, or "?" and "UNC" before those two.
        const bool isLongShare = path[2] == '?' && path[3] && strncmp(path + 4, "UNC", 3) == 0;
        for (int parts = isLongShare ? 4 : 2; parts > 0; --parts) {
            end += strspn(end, kSeparators);
            end += strcspn(end, kSeparators);
        }
    }
    return static_cast<size_t>(end - path) + strspn(end, kSeparators);
}

const char* _zvFilePath::finalPart(const char* path) {
    if (!path) return "";
    const char* slash = strrchr(path, '/');
    if (const char* other = kIsWindows ? strrchr(slash ? slash : path, '\\') : nullptr) slash = other;
    return slash ? slash + 1 : path;
}

void _zvFilePath::join(const char* dir, const char* name, StringBuffer& out) {
    out.setString(dir);
    appendPart(out, name);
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
    path.setFromUtf8(text + rootLength(text));
}

bool _zvFilePath::IsAbsolutePath(const char* path) {
    if (!path) return false;
    path += strspn(path, kSpaces);
    return *path == '/' || *path == '\\' || beginsWithDrive(path);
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
        appendPart(path, rest + strspn(rest, kSeparators));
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

void _zvFilePath::GetFullPathname(const XString& path, XString& out) { getFullPathname_x(path, out); }

bool _zvFilePath::getFullPathname_x(const XString& path, XString& out) {
    XString resolved;
    const bool found = Psdk::zv_realpath(path.getUtf8(), resolved);
    out.copyFromX(found ? resolved : path);
    return found;
}

void _zvFilePath::buildLongPath(const XString& path, XString& out, LogBase*) {
    StringBuffer longForm;
    SystemFiles::appendLongForm(path.getUtf8(), longForm);
    out.getUtf8Sb_rw().setString(longForm);
}
