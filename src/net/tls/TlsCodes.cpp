/*
 * Turns the numbers of the TLS protocol into names, mostly for the log. The lookups go through
 * nameOf(), which searches a short list given at the call, except for versions, whose names are
 * found by index. A number without a name is logged as a number, and only an unknown handshake
 * message is logged as an error. Nothing here keeps state or changes the course of a handshake.
 */
#include "net/tls/TlsCodes.h"

#include <initializer_list>

#include "core/log/LogContextExitor.h"

namespace {

// One line of the lists below. The text has to outlive the list, as nameOf() hands out the bare
// pointer, and string literals do.
struct Name {
    unsigned int number;
    const char* text;
};

// The list itself is gone after the call, but the text that is returned stays valid. Null means
// that no line has the number.
const char* nameOf(unsigned int number, std::initializer_list<Name> names) {
    for (const Name& name : names) {
        if (name.number == number) return name.text;
    }
    return nullptr;
}

// Returns null when it had to log the number, so a caller can tell whether the meaning is known.
const char* logNameOrNumber(const char* tag, unsigned int number, std::initializer_list<Name> names, LogBase& log) {
    const char* name = nameOf(number, names);
    if (name) {
        log.LogData(tag, name);
    } else {
        log.LogDataUint32(tag, number);
    }
    return name;
}

}  // namespace

const char* tlsVersionName(unsigned int version) {
    static const char* const kNames[] = {"SSL 3.0", "TLS 1.0", "TLS 1.1", "TLS 1.2", "TLS 1.3"};
    // The names stand in the order of the version numbers, which have no gaps: 0x0303 - 0x0300 is
    // 3, "TLS 1.2". The range check keeps other numbers, such as kNoTlsVersion, from reading
    // outside the array, so a further version needs both a name and a new upper bound.
    return version >= kSsl30 && version <= kTls13 ? kNames[version - kSsl30] : "NONE";
}

const char* tlsGroupName(unsigned int group) {
    // The finite field groups kFfdhe2048 and kModp2048 have no line here, so they give null, and a
    // caller must be ready for that.
    return nameOf(group, {{kSecp256k1, "secp256k1"},
                          {kSecp256r1, "secp256r1"},
                          {kSecp384r1, "secp384r1"},
                          {kSecp521r1, "secp521r1"},
                          {kBrainpoolP256r1, "brainpoolP256r1"},
                          {kBrainpoolP384r1, "brainpoolP384r1"},
                          {kBrainpoolP512r1, "brainpoolP512r1"},
                          {kX25519, "x25519"}});
}

void logHandshakeMessageType(const char* tag, TlsMessage type, LogBase& log) {
    const auto code = static_cast<unsigned int>(type);
    // The list also names 3 and 5, for which TlsMessage has no constant. 256 is beyond the single
    // byte of a real message type, so it can't clash with one. kMessageHash has no line and would
    // be logged as invalid.
    const char* name = nameOf(code, {{0, "HelloRequest"},
                                     {1, "ClientHello"},
                                     {2, "ServerHello"},
                                     {3, "HelloVerifyRequest"},
                                     {4, "NewSessionTicket"},
                                     {5, "EndOfEarlyData"},
                                     {8, "EncryptedExtensions"},
                                     {11, "Certificate"},
                                     {12, "ServerKeyExchange"},
                                     {13, "CertificateRequest"},
                                     {14, "ServerHelloDone"},
                                     {15, "CertificateVerify"},
                                     {16, "ClientKeyExchange"},
                                     {20, "Finished"},
                                     {21, "CertificateUrl"},
                                     {22, "CertificateStatus"},
                                     {24, "KeyUpdate"},
                                     {256, "ChangeCipherSpec"}});
    if (name) {
        log.LogData(tag, name);
        return;
    }
    log.LogError("Invalid code for handshake message.");
    // Logged in addition to the error, so that the log shows which code it was.
    log.LogHex("code", code);
}

const char* logAlert(unsigned int level, unsigned int description, LogBase& log) {
    // A close notify is the ordinary end of a connection and is logged only when the log is
    // verbose. Null is then returned as for an unknown alert, so null alone doesn't tell that the
    // description is unknown. The check comes before the context is opened, which would otherwise
    // stand empty in the log.
    if (description == 0 && !log.m_verboseLogging) return nullptr;
    LogContextExitor context(log, "TlsAlert");
    // Only the name of the description is returned. An unknown level is logged as a number and has
    // no effect on the result.
    logNameOrNumber("level", level, {{1, "warning"}, {2, "fatal"}}, log);
    return logNameOrNumber("descrip", description,
                           {{0, "close notify"},
                            {10, "unexpected message"},
                            {20, "bad record mac"},
                            {21, "decryption failed"},
                            {22, "record overflow"},
                            {30, "decompression failure"},
                            {40, "handshake failure"},
                            {41, "no certificate"},
                            {42, "bad certificate"},
                            {43, "unsupported certificate"},
                            {44, "certificate revoked"},
                            {45, "certificate expired"},
                            {46, "certificate unknown"},
                            {47, "illegal parameter"},
                            {48, "unknown certificate authority"},
                            {49, "access denied"},
                            {50, "decode error"},
                            {51, "decrypt error"},
                            {60, "export restriction"},
                            {70, "protocol version"},
                            {71, "insufficient security"},
                            {80, "internal error"},
                            {86, "inappropriate fallback"},
                            {90, "user canceled"},
                            {100, "no renegotiation"},
                            {109, "missing extension"},
                            {110, "unsupported extension"},
                            {112, "SNI unrecognized name"},
                            {116, "certificate required"},
                            {120, "no application protocol"}},
                           log);
}

void logHelloExtension(unsigned int type, unsigned int length, LogBase& log) {
    // Some types that have a constant in TlsExtension, such as kExtAlpn with 16, have no line here
    // and show up as their number.
    logNameOrNumber("HelloExtension", type,
                    {{0, "server_name"},
                     {5, "status_request"},
                     {10, "elliptic_curves"},
                     {11, "ec_point_formats"},
                     {13, "signature_algorithms"},
                     {21, "padding"},
                     {23, "extended_master_secret"},
                     {28, "record_size_limit"},
                     {35, "SessionTicket"},
                     {43, "supported_versions"},
                     {45, "psk_key_exchange_modes"},
                     {51, "key_share"},
                     {13172, "next_protocol_negotiation"},
                     {65281, "renegotiation_info"}},
                    log);
    // Logged for unknown types too, under a tag of its own.
    log.LogDataUint32("HelloExtensionLen", length);
}

// Lets a check log its reason and leave in one statement, by returning the result of this call.
// The alert is only passed through, and sending it is left to the caller.
TlsAlert tlsRefusal(TlsAlert alert, const char* error, LogBase& log) {
    log.LogError(error);
    return alert;
}
