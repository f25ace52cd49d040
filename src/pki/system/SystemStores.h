#pragma once

class Certificate;
class LogBase;
class StringBuffer;
class SystemCerts;
class WindowsCertStores;
class XString;
class ZelvaneX509;

// The certificate stores of the operating system, where a repository looks for what it lacks. Only Windows has any:
// elsewhere nothing is found, and nothing is logged.
namespace SystemStores {

// ---- The first find goes into the repository, and is lent. Only the stores that the user fills on purpose make it one
// of the application's own. ----
// Either name may be null; the whole one may have its tags or not.
Certificate* addBySerial(const SystemCerts& to, const char* serialHex, const char* issuerCN, const char* issuerDN,
                         LogBase& log);
Certificate* addByKeyId(const SystemCerts& to, const char* base64, LogBase& log);
Certificate* addBySubject(const SystemCerts& to, const char* nameWithoutTags, LogBase& log);
Certificate* addByEmail(const SystemCerts& to, const char* address, LogBase& log);
Certificate* addBySubjectOid(const SystemCerts& to, const XString& oid, const XString& value, LogBase& log);
Certificate* addIssuerOf(const SystemCerts& to, const Certificate& cert, LogBase& log);

// The end of the stores that a repository has opened. Null is ignored.
void release(WindowsCertStores* stores);

// ---- Trust ----
// Fills SysTrustedRoots, once for the process.
void loadRoots();
// When it found none: the file that should have them, and what is wrong with it. False without such a file.
bool appendRootsFault(StringBuffer& out);
// Whether a root with this subject and key is in the stores right now.
bool hasRoot(const ZelvaneX509& x509, LogBase& log);
// Whether the system builds a chain from it to one of its roots.
bool leadsToRoot(const Certificate& cert, LogBase& log);

}  // namespace SystemStores
