/*
 * Turns down each message without reading its source or touching the outputs and lists, so a
 * caller still has its input whole for handling the message by other means.
 */
#include "pki/system/SystemMessages.h"

namespace SystemMessages {

bool takesVerifying(bool, const LogBase&) { return false; }
bool verifyOpaque(const DataBuffer&, DataBuffer&, ExtPtrArray&, LogBase&) { return false; }
bool verifyDetached(const DataBuffer&, _zvDataSource&, ExtPtrArray&, LogBase&) { return false; }
bool takesEncrypting(const LogBase&) { return false; }
bool encrypt(_zvDataSource&, const ExtPtrArray&, DataBuffer&, LogBase&) { return false; }
bool decrypt(Pkcs7&, const DataBuffer&, SystemCerts&, const Certificate*, DataBuffer&, ExtPtrArray&, LogBase&) {
    return false;
}

}  // namespace SystemMessages
