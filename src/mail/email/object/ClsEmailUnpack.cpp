// The one call of the MHT unpacker.
#include "mail/email/object/ClsEmailCall.h"
#include "mail/mht/MhtmlUnpack.h"

// Without `html` it writes the HTML file, with its head and body tags.
bool ClsEmail::unpackMht(const Unpacking& how, DataBuffer* html) {
    MhtmlUnpack unpacker;
    unpacker.unpackDir.setFromSbUtf8(how.unpackDir);
    unpacker.htmlFilename.setFromSbUtf8(how.htmlFilename);
    unpacker.partsDir.setFromSbUtf8(how.partsDir);
    unpacker.htmlPartsDir.setFromSbUtf8(how.htmlPartsDir);
    unpacker.partPrefix.setFromSbUtf8(how.partPrefix);
    unpacker.relPartPaths = m_unpackUseRelPaths;
    unpacker.relPartUrlPaths = how.relPartUrlPaths;
    unpacker.writeHtmlFile = unpacker.keepHeadAndBody = !html;
    StringBuffer mime;
    return getMimeSb3(mime, nullptr, m_log) && unpacker.unpackMhtStrUtf8(mime, html, m_log);
}
