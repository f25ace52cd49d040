#include "core/text/_zvCharset.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"
#include "core/text/CharsetNaming.h"
#include "zelvane/ZvSettings.h"

static bool skipPrefix(const char*& name, const char* prefix) {
    const size_t n = strlen(prefix);
    if (strncmp(name, prefix, n) || (name[n] != '-' && name[n] != ':')) return false;
    name += n + 1;
    return true;
}

bool _zvCharset::setByName(const char* name) {
    if (!name || !*name) name = "ansi";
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
    CharsetNaming::GetCharsetName(codePage, m_name);
    m_codePage = codePage;
    return none || codePage;
}

void _zvCharset::setByCodePage(int codePage) {
    m_codePage = CharsetNaming::GetCharsetName(codePage, m_name) ? codePage : 0;
}

void _zvCharset::clear() {
    m_codePage = 0;
    m_name.weakClear();
}

void _zvCharset::copy(const _zvCharset& other) {
    m_codePage = other.m_codePage;
    m_name.setString(other.m_name);
    m_bomMode = other.m_bomMode;
}
