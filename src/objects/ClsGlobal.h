#pragma once

#include "core/base/ClsBase.h"

// The settings of the whole process. Every object of this class reads and writes the same values.
class ClsGlobal : public ClsBase {
  public:
    static ClsGlobal* createNewCls();
    void put_UncommonOptions(const XString& keywords) override;

    bool get_EnableDnsCaching() const;
    void put_EnableDnsCaching(bool on);
    int get_DnsTimeToLive() const;  // in milliseconds; 0: for ever
    void put_DnsTimeToLive(int ms);
    bool DnsClearCache();

    int get_MaxThreads() const;
    void put_MaxThreads(int n);  // 1 to 500
    void get_ThreadPoolLogPath(XString& out) const;
    void put_ThreadPoolLogPath(const XString& path);  // empty: no log
    bool ThreadPoolLogLine(const XString& line);      // false when it can't be written
    // Ends the pool's threads.
    bool FinalizeThreadPool();

    bool get_DefaultUtf8() const;
    void put_DefaultUtf8(bool on);
    bool get_VerboseTls() const;
    void put_VerboseTls(bool on);
    bool get_UsePkcsConstructedEncoding() const;
    void put_UsePkcsConstructedEncoding(bool on);
    bool get_PreferIpv6() const;
    void put_PreferIpv6(bool on);
    int get_AnsiCodePage() const;
    void put_AnsiCodePage(int codePage);
    int get_DefaultNtlmVersion() const;
    void put_DefaultNtlmVersion(int version);
};
