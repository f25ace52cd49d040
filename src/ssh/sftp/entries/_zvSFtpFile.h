#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"
#include "ssh/sftp/entries/SFtpFileAttr.h"

// One entry of a listing.
struct _zvSFtpFile {
    std::string m_name;  // as SshMessage::decodePath gives it, but one with a zero byte as it came
    SFtpFileAttr m_attrs;
};

// Decodes the SSH_FXP_NAME replies of one listing.
class SFtpNameReader {
  public:
    SFtpNameReader(int version, const char* charset);

    // Patterns are separated by ";". They are tried on the name as it is received, without regard to case.
    void filter(const XString& mustMatch, const XString& mustNotMatch, bool includeDotDirs);
    // Appends the entries that pass. `count` is that of all in the reply.
    bool loadSshFxpName(SshBytes reply, std::vector<_zvSFtpFile>& entries, unsigned int& count, LogBase& log) const;

  private:
    bool passes(SshBytes name) const;
    std::string textOf(SshBytes name) const;

    const int m_version;
    const StringBuffer m_charset;
    ExtPtrArraySb m_mustMatch, m_mustNotMatch;
    bool m_includeDotDirs = true;
};
