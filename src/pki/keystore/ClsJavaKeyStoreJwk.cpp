/*
 * Turns a JSON Web Key Set into key store entries and back. Loading walks the keys array in order:
 * EC and RSA keys become private key entries with their x5c chain, oct keys become secret key
 * entries, and the kid supplies the alias. Writing builds the JSON as text, private keys first and
 * then secret keys, and passes it to the caller only once it is complete. Entries that can't be
 * opened with the password are logged and left out, and trusted certificates aren't written.
 */
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/keystore/JksEntry.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

// ---- Loading ----

static void getMember(ClsJsonObject& jwk, const char* name, XString& out) {
    // A failed lookup is neither logged nor returned; callers can judge it only by what out holds.
    LogNull silent;
    jwk.sbOfPathUtf8(name, out.getUtf8Sb_rw(), silent);
}

bool ClsJavaKeyStore::addPrivateJwk(ClsJsonObject& jwk, const XString& alias, const XString& password, LogBase& log) {
    const ClsRef<ClsPrivateKey> key(ClsPrivateKey::createNewCls());
    const ClsRef<ClsCertChain> chain(ClsCertChain::createNewCls());
    XBurnAfterUsing text;
    // The key goes through its JSON text, since loadJwk takes text. That text contains the private
    // key, hence the XBurnAfterUsing.
    if (!key || !jwk.emitToSb(text.getUtf8Sb_rw(), log) || !key->loadJwk(text, log))
        return failWith(log, "Failed to load Nth JWK");
    if (!chain || !chain->loadX5C(jwk, log)) return failWith(log, "Failed to load x5c cert chain");
    if (!addPrivateKey2(*key, *chain, alias, password, log))
        return failWith(log, "Failed to load EC or RSA private key.");
    // The first certificate of the chain also becomes a trusted entry, and the result of that step
    // decides the whole call, although the key has been added by then.
    return trustUnderSubject(chain->getCert_doNotDelete(0, log), log);
}

bool ClsJavaKeyStore::addJwk(ClsJsonObject& jwk, const XString& password, LogBase& log) {
    XString alias, type, algorithm;
    getMember(jwk, "kid", alias);
    getMember(jwk, "kty", type);
    alias.toLowerCase();
    // The type is compared without regard to case. Other types than these two and oct end the
    // load, because LoadJwkSet stops at the first key that fails.
    if (type.equalsIgnoreCaseUtf8("EC") || type.equalsIgnoreCaseUtf8("RSA"))
        return addPrivateJwk(jwk, alias, password, log);
    if (!type.equalsIgnoreCaseUtf8("oct")) {
        log.LogDataX("unsupportedKeyType", type);
        return false;
    }
    XBurnAfterUsing key;
    getMember(jwk, "k", key);
    getMember(jwk, "alg", algorithm);
    return addSecretKey(key, XString("base64url"), algorithm, alias, password, log) ||
           failWith(log, "Failed to load symmetric key.");
}

bool ClsJavaKeyStore::LoadJwkSet(const XString& password, ClsJsonObject& jwkSet) {
    MethodCall call(*this, "LoadJwkSet");
    removeAllEntries();
    LogNull silent;
    const int count = jwkSet.sizeOfArray("keys", silent);
    // Elements are addressed as keys[0], keys[1] and so on. With a count of zero or less the loop
    // doesn't run, and the call succeeds with an empty store.
    for (int i = 0; i < count; ++i) {
        StringBuffer path;
        path.append_d("keys[%d]", i);
        const ClsRef<ClsJsonObject> jwk(jwkSet.objectOf(path.getString(), silent));
        if (!jwk) m_log.LogError("Failed to get key at index.");
        if (jwk && addJwk(*jwk, password, m_log)) continue;
        m_log.LogDataLong("index", i);
        return call.ends(false);
    }
    return call.ends(true);
}

// ---- Writing: a failed append shows in the text, at the end ----

