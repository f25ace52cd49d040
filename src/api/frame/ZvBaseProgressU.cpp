#include "zelvane/ZvBaseProgressU.h"

#include "core/base/_zvWeakPtr.h"
#include "zelvane/ZvTaskU.h"

ZvBaseProgressU::ZvBaseProgressU() : m_progressImpl(_zvWeakPtr::createNewObject(this)) {}

ZvBaseProgressU::ZvBaseProgressU(const ZvBaseProgressU& other) : ZvObject(other), m_progressImpl(nullptr) {}

ZvBaseProgressU::~ZvBaseProgressU() {
    stopEvents();
    if (m_progressImpl) static_cast<_zvWeakPtr*>(m_progressImpl)->decRefCount();
    m_progressImpl = nullptr;
}

void ZvBaseProgressU::stopEvents() {
    if (m_progressImpl) static_cast<_zvWeakPtr*>(m_progressImpl)->setPointer(nullptr);
}

void ZvBaseProgressU::TaskCompleted(ZvTaskU& task) { TaskIdCompleted(task.get_TaskId()); }
