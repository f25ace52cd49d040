#pragma once

#include <memory>

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArray.h"
#include "pki/store/SystemCertsHolder.h"

class ClsEmail;
class ClsStringArray;

// A list of e-mails. One that came as MIME text is parsed when somebody first looks at it.
//
// The e-mails that it hands out are its own, with a reference for the caller; null means that there is none. Every
// member takes the lock, and that of an e-mail after it.
class ClsEmailBundle : public ClsBase, public SystemCertsHolder {
  public:
    ClsEmailBundle();
    ~ClsEmailBundle() override;
    static ClsEmailBundle* createNewCls();
    bool _toString(XString& out) const override;  // as GetXml
    void dotNetDispose() override { clear(); }

    int get_MessageCount() const;
    bool AddEmail(ClsEmail& email);  // a copy
    ClsEmail* GetEmail(int index);
    ClsEmail* FindByHeader(const XString& name, const XString& value);
    ClsStringArray* GetUidls();
    bool RemoveEmail(ClsEmail& email);  // by its UIDL, or else its Message-ID
    bool RemoveEmailByIndex(int index);

    // E-mails with equal keys keep their order.
    void SortBySubject(bool ascending);
    void SortByDate(bool ascending);
    void SortBySender(bool ascending);
    void SortByRecipient(bool ascending);

    // Stored files have the e-mails in reverse order. Loading appends.
    bool GetXml(XString& out);
    bool SaveXml(const XString& path);
    bool LoadXml(const XString& path);
    bool LoadXmlString(const XString& xml);

    // ---- For other objects ----
    // These two take the e-mail over in any case; null is false.
    bool injectEmail(ClsEmail* email);
    // The notes are private header fields, as text: the e-mail then has these, and none of its sender's.
    bool InjectMimeSb2(StringBuffer* mime, const char* notes = "");
    ClsEmail* getEmailReference(int index, LogBase& log);
    // Only e-mails that pass the filter, if it isn't empty, are added.
    bool loadXmlEmail(const StringBuffer& xml, const StringBuffer& filter, bool resetDate, LogBase& log);
    bool loadXmlFileUtf8(const char* path, const StringBuffer& filter, bool resetDate, LogBase& log);
    void clear();

  private:
    class Finder;

    bool append(ClsEmail* email, StringBuffer* mime, const char* notes);
    ClsEmail* emailAt(int index, LogBase& log) const;  // lent
    bool remove(int index);
    int findByField(const char* name, const StringBuffer& value);  // -1 when there is none
    template <typename KeyOf>
    void sortBy(bool ascending, KeyOf keyOf);
    bool getXml(StringBuffer& out, LogBase& log) const;

    ExtPtrArray m_emails;              // _clsEmailContainers
    uint64_t m_nextPlace = 0;          // of the next e-mail
    std::unique_ptr<Finder> m_finder;  // from the first search on
};
