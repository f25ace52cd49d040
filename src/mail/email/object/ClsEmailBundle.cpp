#include "mail/email/object/ClsEmailBundle.h"

#include <algorithm>
#include <new>
#include <string>
#include <vector>

#include "core/containers/KeyedHash.h"
#include "core/files/FileSys.h"
#include "core/strings/parse/_zvExpression.h"
#include "mail/email/object/ClsEmailCall.h"
#include "mime/entity/MimeMessage2.h"
#include "objects/ClsStringArray.h"

namespace {

// An e-mail, or the MIME text of one that nobody has looked at yet.
class _clsEmailContainer : public ZelvaneObject {
  public:
    // Takes over both, or the one that isn't null.
    _clsEmailContainer(ClsEmail* email, StringBuffer* mime, const char* notes)
        : m_email(email), m_mimeText(mime), m_notes(notes) {}
    ~_clsEmailContainer() override { keptIf(false, m_email); }

    // Lent; null when memory is short. Text that doesn't load gives an empty e-mail.
    ClsEmail* email(SystemCerts* certs, LogBase& log) {
        if (m_email || !certs || !(m_email = ClsEmail::createNewCls())) return m_email;
        LogContextExitor context(log, "getFromEmailContainer");
        m_email->setFromMimeText(*m_mimeText, true, *certs, false, log);
        m_mimeText.reset();
        if (!m_notes.empty()) m_email->get_email2_careful()->setPrivateFields(m_notes.c_str());
        m_notes = {};
        return m_email;
    }

    // Of a field's value; one that is missing counts as empty. It is kept under the field's number, until somebody gets
    // the e-mail and may change it.
    uint64_t hashOf(const char* field, unsigned int number, SystemCerts* certs) {
        if (number < m_hashes.size() && m_hashes[number]) return m_hashes[number];
        LogNull quiet;
        StringBuffer value;
        const ClsEmail* const read = email(certs, quiet);
        if (read) read->_getHeaderFieldUtf8(field, value);
        const uint64_t hash = zvKeyedHash(value.getString(), value.getSize());
        if (read && read->getRefCount() == 1) {
            if (m_hashes.size() <= number) m_hashes.resize(number + 1);
            m_hashes[number] = hash;
        }
        return hash;
    }
    void forgetHashes() { m_hashes.clear(); }

  private:
    ClsEmail* m_email;
    std::unique_ptr<StringBuffer> m_mimeText;
    std::string m_notes;
    std::vector<uint64_t> m_hashes;  // 0: not known
};

_clsEmailContainer* containerAt(const ExtPtrArray& emails, int i) {
    return static_cast<_clsEmailContainer*>(emails.elementAt(i));
}

}  // namespace

ClsEmailBundle::ClsEmailBundle() {
    m_clsType = 9;
    m_emails.m_ownsObjects = true;
    m_searchedFields.m_ownsObjects = true;
}

ClsEmailBundle* ClsEmailBundle::createNewCls() { return new (std::nothrow) ClsEmailBundle; }

// ---- Adding and removing ----

bool ClsEmailBundle::append(ClsEmail* email, StringBuffer* mime, const char* notes) {
    CritSecExitor lock(this);
    std::unique_ptr<ZelvaneObject> container(new (std::nothrow) _clsEmailContainer(email, mime, notes));
    if (container) return m_emails.appendPtr(container.get()) && container.release();
    keptIf(false, email);
    delete mime;
    return false;
}

bool ClsEmailBundle::injectEmail(ClsEmail* email) { return email && append(email, nullptr, ""); }
bool ClsEmailBundle::InjectMimeSb2(StringBuffer* mime, const char* notes) {
    return mime && append(nullptr, mime, notes);
}

bool ClsEmailBundle::AddEmail(ClsEmail& email) {
    MethodCall call(*this, "AddEmail");
    if (email.get_NumReplacePatterns())
        m_log.LogData("warning", "The replacement patterns stay behind: SendBundle sends the texts as they are now.");
    return call.ends(injectEmail(email.cloneForBundle()) || failWith(m_log, "Out of memory."));
}

void ClsEmailBundle::clear() {
    CritSecExitor lock(this);
    m_emails.removeAllObjects();
}

