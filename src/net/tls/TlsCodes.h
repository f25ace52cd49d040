#pragma once

// The numbers of the TLS protocol, and their names in logs.

class LogBase;

// Versions as they are written on the wire.
enum TlsVersion : unsigned int {
    kNoTlsVersion = 0,
    kSsl30 = 0x0300,
    kTls10 = 0x0301,
    kTls11 = 0x0302,
    kTls12 = 0x0303,
    kTls13 = 0x0304
};

enum class TlsContent : unsigned char { kChangeCipherSpec = 20, kAlert = 21, kHandshake = 22, kApplicationData = 23 };

enum class TlsMessage : int {
    kHelloRequest = 0,
    kClientHello = 1,
    kServerHello = 2,
    kNewSessionTicket = 4,
    kEncryptedExtensions = 8,
    kCertificate = 11,
    kServerKeyExchange = 12,
    kCertificateRequest = 13,
    kServerHelloDone = 14,
    kCertificateVerify = 15,
    kClientKeyExchange = 16,
    kFinished = 20,
    kCertificateUrl = 21,
    kCertificateStatus = 22,
    kKeyUpdate = 24,
    kMessageHash = 254,
    kChangeCipherSpec = 256  // no handshake message, but it has its place among them
};

// Also the result of whatever judges a peer's input: what to tell the peer, or kNone when all is well.
enum class TlsAlert : int {
    kNone = -1,
    kCloseNotify = 0,
    kUnexpectedMessage = 10,
    kBadRecordMac = 20,
    kRecordOverflow = 22,
    kHandshakeFailure = 40,
    kNoCertificate = 41,  // of SSL 3.0
    kBadCertificate = 42,
    kUnsupportedCertificate = 43,
    kCertificateUnknown = 46,
    kIllegalParameter = 47,
    kUnknownCa = 48,
    kDecodeError = 50,
    kDecryptError = 51,  // also for signatures
    kProtocolVersion = 70,
    kInsufficientSecurity = 71,
    kInternalError = 80,
    kUserCanceled = 90,
    kNoRenegotiation = 100,
    kUnsupportedExtension = 110,
    kCertificateRequired = 116
};

enum TlsExtension : unsigned int {
    kExtServerName = 0,
    kExtStatusRequest = 5,
    kExtSupportedGroups = 10,
    kExtPointFormats = 11,
    kExtSignatureAlgorithms = 13,
    kExtAlpn = 16,
    kExtPadding = 21,
    kExtExtendedMasterSecret = 23,
    kExtRecordSizeLimit = 28,
    kExtSupportedVersions = 43,
    kExtCookie = 44,
    kExtPskModes = 45,
    kExtCertificateAuthorities = 47,
    kExtKeyShare = 51,
    kExtRenegotiationInfo = 0xFF01
};

enum TlsGroup : unsigned int {
    kNoTlsGroup = 0,
    kSecp256k1 = 22,
    kSecp256r1 = 23,
    kSecp384r1 = 24,
    kSecp521r1 = 25,
    kBrainpoolP256r1 = 26,  // these three only in certificates
    kBrainpoolP384r1 = 27,
    kBrainpoolP512r1 = 28,
    kX25519 = 29,
    kFfdhe2048 = 256,
    kModp2048 = 0x10000  // no code of the protocol: group 14 of RFC 3526, whose numbers a server sends
};

// What applications read as ConnectFailReason.
enum class TlsFailReason : int {
    kNone = 0,
    kInternal = 100,
    kSendClientHello = 101,
    kUnexpectedMessage = 102,
    kReadServerHello = 103,
    kNoServerCertificate = 104,
    kMajorVersion = 105,
    kServerCertNotVerified = 106,
    kVersionNotAllowed = 107,
    kServerCertRequirement = 108,
    kReadMessages = 109,
    kSendClientCertificate = 110,
    kSendClientKeyExchange = 111,
    kNoClientKey = 112,
    kSendCertificateVerify = 113,
    kSendChangeCipherSpec = 114,
    kSendFinished = 115,
    kWrongFinished = 116,
    kNoCommonVersion = 117,
    kNoCommonSuite = 118,
    kReadClientHello = 119,
    kSendServerFlight = 120,
    kClientCertificate = 121,
    kClientKeyExchange = 123,
    kClientCertificateVerify = 124,
    kSsl2Hello = 125,
    kNoPinMatches = 126,
    kTls13Step = 127,
    kReadSecondServerHello = 129
};

constexpr unsigned int kTlsRandomSize = 32;
constexpr unsigned int kTlsMasterSecretSize = 48;
constexpr unsigned int kTlsMostOfASessionId = 32;
constexpr unsigned int kTlsMostContent = 16384;  // of one record

const char* tlsVersionName(unsigned int version);  // "TLS 1.2"; "NONE" for what is no version
const char* tlsGroupName(unsigned int group);      // null for a group that isn't known here

void logHandshakeMessageType(const char* tag, TlsMessage type, LogBase& log);
const char* logAlert(unsigned int level, unsigned int description, LogBase& log);  // what it means, or null
void logHelloExtension(unsigned int type, unsigned int length, LogBase& log);

// Logs the error and answers the alert.
TlsAlert tlsRefusal(TlsAlert alert, const char* error, LogBase& log);
