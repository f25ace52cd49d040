/*
 * Refuses to decrypt with a non-exportable key: it logs the recipients, leaves the output
 * arguments untouched and returns false.
 */
#include "core/log/LogContextExitor.h"
#include "pki/cms/Pkcs7_EnvelopedData.h"

// This system keeps no keys for us.
bool Pkcs7_EnvelopedData::decrypt_nonExportable(SystemCerts&, DataBuffer&, CertificateHolder**, LogBase& log) const {
    LogContextExitor context(log, "decrypt_nonExportable");
    logRecipients(log);
    return failWith(log, "Failed to decrypt with non-exportable private key.");
}
