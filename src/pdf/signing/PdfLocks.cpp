/*
 * Goes through the transform parameters of the certification signature under the catalog's /Perms,
 * then through those of each signature found, and stops at the first that bars the field. Entries
 * may be direct or references, since each is resolved before it is compared.
 */
#include "pdf/signing/PdfLocks.h"

#include "pdf/syntax/PdfStrings.h"

namespace {

class Locks {
  public:
    Locks(const StringBuffer& field, _zvPdf& doc, LogBase& log) : m_field(field), m_doc(doc), m_log(log) {}

    // Of a signature dictionary, which may have none.
    bool allow(PdfText signature) {
        PdfElements references(valueOf(signature, "/Reference"));
        for (PdfText token; references.next(token);) {
            const PdfText reference = m_doc.resolve(token, m_quiet), method = valueOf(reference, "/TransformMethod"),
                          parameters = valueOf(reference, "/TransformParams");
            if ((method == "/DocMDP" || method == "/FieldMDP") && forbidsChanges(parameters))
                return failWith(m_log, "This PDF is certified for no changes, so that it can't be signed any more.");
            if (method == "/FieldMDP" && locksField(parameters)) {
                m_log.LogError("An earlier signature has locked this field, and would break.");
                m_log.LogDataSb("field", m_field);
                return false;
            }
        }
        return true;
    }

    PdfText valueOf(PdfText dictionary, PdfText key) {
        return m_doc.resolve(PdfElements::findValue(dictionary, key), m_quiet);
    }

  private:
    bool forbidsChanges(PdfText parameters) {
        constexpr int kNoChanges = 1;
        return PdfScanner::integerOf(valueOf(parameters, "/P")) == kNoChanges;
    }
    // /Include locks the fields it names, /Exclude all others. Under /Exclude with the name a, the
    // field a.b stays free and c.d is locked.
    bool locksField(PdfText parameters) {
        const PdfText action = valueOf(parameters, "/Action");
        return action == "/All" || (action == "/Include" && isNamed(valueOf(parameters, "/Fields"))) ||
               (action == "/Exclude" && !isNamed(valueOf(parameters, "/Fields")));
    }
    // Who names a field means those below it, too.
    bool isNamed(PdfText names) {
        // A name that can't be decoded is passed over, so under /Exclude it frees no field.
        PdfElements elements(names);
        for (PdfText token; elements.next(token);) {
            DataBuffer bytes;
            StringBuffer name;
            if (!unescapePdfString(m_doc.resolve(token, m_quiet), bytes, m_quiet) ||
                !decodePdfTextString(textOf(bytes), name))
                continue;
            if (m_field.equals(name)) return true;
            // The dot keeps apart names that merely begin alike: a covers a.b, but not ab.
            name.appendChar('.');
            if (m_field.beginsWith(name.getString())) return true;
        }
        return false;
    }

    const StringBuffer& m_field;
    _zvPdf& m_doc;
    LogBase& m_log;
    // For look-ups of entries that may well be absent. The reason for a refusal goes to m_log.
    LogNull m_quiet;
};

}  // namespace

bool allowSignatureIn(const StringBuffer& field, _zvPdf& doc, PdfSignatures& signatures, LogBase& log) {
    Locks locks(field, doc, log);
    const PdfObject catalog = doc.getTrailerIndirectObject("/Root", log);
    if (!catalog || !locks.allow(locks.valueOf(locks.valueOf(catalog->token(), "/Perms"), "/DocMDP"))) return false;
    // findSignatures must have run before, as nothing here starts it. A signature that can't be
    // fetched is passed over.
    for (int i = 0; i < signatures.numSignatures(); ++i) {
        const PdfObject signature = signatures.getSignatureObject(i, log);
        if (signature && !locks.allow(signature->token())) return false;
    }
    return true;
}
