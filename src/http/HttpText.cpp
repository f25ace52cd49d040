#include "http/HttpText.h"

#include <algorithm>
#include <string_view>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/time/ZelvaneSysTime.h"
#include "mime/header/MimeField.h"
#include "net/url/UrlObject.h"

namespace {

bool isVisible(unsigned char c) { return c > ' ' && c < 127; }

const char* nextLine(const char* line) {
    const char* const end = strchr(line, '\n');
    return end ? end + 1 : line + strlen(line);
}

}  // namespace

bool isHttpToken(const char* text) {
    const std::string_view token(text ? text : "");
    return !token.empty() && std::all_of(token.begin(), token.end(),
                                         [](char c) { return isVisible(c) && !strchr("\"(),/:;<=>?@[\\]{}", c); });
}

bool checkFieldValue(const char* what, StringBuffer& value, LogBase& log) {
    value.trimRight2();
    if (strcspn(value.getString(), "\r\n") == value.getSize()) return true;
    log.LogError("A value for the request header has a line end or a zero byte.");
    log.LogData("valueOf", what);
    return false;
}

bool checkScheme(const UrlObject& url, LogBase& log) {
    StringBuffer scheme(url.m_url);
    scheme.chopAtFirstChar(':');
    const bool hasScheme = isHttpToken(scheme.getString()) && url.m_url.getSize() > scheme.getSize() + 3 &&
                           strncmp(url.m_url.getString() + scheme.getSize(), "://", 3) == 0;
    if (!hasScheme || scheme.equalsIgnoreCase("http") || scheme.equalsIgnoreCase("https")) return true;
    scheme.toLowerCase();
    StringBuffer message("The URL begins with neither http:// nor https://, but ");
    message.append2(scheme.getString(), "://");
    return failWith(log, message.getString());
}

bool checkHostName(const StringBuffer& host, LogBase& log) {
    const auto isBad = [](unsigned char c) { return c <= ' ' || c == 127; };
    return std::none_of(host.getString(), host.getString() + host.getSize(), isBad) ||
           failWith(log, "The host name has a space or a control character.");
}

void encodeBrackets(StringBuffer& text) {
    text.replaceAllOccurances("[", "%5B");
    text.replaceAllOccurances("]", "%5D");
}

void getHttpDate(StringBuffer& out) {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    now.getRfc822String(out);
}

bool hasHeaderLine(const StringBuffer& header, const char* name) {
    const size_t length = strlen(name);
    for (const char* line = header.getString(); *line; line = nextLine(line)) {
        if (zvStrNICmp(line, name, length) == 0 && line[length] == ':') return true;
    }
    return false;
}

void removeHeaderLines(StringBuffer& header, const char* namePattern) {
    StringBuffer kept, name;
    bool goes = false;
    for (const char *line = header.getString(), *end; *line; line = end) {
        end = nextLine(line);
        if (*line != ' ' && *line != '\t') {
            name.weakClear();
            name.appendN(line, static_cast<unsigned int>(strcspn(line, ":\n")));
            goes = name.matches(namePattern, false);
        }
        if (!goes) kept.appendN(line, static_cast<unsigned int>(end - line));
    }
    header.takeSb(kept);
}

const char* originFormOf(const char* target) {
    const char* const authority = *target == '/' ? nullptr : strstr(target, "://");
    const char* const path = authority ? strchr(authority + 3, '/') : nullptr;
    return path ? path : target;
}

void getStartLine(const StringBuffer& header, StringBuffer& verb, StringBuffer& target) {
    verb = target = header;
    verb.chopAtFirstChar(' ');
    target.trimBefore(' ', true);
    target.chopAtFirstChar(' ');
}

void logMaskedHeader(const char* label, const StringBuffer& header, LogBase& log) {
    StringBuffer shown;
    MimeField::appendMaskedHeader(header.getString(), shown);
    shown.trim2();
    log.LogDataSb(label, shown);
}

void logErrorBody(const char* label, int status, const StringBuffer& body, LogBase& log) {
    constexpr unsigned int kMostLogged = 8192;
    if (status >= 400 && body.getSize() > 0 && (body.getSize() <= kMostLogged || log.m_verboseLogging))
        log.LogData(label, body.getString());  // also from a secure buffer: a refusal has no secret
}

void appendXmlText(const char* text, StringBuffer& out) {
    StringBuffer escaped;
    escaped.setSecureBuf(out.getSecureBuf());
    escaped.appendAndXmlEntityEncode(text, 0);
    escaped.replaceAllOccurances("\r", "&#13;");
    out.append(escaped);
}
