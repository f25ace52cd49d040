/*
 * Builds the DER of time-stamp requests, and reads and verifies what an authority answers. Both
 * ways to a request end in writeRequest(): createTimestampRequest() brings a hash in Base64,
 * requestFor() hashes the data itself by the JSON settings. verifyTimestampReply() tells a full
 * response from a bare token and hands it to a ReplyCheck, which loads the token before it asks
 * anything of it. getTimestampToken() goes the whole way: request, post, and verification against
 * that same request. One repository serves its last two steps, since post() adds certificates to
 * it among which the verification then looks.
 */
#include "pki/cms/timestamp/TimeStampProtocol.h"

#include <climits>

#include "asn1/Asn1Build.h"
#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_SignedData.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"

// ---- Requests ----

static Asn1* newNonce(LogBase& log) {
    // ASN.1 integers are signed, and clearing the top bit keeps this one positive: 0x9C becomes
    // 0x1C. DER has no needless zero bytes in front, so 00 00 5A and nine more bytes shrink to 10.
    // One byte is left in any case, so that zero is still a number. Without random bytes the
    // result is null.
    constexpr unsigned int kNonceSize = 12;
    DataBuffer nonce;
    if (!ZelvaneRand::randomBytes2(kNonceSize, nonce, log)) return nullptr;
    *nonce.getData2() &= 0x7F;
    while (nonce.getSize() > 1 && nonce.firstByte() == 0) nonce.removeHead(1);
    return Asn1::newUnsignedInteger2(nonce.getData2(), nonce.getSize());
}

// The order of the appends is the order of the fields: version 1, imprint, optional policy,
// optional nonce, flag for the certificate. answersRequest() relies on it when it takes the
// imprint from index 1. The length of the hash isn't checked here. For an algorithm without an
// identifier, out stays empty.
static bool writeRequest(int hashId, const DataBuffer& hash, const char* policyOid, bool addNonce, bool reqTsaCert,
                         DataBuffer& out, LogBase& log) {
    out.clear();
    AlgorithmIdentifier algorithm;
    if (!algorithm.setHashAlgorithm(hashId)) return failWith(log, "This hash algorithm cannot be used in a timestamp.");
    StringBuffer policy(policyOid);
    policy.trim2();
    DerFrame request(out);
    request.append(Asn1::newInteger(1)).append(sequenceOf({algorithm.generateDigestAsn(true), octetsOf(hash)}));
    if (policy.getSize()) request.append(Asn1::newOid(policy.getString()));
    if (addNonce) request.append(newNonce(log));
    request.append(Asn1::newBoolean(reqTsaCert));  // also when it is the default, which authorities take
    return request.wrap(BerSlice::kSequence).finish() || failWith(log, "Failed to encode the timestamp request.");
}

bool TimeStampProtocol::createTimestampRequest(const char* hashAlg, const char* hashValueBase64, const char* policyOid,
                                               bool addNonce, bool reqTsaCert, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createTimestampRequest");
    log.LogData("hashAlg", hashAlg);
    log.LogData("hashVal64", hashValueBase64);
    log.LogData("policyOid", policyOid);
    log.LogDataBool("addNonce", addNonce);
    log.LogDataBool("reqTsaCert", reqTsaCert);
    DataBuffer hash;
    hash.appendEncoded(hashValueBase64, "base64");
    // Emptied before the algorithm is looked up, so that no earlier request survives a failure.
    out.clear();
    const int hashId = _zvHash::hashId(hashAlg, log);
    if (hashId < 0) return false;
    // Only a warning, and the request is still written. Hex given in place of Base64 shows up
    // here: the 64 digits of a SHA-256 are valid Base64 too, and decode to 48 bytes instead of 32.
    if (hash.getSize() != _zvHash::hashLen(hashId))
        log.LogError("Warning: this algorithm's hashes have another length. The hash has to be in Base64.");
    return writeRequest(hashId, hash, policyOid, addNonce, reqTsaCert, out, log);
}

// ---- Replies ----

