#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

// A file that O_TMPFILE has made gets its name when it is whole. That is half the work for the disk of a name beside
// its place and a second one, and a program that is killed leaves nothing. Not every file system can do it, and a
// program in a prison of its own may lack /proc.
inline bool nameUnnamedFile(int fd, int dir, const char* name) {
    char open[32];
    snprintf(open, sizeof open, "/proc/self/fd/%d", fd);
    return linkat(AT_FDCWD, open, dir, name, AT_SYMLINK_FOLLOW) == 0;
}
