/*
 * Reads one JSON Web Key into _zvPublicKey and writes it as a full JWK or in the form that a
 * thumbprint hashes. loadAnyJwk parses the JSON, picks a reader by "kty" and lets it draw the
 * members through JwkMembers, which handles absence and base64 in one place. Writing passes
 * through writeJwk to one function per kind of key, and JwkWriter puts the text together in the
 * order of the calls. A failed load clears the key, and failed encodings are gathered until finish
 * reports them.
 */
#include <cstring>

#include "core/base/_clsOwner.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "json/ClsJsonObject.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/rsa_key.h"

// ---- Reading ----

// The members of one JSON Web Key.
class JwkMembers {
  public:
    // Keeps references, so the JSON object and the log must outlive it.
    JwkMembers(ClsJsonObject& json, LogBase& log) : m_json(json), m_log(log) {}

    // A missing member leaves out empty, not with its former content. readEcc and readOkp depend
    // on that, as they don't look at the result for "crv".
    bool text(const char* name, StringBuffer& out) const {
        out.clear();
        return isThere(name) && m_json.sbOfPathUtf8(name, out, m_log);
    }
    // One that is there but can't be read counts: a private key mustn't pass for a public one.
    bool has(const char* name) const {
        StringBuffer value;
        value.setSecureBuf(true);
        // An absent "d" and an empty one both count as missing. One of a wrong type counts as
        // present, so that reading it fails later and the key is refused.
        return isThere(name) && (!text(name, value) || value.getSize() > 0);
    }
    // Both alphabets of base64 are taken, since there are makers who use the wrong one.
    bool bytes(const char* name, DataBuffer& out) const {
        StringBuffer encoded;
        encoded.setSecureBuf(true);
        out.secureClear();
        if (!text(name, encoded)) return false;
        // The text "-_8" becomes "+/8", and text in the ordinary alphabet passes unchanged.
        encoded.replaceCharAnsi('-', '+');
        encoded.replaceCharAnsi('_', '/');
        // A member that decodes to nothing is a failure, so no number is made from zero bytes.
        return out.appendEncoded(encoded.getString(), "base64") && !out.empty();
    }
    bool number(const char* name, mp_int& out) const {
        DataBuffer value;
        value.m_secure = true;
        return bytes(name, value) &&
               ZelvaneMp::mpint_from_bytes(out, value.getData2(), static_cast<int>(value.getSize()));
    }
    // Padded with zeros to a length, or without those that it has too many.
    bool fixedBytes(const char* name, unsigned int length, DataBuffer& out) const {
        mp_int value;
        // This must add to out and not clear it, since readEcc collects 04, x and y in one buffer.
        // For P-256, an x of 31 bytes gets one zero in front.
        return number(name, value) && ZelvaneMp::mpint_to_db_fixed(value, length, out);
    }

  private:
    bool isThere(const char* name) const {
        LogNull quiet;  // most need not be
        return m_json.hasMember(name, quiet);
    }

    ClsJsonObject& m_json;
    LogBase& m_log;
};

static bool readRsa(const JwkMembers& members, rsa_key& key, LogBase& log) {
    if (!members.number("n", key.n) || !members.number("e", key.e)) return false;
    // Decided by presence alone, before "d" is decoded. If decoding then fails, the load fails
    // instead of giving a public key.
    key.isPrivate = members.has("d");
    if (!key.isPrivate) return true;
    if (!members.number("d", key.d)) return false;
    // The primes may be missing. The results for dp, dq and qi are ignored, so it is left to
    // completePrivateKey whether the key can do without them.
    if (members.number("p", key.p) && members.number("q", key.q)) {
        members.number("dp", key.dP);
        members.number("dq", key.dQ);
        members.number("qi", key.qInv);
    }
    return key.completePrivateKey(log);
}

static bool readDsa(const JwkMembers& members, dsa_key& key) {
    key.isPrivate = members.has("x");
    // A bad x ends the reading before the public numbers are looked at.
    if (key.isPrivate && !members.number("x", key.x)) return false;
    return members.number("p", key.p) && members.number("q", key.q) && members.number("g", key.g) &&
           members.number("y", key.y);
}

