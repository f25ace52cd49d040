/*
 * Loads a PFX file into a Pkcs12. The Reader sorts out the passwords, checks the MAC over the
 * authenticated safe, then walks its ContentInfos, decrypting where needed, and sends each SafeBag
 * to the handler for its OID. The handlers append certificates and keys to the lists of the
 * Pkcs12, and BagAttributeReader fills in their attributes. The order matters: the MAC check also
 * finds out which form of the password the file was written with, and decryption relies on that.
 * Keys meet their certificates at the very end, in populateWithKeys.
 */
#include <algorithm>
#include <climits>
#include <iterator>
#include <memory>

#include "asn1/Asn1.h"
#include "asn1/Der.h"
#include "core/base/ClsRef.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogNull.h"
#include "core/strings/StringPair.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"
#include "pki/cms/JsonReport.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_Data.h"
#include "pki/cms/signer/SignerInfo.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/pkcs/Pkcs12Format.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

using Password = Pkcs7_EncryptedData::Password;

// ---- Bag attributes ----

namespace {

// Sorts one bag's attributes into the fields of SafeBagAttributes, and logs and reports them on
// the way. It is made anew for each bag, so the numbering of unparsed attributes starts at 0
// again.
class BagAttributeReader {
  public:
    BagAttributeReader(bool ofCertificate, const JsonReport& bag, SafeBagAttributes& out, LogBase& log)
        : m_ofCertificate(ofCertificate), m_report(bag.below("attrs")), m_out(out), m_log(log) {}

    bool read(const BerSlice& bag) {
        LogContextExitor context(m_log, "getSafeBagAttributes");
        // A SafeBag is a sequence of id, value and optional attributes, so the attributes are part
        // 2.
        for (const BerSlice& element : bag.part(2)) {
            if (!element.is(BerSlice::kSequence)) continue;
            const CmsAttribute attribute(element);
            // Something that isn't an attribute ends the reading without failing the bag; what was
            // read up to there stands.
            if (!attribute) break;
            // Of an attribute's set of values, just the first is read here.
            if (!readOne(element, attribute.oid, attribute.values.first())) return false;
        }
        return true;
    }

  private:
    bool readOne(const BerSlice& element, const StringBuffer& oid, const BerSlice& value) {
        // Certificates and keys keep this name in the same field; merely the tag in log and report
        // differs.
        if (oid.equals(SafeBagAttributes::kFriendlyNameOid))
            return readName(value, m_ofCertificate ? "friendlyName" : "keyContainerName", m_out.friendlyName);
        if (oid.equals(SafeBagAttributes::kStorageProviderOid))
            return readName(value, "msStorageProvider", m_out.storageProvider);
        DataBuffer octets;
        // When the value isn't an octet string, octets stays empty, and the steps below then log
        // and store nothing from it.
        const bool isOctets = value.tag() == Asn1::kOctetString && value.getOctets(octets);
        if (oid.equals(SafeBagAttributes::kLocalKeyIdOid)) {
            tell("localKeyId", octets, "decimal");
            return m_out.localKeyId.append(octets);
        }
        // This one is reported but not stored in m_out.
        if (oid.equals("1.3.6.1.4.1.311.17.3.98")) {
            tell("authRootSha256Hash", octets, "base64");
            return true;
        }
        // An unknown attribute is reported by its OID as unparsedOid[0], unparsedOid[1] and so on,
        // while enhanced key usage is decoded for the report. Both then go on to keepAsXml.
        if (!oid.equals(SafeBagAttributes::kEnhancedKeyUsageOid)) {
            m_log.LogDataSb("safeBagOid", oid);
            StringBuffer name;
            name.append_d("unparsedOid[%d]", m_numUnparsed++);
            m_report.put(name.getString(), oid.getString());
        } else if (isOctets) {
            tellUsages(octets);
        }
        return keepAsXml(element);
    }

