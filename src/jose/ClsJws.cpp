/*
 * Builds, loads and checks JSON Web Signatures in compact, flattened and general form. Payload,
 * headers and keys sit in members and in tables that share one index per signature, so they must
 * be set before a create call. Creating encodes the payload once, then encodes and signs the
 * header of each index over that same text. Loading refills payload and headers and keeps the
 * encoded text as it came; Validate checks the signature against that text with the key at the
 * same index, which may be set before or after the load.
 */
#include "jose/ClsJws.h"

#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "jose/SigningInput.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"

using namespace jose;

namespace {

// Of a key that doesn't fit the algorithm.
const char* keyThatIsNeeded(const _zvPublicKey& key, const SignatureAlgorithm& algorithm) {
    // HMAC never gets here, since sign handles it in a branch of its own. What isn't ECDSA
    // therefore needs RSA.
    if (algorithm.scheme != Scheme::kEcdsa) return "Need an RSA private key for the requested algorithm.";
    // An ECC key that ends up here was refused for its curve, such as a P-256 key used with ES384,
    // which needs P-384.
    return key.isEcc() ? "ECC private key's curve does not match the requested curve."
                       : "Need an ECC private key for the requested algorithm.";
}

// Logs the reason and hands back the verdict in one step, so that validate can return it directly.
// This verdict differs from kInvalid: the signature was not found wrong, it could not be checked.
int cannotTell(LogBase& log, const char* why) {
    log.LogError(why);
    return kCannotTell;
}

}  // namespace

ClsJws::ClsJws() = default;
ClsJws::~ClsJws() = default;
// Gives null instead of throwing when memory runs out.
ClsJws* ClsJws::createNewCls() { return new (std::nothrow) ClsJws; }

int ClsJws::get_NumSignatures() const {
    CritSecExitor lock(this);
    // The larger size and not the sum, because both tables describe the same signatures: two
    // protected headers and one unprotected make 2 signatures, not 3.
    return std::max(m_protectedHeaders.size(), m_unprotectedHeaders.size());
}

// ---- The payload ----

bool ClsJws::setPayload(const XString& text, const XString& charset, bool emitBom) {
    // Cleared first, so a failed conversion doesn't leave the former payload to be signed by
    // mistake. The charset decides which bytes get signed: "é" is two bytes in utf-8 but one in
    // windows-1252, and a BOM adds bytes too, so each choice gives another signature.
    m_payload.clear();
    return text.toStringBytes(charset.getUtf8(), emitBom, m_payload);
}

bool ClsJws::SetPayload(const XString& text, const XString& charset, bool emitBom) {
    MethodCall call(*this, "SetPayload");
    return setPayload(text, charset, emitBom);
}

bool ClsJws::SetPayloadSb(const ClsStringBuilder& text, const XString& charset, bool emitBom) {
    MethodCall call(*this, "SetPayloadSb");
    return setPayload(text.m_str, charset, emitBom);
}

bool ClsJws::SetPayloadBd(const ClsBinData& data) {
    MethodCall call(*this, "SetPayloadBd");
    m_payload.clear();
    return m_payload.append(data.m_data);
}

bool ClsJws::GetPayload(const XString& charset, XString& out) {
    MethodCall call(*this, "GetPayload");
    out.clear();
    return out.appendFromEncodingDb(m_payload, charset.getUtf8(), &m_log);
}

bool ClsJws::GetPayloadSb(const XString& charset, ClsStringBuilder& out) {
    MethodCall call(*this, "GetPayloadSb");
    return out.m_str.appendFromEncodingDb(m_payload, charset.getUtf8(), &m_log);
}

bool ClsJws::GetPayloadBd(ClsBinData& out) {
    MethodCall call(*this, "GetPayloadBd");
    return out.m_data.append(m_payload);
}

// ---- Headers and keys ----

bool ClsJws::setHeader(Table<Header>& headers, int index, ClsJsonObject& header) {
    if (!jsonSettings::areReadable(header, {}, m_log)) return false;
    // The name is corrected in the copy, so the caller's object stays as it was and later edits to
    // it don't reach the table.
    Header copy(header.Clone());
    if (copy) SignatureAlgorithm::correctName(*copy);
    return checkIndex(index, m_log) && headers.set(index, std::move(copy));
}

