/*
 * Holds the mailboxes of one server response and answers questions about them by position or by
 * name. load() fills the list once, and the queries by index then go through at(). That gives null
 * before the list is loaded and beyond its end, so a bad index ends as false or 0.
 */
#include "mail/imap/object/ClsMailboxes.h"

#include <new>

#include "mail/imap/parse/ImapResponses.h"

struct ClsMailboxes::List : std::vector<ImapMailbox> {};

ClsMailboxes::ClsMailboxes() { m_clsType = 27; }
ClsMailboxes::~ClsMailboxes() { delete m_list; }
ClsMailboxes* ClsMailboxes::createNewCls() { return new (std::nothrow) ClsMailboxes; }

bool ClsMailboxes::load(const ImapResultSet& response, StringBuffer& separator) {
    // A second call fails here and leaves the list and the separator as they are.
    if (m_list || !(m_list = new (std::nothrow) List)) return false;
    std::string named = separator.getString();
    processListResult(response, *m_list, named);
    return separator.setString(named.c_str());
}

int ClsMailboxes::get_Count() const { return m_list ? static_cast<int>(m_list->size()) : 0; }

const ImapMailbox* ClsMailboxes::at(unsigned int index) const {
    return m_list && index < m_list->size() ? &(*m_list)[index] : nullptr;
}

bool ClsMailboxes::has(unsigned int index, const char* flag) const {
    return at(index) && at(index)->flags.isFlagSet(flag);
}

bool ClsMailboxes::GetName(unsigned int index, XString& out) const {
    out.clear();
    return at(index) && out.appendUtf8(at(index)->name.c_str());
}

int ClsMailboxes::GetMailboxIndex(const XString& name) const {
    // An exact match wins over an earlier one that differs in case. With "inbox" at 0 and "INBOX"
    // at 1, "INBOX" gives 1, but "Inbox" gives 0.
    int similar = -1;
    for (unsigned int i = 0; at(i); ++i) {
        if (name.equalsUtf8(at(i)->name.c_str())) return static_cast<int>(i);
        if (similar < 0 && name.equalsIgnoreCaseUtf8(at(i)->name.c_str())) similar = static_cast<int>(i);
    }
    return similar;
}

bool ClsMailboxes::GetFlags(unsigned int index, XString& out) const {
    out.clear();
    if (!at(index) || !out.appendUtf8(at(index)->flags.getAllFlags().c_str())) return false;
    out.replaceChar(' ', ',');
    return true;
}

int ClsMailboxes::GetNumFlags(unsigned int index) const {
    return at(index) ? static_cast<int>(at(index)->flags.m_names.size()) : 0;
}

bool ClsMailboxes::GetNthFlag(unsigned int index, unsigned int flagIndex, XString& out) const {
    // GetNumFlags is 0 where there is no mailbox, so the comparison fails before at(index) is
    // dereferenced.
    return flagIndex < static_cast<unsigned int>(GetNumFlags(index)) &&
           out.setFromUtf8(at(index)->flags.m_names[flagIndex].c_str());
}