    bool readName(const BerSlice& value, const char* tag, StringBuffer& name) {
        // A name of another string type is passed over without an error, but a BMPString that
        // can't be decoded fails the bag.
        if (!value.is(Asn1::kBmpString)) return true;
        if (!value.getText(name)) return false;
        m_log.LogDataSb(tag, name);
        m_report.put(tag, name.getString());
        return true;
    }

    void tell(const char* tag, const DataBuffer& octets, const char* encoding) {
        constexpr unsigned int kLongestTold = 1024;  // decimal digits take quadratic time
        StringBuffer text;
        // The limit concerns log and report alone: a local key id of 1025 bytes isn't shown, yet
        // readOne stores it whole.
        if (octets.empty() || octets.getSize() > kLongestTold || !octets.encodeDB(encoding, text)) return;
        m_log.LogDataSb(tag, text);
        m_report.put(tag, text.getString());
    }

    void tellUsages(const DataBuffer& der) {
        ExtPtrArray usages;
        usages.m_ownsObjects = true;
        SafeBagAttributes::decodedEnhancedKeyUsage(der, usages, m_log);
        for (int i = 0; i < usages.getSize(); ++i) {
            const auto* usage = static_cast<const StringPair*>(usages.elementAt(i));
            // Both puts address the same index, so OID and usage end up in one element of the
            // array.
            m_report.element("enhKeyUsage", i).put("oid", usage->getKey());
            m_report.element("enhKeyUsage", i).put("usage", usage->getValue());
        }
    }

    bool keepAsXml(const BerSlice& element) {
        DataBuffer der;
        // Borrows the element's bytes without a copy, so der must not outlive the file's data;
        // here it ends with the call.
        der.borrowData(element.data(), element.size());
        StringBuffer xml;
        if (!Der::der_to_xml(der, true, true, xml, nullptr, m_log)) return false;
        if (m_log.m_verboseLogging) m_log.LogDataSb("attrXml", xml);
        // Attributes follow one another in this one string, as whole XML fragments in file order.
        return m_out.otherAttrs.appendString(xml.getString());
    }

    const bool m_ofCertificate;
    const JsonReport m_report;
    SafeBagAttributes& m_out;
    LogBase& m_log;
    int m_numUnparsed = 0;
};

void describeKeyId(const char* tag, const char* member, const char* missing, const BerSlice& id,
                   const JsonReport& report, LogBase& log) {
    StringBuffer hex;
    // No content means that the certificate lacks the extension. That is worth a note in the log,
    // and the member is left out of the report.
    if (!id.appendContentHex(hex)) {
        log.LogInfo(missing);
        return;
    }
    hex.toLowerCase();
    log.LogDataSb(tag, hex);
    report.put(member, hex.getString());
}

// Writes to log and report alone and returns nothing, so a certificate with odd or missing names
// still loads.
void describeCertificate(const ZelvaneX509& cert, const JsonReport& report, LogBase& log) {
    XString commonName, email, subject, serial;
    if (cert.get_SubjectCN(commonName, log)) log.LogDataX("cert_CN", commonName);
    if (cert.get_SubjectE(email, log)) log.LogDataX("cert_E", email);
    if (cert.getDN(ZelvaneX509::kSubject, ZelvaneX509::kLabelled, subject, log)) log.LogDataX("cert_DN", subject);
    cert.get_SerialNumber(serial);
    serial.toLowerCase();
    log.LogDataX("serial", serial);
    // The common name stands for the subject where there is one; otherwise the whole distinguished
    // name does.
    report.put("subject", (commonName.isEmpty() ? subject : commonName).getUtf8());
    report.put("serialNumber", serial.getUtf8());
    if (!log.m_verboseLogging) return;
    describeKeyId("SubjectKeyIdentifier", "subjectKeyId", "No subject key identifier extension found.",
                  cert.extension("2.5.29.14"), report, log);
    describeKeyId("AuthorityKeyIdentifier", "authorityKeyId", "No authority key identifier extension found.",
                  cert.authorityKeyId(), report, log);
}

}  // namespace

// ---- The file ----

class Pkcs12::Reader {
  public:
    Reader(Pkcs12& contents, LogBase& log) : m_contents(contents), m_log(log) {}

