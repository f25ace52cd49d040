#include "core/log/FailWith.h"
#include "pki/cms/TimeStampProtocol.h"

// A POST of the type "application/timestamp-query", with basic authentication while there is a login.
bool TimeStampProtocol::post(const Post&, const DataBuffer&, DataBuffer&, SystemCerts&, LogBase& log) {
    return failWith(log, "Fetching time stamps over HTTP is not available yet.");
}
