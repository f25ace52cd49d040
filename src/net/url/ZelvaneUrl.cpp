/*
 * Cracks URLs into a UrlObject and writes URLs from such pieces. In crackHttpUrl, control passes
 * from the scheme to the path, then to login and password, and last to host and port, all as views
 * into the caller's text, which must stay unchanged meanwhile. What no request could use is noted
 * in m_fault, while the pieces are filled as far as possible. The functions that write URLs finish
 * reading their input before they replace the output, since both may be the same string.
 */
#include "net/url/ZelvaneUrl.h"

#include <algorithm>
#include <climits>
#include <string_view>

#include "core/codings/_zvUrlEncode.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "net/system/NetAddress.h"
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

// As nearly all characters of schemes and hosts.
static bool isUsual(unsigned char c) {
    // Unsigned arithmetic makes each range one comparison: '@' | 0x20 is 0x60, and minus 'a' that
    // wraps round to a huge number, which is not below 26.
    return (c | 0x20u) - 'a' < 26 || c - unsigned{'0'} < 10 || c == '-' || c == '.';
}

// Gives the text behind the scheme, or all of it when there is none. The port is set for https and
// wss only, so the caller must have put the default there. The url must not be null.
static string_view skipScheme(const char* url, int& defaultPort) {
    if (begins(url, "file:///")) return url + strlen("file:///");
    const string_view all(url);
    const auto isEnd = [](unsigned char c) { return !isUsual(c) && c != '+'; };
    const size_t end = std::find_if(all.begin(), all.end(), isEnd) - all.begin();
    // A colon alone makes no scheme: in "a.test:8080" the three characters from the colon on are
    // ":80", so the whole text is kept and begins with the host.
    if (end == 0 || all.substr(end, 3) != "://") return all;
    if (begins(url, "https:") || begins(url, "wss:")) defaultPort = kHttpsPort;
    return all.substr(end + 3);
}

static string_view authorityOf(string_view withoutScheme) {
    return withoutScheme.substr(0, withoutScheme.find_first_of("/?#"));
}

// A number that is too large stays too large, so that it can't wrap round to another port.
static int portIn(string_view text) {
    int64_t port = 0;
    for (const char digit : text) {
        if (digit < '0' || digit > '9') break;
        // 4294967376 is 2^32 + 80 and would become port 80 in 32 bits; here it stops at INT_MAX,
        // which crackPort refuses. Ten times INT_MAX still fits into 64 bits.
        port = std::min<int64_t>(port * 10 + (digit - '0'), INT_MAX);
    }
    return static_cast<int>(port);
}

static void crackPort(string_view text, UrlObject& parts) {
    constexpr int kLastPort = 65535;
    const int port = portIn(text);
    // Without digits, or with 0, the default of the scheme stays. "80x" sets 80 and a fault as
    // well, so m_port counts only while m_fault is null. In "a.test:" nothing follows the colon,
    // which is the same as no port.
    if (port) parts.m_port = port;
    parts.m_hasPort = !text.empty();
    const bool isNumber = text.find_first_not_of("0123456789") == kNowhere && port > 0 && port <= kLastPort;
    if (parts.m_hasPort && !isNumber) parts.m_fault = "The port in the URL is no number from 1 to 65535.";
}

static void chopHost(const char* delimiters, StringBuffer& host) {
    const auto isEnd = [=](unsigned char c) { return !isUsual(c) && (c <= ' ' || c == 0x7F || strchr(delimiters, c)); };
    const char* const begin = host.getString();
    host.chopAt(static_cast<unsigned int>(std::find_if(begin, begin + host.getSize(), isEnd) - begin));
}

static bool isHostName(string_view host) {
    while (!host.empty() && host.back() == '\\') host.remove_suffix(1);  // of a URL with the escapes of JSON
    const auto isBad = [](unsigned char c) {
        return !isUsual(c) && (c <= ' ' || c == 0x7F || strchr("%&=/?#@:\\[]<>{}|^`\"", c));
    };
    // An empty host passes, so callers that need one must test for it. Bytes from 0x80 on pass
    // too, and so does one dot at the end.
    return std::none_of(host.begin(), host.end(), isBad) && host.find("..") == kNowhere && host.substr(0, 1) != ".";
}

