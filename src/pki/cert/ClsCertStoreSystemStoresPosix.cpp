// The stores of Windows, as other systems answer.

#include "core/base/MethodCall.h"
#include "pki/cert/ClsCertStore.h"

// Takes the public method's name because the call is opened here and not in the method itself; the
// result is what failWith returns once the message has gone to m_log.
bool ClsCertStore::refuse(const char* method) {
    MethodCall call(*this, method);
    return failWith(m_log, "Method not available on non-Windows systems.");
}

bool ClsCertStore::AddCertificate(ClsCert&) { return refuse("AddCertificate"); }
bool ClsCertStore::RemoveCertificate(ClsCert&) { return refuse("RemoveCertificate"); }
bool ClsCertStore::OpenSmartcard(const XString&) { return refuse("OpenSmartcard"); }

void ClsCertStore::dotNetDispose() {}
// Null, and 0 for the counts, tell a caller the same as a store with nothing in it; no message is
// logged.
ClsCert* ClsCertStore::findInWindowsStore(WindowsSearch, const XString&, LogBase&, const char*) { return nullptr; }
int ClsCertStore::countInWindowsStore() const { return 0; }
ClsCert* ClsCertStore::getFromWindowsStore(int, LogBase&) { return nullptr; }
int ClsCertStore::get_NumEmailCerts() { return 0; }
ClsCert* ClsCertStore::GetEmailCert(int) { return nullptr; }

// Unlike the methods that go through refuse, these open no call and write nothing to the log, so
// false is the only sign of failure that a caller gets.
bool ClsCertStore::CreateFileStore(const XString&) { return false; }
bool ClsCertStore::CreateMemoryStore() { return false; }
bool ClsCertStore::CreateRegistryStore(const XString&, const XString&) { return false; }
bool ClsCertStore::OpenCurrentUserStore(bool) { return false; }
bool ClsCertStore::OpenFileStore(const XString&, bool) { return false; }
bool ClsCertStore::OpenLocalSystemStore(bool) { return false; }
bool ClsCertStore::OpenOutlookStore(bool) { return false; }
bool ClsCertStore::OpenRegistryStore(const XString&, const XString&, bool) { return false; }
bool ClsCertStore::OpenWindowsStore(const XString&, const XString&, bool) { return false; }
bool ClsCertStore::OpenZelvaneStore(bool) { return false; }
