#pragma once

#include "net/system/ZelvaneSSPI.h"
// The system's headers come last.
#include "core/platform/Win32.h"
#define SECURITY_WIN32
#include <sspi.h>

// The credentials and the security context of one login. The calls come in this order, the last as often as needed.
class MsSspi {
  public:
    MsSspi() = default;
    ~MsSspi();
    MsSspi(const MsSspi&) = delete;
    MsSspi& operator=(const MsSspi&) = delete;

    // False when the system lacks it. The target may be null.
    bool selectPackage(const char* package, const char* target);
    bool acquireCredentials(const ZelvaneSSPI::Identity& identity, LogBase& log);
    // Replaces the token by the answer to the server's, which is empty at first. A denied logon is a step like any
    // other, the last one, and its token is empty.
    bool prepareOutboundPackage(const DataBuffer& serverToken, DataBuffer& token, bool& isFinished, LogBase& log);

  private:
    const SecurityFunctionTableW* m_functions = nullptr;
    std::wstring m_package, m_target;
    ULONG m_largestToken = 0;
    CredHandle m_credentials{};
    CtxtHandle m_context{};
    bool m_haveCredentials = false, m_haveContext = false;
};
