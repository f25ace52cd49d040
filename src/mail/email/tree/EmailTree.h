#pragma once

// What the sources that build and walk e-mail trees have in common; not for their headers.
#include <memory>

#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "mail/email/tree/Email2.h"
#include "mime/header/MimeText.h"

using OwnedEmail = std::unique_ptr<Email2>;

inline Email2* nodeAt(const ExtPtrArray& nodes, int i) { return static_cast<Email2*>(nodes.elementAt(i)); }

// What `make` builds on a common record of its own; null when memory is short.
template <typename Make>
Email2* onFreshCommon(Make make) {
    _zvEmailCommon* common = _zvEmailCommon::createNewObject();
    const RefCountedObjectOwner owner(common);
    return common ? make(*common) : nullptr;
}

inline void logVerbose(LogBase& log, const char* text) {
    if (log.m_verboseLogging) log.LogInfo(text);
}

// For the operations that only strings have.
inline StringBuffer stringOf(mimetext::Text text) {
    StringBuffer string;
    mimetext::append(string, text);
    return string;
}
inline StringBuffer stringOf(const DataBuffer& bytes) { return stringOf(mimetext::textOf(bytes)); }

inline StringBuffer escapedForHtml(mimetext::Text text) {
    StringBuffer html = stringOf(text);
    html.replaceAllOccurances("&", "&amp;");
    html.replaceAllOccurances("<", "&lt;");
    html.replaceAllOccurances(">", "&gt;");
    return html;
}

bool isOurNote(mimetext::Text fieldName);  // which nobody else gets to see

// Makes the HTML declare the charset. False when it did already.
bool declareHtmlCharset(StringBuffer& html, const char* charset, LogBase& log);
