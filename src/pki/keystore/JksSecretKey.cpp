#include <algorithm>
#include <string_view>

#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/kdf/PasswordBytes.h"
#include "crypto/kdf/Pkcs5.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/keystore/JavaData.h"
#include "pki/keystore/JksEntry.h"
#include "pki/pkcs/PbeSchemes.h"

using namespace std::string_view_literals;

namespace {

constexpr unsigned int kSaltSize = 8;

// Java's serialisation, as far as these two objects need it: the bytes between their values are always the same. A
// piece says what is written, and how much of that a reader demands.
struct Piece {
    enum Kind { kExact, kAnyBytes, kAnyText };
    Kind kind;
    std::string_view bytes;
    const char* complaint = nullptr;
};
constexpr auto kExact = Piece::kExact, kAnyBytes = Piece::kAnyBytes, kAnyText = Piece::kAnyText;

constexpr Piece kNewObject[] = {
    {kExact, "\xAC\xED"sv, "Stream magic for Java serialized object not correct."},
    {kAnyBytes, "\x00\x05"sv},  // the stream's version
    {kExact, "\x73\x72"sv},     // an object, and the description of its class
};

constexpr Piece kSealedObjectClass[] = {
    {kAnyText, "com.sun.crypto.provider.SealedObjectForKeyProtector"},
    {kAnyBytes, "\xCD\x57\xCA\x59\xE7\x30\xBB\x53"sv},
    {kExact, "\x02\x00\x00\x78\x72"sv},  // no fields; the class that it derives from
    {kAnyText, "javax.crypto.SealedObject"},
    {kAnyBytes, "\x3E\x36\x3D\xA6\xC3\xB7\x54\x70"sv},
    {kExact, "\x02\x00\x04"sv},  // four fields, each with its type, or a reference to one that came before
    {kAnyBytes, "["},
    {kAnyText, "encodedParams"},
    {kExact, "\x74\x00\x02[B"sv},
    {kAnyBytes, "["},
    {kAnyText, "encryptedContent"},
    {kExact, "\x71\x00\x7E\x00\x02"sv},
    {kAnyBytes, "L"},
    {kAnyText, "paramsAlg"},
    {kExact, "\x74"},
    {kAnyText, "Ljava/lang/String;"},
    {kAnyBytes, "L"},
    {kAnyText, "sealAlg"},
    {kExact, "\x71\x00\x7E"sv},
    {kAnyBytes, "\x00\x03"sv},
    {kExact, "\x78\x70"},
};

constexpr Piece kKeySpecClass[] = {
    {kAnyText, "javax.crypto.spec.SecretKeySpec"},
    {kAnyBytes, "\x5B\x47\x0B\x66\xE2\x30\x61\x4D"sv},
    {kExact, "\x02"},
    {kExact, "\x00\x02"sv, "Expected 2 fields."},
    {kExact, "L"},
    {kAnyText, "algorithm"},
    {kExact, "\x74"},
    {kAnyText, "Ljava/lang/String;"},
    {kExact, "["},
    {kAnyText, "key"},
    {kExact, "\x74"},
    {kAnyText, "[B"},
    {kExact, "\x78\x70"},
};

// What stands in front of a value.
constexpr Piece kString[] = {{kExact, "\x74"}};
constexpr Piece kFirstArray[] = {
    {kExact, "\x75\x72"}, {kAnyText, "[B"},          {kAnyBytes, "\xAC\xF3\x17\xF8\x06\x08\x54\xE0"sv},
    {kExact, "\x02"},     {kAnyBytes, "\x00\x00"sv}, {kExact, "\x78\x70"},
};
constexpr Piece kSecondArray[] = {{kExact, "\x75\x71\x00\x7E"sv}, {kAnyBytes, "\x00\x05"sv}};

template <size_t N>
bool put(const Piece (&pieces)[N], DataBuffer& out) {
    for (const Piece& piece : pieces) {
        const auto n = static_cast<unsigned int>(piece.bytes.size());
        if ((piece.kind == kAnyText && !out.appendUint16_be(n)) || !out.append(piece.bytes.data(), n)) return false;
    }
    return true;
}

bool passOne(const Piece& piece, const DataBuffer& data, unsigned int& pos, LogBase& log) {
    StringBuffer text;
    if (piece.kind == kAnyText) return JavaData::parseUtf8(data, pos, text, log);
    const auto n = static_cast<unsigned int>(piece.bytes.size());
    if (n > data.getSize() - pos || (piece.kind == kExact && memcmp(data.getData2() + pos, piece.bytes.data(), n) != 0))
        return piece.complaint && failWith(log, piece.complaint);
    pos += n;
    return true;
}

template <size_t N>
bool pass(const Piece (&pieces)[N], const DataBuffer& data, unsigned int& pos, LogBase& log) {
    for (const Piece& piece : pieces) {
        if (!passOne(piece, data, pos, log)) return false;
    }
    return true;
}

bool readKeySpec(const DataBuffer& data, DataBuffer& key, StringBuffer& algorithm, LogBase& log) {
    unsigned int pos = 0;
    key.secureClear();
    algorithm.clear();
    return pass(kNewObject, data, pos, log) && pass(kKeySpecClass, data, pos, log) && pass(kString, data, pos, log) &&
           JavaData::parseUtf8(data, pos, algorithm, log) && pass(kFirstArray, data, pos, log) &&
           JavaData::parseArray(data, pos, key);
}

}  // namespace

