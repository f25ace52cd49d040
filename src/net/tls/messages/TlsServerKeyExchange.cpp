/*
 * Splits the server's key exchange message into its public values and the signature over them. It
 * checks the form, and for ECDHE that the curve is one we offer; the signature is read here but
 * not verified.
 */
#include "net/tls/messages/TlsServerKeyExchange.h"

#include "core/log/LogContextExitor.h"
#include "net/tls/messages/TlsClientHello.h"

TlsAlert TlsServerKeyExchange::parse(TlsBytes body, bool isEcdhe, unsigned int version, LogBase& log) {
    LogContextExitor context(log, "processServerKeyExchange");
    if (body.size <= 2) return tlsRefusal(TlsAlert::kDecodeError, "Invalid ServerKeyExchange message", log);
    TlsReader reader(body);
    if (isEcdhe) {
        if (reader.number(1) != kNamedCurve)
            return tlsRefusal(TlsAlert::kIllegalParameter, "Unsupported curve type.", log);
        curve = reader.number(2);
        if (!TlsClientOffer::offersGroup(curve)) {
            return tlsRefusal(TlsAlert::kIllegalParameter, "Unsupported named curve.", log);
        }
        if (log.m_verboseTls) log.LogData("namedCurve", tlsGroupName(curve));
        publicValue = reader.field(1);
    } else {
        p = reader.field(2);
        g = reader.field(2);
        publicValue = reader.field(2);
        if (log.m_verboseTls) log.LogDataUint32("dh_p_len", p.size);
    }
    if (!reader.ok()) return tlsRefusal(TlsAlert::kDecodeError, "ServerKeyExchange message too short", log);
    // What the reader has passed so far is what was signed, so this must come before the signature
    // is read. An ECDHE message with a 65-byte point gives 1 + 2 + 1 + 65 = 69 bytes.
    signedParameters = {body.data, body.size - reader.rest().size};
    signature.read(reader, version);
    if (reader.isComplete()) return TlsAlert::kNone;
    return tlsRefusal(TlsAlert::kDecodeError, isEcdhe ? "Invalid ECDHE signature length." : "Invalid signature length.",
                      log);
}
