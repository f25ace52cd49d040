#include "core/base/MethodCall.h"
#include "objects/files/ClsFileAccess.h"

// Nothing keeps others from a file here.
bool ClsFileAccess::openUnshared(const XString& path, Open open) {
    return open(m_file, path, m_openError, &m_log, nullptr);
}

bool ClsFileAccess::FileOpen(const XString&, unsigned int, unsigned int, unsigned int, unsigned int) {
    MethodCall call(*this, "FileOpen");
    forgetFile();
    m_log.LogError("Not implemented for Linux.");
    return call.ends(false);
}
