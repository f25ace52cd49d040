/*
 * Waits in slices of at most 50 ms, with a check for an abort before each, and finds the text
 * behind a reply's code.
 */
#include "ftp/engine/FtpIo.h"

#include <cstring>

#include "core/platform/Psdk.h"
#include "net/tcp/SlicedWait.h"

bool FtpIo::pause(unsigned int ms) const {
    constexpr unsigned int kSliceMs = 50;
    for (SlicedWait wait(ms, kSliceMs); !wait.isOver(); Psdk::sleepMs(static_cast<int>(wait.nextSliceMs())))
        if (isAborted()) return false;
    return true;
}

const char* FtpReply::afterCode() const {
    // Without a blank, this stops at the terminator, and the result is an empty string.
    const char* const space = text.getString() + strcspn(text.getString(), " ");
    return space + strspn(space, " ");
}
