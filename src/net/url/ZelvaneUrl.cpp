#include "net/url/ZelvaneUrl.h"

#include <algorithm>
#include <climits>
#include <string_view>

#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "net/url/UrlObject.h"

using std::string_view;

static constexpr auto kNowhere = string_view::npos;
static constexpr int kHttpPort = 80, kHttpsPort = 443;

static void append(StringBuffer& out, string_view text) {
    out.appendN(text.data(), static_cast<unsigned int>(text.size()));
}

static string_view viewOf(const StringBuffer& text) { return {text.getString(), text.getSize()}; }

static bool begins(const char* text, const char* prefix) {
    return text && zvStrNICmp(text, prefix, strlen(prefix)) == 0;
}

// ---- Taking apart ----

static string_view skipScheme(const char* url, int& defaultPort) {
    static constexpr struct {
        const char* prefix;
        int port;
    } kSchemes[] = {{"http://", kHttpPort}, {"https://", kHttpsPort}, {"file:///", kHttpPort},
                    {"ftp://", kHttpPort},  {"ws://", kHttpPort},     {"wss://", kHttpsPort}};
    for (const auto& scheme : kSchemes) {
        if (!begins(url, scheme.prefix)) continue;
        defaultPort = scheme.port;
        return url + strlen(scheme.prefix);
    }
    return url;
}

// A number that is too large stays too large, so that it can't wrap round to another port.
static int portIn(string_view text) {
    int64_t port = 0;
    for (const char digit : text) {
        if (digit < '0' || digit > '9') break;
        port = std::min<int64_t>(port * 10 + (digit - '0'), INT_MAX);
    }
    return static_cast<int>(port);
}

static void crackHostAndPort(string_view text, UrlObject& parts) {
    parts.m_isIpv6Literal = !text.empty() && text[0] == '[';
    const size_t bracket = parts.m_isIpv6Literal ? text.find(']') : kNowhere;
    const size_t colon = text.find(':', bracket == kNowhere ? 0 : bracket);
    if (colon == 1) return;  // a drive letter
    if (const int port = colon == kNowhere ? 0 : portIn(text.substr(colon + 1))) parts.m_port = port;

    StringBuffer& host = parts.m_host;
    append(host, text.substr(0, colon));
    if (parts.m_isIpv6Literal) {
        host.removeCharOccurances('[');
        host.removeCharOccurances(']');
    }
    asciiToLower(host.pCharAt(0), host.getSize());
    host.trim2();
    for (const char end : {'%', '&', '=', ' '}) host.chopAtFirstChar(end);
    host.trim2();
}

static void crackAuthority(string_view authority, UrlObject& parts) {
    const size_t at = authority.rfind('@');
    if (at != kNowhere) {
        const string_view credentials = authority.substr(0, at);
        if (const size_t colon = credentials.find(':'); colon != kNowhere) {
            append(parts.m_login, credentials.substr(0, colon));
            append(parts.m_password, credentials.substr(colon + 1));
        }
        authority.remove_prefix(at + 1);
    }
    crackHostAndPort(authority, parts);
}

static void crackPath(string_view text, UrlObject& parts) {
    const size_t question = text.find('?');
    size_t hash = text.rfind('#');
    // Servers rely on a '#' that has more parameters behind it being part of the query.
    if (question != kNowhere && hash != kNowhere && (hash < question || text.find('&', hash) != kNowhere))
        hash = kNowhere;
    if (hash != kNowhere) append(parts.m_fragment, text.substr(hash + 1));
    text = text.substr(0, hash);
    if (question != kNowhere) append(parts.m_query, text.substr(question + 1));
    append(parts.m_path, !text.empty() && text[0] == '/' ? text.substr(0, question) : "/");
    parts.m_path.trim2();
}

bool ZelvaneUrl::crackHttpUrl(const char* url, UrlObject& parts) {
    parts.clearUrlObj();
    if (!url) return false;
    parts.m_isTls = begins(url, "https:");
    const string_view rest = skipScheme(url, parts.m_port);
    const size_t authorityEnd = std::min(rest.find_first_of("/?#"), rest.size());
    crackAuthority(rest.substr(0, authorityEnd), parts);
    crackPath(rest.substr(authorityEnd), parts);
    return true;
}

void ZelvaneUrl::getHttpUrlHostname(const char* url, StringBuffer& host) {
    UrlObject parts;
    crackHttpUrl(url, parts);
    host.takeSb(parts.m_host);
}