static bool readEcc(const JwkMembers& members, _zvEccKey& key, LogBase& log) {
    StringBuffer name;
    _zvEccCurve curve;
    DataBuffer value;
    value.m_secure = true;
    // A missing name isn't caught here; it goes on as empty text to the curve lookup.
    members.text("crv", name);
    if (!curve.loadCurveByName(name, log)) return false;
    // With "d" present, x and y aren't read: the key is built from the curve and the private
    // value.
    if (members.has("d"))
        return members.bytes("d", value) &&
               key.loadPrivateValue(*curve.m_curve, value.getData2(), value.getSize(), log);
    const auto size = static_cast<unsigned int>(curve.m_curve->bytes());
    value.clear();
    // Builds the uncompressed point: 04, then both coordinates at full length. For P-256 that is 1
    // + 32 + 32 = 65 bytes.
    return value.appendChar(4) && members.fixedBytes("x", size, value) && members.fixedBytes("y", size, value) &&
           key.loadPublicPoint(*curve.m_curve, value.getData2(), value.getSize(), log);
}

bool _zvPublicKey::readOkp(const JwkMembers& members, LogBase& log) {
    StringBuffer curve;
    DataBuffer publicKey, seed;
    seed.m_secure = true;
    members.text("crv", curve);
    if (!curve.equals("Ed25519")) {
        log.LogError("Unsupported OKP curve name");
        log.LogDataSb("crv", curve);
        return false;
    }
    // "x" is needed even for a private key, because it is stored as it is and not computed from
    // the seed as in readPkcs8.
    if (!members.bytes("x", publicKey) || publicKey.getSize() != 32) return false;
    if (!members.has("d")) return loadEd25519Public(publicKey.getData2());
    return members.bytes("d", seed) && seed.getSize() == 32 && loadEd25519(publicKey.getData2(), seed.getData2());
}

bool _zvPublicKey::loadAnyJwk(const StringBuffer& text, LogBase& log) {
    clearPublicKey();
    _clsOwner owner;
    ClsJsonObject* json = ClsJsonObject::createNewCls();
    // The owner takes the object at once, so the returns below need no release of their own.
    owner.m_object = json;
    DataBuffer bytes;
    // Set before the text is copied in, since it may hold a private key.
    bytes.m_secure = true;
    if (!json || !bytes.append(text) || !json->loadJson(bytes, log)) return failWith(log, "Failed to load JSON.");
    const JwkMembers members(*json, log);
    StringBuffer type;
    if (!members.text("kty", type)) {
        LogNull quiet;
        // A key set has no "kty" at its top but a "keys" member, so this mistake gets its own
        // message.
        log.LogError(json->hasMember("keys", quiet) ? "This is a set of keys: pass on one of its \"keys\"."
                                                    : "kty member is missing.");
        return false;
    }
    bool ok = false;
    // At most one of these four tests matches, and for another type ok stays false.
    if (type.equals("RSA")) ok = initNewKey(kRsa) && readRsa(members, *m_rsa, log);
    if (type.equals("EC")) ok = initNewKey(kEcc) && readEcc(members, *m_ecc, log);
    if (type.equals("OKP")) ok = readOkp(members, log);
    if (type.equals("DSA")) ok = initNewKey(kDsa) && readDsa(members, *m_dsa);
    if (ok) return true;
    // A reader may have filled part of the key before it failed.
    clearPublicKey();
    log.LogError(type.equals("oct") ? "This is a secret (\"oct\"), and no private or public key."
                                    : "The JWK lacks a member of its kind of key, or has a wrong one.");
    log.LogDataSb("kty", type);
    return false;
}

// ---- Writing ----

namespace {

// Writes flat JSON without white space. Values aren't escaped, so they must be free of quotes and
// backslashes, as base64url and the fixed names are. The methods return nothing, and callers have
// to ask finish whether the text is good.
class JwkWriter {
  public:
    explicit JwkWriter(StringBuffer& out) : m_out(out) { m_out.clear(); }

    void text(const char* name, const char* value) {
        // Empty output means that this is the first member and opens the brace, which works
        // because the constructor has cleared out.
        m_out.append(m_out.getSize() ? ",\"" : "{\"");
        m_out.append3(name, "\":\"", value);
        m_out.appendChar('"');
    }
    void bytes(const char* name, const unsigned char* p, unsigned int n) {
        StringBuffer encoded;
        encoded.setSecureBuf(true);
        // The call stands before m_ok so that it runs even after an earlier failure, and m_ok
        // keeps that failure.
        m_ok = DataBuffer::encodeDB2("base64url", p, n, encoded) && m_ok;
        text(name, encoded.getString());
    }
    void bytes(const char* name, const DataBuffer& value) { bytes(name, value.getData2(), value.getSize()); }
    void number(const char* name, const mp_int& value) {
        DataBuffer octets;
        octets.m_secure = true;
        m_ok = ZelvaneMp::mpint_to_db(value, octets) && m_ok;
        bytes(name, octets);
    }
    // Results of the single appends are ignored above, so isIncomplete has to tell here whether
    // one was lost.
    bool finish() { return m_out.appendChar('}') && m_ok && !m_out.isIncomplete(); }

