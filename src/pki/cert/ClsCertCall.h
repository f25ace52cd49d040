#pragma once

#include "core/base/MethodCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/x509/Certificate.h"

// How a public member of ClsCert begins: the lock, its context in the log, and the certificate. Without one it logs the
// message, unless that is null, and is false.
class ClsCert::Call {
  public:
    Call(ClsCert& object, const char* name, const char* message = "No certificate")
        : m_lock(&object), m_context(object, name), m_object(object), m_cert(object.certOrLog(object.m_log, message)) {}
    // For a member whose result is a text, which is cleared.
    Call(ClsCert& object, const char* name, XString& out) : Call(object, name) { out.clear(); }

    explicit operator bool() const { return m_cert; }
    Certificate* operator->() const { return m_cert; }
    Certificate& operator*() const { return *m_cert; }

    // The last line of a method.
    template <class Result>
    Result finish(Result result) const {
        m_object.logSuccessFailure(bool(result));
        return result;
    }

  private:
    CritSecExitor m_lock;
    LogContextExitor m_context;
    ClsCert& m_object;
    Certificate* const m_cert;
};

// The same for a property.
class ClsCert::Read : PropertyRead, public Call {
  public:
    explicit Read(ClsCert& object) : PropertyRead(object), Call(object, "") {}
    Read(ClsCert& object, XString& out) : PropertyRead(object), Call(object, "", out) {}
};
