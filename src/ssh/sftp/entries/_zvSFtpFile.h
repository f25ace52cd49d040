#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "ssh/sftp/entries/SFtpFileAttr.h"

// One entry of a listing.
struct _zvSFtpFile {
    std::string m_name;  // in UTF-8; what the server has sent, so it may hold anything, also zero bytes
    SFtpFileAttr m_attrs;
};

// Decodes the SSH_FXP_NAME replies of one listing.
class SFtpNameReader {
  public:
    SFtpNameReader(int version, int codePage);

    // Patterns are separated by ";". They are tried on the name as it is received, without regard to case.
    void filter(const XString& mustMatch, const XString& mustNotMatch, bool includeDotDirs);
    // Appends the entries that pass. `count` is that of all in the reply.
    bool loadSshFxpName(SshBytes reply, std::vector<_zvSFtpFile>& entries, unsigned int& count, LogBase& log) const;
    std::string toUtf8(SshBytes name) const;

  private:
    bool passes(SshBytes name) const;

    const int m_version, m_codePage;
    ExtPtrArraySb m_mustMatch, m_mustNotMatch;
    bool m_includeDotDirs = true;
};
