#pragma once

#include <cstdio>
#include <cstdlib>
#include <cstring>

// Resident memory: "VmRSS:" now, and "VmHWM:" the highest since the last reset.
inline double memoryMb(const char* name) {
    char line[200];
    double mb = 0;
    FILE* f = fopen("/proc/self/status", "r");
    while (f && fgets(line, sizeof line, f)) {
        if (!strncmp(line, name, strlen(name))) mb = atof(line + strlen(name)) * 1024 / 1e6;
    }
    if (f) fclose(f);
    return mb;
}

inline void resetPeak() {
    if (FILE* f = fopen("/proc/self/clear_refs", "w")) {
        fputs("5", f);
        fclose(f);
    }
}
