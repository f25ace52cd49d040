#include "publickey/formats/KeyFileKind.h"

#include <algorithm>
#include <string_view>

#include "asn1/BerHeader.h"
#include "asn1/BerSlice.h"
#include "codec/KnownFormat.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

using namespace std::string_view_literals;
using Kind = KeyFileKind;

namespace {

constexpr struct {
    Kind kind;
    const char* name;
    const char* advice;
} kNames[] = {
    {Kind::kCertificate, "certificate", " ZvCertU::LoadFromFile loads it."},
    {Kind::kRequest, "certificate request", " ZvCsrU::LoadCsrPem loads it as PEM."},
    {Kind::kRevocationList, "revocation list", ""},
    {Kind::kPrivateKey, "private key", " ZvPrivateKeyU::LoadAnyFormatFile loads it."},
    {Kind::kPublicKey, "public key", " ZvPublicKeyU::LoadFromFile loads it."},
    {Kind::kPfx, "PFX (PKCS #12)", " LoadPfxFile loads it with its password."},
    {Kind::kMessage, "PKCS #7 message", ""},
    {Kind::kJavaKeyStore, "Java key store", " ZvJavaKeyStoreU::LoadFile loads it with its password."},
    {Kind::kPgp, "PGP key or message", ""},
    {Kind::kPem, "PEM", ""},
};

const auto& nameOf(Kind kind) {
    for (const auto& row : kNames)
        if (row.kind == kind) return row;
    return kNames[0];
}

// The order matters: "PGP PUBLIC KEY BLOCK", "CERTIFICATE REQUEST".
Kind kindOfLabel(std::string_view label) {
    static constexpr struct {
        std::string_view word;
        Kind kind;
    } kWords[] = {{"PGP"sv, Kind::kPgp},
                  {"PRIVATE KEY"sv, Kind::kPrivateKey},
                  {"PUBLIC KEY"sv, Kind::kPublicKey},
                  {"REQUEST"sv, Kind::kRequest},
                  {"CRL"sv, Kind::kRevocationList},
                  {"CERTIFICATE"sv, Kind::kCertificate},
                  {"PKCS7"sv, Kind::kMessage},
                  {"CMS"sv, Kind::kMessage}};
    for (const auto& row : kWords)
        if (label.find(row.word) != label.npos) return row.kind;
    return Kind::kUnknown;
}

// The block that was wanted, if there is one, or else the first of a known kind.
Kind kindOfPem(std::string_view text, Kind wanted) {
    constexpr std::string_view kBegin = "BEGIN "sv;
    Kind found = Kind::kUnknown;
    for (size_t at = 0; (at = text.find(kBegin, at)) != text.npos;) {
        const bool isMarked = at && (text[at - 1] == '-' || text[at - 1] == ' ');
        const std::string_view rest = text.substr(at += kBegin.size());
        const Kind kind = isMarked ? kindOfLabel(rest.substr(0, rest.find_first_of("-\r\n"sv))) : Kind::kUnknown;
        if (kind == wanted) return kind;
        if (found == Kind::kUnknown) found = kind;
    }
    return found;
}

// SEQUENCE { SEQUENCE { … }, algorithm, signature }
Kind kindOfSigned(const BerSlice& content) {
    int numSequences = 0;
    for (const BerSlice& field : content) {
        if (field.is(BerSlice::kUtcTime) || field.is(BerSlice::kGeneralizedTime)) return Kind::kRevocationList;
        if (field.is(BerSlice::kSequence)) ++numSequences;
    }
    return numSequences == 2 ? Kind::kRequest : Kind::kCertificate;
}

Kind kindOfDer(const BerSlice& root) {
    const BerSlice first = root.first(), second = first.next(), third = second.next();
    if (first.is(BerSlice::kOid)) return Kind::kMessage;
    if (first.is(BerSlice::kSequence)) {
        if (second.is(BerSlice::kOctetString)) return Kind::kPrivateKey;  // an encrypted one
        if (second.is(BerSlice::kBitString)) return Kind::kPublicKey;
        return third.is(BerSlice::kBitString) ? kindOfSigned(first) : Kind::kUnknown;
    }
    if (!first.is(BerSlice::kInteger)) return Kind::kUnknown;
    if (second.is(BerSlice::kSequence)) return third.is(BerSlice::kOctetString) ? Kind::kPrivateKey : Kind::kPfx;
    if (second.is(BerSlice::kOctetString)) return Kind::kPrivateKey;
    if (!second.is(BerSlice::kInteger)) return Kind::kUnknown;
    return third ? Kind::kPrivateKey : Kind::kPublicKey;
}

Kind kindOf(std::string_view data, Kind wanted) {
    const auto beginsWith = [data](std::string_view start) { return data.substr(0, start.size()) == start; };
    const BerSlice root(reinterpret_cast<const unsigned char*>(data.data()), static_cast<unsigned int>(data.size()));
    if (root.is(BerSlice::kSequence) && root.first()) return kindOfDer(root);
    if (beginsWith("\xFE\xED\xFE\xED"sv) || beginsWith("\xCE\xCE\xCE\xCE"sv)) return Kind::kJavaKeyStore;
    if (beginsWith("PuTTY-User-Key-File"sv)) return Kind::kPrivateKey;
    if (beginsWith("ssh-"sv) || beginsWith("ecdsa-sha2-"sv)) return Kind::kPublicKey;
    return kindOfPem(data, wanted);
}

// A text has no octet above 127 where a long element has its length.
bool isCutOff(std::string_view data) {
    BerHeader header;
    const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
    const auto size = static_cast<unsigned int>(data.size());
    if (size > 1 && bytes[0] == BerSlice::kSequence && bytes[1] > 0x80)
        return header.parseAsnHeader(bytes, size) && header.contentLength > size - header.headerLength;
    const size_t begin = data.rfind("-BEGIN "sv);
    return begin != data.npos && data.find("-END "sv, begin) == data.npos;
}

// What has happened to a text on its way here, from another program or out of JSON. Null for nothing.
const char* damageOf(std::string_view data) {
    const std::string_view mark = data.substr(0, 2);
    if (mark == "\xFF\xFE"sv || mark == "\xFE\xFF"sv) return "The text is in UTF-16: save it as UTF-8.";
    return data.find("-----\\n"sv) != data.npos ? "The line ends are written as \"\\n\": put real ones in their place."
                                                : nullptr;
}

bool mayBePath(std::string_view data) {
    constexpr size_t kLongestPath = 260;
    return data.size() <= kLongestPath && data.find('.') != data.npos &&
           std::all_of(data.begin(), data.end(), [](char c) { return c >= ' ' && c <= '~'; });
}

}  // namespace