    bool loadPkcs12Inner(const BerSlice& pfx, const char* password);
    // The new certificate, which is the contents'; null for what is none.
    Certificate* addCertificate(const BerSlice& der);

  private:
    void takePasswords(const char* password);
    bool takeJsonPasswords(const XString& password);
    bool verifyHmacIntegrity(const BerSlice& macData, const DataBuffer& authSafe);
    bool macMatches(const Pkcs12Mac& mac, const DataBuffer& authSafe, const BerSlice& stored);
    bool processContentInfo(const BerSlice& contentInfo, const JsonReport& report);
    bool processEncryptedData(const BerSlice& encryptedData, const JsonReport& report);
    bool processSafeContents(const DataBuffer& der, const JsonReport& report);
    bool processCertBag(const BerSlice& bag, const JsonReport& report);
    bool processKeyBag(const BerSlice& bag, const JsonReport& report);
    bool processPkcs8ShroudedKeyBag(const BerSlice& bag, const JsonReport& report);
    bool addKey(const DataBuffer& der, const BerSlice& bag, const JsonReport& report);

    Pkcs12& m_contents;
    LogBase& m_log;
    // Checks the MAC, and is the second try for encrypted certificates and other encrypted
    // contents when m_password fails.
    Password m_macPassword{""};
    // Opens shrouded keys, and is the first try for encrypted contents. verifyHmacIntegrity may
    // change its truncation, or turn it from empty to absent.
    Password m_password{""};
    // False for a null password, and for a JSON password without "integrity".
    bool m_checkMac = false;
    // Lets the load go on past a ContentInfo that can't be processed.
    bool m_skipKeys = false;
};

bool Pkcs12::pkcs12FromDb(const DataBuffer& pfx, const char* password, LogBase& log) {
    LogContextExitor context(log, "pkcs12FromDb");
    clearPkcs12();
    const BerSlice root = BerSlice(pfx).as(BerSlice::kSequence);
    if (!root.isWellFormed() || !root.first())
        return failWith(log, "Not PKCS12...", "The data aren't a PFX (PKCS #12), or have been cut off.");
    Reader reader(*this, log);
    // A PFX starts with its version, an INTEGER, whereas a certificate starts with a SEQUENCE, so
    // the first element tells them apart.
    if (root.first().is(BerSlice::kSequence)) {
        log.LogInfo("This is a DER certificate, not PKCS12.");
        return reader.addCertificate(root);
    }
    if (!reader.loadPkcs12Inner(root, password)) {
        clearPkcs12();  // saved again, a part would replace the whole
        return false;
    }
    // Has to wait until the whole file is read, because keys may come before their certificates.
    populateWithKeys(log);
    return true;
}

void Pkcs12::Reader::takePasswords(const char* password) {
    XBurnAfterUsing given;
    given.setFromUtf8(password ? password : "");
    // The suffix has to go first, since a JSON password that carries it wouldn't end in a brace.
    // Example: "secret.NO_TRUNCATE_64" leaves "secret" and turns truncation off below.
    const bool isWhole = removeNoTruncateSuffix(given);
    if (!takeJsonPasswords(given)) {
        // A null password turns the check off, but an empty one is still checked.
        m_checkMac = password;
        m_macPassword.text.copyFromX(given);
        m_password.text.copyFromX(given);
    }
    m_password.truncateLongPassword = !isWhole;
}

