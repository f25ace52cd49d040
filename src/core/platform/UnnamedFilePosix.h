#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

// A file that O_TMPFILE has made gets its name when it is whole. That is half the work for the disk of a name beside
// its place and a second one, and a program that is killed leaves nothing. Not every file system can do it, and a
// program in a prison of its own may lack /proc.
inline bool nameUnnamedFile(int fd, int dir, const char* name) {
    char itself[32];
    snprintf(itself, sizeof itself, "/proc/self/fd/%d", fd);
    if (linkat(AT_FDCWD, itself, dir, name, AT_SYMLINK_FOLLOW) != 0) return false;
    // Programs that watch a directory for new files wait until one is closed under its name.
    const int named = openat(dir, name, O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (named >= 0) close(named);
    return true;
}
