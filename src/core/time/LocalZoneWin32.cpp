// The C library knows no time before 1970 here, so the system is asked for offsets and the calendar is ours.
#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/base/Lasting.h"
#include "core/platform/Psdk.h"
#include "core/time/_zvDateParser.h"
#include "core/time/LocalZone.h"
// The system's header comes last.
#include "core/platform/Win32.h"

// The system reads the rules of a year from the registry, which takes far longer than all the rest of a date. They are
// kept for a moment only, since the user may change the zone.
struct KnownRules {
    static constexpr unsigned int kLifeMs = 1000, kSlots = 32;
    struct Slot {
        WORD year = 0;
        unsigned int tick = 0;
        TIME_ZONE_INFORMATION rules = {};
    };

    ZelvaneCritSec lock;
    Slot slots[kSlots];
};

void zv_tzset() {
    KnownRules& known = lasting<KnownRules>();
    CritSecExitor lock(&known.lock);
    for (KnownRules::Slot& slot : known.slots) slot.year = 0;
}

static bool rulesOf(WORD year, TIME_ZONE_INFORMATION& rules) {
    KnownRules& known = lasting<KnownRules>();
    CritSecExitor lock(&known.lock);
    KnownRules::Slot& slot = known.slots[year % KnownRules::kSlots];
    const unsigned int now = Psdk::getTickCount();
    if (slot.year != year || now - slot.tick > KnownRules::kLifeMs) {
        slot.year = 0;
        if (!GetTimeZoneInformationForYear(year, nullptr, &slot.rules)) return false;
        slot.year = year;
        slot.tick = now;
    }
    rules = slot.rules;
    return true;
}

LocalOffset localOffsetAt(int64_t t) {
    constexpr int64_t kEarliest = -11000000000, kLatest = 900000000000;  // within the years that the system has
    t = std::clamp(t, kEarliest, kLatest);
    FILETIME time = Win32::toFileTime(t);
    SYSTEMTIME utc, local;
    TIME_ZONE_INFORMATION rules;
    if (!FileTimeToSystemTime(&time, &utc) || !rulesOf(utc.wYear, rules) ||
        !SystemTimeToTzSpecificLocalTime(&rules, &utc, &local) || !SystemTimeToFileTime(&local, &time))
        return {0, 0};
    const int offset = static_cast<int>(Win32::toSeconds(time) - t);
    return {offset, offset != -60 * (rules.Bias + rules.StandardBias)};
}

void zv_localtime_r(const int64_t* t, tm* out) {
    if (!t || !out) return;
    const LocalOffset offset = localOffsetAt(*t);
    _zvDateParser::secondsToTm(*t + offset.seconds, *out);
    out->tm_isdst = offset.isDst;
}
