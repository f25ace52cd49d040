/*
 * Formats numbers of both widths through one 64-bit path, and wipes the life marker on
 * destruction.
 */
#include "core/progress/ProgressEvent.h"

#include <cinttypes>
#include <cstdio>

ProgressEvent::~ProgressEvent() { m_eventMarker = 0; }

void ProgressEvent::_progressInfoUInt32(const char* name, unsigned int value) { _progressInfoInt64(name, value); }

void ProgressEvent::_progressInfoInt64(const char* name, int64_t value) {
    // The longest value, -9223372036854775808, needs 21 bytes with its terminator.
    char digits[24];
    snprintf(digits, sizeof digits, "%" PRId64, value);
    pevProgressInfo(name, digits);
}
