#pragma once

#include "core/base/_clsOwner.h"
#include "xml/ClsXml.h"

// Releases a handle that ClsXml has returned at the end of the scope. It may be null.
class XmlHandle {
  public:
    explicit XmlHandle(ClsXml* xml) { m_owner.m_object = xml; }

    explicit operator bool() const { return m_owner.m_object; }
    ClsXml* operator->() const { return static_cast<ClsXml*>(m_owner.m_object); }
    ClsXml& operator*() const { return *operator->(); }
    ClsXml* release() {
        ClsXml* xml = operator->();
        m_owner.m_object = nullptr;
        return xml;
    }

  private:
    _clsOwner m_owner;
};
