#pragma once

#include <cstdint>
#include <ctime>

// The process's time zone, which is read once; on Windows again after a second, or after zv_tzset. Times are seconds
// since 1970, also before it.
void zv_tzset();
// As the C library's functions. Of an hour that the clocks skip or show twice, zv_mktime always means the same moment.
void zv_localtime_r(const int64_t* t, tm* out);
int64_t zv_mktime(tm* t);

struct LocalOffset {
    int seconds;  // east of Greenwich
    int isDst;
};
LocalOffset localOffsetAt(int64_t t);
inline int64_t gmtUnixToLocalUnix(int64_t t) { return t + localOffsetAt(t).seconds; }
