#include "pdf/signing/XmpRefresh.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "pdf/syntax/PdfSyntax.h"

namespace {

PdfText findElementText(const DataBuffer& xmp, const char* name) {
    const PdfText all = textOf(xmp);
    const size_t tagEnd = all.find('>', all.find(PdfSyntax('<', name).text()));
    const size_t end = all.find('<', tagEnd);
    if (end == PdfText::npos || !beginsWith(all.substr(end), PdfSyntax("</", name, '>'))) return {};
    return all.substr(tagEnd + 1, end - tagEnd - 1);
}

bool overwriteIfItFits(DataBuffer& xmp, PdfText old, const StringBuffer& value) {
    if (value.getSize() != old.size()) return false;
    memcpy(xmp.getData2() + (bytesOf(old) - xmp.getData2()), value.getString(), old.size());
    return true;
}

bool refreshDate(DataBuffer& xmp, const char* name, const ZelvaneSysTime& now) {
    constexpr struct { bool withMs, withSeconds; } kForms[] = {{false, true}, {false, false}, {true, true}};
    const PdfText old = findElementText(xmp, name);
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
    PdfText old = findElementText(xmp, "xmpMM:InstanceID");
    if (beginsWith(old, "urn:")) old.remove_prefix(4);
    StringBuffer value("uuid:");
    if (!ZelvaneUuid::appendUuid(value) || overwriteIfItFits(xmp, old, value)) return;
    value.removeCharOccurances('-');
    overwriteIfItFits(xmp, old, value);
}

}  // namespace

void refreshMetadata(DataBuffer& xmp, LogBase& log) {
    LogContextExitor context(log, "refreshMetadata");
    ZelvaneSysTime now;
    now.getCurrentLocal();
    if (refreshDate(xmp, "xmp:ModifyDate", now) && refreshDate(xmp, "xmp:MetadataDate", now)) refreshInstanceId(xmp);
}
