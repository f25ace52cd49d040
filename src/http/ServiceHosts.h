#pragma once

class StringBuffer;

// The hosts of services that get a treatment of their own. Safe from any thread.
class ServiceHosts {
  public:
    enum Service {
        kPayment,
        kTwoFactor,
        kShortIdleLimit,
        kIdentityProvider,
        kAlibabaStorage,
        kGoogleAccounts,
        kGoogleApis,
        // OAuth 2.0 providers that want other requests than the usual ones.
        kOfflineAccess,  // gives a refresh token only when asked for offline access
        kJsonExchange,   // has other names in the authorization URL, and takes the code in JSON
        kTokensByGet,
        kBasicExchange,  // the client's credentials go by HTTP Basic
        kBasicRefresh,
        kExchangeWithoutScope,
        kRefreshWithScope,
        kNumServices
    };

    // Whether the host is one of the service's names, or ends with a dot and one of them; in any case.
    static bool isOf(Service service, const char* host);
    static void getFirst(Service service, StringBuffer& out);  // replaces `out`
    // For tests: names with spaces between them, which must outlive their use. Null brings the real ones back.
    static void replace(Service service, const char* names);
};
