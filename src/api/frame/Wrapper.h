#pragma once

#include <exception>
#include <new>

#include "api/frame/PevCallbackRouter.h"
#include "api/frame/TextArgs.h"
#include "core/base/ClsBase.h"
#include "core/base/MemoryWatch.h"
#include "core/base/RefCountedObjectOwner.h"
#include "core/buffers/DataBuffer.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"
#include "objects/task/ClsTask.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvClassWithCallbacksU.h"
#include "zelvane/ZvString.h"

class ZvTaskU;
struct _FILETIME;
struct _SYSTEMTIME;

// What the members of exported classes are made of. Such a member finds its implementation object, converts its
// arguments, makes one call and converts the result:
//
//     bool ZvHttpU::QuickGetStr(const uint16_t* url, ZvString& out) {
//         const MemoryWatch memory;
//         XString* outText = out.getImpl();
//         ClsHttp* impl = startCall<ClsHttp>(*this);
//         if (!impl || !outText) return false;
//         RefCountedObjectOwner kept(impl);  // a handler may delete the exported object
//         PevCallbackRouter events(*this);
//         try {
//             return endCall(*impl, memory, impl->QuickGetStr(TextArg(url), *outText, events.ifAttached()));
//         } catch (const std::exception& reason) {
//             endThrown(*impl, reason);
//             return false;
//         }
//     }
//
// What is thrown ends here: the engines use the standard library, which throws when memory is short. Application code
// is kept from throwing into them.

// ---- The call ----

// For a call that has failed, always false: because it was thrown out of, or something was lost for want of memory.
bool endThrown(ClsBase& impl, const std::exception& reason);
bool endShort(ClsBase& impl);
// For one that can't begin, since memory was short for an argument or, earlier, for a property.
bool refuseCall(ClsBase& impl);
// Whether an argument names a charset. If not, the call has failed, and the log says so.
bool isCharset(ClsBase& impl, const char* memberName, const XString& name);

// The implementation object; null for an empty handle, whose members answer with their failure value.
template <class Cls>
Cls* implOf(const ZvHandle& object) {
    return static_cast<Cls*>(object.getImpl());
}

// The same for a member that reports success: LastMethodSuccess is as given until endCall. Null also for an object that
// lacks the value of a property.
template <class Cls>
inline Cls* startCall(const ZvHandle& object, bool success = false) {
    Cls* impl = implOf<Cls>(object);
    if (!impl || (impl->lostProperty() && !refuseCall(*impl))) return nullptr;
    impl->put_LastMethodSuccess(success);
    return impl;
}
// Each sets LastMethodSuccess by the result, and returns the result. There is no success when something was lost for
// want of memory.
inline bool endCall(ClsBase& impl, const MemoryWatch& memory, bool success) {
    if (memory.hasLost() && success) success = endShort(impl);
    impl.put_LastMethodSuccess(success);
    return success;
}
template <class Number>
Number endCount(ClsBase& impl, const MemoryWatch& memory, Number count) {  // negative: failure
    if (!endCall(impl, memory, count >= 0) && count >= 0) count = -1;
    return count;
}

// A new implementation object; null when memory is short.
template <class Cls>
Cls* created() {
    try {
        return Cls::createNewCls();
    } catch (const std::exception&) {
        return nullptr;
    }
}

// What a member answers that returns its text by a pointer. Null, and a failure, when there is no memory for it.
const uint16_t* resultText(const ZvHandle& object, ZvString* text);

// For an object that the call has made, with a reference for us: a new exported object around it. Null when there is
// none, or no memory.
template <class Exported>
Exported* wrapped(ClsBase* result) {
    Exported* wrapper = result ? new (std::nothrow) Exported(*result) : nullptr;
    if (result && !wrapper) result->deleteSelf();
    return wrapper;
}
template <class Exported>
Exported* wrapResult(ClsBase& impl, const MemoryWatch& memory, ClsBase* result) {  // and sets LastMethodSuccess
    Exported* wrapper = wrapped<Exported>(result);
    if (endCall(impl, memory, wrapper != nullptr)) return wrapper;
    delete wrapper;
    return nullptr;
}

