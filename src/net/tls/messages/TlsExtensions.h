#pragma once

#include <bitset>

#include "core/log/LogBase.h"
#include "net/tls/TlsWire.h"

// Hands each extension of a block to `judge(type, data)`, until that answers an alert. None may come twice. `tooLong`
// is the error for one that reaches past the block.
template <class Judge>
TlsAlert forEachTlsExtension(TlsBytes block, const char* tooLong, LogBase& log, Judge judge) {
    std::bitset<0x10000> seen;
    for (TlsReader reader(block); !reader.atEnd();) {
        const unsigned int type = reader.number(2);
        const TlsBytes data = reader.field(2);
        if (!reader.ok()) return tlsRefusal(TlsAlert::kDecodeError, tooLong, log);
        if (seen[type]) return tlsRefusal(TlsAlert::kIllegalParameter, "Received the same extension twice.", log);
        seen[type] = true;
        const TlsAlert alert = judge(type, data);
        if (alert != TlsAlert::kNone) return alert;
    }
    return TlsAlert::kNone;
}

// The data of renegotiation_info (RFC 5746), of either hello.
struct TlsRenegotiationInfo {
    TlsAlert parse(TlsBytes data, LogBase& log) {
        TlsReader reader(data);
        isPresent = true;
        verifyData = reader.field(1);
        if (reader.isComplete()) return TlsAlert::kNone;
        return tlsRefusal(TlsAlert::kDecodeError, "Error in renegotiate extension data.", log);
    }

    bool isPresent = false;
    TlsBytes verifyData;
};