void ZelvaneUrl::getHttpUrlPath(const char* url, StringBuffer& path) {
    UrlObject parts;
    crackHttpUrl(url, parts);
    path.takeSb(parts.m_path);
}

// ---- Putting together ----

static void appendOrigin(const UrlObject& parts, StringBuffer& out) {
    out.append(parts.m_isTls ? "https://" : "http://");
    parts.appendHost(out);
    if (parts.m_port == (parts.m_isTls ? kHttpsPort : kHttpPort)) return;
    out.appendChar(':');
    out.append(parts.m_port);
}

void ZelvaneUrl::combineUrlPath(const char* basePath, const char* relativePath, StringBuffer& out) {
    StringBuffer combined(basePath);
    combined.chopAtLastChar('/');
    if (combined.lastChar() != '/') combined.appendChar('/');
    while (relativePath && *relativePath == '/') ++relativePath;
    combined.append(relativePath);
    out.takeSb(combined);
}

// The path begins with a slash. Nothing leads above the root.
static void appendWithoutDotSegments(string_view path, StringBuffer& out) {
    const unsigned int root = out.getSize();
    while (!path.empty()) {
        const string_view segment = path.substr(0, path.find('/', 1));
        path.remove_prefix(segment.size());
        if (path.empty() || (segment != "/." && segment != "/..")) {
            append(out, segment);
        } else if (segment == "/.." && out.getSize() > root) {
            out.rollback(static_cast<unsigned int>(viewOf(out).rfind('/')));
        }
    }
}

void ZelvaneUrl::removeUpDir(StringBuffer& url) {
    const string_view all = viewOf(url);
    const string_view head = all.substr(0, all.find_first_of("?#"));
    size_t root = head.find('/');
    if (root != kNowhere && root > 0 && head.substr(root - 1, 3) == "://") root = head.find('/', root + 2);
    if (root == kNowhere || head.find("/.", root) == kNowhere) return;

    StringBuffer resolved;
    append(resolved, head.substr(0, root));
    appendWithoutDotSegments(head.substr(root), resolved);
    append(resolved, all.substr(head.size()));
    url.takeSb(resolved);
}

static void resolveReference(const UrlObject& base, const StringBuffer& reference, StringBuffer& out) {
    if (reference.beginsWith("//")) {
        out.append2(base.m_isTls ? "https:" : "http:", reference.getString());
        return;
    }
    appendOrigin(base, out);
    if (reference.beginsWith("/")) {
        out.append(reference);
    } else if (reference.beginsWith("?")) {
        out.append2(base.m_path.getString(), reference.getString());
    } else if (reference.beginsWith("#")) {
        base.getPathWithExtra(out);
        out.append(reference);
    } else {
        StringBuffer path;
        ZelvaneUrl::combineUrlPath(base.m_path.getString(), reference.getString(), path);
        out.append(path);
    }
}

bool ZelvaneUrl::CombineUrl(const StringBuffer& baseUrl, const StringBuffer& reference, StringBuffer& out, LogBase&) {
    StringBuffer trimmed(reference), combined;
    trimmed.trim2();
    if (baseUrl.getSize() == 0 || begins(trimmed.getString(), "http:") || begins(trimmed.getString(), "https:")) {
        combined.takeSb(trimmed);
    } else if (trimmed.getSize() == 0) {
        combined.append(baseUrl);
    } else {
        UrlObject base;
        crackHttpUrl(baseUrl.getString(), base);
        resolveReference(base, trimmed, combined);
        removeUpDir(combined);
    }
    out.takeSb(combined);
    return true;
}

bool ZelvaneUrl::normalizeUrl(const char* url, StringBuffer& out, LogBase&) {
    UrlObject parts;
    crackHttpUrl(url, parts);
    if (parts.m_path.getSize() == 0) parts.m_path.append("/");
    out.clear();
    appendOrigin(parts, out);
    parts.getPathWithExtra(out);
    removeUpDir(out);
    return true;
}

bool ZelvaneUrl::getOAuthBaseStringUri(const char* url, StringBuffer& out) {
    UrlObject parts;
    crackHttpUrl(url, parts);
    const bool isHttp = parts.m_isTls || begins(url, "http:");
    out.clear();
    if (!isHttp) return false;
    appendOrigin(parts, out);
    return out.append(parts.m_path);
}
