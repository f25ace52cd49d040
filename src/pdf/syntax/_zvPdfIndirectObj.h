#pragma once

#include "core/base/RefCountedObject.h"
#include "pdf/syntax/_zvPdfDict.h"

class _zvPdfIndirectObj3;
class PdfObjectStream;

using PdfOwnedObject = PdfRef<_zvPdfIndirectObj3>;

// The data of a stream, decrypted and decoded.
struct PdfStreamData {
    PdfText bytes;  // in the document's image, or in `storage`
    DataBuffer storage;
    bool isWhole = true;  // compressed data that are cut off give what they have
};

// An object of a document, or a value that has been taken out of one. What the document hands out is shared with its
// cache and never changes; who wants to change something makes a copy, and queues that as an update.
class _zvPdfIndirectObj : public RefCountedObject {
  public:
    PdfId id() const { return m_id; }
    const char* getObjectTypeStr() const;
    void logPdfObjectType(const char* name, LogBase& log) const { log.LogData(name, getObjectTypeStr()); }
    bool hasDictionary() const { return m_objType == PdfKind::kDictionary || m_objType == PdfKind::kStream; }

    // Its token, of a stream that of the dictionary, with the strings in the clear. Edits of a dictionary don't show.
    virtual PdfText token() const = 0;
    // The same where it lies in the document's image; empty for an object that has no such place.
    virtual PdfText tokenInFile() const { return {}; }
    // Parsed on first use. Null for other kinds, and for one that is damaged.
    const _zvPdfDict* checkCacheDict(LogBase& log);

    // False for filters that this library doesn't have. `budget` is the most that may come, and is made that much less.
    virtual bool getDecodedStreamData(_zvPdf& doc, uint64_t& budget, PdfStreamData& out, LogBase& log) = 0;
    bool easyGetStreamData(_zvPdf& doc, DataBuffer& out, LogBase& log);  // appends
    // Null unless it is an object stream that can be read. It stays this object's.
    virtual const PdfObjectStream* checkCacheObjectStream(_zvPdf&, LogBase&) { return nullptr; }
    virtual int uncompressedSizeEstimate() const { return 0; }

    // With the same number. Null also for a stream whose data can't be had whole.
    PdfOwnedObject makePdfObjectCopy(_zvPdf& doc, LogBase& log);

    const PdfKind m_objType;

  protected:
    _zvPdfIndirectObj(PdfId id, PdfKind kind) : m_objType(kind), m_id(id) {}

    _zvPdfDict m_dict;

  private:
    const PdfId m_id;
    enum : uint8_t { kUnparsed, kParsed, kDamaged } m_dictState = kUnparsed;
};

// Where an object lies in a document's image.
struct PdfObjectPlace {
    PdfId id;
    PdfText token;
    bool isStream = false;
    PdfText streamData;
    size_t end = 0;  // behind "endobj"
};

// An object that lies in the document's image, and must not outlive that.
class _zvPdfObject2 : public _zvPdfIndirectObj {
  public:
    enum Protection { kAsDocument, kNeverEncrypted };
    static PdfObject create(const _zvPdf& doc, const PdfObjectPlace& place, Protection protection, LogBase& log);
    ~_zvPdfObject2() override;

    PdfText token() const override { return m_decrypted.empty() ? m_stored : textOf(m_decrypted); }
    PdfText tokenInFile() const override { return m_stored; }
    bool getDecodedStreamData(_zvPdf& doc, uint64_t& budget, PdfStreamData& out, LogBase& log) override;
    const PdfObjectStream* checkCacheObjectStream(_zvPdf& doc, LogBase& log) override;
    int uncompressedSizeEstimate() const override { return 1; }

  private:
    explicit _zvPdfObject2(const PdfObjectPlace& place);

    const PdfText m_stored, m_streamData;
    DataBuffer m_decrypted;
    bool m_triedObjectStream = false;
    PdfObjectStream* m_objectStream = nullptr;  // owned
};

// An object with bytes of its own: a copy, a new one, or a member of an object stream. Only these are written.
class _zvPdfIndirectObj3 : public _zvPdfIndirectObj {
  public:
    // Null for an empty token, and when memory is short. A stream's data are encoded by its filter when it is written.
    static PdfOwnedObject create(PdfId id, PdfText token);
    static PdfOwnedObject createStream(PdfId id, PdfText dictionary, PdfText data);

    PdfText token() const override { return textOf(m_token); }
    bool getDecodedStreamData(_zvPdf& doc, uint64_t& budget, PdfStreamData& out, LogBase& log) override;

    // ---- Editing ----
    _zvPdfDict* editDict(LogBase& log) { return checkCacheDict(log) ? &m_dict : nullptr; }
    bool addRefToArray(PdfId element, LogBase& log);
    DataBuffer& streamData() { return m_streamData; }

    // Appends it from its number to "endobj".
    bool writeToDb(_zvPdf& doc, DataBuffer& out, LogBase& log);

    bool m_encryptOnOutput = true;  // when the document is encrypted

  private:
    using _zvPdfIndirectObj::_zvPdfIndirectObj;
    static PdfOwnedObject createOfKind(PdfId id, PdfKind kind, PdfText token);
    bool writeStreamDataToDb(_zvPdf& doc, DataBuffer& out, LogBase& log);

    DataBuffer m_token, m_streamData;
};
