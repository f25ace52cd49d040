#pragma once

#include "core/base/CritSecExitor.h"
#include "core/strings/StringBuffer.h"

// A byte string that one thread writes while another reads it. Each operation is that of StringBuffer, under the
// object's own lock.
class _tsStringBuffer : public ZelvaneCritSec, public ZelvaneObject {
  public:
    _tsStringBuffer() = default;
    // Waits for an operation that is still running.
    ~_tsStringBuffer() override { CritSecExitor wait(this); }

    bool setString(const StringBuffer& s) { return locked()->setString(s); }
    bool setString(const char* s) { return locked()->setString(s); }
    void clear() { locked()->clear(); }
    bool append(const char* s) { return locked()->append(s); }
    bool append(const StringBuffer& s) { return locked()->append(s); }
    bool appendN(const char* p, unsigned int n) { return locked()->appendN(p, n); }
    bool append(int v) { return locked()->append(v); }
    bool append(unsigned int v) { return locked()->append(v); }
    bool appendInt64(long long v) { return locked()->appendInt64(v); }
    bool endsWith(const char* s) { return locked()->endsWith(s); }
    bool equals(const char* s) { return locked()->equals(s); }
    unsigned int getSize() { return locked()->getSize(); }
    void shorten(unsigned int n) { locked()->shorten(n); }
    unsigned int trim2() { return locked()->trim2(); }
    bool toSb(StringBuffer& out) { return out.append(*locked().m_text); }

  private:
    // The text, with the lock held until the end of the expression.
    struct Locked {
        explicit Locked(_tsStringBuffer* owner) : m_guard(owner), m_text(&owner->m_sb) {}
        StringBuffer* operator->() const { return m_text; }
        CritSecExitor m_guard;
        StringBuffer* m_text;
    };
    Locked locked() { return Locked(this); }

    StringBuffer m_sb;
};
