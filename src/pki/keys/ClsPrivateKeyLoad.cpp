/*
 * Fills m_key from PEM, PuTTY, XML, JWK, PVK, DER or Base64 input, given as text, bytes or a file.
 * Most loaders end in loadAnything, which drops the old key, tells the form by markers in the data
 * and hands them to one parser. The mode a caller passes rarely decides the form; it mainly says
 * whether bare key values may pass when no marker is found. loadAnyDer, loadPlainFile and
 * LoadEd25519 skip that detection and go to m_key directly. The public methods run inside a
 * MethodCall and write to m_log, the others to the log they are given.
 */
#include <initializer_list>

#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "objects/ClsBinData.h"
#include "pki/keys/ClsPem.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/formats/SshKeyFormats.h"

// ---- Telling the form ----

static bool containsAnyOf(const StringBuffer& text, std::initializer_list<const char*> words) {
    for (const char* word : words) {
        if (text.containsSubstringNoCase(word)) return true;
    }
    return false;
}

// Tries the Base64 reading first and the bytes as they stand second, so a failed decode or a
// decoded value that doesn't load still leaves the raw attempt.
static bool loadDerOrBase64(const DataBuffer& bytes, const XString& password, bool takesBareValues, _zvPublicKey& key,
                            LogBase& log) {
    auto load = [&](const DataBuffer& der) {
        return takesBareValues ? key.loadAnyDerPw(der, password, log) : key.loadDerPw(der, password, log);
    };
    SecretBytes decoded;
    // Binary DER seldom gets as far as decoding: one that starts with 30 82 has a byte above 7F,
    // fails is7bit and goes straight to the raw load.
    if (bytes.is7bit(0) && ContentCoding::decodeBase64ToDb(bytes.getData2(), bytes.getSize(), decoded) &&
        decoded.getSize() && load(decoded))
        return true;
    return load(bytes);
}

// The order of the tests matters, as the first marker found picks the parser and its result is
// final. Only a PVK attempt that fails goes on to the DER and Base64 readings. The old key is
// cleared before any parsing, so a failed load doesn't leave it in use.
bool ClsPrivateKey::loadAnything(const DataBuffer& bytes, const XString& password, int mode, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadPrivateKey");
    m_key.clearPublicKey();
    log.LogDataUint32("dbKeyNumBytes", bytes.getSize());
    secret(password);
    StringBuffer text, comment;
    // Set before the append, so that the copy of the key is made in a buffer already marked
    // secure.
    text.setSecureBuf(true);
    if (!text.append(secret(bytes))) return false;
    // Shared by the strict and the loose PuTTY test. The key's comment lands in a local and is
    // dropped.
    auto loadPutty = [&] { return SshKeyFormats::loadPutty(text.getString(), password, m_key, comment, log); };

    if (text.containsSubstring(SshKeyFormats::kPuttyMarker)) return loadPutty();
    // The second word has four dashes and a blank, as SSH2 key files write it; the first wouldn't
    // match those.
    if (containsAnyOf(text, {"-----BEGIN", "---- BEGIN"})) {
        ClsPem pem;
        return pem.loadPem(text.getString(), password, nullptr, log) &&
               (pem.getFirstValidPrivateKey(m_key) ||
                failWith(log, "Failed to find a valid private key.", "The PEM has no private key."));
    }
    if (containsAnyOf(text, {"RSAKeyValue", "ECCKeyValue", "DSAKeyValue", "Ed25519KeyValue"}))
        return m_key.loadAnyXml(text, log);
    // The quotes are part of the search, so the bare letters kty inside other data don't count as
    // a JWK.
    if (text.containsSubstringNoCase("\"kty\"")) return m_key.loadAnyJwk(text, log);
    // The looser PuTTY test ignores case, and so comes after the forms with clearer markers.
    if (containsAnyOf(text, {SshKeyFormats::kPuttyMarker, "Public-Lines"})) return loadPutty();
    if ((mode == kPvk || text.beginsWith("\x1E\xF1\xB5\xB0")) && loadPvk(bytes, password, log)) return true;
    // Any 32 characters, such as the name of a missing file, would pass for a key that can be guessed.
    return loadDerOrBase64(bytes, password, mode != kPem && mode != kXml && mode != kJwk && mode != kPvk, m_key, log) ||
           failWith(log, "The data have no private key in a known format.");
}