static void crackHostAndPort(string_view text, UrlObject& parts) {
    parts.m_isIpv6Literal = !text.empty() && text[0] == '[';
    const size_t bracket = parts.m_isIpv6Literal ? text.find(']') : kNowhere;
    // An IPv6 address has colons of its own, so the search starts at the closing bracket:
    // "[::1]:8080" has it at 4 and the colon at 5, which leaves "[::1]" and "8080". Without
    // brackets the first colon ends the host.
    const size_t colon = text.find(':', bracket == kNowhere ? 0 : bracket);
    crackPort(colon == kNowhere ? string_view() : text.substr(colon + 1), parts);
    text = text.substr(0, colon);

    StringBuffer& host = parts.m_host;
    if (parts.m_isIpv6Literal) {
        append(host, text);
        host.removeCharOccurances('[');
        host.removeCharOccurances(']');
        // Cuts off a zone before the address is parsed: "fe80::1%25eth0" becomes "fe80::1".
        chopHost("%&=", host);
        unsigned char address[16];
        // With the port gone, the closing bracket must be the last character. The text holds at
        // least the opening one, so the subtraction can't wrap, and a missing bracket, kNowhere,
        // is unequal to it.
        if (bracket != text.size() - 1 || !inet_pton6(host.getString(), address))
            parts.m_fault = "The URL's host begins with a bracket, but is no IPv6 address in brackets.";
    } else {
        // Decoded before the check, so that escaped delimiters are seen: "a.test%2Fb" becomes
        // "a.test/b", which isHostName refuses and chopHost cuts to "a.test".
        _zvUrlEncode::percentDecode(text.data(), static_cast<unsigned int>(text.size()), host);
        host.trim2();
        if (!isHostName(viewOf(host)))
            parts.m_fault = "The URL's host has a blank, or something else that no host name has.";
        chopHost("%&=/?#@:", host);
    }
    asciiToLower(host.pCharAt(0), host.getSize());
}

static void crackUserInfo(string_view text, UrlObject& parts) {
    const auto decode = [](string_view piece, StringBuffer& out) {
        _zvUrlEncode::percentDecode(piece.data(), static_cast<unsigned int>(piece.size()), out);
    };
    // Split before decoding, so that a login can hold an escaped colon: "a%3Ab:c" gives "a:b" and
    // "c". Further colons belong to the password.
    const size_t colon = text.find(':');
    decode(text.substr(0, colon), parts.m_login);
    if (colon != kNowhere) decode(text.substr(colon + 1), parts.m_password);
}

static void crackPath(string_view text, UrlObject& parts) {
    // The fragment goes first, because a question mark behind the hash belongs to it: "/a#b?c" has
    // no query.
    if (const size_t hash = text.find('#'); hash != kNowhere) {
        append(parts.m_fragment, text.substr(hash + 1));
        text = text.substr(0, hash);
    }
    const size_t question = text.find('?');
    if (question != kNowhere) append(parts.m_query, text.substr(question + 1));
    append(parts.m_path, !text.empty() && text[0] == '/' ? text.substr(0, question) : "/");
    parts.m_path.trim2();
}

// As in "http:/a.test", "https//a.test" and "http://https://a.test".
static bool isMisplacedScheme(string_view authority, const UrlObject& parts) {
    if (!parts.m_host.equals("http") && !parts.m_host.equals("https")) return false;
    return authority.find(':') != kNowhere ? parts.m_fault || !parts.m_hasPort : parts.m_path.beginsWith("//");
}

bool ZelvaneUrl::crackHttpUrl(const char* url, UrlObject& parts) {
    // Comes first, as skipScheme relies on the port 80 set here, and null must leave empty pieces.
    // Hence url must not point into parts.
    parts.clearUrlObj();
    if (!url) return false;
    parts.m_isTls = begins(url, "https:");
    const string_view rest = skipScheme(url, parts.m_port);
    string_view authority = authorityOf(rest);
    crackPath(rest.substr(authority.size()), parts);
    if (const size_t at = authority.rfind('@'); at != kNowhere) {
        crackUserInfo(authority.substr(0, at), parts);
        authority.remove_prefix(at + 1);
    }
    const bool isDrive = authority.size() == 2 && authority[1] == ':' && (rest.data() == url || begins(url, "file:"));
    if (!isDrive) crackHostAndPort(authority, parts);
    if (isMisplacedScheme(authority, parts))
        parts.m_fault = "The URL must begin with \"http://\" or \"https://\", and have that only once.";
    return true;
}

