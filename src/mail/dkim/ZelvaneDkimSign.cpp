/*
 * Builds signature fields for DKIM and DomainKeys. Both ways check the names that lead to the
 * public key, parse the message, write the field up to an empty "b=", hash, and then sign the
 * digest and append the result. In DKIM the unfinished field is itself part of what is hashed, so
 * its text must not change between hashing and the appending of the signature. A message whose
 * header has no end still gets a field for the caller to look at, but without a signature and with
 * false as the answer.
 */
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "mail/dkim/DkimDigests.h"
#include "mail/dkim/ZelvaneDkim.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Rsa2.h"

using namespace mimetext;
using dkim::Canon;

// 0, with a sentence in the log, for a name that signatures can't have.
static int hashIdOf(const StringBuffer& algorithm, LogBase& log) {
    StringBuffer name(algorithm);
    name.trim2();
    // An empty name, also one of blanks alone, means SHA-256. Callers stop on 0, so
    // algorithmName() has just two ids to tell apart.
    const int id = name.getSize() ? CryptDefs::hashAlg_strToInt(name.getString()) : int{_zvHash::idSha256};
    if (id == _zvHash::idSha1 || id == _zvHash::idSha256) return id;
    StringBuffer sentence("There are no signatures with the algorithm \"");
    sentence.append2(name.getString(), "\". Taken are \"rsa-sha256\" and \"rsa-sha1\".");
    log.LogError(sentence.getString());
    return _zvHash::idNone;
}

static const char* algorithmName(int hashId) { return hashId == _zvHash::idSha1 ? "rsa-sha1" : "rsa-sha256"; }

static void logSettings(const ZelvaneDkim::Settings& settings, LogBase& log) {
    log.LogDataSb("hashAlgorithm", settings.algorithm);
    log.LogDataSb("canonicalization", settings.canon);
    log.LogDataSb("domain", settings.domain);
    log.LogDataSb("headers", settings.headers);
    log.LogDataSb("selector", settings.selector);
}

// Blanks around the name are let through, but not inside it. A ";" or "=" would start another tag
// in the field: "example.com; s=x" is refused.
static bool mayStandInDns(const StringBuffer& name) {
    const Text text = trimmed(textOf(name));
    return !text.empty() && text.find_first_of(" \t\r\n;=@<>\"") == npos;
}

// Without both names nobody finds the public key.
static bool namesKey(const ZelvaneDkim::Settings& settings, const char* noDomain, const char* noSelector,
                     LogBase& log) {
    // Both names are looked at before returning, so that one call logs everything that is absent.
    const bool hasDomain = settings.domain.getSize() != 0, hasSelector = settings.selector.getSize() != 0;
    if (!hasDomain) log.LogError(noDomain);
    if (!hasSelector) log.LogError(noSelector);
    if (!hasDomain || !hasSelector) return false;
    return (mayStandInDns(settings.domain) && mayStandInDns(settings.selector)) ||
           failWith(log, "The domain or the selector has characters that no name in DNS has.");
}

// No setting ends the field.
static void appendSignerAndNames(const ZelvaneDkim::Settings& settings, Text names, StringBuffer& field) {
    // The blank after each CR LF makes the next line a continuation; without it the field would
    // end there.
    field.append(";\r\n d=");
    appendOneLine(field, textOf(settings.domain));
    field.append("; s=");
    appendOneLine(field, textOf(settings.selector));
    field.append(";\r\n h=");
    appendOneLine(field, names);
}

static bool signCanonicalized(const DataBuffer& digest, const _zvPublicKey& key, int hashId, StringBuffer& base64,
                              LogBase& log) {
    // The RSA key is fetched further down, once these checks have established that there is one
    // and that it has a private part.
    if (key.isEmpty()) return failWith(log, "No private key has been set.");
    if (!key.isRsa()) return failWith(log, "Not an RSA key.");
    if (!key.isPrivateKey()) return failWith(log, "Not a private key.");
    constexpr int kPrivateExponent = 1;
    DataBuffer signature;
    return Rsa2::padAndSignHash(digest.getData2(), digest.getSize(), Rsa2::kPkcs15, hashId, -1,
                                *key.getRsaKey_careful(), kPrivateExponent, signature, log) &&
           base64.appendBase64(signature.getData2(), signature.getSize());
}

// Ends the field; "b=" stands on the first line already.
static void foldSig(Text signature, StringBuffer& field) {
    constexpr size_t kWidth = 70;
    // The first line has 2 characters less room, for the "b=". The 344 characters that a 2048-bit
    // key gives are split into 68, 70, 70, 70 and 66. A rest that just fits stays on its line, so
    // no empty line follows it.
    size_t room = kWidth - 2;
    // The prefix must go before `room` grows, or the first step would drop 2 characters that were
    // not written.
    for (; signature.size() > room; signature.remove_prefix(room), room = kWidth) {
        append(field, signature.substr(0, room));
        field.append("\r\n ");
    }
    append(field, signature);
    field.append("\r\n");
}

