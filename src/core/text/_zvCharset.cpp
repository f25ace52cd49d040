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
    if (registered) {
        m_isKnown = true;
        m_codePage = registered;
        return true;
    }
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
        m_isKnown = m_codePage != 0;
    }
    return m_isKnown;
}

bool _zvCharset::isKnown(LogBase& log) const {
    return m_isKnown || failWith(log, "No charset is known here by the name that was set.");
}

bool _zvCharset::isKnown(const char* name, LogBase& log) {
    static constexpr char kVerify[] = "-verify";  // to calls that read files
    if (_zvCharset().setByName(name)) return true;
    StringBuffer text(name);
    text.removeCharOccurances('"');
    text.trim2();
    text.toLowerCase();
    if (text.endsWith(kVerify)) text.shorten(sizeof kVerify - 1);
    return _zvCharset().setByName(text.getString()) || failWithName(log, name, "charset");
}

void _zvCharset::standIn(int codePage) { m_codePage = codePage; }

const char* _zvCharset::getName() const { return CharsetNaming::nameOf(m_codePage); }

// Code pages without a name are kept only when a name led to them.
void _zvCharset::setByCodePage(int codePage) {
    m_isKnown = true;
    m_codePage = *CharsetNaming::nameOf(codePage) ? codePage : 0;
}

void _zvCharset::clear() {
    m_codePage = 0;
    m_isKnown = true;
}

void _zvCharset::copy(const _zvCharset& other) {
    m_codePage = other.m_codePage;
    m_isKnown = other.m_isKnown;
    m_bomMode = other.m_bomMode;
}