namespace {

// The first element of the SEQUENCE as a status, which it records; kMalformed when there is none.
int readStatus(const BerSlice& sequence, LogBase& log) {
    static const char* const kMeanings[] = {"granted", "grantedWithMods",   "rejection",
                                            "waiting", "revocationWarning", "revocationNotification"};
    uint32_t status;
    // A status above INT_MAX would turn negative in the cast and could be taken for one of the
    // negative Results, so it counts as malformed.
    if (!sequence.as(BerSlice::kSequence).first().getUint32(status) || status > INT_MAX)
        return TimeStampProtocol::kMalformed;
    log.LogDataUint32("PKI_status", status);
    log.updateLastJsonInt("timestampReply.pkiStatus.value", static_cast<int>(status));
    // The status is the index: 2 reads "rejection". The table has 6 entries, so from 6 on the
    // meaning is "unknown", while the number is still returned as it came.
    log.updateLastJsonData("timestampReply.pkiStatus.meaning",
                           status < sizeof kMeanings / sizeof *kMeanings ? kMeanings[status] : "unknown");
    return static_cast<int>(status);
}

// Hands the result back, so that a check can log and fail in one return statement.
int refuse(int result, const char* message, LogBase& log) {
    log.LogError(message);
    return result;
}

// In the authority's own words, and by the bits that stand for them.
void logRefusal(const BerSlice& statusInfo, LogBase& log) {
    static constexpr struct {
        unsigned int bit;
        const char* name;
    } kFailures[] = {{0, "badAlg"},
                     {2, "badRequest"},
                     {5, "badDataFormat"},
                     {14, "timeNotAvailable"},
                     {15, "unacceptedPolicy"},
                     {16, "unacceptedExtension"},
                     {17, "addInfoNotAvailable"},
                     {25, "systemFailure"}};
    constexpr unsigned int kMostShown = 300;
    StringBuffer cause("The time-stamp authority has refused:");
    for (const BerSlice& text : statusInfo.find(BerSlice::kSequence)) {
        cause.appendChar(' ');
        text.getText(cause);
    }
    cause.trimInsideSpaces();
    // Cut before the names of the bits are added, so that a long text from the authority can't
    // push them out.
    if (cause.getSize() > kMostShown) cause.chopAt(kMostShown);
    DataBuffer bits;
    statusInfo.find(BerSlice::kBitString).getBits(bits);
    for (const auto& failure : kFailures) {
        // Bits count from the most significant one of the first byte: bit 14 is in byte 14 / 8 =
        // 1, under the mask 0x80 >> 6 = 0x02. The string may be shorter than the table reaches,
        // and a bit beyond its end counts as not set.
        if (failure.bit / 8 < bits.getSize() && bits.byteAt(failure.bit / 8) & (0x80 >> failure.bit % 8))
            cause.append3(" (", failure.name, ")");
    }
    log.LogDataSb("cause", cause);
}

// Judges one reply. The checks read m_cms, so load() has to come first. The other members are
// borrowed and must outlive the object. A null authority or a null request switches off the check
// that needs it.
class ReplyCheck {
  public:
    ReplyCheck(Certificate* authority, const DataBuffer* request, SystemCerts& repository, LogBase& log)
        : m_authority(authority), m_request(request), m_repository(repository), m_log(log) {}

    // Takes the response, with the status first and the token behind it. A refusal returns its own
    // status, 2 or more, before anything is put in the token. Otherwise the token is copied out
    // ahead of the checks, so a caller must go by the result and not by whether the buffer is
    // filled.
    int response(const BerSlice& root, DataBuffer& token) {
        const int status = readStatus(root.first(), m_log);
        if (status < 0) return refuse(TimeStampProtocol::kMalformed, "Unexpected ASN.1", m_log);
        if (status > TimeStampProtocol::kGrantedWithMods) {
            logRefusal(root.first(), m_log);
            return status;
        }
        if (!root.part(1).appendTo(token)) return refuse(TimeStampProtocol::kMalformed, "Unexpected ASN.1 (2)", m_log);
        if (!load(root.part(1))) return refuse(TimeStampProtocol::kMalformed, "Failed to load timestamp DER.", m_log);
        // The first check that fails stops the rest. hasTstInfo() has to stand before
        // answersRequest(), which reads that very TSTInfo.
        if (!verify() || !hasTstInfo() || !answersRequest() || !isFromAuthority())
            return refuse(TimeStampProtocol::kNotVerified, "Timestamp token verification failed.", m_log);
        m_log.LogDataBase64Db("timestampTokenOriginalData", content());
        m_log.LogInfo("Timestamp token signature is valid.");
        return status;
    }

