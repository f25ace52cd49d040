#pragma once

#include "http/client/Temporarily.h"
#include "http/HttpControl.h"

// Sets a client's settings up for one S3 request, and puts them back at the end of the scope: no signature stays among
// the default fields, and none of the application's values is lost.
class _s3SaveRestore {
  public:
    _s3SaveRestore(HttpControl& control, HttpControl::RedirectRule redirectRule)
        : m_control(control),
          m_addHostHeader(control.AddHostHeader, false),
          m_allowFolding(control.AllowHeaderFolding, false),
          m_gunzipByEncodingOnly(control.gunzipByEncodingOnly, true),
          m_redirectRule(control.redirectRule, redirectRule) {
        m_fields.cloneMimeHeader(control.requestHeaders);
    }
    ~_s3SaveRestore() { m_control.requestHeaders.cloneMimeHeader(m_fields); }

    void saveSettings(const StringBuffer& host, LogBase& log) {
        m_control.requestHeaders.replaceMimeFieldUtf8("Host", host.getString(), log);
        m_control.requestHeaders.removeMimeField("Content-Type", true);
    }

  private:
    HttpControl& m_control;
    MimeHeader m_fields;
    const Temporarily<bool> m_addHostHeader, m_allowFolding, m_gunzipByEncodingOnly;
    const Temporarily<HttpControl::RedirectRule> m_redirectRule;
};
