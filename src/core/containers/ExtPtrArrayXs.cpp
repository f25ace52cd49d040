/*
 * Looks for a UTF-8 text by comparing the elements one after the other; null elements are skipped,
 * and a null text is never found.
 */
#include "core/containers/ExtPtrArrayXs.h"

#include "core/strings/XString.h"

bool ExtPtrArrayXs::containsString(const char* utf8, bool noCase) const {
    if (!utf8) return false;
    for (int i = 0; i < m_count; ++i) {
        const auto* element = static_cast<const XString*>(elementAt(i));
        if (element && (noCase ? element->equalsIgnoreCaseUtf8(utf8) : element->equalsUtf8(utf8))) return true;
    }
    return false;
}