// A real password may look like JSON to the lenient reader, so one of the members must be there.
bool Pkcs12::Reader::takeJsonPasswords(const XString& password) {
    StringBuffer text;
    text.setSecureBuf(true);
    text.append(password.getUtf8());
    text.trim2();
    // A cheap test that spares ordinary passwords the JSON parser.
    if (!text.beginsWith("{") || !text.endsWith("}")) return false;
    const ClsRef<ClsJsonObject> json(ClsJsonObject::createNewCls());
    DataBuffer bytes;
    bytes.m_secure = true;
    // A password that isn't JSON is no error, so the attempts leave no trace in the log.
    LogNull silent;
    if (!json || !bytes.append(text) || !json->loadJson(bytes, silent)) return false;
    // Example: {"integrity":"a","privKeys":"b"} checks the MAC with a and opens the keys with b.
    // Without "integrity" the MAC isn't checked.
    m_checkMac = json->sbOfPathUtf8("integrity", m_macPassword.text.getUtf8Sb_rw(), silent);
    const bool hasKeyPassword = json->sbOfPathUtf8("privKeys", m_password.text.getUtf8Sb_rw(), silent);
    m_skipKeys = json->boolOf("skipPrivateKeys", silent);
    removeNoTruncateSuffix(m_macPassword.text);
    // With false, takePasswords treats the whole text as the password and overwrites what was set
    // here.
    return m_checkMac || hasKeyPassword || json->hasMember("skipPrivateKeys", silent);
}

bool Pkcs12::Reader::loadPkcs12Inner(const BerSlice& pfx, const char* password) {
    LogContextExitor context(m_log, "loadPkcs12Inner");
    takePasswords(password);
    BerSlice content;
    Pkcs7_Data authSafe;
    // The parts of a PFX are version, authenticated safe and optional MacData. The safe must be
    // plain Data, so a file that is protected by a signature is refused.
    if (Pkcs7::readContentInfo(pfx.part(1), content, m_log) != Pkcs7::kData || !authSafe.load(content, m_log))
        return failWith(m_log, "Failed to get authenticated safe.");
    // Comes before the safe's content is parsed, and before the first decryption, because it may
    // correct m_password.
    if (m_checkMac && !verifyHmacIntegrity(pfx.part(2), authSafe.m_content))
        return failWith(m_log, "PFX/PKCS12 integrity verification failed.");

    // The octets inside the Data are DER once more: a sequence of ContentInfos.
    const BerSlice contentInfos = BerSlice(authSafe.m_content).as(BerSlice::kSequence);
    if (!contentInfos.isWellFormed()) return failWith(m_log, "Failed to get authenticated safe.");
    if (m_log.m_verboseLogging) m_log.LogDataLong("nContentInfos", contentInfos.numParts());
    const JsonReport report(m_log, "authenticatedSafe");
    int index = 0;
    for (const BerSlice& contentInfo : contentInfos) {
        if (!processContentInfo(contentInfo, report.element("contentInfo", index++))) return false;
    }
    return true;
}

// ---- The MAC ----