bool ClsJws::SetProtectedHeader(int index, ClsJsonObject& header) {
    MethodCall call(*this, "SetProtectedHeader");
    return setHeader(m_protectedHeaders, index, header);
}

bool ClsJws::SetUnprotectedHeader(int index, ClsJsonObject& header) {
    MethodCall call(*this, "SetUnprotectedHeader");
    return setHeader(m_unprotectedHeaders, index, header);
}

ClsJsonObject* ClsJws::copyOfHeader(const Table<Header>& headers, int index) {
    // Null has two causes that the log tells apart: an index out of range, or one in range without
    // a header. What is returned is a copy, so a change to it counts only once it is set again.
    if (!checkIndex(index, m_log)) return nullptr;
    if (!headers.at(index)) notFoundAt(m_log, "header", index);
    return headers.at(index) ? headers.at(index)->Clone() : nullptr;
}

ClsJsonObject* ClsJws::GetProtectedHeader(int index) {
    MethodCall call(*this, "GetProtectedHeader");
    return copyOfHeader(m_protectedHeaders, index);
}

ClsJsonObject* ClsJws::GetUnprotectedHeader(int index) {
    MethodCall call(*this, "GetUnprotectedHeader");
    return copyOfHeader(m_unprotectedHeaders, index);
}

bool ClsJws::SetMacKey(int index, const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "SetMacKey");
    // The index is checked first, so a secret isn't decoded for a place that can't hold it.
    return call.ends(checkIndex(index, m_log) && m_macKeys.set(index, decodeSecret(encoded, encoding, m_log)));
}

bool ClsJws::SetMacKeyBd(int index, const ClsBinData& key) {
    MethodCall call(*this, "SetMacKeyBd");
    return call.ends(checkIndex(index, m_log) &&
                     m_macKeys.set(index, copyOfSecret(key.m_data.getData2(), key.m_data.getSize())));
}

bool ClsJws::SetPrivateKey(int index, const ClsPrivateKey& key) {
    MethodCall call(*this, "SetPrivateKey");
    return call.ends(checkIndex(index, m_log) && m_privateKeys.set(index, copyOfKey(key, m_log)));
}

bool ClsJws::SetPublicKey(int index, const ClsPublicKey& key) {
    MethodCall call(*this, "SetPublicKey");
    return call.ends(checkIndex(index, m_log) && m_publicKeys.set(index, copyOfKey(key, m_log)));
}

// The protected header goes first, and the unprotected one is asked only when the protected one
// gives no alg. Both sign and validate choose their algorithm through this method.
bool ClsJws::readAlg(int index, StringBuffer& alg) {
    if (!readParam(m_protectedHeaders.at(index), "alg", alg) &&
        !readParam(m_unprotectedHeaders.at(index), "alg", alg)) {
        // A header without alg is a different mistake from an index at which neither table has a
        // header, so each has its own message.
        m_log.LogError(m_protectedHeaders.at(index) || m_unprotectedHeaders.at(index)
                           ? "The signature's header has no alg."
                           : "There is no signature at this index, or no JWS has been loaded.");
        m_log.LogError("No alg header parameter found for signature.");
        m_log.LogDataLong("index", index);
        return false;
    }
    // Callers compare with "none" in lower case, so " None " has to become "none" here.
    alg.trim2();
    alg.toLowerCase();
    return true;
}

// ---- Creating ----

const SignatureAlgorithm* ClsJws::algorithmOf(const StringBuffer& alg) {
    // Null for an unknown name, which sign turns into failure and validate into kCannotTell. Both
    // deal with "none" before they call this.
    const SignatureAlgorithm* const algorithm = SignatureAlgorithm::find(alg, SignatureAlgorithm::kJws);
    if (!algorithm)
        failWithName(m_log, alg.getString(), "alg of signatures",
                     "HS256, RS256, PS256, ES256, the same with 384 and 512, and ES256K");
    return algorithm;
}