bool ClsEmailBundle::remove(int index) { return std::unique_ptr<ZelvaneObject>(m_emails.removeAt(index)) != nullptr; }

bool ClsEmailBundle::RemoveEmailByIndex(int index) {
    MethodCall call(*this, "RemoveEmailByIndex");
    return call.ends(remove(index) || failWith(m_log, "Email bundle index out of range."));
}

bool ClsEmailBundle::RemoveEmail(ClsEmail& email) {
    MethodCall call(*this, "RemoveEmail");
    for (const char* name : {"X-UIDL", "Message-ID"}) {
        StringBuffer value;
        email._getHeaderFieldUtf8(name, value);
        if (value.getSize() && remove(findByField(name, value))) return call.ends(true);
    }
    return call.ends(failWith(m_log, "The email isn't in the bundle."));
}

// ---- Reading ----

int ClsEmailBundle::get_MessageCount() const {
    CritSecExitor lock(this);
    return m_emails.getSize();
}

ClsEmail* ClsEmailBundle::emailAt(int index, LogBase& log) const {
    _clsEmailContainer* container = containerAt(m_emails, index);
    return container ? container->email(getSystemCertsPtr(), log) : nullptr;
}

ClsEmail* ClsEmailBundle::getEmailReference(int index, LogBase& log) {
    CritSecExitor lock(this);
    if (ClsEmail* email = emailAt(index, log)) {
        containerAt(m_emails, index)->forgetHashes();
        email->incRefCount();
        return email;
    }
    log.LogError("No email container at index.");
    log.LogDataLong("index", index);
    return nullptr;
}

ClsEmail* ClsEmailBundle::GetEmail(int index) {
    MethodCall call(*this, "GetEmail");
    return call.ends(getEmailReference(index, m_log));
}

// Applications look for one e-mail after the other by the same few fields.
int ClsEmailBundle::findByField(const char* name, const StringBuffer& value) {
    int number = 0;
    while (number < m_searchedFields.getSize() && !m_searchedFields.sbAt(number)->equalsIgnoreCase(name)) number++;
    if (number == m_searchedFields.getSize() && !m_searchedFields.appendString(name)) return -1;
    const uint64_t wanted = zvKeyedHash(value.getString(), value.getSize());
    for (int i = 0; i < m_emails.getSize(); i++) {
        if (containerAt(m_emails, i)->hashOf(name, number, getSystemCertsPtr()) == wanted) return i;
    }
    return -1;
}

ClsEmail* ClsEmailBundle::FindByHeader(const XString& name, const XString& value) {
    MethodCall call(*this, "FindByHeader");
    const int index = findByField(name.getUtf8(), value.getUtf8Sb());
    if (index < 0) m_log.LogError("No email of the bundle has this header field.");
    return call.ends(index < 0 ? nullptr : getEmailReference(index, m_log));
}

ClsStringArray* ClsEmailBundle::GetUidls() {
    MethodCall call(*this, "GetUidls");
    ClsStringArray* uidls = ClsStringArray::createNewCls();
    LogNull quiet;
    for (int i = 0; const ClsEmail* email = uidls ? emailAt(i, quiet) : nullptr; i++) {
        StringBuffer uidl;
        email->get_UidlUtf8(uidl);
        if (uidl.getSize()) uidls->appendUtf8(uidl.getString());
    }
    return call.ends(uidls);
}

// ---- Sorting ----

template <typename KeyOf>
void ClsEmailBundle::sortBy(bool ascending, KeyOf keyOf) {
    CritSecExitor lock(this);
    using Entry = std::pair<std::invoke_result_t<KeyOf, const Email2&>, ZelvaneObject*>;
    std::vector<Entry> entries;
    LogNull quiet;
    for (int i = 0; i < m_emails.getSize(); i++) {
        const ClsEmail* email = emailAt(i, quiet);
        if (!email) return;
        CritSecExitor emailLock(email);
        entries.emplace_back(keyOf(*email->get_email2_careful()), m_emails.elementAt(i));
    }
    std::stable_sort(entries.begin(), entries.end(), [ascending](const Entry& a, const Entry& b) {
        return ascending ? a.first < b.first : b.first < a.first;
    });
    for (int i = 0; i < m_emails.getSize(); i++) m_emails.setAt(i, entries[i].second);
}