  private:
    StringBuffer& m_out;
    bool m_ok = true;
};

// What of a key is written. The members that a thumbprint hashes stand in alphabetical order there.
struct JwkForm {
    bool isThumbprint, withPrivate;
};

void writeRsa(const rsa_key& key, JwkForm form, JwkWriter& jwk) {
    // A thumbprint needs e, kty, n, while the ordinary form has kty, n, e. The same member is thus
    // written at one of two places, depending on the form.
    if (form.isThumbprint) jwk.number("e", key.e);
    jwk.text("kty", "RSA");
    jwk.number("n", key.n);
    if (!form.isThumbprint) jwk.number("e", key.e);
    if (!form.withPrivate) return;
    jwk.number("d", key.d);
    jwk.number("p", key.p);
    jwk.number("q", key.q);
    jwk.number("dp", key.dP);
    jwk.number("dq", key.dQ);
    jwk.number("qi", key.qInv);
}

void writeDsa(const dsa_key& key, JwkForm form, JwkWriter& jwk) {
    // The thumbprint order is g, kty, p, q, y, so g is the one member that moves.
    if (form.isThumbprint) jwk.number("g", key.g);
    jwk.text("kty", "DSA");
    jwk.number("p", key.p);
    jwk.number("q", key.q);
    if (!form.isThumbprint) jwk.number("g", key.g);
    jwk.number("y", key.y);
    if (form.withPrivate) jwk.number("x", key.x);
}

// Coordinates keep their leading zeros (RFC 7518).
bool writeEcc(const _zvEccKey& key, JwkForm form, JwkWriter& jwk, LogBase& log) {
    StringBuffer curve;
    DataBuffer point, k;
    k.m_secure = true;
    key.getJwkCurveName(curve, log);
    const unsigned int size = key.getCurveByteSize();
    // Both exports come before the first member is written, and the offsets below count on a
    // complete point.
    if (!key.exportEccPoint(point, log) || (form.withPrivate && !key.exportPrivateValue(k, log))) return false;
    if (form.isThumbprint) jwk.text("crv", curve.getString());
    jwk.text("kty", "EC");
    if (!form.isThumbprint) jwk.text("crv", curve.getString());
    // Offset 0 holds the 04. For P-256, x starts at 1 and y at 33.
    jwk.bytes("x", point.getDataAt2(1), size);
    jwk.bytes("y", point.getDataAt2(1 + size), size);
    if (form.withPrivate) jwk.bytes("d", k);
    return true;
}

void writeEd25519(const _zvEd25519Key& key, JwkForm form, JwkWriter& jwk) {
    // Here the order is crv, kty, x, so crv moves to the front.
    if (form.isThumbprint) jwk.text("crv", "Ed25519");
    jwk.text("kty", "OKP");
    if (!form.isThumbprint) jwk.text("crv", "Ed25519");
    jwk.bytes("x", key.m_public);
    if (form.withPrivate) jwk.bytes("d", key.m_private);
}

}  // namespace

bool _zvPublicKey::writeJwk(bool thumbprint, bool withPrivate, StringBuffer& out, LogBase& log) const {
    // The callers below don't combine a thumbprint with private members.
    const JwkForm form{thumbprint, withPrivate};
    JwkWriter jwk(out);
    // One key object is set at a time, so one writer runs. With none the text would be a lone
    // brace, which is why the callers check for a key first.
    if (m_rsa) writeRsa(*m_rsa, form, jwk);
    if (m_dsa) writeDsa(*m_dsa, form, jwk);
    if (m_ecc && !writeEcc(*m_ecc, form, jwk, log)) return false;
    if (m_ed25519) writeEd25519(*m_ed25519, form, jwk);
    return jwk.finish();
}

bool _zvPublicKey::toPubKeyJwk(bool thumbprint, StringBuffer& out, LogBase& log) const {
    out.clear();
    return isPublicOrLog(log) && writeJwk(thumbprint, false, out, log);
}

bool _zvPublicKey::toPrivKeyJwk(StringBuffer& out, LogBase& log) const {
    // The buffer is marked before private members are written to it.
    out.setSecureBuf(true);
    out.clear();
    return isPrivateOrLog(log) && writeJwk(false, true, out, log);
}
