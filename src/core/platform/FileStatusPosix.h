#pragma once

#include <sys/stat.h>

#include "core/platform/FileStatus.h"

inline FileStatus toFileStatus(const struct stat& st) {
    const FileStatus::Type type = S_ISREG(st.st_mode)   ? FileStatus::kFile
                                  : S_ISDIR(st.st_mode) ? FileStatus::kDirectory
                                  : S_ISLNK(st.st_mode) ? FileStatus::kLink
                                                        : FileStatus::kSpecial;
    return {type, st.st_mode, st.st_size, st.st_mtime, st.st_atime, st.st_mtime, st.st_dev, st.st_ino};
}