bool Pkcs12::Reader::verifyHmacIntegrity(const BerSlice& macData, const DataBuffer& authSafe) {
    // Matches the cut in deriveKey_pfx: 31 characters and their terminator fill 64 bytes and
    // aren't cut, so a retry without truncation makes sense from 32 on.
    constexpr unsigned int kShortestCutPassword = 32;
    LogContextExitor context(m_log, "verifyHmacIntegrity");
    // Some programs write none. Encrypted keys need their password all the same.
    if (!macData) {
        m_log.LogInfo("PFX does not have MacData for integrity verification.");
        return true;
    }
    Pkcs12Mac mac;
    StringBuffer hashOid;
    // The count is optional in a MacData, and 1 when it is left out. One that is there but can't
    // be read is an error.
    uint32_t iterations = 1;
    // The MacData holds a DigestInfo, the salt and the count. In the DigestInfo the algorithm
    // comes first and the stored MAC second.
    const BerSlice stored = macData.first().part(1).as(BerSlice::kOctetString), count = macData.part(2);
    if (!stored || !macData.first().first().first().getOid(hashOid) || !macData.part(1).getOctets(mac.salt) ||
        (count && !count.getUint32(iterations)))
        return failWith(m_log, "Unexpected ASN.1 in the MacData.");
    const int named = _zvHash::oidToHashAlg(hashOid);
    // With a hash OID that isn't known, the default from Pkcs12Mac stays.
    if (named != _zvHash::idNone) mac.hashId = named;
    // Clamped rather than cast: 4294967295 would become -1, but so it is INT_MAX and can be judged
    // as the huge count it is.
    mac.iterations = iterations > INT_MAX ? INT_MAX : static_cast<int>(iterations);
    m_log.LogDataUint32("saltNumBytes", mac.salt.getSize());
    m_log.LogDataHexDb("saltHex", mac.salt);
    m_log.LogDataUint32("numIterations", iterations);
    m_log.LogDataSb("macHashOid", hashOid);

    // The cut form is tried first. Example: a password of 40 characters is tried with 32 of them,
    // and, if that fails, in full.
    m_macPassword.truncateLongPassword = true;
    bool verified = macMatches(mac, authSafe, stored);
    if (!verified && m_macPassword.text.getSizeUtf16() / 2 >= kShortestCutPassword) {
        m_log.LogInfo("Retrying with no long password truncation..");
        m_macPassword.truncateLongPassword = false;
        verified = macMatches(mac, authSafe, stored);
        // The MAC shows that the writer used the whole password, so the contents are decrypted
        // with the whole one too.
        if (verified) m_password.truncateLongPassword = false;
    } else if (!verified && m_macPassword.text.isEmpty()) {
        m_log.LogInfo("Retry with NULL password instead of zero-length password.");
        // Empty and absent passwords derive different keys, and programs differ in which they mean
        // by no password.
        verified = m_macPassword.text.setFromUtf8(kAbsentPassword) && macMatches(mac, authSafe, stored);
        // A separate, non-empty password for the keys has to survive this, hence the test.
        if (verified && m_password.text.isEmpty()) m_password.text.setFromUtf8(kAbsentPassword);
    }
    if (verified) m_log.LogInfo("Password and HMAC verified.");
    if (verified) return true;
    return failWith(m_log, "Failed to verify PFX HMAC with password.",
                    "Failed to verify PFX HMAC with password: it is wrong, or the data was altered.");
}

// What is computed here would be the right MAC for an altered file, so it is never logged.
bool Pkcs12::Reader::macMatches(const Pkcs12Mac& mac, const DataBuffer& authSafe, const BerSlice& stored) {
    DataBuffer computed;
    computed.m_secure = true;
    // Each try is charged for its iterations before the work is done: 2048 count as 1024. The
    // sizes must agree before the comparison, which reads computed.getSize() bytes from both
    // sides.
    return PasswordRounds::take(static_cast<uint64_t>(std::max(mac.iterations, 0)) / 2, m_log) &&
           mac.compute(m_macPassword, authSafe, computed, m_log) && computed.getSize() == stored.contentSize() &&
           equalInConstantTime(computed.getData2(), stored.content(), computed.getSize());
}

// ---- The contents ----

bool Pkcs12::Reader::processContentInfo(const BerSlice& contentInfo, const JsonReport& report) {
    LogContextExitor context(m_log, "ContentInfo");
    BerSlice content;
    const Pkcs7::Type type = Pkcs7::readContentInfo(contentInfo, content, m_log);
    Pkcs7_Data data;
    const char* failure = nullptr;
    // Data that can't be loaded ends up in the last branch, which fails whatever m_skipKeys says.
    if (type == Pkcs7::kData && data.load(content, m_log)) {
        m_log.LogInfo("PKCS7_DATA");
        report.put("type", "Data");
        if (!processSafeContents(data.m_content, report)) failure = "Failed to process PKCS7_DATA";
    } else if (type == Pkcs7::kEncryptedData) {
        m_log.LogInfo("PKCS7_ENCRYPTED_DATA");
        report.put("type", "EncryptedData");
        if (!processEncryptedData(content, report)) failure = "Failed to process PKCS7_ENCRYPTED_DATA";
    } else if (type == Pkcs7::kEnvelopedData) {
        m_log.LogInfo("PKCS7_ENVELOPED_DATA");
        report.put("type", "EnvelopedData");
        // No decryption is attempted here, as enveloped data is encrypted to a recipient's key and
        // not with a password.
        failure = "Failed to process PKCS7_ENVELOPED_DATA";
    } else {
        m_log.LogError("Unanticipated PKCS7 type.");
        m_log.LogDataLong("Pkcs7_type", type);
        return false;
    }
    if (failure) m_log.LogError(failure);
    // With m_skipKeys the failure is logged and the load goes on; what the ContentInfo had added
    // by then stays.
    return !failure || m_skipKeys;
}