    // Here no status surrounds the token. Its content is a TSTInfo, whose first element is the
    // version, and readStatus() returns that: 1 for a token by RFC 3161, the same number as
    // kGrantedWithMods.
    int bareToken(const BerSlice& root) {
        m_log.LogInfo("This is PKCS7 signedData.");
        if (!load(root) || !verify()) return refuse(TimeStampProtocol::kMalformed, "Unexpected ASN.1", m_log);
        if (!answersRequest() || !isFromAuthority())
            return refuse(TimeStampProtocol::kNotVerified, "Timestamp token verification failed.", m_log);
        m_log.LogInfo("Extracted contents of PKCS7 signed data.");
        m_log.LogDataBase64Db("contents", content());
        if (!BerSlice(content()))
            return refuse(TimeStampProtocol::kMalformed, "Failed to ASN.1 decode inner timestamp reply.", m_log);
        return readStatus(BerSlice(content()), m_log);
    }

  private:
    bool load(const BerSlice& token) {
        return m_cms.loadToken(token, Pkcs7_SignedData::kReportPath, m_repository, m_log);
    }
    const DataBuffer& content() const { return m_cms.getSignedData()->content(); }
    bool hasTstInfo() const { return m_cms.getSignedData()->tstInfo() || failWith(m_log, "The token has no TSTInfo."); }

    bool verify() {
        // Fresh options, so that nothing set on a caller's object changes how a token is verified.
        _clsCades defaults;
        return m_cms.verifyOwnContent(defaults, m_repository, m_log);
    }

    // Any old token of the authority verifies; only these two say that it is ours.
    bool answersRequest() const {
        if (!m_request) return true;
        const TstInfo info = m_cms.getSignedData()->tstInfo();
        // The 1 given to find() skips the version, which is the request's first INTEGER, so that
        // the nonce is what it hits, if there is one.
        const BerSlice request(*m_request), imprint = request.part(1), nonce = request.find(BerSlice::kInteger, 1);
        // Of the algorithm only the OID is compared. Its parameters may be NULL on one side and
        // absent on the other.
        if (!info.imprintAlgorithm.equals(imprint.first().first()) || !info.imprint.equals(imprint.part(1)))
            return failWith(m_log, "The timestamp token is for other data than the request.");
        // A request without a nonce also accepts a token that has one.
        return !nonce || info.nonce.equals(nonce) || failWith(m_log, "The timestamp token lacks the request's nonce.");
    }

    bool isFromAuthority() const {
        if (!m_authority) return true;
        // One signer that fits is enough. Keys are compared and not certificates, so one that was
        // renewed under the same key still counts as the authority's.
        for (int i = 0; i < m_cms.numSignerCerts(); ++i) {
            ZelvaneX509* signer = m_cms.getSignerCert_DoNotDelete(i);
            if (signer->hasSameKey(m_authority->x509()) || isCertifiedByAuthority(signer)) return true;
        }
        return failWith(m_log, "The timestamp token is not from the given authority.");
    }

    // Climbs from the signer towards the authority, one issuer a round, and checks the signature
    // of each link. With one intermediate, round 0 checks the signer against the intermediate, and
    // round 1 the intermediate against the authority. The signer must be meant for time stamps,
    // and each issuer must be allowed to issue.
    bool isCertifiedByAuthority(ZelvaneX509* signer) const {
        // Ends a climb that goes in circles, as with two authorities that have certified each
        // other.
        constexpr int kLongestChain = 32;
        const auto own = ClsRef<Certificate>::sharing(Certificate::createFromZelvaneX509_2(signer));
        const Certificate* cert = own.get();
        if (!cert || !cert->forTimeStamping(m_log)) return false;
        for (int i = 0; i < kLongestChain; ++i) {
            const Certificate* issuer = m_repository.sysCertsFindIssuer(*cert, m_log);
            if (!issuer) return false;
            const bool isLast = issuer->x509().hasSameKey(m_authority->x509());
            // At the top the caller's certificate takes the place of the one found in the
            // repository, so that the last signature is checked against what was handed in.
            const ZelvaneX509& x509 = (isLast ? m_authority : issuer)->x509();
            if (!x509.mayIssueCertificates(m_log) || !cert->x509().isSignedBy(x509, m_log)) return false;
            if (isLast) return true;
            cert = issuer;
        }
        return false;
    }

    const Certificate* m_authority;
    const DataBuffer* m_request;
    SystemCerts& m_repository;
    LogBase& m_log;
    Pkcs7 m_cms;
};

}  // namespace

