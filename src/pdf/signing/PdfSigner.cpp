/*
 * Adds a signature to a loaded PDF and writes the result. signPdf edits copies of the catalog, the
 * metadata and /Info, builds a signature dictionary with placeholders, registers these objects as
 * updates, has the document written, and only then computes the CMS over the bytes of the output.
 * m_room ties the steps together: reserveRoom sets it, makeSignatureDictionary writes two zeros
 * for each of its bytes, and fillSignature refuses a CMS that is larger. The trial signature that
 * measures the room and the real one both go through doSigning, so that they are built alike.
 */
#include "pdf/signing/PdfSigner.h"

#include "core/base/_clsOwner.h"
#include "core/text/_zvCharset.h"
#include "core/time/_zvDateParser.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "pdf/appearance/PdfSignatureWidget.h"
#include "pdf/document/PdfWriter.h"
#include "pdf/signing/_zvPdfDss.h"
#include "pdf/signing/ByteRangeSource.h"
#include "pdf/signing/XmpRefresh.h"
#include "pdf/syntax/PdfSyntax.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/Pkcs7.h"
#include "pki/system/SystemKeys.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

bool PdfSigner::signPdf(PdfOutput& out) {
    LogContextExitor context(m_log, "signPdf");
    if (!m_doc.hasKey(m_log)) return false;
    if (m_doc.endsInUpdate()) return failWith(m_log, "The PDF isn't complete: its last update is cut off.");
    const Certificate* signer = CertificateHolder::getNthCert(m_job.signerCerts, 0, m_log);
    if (!signer) return failWith(m_log, "No signing certificates for PDF signature.");
    // The time is taken once. The signature's /M, the /ModDate, the metadata and the build
    // properties all derive from it, and so agree with each other.
    m_signingTime.getCurrentLocal();
    _zvDateParser::generatePdfMDate(m_signingTime, m_signingDate);

    // The updates are gathered within this scope, so it has to last until writeDocument has
    // written them. The order of the next calls matters, too: makeSignatureDictionary needs the
    // room that reserveRoom has found, and its attestation and certification edit the catalog copy
    // that prepareCatalog makes.
    const _zvPdf::UpdateScope scope(m_doc);
    if (!prepareCatalog() || !reserveRoom(*signer) || !makeSignatureDictionary(*signer)) return false;
    const PdfSignatureWidget::Job job{m_doc,      m_job.signatures, m_mayBeSigned,     m_options, m_job.page,
                                      m_job.jpeg, *m_catalogDict,   m_signature->id(), *signer,   m_signingTime};
    PdfSignatureWidget widget(job, m_log);
    if (!widget.addVisualSignature()) return pdfParseError(14644, m_log);
    // The signature is registered only after the widget is made, because the lock of its field may
    // still add a /Reference. The catalog follows for the same reason: the attestation, the
    // certification and the widget all get the copy before it is handed over.
    if (!addReferences(widget.lock()) || !m_doc.addPdfObjectToUpdates(m_signature)) return false;
    if ((m_writesCatalog && !m_doc.addPdfObjectToUpdates(m_catalog)) || !updateInfo()) return false;
    PdfOutput::Position signatureAt;
    return writeDocument(out, signatureAt) && fillSignature(out, signatureAt);
}

// ---- The catalog, and what describes the document ----

