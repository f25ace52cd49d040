// The header lines of HTTP requests. Some servers tell browsers from robots by the order of the fields.
#include "core/log/LogContextExitor.h"
#include "mime/header/MimeHeader.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

static constexpr const char* kLeading[] = {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding"};
static constexpr const char* kTrailing[] = {"Connection", "Upgrade-Insecure-Requests", "DNT"};

static bool hasFixedPlace(const MimeField& field) {
    for (const char* name : kLeading) {
        if (field.nameEquals(name)) return true;
    }
    for (const char* name : kTrailing) {
        if (field.nameEquals(name)) return true;
    }
    return false;
}

void MimeHeader::emitLine(const MimeField& field, StringBuffer& out, int codePage, LogBase& log) const {
    StringBuffer line;
    field.emitMfEncoded(line, emitCodePage(codePage), m_control, log);
    if (!m_allowFieldFolding && field.m_allowFolding) line.replaceAllOccurances("\r\n", "");
    if (log.m_verboseLogging) {
        StringBuffer shown;
        MimeField::appendMaskedHeader(line.getString(), shown);
        log.LogDataSb("headerField", shown);
    }
    out.append(line);
    out.appendChar2('\r', '\n');
}

bool MimeHeader::emitSpecificMimeHeader(const char* name, StringBuffer& out, int codePage, LogBase& log) const {
    const MimeField* field = getMimeFieldByName(name);
    if (field) emitLine(*field, out, codePage, log);
    return field != nullptr;
}

template <typename Condition>
void MimeHeader::emitAllBut(Condition isLeftOut, StringBuffer& out, int codePage, LogBase& log) const {
    for (int i = 0; i < getNumFields(); i++) {
        const MimeField& field = fieldAt(i);
        if (!hasFixedPlace(field) && !isLeftOut(field)) emitLine(field, out, codePage, log);
    }
}

void MimeHeader::getHttpQuickRequestHdr(StringBuffer& out, const char* verb, int codePage, bool allowGzip,
                                        bool contentTypeSet, const char* cookieLines, LogBase& log) const {
    LogContextExitor context(log, "getMimeHeaderHttp1", log.m_verboseLogging);
    for (const char* name : kLeading) emitSpecificMimeHeader(name, out, codePage, log);
    if (!hasField("Accept-Encoding")) {
        const char* encoding = "identity";
        if (allowGzip) {
            encoding = "gzip";
        } else if (contains(log.uncommonOptions(), "EmptyAcceptEncoding")) {
            encoding = "";
        }
        out.append3("Accept-Encoding: ", encoding, "\r\n");
    }
    emitSpecificMimeHeader("Referer", out, codePage, log);
    out.append(cookieLines);
    for (const char* name : kTrailing) emitSpecificMimeHeader(name, out, codePage, log);

    const auto isLeftOut = [=](const MimeField& field) {
        return (cookieLines && *cookieLines && field.nameEquals("Cookie")) ||
               isOneOf(textOf(field.getNameSb()), {"Referer", "Content-Length", "Transfer-Encoding", "Expect"}) ||
               (!contentTypeSet && field.nameEquals("Content-Type"));
    };
    emitAllBut(isLeftOut, out, codePage, log);
    if (textOf(verb) == "PUT" || textOf(verb) == "POST") out.append("Content-Length: 0\r\n");
}

void MimeHeader::getMimeHeaderHttp2(StringBuffer& out, int codePage, unsigned int skip, LogBase& log) const {
    for (const char* name : kLeading) emitSpecificMimeHeader(name, out, codePage, log);
    for (const char* name : kTrailing) emitSpecificMimeHeader(name, out, codePage, log);

    const auto isLeftOut = [skip](const MimeField& field) {
        const auto skips = [&](Skip flag, const char* name) { return (skip & flag) && field.nameEquals(name); };
        return skips(kSkipContentType, "Content-Type") || skips(kSkipContentLength, "Content-Length") ||
               skips(kSkipExpect, "Expect") || skips(kSkipTransferEncoding, "Transfer-Encoding") ||
               skips(kSkipContentEncoding, "Content-Encoding") ||
               skips(kSkipContentTransferEncoding, "Content-Transfer-Encoding") ||
               (field.getValueSb().getSize() == 0 && field.nameEquals("Content-Disposition"));
    };
    emitAllBut(isLeftOut, out, codePage, log);
}

void MimeHeader::getMimeHeaderHttp3(StringBuffer& out, int codePage, const char* cookieLines,
                                    const char* contentTypeLine, const char* contentLengthLine, bool expect100,
                                    LogBase& log) const {
    for (const char* name : kLeading) emitSpecificMimeHeader(name, out, codePage, log);
    emitSpecificMimeHeader("Referer", out, codePage, log);
    out.append3(contentTypeLine, contentLengthLine, cookieLines);
    if (!cookieLines || !*cookieLines) emitSpecificMimeHeader("Cookie", out, codePage, log);
    for (const char* name : {"DNT", "Connection", "Upgrade-Insecure-Requests"}) {
        emitSpecificMimeHeader(name, out, codePage, log);
    }
    if (expect100) out.append("Expect: 100-continue\r\n");

    const auto isLeftOut = [expect100](const MimeField& field) {
        return isOneOf(textOf(field.getNameSb()),
                       {"Referer", "Cookie", "Content-Type", "Content-Length", "Transfer-Encoding"}) ||
               (expect100 && field.nameEquals("Expect"));
    };
    emitAllBut(isLeftOut, out, codePage, log);
}