static bool finishField(bool hasBody, const DataBuffer& digest, const _zvPublicKey& key, int hashId,
                        StringBuffer& field, LogBase& log) {
    StringBuffer signature;
    // The signature stays empty when there is no body or signing fails, but the field still gets
    // its line end. Folding it after the hash was taken does no harm in DKIM: verifyDkim() cuts
    // out the whole value of b=, folds included.
    const bool ok = hasBody && signCanonicalized(digest, key, hashId, signature, log);
    log.LogDataSb("signature", signature);
    foldSig(textOf(signature), field);
    return ok && !field.isIncomplete();
}

bool ZelvaneDkim::addDkimSig(const DataBuffer& bytes, const Settings& settings, const _zvPublicKey& key,
                             StringBuffer& field, LogBase& log) {
    logSettings(settings, log);
    log.LogDataUint32("maxBodyLen", settings.bodyLimit);
    if (!namesKey(settings,
                  "The DkimDomain is empty.  Make sure to set the DkimDomain property (not the DomainKeyDomain "
                  "property)",
                  "The DkimSelector is empty.", log))
        return false;
    const DkimMessage message(bytes);
    const Canon canon = settings.canon.equals("simple") ? Canon::Simple : Canon::Relaxed;
    const int hashId = hashIdOf(settings.algorithm, log);
    if (!hashId) return false;

    Text body;
    StringBuffer bodyHash;
    uint64_t length = 0;
    // A failure here doesn't return at once: the field is still built, with an empty bh=, and
    // finishField() then answers false.
    const bool hasBody = message.getBody(body, log);
    if (hasBody) {
        length = dkim::computeBodyHash(body, canon, hashId, settings.bodyLimit ? settings.bodyLimit : dkim::kWholeBody,
                                       bodyHash);
    } else {
        log.LogError("Failed to compute body hash.");
    }

    StringBuffer names(settings.headers);
    // These are copies, so `names` may grow afterwards. "From" in any case counts as listed;
    // "to:subject" becomes "to:subject:from". A verifier refuses a signature that leaves it out.
    const std::vector<std::string> listed = DkimMessage::namesIn(textOf(names));
    if (std::find(listed.begin(), listed.end(), "from") == listed.end())
        names.append(names.getSize() ? ":from" : "from");

    field.setString("DKIM-Signature: v=1; a=");
    field.append3(algorithmName(hashId), canon == Canon::Simple ? "; c=simple/simple" : "; c=relaxed/relaxed",
                  "; q=dns/txt");
    appendSignerAndNames(settings, textOf(names), field);
    field.append(";\r\n ");
    if (settings.bodyLimit) {
        field.append("l=");
        // Writes the count that was hashed, not the setting. A limit of 100 on a body of 50
        // canonical bytes gives l=50; with l=100, bodyHashFits() would find the body too short.
        field.appendInt64(static_cast<long long>(length));
        field.append("; ");
    }
    field.append3("bh=", bodyHash.getString(), ";\r\n b=");
    log.LogDataSb("dkimHeader", field);

    DataBuffer digest;
    // The field ends in "b=" here, just as verifyDkim() restores it. No field of the message is
    // excluded, since the new one isn't in it yet.
    dkim::computeDkimMessageHash(message, canon, hashId, textOf(names), textOf(field), nullptr, digest, log);
    return finishField(hasBody, digest, key, hashId, field, log);
}

bool ZelvaneDkim::addDomainKeySig(const DataBuffer& bytes, const Settings& settings, const _zvPublicKey& key,
                                  StringBuffer& field, LogBase& log) {
    logSettings(settings, log);
    if (!namesKey(settings,
                  "The DomainKeyDomain is empty.  Make sure to set the DomainKeyDomain property (not the DkimDomain "
                  "property)",
                  "The DomainKeySelector is empty.", log))
        return false;
    const DkimMessage message(bytes);
    const Canon canon = settings.canon.equals("simple") ? Canon::Simple : Canon::NoFws;
    const int hashId = hashIdOf(settings.algorithm, log);
    if (!hashId) return false;
    StringBuffer names;
    // The h= tag lists the fields as they will be hashed, from top to bottom and with repeats,
    // rather than as the setting orders them. Names that the message lacks drop out.
    dkim::getDomainKeysHdrFieldOrder(message, textOf(settings.headers), names);
    log.LogDataSb("OrderedHeaders", names);

    field.setString("DomainKey-Signature: q=dns; a=");
    field.append2(algorithmName(hashId), canon == Canon::Simple ? "; c=simple" : "; c=nofws");
    appendSignerAndNames(settings, textOf(names), field);
    field.append(";\r\n b=");
    log.LogDataSb("domainKeyHeader", field);

    Text body;
    DataBuffer digest;
    const bool hasBody = message.getBody(body, log);
    // Starts at field 0 because the new field is meant to go on top: verifying hashes what stands
    // below the signature. The field itself is not hashed, unlike in DKIM.
    dkim::computeDomainKeyMessageHash(message, 0, body, canon, hashId, textOf(names), digest);
    log.LogDataHexDb("messageHash", digest);
    return finishField(hasBody, digest, key, hashId, field, log);
}
