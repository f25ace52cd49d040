#include "core/text/_zvCharset.h"

#include <cstring>

#include "core/log/FailWith.h"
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
    const bool isAnsi = !strcmp(name, "ansi"), isUtf8 = !strcmp(name, "utf-8");  // one of them nearly always
    if (const int known = isUtf8 ? kUtf8 : isAnsi ? 0 : CharsetNaming::codePageOfRegistered(name)) {
        m_isKnown = true;
        m_codePage = known;
        return true;
    }
    if (skipPrefix(name, "bom")) {
        m_bomMode = kBomWanted;
    } else if (skipPrefix(name, "no-bom")) {
        m_bomMode = kBomForbidden;
    }

    // Code pages without a name are kept only when a name led to them.
    int codePage = 0;
    if (!zvStrICmp(name, "ansi") || !zvStrICmp(name, "oem")) {
        setByCodePage(zvStrICmp(name, "oem") ? ZvSettings::getAnsiCodePage() : ZvSettings::getOemCodePage());
        return true;
    }
    const bool none = !strcmp(name, "default") || !strcmp(name, "x-user-defined");
    if (!none) codePage = CharsetNaming::GetCodePage_p(name);
    m_codePage = codePage;
    m_isKnown = none || codePage;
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
