#include "net/dns/ZelvaneResolve.h"

#include "core/containers/ScoredStrings.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "net/system/NetSystem.h"

bool _zvEmailAddrToDomain(const char* address, StringBuffer& domain) {
    const char* const at = zvStrChr(address, '@');
    domain.setString(at ? at + 1 : address);
    domain.trim2();
    return domain.getSize() > 0;
}

bool ZelvaneResolve::mxLookup(const char* emailOrDomain, ScoredStrings& exchangers, LogBase& log) {
    StringBuffer domain;
    if (!_zvEmailAddrToDomain(emailOrDomain, domain)) {
        log.LogError("Invalid email address, cannot parse domain.");
        log.LogData("emailAddr", emailOrDomain);
        return false;
    }
    return NetSystem::queryMx(domain.getString(), exchangers, log);
}

bool ZelvaneResolve::bestMxLookup(const char* emailOrDomain, StringBuffer& host, LogBase& log) {
    host.clear();
    ScoredStrings exchangers;
    if (!mxLookup(emailOrDomain, exchangers, log)) return false;
    const IntStr* best = nullptr;
    for (int i = 0; i < exchangers.m_strings.getSize(); ++i) {
        const auto* exchanger = static_cast<const IntStr*>(exchangers.m_strings.elementAt(i));
        if (!best || exchanger->m_score < best->m_score) best = exchanger;
    }
    return !best || host.append(best->m_text);
}

bool ZelvaneResolve::dkimLookup(const char* name, StringBuffer& text, LogBase& log) {
    text.clear();
    return NetSystem::queryTxt(name, text, log);
}

bool zv_dkimLookup(const StringBuffer& name, StringBuffer& text, LogBase& log) {
    return ZelvaneResolve::dkimLookup(name.getString(), text, log);
}