// Where the keys have a password of their own, the certificates usually have that of the MAC.
bool Pkcs12::Reader::processEncryptedData(const BerSlice& encryptedData, const JsonReport& report) {
    Pkcs7_EncryptedData data;
    if (!data.load(encryptedData, m_password, m_log)) {
        // A second try makes sense just when the MAC was checked with a password that differs from
        // the first.
        if (!m_checkMac || m_macPassword.text.equalsX(m_password.text)) return false;
        if (!data.load(encryptedData, m_macPassword, m_log)) return false;
    }
    return processSafeContents(data.m_content, report);
}

// A key that can't be read is a failure, since the next save would lose it. Of the other bags only the last counts.
bool Pkcs12::Reader::processSafeContents(const DataBuffer& der, const JsonReport& report) {
    static constexpr struct {
        const char* oid;
        const char* type;
        const char* context;
        bool (Reader::*process)(const BerSlice& bag, const JsonReport& report);  // null: passed over
    } kBags[] = {
        {kKeyBagOid, "keyBag", "KeyBag", &Reader::processKeyBag},
        {kShroudedKeyBagOid, "pkcs8ShroudedKeyBag", "Pkcs8ShroudedKeyBag", &Reader::processPkcs8ShroudedKeyBag},
        {kCertBagOid, "certBag", "CertBag", &Reader::processCertBag},
        {"1.2.840.113549.1.12.10.1.4", "crlBag", "CrlBag", nullptr},
        {"1.2.840.113549.1.12.10.1.5", "secretBag", "SecretBag", nullptr},
        {"1.2.840.113549.1.12.10.1.6", "safeContentsBag", "SaveContentsBag", nullptr},
    };
    LogContextExitor context(m_log, "processSafeContents");
    const BerSlice bags = BerSlice(der).as(BerSlice::kSequence);
    if (!bags.isWellFormed()) return failWith(m_log, "Failed to decode SafeContents DER");
    bool lastWasRead = true, keysWereRead = true;
    int index = 0;
    for (const BerSlice& bag : bags) {
        LogContextExitor bagContext(m_log, "SafeBag");
        const JsonReport place = report.element("safeBag", index++);
        StringBuffer oid;
        // An OID that can't be read stays empty, matches no row, and is treated as unrecognized.
        bag.first().getOid(oid);
        m_log.LogDataSb("SafeBagOid", oid);
        const auto* kind =
            std::find_if(std::begin(kBags), std::end(kBags), [&](auto& row) { return oid.equals(row.oid); });
        if (kind == std::end(kBags)) {
            // Fails the load if no later bag is read successfully. Example: a broken certificate
            // bag followed by a good key bag gives true; the other way round gives false.
            lastWasRead = failWith(m_log, "Unrecognized SafeBag OID");
            continue;
        }
        LogContextExitor kindContext(m_log, kind->context);
        place.put("type", kind->type);
        if (!kind->process) {
            m_log.LogData("warning", "Secret keys, revocation lists and bags within bags are left out.");
            // Leaves lastWasRead as the bag before it set it.
            continue;
        }
        lastWasRead = (this->*kind->process)(bag, place);
        if (lastWasRead) continue;
        StringBuffer message;
        message.append_s("Failed to process %s.", kind->context);
        m_log.LogError(message.getString());
        // Of the kinds with a handler, those that aren't certificates are the two key bags. This
        // flag isn't set back, so a good bag after a broken key doesn't hide it.
        if (!oid.equals(kCertBagOid)) keysWereRead = false;
    }
    return lastWasRead && keysWereRead;
}

