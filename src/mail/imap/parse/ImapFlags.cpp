#include "mail/imap/parse/ImapFlags.h"

#include <algorithm>

#include "mail/imap/parse/ImapCursor.h"

std::vector<std::string>::const_iterator ImapFlags::find(std::string_view name) const {
    return std::find_if(m_names.begin(), m_names.end(), [name](const std::string& own) { return sameWord(own, name); });
}

void ImapFlags::setFlags(std::string_view names) {
    m_names.clear();
    ImapCursor cursor(names);
    for (std::string_view name; !(name = cursor.readAtom()).empty();) m_names.emplace_back(name);
}

void ImapFlags::setFlag(std::string_view name) {
    if (!isFlagSet(name)) m_names.emplace_back(name);
}

void ImapFlags::clearFlag(std::string_view name) {
    if (const auto found = find(name); found != m_names.end()) m_names.erase(found);
}

std::string ImapFlags::getAllFlags() const {
    std::string all;
    for (const std::string& name : m_names) all.append(all.empty() ? "" : " ").append(name);
    return all;
}

std::string withBackslash(std::string_view name) {
    for (const char* flag : kSystemFlags)
        if (sameWord(name, flag)) return std::string("\\") + flag;
    return std::string(name);
}
