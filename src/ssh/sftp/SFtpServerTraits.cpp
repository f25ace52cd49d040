#include "ssh/sftp/SFtpServerTraits.h"

#include <initializer_list>

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

static bool isRecentOpenSsh(const StringBuffer& id) {
    constexpr char kPrefix[] = "SSH-2.0-OpenSSH_";
    return id.beginsWith(kPrefix) && StringBuffer(id.pCharAt(sizeof kPrefix - 1)).intValue() >= 6;
}

SFtpServerTraits::SFtpServerTraits(const StringBuffer& id, bool isCoZ, const LogBase& log) {
    constexpr unsigned int kSmallRead = 7279, kLargeRead = 32755, kFewReads = 3;
    const bool treadsLightly = log.hasOption("TreadLightly");
    const bool isWsFtp = id.beginsWith("SSH-2.0-WS_FTP-SSH_8") || id.beginsWith("SSH-2.0-WS_FTP-SSH_7");
    const bool isGlobalScape = id.beginsWith("SSH-2.0-1.8") && id.containsSubstring("GlobalSCAPE");
    const bool isRecent = isRecentOpenSsh(id) || id.beginsWith("SSH-2.0-dropbear");

    const bool mustMeetEnd =
        treadsLightly || isGlobalScape || id.beginsWith("SSH-2.0-Clever_Internet") || id.equals("SSH-2.0-Server");
    const bool isFragile = mustMeetEnd || isCoZ || isWsFtp;
    if (isCoZ || (isRecent && !isFragile))
        readSize = kLargeRead;
    else if (isGlobalScape || isWsFtp || id.beginsWith("SSH-2.0-OpenSSH_5."))
        readSize = kSmallRead;
    if (isFragile)
        firstReads = mostReads = kFewReads;
    else if (isRecent)
        mostReads = kMostInFlight;
    readsFilesToEnd = mustMeetEnd || isCoZ || id.containsSubstring("SSH-2.0-1.82_sshlib GlobalSCAPE");
    for (const char* name : {"SSH-2.0-SSHD", "SSHD-CORE-1", "Cleo VLProxy", "Clever_Internet_Suite"})
        readsFilesToEnd |= id.containsSubstringNoCase(name);
    tellsNoAttrs = isCoZ || isWsFtp || id.beginsWith("SSH-2.0-APACHE-SSHD-2.7");

    wantsFewWrites = id.containsSubstring("SSH-2.0-CrushFTPSSHD") || log.hasOption("SftpUploadProfile4");
    wantsSingleWrites =
        treadsLightly || id.containsSubstring("xlightftpd") || id.containsSubstring("8.1.0.0_openssh Globalscape");
    wantsReadAccess = id.containsSubstring("Devart");
}