// Takes header and payload already in base64url, because the signature covers the encoded text.
// The header is empty when the index has only an unprotected one.
bool ClsJws::sign(int index, const StringBuffer& header, const StringBuffer& payload, DataBuffer& signature) {
    StringBuffer alg;
    if (!readAlg(index, alg)) return false;
    // Succeeds with the signature left empty and no key looked up. validate gives no verdict on
    // such a signature.
    if (alg.equals("none")) return true;
    // Holds views and no copies, so both buffers must stay unchanged until the signing is done.
    const SigningInput input{viewOf(header), viewOf(payload)};
    const SignatureAlgorithm* const algorithm = algorithmOf(alg);
    if (algorithm && algorithm->scheme == Scheme::kHmac) {
        if (const DataBuffer* key = m_macKeys.at(index))
            return input.mac(*key, algorithm->hashId, signature) || failWith(m_log, "HMAC returned non-success.");
        m_log.LogError("No MAC key was provided for signing.");
    } else if (algorithm) {
        const _zvPublicKey* key = m_privateKeys.at(index);
        // The checks go from general to specific: a private key at all, then RSA or ECC, then a
        // fit with the algorithm. Only a key that passes them all is used.
        if (!key || !key->isPrivateKey())
            failWith(m_log, "No private key was provided for signing.",
                     "No private key was provided for signing: one for RSA or ECDSA.");
        else if (!(key->isRsa() || key->isEcc()) || !algorithm->fits(*key, m_log))
            m_log.LogError(keyThatIsNeeded(*key, *algorithm));
        else if (input.sign(*key, *algorithm, signature, m_log))
            return true;
    }
    // Reached when the algorithm is unknown, the key is missing or unfit, or the RSA or ECDSA
    // signing fails. Adds which signature it was to the error.
    m_log.LogDataLong("index", index);
    m_log.LogDataSb("alg", alg);
    return false;
}

bool ClsJws::createJwsCompact(const StringBuffer& payload, StringBuffer& out) {
    // The compact form has no place for an unprotected header, so a protected one is required at
    // index 0.
    if (!m_protectedHeaders.at(0)) return failWith(m_log, "No protected header.");
    StringBuffer header;
    DataBuffer signature;
    // The order matters: the header must be encoded before sign reads it, and nothing is written
    // to the output until the signature exists.
    return m_protectedHeaders.at(0)->emitAsBase64Url(header, m_log) && sign(0, header, payload, signature) &&
           out.append(header) && out.appendChar('.') && out.append(payload) && out.appendChar('.') &&
           appendEncoded(signature, out);
}

// Writes the members of one signature without the braces, so the flattened form can put them
// beside the payload and the general form inside an array element.
bool ClsJws::appendNonCompactSig(int index, const StringBuffer& payload, StringBuffer& out) {
    ClsJsonObject* signedHeader = m_protectedHeaders.at(index);
    ClsJsonObject* otherHeader = m_unprotectedHeaders.at(index);
    if (!signedHeader && !otherHeader) {
        m_log.LogError("No headers set for index");
        m_log.LogDataLong("index", index);
        return false;
    }
    // Stays empty without a protected header, and sign then works on that empty text. The
    // unprotected header is written out but is not part of what is signed.
    StringBuffer header;
    if (signedHeader && !(signedHeader->emitAsBase64Url(header, m_log) && appendTextMember("protected", header, out)))
        return false;
    if (otherHeader && !appendObjectMember("header", *otherHeader, out, m_log)) return false;
    DataBuffer signature;
    // Signed last, as the encoded protected header has to be complete by then.
    return sign(index, header, payload, signature) && appendEncodedMember("signature", signature, out);
}

bool ClsJws::createJwsFlattened(const StringBuffer& payload, StringBuffer& out) {
    return out.appendChar('{') && appendTextMember("payload", payload, out) && appendNonCompactSig(0, payload, out) &&
           out.appendChar('}');
}

bool ClsJws::createJwsJson(const StringBuffer& payload, StringBuffer& out) {
    if (!out.appendChar('{') || !appendTextMember("payload", payload, out) || !out.append(",\"signatures\":["))
        return false;
    // An index below the count with no header in either table makes the whole call fail, so
    // indexes must be filled without gaps.
    for (int i = 0; i < get_NumSignatures(); ++i) {
        if (!out.append(i ? ",{" : "{") || !appendNonCompactSig(i, payload, out) || !out.appendChar('}')) return false;
    }
    return out.append("]}");
}

