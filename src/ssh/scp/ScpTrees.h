#pragma once

#include "ssh/scp/ScpSession.h"
#include "ssh/scp/SyncRule.h"

class FileMatchingSpec;

// One synchronisation of a tree by SCP. A file that fails lets the others go on, and makes the result false.
struct ScpTreeJob {
    bool download() const;
    // The remote root must exist. Links are left out.
    bool upload() const;

    const ScpSession::Settings& settings;
    const XString &localRoot, &remoteRoot;
    SyncRule rule;
    bool recurses;
    const FileMatchingSpec& patterns;
    int modeOverride;  // of uploaded files; negative for none
    StringBuffer& syncedFiles;
    SocketParams& params;
    LogBase& log;
};
