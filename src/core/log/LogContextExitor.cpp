/*
 * At the end of a scope, leaves the log's context and, for a method, ends its call.
 */
#include "core/log/LogContextExitor.h"

#include "core/base/ClsBase.h"
#include "core/platform/Psdk.h"

LogContextExitor::~LogContextExitor() {
    if (m_marker != kAlive) Psdk::corruptObjectFound(nullptr);
    if (m_log) m_log->LeaveContext();
    if (m_object) ClsBase::CallLog::callEnds(*m_object);
    m_log = nullptr;
    m_marker = 0;
}