bool PdfSigner::prepareCatalog() {
    const PdfObject catalog = m_doc.getTrailerIndirectObject("/Root", m_log);
    if (!catalog) {
        m_log.LogInfo("No /Root");
        return pdfParseError(14641, m_log);
    }
    // The edits go to a copy, which m_catalog owns. m_catalogDict points into it, and the later
    // steps use that pointer without checking it again, so signing can't go on if either is
    // missing.
    m_catalog = catalog->makePdfObjectCopy(m_doc, m_log);
    m_catalogDict = m_catalog ? m_catalog->editDict(m_log) : nullptr;
    if (!m_catalogDict) return pdfParseError(14642, m_log);
    if (!m_options.isOn("noUpdateMetaData") && !signPdf_updateMetadata(*m_catalogDict)) return false;

    m_log.LogDataBool("ltvOcsp", m_job.revocation);
    // Zero after the call means that there is no new store to refer to, and the catalog keeps the
    // /DSS entry that it has, if any. Otherwise it is the object number for the new reference,
    // with generation 0.
    uint32_t newStore = 0;
    if (!_zvPdfDss::addUpdateDss(m_doc, m_job.signatures, m_job.revocation, m_job.repository, *m_catalogDict, newStore,
                                 m_log))
        return failWith(m_log, "Failed to add or update /DSS");
    if (newStore) m_catalogDict->addOrUpdateRef("/DSS", {newStore, 0});
    // When an existing field is filled and no store is new, the catalog may not have to be written
    // at all. raiseVersion doesn't set this flag, so a raised version alone doesn't cause the
    // catalog to be written. A later step that changes m_catalogDict has to set the flag itself,
    // as addAttestation and addCertification do.
    m_writesCatalog = newStore || !m_options.fillsField();
    raiseVersion();
    return true;
}

// Metadata are optional here: if there are none, or they aren't a stream, or can't be copied,
// signing goes on without touching them. Only a failure to register the changed copy stops it.
bool PdfSigner::signPdf_updateMetadata(const _zvPdfDict& catalog) {
    LogContextExitor context(m_log, "signPdf_updateMetadata");
    const PdfObject metadata = catalog.getDictIndirectObjRef(m_doc, "/Metadata", m_log);
    if (!metadata) return true;
    const PdfOwnedObject copy =
        metadata->m_objType == PdfKind::kStream ? metadata->makePdfObjectCopy(m_doc, m_log) : PdfOwnedObject();
    if (!copy) {
        m_log.LogInfo("The Metadata cannot be read whole, and are left as they are.");
        return true;
    }
    // updateInfo reads this result later, so the metadata have to be done before /Info. If it is
    // false, /ModDate is renewed only where /Info has one already, and isn't added.
    m_isDated = refreshMetadata(copy->streamData(), m_signingTime, m_log);
    return m_doc.addPdfObjectToUpdates(copy);
}

// Takes the higher of the version that the writer reports and the one in the catalog. Pairs
// compare the major number first, so 1.7 and 2.0 give 2.0, and 1.7 and 1.4 give 1.7. A /Version
// that doesn't read as a name such as /1.6 is ignored and replaced.
void PdfSigner::raiseVersion() {
    std::pair<uint32_t, uint32_t> version, old;
    PdfWriter::getOutputVersion(m_doc, version.first, version.second);
    PdfScanner name(m_doc.resolve(m_catalogDict->getDictRawData("/Version"), m_log));
    if (name.skip("/") && name.scanDecimalDigits(old.first) && name.skip(".") && name.scanDecimalDigits(old.second))
        version = std::max(version, old);
    m_catalogDict->addOrUpdateKeyValue("/Version", PdfSyntax('/', version.first, '.', version.second));
}

// Copies the caller's own entries into /Info, where they replace those of the same name. Values
// that aren't strings and names that are blank are passed over. The two dates are excluded, so
// that the caller can't overwrite the /ModDate that updateInfo has just set from the signing time.
static void addInfoEntries(ClsJsonObject& entries, _zvPdfDict& info) {
    constexpr int kStringType = 1;
    for (int i = 0; i < entries.get_Size(); ++i) {
        StringBuffer name, value;
        if (entries.TypeAt(i) != kStringType || !entries.nameValueAtUtf8(i, name, value)) continue;
        name.trim2();
        value.trim2();
        if (name.getSize() && !name.equals("ModDate") && !name.equals("CreationDate"))
            info.addOrUpdateKeyValue(PdfSyntax(PdfSyntax::Name{name}), PdfSyntax(PdfSyntax::TextString{value}));
    }
}