static void appendMember(const char* name, const StringBuffer& value, StringBuffer& json) {
    // The value is escaped in a copy. The member begins with a comma, so another member must
    // already stand before it in the object.
    StringBuffer escaped(value);
    escaped.jsonEscape();
    json.append3(",\"", name, "\":\"");
    json.append2(escaped.getString(), "\"");
}

static bool appendPrivateJwk(const ClsPrivateKey& key, const JksPrivateKey& entry, StringBuffer& json, LogBase& log) {
    XBurnAfterUsing jwk;
    if (!key.getJwk(jwk, log) || !jwk.endsWithUtf8("}", false)) return false;
    // Drops the closing brace, so that kid and x5c land in the same object: of the 12 characters
    // {"kty":"EC"} the first 11 are appended. The check above makes sure that the last one is a
    // brace.
    json.appendN(jwk.getUtf8(), jwk.getSizeUtf8() - 1);
    StringBuffer alias(entry.m_alias);
    alias.trim2();
    if (alias.getSize()) appendMember("kid", alias, json);
    json.append(",\"x5c\":[");
    for (int i = 0; i < entry.m_chain.getSize(); ++i) {
        const Certificate* cert = CertificateHolder::getNthCert(entry.m_chain, i, log);
        StringBuffer base64;
        // The x5c member takes plain base64 of the DER, unlike the base64url used for k. A
        // half-written object does no harm, as ToJwkSet then drops the whole text.
        if (!cert || !cert->x509().der().encodeDB("base64", base64)) return false;
        json.append3(i ? ",\"" : "\"", base64.getString(), "\"");
    }
    return json.append("]}");
}

static bool appendSecretJwk(const DataBuffer& key, const StringBuffer& algorithm, const StringBuffer& alias,
                            StringBuffer& json) {
    json.append("{\"kty\":\"oct\"");
    appendMember("alg", algorithm, json);
    StringBuffer encoded;
    encoded.setSecureBuf(true);
    if (!key.encodeDB("base64url", encoded)) return false;
    json.append3(",\"k\":\"", encoded.getString(), "\"");
    if (alias.getSize()) appendMember("kid", alias, json);
    return json.append("}");
}

bool ClsJavaKeyStore::ToJwkSet(const XString& password, ClsStringBuilder& out) {
    MethodCall call(*this, "ToJwkSet");
    StringBuffer json("{\"keys\":[");
    json.setSecureBuf(true);
    // Looks at the text and not at the index, because entries may be left out. If key 0 doesn't
    // open, key 1 follows the bracket without a comma; after a finished object the last character
    // is a brace, and a comma is added.
    auto separate = [&json] { return json.lastChar() == '[' || json.append(","); };

    m_log.LogDataLong("numPrivateKeys", m_privateKeys.getSize());
    for (int i = 0; const JksPrivateKey* entry = privateKeyAt(i); ++i) {
        const ClsRef<ClsPrivateKey> key(getPrivateKey(password, i, m_log));
        if (!key) logPassedOver(*entry, m_log);
        if (key && !(separate() && appendPrivateJwk(*key, *entry, json, m_log))) return call.ends(false);
    }
    m_log.LogDataLong("numSecretKeys", m_secretKeys.getSize());
    for (int i = 0; const JksSecretKey* entry = secretKeyAt(i); ++i) {
        SecretBytes key;
        StringBuffer algorithm;
        const bool opened = entry->unsealKey(secret(password), key, algorithm, m_log);
        if (!opened) logPassedOver(*entry, m_log);
        // An entry that doesn't open is skipped, but one that opens and can't be written fails the
        // call, so that the set isn't cut short unnoticed.
        if (opened && !(separate() && appendSecretJwk(key, algorithm, entry->m_alias, json))) return call.ends(false);
    }
    // Appends that failed earlier went unchecked and are caught here by isIncomplete. The set is
    // appended to what out already holds.
    return call.ends(json.append("]}") && !json.isIncomplete() && out.m_str.appendSbUtf8(json));
}