int TimeStampProtocol::verifyTimestampReply(const DataBuffer& reply, Certificate* authority, SystemCerts& repository,
                                            DataBuffer& token, LogBase& log, const DataBuffer* request) {
    constexpr unsigned int kLongestLogged = 50000;
    LogContextExitor context(log, "verifyTimestampReply");
    // Happens before the reply is read, so the two must be different buffers.
    token.clear();
    // isCertifiedByAuthority() looks for issuers in the repository, and couldn't arrive at an
    // authority that isn't there.
    if (authority) repository.addCertificate(authority, log);
    log.LogDataUint32("szReply", reply.getSize());
    if (log.m_verboseLogging && reply.getSize() < kLongestLogged) log.LogDataBase64Db("tspReply", reply);
    const BerSlice root(reply);
    if (!root) return refuse(kMalformed, "Failed to ASN.1 decode timestamp reply.", log);

    ReplyCheck check(authority, request, repository, log);
    StringBuffer oid;
    // A bare token begins with an OID, a response with the SEQUENCE of its status. What is no
    // SEQUENCE at all goes to response() too, which finds no status and answers kMalformed.
    if (!root.as(BerSlice::kSequence).first().getOid(oid)) return check.response(root.as(BerSlice::kSequence), token);
    log.LogDataSb("sbOid", oid);
    return oid.equals(CmsOid::kSignedData) ? check.bareToken(root) : refuse(kMalformed, "Unexpected ASN.1", log);
}

// ---- A token for a signature ----

static bool requestFor(ClsJsonObject& attrs, const DataBuffer& data, DataBuffer& request, LogBase& log) {
    StringBuffer policy, hashName;
    jsonSettings::textOf(attrs, "timestampToken.policyOid", policy);
    const bool isNamed = jsonSettings::textOf(attrs, "timestampToken.hashAlg", hashName);
    // SHA-256 stands in only when no algorithm is named. A name that isn't known fails instead of
    // falling back to it.
    const int hashId = isNamed ? _zvHash::hashId(hashName.getString(), log) : int{_zvHash::idSha256};
    if (hashId < 0) return false;
    // Without its certificate hardly anybody could verify the token, and so we don't take it.
    const bool asksForCert = jsonSettings::isOn(attrs, "timestampToken.requestTsaCert", true);
    DataBuffer hash;
    _zvHash::doHash(data.getData2(), data.getSize(), hashId, hash);
    return writeRequest(hashId, hash, policy.getString(), jsonSettings::isOn(attrs, "timestampToken.addNonce"),
                        asksForCert, request, log);
}

// Takes the bytes to be stamped, not their digest. The token is filled only when this returns
// true.
bool Pkcs7::getTimestampToken(ClsJsonObject& attrs, const DataBuffer& data, _clsCades& options, DataBuffer& token,
                              LogBase& log) {
    LogContextExitor context(log, "getTimestampToken");
    token.clear();
    StringBuffer url, login, password;
    password.setSecureBuf(true);
    if (!jsonSettings::textOf(attrs, "timestampToken.tsaUrl", url))
        return failWith(
            log,
            "timestampToken.tsaUrl is missing.  (The SigningAttributes property must include a timestampToken.tsaUrl "
            "member.)");
    // Both are needed: with a username alone the request goes out without a login.
    const bool hasLogin = jsonSettings::textOf(attrs, "timestampToken.tsaUsername", login) &&
                          jsonSettings::textOf(attrs, "timestampToken.tsaPassword", password);
    const ClsRef<ClsBase> http(options.referenceTsaHttp());
    // Only refers to the texts and the HTTP object, so these must live until post() is back.
    const TimeStampProtocol::Post how{url, hasLogin ? &login : nullptr, hasLogin ? &password : nullptr, http.get(),
                                      options.m_progressEvent};
    const SystemCertsHolder known;
    SystemCerts* repository = known.getSystemCertsPtr();
    DataBuffer request, reply;
    if (!repository || !requestFor(attrs, data, request, log) ||
        !TimeStampProtocol::post(how, request, reply, *repository, log))
        return false;

    // Without an authority any signer will do. It is the request that ties the token to this data.
    const int status = TimeStampProtocol::verifyTimestampReply(reply, nullptr, *repository, token, log, &request);
    // The status alone isn't enough, as a bare token can come back as 1 too and leaves the buffer
    // empty.
    if ((status == TimeStampProtocol::kGranted || status == TimeStampProtocol::kGrantedWithMods) && !token.empty())
        return true;
    // verifyTimestampReply() may have left a token here that failed its checks.
    token.clear();
    return failWith(log, "Timestamp server reply does not indicate success.");
}
