/*
 * Derives places in a JSON report by extending a copy of the path, so the parent stays usable for
 * further children. Below "a", element("b", 2) gives "a.b[2]".
 */
#include "pki/cms/JsonReport.h"

#include "core/codings/ContentCoding.h"

JsonReport JsonReport::below(const char* name) const {
    JsonReport inner(*this);
    inner.m_path.append2(".", name);
    return inner;
}

JsonReport JsonReport::element(const char* array, int index) const {
    JsonReport inner = below(array);
    inner.m_path.append_d("[%d]", index);
    return inner;
}

JsonReport JsonReport::belowOid(const StringBuffer& oid) const {
    JsonReport inner(*this);
    // The quotes keep an identifier such as 1.2.3 from being split into nested names at its dots.
    inner.m_path.append3(".\"", oid.getString(), "\"");
    return inner;
}

void JsonReport::putUnlessEmpty(const char* name, const StringBuffer& text) const {
    if (text.getSize()) put(name, text.getString());
}

void JsonReport::putBase64(const char* name, const unsigned char* bytes, unsigned int n) const {
    StringBuffer text;
    // A failed encoding leaves the entry out as well.
    if (n && ContentCoding::encodeBase64_noCrLf(bytes, n, text)) put(name, text.getString());
}