void ZelvaneUrl::removeUserInfo(StringBuffer& url) {
    int port = 0;
    const string_view rest = skipScheme(url.getString(), port);
    const size_t at = authorityOf(rest).rfind('@');
    if (at == kNowhere) return;
    url.removeChunk(static_cast<unsigned int>(rest.data() - url.getString()), static_cast<unsigned int>(at + 1));
}

void ZelvaneUrl::appendHost(const StringBuffer& host, StringBuffer& out) {
    const bool needsBrackets = host.containsChar(':') && !host.beginsWith("[");
    out.append3(needsBrackets ? "[" : "", host.getString(), needsBrackets ? "]" : "");
}

void ZelvaneUrl::addToQuery(const char* parameters, StringBuffer& url) {
    if (!parameters || !*parameters) return;
    // Copied before the cut, then put back behind the parameters: "/a?b=1#c" with "d=2" becomes
    // "/a?b=1&d=2#c".
    const StringBuffer fragment(url.findFirstChar('#'));
    url.chopAtFirstChar('#');
    const char last = url.lastChar();
    const char* separator = "?";
    if (url.containsChar('?')) separator = last == '?' || last == '&' ? "" : "&";
    url.append3(separator, parameters, fragment.getString());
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
    // Drops the last segment of the base: "/a/b.html" with "c" gives "/a/c". Slashes in front of
    // the relative path are skipped, so "/c" gives the same.
    combined.chopAtLastChar('/');
    if (combined.lastChar() != '/') combined.appendChar('/');
    while (relativePath && *relativePath == '/') ++relativePath;
    combined.append(relativePath);
    out.takeSb(combined);
}

// The path begins with a slash. Nothing leads above the root.
static void appendWithoutDotSegments(string_view path, StringBuffer& out) {
    // What out holds already, such as scheme and host, is the floor below which ".." can't cut.
    const unsigned int root = out.getSize();
    while (!path.empty()) {
        // Searching from 1 keeps the leading slash with its segment: "/a/b" splits into "/a" and
        // "/b". The rollback below relies on it to find where the last segment begins.
        const string_view segment = path.substr(0, path.find('/', 1));
        path.remove_prefix(segment.size());
        if (segment != "/." && segment != "/..") {
            append(out, segment);
            continue;
        }
        if (segment == "/.." && out.getSize() > root) out.rollback(static_cast<unsigned int>(viewOf(out).rfind('/')));
        // A dot segment at the end names a folder, so "/a/b/.." becomes "/a/".
        if (path.empty()) out.appendChar('/');
    }
}

void ZelvaneUrl::removeUpDir(StringBuffer& url) {
    const string_view all = viewOf(url);
    // Dots in query and fragment are no segments, so that part is appended unchanged at the end.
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
    // Must be tested before the single slash, which would match too: "//b.test/c" takes only the
    // scheme from the base.
    if (reference.beginsWith("//")) {
        out.append2(base.m_isTls ? "https:" : "http:", reference.getString());
        return;
    }
    appendOrigin(base, out);
    if (reference.beginsWith("/")) {
        out.append(reference);
    } else if (reference.beginsWith("?")) {
        // Keeps the whole path of the base and replaces its query, whereas "#" below keeps both.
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

bool ZelvaneUrl::CombineUrl(const StringBuffer& baseUrl, const StringBuffer& reference, StringBuffer& out) {
    StringBuffer trimmed(reference), combined;
    trimmed.trim2();
    // An absolute reference is taken as it stands, dot segments included; with an empty base so is
    // every other.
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

bool ZelvaneUrl::normalizeUrl(const char* url, StringBuffer& out) {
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
    // Read before out is cleared, as url may point into it. Null gives false and an empty output.
    const bool isHttp = parts.m_isTls || begins(url, "http:");
    out.clear();
    if (!isHttp) return false;
    appendOrigin(parts, out);
    // Servers sign the path that they have received.
    _zvUrlEncode::urlEncodeWritten(parts.m_path.getSize() > 0 ? parts.m_path.getString() : "/", out);
    return true;
}