bool ClsJws::createJws(Form form, StringBuffer& out) {
    if (get_NumSignatures() == 0) return failWith(m_log, "No headers were provided.");
    constexpr unsigned int kRoomForRest = 4096;
    StringBuffer payload;
    // Encoded once and shared by all signatures. The extra room is for headers and signatures:
    // 3,000 payload bytes become 4,000 characters, so 8,096 are asked for.
    if (!appendEncoded(m_payload, payload) || !out.expectNumBytes(payload.getSize() + kRoomForRest)) return false;
    const unsigned int sizeBefore = out.getSize();
    bool ok;
    if (form == Form::kCompact)
        ok = createJwsCompact(payload, out);
    else if (form == Form::kFlattened)
        ok = createJwsFlattened(payload, out);
    else
        ok = createJwsJson(payload, out);
    // The output may be a builder with earlier content. Cutting back to the former size removes
    // the half-written JWS and keeps that content.
    if (!ok) out.rollback(sizeBefore);
    return ok;
}

bool ClsJws::CreateJws(XString& out) {
    MethodCall call(*this, "Create");
    Form form = Form::kGeneral;
    if (get_NumSignatures() == 1 && m_preferFlattened) form = Form::kFlattened;
    // Comes second so that compact wins when both are preferred, as they are by default. With two
    // or more signatures neither preference counts, since only the general form holds several.
    if (get_NumSignatures() == 1 && m_preferCompact) form = Form::kCompact;
    return createJws(form, emptiedText(out));
}

bool ClsJws::CreateJwsSb(ClsStringBuilder& out) {
    MethodCall call(*this, "CreateSb");
    // Whatever the properties prefer: callers go on with the result as JSON that has "signatures".
    return createJws(Form::kGeneral, out.m_str.getUtf8Sb_rw());
}

// ---- Loading ----

bool ClsJws::decodePayload() {
    // Needs m_loadedPayload to be filled. The encoded text is kept beside the decoded bytes
    // because validate needs exactly what was signed, and encoding anew might not give the same
    // characters.
    return decode(viewOf(m_loadedPayload), m_payload) || failWith(m_log, "The payload is no base64url.");
}

bool ClsJws::loadCompactJws(std::string_view jws) {
    std::string_view parts[3];
    if (!splitAtDots(jws, parts, 3))
        return failWith(m_log, "Invalid compact JWS serialization",
                        "The text is no JWS: that has three parts, with dots between them, or is JSON.");
    std::unique_ptr<LoadedSignature> loaded(new (std::nothrow) LoadedSignature);
    // In "aa.bb.cc" the header is aa, the payload bb and the signature cc. The entry in m_loaded
    // is set last, so it exists only when all the steps before it worked.
    return loaded && appendText(parts[1], m_loadedPayload) && decodePayload() && appendText(parts[0], loaded->header) &&
           appendText(parts[2], loaded->signature) && m_protectedHeaders.set(0, parseEncoded(parts[0], m_log)) &&
           m_loaded.set(0, std::move(loaded));
}

// Serves both JSON forms: members is one element of the signatures array, or the whole JWS when it
// is flattened.
bool ClsJws::setLoadedSignature(int index, ClsJsonObject& members) {
    std::unique_ptr<LoadedSignature> loaded(new (std::nothrow) LoadedSignature);
    if (!loaded || !checkIndex(index, m_log)) return false;
    // A missing "protected" member is no error and leaves the header text empty. One that is
    // present must parse, or the load fails.
    if (readParam(&members, "protected", loaded->header) &&
        !m_protectedHeaders.set(index, parseEncoded(viewOf(loaded->header), m_log)))
        return false;
    // "header" is optional too, so the load goes on without it.
    m_unprotectedHeaders.set(index, copyOfMember(members, "header"));
    if (!readParam(&members, "signature", loaded->signature))
        return failWith(m_log, "The JWS has no signature member.");
    return m_loaded.set(index, std::move(loaded));
}

bool ClsJws::loadJwsJson(ClsJsonObject& jws) {
    if (!readParam(&jws, "payload", m_loadedPayload)) return failWith(m_log, "The JWS has no payload member.");
    if (!decodePayload()) return false;
    LogNull quiet;
    // Without a signatures array this is the flattened form, whose only signature stands beside
    // the payload and gets index 0.
    if (!jws.hasMember("signatures", quiet)) return setLoadedSignature(0, jws);
    const int count = jws.sizeOfArray("signatures", quiet);
    for (int i = 0; i < count; ++i) {
        // Sets the i that the path "signatures[i]" refers to, so it must come before objectOf.
        jws.put_I(i);
        const Header members(jws.objectOf("signatures[i]", m_log));
        if (!members || !setLoadedSignature(i, *members)) return false;
    }
    // A negative count skips the loop and ends in the error. An empty array loads with its payload
    // and no signatures.
    return count >= 0 || failWith(m_log, "The signatures member is no array.");
}

