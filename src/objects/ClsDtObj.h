#pragma once

#include "core/base/ClsBase.h"

// The parts of a date and time, as plain numbers that nothing checks until the record is serialised. One thread uses a
// record at a time; it takes no lock.
class ClsDtObj : public ClsBase {
  public:
    ClsDtObj() { m_clsType = 7; }
    static ClsDtObj* createNewCls();
    bool _toString(XString& out) const override;

    int m_month = 1;
    int m_day = 1;
    int m_year = 1900;
    int m_hour = 0;
    int m_minute = 0;
    int m_second = 0;
    bool m_utc = false;  // else local time

    int get_Year() const { return m_year; }
    void put_Year(int year) { m_year = year; }
    int get_Month() const { return m_month; }
    void put_Month(int month) { m_month = month; }
    int get_Day() const { return m_day; }
    void put_Day(int day) { m_day = day; }
    int get_Hour() const { return m_hour; }
    void put_Hour(int hour) { m_hour = hour; }
    int get_Minute() const { return m_minute; }
    void put_Minute(int minute) { m_minute = minute; }
    int get_Second() const { return m_second; }
    void put_Second(int second) { m_second = second; }
    bool get_Utc() const { return m_utc; }
    void put_Utc(bool utc) { m_utc = utc; }
    // Year and month as the C library's struct tm counts them.
    int get_StructTmYear() const;
    void put_StructTmYear(int year);
    int get_StructTmMonth() const;
    void put_StructTmMonth(int month);

    // "2024 3 5 7 8 9 1": year to second, and 1 for UTC. Parts out of range are corrected first, in the record too.
    bool Serialize(XString& out);
    // False when a number is missing; those in front of it are taken all the same.
    bool DeSerialize(const XString& text);
};
