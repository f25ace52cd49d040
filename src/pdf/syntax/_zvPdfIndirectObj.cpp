/*
 * Implements the two forms of a PDF object: one that points into the document's image and decrypts
 * and decodes on demand, and one that owns its bytes and can be edited and written. Both share a
 * dictionary that is parsed from token() on first use. To change an object, makePdfObjectCopy()
 * turns either form into an owning one with decoded stream data; writeToDb() later encodes,
 * encrypts and frames it. Code that reads m_dict directly relies on checkCacheDict() having
 * succeeded before.
 */
#include "pdf/syntax/_zvPdfIndirectObj.h"

#include <new>

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfFilter.h"
#include "pdf/syntax/PdfObjectStream.h"
#include "pdf/syntax/PdfSyntax.h"

// The names are picked by the numeric value of PdfKind, so their order must follow that of the
// enum.
const char* _zvPdfIndirectObj::getObjectTypeStr() const {
    static constexpr const char* kNames[] = {"nothing",    "boolean", "numeric", "string", "name",     "array",
                                             "dictionary", "stream",  "error",   "null",   "reference"};
    return kNames[static_cast<int>(m_objType)];
}

const _zvPdfDict* _zvPdfIndirectObj::checkCacheDict(LogBase& log) {
    if (!hasDictionary()) return nullptr;
    // The outcome is kept, so a damaged dictionary is not parsed again, though every further call
    // reports it. The state is needed because a failed parse can leave some entries in m_dict.
    if (m_dictState == kUnparsed) m_dictState = m_dict.parsePdfDict(token(), log) ? kParsed : kDamaged;
    return m_dictState == kParsed ? &m_dict : pdfNoResult<const _zvPdfDict*>(11008, log);
}

// Each call starts with the document's full limit. Data that are cut off count as success here, as
// isWhole is not looked at.
bool _zvPdfIndirectObj::easyGetStreamData(_zvPdf& doc, DataBuffer& out, LogBase& log) {
    uint64_t budget = doc.maxDecodedSize();
    PdfStreamData data;
    return getDecodedStreamData(doc, budget, data, log) && appendText(out, data.bytes);
}

PdfOwnedObject _zvPdfIndirectObj::makePdfObjectCopy(_zvPdf& doc, LogBase& log) {
    if (!hasDictionary()) return _zvPdfIndirectObj3::create(m_id, token());
    DataBuffer dictionary;
    // Written from the parsed entries and not taken from token(), which doesn't show edits.
    if (!checkCacheDict(log) || !m_dict.writeToDb(dictionary, log)) return pdfNoResult<PdfOwnedObject>(22443, log);
    if (m_objType == PdfKind::kDictionary) return _zvPdfIndirectObj3::create(m_id, textOf(dictionary));
    uint64_t budget = doc.maxDecodedSize();
    PdfStreamData data;
    // Incomplete data are refused, because the copy may be queued to replace the original.
    if (!getDecodedStreamData(doc, budget, data, log) || !data.isWhole) return pdfNoResult<PdfOwnedObject>(22451, log);
    return _zvPdfIndirectObj3::createStream(m_id, textOf(dictionary), data.bytes);
}

// ---- In the image ----

_zvPdfObject2::_zvPdfObject2(const PdfObjectPlace& place)
    : _zvPdfIndirectObj(place.id, place.isStream ? PdfKind::kStream : PdfScanner::kindOf(place.token)),
      m_stored(place.token),
      m_streamData(place.streamData) {}

// Defined here because the header only declares PdfObjectStream, and its destructor has to be
// known for the delete.
_zvPdfObject2::~_zvPdfObject2() { delete m_objectStream; }

PdfObject _zvPdfObject2::create(const _zvPdf& doc, const PdfObjectPlace& place, Protection protection, LogBase& log) {
    const PdfRef<_zvPdfObject2> object = new (std::nothrow) _zvPdfObject2(place);
    if (!object || protection == kNeverEncrypted || !doc.m_inputEncrypt.m_active) return object;
    DataBuffer& decrypted = object->m_decrypted;
    if (!doc.m_inputEncrypt.decryptStrings(place.id, place.token, decrypted, log)) return {};
    // When decryption changed nothing the second copy is given up. m_decrypted is then empty,
    // which makes token() fall back to the bytes in the image.
    if (textOf(decrypted) == place.token) decrypted.clearWithDeallocate();
    decrypted.minimizeMemoryUsage();
    return object;
}

bool _zvPdfObject2::getDecodedStreamData(_zvPdf& doc, uint64_t& budget, PdfStreamData& out, LogBase& log) {
    LogContextExitor context(log, "decodeStreamData2", log.m_verboseLogging);
    if (m_objType != PdfKind::kStream || !checkCacheDict(log)) return pdfParseError(41904, log);
    const PdfFilter filter(doc, m_dict, log);
    if (filter.isOpaqueStreamData()) return filter.refuse(log);
    // The stored size is charged first and the decoder gets what is left: with a budget of 1000
    // and 300 stored bytes, 700 remain for the output.
    if (m_streamData.size() > budget) return pdfParseError(41936, log);
    budget -= m_streamData.size();

    out.bytes = m_streamData;
    DataBuffer decrypted;
    if (doc.m_inputEncrypt.coversStream(m_dict)) {
        if (!doc.m_inputEncrypt.pdfDecrypt(id(), _zvPdfEncrypt::kStreams, m_streamData, decrypted, log))
            return pdfParseError(filter.isCompressed() ? 41906 : 41905, log);
        out.bytes = textOf(decrypted);
    }
    if (!filter.isCompressed()) {
        // out.bytes may point into `decrypted`, which ends with this call, so its buffer has to
        // pass to the result. For a stream that isn't encrypted it is empty, and out.bytes stays
        // in the image.
        out.storage.takeData(decrypted);
        return true;
    }
    // After a failure out.bytes must not be read, as it may still refer to the local buffer. It is
    // set to the storage once decoding is over, since the storage can move while it grows.
    if (!filter.decode(out.bytes, budget, out.storage, out.isWhole, log)) return false;
    out.bytes = textOf(out.storage);
    return true;
}

