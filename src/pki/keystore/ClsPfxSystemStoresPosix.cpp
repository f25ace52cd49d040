#include "core/base/MethodCall.h"
#include "pki/keystore/ClsPfx.h"

bool ClsPfx::ImportToWindows(bool, bool, bool, bool, bool, const XString&, const XString&, const XString&,
                             const XString&) {
    MethodCall call(*this, "ImportToWindows");
    return call.ends(failWith(m_log, "This function only available on Windows."));
}