bool PdfSigner::updateInfo() {
    // A missing or unsuitable /Info doesn't prevent signing: the problem is logged, and the result
    // is still true. Only a dictionary that can't be copied or registered makes this fail.
    if (m_log.hasOption("NoUpdatePdfInfo")) return true;
    const PdfObject info = m_doc.getTrailerIndirectObject("/Info", m_log);
    if (!info || info->m_objType != PdfKind::kDictionary) {
        m_log.LogError(info ? "/Info is not a dictionary." : "No /Info found in trailer.");
        m_log.goOn();
        return true;
    }
    const PdfOwnedObject copy = info->makePdfObjectCopy(m_doc, m_log);
    _zvPdfDict* dict = copy ? copy->editDict(m_log) : nullptr;
    if (!dict) return pdfParseError(17662, m_log);
    if (m_isDated || dict->hasDictKey("/ModDate"))
        dict->addOrUpdateKeyValue("/ModDate", PdfSyntax('(', m_signingDate, ')'));
    LogNull quiet;
    _clsOwner owner;
    ClsJsonObject* entries = m_options.json().objectOf("info", quiet);
    owner.m_object = entries;
    if (entries) addInfoEntries(*entries, *dict);
    return m_doc.addPdfObjectToUpdates(copy);
}

// ---- Room for the signature ----

// A trial signature would cost a token's user a PIN, or some cards a paid signature.
bool PdfSigner::needsFixedRoom(const Certificate& signer) const {
    // One signer whose key is in hardware is enough to rule out the trial, since a trial signs
    // with all of them. The issuer's name below is checked for the first signer only.
    for (int i = 0; i < m_job.signerCerts.getSize(); ++i) {
        const Certificate* cert = CertificateHolder::getNthCert(m_job.signerCerts, i, m_log);
        if (cert->hasPkcs11Session() || cert->hasScMinidriver() || SystemKeys::isInHardware(*cert, m_log)) return true;
    }
    constexpr char kIdentityCards[] = "Assinatura Digital Qualificada do Cart";  // which aren't always seen as tokens
    XString issuer;
    signer.getIssuerPart("CN", issuer, m_log);
    return m_job.revocation || m_log.hasOption("NoDummySig") || issuer.containsSubstringUtf8(kIdentityCards);
}

// Adds up the sizes of the CRLs and OCSP responses that the CMS is to carry. reserveRoom
// multiplies the sum by the number of signers.
static uint32_t sizeOfRevocationData(const _clsCades& cades) {
    uint32_t size = 0;
    for (const ExtPtrArray* list : {&cades.m_crls, &cades.m_ocspResponses}) {
        for (int i = 0; i < list->getSize(); ++i) size += static_cast<const DataBuffer*>(list->elementAt(i))->getSize();
    }
    return size;
}

// Finds how many bytes the CMS may take, either by a fixed estimate or by signing something small
// and measuring the result. With the estimate, one signer with a time stamp and no revocation data
// gets 14,400 + 12,000 = 26,400 bytes, which are 52,800 hex digits in the file.
bool PdfSigner::reserveRoom(const Certificate& signer) {
    // A token has the authority's chain: three certificates of 4,096 bits make 5,900 bytes. Each signer has one.
    constexpr uint32_t kFixedRoom = 14400, kMargin = 72, kRoomForTimeStamp = 12000;
    const uint32_t roomForTimeStamps =
        m_options.wantsTimestamp() ? kRoomForTimeStamp * static_cast<uint32_t>(m_job.signerCerts.getSize()) : 0;
    if (needsFixedRoom(signer)) {
        m_log.LogInfo("Allocating 14.4K for signature...");
        // Each signer carries all revocation data; the responders' certificates are there once.
        m_room = kFixedRoom + roomForTimeStamps +
                 sizeOfRevocationData(m_job.cades) * static_cast<uint32_t>(m_job.signerCerts.getSize());
        const ExtPtrArrayRc& responders = m_job.cades.m_ocspCerts;
        for (int i = 0; i < responders.getSize(); ++i)
            m_room += static_cast<const ZelvaneX509*>(responders.elementAt(i))->der().getSize();
        return true;
    }
    // Any data will do for the trial: a detached CMS holds a digest of the content and not the
    // content, so its size doesn't depend on the length of the document. The time stamp is left
    // out and its room added below, so that no time stamp is requested just for measuring.
    ByteRangeSource dummy;
    DataBuffer cms;
    LogNull quiet(m_log);
    auto signDummy = [&](LogBase& log) {
        return dummy.add("aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa") && doSigning(dummy, kWithoutTimeStamp, cms, log);
    };
    // After a failure once more, for the log to tell why.
    if ((m_log.m_verboseLogging || !signDummy(quiet)) && !signDummy(m_log))
        return failWith(m_log, "Signing (d) failed.");
    m_log.LogDataUint32("dummySigSize", cms.getSize());
    // The margin allows for small differences between two signatures. A trial of 3,000 bytes
    // without time stamps reserves 3,072.
    m_room = cms.getSize() + kMargin + roomForTimeStamps;
    return true;
}

