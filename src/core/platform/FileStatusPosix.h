/*
 * Translates the mode word and the result of stat into the terms of FileStatus.
 */
#pragma once

#include <sys/stat.h>

#include "core/platform/FileStatus.h"

inline FileStatus::Type typeOfMode(mode_t mode) {
    if (S_ISREG(mode)) return FileStatus::kFile;
    if (S_ISDIR(mode)) return FileStatus::kDirectory;
    return S_ISLNK(mode) ? FileStatus::kLink : FileStatus::kSpecial;
}

/* The values follow the order of the fields in FileStatus; attributes keeps its 0. */
inline FileStatus toFileStatus(const struct stat& st) {
    return {
        typeOfMode(st.st_mode), st.st_mode, st.st_size, st.st_mtime, st.st_atime, st.st_mtime, st.st_dev, st.st_ino};
}