bool JksSecretKey::read(const DataBuffer& file, unsigned int& pos, bool, LogBase& log) {
    LogContextExitor context(log, "sealedSecretKey");
    const bool ok = pass(kNewObject, file, pos, log) && pass(kSealedObjectClass, file, pos, log) &&
                    pass(kFirstArray, file, pos, log) && JavaData::parseArray(file, pos, m_encodedParams) &&
                    BerSlice(m_encodedParams) && pass(kSecondArray, file, pos, log) &&
                    JavaData::parseArray(file, pos, m_encryptedContent) && pass(kString, file, pos, log) &&
                    JavaData::parseUtf8(file, pos, m_paramsAlg, log) && pass(kString, file, pos, log) &&
                    JavaData::parseUtf8(file, pos, m_sealAlg, log);
    return ok || failWith(log, "Failed to deserialized sealed secret key.");
}

bool JksSecretKey::write(bool, DataBuffer& file, LogBase&) const {
    return put(kNewObject, file) && put(kSealedObjectClass, file) && put(kFirstArray, file) &&
           JavaData::appendArray(m_encodedParams, file) && put(kSecondArray, file) &&
           JavaData::appendArray(m_encryptedContent, file) && put(kString, file) &&
           JavaData::appendUtf8(m_paramsAlg, file) && put(kString, file) && JavaData::appendUtf8(m_sealAlg, file);
}

bool JksSecretKey::sealKey(const XString& password, const DataBuffer& key, const StringBuffer& algorithm,
                           LogBase& log) {
    constexpr int kIterations = 20;
    constexpr char kScheme[] = "PBEWithMD5AndTripleDES";
    LogContextExitor context(log, "sealKey");
    StringBuffer name(algorithm);
    name.trim2();
    DataBuffer keySpec, salt;
    keySpec.m_secure = true;
    return put(kNewObject, keySpec) && put(kKeySpecClass, keySpec) && put(kString, keySpec) &&
           JavaData::appendUtf8(name, keySpec) && put(kFirstArray, keySpec) && JavaData::appendArray(key, keySpec) &&
           ZelvaneRand::randomBytes2(kSaltSize, salt, log) &&
           Pkcs5::PBEWithMD5AndTripleDES_crypt(true, PasswordBytes(password).forWriting(), salt, kIterations, keySpec,
                                               m_encryptedContent, log) &&
           encodeAndRelease(sequenceOf({octetsOf(salt), Asn1::newInteger(kIterations)}), m_encodedParams, log) &&
           m_paramsAlg.setString(kScheme) && m_sealAlg.setString(kScheme);
}

bool JksSecretKey::unsealKey(const XString& password, DataBuffer& key, StringBuffer& algorithm, LogBase& log) const {
    LogContextExitor context(log, "unsealKey");
    key.m_secure = true;
    key.secureClear();
    algorithm.clear();
    const BerSlice params(m_encodedParams);
    uint32_t iterations = 0;
    if (!params.find(BerSlice::kInteger).getUint32(iterations) || iterations == 0)
        return failWith(log, "invalid iterationCount");
    if (!checkPbeIterations(static_cast<int>(std::min<uint32_t>(iterations, INT32_MAX)), log)) return false;
    DataBuffer salt, keySpec;
    keySpec.m_secure = true;
    if (!params.find(BerSlice::kOctetString).getOctets(salt) || salt.getSize() != kSaltSize) return false;

    const PasswordBytes passwords(password);
    for (int i = 0; const char* bytes = passwords.forReading(i); ++i) {
        if (!PasswordRounds::take(iterations, log)) return false;
        if (!Pkcs5::PBEWithMD5AndTripleDES_crypt(false, bytes, salt, static_cast<int>(iterations), m_encryptedContent,
                                                 keySpec, log) ||
            !readKeySpec(keySpec, key, algorithm, log))
            continue;
        log.LogDataSb("algorithm", algorithm);
        log.LogDataUint32("unsealedKeyLen", key.getSize());
        return true;
    }
    return false;
}
