#pragma once

#include "pdf/document/_zvPdf.h"

// A JPEG file as an image of a document.
struct PdfJpegImage {
    enum Metadata { kKeepMetadata, kStripMetadata };  // Exif and XMP

    // The object isn't queued.
    bool createJpgImageResource(_zvPdf& doc, const DataBuffer& jpeg, Metadata metadata, LogBase& log);
    // Under the first name "/Im" and a number that is free.
    bool addJpgToPageResources(_zvPdf& doc, _zvPdfDict& page, StringBuffer& name, LogBase& log) const;

    PdfOwnedObject object;
    uint32_t width = 0, height = 0;
};