void ClsEmailBundle::SortBySubject(bool ascending) {
    sortBy(ascending, [](const Email2& email) {
        StringBuffer subject;
        email.getSubjectUtf8(subject);
        return std::string(subject.getString());
    });
}

void ClsEmailBundle::SortByDate(bool ascending) {
    sortBy(ascending, [](const Email2& email) {
        ZelvaneSysTime date;
        email.getDate(date);
        return date.toUnixTime_gmt64();
    });
}

void ClsEmailBundle::SortBySender(bool ascending) {
    sortBy(ascending, [](const Email2& email) {
        StringBuffer sender;
        email.getFromFullUtf8(sender);
        return std::string(sender.getString());
    });
}

void ClsEmailBundle::SortByRecipient(bool ascending) {
    sortBy(ascending, [](const Email2& email) {
        StringBuffer recipient;
        email.getRecipientFullUtf8(Email2::kTo, 0, recipient);
        return std::string(recipient.getString());
    });
}

// ---- XML ----

bool ClsEmailBundle::getXml(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    log.LogDataLong("numEmails", m_emails.getSize());
    out.append("<email_bundle>\n");
    for (int i = m_emails.getSize() - 1; i >= 0; i--) {
        const ClsEmail* email = emailAt(i, log);
        if (email && email->getXmlSb(false, out, log)) continue;
        log.LogDataLong("failedAt", i);
        return false;
    }
    return out.append("</email_bundle>\n") && !out.isIncomplete();
}

bool ClsEmailBundle::_toString(XString& out) const {
    LogNull log;
    return getXml(emptiedText(out), log);
}

bool ClsEmailBundle::GetXml(XString& out) {
    MethodCall call(*this, "GetXml");
    return call.ends(getXml(emptiedText(out), m_log));
}

bool ClsEmailBundle::SaveXml(const XString& path) {
    MethodCall call(*this, "SaveXml");
    StringBuffer xml("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n");
    if (getXml(xml, m_log) && FileSys::writeFileX(path, xml.getString(), xml.getSize(), &m_log)) return call.ends(true);
    m_log.LogError("Failed to write XML file");
    m_log.LogDataX("path", path);
    return call.ends(false);
}

bool ClsEmailBundle::loadXmlEmail(const StringBuffer& xml, const StringBuffer& filter, bool resetDate, LogBase& log) {
    CritSecExitor lock(this);
    ExtPtrArray entities;
    entities.m_ownsObjects = true;
    if (!MimeMessage2::createMultipleFromXml(xml, nullptr, entities, false, log)) return false;
    if (entities.getSize() == 0) log.LogError("The XML holds no emails.");
    if (filter.getSize()) log.LogDataSb("filter", filter);
    for (int i = 0; i < entities.getSize(); i++) {
        OwnedEmail tree(onFreshCommon([&](_zvEmailCommon& common) {
            return Email2::createFromMimeObject2(common, *static_cast<MimeMessage2*>(entities.elementAt(i)),
                                                 getSystemCertsPtr(), log);
        }));
        if (!tree) return false;
        tree->clearBccFromHeader();
        if (filter.getSize() && !_zvExpression(filter.getString()).evaluate(*tree)) continue;
        if (resetDate) tree->resetDate();
        tree->safeguardBodies();
        if (!injectEmail(ClsEmail::createNewClsEm(tree.release()))) return false;
    }
    return true;
}

bool ClsEmailBundle::loadXmlFileUtf8(const char* path, const StringBuffer& filter, bool resetDate, LogBase& log) {
    StringBuffer xml;
    return xml.loadFromFile(XString(path), &log) && loadXmlEmail(xml, filter, resetDate, log);
}

bool ClsEmailBundle::LoadXml(const XString& path) {
    MethodCall call(*this, "LoadXml");
    return call.ends(loadXmlFileUtf8(path.getUtf8(), "", false, m_log));
}

bool ClsEmailBundle::LoadXmlString(const XString& xml) {
    MethodCall call(*this, "LoadXmlString");
    return call.ends(loadXmlEmail(xml.getUtf8Sb(), "", false, m_log));
}