bool ClsJws::loadJws(const StringBuffer& jws) {
    // Emptied before anything is read, so signatures of an earlier, longer JWS can't linger at
    // higher indexes. A failed load doesn't bring the former content back.
    m_payload.clear();
    m_protectedHeaders.clear();
    m_unprotectedHeaders.clear();
    m_loadedPayload.clear();
    m_loaded.clear();
    const std::string_view text = trimmed(jws);
    // Base64url has no brace, so the first character tells JSON from the compact form. substr also
    // copes with empty text, which goes on to the compact loader.
    if (text.substr(0, 1) != "{") return loadCompactJws(text);
    const Header json = parse(text, m_log);
    return json && loadJwsJson(*json);
}

bool ClsJws::LoadJws(const XString& jws) {
    MethodCall call(*this, "Load");
    return call.ends(loadJws(jws.getUtf8Sb()));
}

bool ClsJws::LoadJwsSb(const ClsStringBuilder& jws) {
    MethodCall call(*this, "LoadSb");
    return call.ends(loadJws(jws.m_str.getUtf8Sb()));
}

// ---- Validating ----

int ClsJws::validate(int index) {
    StringBuffer alg;
    // A header that makes demands through "crit" ends the check before any key is used, whichever
    // of the two headers it stands in.
    if (!readAlg(index, alg) || !demandsNothing(m_protectedHeaders.at(index), m_log) ||
        !demandsNothing(m_unprotectedHeaders.at(index), m_log))
        return kCannotTell;
    if (alg.equals("none")) return cannotTell(m_log, "Cannot validate a signature where the alg = none.");
    const SignatureAlgorithm* const algorithm = algorithmOf(alg);
    if (!algorithm) return kCannotTell;
    // The algorithm decides which table supplies the key. A public key at this index is never
    // taken for a MAC key, nor the other way round.
    const bool isMac = algorithm->scheme == Scheme::kHmac;
    const DataBuffer* macKey = m_macKeys.at(index);
    const _zvPublicKey* key = m_publicKeys.at(index);
    // An empty MAC key counts as none.
    if (isMac && (!macKey || macKey->empty())) return cannotTell(m_log, "No MAC key was set for the given index.");
    if (!isMac && !key) return cannotTell(m_log, "No public key was set for the given index.");

    const LoadedSignature* loaded = m_loaded.at(index);
    if (!loaded) return cannotTell(m_log, "The loaded JWS did not contain a signature for the given index");
    DataBuffer signature;
    // Text that can't be decoded can't match under any key, so this is kInvalid and not
    // kCannotTell.
    if (!decode(viewOf(loaded->signature), signature)) {
        m_log.LogError("The signature is no base64url: it has been changed.");
        return kInvalid;
    }
    // Built from the encoded texts as loaded, not from the parsed header or m_payload, whose
    // encoding might differ in spacing or member order.
    const SigningInput input{viewOf(loaded->header), viewOf(m_loadedPayload)};
    if (!isMac) {
        if (!key->isRsa() && !key->isEcc()) return cannotTell(m_log, "Private key is not RSA or ECC.");
        return input.verify(*key, *algorithm, signature, m_log);
    }
    if (input.hasMac(*macKey, algorithm->hashId, signature)) {
        m_log.LogInfo("JWS MAC successfully validated.");
        return kValid;
    }
    m_log.LogError("JWS MAC is incorrect. The wrong MAC key was used, and/or the payload was different.");
    return kInvalid;
}

int ClsJws::Validate(int index) {
    MethodCall call(*this, "Validate");
    // A bad index gives kCannotTell and not kInvalid, as no signature was examined.
    if (!checkIndex(index, m_log)) return kCannotTell;
    m_log.LogDataLong("index", index);
    const int verdict = validate(index);
    m_log.LogDataLong("retval", verdict);
    return verdict;
}
