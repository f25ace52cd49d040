#pragma once

#include "pdf/signing/PdfSignatures.h"

// Whether the signatures that a document has, and its certification, allow another one in a field: one that they have
// locked would break them. The name is the full one, and a new field counts as one of the others. Otherwise the log has
// the reason.
bool allowSignatureIn(const StringBuffer& field, _zvPdf& doc, PdfSignatures& signatures, LogBase& log);
