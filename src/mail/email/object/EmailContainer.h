#pragma once

#include <memory>

#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "mail/email/object/ClsEmail.h"

// An e-mail of a bundle, or the MIME text of one that nobody has looked at yet.
class _clsEmailContainer : public ZelvaneObject {
  public:
    // Takes over both, or the one that isn't null.
    _clsEmailContainer(ClsEmail* email, StringBuffer* mime, uint64_t place)
        : m_place(place), m_email(email), m_mimeText(mime) {}
    ~_clsEmailContainer() override {
        if (m_email) m_email->decRefCount();
    }

    // Lent; null when memory is short. Text that doesn't load gives an empty e-mail.
    ClsEmail* email(SystemCerts* certs, LogBase& log) {
        if (m_email || !certs || !(m_email = ClsEmail::createNewCls())) return m_email;
        LogContextExitor context(log, "getFromEmailContainer");
        m_email->setFromMimeText(*m_mimeText, true, *certs, false, log);
        m_mimeText.reset();
        return m_email;
    }
    // Whether somebody else may change it.
    bool isShared() const { return m_email && m_email->getRefCount() > 1; }

    uint64_t m_place;       // greater than those before it in the bundle
    bool m_isLent = false;  // as the bundle's finder knows

  private:
    ClsEmail* m_email;
    std::unique_ptr<StringBuffer> m_mimeText;
};