inline void endVoid(ClsBase& impl, const MemoryWatch& memory) {
    if (memory.hasLost()) endShort(impl);
}

// While a property gets a text or bytes.
class PropertyCall {
  public:
    PropertyCall(ClsBase* impl, const char* name) : m_impl(impl), m_name(name) {}
    ~PropertyCall();
    PropertyCall(const PropertyCall&) = delete;
    PropertyCall& operator=(const PropertyCall&) = delete;

  private:
    const MemoryWatch m_memory;
    const int m_numExceptions = std::uncaught_exceptions();  // the application's, which may be unwinding
    ClsBase* const m_impl;
    const char* const m_name;
};

// ---- Arguments; those for texts are in TextArgs.h ----

// The caller's bytes, not copied.
class BytesArg : public DataBuffer {
  public:
    BytesArg(const void* data, uint32_t size);
};

class DateArg : public ZelvaneSysTime {
  public:
    DateArg(const _SYSTEMTIME& date, bool isLocal);
};

// Filled by the call, and written to the caller's record, as local time, when the call is over.
class DateOut : public ZelvaneSysTime {
  public:
    explicit DateOut(_SYSTEMTIME& out) : m_out(out) {}
    ~DateOut() override;

  private:
    _SYSTEMTIME& m_out;
};

class FileTimeOut : public ZelvaneFileTime {
  public:
    explicit FileTimeOut(_FILETIME& out) : m_out(out) {}
    ~FileTimeOut();

  private:
    _FILETIME& m_out;
};

// The text that a property's getter replaces, empty already in case there is no getter to call. Null when the string
// has none.
XString* emptied(ZvString& out);

// ---- Members that return a task ----
//
//     ZvTaskU* ZvHttpU::QuickGetStrAsync(const uint16_t* url) {
//         TaskBuilder task(*this);
//         task.push(url);
//         return task.finish(fn_http_quickgetstr, "QuickGetStrAsync");
//     }
class TaskBuilder {
  public:
    explicit TaskBuilder(const ZvClassWithCallbacksU& object);
    ~TaskBuilder();
    TaskBuilder(const TaskBuilder&) = delete;
    TaskBuilder& operator=(const TaskBuilder&) = delete;

    // The arguments, in order. Bytes move into the task: the caller's object is empty afterwards.
    void push(const uint16_t* text);
    void push(int value);
    void push(bool value);
    void push(uint32_t value);
    void push(ZvByteData& data);
    void push(const ZvHandle& object);
    // The caller or an argument is a stream that the application may use from the task's Run on; a ClsStream::Use.
    void useStream(const ZvHandle& stream, int use);

    // Null when anything failed on the way.
    ZvTaskU* finish(ClsTask::TaskFunction function, const char* memberName);

  private:
    ClsBase* m_caller;
    ClsTask* m_task = nullptr;  // owned until finish hands it over
    bool m_ok = false;
};

// Make the object share the one on which a task ran, or the one that it returned. False when that is of another class.
bool loadTaskCaller(ZvHandle& object, const ZvHandle& task, unsigned int classId);
bool loadTaskResult(ZvHandle& object, const ZvHandle& task, unsigned int classId);

// ---- Thunks: what runs in a task ----
//
//     static bool fn_http_quickgetstr(ClsBase* caller, ClsTask* task) {
//         if (!isRunnable(caller, task)) return false;
//         XString out;
//         bool ok = static_cast<ClsHttp*>(caller)->QuickGetStr(TaskText(*task, 0), out, task->getTaskProgressEvent());
//         task->setStringResult(ok, out);
//         return true;
//     }
//
// An object argument is task->getObjectArg(i); the thunk returns false when it is null.
bool isRunnable(const ClsBase* caller, const ClsTask* task);

class TaskText : public TextArgument {
  public:
    TaskText(const ClsTask& task, unsigned int index) { take(task.getStringArg(index, *this)); }
};

class TaskBytes : public DataBuffer {
  public:
    TaskBytes(const ClsTask& task, unsigned int index) { task.getBinaryArg(index, *this); }
};