// ---- The signature dictionary ----

static StringBuffer nameOf(const Certificate& signer, LogBase& log) {
    XString name;
    LogNull quiet;  // most have no address
    if (!signer.getRfc822Name(name, quiet) || name.isEmpty()) {
        log.LogInfo("No RFC822 name, getting CN...");
        signer.getSubjectPart("CN", name, log);
    }
    log.LogDataX("signerCertName", name);
    return name.getUtf8Sb();
}

// Builds the dictionary with placeholders whose length must not change once the document is
// written, because fillSignature overwrites them in place. The longest range text, with three
// numbers of ten digits, takes 36 characters, and the 61 blanks with their brackets leave 63.
bool PdfSigner::makeSignatureDictionary(const Certificate& signer) {
    constexpr unsigned int kRoomForRanges = 61;
    DataBuffer blanks, zeros;
    if (!blanks.appendCharN(' ', kRoomForRanges) || !zeros.appendCharN('0', 2 * m_room)) return false;
    m_signature = m_doc.newPdfDataObject(
        PdfSyntax("<</ByteRange[", textOf(blanks), "]/Contents<", textOf(zeros), ">/Filter/Adobe.PPKLite>>"), m_log);
    if (!m_signature) return pdfParseError(14740, m_log);
    _zvPdfDict* dict = m_signature->editDict(m_log);
    if (!dict) return pdfParseError(62840, m_log);

    auto addText = [&](const char* key, const StringBuffer& text) {
        if (text.getSize()) dict->addOrUpdateKeyValue(key, PdfSyntax(PdfSyntax::TextString{text}));
    };
    addText("/Reason", m_options.text("reason"));
    addText("/Location", m_options.text("location"));
    addText("/ContactInfo", m_options.text("contactInfo"));
    // A time stamp tells the time. But PAdES demands this one, too.
    if (!m_options.wantsTimestamp() || isCades()) addText("/M", m_signingDate);
    addText("/Name", nameOf(signer, m_log));
    dict->addOrUpdateKeyValue("/SubFilter", PdfSyntax(PdfSyntax::Name{subFilter()}));
    dict->addOrUpdateKeyValue("/Type", "/Sig");
    if (!m_options.isOn("noPropBuild")) addBuildProperties(*dict);
    addAttestation();
    if (m_options.isOn("docMDP.add")) return addCertification();
    // This warns only if "docMDP.add" isn't given at all. Someone who sets it to false has made a
    // choice and gets no warning.
    if (m_options.text("docMDP.accessPermissions").getSize() && !m_options.text("docMDP.add").getSize())
        m_log.LogData("warning", "Without \"docMDP.add\" the signature doesn't certify the document.");
    return true;
}

// Only the label: the signature is a detached CMS whatever it says.
StringBuffer PdfSigner::subFilter() const {
    StringBuffer name("adbe.pkcs7.detached");
    // Three spellings are accepted. Each lookup has the name found so far as its default, so the
    // last spelling that is present wins, and without any the name stays adbe.pkcs7.detached.
    for (const char* option : {"SubFilter", "subfilter", "subFilter"}) name = m_options.text(option, name.getString());
    return name;
}

bool PdfSigner::isCades() const {
    const StringBuffer name = subFilter();
    return name.beginsWith("ETSI.CAdES.") || name.beginsWith("/ETSI.CAdES.");
}

