#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

class ImapResultSet;
struct ImapMailbox;

// The mailboxes that a server has listed, each with its attributes. It doesn't change once it is filled. Outputs are
// replaced; an index beyond the end is false or 0.
class ClsMailboxes : public ClsBase {
  public:
    ClsMailboxes();
    ~ClsMailboxes() override;
    static ClsMailboxes* createNewCls();

    int get_Count() const;
    bool GetName(unsigned int index, XString& out) const;
    int GetMailboxIndex(const XString& name) const;  // in any case; -1 when there is none

    bool GetFlags(unsigned int index, XString& out) const;  // separated by commas
    int GetNumFlags(unsigned int index) const;
    bool GetNthFlag(unsigned int index, unsigned int flagIndex, XString& out) const;
    bool HasFlag(unsigned int index, const XString& flag) const { return has(index, flag.getUtf8()); }
    bool IsMarked(unsigned int index) const { return has(index, "\\Marked"); }
    bool HasInferiors(unsigned int index) const { return at(index) && !has(index, "\\Noinferiors"); }
    bool IsSelectable(unsigned int index) const { return at(index) && !has(index, "\\Noselect"); }

    // Once, before anybody else has the object. The separator becomes the server's, if it names one.
    bool load(const ImapResultSet& response, StringBuffer& separator);

  private:
    struct List;
    const ImapMailbox* at(unsigned int index) const;
    bool has(unsigned int index, const char* flag) const;

    List* m_list = nullptr;  // owned
};
