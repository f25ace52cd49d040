/*
 * Checks one signature of a PDF against the bytes that it covers. verifyPdfSignature takes the
 * signature value from /Contents, turns /ByteRange into a source of the two signed pieces of the
 * file, and then goes by /SubFilter: a bare RSA signature over a SHA-1 hash, or else CMS. Both
 * ways read the same source, add certificates that they find to the caller's repository, and fill
 * `signers` only when the signature holds. The ranges are checked before any cryptography, because
 * a valid signature says nothing about bytes outside them.
 */
#include <algorithm>

#include "asn1/BerSlice.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/HexDigit.h"
#include "crypto/hash/_zvHash.h"
#include "pdf/signing/ByteRangeSource.h"
#include "pdf/signing/PdfSignatures.h"
#include "pdf/syntax/PdfStrings.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_SignedData.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/SystemCertsHolder.h"
#include "pki/x509/Certificate.h"
#include "publickey/rsa/Rsa2.h"

namespace {

// ---- What is signed ----

// Readers differ about a hexadecimal string with other characters in it.
bool isPlainString(PdfText token) {
    if (PdfScanner::kindOf(token) != PdfKind::kString) return false;
    // Between the angle brackets only hexadecimal digits and white space may stand: <48 65>
    // passes, <48zz65> doesn't. The iterators below leave out the brackets themselves.
    auto isPlain = [](char c) { return hexDigitValue(c) >= 0 || PdfScanner::isWhiteSpace(c); };
    return token[0] == '(' || std::all_of(token.begin() + 1, token.end() - 1, isPlain);
}

// Otherwise anything that the signer has ever signed could be hidden in a document, and be named as its ranges.
bool leavesOutOnlyItsContents(PdfText file, PdfText dictionary, size_t gapStart, size_t gapEnd, size_t end) {
    const PdfText contents = PdfElements::findValue(dictionary, "/Contents");
    if (!isPlainString(contents)) return false;
    // The token is a view into the file, so the distance between the pointers is its offset there.
    // That holds only while `dictionary` is itself a part of `file`.
    const auto from = static_cast<size_t>(contents.data() - file.data()), to = from + contents.size();
    // The delimiters may be signed or left out, but both alike: for a token from 100 up to 200,
    // the gaps 100 to 200 and 101 to 199 pass, and no others.
    const bool isGap = (gapStart == from && gapEnd == to) || (gapStart == from + 1 && gapEnd == to - 1);
    // The gap lies inside the dictionary and the first range begins at 0, so a dictionary that
    // ends by `end` is signed in full but for its /Contents.
    return isGap && static_cast<size_t>(dictionary.data() - file.data()) + dictionary.size() <= end;
}

// Sets coversAll only once the ranges have passed the checks; after an earlier failure it keeps
// the value that the caller gave it.
bool getByteRangeData(PdfText file, _zvPdfIndirectObj& signature, ByteRangeSource& out, bool& coversAll, LogBase& log) {
    LogContextExitor context(log, "getByteRangeData");
    PdfList<int32_t> range;
    if (!signature.checkCacheDict(log)->getDictArrayIntValues("/ByteRange", range, log))
        return failWith(log, "Failed to get /ByteRange integer values.");
    // [0 840 960 240] signs bytes 0 to 839 and 960 to 1199, and leaves 840 to 959 out. An empty
    // gap is refused, and so are negative numbers, which the casts below would turn into huge
    // offsets.
    if (range.size() != 4 || range[0] != 0 || range[1] <= 0 || range[2] <= range[1] || range[3] < 0)
        return failWith(log, "/ByteRange is not two ranges in order that begin at the start of the PDF.");
    for (const uint32_t i : {0, 2}) {
        log.LogDataLong("offset", range[i]);
        log.LogDataLong("length", range[i + 1]);
    }
    const auto gapStart = static_cast<size_t>(range[1]), gapEnd = static_cast<size_t>(range[2]);
    // Added in 64 bits, since two numbers that each fit into an int32_t may have a sum that
    // doesn't.
    const uint64_t end = uint64_t{gapEnd} + static_cast<uint64_t>(range[3]);
    if (end > file.size()) return failWith(log, "/ByteRange exceeded PDF size.");
    if (!leavesOutOnlyItsContents(file, signature.tokenInFile(), gapStart, gapEnd, end))
        return failWith(log,
                        "/ByteRange does not cover this signature dictionary, with exactly its /Contents left out.");

    // White space behind the signed revision doesn't count as a later change. Anything else there
    // clears coversAll, but doesn't make the signature fail.
    PdfScanner behind(file, end);
    behind.skipWs_Only();
    coversAll = behind.atEnd();
    if (!coversAll) log.LogDataInt64("numBytesAfterSignedRevision", static_cast<int64_t>(file.size() - end));
    return out.add(file.substr(0, gapStart)) && out.add(file.substr(gapEnd, end - gapEnd));
}

// ---- The old form: a bare RSA signature, with the certificates beside it ----

PdfRef<Certificate> readCertificate(PdfText token, LogBase& log) {
    DataBuffer bytes;
    return unescapePdfString(token, bytes, log) ? Certificate::createFromBinaryDetectFmt(bytes, nullptr, log) : nullptr;
}

// /Cert is either one string, the signer's certificate, or an array that begins with it. The
// further elements go to the repository as possible issuers, and a single one that can't be read
// or added makes the whole result null.
PdfRef<Certificate> readSigner(const _zvPdfDict& dict, SystemCerts& repository, LogBase& log) {
    PdfText token = dict.getDictRawData("/Cert");
    if (PdfScanner::kindOf(token) == PdfKind::kString) return readCertificate(token, log);
    if (!beginsWith(token, "[")) return pdfNoResult<PdfRef<Certificate>>(51047, log);
    PdfElements elements(token);
    if (!elements.next(token)) return pdfNoResult<PdfRef<Certificate>>(51536, log);
    const PdfRef<Certificate> signer = readCertificate(token, log);
    while (signer && elements.next(token)) {
        const PdfRef<Certificate> issuer = readCertificate(token, log);
        if (!issuer || !repository.addReceivedCert(issuer.get(), log))
            return pdfNoResult<PdfRef<Certificate>>(issuer ? 51541 : 51540, log);
    }
    return signer;
}

bool verifyRsaSha1(const _zvPdfDict& dict, const DataBuffer& contents, ByteRangeSource& data, SystemCerts& repository,
                   _clsLastSignerCerts& signers, LogBase& log) {
    LogContextExitor context(log, "adbe.x509_rsa_sha1");
    const PdfRef<Certificate> signer = readSigner(dict, repository, log);
    if (!signer) return failWith(log, "Failed to decode /Cert data.");
    _zvPublicKey key;
    if (!signer->getCertPublicKey(key, log) || !key.isRsa()) return failWith(log, "Failed to parse Cert public key.");
    // /Contents wraps the RSA signature in an ASN.1 element; only what is inside, without tag and
    // length, goes to the RSA check.
    const BerSlice signature(contents);
    if (!signature) return failWith(log, "Failed to parse ASN.1 /Contents.");
    DataBuffer digest;
    // The return value of verifyHash and `valid` are looked at separately, and both must be true:
    // a check that ran may still have found a signature that doesn't match.
    bool valid = false;
    if (!_zvHash::hashDataSource(data, _zvHash::idSha1, nullptr, digest, nullptr, log) ||
        !Rsa2::verifyHash(signature.content(), signature.contentSize(), digest.getData2(), digest.getSize(),
                          _zvHash::idSha1, Rsa2::kPkcs15, _zvHash::idSha1, valid, *key.getRsaKey_careful(), 0, log))
        return failWith(log, "Failed to verify RSA signature.");
    return valid && signers.setOnlySigner(*signer, log);
}

// ---- CMS, and time stamps ----

bool verifyCms(const DataBuffer& contents, ByteRangeSource& data, SystemCerts& repository, _clsLastSignerCerts& signers,
               LogBase& log) {
    Pkcs7 cms;
    _clsCades defaults;
    LogNull quiet;
    bool isGost = false;
    // Whoever is to sign now may have the issuer and the serial number of this signer, and would stand in for him.
    const SystemCertsHolder brought;
    SystemCerts* certs = brought.getSystemCertsPtr();
    if (!certs || !cms.loadPkcs7Der(contents, nullptr, Pkcs7::kSignedData, isGost, certs, log))
        return failWith(log, "Failed to create PKCS7 from /Contents DER.");
    // The message's own certificates are enough if each signer can be found among them. Otherwise
    // they are merged into the caller's repository, and the signers are looked up there.
    if (!cms.getSignedData() || !cms.getSignedData()->canFindSigners(*certs, quiet)) {
        repository.mergeSysCerts(*certs, log);
        certs = &repository;
    }
    const bool valid = cms.verifyDetachedSignature(data, defaults, *certs, log);
    // On the usual path the message's certificates join the caller's only here, after the signers
    // have been found without them. Chains can then be built from the repository.
    repository.mergeSysCerts(*certs, log);
    if (valid) signers.setLastSigningCertInfo(cms, log);
    return valid;
}

}  // namespace

