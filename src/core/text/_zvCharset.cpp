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
    if (!strcmp(name, "utf-8")) {  // as nearly always
        m_unknownName.clear();
        m_codePage = kUtf8;
        return true;
    }
    const char* const given = name;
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
    m_unknownName.setString(none || codePage ? "" : given);
    return none || codePage;
}

bool _zvCharset::isKnown(LogBase& log) const {
    return m_unknownName.getSize() == 0 || failWithName(log, m_unknownName.getString(), "charset");
}

bool _zvCharset::isKnown(const char* name, LogBase& log) {
    static constexpr char kVerify[] = "-verify";  // to calls that read files
    if (!zvStrICmp(name, "utf-8")) return true;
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
    m_unknownName.clear();
    m_codePage = *CharsetNaming::nameOf(codePage) ? codePage : 0;
}

void _zvCharset::clear() {
    m_codePage = 0;
    m_unknownName.clear();
}

void _zvCharset::copy(const _zvCharset& other) {
    m_codePage = other.m_codePage;
    m_unknownName.setString(other.m_unknownName);
    m_bomMode = other.m_bomMode;
}