// Appends without looking for duplicates, so a certificate that is in the file twice is in the
// list twice.
Certificate* Pkcs12::Reader::addCertificate(const BerSlice& der) {
    if (!der) return nullptr;
    const auto cert = ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.data(), der.size(), nullptr, m_log));
    if (!cert || !CertificateHolder::appendNewCertHolder(cert.get(), m_contents.m_certs, m_log)) return nullptr;
    return cert.get();  // lent by the list
}

bool Pkcs12::Reader::processCertBag(const BerSlice& bag, const JsonReport& report) {
    DataBuffer der;
    // Steps through the bag's explicit tag to the CertBag, then through that one's explicit tag to
    // the octet string with the certificate.
    if (!bag.part(1).first().part(1).first().getOctets(der)) return false;
    Certificate* cert = addCertificate(BerSlice(der));
    if (!cert) return false;
    describeCertificate(cert->x509(), report, m_log);
    // The certificate is in the list by now, so attributes that can't be read make the bag fail
    // without taking it out again.
    return BagAttributeReader(true, report, cert->m_bagAttrs, m_log).read(bag);
}

bool Pkcs12::Reader::processKeyBag(const BerSlice& bag, const JsonReport& report) {
    DataBuffer der;
    der.m_secure = true;
    // A KeyBag holds the private key unencrypted, so the copy goes into a secure buffer and just
    // its size is logged.
    if (!bag.part(1).first().appendTo(der)) return failWith(m_log, "Failed to get unencrypted data from KeyBag");
    m_log.LogDataUint32("numPkcs8Bytes", der.getSize());
    return addKey(der, bag, report);
}

bool Pkcs12::Reader::processPkcs8ShroudedKeyBag(const BerSlice& bag, const JsonReport& report) {
    const BerSlice info = bag.part(1).first();
    if (!info.first().is(BerSlice::kSequence))
        return failWith(m_log, "Failed to navigate to AlgorithmIdentifier in Pkcs8ShroudedKeyBag.");
    DataBuffer der;
    Pkcs7_EncryptedData::Protection protection;
    // A wrong password can decrypt to garbage without an error, so addKey, which must find a
    // private key in the result, is part of the test.
    const bool added =
        Pkcs7_EncryptedData::passwordDecryptData(info, m_password, der, protection, m_log) && addKey(der, bag, report);

    // It is written again as it was protected.
    const bool isPbes2 = protection.oid.equals(kPbes2Oid);
    // With several shrouded keys the last one decides. Triple DES is stored under its name, as in
    // the default, and other schemes by their OID.
    if (isPbes2)
        m_contents.m_algorithmId.setString("pbes2");
    else if (protection.oid.equals(kPkcs12TripleDesOid))
        m_contents.m_algorithmId.setString(kDefaultAlgorithmId);
    else if (protection.oid.getSize())
        m_contents.m_algorithmId.setString(protection.oid);
    // The names of cipher and PRF are taken over just from a key that was really read.
    if (added && isPbes2) {
        m_contents.m_pbes2CryptAlg.setString(protection.cipherName);
        m_contents.m_pbes2HmacAlg.setString(protection.prfName);
    }
    return added || failWith(m_log, isPbes2 ? "Decrypted DER is invalid. The PFX password is most likely invalid."
                                            : "Decrypted DER is invalid.  The PFX password is likely incorrect..");
}

bool Pkcs12::Reader::addKey(const DataBuffer& der, const BerSlice& bag, const JsonReport& report) {
    std::unique_ptr<UnshroudedKey2> entry(UnshroudedKey2::createNewObject());
    // The loader may accept other kinds of key as well, so this insists on a private one.
    if (!entry || !entry->key.loadAnyDer(der, m_log) || !entry->key.isPrivateKey()) return false;
    SafeBagAttributes* attributes = entry->key.editBagAttrs();
    // The attributes are read before the key is appended, so a failure leaves no half-filled entry
    // in the list.
    if (!attributes || !BagAttributeReader(false, report, *attributes, m_log).read(bag) ||
        !m_contents.m_keys.appendObject(entry.get()))
        return false;
    // The list owns the entry now, so the smart pointer must let go of it.
    entry.release();
    return true;
}
