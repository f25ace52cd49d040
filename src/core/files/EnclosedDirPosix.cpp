/*
 * Does the work of the enclosed directory with descriptors instead of whole paths. enter walks a
 * name part by part from m_top, and step checks each link on the way, so the descriptor it ends
 * with lies inside. createDirOf keeps that descriptor in m_dir, and the calls that create, rename
 * or remove entries there need it to have run for their name first. Drafts are files without a
 * name, held by m_unnamed, or named ones beside the target; replace and placeIfFree give them
 * their final name, with copies where the file system can't link or rename.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstring>

#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/platform/FileStatusPosix.h"
#include "core/platform/Psdk.h"
#include "core/platform/UnnamedFilePosix.h"
#include "core/time/ZelvaneFileTime.h"

// O_PATH needs no right to read the directory. Such a descriptor serves as the starting point of
// the *at calls and for fstat, but fchmod refuses it.
static constexpr int kDirectory = O_PATH | O_DIRECTORY | O_CLOEXEC;

// A file system that knows no rights or times keeps none: what is written there is whole all the same.
static bool passOver(const char* message, const char* name, LogBase& log) {
    log.LogLastErrorOS();
    log.LogError(message);
    log.LogData("name", name);
    return false;
}

static void setMode(int dir, const char* name, mode_t mode, LogBase& log) {
    if (fchmodat(dir, name, mode, 0) != 0) passOver("Failed to set rights.", name, log);
}

void EnclosedDir::Descriptor::take(int other) {
    // The argument is evaluated before this close, so a descriptor can be replaced by one that was
    // opened relative to it.
    if (fd >= 0) close(fd);
    fd = other;
}

EnclosedDir::~EnclosedDir() { finishDirTimes(); }

bool EnclosedDir::open(const char* dir, LogBase& log) {
    StringBuffer path(dir);
    path.replaceCharAnsi('\\', '/');
    path.trim2();
    if (m_top.fd >= 0 && path.equals(m_path)) return true;
    // The waiting times belong to the old directory, so they are set while m_top still refers to
    // it. What was noted or kept open below it goes as well.
    finishDirTimes();
    m_made.clear();
    m_dir.take(-1);
    m_path.setString(path);
    m_top.take(Psdk::zv_open(path.getString(), kDirectory, 0));
    if (m_top.fd < 0 && DirAutoCreate::ensureDirUtf8(path.getString(), log)) {
        m_top.take(Psdk::zv_open(path.getString(), kDirectory, 0));
        // The top is noted only if it had to be made, so setDirRights leaves a directory alone
        // that was there before.
        noteMade(m_top.fd);
    }
    return m_top.fd >= 0 || fail("Failed to open directory.", "", log);
}

// ---- The way to a name ----

static bool isSame(const struct stat& a, const struct stat& b) { return a.st_ino == b.st_ino && a.st_dev == b.st_dev; }

// Goes up until it meets the other one, or the root of all.
bool EnclosedDir::liesIn(int dir, int top) {
    struct stat wanted, here, above;
    Descriptor at;
    if (fstat(top, &wanted) != 0 || fstat(dir, &here) != 0) return false;
    for (; !isSame(here, wanted); here = above) {
        at.take(openat(at.fd < 0 ? dir : at.fd, "..", kDirectory));
        // The root's ".." is the root itself. Meeting the same directory twice therefore means
        // that the top is not on the way up.
        if (at.fd < 0 || fstat(at.fd, &above) != 0 || isSame(here, above)) return false;
    }
    return true;
}

int EnclosedDir::step(int from, const char* part, bool make, LogBase& log) const {
    // With O_DIRECTORY and O_NOFOLLOW a link fails with ENOTDIR, as a plain file does, so links
    // reach the check further down.
    int to = openat(from, part, kDirectory | O_NOFOLLOW);
    if (to < 0 && errno == ENOENT && make) {
        const bool isNew = mkdirat(from, part, 0777) == 0;
        // EEXIST means that somebody else made the directory in between. It is used, but not noted
        // as ours.
        if (isNew || errno == EEXIST) to = openat(from, part, kDirectory | O_NOFOLLOW);
        if (isNew) noteMade(to);
    }
    if (to >= 0 || errno != ENOTDIR) return to;
    // Now the link is followed, and what it leads to is accepted only if it is m_top or lies below
    // it. A plain file fails here again.
    to = openat(from, part, kDirectory);
    if (to < 0 || liesIn(to, m_top.fd)) return to;
    close(to);
    log.LogError("A link leads out of the directory.");
    // Set after close and the logging, which could change errno; callers report this value.
    errno = EPERM;
    return -1;
}

bool EnclosedDir::enter(const char* name, bool make, Descriptor& at, LogBase& log) const {
    const char* const last = _zvFilePath::finalPart(name);
    StringBuffer part;
    // What is deeper could be made, but nobody could name it.
    const bool isTooLong = strlen(name) + m_path.getSize() >= PATH_MAX;
    // Set beforehand for the case in which no system call is made, so that fail has a reason to
    // log.
    errno = ENAMETOOLONG;
    // A copy of the top's descriptor, because `at` closes what it holds with each step and m_top
    // must stay open.
    at.take(isTooLong ? -1 : fcntl(m_top.fd, F_DUPFD_CLOEXEC, 0));
    // For "/a//./b/c.txt" the steps are "a" and "b"; empty parts and "." are skipped. The last
    // part is left to the caller.
    for (const char* next = name; at.fd >= 0 && next < last; ++next) {
        const size_t n = strcspn(next, "/");
        part.weakClear();
        part.appendN(next, static_cast<unsigned int>(n));
        next += n;
        if (n == 0 || part.equals(".")) continue;
        // The reason for refusing ".."; a step that fails sets its own.
        errno = EPERM;
        at.take(part.equals("..") ? -1 : step(at.fd, part.getString(), make, log));
    }
    return at.fd >= 0;
}

bool EnclosedDir::createDirOf(const char* name, LogBase& log) {
    const auto n = static_cast<unsigned int>(_zvFilePath::finalPart(name) - name);
    // Files mostly come directory by directory, so the walk is saved when the part before the last
    // name is the same. A failed walk leaves m_dir closed, so its name can't match here later.
    if (m_dir.fd >= 0 && n == m_nameOfDir.getSize() && !memcmp(m_nameOfDir.getString(), name, n)) return true;
    m_nameOfDir.weakClear();
    m_nameOfDir.appendN(name, n);
    return enter(name, true, m_dir, log) || fail("Failed to create directory.", name, log);
}

bool EnclosedDir::createDir(const char* name, LogBase& log) {
    StringBuffer dir(name);
    // The slash makes the last part empty, so "all but the last part" is the whole name.
    // Afterwards m_dir is this directory itself.
    dir.appendChar('/');
    return createDirOf(dir.getString(), log);
}

// What the umask, or the directory itself, leaves to new files. To ask with umask() would change it for all threads.
unsigned int EnclosedDir::rightsOfNew() {
    constexpr mode_t kAll = 0777, kOwner = 0700;
    // Asked once and then kept. It needs m_dir to be open, so createDirOf has to come before it.
    if (m_rightsOfNew) return m_rightsOfNew;
    Descriptor probe;
    StringBuffer name;
    probe.take(openat(m_dir.fd, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, kAll));
    if (probe.fd < 0) {  // not every file system has files without a name
        drawDraftName("", name);
        probe.take(openat(m_dir.fd, name.getString(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kAll));
    }
    struct stat st;
    // The file was asked for with 0777, so what it has is what the system leaves: with a umask of
    // 022 that is 0755. If no probe could be made, only the owner's rights remain.
    m_rightsOfNew = probe.fd >= 0 && fstat(probe.fd, &st) == 0 ? st.st_mode & kAll : kOwner;
    probe.take(-1);  // FUSE renames an open file in the place of deleting it
    if (name.getSize()) unlinkat(m_dir.fd, name.getString(), 0);
    return m_rightsOfNew;
}

// ---- Rights of directories ----

void EnclosedDir::noteMade(int dir) const {
    struct stat st;
    // Device and number identify the directory whatever name or link leads to it later.
    if (dir >= 0 && fstat(dir, &st) == 0) m_made.emplace(st.st_dev, st.st_ino);
}

void EnclosedDir::setDirRights(const char* name, unsigned int mode, LogBase& log) {
    constexpr unsigned int kOwner = 0700, kReads = 0444, kEnters = 0111, kMost = 0755, kAll = 0777;
    struct stat st;
    if (!createDir(name, log) || fstat(m_dir.fd, &st) != 0 || !m_made.count({st.st_dev, st.st_ino})) return;
    // Directories need the right to enter besides the right to read. 0640 has none, so 0440 >> 2 =
    // 0110 is added, which makes 0750.
    if (!(mode & kEnters)) mode |= (mode & kReads) >> 2;  // those of a file
    // "." is used because m_dir is an O_PATH descriptor. The last term keeps the bits above 0777,
    // such as a set-group-ID bit taken over from the parent.
    setMode(m_dir.fd, ".", (mode & kMost & rightsOfNew()) | kOwner | (st.st_mode & 07777 & ~kAll), log);
}

// ---- Files ----

bool EnclosedDir::isFileName(const char* last) { return *last && strcmp(last, ".") != 0 && strcmp(last, "..") != 0; }

bool EnclosedDir::find(const char* name, Descriptor& dir, struct stat& st, LogBase& log) const {
    // The last part isn't followed, so for a link the caller sees the link itself.
    return enter(name, false, dir, log) && fstatat(dir.fd, _zvFilePath::finalPart(name), &st, AT_SYMLINK_NOFOLLOW) == 0;
}

bool EnclosedDir::isFile(const char* name, LogBase& log) const {
    struct stat st;
    Descriptor dir;
    return find(name, dir, st, log) && S_ISREG(st.st_mode);
}

bool EnclosedDir::isReadOnly(const char* name, LogBase& log) const {
    constexpr mode_t kAnybodyWrites = 0222;
    struct stat st;
    Descriptor dir;
    if (!find(name, dir, st, log) || !S_ISREG(st.st_mode) || (st.st_mode & kAnybodyWrites)) return false;
    // The mode alone doesn't decide, so an open for writing is tried. Without O_TRUNC it leaves
    // the content as it is.
    const int fd = openat(dir.fd, _zvFilePath::finalPart(name), O_WRONLY | O_NOFOLLOW | O_CLOEXEC);
    if (fd >= 0) close(fd);  // root may
    return fd < 0;
}

bool EnclosedDir::createLink(const char* name, const char* file, LogBase& log) {
    const char* const lastOfFile = _zvFilePath::finalPart(file);
    struct stat is, was;
    Descriptor dir, oldDir;
    // The file is looked up before directories are made, so a missing one leaves no new
    // directories behind.
    if (!isFileName(_zvFilePath::finalPart(name)) || !find(file, dir, is, log) || !createDirOf(name, log)) return false;
    // Renaming one name of a file to another name of the same file does nothing and reports
    // success, so the draft made below would stay behind.
    if (find(name, oldDir, was, log) && isSame(is, was)) return true;
    StringBuffer draft;
    drawDraftName(name, draft);
    // The link is made under a draft name, since linkat doesn't replace what exists; replace then
    // puts it in place in one step.
    if (linkat(dir.fd, lastOfFile, m_dir.fd, _zvFilePath::finalPart(draft.getString()), 0) == 0) {
        if (replace(draft.getString(), name, log)) return true;
        discard(draft.getString(), log);
        return false;
    }
    // These say that the file system has no second names, and a copy follows. Other errors are
    // real failures.
    if (errno != EPERM && errno != EOPNOTSUPP && errno != ENOSYS) return fail("Failed to create link.", name, log);

    ZelvaneHandle from;
    const int fd = openat(dir.fd, lastOfFile, O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
    if (fd >= 0) from.takeFp(fdopen(fd, "r"));
    if (!copyFile(from, name, log)) return false;
    // The copy came from a draft that only its owner may use, so it takes the rights and times of
    // the file here.
    setMode(m_dir.fd, _zvFilePath::finalPart(name), is.st_mode & 0777, log);
    const timespec times[2] = {is.st_atim, is.st_mtim};
    utimensat(m_dir.fd, _zvFilePath::finalPart(name), times, AT_SYMLINK_NOFOLLOW);
    return true;
}

void EnclosedDir::setRights(const char* name, unsigned int mode, LogBase& log) {
    constexpr unsigned int kMost = 0755;
    // 0666 becomes 0644 through kMost, and 0600 where the umask is 077. The directory has to be
    // entered first, because rightsOfNew probes in it.
    if (createDirOf(name, log)) setMode(m_dir.fd, _zvFilePath::finalPart(name), mode & kMost & rightsOfNew(), log);
}

bool EnclosedDir::setFileTime(const char* name, const ZelvaneFileTime& time, LogBase& log) {
    const timespec seconds = {time.toUnixTime64(), 0};
    const timespec times[2] = {seconds, seconds};
    // If a link has the name, its own time is set, not that of its target.
    return (createDirOf(name, log) &&
            utimensat(m_dir.fd, _zvFilePath::finalPart(name), times, AT_SYMLINK_NOFOLLOW) == 0) ||
           passOver("Failed to set file times.", name, log);
}

bool EnclosedDir::getStatus(const char* name, FileStatus& status, LogBase& log) const {
    struct stat st;
    Descriptor dir;
    if (!find(name, dir, st, log)) return false;
    status = toFileStatus(st);
    return true;
}

// ---- Drafts ----

static constexpr int kOwnerOnly = 0600, kNew = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;

bool EnclosedDir::createUnnamed(const char* name, ZelvaneHandle& file, LogBase& log) {
    // While one unnamed draft is held, this fails and createDraft falls back to a named one. The
    // copy in nameUnnamed relies on that.
    if (m_unnamed.fd >= 0 || !createDirOf(name, log)) return false;
    // Open for reading too, because nameUnnamed may have to copy the content out again.
    const int fd = openat(m_dir.fd, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, kOwnerOnly);
    if (fd < 0) return false;
    m_unnamed.take(fcntl(fd, F_DUPFD_CLOEXEC, 0));  // whoever writes closes it before it gets its name
    if (m_unnamed.fd >= 0) file.takeFp(fdopen(fd, "w"));
    if (file.isHandleOpen()) return true;
    close(fd);
    m_unnamed.take(-1);
    return false;
}

// Whether `name` can take `size` bytes. Not every file system can say.
static bool hasRoom(int dir, const char* name, long long size) {
    const int fd = openat(dir, name, O_WRONLY | O_NOFOLLOW | O_CLOEXEC);
    // Blocks are reserved without a change of the file's size. Only ENOSPC counts as full; a file
    // system that doesn't know the call passes.
    const bool isFull = fd >= 0 && fallocate(fd, FALLOC_FL_KEEP_SIZE, 0, size) != 0 && errno == ENOSPC;
    const ErrnoKeeper keeper;
    if (fd >= 0) close(fd);
    return !isFull;
}

// In the place of a link or of a second name, not into the file behind it. Any other file is written over: an object
// store keeps it until it has all of the new one.
static bool moveByCopy(int dir, const char* from, const char* to) {
    ZelvaneHandle source, target;
    const int in = openat(dir, from, O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
    if (in >= 0) source.takeFp(fdopen(in, "r"));
    if (!source.isHandleOpen()) return false;
    const long long size = source.fileSize64(nullptr);
    struct stat old;
    const bool isOver = fstatat(dir, to, &old, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(old.st_mode) && old.st_nlink == 1;
    if (isOver && !hasRoom(dir, to, size)) return false;
    if (!isOver) unlinkat(dir, to, 0);
    const int out = openat(dir, to, isOver ? O_WRONLY | O_TRUNC | O_NOFOLLOW | O_CLOEXEC : kNew, kOwnerOnly);
    if (out < 0) return false;
    // The mode given to open applies only to a new file, so one that is written over gets its
    // rights here.
    fchmod(out, kOwnerOnly);
    target.takeFp(fdopen(out, "w"));
    const bool isWhole = FileSys::copyFileData(source, target, size, false, nullptr, nullptr);
    const bool isMoved = target.closeHandle() && isWhole;
    source.closeHandle();
    const ErrnoKeeper keeper;
    // After success the draft goes. After a failure a newly created target goes, while the draft
    // is left for the caller to discard.
    if (isMoved || !isOver) unlinkat(dir, isMoved ? from : to, 0);
    return isMoved;
}

bool EnclosedDir::rename(const char* from, const char* to) const {
    // Only an empty directory can be removed this way. For a file or a full directory the call
    // fails and changes nothing.
    if (m_replacesEmptyDirs) unlinkat(m_dir.fd, to, AT_REMOVEDIR);
    if (renameat(m_dir.fd, from, m_dir.fd, to) == 0) return true;
    // An object store that is mounted as a volume can't.
    return (errno == ENOSYS || errno == EOPNOTSUPP) && moveByCopy(m_dir.fd, from, to);
}

EnclosedDir::Placing EnclosedDir::nameUnnamed(const char* name, bool replaces, LogBase& log) {
    const char* const last = _zvFilePath::finalPart(name);
    // A link never replaces anything, so an existing name shows up as EEXIST.
    bool isPlaced = nameUnnamedFile(m_unnamed.fd, m_dir.fd, last);
    if (!isPlaced && errno == EEXIST) {
        if (!replaces) return kTaken;
        StringBuffer draft;
        drawDraftName(name, draft);
        const char* const beside = _zvFilePath::finalPart(draft.getString());
        // The file first gets a draft name beside the target, because rename can replace what is
        // there and a link can't.
        if (nameUnnamedFile(m_unnamed.fd, m_dir.fd, beside)) {
            isPlaced = rename(beside, last);
            if (!isPlaced) discard(draft.getString(), log);
        }
    } else if (!isPlaced) {  // without /proc
        struct stat st;
        if (!replaces && fstatat(m_dir.fd, last, &st, AT_SYMLINK_NOFOLLOW) == 0) return kTaken;
        ZelvaneHandle content;
        const int fd = fcntl(m_unnamed.fd, F_DUPFD_CLOEXEC, 0);
        // The duplicate shares its position with the descriptor that was written to, which stands
        // behind the last byte; so it goes back to the start.
        if (fd >= 0 && lseek(fd, 0, SEEK_SET) == 0) content.takeFp(fdopen(fd, "r"));
        // m_unnamed is still held, so copyFile gets a draft with a name, and its replace doesn't
        // come back here.
        isPlaced = copyFile(content, name, log);
    }
    // Without success m_unnamed stays open, and the caller still has a draft to place elsewhere or
    // discard.
    if (!isPlaced) return kNotPlaced;
    m_unnamed.take(-1);
    return kPlaced;
}

EnclosedDir::Creation EnclosedDir::createIfFree(const char* name, ZelvaneHandle& file, LogBase& log) {
    if (!createDirOf(name, log)) return kFailed;
    const int fd = openat(m_dir.fd, _zvFilePath::finalPart(name), kNew, kOwnerOnly);
    // O_EXCL makes the check and the creation one step. createDraft answers a taken name with
    // another one.
    if (fd < 0 && errno == EEXIST) return kNameTaken;
    if (fd < 0) return errno == EACCES ? kDenied : kFailed;
    file.takeFp(fdopen(fd, "w"));
    if (file.isHandleOpen()) return kCreated;
    close(fd);
    // The file was just created here, so it is removed again rather than left empty.
    unlinkat(m_dir.fd, _zvFilePath::finalPart(name), 0);
    return kFailed;
}

bool EnclosedDir::replace(const char* draft, const char* name, LogBase& log) {
    // A draft lies in the same directory as its name, so entering that of the name serves both.
    return (FileSys::checkWhole(&log) && createDirOf(name, log) &&
            (*draft ? rename(_zvFilePath::finalPart(draft), _zvFilePath::finalPart(name))
                    : nameUnnamed(name, true, log) == kPlaced)) ||
           fail("Failed to replace file.", name, log);
}

EnclosedDir::Placing EnclosedDir::placeIfFree(const char* draft, const char* name, LogBase& log) {
    if (!FileSys::checkWhole(&log) || !createDirOf(name, log)) return kNotPlaced;
    if (!*draft) return nameUnnamed(name, false, log);
    const char *const from = _zvFilePath::finalPart(draft), *const to = _zvFilePath::finalPart(name);
    // The system checks and renames in one step, so a file that appears meanwhile isn't replaced.
    // With kTaken the draft stays for the caller.
    if (renameat2(m_dir.fd, from, m_dir.fd, to, RENAME_NOREPLACE) == 0) return kPlaced;
    if (errno == EEXIST) return kTaken;
    struct stat st;
    // Not every file system can do that in one step.
    if (fstatat(m_dir.fd, to, &st, AT_SYMLINK_NOFOLLOW) == 0) return kTaken;
    return replace(draft, name, log) ? kPlaced : kNotPlaced;
}

void EnclosedDir::discard(const char* draft, LogBase& log) {
    // A file without a name is gone when its last descriptor is closed.
    if (!*draft) return m_unnamed.take(-1);
    if (createDirOf(draft, log)) unlinkat(m_dir.fd, _zvFilePath::finalPart(draft), 0);
}
