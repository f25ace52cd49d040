#pragma once

#include "pdf/document/_zvPdf.h"

class PdfRevocation;
class PdfSignatures;
class SystemCerts;

// The Document Security Store: the certificates and OCSP replies by which a document's signatures can be judged later.
class _zvPdfDss {
  public:
    // For the signatures that the document has already, all of which must verify: adds their chains, and with
    // `revocation` the replies for those, as updates. newDssObjNum isn't 0 when the catalog has to point there.
    static bool addUpdateDss(_zvPdf& doc, PdfSignatures& signatures, PdfRevocation* revocation, SystemCerts& repository,
                             const _zvPdfDict& catalog, uint32_t& newDssObjNum, LogBase& log);
    static bool getDssJson(_zvPdf& doc, StringBuffer& out, LogBase& log);  // appends
};
