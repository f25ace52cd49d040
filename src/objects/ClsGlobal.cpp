#include "objects/ClsGlobal.h"

#include <new>

#include "core/strings/XString.h"
#include "core/threads/_zvThreadPool.h"
#include "core/threads/_zvThreadPoolLogFile.h"
#include "net/dns/DnsCache.h"
#include "net/options/_clsTls.h"
#include "zelvane/ZvSettings.h"

ClsGlobal* ClsGlobal::createNewCls() { return new (std::nothrow) ClsGlobal; }

void ClsGlobal::put_UncommonOptions(const XString& keywords) {
    // An object that sets other options leaves alone what another has turned off.
    const bool wasOff = m_log.hasOption(_clsTls::kNoVerifyOption);
    ClsBase::put_UncommonOptions(keywords);
    const bool isOff = m_log.hasOption(_clsTls::kNoVerifyOption);
    if (isOff != wasOff) _clsTls::m_noneVerifies = isOff;
}

// ---- Host names ----

bool ClsGlobal::get_EnableDnsCaching() const { return DnsCache::m_dnsCachingEnabled; }
void ClsGlobal::put_EnableDnsCaching(bool on) { DnsCache::m_dnsCachingEnabled = on; }
int ClsGlobal::get_DnsTimeToLive() const { return static_cast<int>(DnsCache::m_timeToLiveMs); }
void ClsGlobal::put_DnsTimeToLive(int ms) { DnsCache::m_timeToLiveMs = static_cast<unsigned int>(ms); }

bool ClsGlobal::DnsClearCache() {
    DnsCache::dnsCacheClear();
    return true;
}

// ---- The worker pool ----

int ClsGlobal::get_MaxThreads() const { return _zvThreadPool::getMaxThreads(); }
void ClsGlobal::put_MaxThreads(int n) { _zvThreadPool::setMaxThreads(n); }
void ClsGlobal::get_ThreadPoolLogPath(XString& out) const { _zvThreadPoolLogFile::getPath(out); }
void ClsGlobal::put_ThreadPoolLogPath(const XString& path) { _zvThreadPoolLogFile::setPath(path); }

bool ClsGlobal::ThreadPoolLogLine(const XString& line) {
    return _zvThreadPoolLogFile::logData(0, "Info", line.getUtf8());
}

bool ClsGlobal::FinalizeThreadPool() {
    CritSecExitor lock(this);
    m_log.ClearLog();
    LogContextExitor context(m_log, "FinalizeThreadPool");
    logZelvaneVersion(m_log);
    const bool allEnded = _zvThreadPool::finalizeThreadPool(!strstr(m_log.uncommonOptions(), "FastFinalize"));
    if (!allEnded) m_log.LogError("Tasks are still running.");
    return allEnded;
}

// ---- Texts and protocols ----

bool ClsGlobal::get_DefaultUtf8() const { return ZvSettings::m_utf8; }
void ClsGlobal::put_DefaultUtf8(bool on) { ZvSettings::m_utf8 = on; }
bool ClsGlobal::get_VerboseTls() const { return ZvSettings::m_verboseSsl; }
void ClsGlobal::put_VerboseTls(bool on) { ZvSettings::m_verboseSsl = on; }
bool ClsGlobal::get_UsePkcsConstructedEncoding() const { return ZvSettings::m_usePkcsConstructedEncoding; }
void ClsGlobal::put_UsePkcsConstructedEncoding(bool on) { ZvSettings::m_usePkcsConstructedEncoding = on; }
bool ClsGlobal::get_PreferIpv6() const { return ZvSettings::m_preferIpv6; }
void ClsGlobal::put_PreferIpv6(bool on) { ZvSettings::m_preferIpv6 = on; }
int ClsGlobal::get_AnsiCodePage() const { return ZvSettings::getAnsiCodePage(); }
void ClsGlobal::put_AnsiCodePage(int codePage) { ZvSettings::setAnsiCodePage(codePage); }
int ClsGlobal::get_DefaultNtlmVersion() const { return ZvSettings::m_defaultNtlmVersion; }
void ClsGlobal::put_DefaultNtlmVersion(int version) { ZvSettings::m_defaultNtlmVersion = version; }
