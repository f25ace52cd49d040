#pragma once

// The everyday calls of POSIX, for tests that run on Windows, too. There every test has them without asking, paths may
// be UTF-8 for those declared here, and what can't be done skips the test.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

#include "support/Skip.h"

#ifdef _WIN32

// "TZ" also chooses the zone that the system answers with.
int setenv(const char* name, const char* value, int overwrite);
int unsetenv(const char* name);

int mkdir(const char* path, int mode);
int link(const char* existing, const char* path);
// Wine knows a link to a directory as one; a link to a file it takes for the file.
int symlink(const char* target, const char* path);
// Before a folder is removed: the C++ library would follow them.
void removeLinksBelow(const char* dir);
inline int pipe(int ends[2]) { return _pipe(ends, 65536, _O_BINARY); }
inline int mkfifo(const char*, int) { skipTest("No pipe has a path."); }

constexpr int AT_FDCWD = -100;
int utimensat(int, const char* path, const timespec times[2], int);

#endif
