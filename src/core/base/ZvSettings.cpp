/*
 * Holds the process-wide settings with their initial values, and hands the code page calls on to
 * Psdk. The values are constants, so they are in place before any constructor of a global object
 * runs. The code pages have no copy here: reading one asks Psdk each time.
 */
#include "zelvane/ZvSettings.h"

#include "core/platform/Psdk.h"

bool ZvSettings::m_utf8 = false;
bool ZvSettings::m_calledCleanupMemory = false;
bool ZvSettings::m_preferIpv6 = false;
bool ZvSettings::m_verboseSsl = false;
bool ZvSettings::m_verboseMime = false;
bool ZvSettings::m_verboseMimeFields = false;
bool ZvSettings::m_verboseXmlDsigVerify = false;
bool ZvSettings::m_verboseProgress = false;
int ZvSettings::m_defaultNtlmVersion = 2;
bool ZvSettings::m_trustSystemCaRoots = true;
bool ZvSettings::m_autoSearchWinCertStores = true;
bool ZvSettings::m_rejectSelfSignedCerts = false;
// This is 4 * 1024 * 1024, sixteen times the send size of 256 * 1024.
int ZvSettings::m_socketRecvBufSize = 4194304;
int ZvSettings::m_socketSendBufSize = 262144;
bool ZvSettings::m_defaultBulkSendBehavior = false;
bool ZvSettings::m_usePkcsConstructedEncoding = false;
int ZvSettings::m_pkcsConstructedChunkSize = 1000;

ZvSettings::ZvSettings() = default;
ZvSettings::~ZvSettings() = default;

// Answers true without looking at the heap.
bool ZvSettings::validateHeap() { return true; }

int ZvSettings::getAnsiCodePage() { return Psdk::getAnsiCodePage(); }
void ZvSettings::setAnsiCodePage(int codePage) { Psdk::setAnsiCodePage(codePage); }
int ZvSettings::getOemCodePage() { return Psdk::getOemCodePage(); }
void ZvSettings::setOemCodePage(int codePage) { Psdk::setOemCodePage(codePage); }
