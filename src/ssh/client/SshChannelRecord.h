#pragma once

#include "core/strings/StringBuffer.h"
#include "ssh/transport/SshByteQueue.h"

// What ClsSsh knows of one of its channels.
struct SshChannelRecord {
    bool hasEnded() const { return receivedEof || receivedClose; }
    unsigned int numBytes() const { return output.size() + errors.size(); }

    int number = -1;
    StringBuffer type;
    SshByteQueue output, errors;
    unsigned int numUnreported = 0;  // bytes that came during a send, and count for the next read
    bool receivedEof = false, receivedClose = false, hasExitStatus = false;
    int exitStatus = -1;
    bool isReleased = false;  // the transport has forgotten it
    bool isQuickCommand = false;
};
