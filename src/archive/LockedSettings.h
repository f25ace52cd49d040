#pragma once

#include "core/base/CritSecExitor.h"
#include "core/strings/XString.h"

// How archive objects read and set their properties, which applications may use while another thread runs a method.
class LockedSettings {
  protected:
    explicit LockedSettings(const ZelvaneCritSec* lock) : m_lock(lock) {}

    template <class Value>
    Value read(const Value& setting) const {
        CritSecExitor lock(m_lock);
        return setting;
    }
    template <class Value>
    void write(Value& setting, Value value) {
        CritSecExitor lock(m_lock);
        setting = value;
    }
    void read(const XString& setting, XString& out) const {
        CritSecExitor lock(m_lock);
        out.copyFromX(setting);
    }
    void write(XString& setting, const XString& text) {
        CritSecExitor lock(m_lock);
        setting.copyFromX(text);
    }

  private:
    const ZelvaneCritSec* const m_lock;
};