// One try: it may lead back here, through a reference to one of its own members.
const PdfObjectStream* _zvPdfObject2::checkCacheObjectStream(_zvPdf& doc, LogBase& log) {
    if (m_triedObjectStream) return m_objectStream;
    // Set before load() runs, so that a nested call gets null and doesn't start a second load.
    // After a failure it stays set, and later calls get null too.
    m_triedObjectStream = true;
    auto* members = new (std::nothrow) PdfObjectStream;
    if (members && members->load(doc, *this, log))
        m_objectStream = members;
    else
        delete members;
    return m_objectStream;
}

// ---- With bytes of its own ----

PdfOwnedObject _zvPdfIndirectObj3::createOfKind(PdfId id, PdfKind kind, PdfText token) {
    // The kind is passed in because a stream's token is just its dictionary, from which the
    // scanner could not tell that it is a stream.
    if (token.empty()) return {};
    const PdfOwnedObject object = new (std::nothrow) _zvPdfIndirectObj3(id, kind);
    if (!object || !object->m_token.ensureBuffer(sizeOf(token)) || !appendText(object->m_token, token)) return {};
    return object;
}

PdfOwnedObject _zvPdfIndirectObj3::create(PdfId id, PdfText token) {
    return createOfKind(id, PdfScanner::kindOf(token), token);
}

PdfOwnedObject _zvPdfIndirectObj3::createStream(PdfId id, PdfText dictionary, PdfText data) {
    const PdfOwnedObject stream = createOfKind(id, PdfKind::kStream, dictionary);
    return stream && appendText(stream->m_streamData, data) ? stream : PdfOwnedObject();
}

// The data are held decoded, so there is nothing to charge to the budget. The result points into
// this object and is good until its data change.
bool _zvPdfIndirectObj3::getDecodedStreamData(_zvPdf&, uint64_t&, PdfStreamData& out, LogBase& log) {
    out.bytes = textOf(m_streamData);
    return m_objType == PdfKind::kStream || pdfParseError(12330, log);
}

bool _zvPdfIndirectObj3::addRefToArray(PdfId element, LogBase& log) {
    if (m_objType != PdfKind::kArray) return pdfParseError(17350, log);
    if (m_token.lastByte() != ']') return pdfParseError(17352, log);
    // Line ends stay: one of them may end a comment.
    do {
        m_token.shorten(1);
    } while (m_token.lastByte() == ' ');
    // "[3 0 R ]" is cut to "[3 0 R" and gets " 12 0 R]" for object 12. "[ ]" is cut to "[", where
    // the size of 1 tells that no blank is needed.
    const PdfSyntax tail(m_token.getSize() > 1 ? " " : "", element, ']');
    return tail.isComplete() && appendText(m_token, tail);
}

// Encoded first and encrypted second, the reverse of the order in which a stream is read. It uses
// m_dict as it is, so the caller must have parsed it.
bool _zvPdfIndirectObj3::writeStreamDataToDb(_zvPdf& doc, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "writeStreamDataToDb3", log.m_verboseLogging);
    const PdfFilter filter(doc, m_dict, log);
    if (!m_encryptOnOutput || !doc.m_inputEncrypt.coversStream(m_dict)) return filter.encode(m_streamData, out, log);
    DataBuffer encoded;
    return filter.encode(m_streamData, encoded, log) &&
           doc.m_inputEncrypt.pdfEncrypt(id(), _zvPdfEncrypt::kStreams, textOf(encoded), out, log);
}

bool _zvPdfIndirectObj3::writeToDb(_zvPdf& doc, DataBuffer& out, LogBase& log) {
    DataBuffer dictionary, data;
    if (hasDictionary() && !checkCacheDict(log)) return pdfParseError(19604, log);
    if (m_objType == PdfKind::kStream) {
        if (!writeStreamDataToDb(doc, data, log)) return pdfParseError(19607, log);
        // The length is that of the encoded and possibly encrypted data, so these have to be ready
        // before the dictionary is written. If this edit fails, m_dict.writeToDb() below reports
        // it.
        m_dict.addOrUpdateKeyValueUint32("/Length", data.getSize());
    }
    if (hasDictionary() && !m_dict.writeToDb(dictionary, log)) return pdfParseError(19606, log);

    const PdfSyntax header(id().objNum, ' ', id().genNum, " obj\n");
    const PdfText value = hasDictionary() ? textOf(dictionary) : token();
    const bool encrypt = m_encryptOnOutput && doc.m_inputEncrypt.m_active;
    if (!header.isComplete() || !appendText(out, header) ||
        !(encrypt ? doc.m_inputEncrypt.encryptStrings(id(), value, out, log) : appendText(out, value)))
        return false;
    // The data bypass encryptStrings(), as writeStreamDataToDb() has already encrypted them where
    // needed. The line end before "endstream" is not counted in /Length.
    if (m_objType == PdfKind::kStream &&
        !(out.appendStr("\nstream\n") && out.append(data) && out.appendStr("\nendstream")))
        return false;
    return out.appendStr("\nendobj\n");
}
