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

    bool setString(const StringBuffer& s) {
        return locked([&] { return m_sb.setString(s); });
    }
    bool setString(const char* s) {
        return locked([&] { return m_sb.setString(s); });
    }
    void clear() {
        locked([&] { m_sb.clear(); });
    }
    bool append(const char* s) {
        return locked([&] { return m_sb.append(s); });
    }
    bool append(const StringBuffer& s) {
        return locked([&] { return m_sb.append(s); });
    }
    bool appendN(const char* p, unsigned int n) {
        return locked([&] { return m_sb.appendN(p, n); });
    }
    bool append(int v) {
        return locked([&] { return m_sb.append(v); });
    }
    bool append(unsigned int v) {
        return locked([&] { return m_sb.append(v); });
    }
    bool appendInt64(long long v) {
        return locked([&] { return m_sb.appendInt64(v); });
    }
    bool endsWith(const char* s) const {
        return locked([&] { return m_sb.endsWith(s); });
    }
    bool equals(const char* s) const {
        return locked([&] { return m_sb.equals(s); });
    }
    unsigned int getSize() const {
        return locked([&] { return m_sb.getSize(); });
    }
    void shorten(unsigned int n) {
        locked([&] { m_sb.shorten(n); });
    }
    unsigned int trim2() {
        return locked([&] { return m_sb.trim2(); });
    }
    bool toSb(StringBuffer& out) const {
        return locked([&] { return out.append(m_sb); });
    }

  private:
    template <class Operation>
    auto locked(Operation operation) const {
        CritSecExitor guard(this);
        return operation();
    }

    StringBuffer m_sb;
};
