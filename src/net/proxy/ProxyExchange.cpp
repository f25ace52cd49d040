#include "net/proxy/ProxyExchange.h"

#include "core/base/Wipe.h"

bool ProxyExchange::receiveCounted(StringBuffer& text, const char* lengthFailure, const char* failure) {
    unsigned char length = 0;
    char bytes[256] = {};
    const bool ok = receive(&length, 1, lengthFailure) && receive(bytes, length, failure) &&
                    (strlen(bytes) == length || fail(failure));
    text.setString(ok ? bytes : "");
    wipeMemory(bytes, sizeof bytes);
    return ok;
}