// ---- For the rest of the library ----

bool ClsPrivateKey::loadText(const char* context, const StringBuffer& text, const XString& password, Mode mode,
                             LogBase& log) {
    LogContextExitor logContext(log, context);
    DataBuffer bytes;
    // Borrowed from text, which must stay unchanged until loadAnything returns.
    bytes.borrowData(text.getString(), text.getSize());
    return loadAnything(bytes, password, mode, log);
}

// kPem doesn't insist on PEM: text with another form's marker loads as that form. The mode only
// keeps bare values out when nothing is recognized.
bool ClsPrivateKey::loadPem(const StringBuffer& pem, LogBase& log) {
    return loadText("loadPrivateKeyPem", pem, XString(), kPem, log);
}

bool ClsPrivateKey::loadEncryptedPem(const XString& pem, const XString& password, LogBase& log) {
    return loadText("loadEncryptedPem", secret(pem).getUtf8Sb(), password, kPem, log);
}

bool ClsPrivateKey::loadXml(const XString& xml, LogBase& log) {
    return loadText("loadPrivateKeyXml", secret(xml).getUtf8Sb(), XString(), kXml, log);
}

bool ClsPrivateKey::loadJwk(const XString& jwk, LogBase& log) {
    return loadText("loadJwk", secret(jwk).getUtf8Sb(), XString(), kJwk, log);
}

// kPkcs8 isn't among the modes that refuse bare values, so unmarked data may also load as such.
bool ClsPrivateKey::loadPkcs8Encrypted(const DataBuffer& der, const XString& password, LogBase& log) {
    LogContextExitor context(log, "loadPkcs8Encrypted");
    const bool ok = loadAnything(der, password, kPkcs8, log);
    logSuccessFailure2(ok, log);
    return ok;
}

// For data known to be DER: no markers, Base64 or password are tried. It takes the lock itself
// because loadAnything isn't involved.
bool ClsPrivateKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadAnyDer");
    return m_key.loadAnyDer(secret(der), log);
}

// ---- Public members ----

bool ClsPrivateKey::loadTextOrPath(const char* method, const XString& text, const XString& password, Mode mode) {
    // Text of up to 99 bytes is first tried as a path: "C:/keys/a.pem" has 13 and is opened, while
    // a PEM of 1,700 bytes never is.
    constexpr unsigned int kLongestPath = 99;
    MethodCall call(*this, method);
    SecretBytes bytes;
    bool isPath = false;
    if (secret(text).getSizeUtf8() <= kLongestPath && !text.containsSubstringUtf8(SshKeyFormats::kPuttyMarker)) {
        m_log.LogInfo("Maybe a path was passed instead of the expected data?");
        // No log is passed, as a miss is normal here: the text is then taken as the key data.
        isPath = bytes.loadFileUtf8(text.getUtf8(), nullptr);
    }
    if (!isPath) bytes.copyData(text.getUtf8(), text.getSizeUtf8());
    return call.ends(loadAnything(bytes, password, mode, m_log));
}

bool ClsPrivateKey::LoadJwk(const XString& jwk) {
    MethodCall call(*this, "LoadJwk");
    return call.ends(loadJwk(jwk, m_log));
}

bool ClsPrivateKey::loadBytes(const char* method, const DataBuffer& bytes, const XString& password, Mode mode) {
    MethodCall call(*this, method);
    return call.ends(loadAnything(bytes, password, mode, m_log));
}

