#include "mail/common/PrivateFields.h"

#include <iterator>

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

void SendingFields::removeFrom(MimeHeader& header) {
    for (const char* name : kNames) header.removeMimeField(name, true);
}

SendingFields::SendingFields(const MimeHeader& header) {
    for (size_t i = 0; i < std::size(kNames); i++) header.getMimeFieldUtf8(kNames[i], m_values[i]);
}

void SendingFields::restoreTo(MimeHeader& header) const {
    LogNull log;
    removeFrom(header);
    for (size_t i = 0; i < std::size(kNames); i++) {
        if (m_values[i].getSize()) header.addMimeField(kNames[i], m_values[i].getString(), false, log);
    }
}
