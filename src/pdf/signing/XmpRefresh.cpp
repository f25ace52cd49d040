/*
 * Patches the dates and the instance identifier of an XMP packet in place. No XML is parsed: a
 * value is found by searching for its name, and it is overwritten only by a text of exactly the
 * same number of bytes, so that nothing in the packet moves. The identifier is replaced only after
 * both dates were written or found to be missing.
 */
#include "pdf/signing/XmpRefresh.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "pdf/syntax/PdfSyntax.h"

namespace {

// An element's, or an attribute's. What begins with "xmp" began with "xap" once.
PdfText findValue(const DataBuffer& xmp, PdfText name) {
    const PdfText all = textOf(xmp);
    size_t at = all.find(name);
    if (at == PdfText::npos) at = all.find(PdfSyntax("xap", name.substr(3)));
    const size_t nameEnd = at + name.size();
    if (at == PdfText::npos || nameEnd + 1 >= all.size()) return {};
    const bool isAttribute = all[nameEnd] == '=';
    // In name="value" the value begins two characters behind the name and ends at the same kind of
    // quote; an element's runs from the next '>' to the next '<'.
    const size_t begin = isAttribute ? nameEnd + 2 : all.find('>', nameEnd) + 1;
    const size_t end = all.find(isAttribute ? all[nameEnd + 1] : '<', begin);
    return end == PdfText::npos ? PdfText() : all.substr(begin, end - begin);
}

bool overwriteIfItFits(DataBuffer& xmp, PdfText old, const StringBuffer& value) {
    if (value.getSize() != old.size()) return false;
    memcpy(xmp.getData2() + (bytesOf(old) - xmp.getData2()), value.getString(), old.size());
    return true;
}

bool refreshDate(DataBuffer& xmp, const char* name, const ZelvaneSysTime& now) {
    constexpr struct { bool withMs, withSeconds; } kForms[] = {{false, true}, {false, false}, {true, true}};
    const PdfText old = findValue(xmp, name);
    // The first form that comes out as long as the old value is the one to write.
    for (const auto& form : kForms) {
        ZelvaneSysTime time;
        time.copyFrom(now);
        StringBuffer value;
        _zvDateParser::SysTimeToRfc3339(time, old.find('Z') == PdfText::npos, form.withMs, value, form.withSeconds);
        if (old.empty() || overwriteIfItFits(xmp, old, value)) return true;
    }
    return false;
}

void refreshInstanceId(DataBuffer& xmp) {
    PdfText old = findValue(xmp, "xmpMM:InstanceID");
    if (beginsWith(old, "urn:")) old.remove_prefix(4);
    StringBuffer value("uuid:");
    if (!ZelvaneUuid::appendUuid(value) || overwriteIfItFits(xmp, old, value)) return;
    // With hyphens a UUID has 36 characters, without them 32. An identifier of another length
    // stays.
    value.removeCharOccurances('-');
    overwriteIfItFits(xmp, old, value);
}

}  // namespace

bool refreshMetadata(DataBuffer& xmp, const ZelvaneSysTime& now, LogBase& log) {
    LogContextExitor context(log, "refreshMetadata");
    if (refreshDate(xmp, "xmp:ModifyDate", now) && refreshDate(xmp, "xmp:MetadataDate", now)) refreshInstanceId(xmp);
    return !findValue(xmp, "xmp:ModifyDate").empty();
}
