/*
 * Turns the name of a charset into a code page, and remembers a name that led to none. setByName
 * tries registered names first, then takes off a byte-order mark prefix and looks at the special
 * names before it asks CharsetNaming again. Code page 0 can mean that no charset is wanted or that
 * the name is unknown; m_unknownName tells which.
 */
#include "core/text/_zvCharset.h"

#include <cstring>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "zelvane/ZvSettings.h"

static bool skipPrefix(const char*& name, const char* prefix) {
    const size_t n = strlen(prefix);
    if (strncmp(name, prefix, n) || (name[n] != '-' && name[n] != ':')) return false;
    name += n + 1;
    return true;
}

bool _zvCharset::setByName(const char* name) {
    if (!name || !*name) name = "ansi";
    int registered = 0;
    if (!strcmp(name, "utf-8")) {  // as nearly always, but for "ansi"
        registered = kUtf8;
    } else if (strcmp(name, "ansi")) {
        registered = CharsetNaming::codePageOfRegistered(name);
    }
    // Comes before the early return, or an earlier unknown name would still make isKnown fail.
    takeAsKnown();
    if (registered) {
        m_codePage = registered;
        return true;
    }
    const char* const given = name;
    if (skipPrefix(name, "bom")) {
        m_bomMode = kBomWanted;
    } else if (skipPrefix(name, "no-bom")) {
        m_bomMode = kBomForbidden;
    }

    if (!zvStrICmp(name, "ansi")) {
        setByCodePage(ZvSettings::getAnsiCodePage());
    } else if (!zvStrICmp(name, "oem")) {
        setByCodePage(ZvSettings::getOemCodePage());
    } else if (!strcmp(name, "default") || !strcmp(name, "x-user-defined")) {
        clear();
    } else {
        m_codePage = CharsetNaming::GetCodePage_p(name);
        // Kept with its prefix. At most 31 characters are copied, so the last byte stays the 0
        // that ends the text.
        if (m_codePage == 0) strncpy(m_unknownName, given, sizeof m_unknownName - 1);
    }
    return !m_unknownName[0];
}

bool _zvCharset::isKnown(LogBase& log) const {
    return !m_unknownName[0] || failWithName(log, m_unknownName, "charset");
}

bool _zvCharset::isKnown(const char* name, LogBase& log) {
    static constexpr char kVerify[] = "-verify";  // to calls that read files
    // Null ends here, since it counts as "ansi"; the copy below is made of a real name.
    if (_zvCharset().setByName(name)) return true;
    StringBuffer text(name);
    text.removeCharOccurances('"');
    text.trim2();
    text.toLowerCase();
    if (text.endsWith(kVerify)) text.shorten(sizeof kVerify - 1);
    return _zvCharset().setByName(text.getString()) || failWithName(log, name, "charset");
}

// m_unknownName stays, so isKnown still answers no although there is a code page.
void _zvCharset::standIn(int codePage) { m_codePage = codePage; }

const char* _zvCharset::getName() const { return CharsetNaming::nameOf(m_codePage); }

// Code pages without a name are kept only when a name led to them.
void _zvCharset::setByCodePage(int codePage) {
    takeAsKnown();
    m_codePage = *CharsetNaming::nameOf(codePage) ? codePage : 0;
}

void _zvCharset::clear() {
    // m_bomMode is kept, here as in setByCodePage; only copy replaces it along with the rest.
    m_codePage = 0;
    takeAsKnown();
}

void _zvCharset::copy(const _zvCharset& other) {
    m_codePage = other.m_codePage;
    memcpy(m_unknownName, other.m_unknownName, sizeof m_unknownName);
    m_bomMode = other.m_bomMode;
}