bool verifyPdfSignature(const _zvPdf& doc, _zvPdfIndirectObj& signature, SystemCerts& repository,
                        _clsLastSignerCerts& signers, bool& coversAll, LogBase& log) {
    LogContextExitor context(log, "verifyPdfSignature");
    const _zvPdfDict* dict = signature.checkCacheDict(log);
    if (!dict) {
        log.LogError("Not a signature dictionary.");
        signature.logPdfObjectType("pdfObjType", log);
        return false;
    }
    DataBuffer contents;  // its first element; what follows only fills the room up
    if (!dict->getDecodedDictStringBytes("/Contents", contents, log))
        return failWith(log, "Failed to get signature /Contents.");
    const PdfText subFilter = dict->getDictNameValue("/SubFilter");
    if (log.m_verboseLogging) logRawPdfBytesQP("/SubFilter", subFilter, 64, log);
    ByteRangeSource data;
    if (!getByteRangeData(doc.image(), signature, data, coversAll, log))
        return failWith(log, "Failed to get /ByteRange data.");
    // Only this exact name leads to the old form; every other one, and a missing /SubFilter too,
    // is taken as CMS.
    return subFilter == "/adbe.x509.rsa_sha1" ? verifyRsaSha1(*dict, contents, data, repository, signers, log)
                                              : verifyCms(contents, data, repository, signers, log);
}
