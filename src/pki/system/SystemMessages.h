#pragma once

class _zvDataSource;
class Certificate;
class DataBuffer;
class ExtPtrArray;
class LogBase;
class Pkcs7;
class SystemCerts;

// PKCS #7 messages that are left to the operating system. Only Windows takes any: elsewhere every answer is false, and
// nothing is logged. Lists of certificates are lists of holders, and are appended to.
namespace SystemMessages {

// For the keyword "MsLegacyVerify", and for a digest that only the system may know.
bool takesVerifying(bool isGost, const LogBase& log);
// True when there are signers and all of them verify.
bool verifyOpaque(const DataBuffer& message, DataBuffer& content, ExtPtrArray& signers, LogBase& log);
bool verifyDetached(const DataBuffer& signature, _zvDataSource& content, ExtPtrArray& signers, LogBase& log);

// For the keyword "MsLegacyEncrypt". The cipher is the strongest of the first recipient's provider.
bool takesEncrypting(const LogBase& log);
bool encrypt(_zvDataSource& content, const ExtPtrArray& recipients, DataBuffer& out, LogBase& log);

// Opens an envelope, which was read from `der`, with a key that the system doesn't hand out. A certificate that is
// given lends its PIN.
bool decrypt(Pkcs7& envelope, const DataBuffer& der, SystemCerts& repository, const Certificate* given, DataBuffer& out,
             ExtPtrArray& recipients, LogBase& log);

}  // namespace SystemMessages
