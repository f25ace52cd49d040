#pragma once

class LogBase;
class StringBuffer;
class UrlObject;

// Taking URLs apart and putting them together. It is lenient: every text gives some pieces. Host, login and password
// are percent-decoded, path and query never. Outputs are replaced, and may be the string that an argument points into.
class ZelvaneUrl {
  public:
    // Fills all but m_url. Text without a scheme begins with the host. False only for null.
    static bool crackHttpUrl(const char* url, UrlObject& parts);
    static void getHttpUrlHostname(const char* url, StringBuffer& host);
    static void getDomainFromUrl(const char* url, StringBuffer& host) { getHttpUrlHostname(url, host); }
    static void getHttpUrlPath(const char* url, StringBuffer& path);
    static void removeUserInfo(StringBuffer& url);
    static void appendHost(const StringBuffer& host, StringBuffer& out);  // an IPv6 address in its brackets
    // Also to that of a path; in front of the fragment, which no server gets.
    static void addToQuery(const char* parameters, StringBuffer& url);

    // The relative path in the folder of the base path.
    static void combineUrlPath(const char* basePath, const char* relativePath, StringBuffer& out);
    // Where a reference in the document at the base URL leads. Every scheme but https becomes http.
    static bool CombineUrl(const StringBuffer& baseUrl, const StringBuffer& reference, StringBuffer& out);
    // Resolves the segments "." and ".." in the path of a URL, or in a path.
    static void removeUpDir(StringBuffer& url);
    // Without credentials, default port, dot segments and fragment.
    static bool normalizeUrl(const char* url, StringBuffer& out);
    // Scheme, host, port and path as OAuth 1.0a signs them. False for a scheme other than http and https.
    static bool getOAuthBaseStringUri(const char* url, StringBuffer& out);

    // The part of a host name that somebody has registered, by a few fixed rules; an IP address is its own.
    static void GetDomainBase(const StringBuffer& host, StringBuffer& out);
    static void BaseDomainFromUrl(const char* url, StringBuffer& out);
    static bool IsDomainNumeric(const char* text);  // it has no letter
    // By an old table, in lower case only: not a ground for trust.
    static bool IsTldValid(const char* label);
    static bool IsValidDomain(const char* host);
    // Puts "www." before a name with exactly one dot; false for all others.
    static bool canonicalizeDomain(StringBuffer& host);
};
