/*
 * Hands the octets of a slice to Der as a DataBuffer and gets XML back, for a caller or for a log.
 */
#include "asn1/BerSliceXml.h"

#include "asn1/BerSlice.h"
#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

bool sliceToXml(const BerSlice& element, StringBuffer& out, LogBase& log) {
    out.clear();
    if (!element) return false;
    DataBuffer der;
    der.borrowData(element.data(), element.size());
    return Der::der_to_xml(der, false, true, out, nullptr, log);
}

void logAsXml(const char* name, const BerSlice& element, LogBase& log) {
    StringBuffer xml;
    LogNull quiet;
    // The log is asked first, to spare the conversion when it discards. Conversion messages go to
    // `quiet`, and a failed conversion logs nothing.
    if (!log.isDiscarding() && sliceToXml(element, xml, quiet)) log.LogDataSb(name, xml);
}