void PdfSigner::addBuildProperties(_zvPdfDict& signature) {
    StringBuffer date;
    _zvDateParser::generatePdfPropBuildDate(m_signingTime, date);
    // This is raw PDF syntax, in which #20 stands for a blank within a name.
    signature.addOrUpdateKeyValue(
        "/Prop_Build",
        PdfSyntax("<</App<</Name/Zelvane#20PDF#20Lib/OS[/Linux]/R 95090/REx(9.5.0.90)/TrustedMode true>>",
                  "/Filter<</Date(", date, ")/Name/Adobe.PPKLite/R 131104/V 2>>", "/PubSec<</Date(", date,
                  ")/NonEFontNoWarn true/R 131105>>>>"));
}

void PdfSigner::addAttestation() {
    const StringBuffer text = m_options.text("legalAttestation"),
                       charset = m_options.text("stringCharset", "windows-1252");
    if (!text.getSize()) return;
    DataBuffer bytes;
    // The text is written in the chosen character set if that is known and can hold it, and
    // otherwise as a PDF text string, so that an unsuitable set doesn't lose the attestation.
    const bool fits = _zvCharset::isKnown(charset.getString(), m_log) &&
                      XString(text.getString()).getConverted(charset.getString(), bytes);
    m_catalogDict->addOrUpdateKeyValue(
        "/Legal",
        PdfSyntax("<</Attestation",
                  fits ? PdfSyntax(PdfSyntax::Literal{textOf(bytes)}) : PdfSyntax(PdfSyntax::TextString{text}), ">>"));
    m_writesCatalog = true;
}

// Who certifies a document signs it first. Those who sign after that may have the same options.
bool PdfSigner::addCertification() {
    constexpr int kNoChanges = 1, kFormsAndSignatures = 2, kNotesToo = 3;
    // Existing permissions are kept, and the document gets an ordinary signature. This is checked
    // before the number of signatures, so a document that has both is signed with a warning
    // instead of being refused.
    if (m_catalogDict->hasDictKey("/Perms")) {
        m_log.LogInfo("This PDF already has /Perms. Will not modify or add a DocMDP.");
        m_log.LogData("warning", "This PDF already has /Perms, so that the signature doesn't certify it.");
        return true;
    }
    if (m_job.signatures.numSignatures())
        return failWith(m_log, "This PDF has been signed already, so that it can't be certified any more.");
    int permissions = m_options.integer("docMDP.accessPermissions");
    // Without a setting the number is 0, which becomes 2: filling in forms and signing stay
    // allowed. A 4 or a negative number is refused.
    if (permissions == 0) permissions = kFormsAndSignatures;
    if (permissions < kNoChanges || permissions > kNotesToo)
        return failWith(m_log, "\"docMDP.accessPermissions\" is 1, 2 or 3.");
    m_references.add("<</TransformMethod/DocMDP/TransformParams<</P ", permissions,
                     "/Type/TransformParams/V/1.2>>/Type/SigRef>>");
    // The catalog has to point at the certifying signature, and the signature needs the matching
    // entry in m_references. One without the other doesn't certify the document.
    m_catalogDict->addOrUpdateKeyValue("/Perms", PdfSyntax("<</DocMDP ", m_signature->id(), ">>"));
    m_writesCatalog = true;
    return true;
}

// A field's lock has an effect only when the signature names it, too.
bool PdfSigner::addReferences(const _zvPdfDict& lock) {
    const PdfText action = lock.getDictNameValue("/Action"),
                  fields = m_doc.resolve(lock.getDictRawData("/Fields"), m_log);
    uint32_t permissions;
    if (!action.empty()) {
        m_references.add("<</Data ", m_catalog->id(), "/TransformMethod/FieldMDP/TransformParams<</Action", action);
        if (!fields.empty()) m_references.add("/Fields", fields);
        if (lock.getDictUint32(m_doc, "/P", permissions, m_log)) m_references.add("/P ", permissions);
        m_references.add("/Type/TransformParams/V/1.2>>/Type/SigRef>>");
    }
    return m_references.text().empty() ||
           m_signature->editDict(m_log)->addOrUpdateKeyValue("/Reference", PdfSyntax('[', m_references, ']'));
}

