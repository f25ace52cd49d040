/*
 * Provides the process-wide host table, created on first use, and a substring test that finds
 * nothing for an empty marker.
 */
#include "xmlsig/XmlSigHosts.h"

#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"

XmlSigHosts& XmlSigHosts::table() {
    static XmlSigHosts hosts;
    return hosts;
}

bool mentions(const StringBuffer& text, const char* marker) {
    return *marker && findBytes(text.getString(), text.getSize(), marker, strlen(marker));
}
