/*
 * Strips private fields from a header, and keeps copies of those that steer sending so that they
 * can replace whatever the header holds later.
 */
#include "mail/common/PrivateFields.h"

#include <iterator>

#include "core/log/LogNull.h"
#include "mime/header/MimeHeader.h"

void removePrivateFields(MimeHeader& header) {
    header.removeHeadersBeginningWith("zvx-");
    header.removeHeadersBeginningWith("zvz-");
}

void SendingFields::removeFrom(MimeHeader& header) {
    for (const char* name : kNames) header.removeMimeField(name, true);
}

SendingFields::SendingFields(const MimeHeader& header) {
    // The index ties a value to its name, so m_values needs a slot for each entry of kNames.
    for (size_t i = 0; i < std::size(kNames); i++) header.getMimeFieldUtf8(kNames[i], m_values[i]);
}

void SendingFields::restoreTo(MimeHeader& header) const {
    LogNull log;
    removeFrom(header);
    for (size_t i = 0; i < std::size(kNames); i++) {
        // A field that was absent or empty when copied stays absent.
        if (m_values[i].getSize()) header.addMimeField(kNames[i], m_values[i].getString(), false, log);
    }
}
