#pragma once

#include "pdf/document/_zvPdf.h"

class _clsLastSignerCerts;
class ClsJsonObject;
class SystemCerts;

// The signature fields of a document, signed and unsigned, and who has signed. Signatures are counted from 0: first the
// fields at the top of the form, then their descendants. Document time stamps count, too.
class PdfSignatures {
  public:
    struct UnsignedField {
        PdfId field, page;
    };

    explicit PdfSignatures(_zvPdf& doc) : m_doc(doc) {}
    ~PdfSignatures() { clearFoundSignatures(); }

    // ---- Finding. It looks once; after a load, clear first. ----
    bool findSignatures(LogBase& log);
    void clearFoundSignatures();
    int numSignatures() const { return static_cast<int>(m_signed.size()); }
    bool mayBeSigned() const;  // not every signature is in a field
    // The last one of that name, its own or its full one, or for an empty one the first of all. Null, with a sentence
    // in the log, if there is none. Good until the found signatures are cleared.
    const UnsignedField* findUnsigned(const StringBuffer& name, LogBase& log);
    PdfObject getSignatureObject(int index, LogBase& log);  // its dictionary

    // ---- Verifying ----
    // True when the signature covers the file from its start to beyond its own dictionary, but for its own /Contents,
    // and fits a certificate. Updates may follow, and nothing is said about trust. Appends the dictionary as JSON.
    bool verifySignature(int index, StringBuffer& dictionaryJson, SystemCerts& repository, LogBase& log);
    bool hasVerified(int index) const { return m_signed[static_cast<uint32_t>(index)].isGood; }
    bool coversAll(int index) const { return m_signed[static_cast<uint32_t>(index)].coversAll; }  // once verified
    // Null before the first verification, and empty after one that has failed.
    _clsLastSignerCerts* signersOf(int index) const { return m_signed[static_cast<uint32_t>(index)].signers; }

    // ---- Describing ----
    bool getVriKey(int index, StringBuffer& out, LogBase& log);  // its name in a store of validation data
    bool getSignatureDictString(int index, const char* key, StringBuffer& out, LogBase& log);  // a text or a name
    bool getSignaturesJson(StringBuffer& out, LogBase& log);                                   // appends
    bool getUnsignedSigFields(ClsJsonObject& out, LogBase& log);
    bool getFieldName(PdfId field, StringBuffer& utf8, LogBase& log);
    StringBuffer getFullName(PdfId field, LogBase& log);  // with those of the fields that it is in, and dots between

  private:
    struct SignedField {
        PdfId field;
        _clsLastSignerCerts* signers;  // owned
        bool isGood, coversAll;
    };
    struct Candidate;

    bool examineField(const Candidate& candidate, PdfList<Candidate>& waiting, PdfMarks& seen, LogBase& log);
    bool addKids(const _zvPdfDict& parent, const char* key, Candidate kid, PdfList<Candidate>& waiting, PdfMarks& seen,
                 LogBase& log);
    bool isIndex(int index, const char* complaint, LogBase& log) const;

    _zvPdf& m_doc;
    bool m_sigsFound = false;
    PdfList<SignedField> m_signed;
    PdfList<UnsignedField> m_unsigned;
};

// The verification of one signature dictionary. `signers` is filled when it succeeds, and `coversAll` tells whether no
// update follows what was signed.
bool verifyPdfSignature(const _zvPdf& doc, _zvPdfIndirectObj& signature, SystemCerts& repository,
                        _clsLastSignerCerts& signers, bool& coversAll, LogBase& log);
