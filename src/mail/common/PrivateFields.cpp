#include "mail/common/PrivateFields.h"

#include "core/log/LogNull.h"
#include "mime/entity/MimeMessage2.h"

bool removePrivateFields(MimeHeader& header) {
    const int before = header.getNumFields();
    header.removeHeadersBeginningWith("zvx-");
    header.removeHeadersBeginningWith("zvz-");
    return header.getNumFields() != before;
}

// Only the parser itself knows what it will take for such a field: it mends names and line ends, and converts charsets.
void removePrivateFields(StringBuffer& headerText) {
    LogNull log;
    MimeMessage2 entity;
    if (entity.loadMimeComplete(headerText, log, false) && !removePrivateFields(entity.m_header)) return;
    headerText.clear();
    entity.m_header.getMimeHeader(headerText, nullptr, 0, false, log);
    headerText.append("\r\n\r\n");
}
