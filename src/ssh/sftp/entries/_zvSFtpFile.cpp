#include "ssh/sftp/entries/_zvSFtpFile.h"

#include <algorithm>

#include "core/log/LogBase.h"
#include "core/strings/names/FilePattern.h"
#include "core/strings/XString.h"

SFtpNameReader::SFtpNameReader(int version, const char* charset) : m_version(version), m_charset(charset) {
    m_mustMatch.m_ownsObjects = m_mustNotMatch.m_ownsObjects = true;
}

static void splitPatterns(const XString& text, ExtPtrArraySb& patterns) {
    text.getUtf8Sb().splitAndTrim(patterns, ';', true, true);
    for (int i = patterns.getSize(); i-- > 0;) {
        if (patterns.sbAt(i)->getSize() == 0) delete patterns.removeAt(i);
    }
}

void SFtpNameReader::filter(const XString& mustMatch, const XString& mustNotMatch, bool includeDotDirs) {
    splitPatterns(mustMatch, m_mustMatch);
    splitPatterns(mustNotMatch, m_mustNotMatch);
    m_includeDotDirs = includeDotDirs;
}

bool SFtpNameReader::passes(SshBytes name) const {
    if (!m_includeDotDirs && (name.equals(".") || name.equals(".."))) return false;
    if (m_mustMatch.getSize() == 0 && m_mustNotMatch.getSize() == 0) return true;
    StringBuffer text;
    text.appendN(name.chars(), name.size);
    return (m_mustMatch.getSize() == 0 || matchesAnyFilePattern(text, m_mustMatch)) &&
           !matchesAnyFilePattern(text, m_mustNotMatch);
}

std::string SFtpNameReader::textOf(SshBytes name) const {
    StringBuffer text;
    const bool isName = !memchr(name.data, 0, name.size) && SshMessage::decodePath(name, m_charset.getString(), text);
    return isName ? std::string(text.getString(), text.getSize()) : std::string(name.chars(), name.size);
}

// Null, or what can't be read. Only version 3 has a long name, as "ls -l" shows it.
static const char* readEntry(SshMessage::Reader& fields, int version, SshBytes& name, SshBytes& longName,
                             SFtpFileAttr& attrs, LogBase& log) {
    if (!fields.parseBytes(name)) return "Failed to parse Nth filename in FXP Name message";
    if (version <= 3 && !fields.parseBytes(longName)) return "Failed to parse Nth long filename in FXP Name message.";
    if (!attrs.unpackFileAttr(version, fields, log)) return "Failed to unpack Nth ATTRS in FXP Name message.";
    return nullptr;
}

bool SFtpNameReader::loadSshFxpName(SshBytes reply, std::vector<_zvSFtpFile>& entries, unsigned int& count,
                                    LogBase& log) const {
    constexpr unsigned int kMostLogged = 256;
    SshMessage::Reader fields(reply);
    if (!fields.parseUint32(count)) return failWith(log, "Failed to parse count in FXP Name message.");
    for (unsigned int i = 0; i < count; ++i) {
        SshBytes name, longName;
        _zvSFtpFile entry;
        const char* const fault = readEntry(fields, m_version, name, longName, entry.m_attrs, log);
        if (fault) {
            log.LogError(fault);
            log.LogDataUint32("index", i);
            log.LogBinary("msgData", reply.data, std::min(reply.size, kMostLogged));
            return false;
        }
        if (log.m_verboseLogging)
            SshMessage::logPeerText(longName.size ? "longFilename" : "filename", longName.size ? longName : name, log);
        if (!passes(name)) continue;
        entry.m_name = textOf(name);
        entries.push_back(std::move(entry));
    }
    return true;
}
