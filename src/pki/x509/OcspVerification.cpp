// The members of Der that need certificates.

#include "asn1/Der.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/hash/_zvHash.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/X509Signature.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"
#include "publickey/_zvPublicKey.h"

// OCSPResponse ::= SEQUENCE { status, [0] SEQUENCE { type, OCTET STRING holding
//     SEQUENCE { SEQUENCE { [0] version, responder, producedAt, SEQUENCE OF answers, [1] extensions },
//                algorithm, signature, [0] SEQUENCE OF certificates } } }
// An answer: SEQUENCE { SEQUENCE { hash algorithm, name hash, key hash, serial }, status, thisUpdate, [0] nextUpdate }

static BerSlice basicResponse(const BerSlice& reply) {
    const BerSlice type = reply.part(1).as(BerSlice::constructedTag(0)).first().first();
    return type.isOid(X509Oids::kOcspBasic) ? type.next().as(BerSlice::kOctetString).encapsulated() : BerSlice();
}

static BerSlice certificatesOf(const BerSlice& basic) { return basic.find(BerSlice::constructedTag(0)).first(); }

int Der::parseOcspReply(const DataBuffer& reply, ClsJsonObject& json, ExtPtrArrayRc* certs, LogBase& log) {
    const int status = parseOcspReply(reply, json, log);
    const BerSlice list = certificatesOf(basicResponse(BerSlice(reply)));
    if (status < 0 || !certs || !list) return status;
    for (const BerSlice& certificate : list) {
        const ZelvaneX509Holder holder;
        ZelvaneX509* x509 = holder.getX509Ptr();
        if (!x509 || !x509->loadX509DerAlt(certificate.data(), certificate.size(), nullptr, log)) break;
        x509->incRefCount();
        if (!certs->appendRefCounted(x509)) x509->decRefCount();
    }
    log.LogDataLong("numCerts", certs->getSize());
    return status;
}

// ---- Who has signed ----

static bool isSignedWithKeyOf(const BerSlice& basic, const ZelvaneX509& signer) {
    LogNull quiet;
    _zvPublicKey key;
    return signer.loadPublicKey(key, quiet) && verifyX509Signature(basic, key, quiet);
}

static bool isSignedForIssuer(const BerSlice& basic, const ZelvaneX509& issuer) {
    constexpr int kMostCandidates = 16;  // each costs a signature check
    if (isSignedWithKeyOf(basic, issuer)) return true;
    LogNull quiet;
    int tried = 0;
    for (const BerSlice& certificate : certificatesOf(basic)) {
        if (++tried > kMostCandidates) break;
        const ZelvaneX509Holder holder;
        ZelvaneX509* responder = holder.getX509Ptr();
        if (responder && responder->loadX509DerAlt(certificate.data(), certificate.size(), nullptr, quiet) &&
            responder->hasExtendedKeyUsage(X509Oids::kOcspSigning) && !responder->isCertExpired(quiet) &&
            responder->isSignedBy(issuer, quiet) && isSignedWithKeyOf(basic, *responder))
            return true;
    }
    return false;
}

// ---- What it is about ----

static const char* withoutLeadingZeros(const char* hex) {
    while (*hex == '0') ++hex;
    return hex;
}

static bool isAbout(const BerSlice& answer, const ZelvaneX509& issuer, const char* serialHex) {
    const BerSlice id = answer.first();
    StringBuffer serial, hashOid;
    if (!id.part(3).appendContentHex(serial) ||
        !StringBuffer(withoutLeadingZeros(serial.getString())).equalsIgnoreCase(withoutLeadingZeros(serialHex)))
        return false;
    const int hashId = id.first().first().getOid(hashOid) ? _zvHash::oidToHashAlg(hashOid) : 0;
    DataBuffer key, keyHash;
    if (!hashId || !issuer.getPublicKeyBits(key)) return false;
    _zvHash::doHash(key.getData2(), key.getSize(), hashId, keyHash);
    return id.part(2).contentEquals(keyHash.getData2(), keyHash.getSize());
}

static bool isOutOfDate(const BerSlice& answer) {
    const BerSlice nextUpdate = answer.part(3).as(BerSlice::constructedTag(0));
    if (!nextUpdate) return false;
    ZelvaneSysTime until, now;
    now.getCurrentGmt();
    return !nextUpdate.first().getTime(until) || until.toUnixTime_gmt64() < now.toUnixTime_gmt64();
}

// Requests have the nonce bare or in an OCTET STRING of its own, and responders send back what they got.
static bool hasOtherNonce(const BerSlice& data, const DataBuffer& nonce) {
    BerSlice extensions;
    for (BerSlice field = data.find(BerSlice::kSequence).next(); field; field = field.next()) {
        if (field.isContext(1)) extensions = field.first();
    }
    const BerSlice theirs = ZelvaneX509::findExtension(extensions, X509Oids::kOcspNonce);
    return theirs && !nonce.empty() && !theirs.contentEquals(nonce.getData2(), nonce.getSize()) &&
           !theirs.encapsulated().contentEquals(nonce.getData2(), nonce.getSize());
}

bool Der::verifyOcspReply(const DataBuffer& reply, const ZelvaneX509& issuer, const char* serialHex,
                          const DataBuffer& nonce, LogBase& log) {
    LogContextExitor context(log, "verifyOcspReply");
    const BerSlice outer(reply), basic = basicResponse(outer);
    if (!serialHex || !outer.isWellFormed() || !outer.first().is(BerSlice::kEnumerated))
        return failWith(log, "Invalid OCSP reply (invalid ASN.1)");
    if (outer.numParts() == 1) return true;
    if (outer.numParts() != 2 || !basic.isWellFormed())
        return failWith(log, "Invalid inner OCSP reply (invalid ASN.1)");
    if (!isSignedForIssuer(basic, issuer))
        return failWith(log,
                        "The OCSP reply is signed neither by the issuer nor by a responder that the issuer has named.");

    const BerSlice data = basic.first(), firstAnswer = data.find(BerSlice::kSequence).first();
    BerSlice answer = firstAnswer;
    while (answer && !isAbout(answer, issuer, serialHex)) answer = answer.next();
    // Readers take the first answer for theirs, and anybody can have a responder put another one before it.
    if (!answer || answer.part(1).tag() != firstAnswer.part(1).tag())
        return failWith(log, "The OCSP reply is about another certificate.");
    if (hasOtherNonce(data, nonce)) return failWith(log, "The OCSP reply answers another request.");
    return !isOutOfDate(answer) || failWith(log, "The OCSP reply is out of date.");
}
