#pragma once

#include <ctime>

#include "core/base/ClsBase.h"
#include "core/time/ZelvaneSysTime.h"

class ClsDtObj;
class StringBuffer;
class ZelvaneFileTime;
struct _FILETIME;

// A point in time, in any form that somebody may want it. A new object holds the current time.
//
// The time is held as a calendar time, local or UTC, which getters don't change. A local time that the clocks skip
// counts from the change on (02:30 is 03:30 then), and one that they show twice is the first, unless the caller's
// record says which.
//
// - In getters, `local` asks for local time instead of UTC. In setters it says what the value is: the seconds or ticks
//   that a clock set to local time has counted, or the parts of a local time.
// - Seconds count from 1970 and may be negative; the ones of 32 bits reach as far as their type does.
// - Members are true unless a reason for failure is stated.
class ClsDateTime : public ClsBase {
  public:
    ClsDateTime();
    static ClsDateTime* createNewCls();
    static ClsDateTime* createNewObject() { return createNewCls(); }
    bool _toString(XString& out) const override;  // the local timestamp

    int get_UtcOffset() const;  // in seconds, east positive
    int get_IsDst() const;      // of local time: 1 in force, 0 not, -1 unknown

    // ---- Setting ----
    bool SetFromCurrentSystemTime();
    bool SetFromUnixTime(bool local, int seconds);          // taken as unsigned
    bool SetFromUnixTime64(bool local, long long seconds);  // false, and nothing changes, beyond the years 1 to 9999
    bool SetFromUnixTimeDbl(bool local, double seconds);    // without the fraction
    bool SetFromNtpTime(int seconds);  // since 1900, as an unsigned number that has wrapped in 2036
    bool SetFromFileTime(bool local, const _FILETIME& t);
    bool SetFromDateTimeTicks(bool local, long long ticks);  // of 100 ns since the year 1
    bool SetFromSystemTime(bool local, const _SYSTEMTIME& t);
    bool SetFromTmStruct(bool local, const tm& t);
    bool SetFromOleDate(bool local, double date);         // false, and nothing changes, outside their range
    bool SetFromDosDate(bool local, unsigned int value);  // the date's word above the time's
    bool SetFromDosDate2(bool local, unsigned short date, unsigned short time);
    bool SetFromDtObj(const ClsDtObj& record);
    // These lose the held time when they fail, for text that is no date, or names an unknown time zone.
    bool SetFromRfc822(const XString& text);
    bool SetFromTimestamp(const XString& text);  // RFC 3339, or the compact forms of ASN.1
    // The text of Serialize. The held time stays when it fails.
    bool DeSerialize(const XString& text);

    // ---- Getting ----
    int GetAsUnixTime(bool local) const;
    long long GetAsUnixTime64(bool local) const;
    double GetAsUnixTimeDbl(bool local) const;
    bool GetAsUnixTimeStr(bool local, XString& out) const;
    void GetAsFileTime(bool local, _FILETIME& out) const;
    long long GetAsDateTimeTicks(bool local) const;
    bool GetAsSystemTime(bool local, _SYSTEMTIME& out) const;
    void GetAsTmStruct(bool local, tm& out) const;
    double GetAsOleDate(bool local) const;
    unsigned int GetAsDosDate(bool local);
    int GetDosDateHigh(bool local) const;
    int GetDosDateLow(bool local) const;
    ClsDtObj* GetDtObj(bool local) const;                 // the caller's; null when memory is short
    bool GetAsRfc822(bool local, XString& out) const;     // Tue, 05 Mar 2024 07:08:09 GMT
    bool GetAsTimestamp(bool local, XString& out) const;  // 2024-03-05T07:08:09Z
    // The pattern with YYYY, MM, DD, hh, mm, ss and TZD (Z or +0530) replaced.
    bool GetAsIso8601(const XString& format, bool local, XString& out) const;
    bool Serialize(XString& out) const;  // the record of the UTC time, as ClsDtObj writes it

    // ---- Calculating ----
    bool AddDays(int n);  // the time of day stays, as local clocks show it
    bool AddSeconds(int n);
    // By local clocks; 0 when the difference doesn't fit.
    int DiffSeconds(const ClsDateTime& other) const;
    // Whether the time is over by `n` units from now, or was over `n` units ago: "minutes", "hours", "days", else
    // seconds.
    bool ExpiresWithin(int n, const XString& units) const;
    bool OlderThan(int n, const XString& units) const;

    // ---- For other objects ----
    // The held time itself, to read and write. No lock covers it.
    ZelvaneSysTime* getZelvaneSysTime() { return &m_sysTime; }
    void setFromZelvaneSysTime(const ZelvaneSysTime& t);
    // The value has a form of its own; it is converted to the one that `local` names.
    bool SetFromDateTime(bool local, const ZelvaneSysTime& t);
    bool GetAsDateTime(bool local, ZelvaneSysTime& out) const;
    void toZelvaneFileTimeUtc(ZelvaneFileTime& out) const;
    bool loadAnyFormat(const StringBuffer& text);
    void GetAsDtObj(bool local, ClsDtObj& out) const;
    static void sysTimeToDtObj(ZelvaneSysTime& t, bool local, ClsDtObj& out);  // converts t in place

  private:
    void setSeconds(bool local, long long seconds);
    // Parts that run over are carried on, as by mktime. False, and nothing changes, beyond the years 1 to 9999.
    bool setFromParts(const char* method, const ClsDtObj& t);
    static void convert(ZelvaneSysTime& t, bool local);
    void toDosDate(bool local, unsigned short& date, unsigned short& time) const;

    ZelvaneSysTime m_sysTime;
};
