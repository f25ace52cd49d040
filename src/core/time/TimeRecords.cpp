// All that touches the fields of SYSTEMTIME and FILETIME. On Windows they are the system's records, and the first has
// no room for daylight-saving time.
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

#ifdef _WIN32
#include "core/platform/Win32.h"

// -1 is the mark for unknown, so getIsDst works the answer out from the zone later.
static int isDstOf(const _SYSTEMTIME&) { return -1; }
static void setIsDst(_SYSTEMTIME&, int) {}
#else
#include "zelvane/ZvDateTimeTypes.h"

static int isDstOf(const _SYSTEMTIME& record) { return record.nIsDst; }
static void setIsDst(_SYSTEMTIME& record, int isDst) { record.nIsDst = isDst; }
#endif

// The flags for what is known about the time aren't touched; a reused object keeps them.
void ZelvaneSysTime::fromSYSTEMTIME(const _SYSTEMTIME& in, bool local) {
    m_year = in.wYear;
    m_month = in.wMonth;
    m_day = in.wDay;
    m_hour = in.wHour;
    m_minute = in.wMinute;
    m_second = in.wSecond;
    m_milliseconds = in.wMilliseconds;
    m_isDst = isDstOf(in);
    m_local = local;
}

void ZelvaneSysTime::toSYSTEMTIME(_SYSTEMTIME& out) const {
    out.wYear = m_year;
    out.wMonth = m_month;
    // Worked out from the date, since the object keeps no weekday; month 0 gives 0.
    out.wDayOfWeek = dayOfWeek();
    out.wDay = m_day;
    out.wHour = m_hour;
    out.wMinute = m_minute;
    out.wSecond = m_second;
    out.wMilliseconds = m_milliseconds;
    setIsDst(out, m_isDst);
}

void ZelvaneFileTime::toFILETIME(_FILETIME& out) const {
    out.dwLowDateTime = getLowDateTime();
    out.dwHighDateTime = getHighDateTime();
}

void ZelvaneFileTime::fromFILETIME(const _FILETIME& in) {
    // The high half is widened before the shift, as shifting a 32-bit value by 32 is undefined.
    // High 1 and low 0 make 4294967296 ticks.
    fromWindowsTicks(static_cast<unsigned long long>(in.dwHighDateTime) << 32 | in.dwLowDateTime);
}
