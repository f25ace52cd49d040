#include "net/connection/SshReadParams.h"

#include "core/streams/ReadUntilMatchSrc.h"

void SshReadParams::setIdleTimeoutMs(unsigned int ms) {
    m_rawIdleTimeoutMs = ms;
    m_idleTimeoutMs = ReadUntilMatchSrc::toWaitMs(ms);
}
