// The members that take objects of the SSH client.
#include "mail/manager/ClsRadiZivCall.h"

bool ClsRadiZiv::SshAuthenticatePk(const XString&, ClsSshKey&, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePk", event);
    return call.ends(failWith(m_log, "SSH is not available yet."));
}

bool ClsRadiZiv::UseSsh(ClsSsh&) {
    MethodCall call(*this, "UseSsh");
    return call.ends(failWith(m_log, "SSH is not available yet."));
}
