/*
 * Finds the namespace URI for a prefix by going through a fixed table, ignoring case, until the
 * first row that fits.
 */
#include "xml/xmp/XmpNamespaces.h"

#include "core/strings/chars/CStrings.h"

// As the schemas publish them.
static const struct {
    // A prefix may stand in one row only, as a second one would never be reached, and this
    // includes spellings that differ just in case. Several prefixes may share a URI, as xmp and
    // xap do.
    const char* prefix;
    const char* uri;
} kNamespaces[] = {
    {"dc", "http://purl.org/dc/elements/1.1/"},
    {"xmp", "http://ns.adobe.com/xap/1.0/"},
    {"xap", "http://ns.adobe.com/xap/1.0/"},
    {"xmpMM", "http://ns.adobe.com/xap/1.0/mm/"},
    {"xapMM", "http://ns.adobe.com/xap/1.0/mm/"},
    {"xmpRights", "http://ns.adobe.com/xap/1.0/rights/"},
    {"xapRights", "http://ns.adobe.com/xap/1.0/rights/"},
    {"xmpBJ", "http://ns.adobe.com/xap/1.0/bj/"},
    {"xmpTPg", "http://ns.adobe.com/xap/1.0/t/pg/"},
    {"xmpDM", "http://ns.adobe.com/xmp/1.0/DynamicMedia/"},
    {"stRef", "http://ns.adobe.com/xap/1.0/sType/ResourceRef#"},
    {"xmpPLUS", "http://ns.adobe.com/xap/1.0/PLUS/"},
    {"pdf", "http://ns.adobe.com/pdf/1.3/"},
    {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
    {"crs", "http://ns.adobe.com/camera-raw-settings/1.0/"},
    {"tiff", "http://ns.adobe.com/tiff/1.0/"},
    {"exif", "http://ns.adobe.com/exif/1.0/"},
    {"aux", "http://ns.adobe.com/exif/1.0/aux/"},
    {"Iptc4xmpCore", "http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/"},
    {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
};

// "DC" finds the row of "dc". The result points to a string literal, so it stays valid and must
// not be freed.
const char* xmpNamespace(const char* prefix) {
    for (const auto& known : kNamespaces) {
        if (zvStrICmp(known.prefix, prefix) == 0) return known.uri;
    }
    return nullptr;
}
