#pragma once

#include <stdint.h>

#ifdef _WIN32
// The system's own records, which <windows.h> defines. Its SYSTEMTIME ends before nIsDst.
typedef struct _SYSTEMTIME SYSTEMTIME;
typedef struct _FILETIME FILETIME;
#else
// A calendar time as applications exchange it with the library: local time, unless a member's lines or the name of its
// argument say otherwise. The names are those that Windows programs know.
struct _SYSTEMTIME {
    uint16_t wYear;
    uint16_t wMonth;      // 1 to 12
    uint16_t wDayOfWeek;  // 0 to 6, Sunday first
    uint16_t wDay;
    uint16_t wHour;
    uint16_t wMinute;
    uint16_t wSecond;
    uint16_t wMilliseconds;
    int32_t nIsDst;  // daylight-saving time: 1 in force, 0 not, -1 unknown
};
typedef struct _SYSTEMTIME SYSTEMTIME;

// 100-nanosecond intervals since 1601-01-01 UTC.
struct _FILETIME {
    uint32_t dwLowDateTime;
    uint32_t dwHighDateTime;
};
typedef struct _FILETIME FILETIME;
#endif
