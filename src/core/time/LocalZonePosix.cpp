/*
 * Answers questions about local time through the C library's localtime_r, after tzset has loaded
 * the zone once for the process.
 */
#include <mutex>

#include "core/time/LocalZone.h"

void zv_tzset() {
    static std::once_flag done;
    std::call_once(done, tzset);
}

void zv_localtime_r(const int64_t* t, tm* out) {
    if (!t || !out) return;
    zv_tzset();
    const time_t seconds = *t;
    localtime_r(&seconds, out);
}

LocalOffset localOffsetAt(int64_t t) {
    tm fields{};
    zv_localtime_r(&t, &fields);
    return {static_cast<int>(fields.tm_gmtoff), fields.tm_isdst};
}
