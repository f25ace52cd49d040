#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

// The frame of a public method: the object's lock, the method's context in its log, and the log's last line.
//
//     MethodCall call(*this, "LoadPem");
//     return call.ends(loadPem(text, m_log));
class MethodCall {
  public:
    MethodCall(ClsBase& object, const char* name) : m_object(object) { object.enterMethod(name); }
    ~MethodCall() { m_object.leaveMethod(); }
    MethodCall(const MethodCall&) = delete;
    MethodCall& operator=(const MethodCall&) = delete;

    // Passes on a bool, or an object that is null after a failure.
    template <typename Result>
    Result ends(Result result) {
        m_object.logSuccessFailure(static_cast<bool>(result));
        return result;
    }
    // The same for a member that reads a file, which is named with the cause.
    template <typename Result>
    Result endsFile(const XString& path, Result result) {
        if (!result) m_object.mlog().LogDataX("failedPath", path);
        return ends(result);
    }

  private:
    ClsBase& m_object;
};

// The frame of a property that is read: the object's lock. Nothing is logged meanwhile, so that the log still tells of
// the last method.
class PropertyRead {
  public:
    explicit PropertyRead(ClsBase& object) : m_lock(&object), m_log(object.mlog()) { m_log.pushNullLogging(true); }
    ~PropertyRead() { m_log.popNullLogging(); }
    PropertyRead(const PropertyRead&) = delete;
    PropertyRead& operator=(const PropertyRead&) = delete;

  private:
    CritSecExitor m_lock;
    LogBase& m_log;
};

// An argument that holds a password or a private key is wiped when it goes. That changes only what becomes of its
// memory.
inline const XString& secret(const XString& argument) {
    const_cast<XString&>(argument).setSecureX(true);
    return argument;
}
inline const DataBuffer& secret(const DataBuffer& argument) {
    const_cast<DataBuffer&>(argument).m_secure = true;
    return argument;
}

// An output, emptied, as UTF-8 to write to.
inline StringBuffer& emptiedText(XString& out) {
    out.clear();
    return out.getUtf8Sb_rw();
}
inline StringBuffer& emptiedSecret(XString& out) {
    out.setSecureX(true);
    return emptiedText(out);
}

// The new object if it could be filled; otherwise it is released, and the answer is null.
template <typename Object>
Object* keptIf(bool filled, Object* object) {
    if (filled) return object;
    if (object) object->deleteSelf();
    return nullptr;
}

struct SecretBytes : DataBuffer {
    SecretBytes() { m_secure = true; }
};