// ---- Writing and signing ----

// PDF/A-1 allows tables only, and these can't list what is in object streams.
_zvPdf::XrefType PdfSigner::xrefType() const {
    const auto fitsTable = [](PdfId, const PdfXrefEntry& entry) { return entry.type != PdfXrefEntry::kCompressed; };
    // The walk through the cross-references fails at a compressed entry, and then a stream is
    // needed. So it is if the file already had a stream beside its table. Otherwise the document
    // keeps the type it came with.
    const bool needsStream = !m_doc.getTrailerEntryRawData("/XRefStm").empty() || !m_doc.xref().forEach(fitsTable);
    return needsStream ? _zvPdf::kXrefStream : m_doc.m_xrefType;
}

bool PdfSigner::writeDocument(PdfOutput& out, PdfOutput::Position& signatureAt) {
    PdfWriter writer(m_doc, out, m_log);
    // Rewriting moves the bytes that an earlier signature covers and would break it, so such a
    // document only has its updates appended. The same way serves as the fallback when the
    // rewriting fails.
    if (m_mayBeSigned || !writer.writeWithConsolidatedXref(xrefType())) {
        if (!m_mayBeSigned) m_log.LogInfo("The PDF cannot be rewritten whole, and gets an incremental update.");
        if (!writer.writeOriginalWithUpdates()) return failWith(m_log, "Failed to write PDF with updates");
    }
    signatureAt = writer.positionOf(*m_signature);
    return true;
}

bool PdfSigner::fillSignature(PdfOutput& out, PdfOutput::Position signatureAt) {
    const PdfText written = textOf(out.newBytes()).substr(signatureAt.inNewBytes);
    // Skips the object's header, such as "12 0 obj", up to the dictionary. If there is no '<', the
    // text is empty, and the check below ends the signing.
    const PdfText dictionary = written.substr(std::min(written.find('<'), written.size()));
    const PdfText ranges = PdfElements::findValue(dictionary, "/ByteRange");
    const PdfText contents = PdfElements::findValue(dictionary, "/Contents");
    // The length must be exactly two digits for each byte of room and the two angle brackets. The
    // copying at the end relies on this to stay within the placeholder.
    if (ranges.empty() || contents.size() != 2 * size_t{m_room} + 2) return pdfParseError(54730, m_log);
    // The views found above are read-only. This turns one into a writable pointer at the same
    // offset of the same buffer, so the buffer must not grow from here on.
    auto writable = [&](PdfText place) {
        return out.newBytes().getData2() + (bytesOf(place) - out.newBytes().getData2());
    };

    // The gap includes the angle brackets of /Contents. If the signature object is at 1,000,
    // /Contents begins 200 bytes later and the room is 3,072, the gap runs from 1,200 to 1,200 +
    // 6,146 = 7,346. In a file of 10,000 bytes this gives [0 1200 7346 2654].
    const auto gapStart =
        static_cast<uint32_t>(signatureAt.inFile + static_cast<size_t>(contents.data() - written.data()));
    const uint32_t gapEnd = gapStart + sizeOf(contents);
    const PdfSyntax rangeText("[0 ", gapStart, ' ', gapEnd, ' ', static_cast<uint32_t>(out.size() - gapEnd), ']');
    if (!rangeText.isComplete()) return pdfParseError(54733, m_log);
    // The ranges lie within the signed bytes, so they have to be in place before the data is
    // gathered below. Blanks fill what the shorter text leaves over, which PDF allows between
    // tokens.
    memset(writable(ranges), ' ', ranges.size());
    memcpy(writable(ranges), rangeText.text().data(), rangeText.text().size());

    ByteRangeSource data;
    auto add = [&](PdfText piece) { return data.add(piece); };
    if (!out.forEachPiece(0, gapStart, add) || !out.forEachPiece(gapEnd, out.size(), add))
        return pdfParseError(54735, m_log);
    DataBuffer cms;
    if (!doSigning(data, kAsOptionsSay, cms, m_log)) return failWith(m_log, "Failed to sign byte ranges.");
    // A larger CMS would run over the end of the placeholder into bytes that are already signed.
    // It can't be given more room now, since that would move those bytes.
    if (cms.getSize() > m_room) {
        m_log.LogError("Did not allocate enough space for the PDF signature.");
        m_log.LogDataUint32("actualSigSize", cms.getSize());
        m_log.LogDataUint32("allocatedSize", m_room);
        m_log.LogInfo("The keyword \"NoDummySig\" in UncommonOptions reserves 14,400 bytes.");
        return false;
    }
    const PdfSyntax digits(PdfSyntax::Hex{textOf(cms), true});
    if (!digits.isComplete()) return pdfParseError(54738, m_log);
    // The digits start behind the '<'. If the CMS is smaller than the room, the zeros of the
    // placeholder remain behind it as padding.
    memcpy(writable(contents) + 1, digits.text().data(), digits.text().size());
    return true;
}

