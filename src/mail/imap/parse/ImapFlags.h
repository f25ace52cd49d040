#pragma once

#include <string>
#include <string_view>
#include <vector>

// The flags of one message, such as \Seen or $Label1, in the order in which they came. Their case doesn't count.
class ImapFlags {
  public:
    void clearImapFlags() { m_names.clear(); }
    void setFlags(std::string_view names);  // replaces; spaces stand between them
    void setFlag(std::string_view name);
    void clearFlag(std::string_view name);
    bool isFlagSet(std::string_view name) const { return find(name) != m_names.end(); }
    std::string getAllFlags() const;

    std::vector<std::string> m_names;

  private:
    std::vector<std::string>::const_iterator find(std::string_view name) const;
};

// Those that an e-mail has a header field for, without their backslash.
inline constexpr const char* kSystemFlags[] = {"Seen", "Answered", "Deleted", "Flagged", "Draft"};
// "seen" becomes "\Seen", and so on; other names stay.
std::string withBackslash(std::string_view name);
