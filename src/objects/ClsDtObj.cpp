#include "objects/ClsDtObj.h"

#include <algorithm>
#include <cstdio>
#include <new>

#include "core/strings/parse/_zvStdio.h"
#include "core/strings/XString.h"

ClsDtObj* ClsDtObj::createNewCls() { return new (std::nothrow) ClsDtObj; }

// In unsigned arithmetic, since any value may stand there.
static int add(int value, int n) {
    return static_cast<int>(static_cast<unsigned int>(value) + static_cast<unsigned int>(n));
}

int ClsDtObj::get_StructTmYear() const { return add(m_year, -1900); }
void ClsDtObj::put_StructTmYear(int year) { m_year = add(year, 1900); }
int ClsDtObj::get_StructTmMonth() const { return add(m_month, -1); }
void ClsDtObj::put_StructTmMonth(int month) { m_month = add(month, 1); }

bool ClsDtObj::_toString(XString& out) const {
    char text[100];
    snprintf(text, sizeof text, "%d %d %d %d %d %d %d", std::clamp(m_year, 1, 9999), std::clamp(m_month, 1, 12),
             std::clamp(m_day, 1, 31), std::clamp(m_hour, 0, 23), std::clamp(m_minute, 0, 59),
             std::clamp(m_second, 0, 59), m_utc ? 1 : 0);
    return out.setFromUtf8(text);
}

bool ClsDtObj::Serialize(XString& out) { return _toString(out) && DeSerialize(out); }

bool ClsDtObj::DeSerialize(const XString& text) {
    int utc = 0;
    const int count = _zvStdio::_zvSscanf7(text.getUtf8(), "%d %d %d %d %d %d %d", &m_year, &m_month, &m_day, &m_hour,
                                           &m_minute, &m_second, &utc);
    m_utc = count == 7 && utc != 0;
    return count == 7;
}
