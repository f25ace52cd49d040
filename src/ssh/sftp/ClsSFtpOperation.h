#pragma once

// For the sources of ClsSFtp only.

#include "ssh/auth/SshCall.h"
#include "ssh/sftp/ClsSFtp.h"

// The frame of a method that talks SFTP. At its end the object lets go of a connection that has ended.
class ClsSFtp::Operation : public Call {
  public:
    Operation(ClsSFtp& sftp, const char* name, ProgressEvent* event);
    ~Operation();

    bool isOutermost();
    bool isReady();  // connected and initialised
    // The same for a transfer, whose count begins anew. Through a handle the rate is that since OpenFile.
    bool beginsTransfer(bool byHandle = false);
    bool checkEmptyHandle(const XString& handle);

    SFtpIo io() { return {params, log}; }

  private:
    ClsSFtp& m_sftp;
    const bool m_isNested;
};

// A remote file that is open for a download.
struct ClsSFtp::Download {
    OpenedFile file;
    SFtpFileAttr attrs;
    int64_t size = 0;  // 0: unknown
};
