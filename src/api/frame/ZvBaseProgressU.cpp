#include "zelvane/ZvBaseProgressU.h"

#include "core/base/_zvWeakPtr.h"
#include "zelvane/ZvFtp2ProgressU.h"
#include "zelvane/ZvHttpProgressU.h"
#include "zelvane/ZvRadiZivProgressU.h"
#include "zelvane/ZvSFtpProgressU.h"
#include "zelvane/ZvTarProgressU.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvZipProgressU.h"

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

// Here, so that the library has these classes' virtual tables, and not each program that uses them.
ZvFtp2ProgressU::~ZvFtp2ProgressU() = default;
ZvHttpProgressU::~ZvHttpProgressU() = default;
ZvRadiZivProgressU::~ZvRadiZivProgressU() = default;
ZvSFtpProgressU::~ZvSFtpProgressU() = default;
ZvTarProgressU::~ZvTarProgressU() = default;
ZvZipProgressU::~ZvZipProgressU() = default;
