#pragma once

#include "core/base/ClsBase.h"

// Request signatures that the application puts into header fields itself.
class ClsAuthUtil : public ClsBase {
  public:
    static ClsAuthUtil* createNewCls();

    // JSON with the members signature, timestamp and correlation_id. The key is an RSA key in PEM.
    bool WalmartSignature(const XString& url, const XString& consumerId, const XString& privateKey, const XString& verb,
                          XString& out);
};
