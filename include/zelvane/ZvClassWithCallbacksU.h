#pragma once

#include "zelvane/ZvUtf16Base.h"

class ZvBaseProgressU;

// The base of the classes that report progress while they work.
//
// The application attaches an object of its own with put_EventCallbackObject. The library never owns it, and stops
// calling it once it has been destroyed.
class ZV_API ZvClassWithCallbacksU : public ZvUtf16Base {
  public:
    ~ZvClassWithCallbacksU() override;

    // Destroy the attached object together with this one.
    bool m_ownsCallbackObject = false;

    // ---- For the library itself ----
    // Which interface the attached object implements: 21 to 27 for those of this family.
    int callbackKind() const { return m_callbackKind; }
    // A link to the attached object. Setting it takes over the caller's reference on it.
    void* _getEventCallbackObj() const { return m_callbackObj; }
    void _setEventCallbackObj(void* link, int kind);

  protected:
    explicit ZvClassWithCallbacksU(ClsBase* impl, bool ownsCallbackObject = false)
        : ZvUtf16Base(impl), m_ownsCallbackObject(ownsCallbackObject) {}

    void attachCallback(ZvBaseProgressU* callback, int kind);
    ZvBaseProgressU* attachedCallback() const;

  private:
    void* m_callbackObj = nullptr;  // one reference on the link
    int m_callbackKind = 0;
};
