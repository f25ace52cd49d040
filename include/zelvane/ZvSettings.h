#pragma once

#include "zelvane/ZvExport.h"

// Process-wide options and the two ends of the library's life. An application sets the values before it starts work:
// they have no lock.
class ZV_API ZvSettings {
  public:
    ZvSettings();
    virtual ~ZvSettings();

    // Creates what would otherwise appear on first use; to be called before threads use the library.
    static void initializeMultithreaded();
    // The last call into the library: releases what it keeps for the life of the process. No other thread may be
    // inside the library at that moment. The library can be unloaded once the threads that used it have ended, too.
    // Without this call it stays in memory when it has run a task or looked up a name, as its threads may still run.
    static void cleanupMemory();

    static bool validateHeap();  // always true

    // Code pages of char texts. The ANSI code page follows LANG until it is set.
    static int getAnsiCodePage();
    static void setAnsiCodePage(int codePage);
    static int getOemCodePage();
    static void setOemCodePage(int codePage);

    static bool m_utf8;                 // what char strings hold in objects created from now on: UTF-8, else ANSI
    static bool m_calledCleanupMemory;  // true for good once cleanupMemory has run
    static bool m_preferIpv6;           // the PreferIpv6 of objects created from now on

    // Extra detail in logs.
    static bool m_verboseSsl;       // of objects created from now on
    static bool m_verboseProgress;  // for all at once
    static bool m_verboseMime;      // this one and the next two have no effect
    static bool m_verboseMimeFields;
    static bool m_verboseXmlDsigVerify;

    static int m_defaultNtlmVersion;  // 1 or 2; 2 at first
    // The properties of ZvTrustedRootsU: true and false at first.
    static bool m_trustSystemCaRoots;
    static bool m_rejectSelfSignedCerts;
    // On Windows, a certificate that isn't at hand is looked for in the stores; true at first.
    static bool m_autoSearchWinCertStores;

    // In bytes, for connections of objects created from now on: 4,194,304 and 262,144 at first.
    static int m_socketRecvBufSize;
    static int m_socketSendBufSize;
    static bool m_defaultBulkSendBehavior;  // on Windows, long uploads are paced by what the connection takes

    static bool m_usePkcsConstructedEncoding;  // CMS octet strings in chunks of the size below
    static int m_pkcsConstructedChunkSize;     // in bytes; 1,000 at first
};
