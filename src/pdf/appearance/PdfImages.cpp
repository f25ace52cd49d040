#include "pdf/appearance/PdfImages.h"

#include "core/log/LogContextExitor.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "pdf/syntax/PdfSyntax.h"
#include "xml/xmp/_zvJpeg.h"

bool PdfJpegImage::createJpgImageResource(_zvPdf& doc, const DataBuffer& jpeg, Metadata metadata, LogBase& log) {
    LogContextExitor context(log, "createJpgImageResource");
    if (jpeg.empty()) return failWith(log, "JPEG is empty.");
    PdfText bytes = textOf(jpeg);
    _zvMemoryDataSource source;
    source.initializeMemSource(bytes.data(), sizeOf(bytes));
    DataBuffer stripped;
    LogNull quiet;
    if (metadata == kStripMetadata) {
        if (!_zvJpeg::writeJpegWithoutMetaData(source, stripped, quiet)) return failWith(log, "Unable to parse JPEG.");
        bytes = textOf(stripped);
        source.initializeMemSource(bytes.data(), sizeOf(bytes));
    }
    unsigned int bits = 0, components = 0;
    if (!_zvJpeg::getJpegInfo(source, width, height, bits, components, log) || !width || !height)
        return failWith(log, "Unable to parse JPEG.");
    const char* colours = "/DeviceRGB";
    if (components == 1) colours = "/DeviceGray";
    if (components == 4) colours = "/DeviceCMYK";
    // With this marker, four colours are stored inverted.
    constexpr PdfText kAdobeMarker("\377\356\0\16Adobe", 9);
    const bool isInverted = components == 4 && bytes.find(kAdobeMarker) != PdfText::npos;
    const PdfSyntax entries("/Filter/DCTDecode/Type/XObject/Subtype/Image/Height ", height, "/Width ", width,
                            "/BitsPerComponent ", bits, "/ColorSpace", colours,
                            isInverted ? "/Decode[1 0 1 0 1 0 1 0]" : "");
    if (entries.isComplete()) object = doc.newStreamObject(bytes, _zvPdf::kUncompressed, entries, log);
    return object || pdfParseError(47600, log);
}

bool PdfJpegImage::addJpgToPageResources(_zvPdf& doc, _zvPdfDict& page, StringBuffer& name, LogBase& log) const {
    LogContextExitor context(log, "addJpgToPageResources");
    name.clear();
    if (!object) return pdfParseError(84490, log);
    _zvPdfDict resources, images;
    if (page.hasDictKey("/Resources") && !page.getSubDictionary(doc, "/Resources", resources, log))
        return pdfParseError(47601, log);
    if (resources.hasDictKey("/XObject") && !resources.getSubDictionary(doc, "/XObject", images, log))
        return pdfParseError(47602, log);
    uint32_t number = 0;
    while (images.hasDictKey(PdfSyntax("/Im", number))) ++number;
    return (PdfSyntax("/Im", number).appendTo(name) && images.addOrUpdateRef(name.getString(), object->id()) &&
            resources.addOrUpdateSubDict("/XObject", images, log) &&
            page.addOrUpdateSubDict("/Resources", resources, log)) ||
           pdfParseError(47605, log);
}
