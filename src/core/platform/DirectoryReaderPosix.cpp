/*
 * Reads a directory with opendir and readdir, whose DIR stands behind the opaque Listing pointer.
 * The system and archive flags keep their false, as nothing here sets them.
 */
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "core/base/MemoryWatch.h"
#include "core/platform/DirectoryReader.h"

bool DirectoryReader::open(const char* dir) {
    close();
    m_listing = reinterpret_cast<Listing*>(opendir(dir));
    if (!isOpen() && errno == ENOMEM) MemoryWatch::noteLoss();
    return isOpen();
}

void DirectoryReader::close() {
    if (m_listing) closedir(reinterpret_cast<DIR*>(m_listing));
    m_listing = nullptr;
}

static FileStatus::Type typeOf(const dirent& entry, DIR* dir) {
    int type = entry.d_type;
    // The listings of some file systems carry no types.
    struct stat st;
    // Relative to the open directory, and a link is judged itself, not its target. If this fails,
    // the type stays unknown and the entry counts as kSpecial.
    if (type == DT_UNKNOWN && fstatat(dirfd(dir), entry.d_name, &st, AT_SYMLINK_NOFOLLOW) == 0)
        type = IFTODT(st.st_mode);
    if (type == DT_REG) return FileStatus::kFile;
    if (type == DT_DIR) return FileStatus::kDirectory;
    return type == DT_LNK ? FileStatus::kLink : FileStatus::kSpecial;
}

bool DirectoryReader::next() {
    DIR* const dir = reinterpret_cast<DIR*>(m_listing);
    const dirent* const entry = dir ? readdir(dir) : nullptr;
    if (!entry) return false;
    // Points into the memory of readdir, which the next call or closedir may overwrite.
    m_name = entry->d_name;
    m_type = typeOf(*entry, dir);
    m_isHidden = *m_name == '.';
    return true;
}