bool ClsPrivateKey::LoadAnyFormat(const ClsBinData& data, const XString& password) {
    return loadBytes("LoadAnyFormat", data.m_data, password, kAnyBytes);
}

bool ClsPrivateKey::readKeyFile(const XString& path, DataBuffer& out) {
    m_log.LogDataX("path", path);
    return out.loadFileUtf8(path.getUtf8(), &m_log);
}

bool ClsPrivateKey::loadFile(const char* method, const XString& path, const XString& password, Mode mode) {
    MethodCall call(*this, method);
    secret(password);
    // Cleared before the file is read, so that an unreadable file leaves no key behind.
    m_key.clearPublicKey();
    SecretBytes bytes;
    return call.endsFile(path, readKeyFile(path, bytes) && loadAnything(bytes, password, mode, m_log));
}

// Here the key is cleared only in loadAnything, so a file that can't be read leaves the earlier
// key in place.
bool ClsPrivateKey::LoadEncryptedPemFile(const XString& path, const XString& password) {
    MethodCall call(*this, "LoadEncryptedPemFile");
    secret(password);
    SecretBytes bytes;
    return call.endsFile(path, readKeyFile(path, bytes) && loadAnything(bytes, password, kPem, m_log));
}

bool ClsPrivateKey::loadPlainFile(const char* method, const XString& path) {
    MethodCall call(*this, method);
    m_key.clearPublicKey();
    SecretBytes bytes;
    return call.endsFile(path, readKeyFile(path, bytes) && m_key.loadAnyFormat(true, bytes, m_log));
}

// Reports no failure. LoadEd25519 finds text that didn't decode by the number of bytes that came
// out.
static void decodeHex(const XString& text, DataBuffer& out) {
    StringBuffer hex;
    hex.setSecureBuf(true);
    hex.append(text.getUtf8());
    hex.trim2();
    out.appendEncoded(hex.getString(), "hex");
}

// m_key isn't touched until both sizes have been checked, so a refused key leaves the old one as
// it was.
bool ClsPrivateKey::LoadEd25519(const XString& privateKey, const XString& publicKey) {
    constexpr unsigned int kSize = 32;
    MethodCall call(*this, "LoadEd25519");
    SecretBytes seed;
    DataBuffer given;
    decodeHex(secret(privateKey), seed);
    decodeHex(publicKey, given);
    // Both may be copied out of DER with what stands before them there.
    if (seed.getSize() == kSize + 2 && seed.beginsWith("\x04\x20", 2)) seed.removeHead(2);
    // Of 33 bytes the first is dropped whatever its value, which leaves 32.
    if (given.getSize() == kSize + 1) given.removeHead(1);
    if (seed.getSize() != kSize) {
        m_log.LogError("The ed25519 private key must be 32 bytes in length.");
        m_log.LogDataUint32("privKeyLen", seed.getSize());
        return call.ends(false);
    }
    // The public key may be left out; the one computed from the seed then takes its place.
    if (given.getSize() && !ClsPublicKey::checkEd25519Size(given, m_log)) return call.ends(false);
    unsigned char computed[kSize];
    _zvSignEd25519::publicKey(seed.getData2(), computed);
    // A mismatch is only logged, and loading goes on.
    if (given.getSize() && !given.equals2(computed, kSize)) {
        m_log.LogError("Warning: The computed public key does not equal the passed-in public key.");
        m_log.LogDataHexDb("passedInPubKey", given);
        m_log.LogDataHex("computedPubKey", computed, kSize);
    }
    // An X25519 pair is loaded in this way, so the given half counts.
    if (!m_key.loadEd25519(given.getSize() ? given.getData2() : computed, seed.getData2())) return call.ends(false);
    // The flag is cleared only when the given half matches the computed one, which shows the pair
    // to be Ed25519. Without a given half the question stays open.
    m_key.getEd25519Key_careful()->m_mayBeX25519 = !given.equals2(computed, kSize);
    return call.ends(true);
}