bool failAsOtherKeyFile(KeyFileKind wanted, const void* data, unsigned int n, LogBase& log) {
    if (log.isDiscarding()) return false;
    std::string_view bytes(static_cast<const char*>(data), data ? n : 0);
    if (wanted == Kind::kPem && bytes.find("-BEGIN "sv) != bytes.npos && !damageOf(bytes)) return false;
    DataBuffer decoded;
    decoded.m_secure = true;
    if (ContentCoding::isBase64(data, n) && ContentCoding::decodeBase64ToDb(data, n, decoded) &&
        decoded.firstByte() == BerSlice::kSequence)
        bytes = {reinterpret_cast<const char*>(decoded.getData2()), decoded.getSize()};
    if (const char* damage = damageOf(bytes)) {
        log.LogData("cause", damage);
        return false;
    }
    const Kind kind = kindOf(bytes, wanted);
    const bool isWanted = kind == wanted || (wanted == Kind::kPublicKey && kind == Kind::kPrivateKey);
    StringBuffer cause;
    if (kind != Kind::kUnknown && !isWanted) {
        cause.append3("This is a ", nameOf(kind).name, ", and no ");
        cause.append3(nameOf(wanted).name, ".", nameOf(kind).advice);
    } else if (isCutOff(bytes)) {
        cause.append("The data have been cut off: their end is missing.");
    } else if (!isWanted && !logKnownFormat(data, n, log) && wanted != Kind::kPem) {
        cause.append3("This is no ", nameOf(wanted).name, " in a known format.");
        if (mayBePath(bytes)) cause.append(" If it is a file's path, it is for a member that loads files.");
    }
    if (cause.getSize()) log.LogDataSb("cause", cause);
    return false;
}

bool failAsOtherKeyFile(KeyFileKind wanted, const DataBuffer& data, LogBase& log) {
    return failAsOtherKeyFile(wanted, data.getData2(), data.getSize(), log);
}

bool failAsOtherKeyFile(KeyFileKind wanted, const XString& text, LogBase& log) {
    return failAsOtherKeyFile(wanted, text.getUtf8(), text.getSizeUtf8(), log);
}
