#include "http/client/_clsBgTask.h"

#include "core/base/ClsBase.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/base/ZelvaneInt.h"

static void push(ZelvaneObject* argument, ExtPtrArray& list) {
    if (argument && !list.appendObject(argument)) delete argument;
}

bool _clsBgTask::checkBgTaskRunning(LogBase& log) const {
    if (!m_bgTaskRunning) return true;
    log.LogError("Cannot do this while background HTTP task on this object instance is running.");
    log.LeaveContext();
    return false;
}

bool _clsBgTask::EventLogName(int index, XString& out) const {
    m_bgEvents.getEventName(index, out.getUtf8Sb_rw());
    return true;
}

bool _clsBgTask::EventLogValue(int index, XString& out) const {
    m_bgEvents.getEventValue(index, out.getUtf8Sb_rw());
    return true;
}

void _clsBgTask::bgPushXString(const XString& text) { push(text.cloneX(), m_bgArgs); }
void _clsBgTask::bgPushInteger(int n) { push(ZelvaneInt::createNewObject2(n), m_bgArgs); }
void _clsBgTask::bgPushObject(ClsBase* object) { push(RefCountedObjectOwner::createRcOwner(object), m_bgArgs); }

void _clsBgTask::bgPushBinaryData(const DataBuffer& bytes) {
    DataBuffer* const copy = DataBuffer::createNewObject();
    if (copy) copy->copy(bytes);
    push(copy, m_bgArgs);
}

XString* _clsBgTask::bgGetArgXString(int index) const { return dynamic_cast<XString*>(m_bgArgs.elementAt(index)); }

DataBuffer* _clsBgTask::bgGetArgDataBuffer(int index) const {
    return dynamic_cast<DataBuffer*>(m_bgArgs.elementAt(index));
}

int _clsBgTask::bgGetArgInt(int index) const {
    const auto* const boxed = dynamic_cast<ZelvaneInt*>(m_bgArgs.elementAt(index));
    return boxed ? boxed->m_value : 0;
}

ClsBase* _clsBgTask::bgGetArgObject(int index) const {
    const auto* const holder = dynamic_cast<RefCountedObjectOwner*>(m_bgArgs.elementAt(index));
    if (!holder || !holder->m_object) return nullptr;
    holder->m_object->incRefCount();
    return static_cast<ClsBase*>(holder->m_object);
}