// The options also choose the signed attributes. The caller's object stays as it is.
bool PdfSigner::chooseAttributes(Stamp stamp) {
    LogNull quiet;
    XBurnAfterUsing text;
    DataBuffer bytes;
    bytes.m_secure = true;
    ClsJsonObject copy;
    if (!m_options.json().emitToSb(text.getUtf8Sb_rw(), quiet) || !bytes.append(text.getUtf8Sb()) ||
        !copy.loadJson(bytes, quiet))
        return false;
    // Going backwards keeps the indexes of the entries still to be checked valid after a deletion.
    for (int i = copy.get_Size(); i-- > 0;) {
        XString name;
        if (copy.NameAt(i, name) && !jsonSettings::isAmong(_clsCades::kAttributeNames, name.getUtf8()))
            copy.DeleteAt(i);
    }
    // An attribute that the caller has named keeps its value. Only a missing one is set to 1.
    auto addMissing = [&](const char* name) { return copy.hasMember(name, quiet) || copy.updateInt(name, 1, quiet); };
    if (!addMissing("contentType") || !addMissing("messageDigest")) return false;
    // One that is called a CAdES signature has to name its signer's certificate.
    if (isCades() && !copy.hasMember("signingCertificate", quiet) && !addMissing("signingCertificateV2")) return false;
    // Switches the time stamp off in the copy only, so that the real signature still gets it.
    if (stamp == kWithoutTimeStamp && m_options.wantsTimestamp() &&
        !copy.updateBool("timestampToken.enabled", false, quiet))
        return false;
    text.secureClear();
    if (!copy.emitToSb(text.getUtf8Sb_rw(), quiet)) return false;
    m_job.cades.put_SigningAttributes(text);
    return true;
}

// Signs the data with all signers into a detached CMS. A setting that changes the size of the
// result has to be applied here, for the trial and the real signature alike, or the room that was
// measured won't fit.
bool PdfSigner::doSigning(_zvDataSource& data, Stamp stamp, DataBuffer& cms, LogBase& log) {
    LogContextExitor context(log, "doSigning");
    Pkcs7::Signing how;
    how.detached = true;
    how.hashAlg = CryptDefs::hashAlg_strToInt(m_options.text("hashAlgorithm", "sha256").getString());
    const int scheme = CryptDefs::signingAlg_strToInt(m_options.text("signingAlgorithm").getString());
    // A scheme that isn't recognized as PSS gives PKCS #1 v1.5.
    how.signingAlg = CryptDefs::isPss(scheme) ? CryptDefs::kPss : CryptDefs::kPkcs15;
    how.includeChain = m_options.isOn("embedCertChain", true);
    how.includeRoot = m_options.isOn("includeRootCert", true);
    m_job.cades.m_ltvRevocationAllowed = true;
    return (chooseAttributes(stamp) && Pkcs7::createPkcs7Signature(data, DataBuffer(), how, m_job.cades,
                                                                   m_job.signerCerts, m_job.repository, cms, log)) ||
           failWith(log, "Failed to do PDF signature.");
}
