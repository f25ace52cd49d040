#pragma once

#include <map>

#include "core/log/LogNull.h"
#include "http/ClientSupport.h"
#include "mail/mht/ClsMht.h"
#include "mime/entity/MimeMessage2.h"

inline const string kPng("\x89PNG\r\n\x1a\n\0\xff", 10);

// A message that has been read back: its HTML, and its other parts by their location or else their "cid:".
struct Packed {
    explicit Packed(const XString& text) : mime(text.getUtf8()) {
        LogNull log;
        MimeMessage2 message;
        message.loadMimeComplete(text.getUtf8Sb(), log, false);
        html = stringOf((message.getNumParts() ? message.getPart(0) : &message)->getMimeBodyDb());
        for (int i = 1; const MimeMessage2* part = message.getPart(i); ++i) {
            StringBuffer location;
            Bytes body;
            part->getHeaderFieldUtf8("Content-Location", location, log);
            part->getMimeBodyForFile(body);
            const string key =
                location.getSize() ? location.getString() : "cid:" + between(part->getContentId(), "<", ">");
            parts[key] = part->getContentType() + (" " + stringOf(body));
            all += parts[key];
        }
        all += html;
    }

    string mime, html, all;
    std::map<string, string> parts;  // the type, a space and the body
};

inline Packed fetchMht(ClsMht& mht, const string& urlOrPath) {
    X text;
    EXPECT_TRUE(mht.GetMHT(X(urlOrPath), text, nullptr)) << lastErrorText(mht);
    return Packed(text);
}

// Serves texts by their paths, as HTML unless they begin with a whole response.
inline ScriptedServer::Script site(const std::map<string, string>& pages) {
    return serving([&pages](const string& request) {
        const auto page = pages.find(between(request, " ", " "));
        if (page == pages.end()) return response("404 No");
        return page->second.rfind("HTTP/", 0) == 0 ? page->second
                                                   : response("200 OK", "Content-Type: text/html\r\n", page->second);
    });
}
