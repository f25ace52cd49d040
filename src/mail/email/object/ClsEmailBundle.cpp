#include "mail/email/object/ClsEmailBundle.h"

#include <algorithm>
#include <list>
#include <new>
#include <set>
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
    _clsEmailContainer(ClsEmail* email, StringBuffer* mime, const char* notes, uint64_t place)
        : m_place(place), m_email(email), m_mimeText(mime), m_notes(notes) {}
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

    // Of a field's value; one that is missing counts as empty.
    uint64_t hashOf(const StringBuffer& field, SystemCerts* certs) {
        LogNull quiet;
        StringBuffer value;
        if (email(certs, quiet)) m_email->_getHeaderFieldUtf8(field.getString(), value);
        return zvKeyedHash(value.getString(), value.getSize());
    }
    // Whether somebody else may change it.
    bool isShared() const { return m_email && m_email->getRefCount() > 1; }

    uint64_t m_place;  // greater than those before it in the bundle

  private:
    ClsEmail* m_email;
    std::unique_ptr<StringBuffer> m_mimeText;
    std::string m_notes;
};

_clsEmailContainer* containerAt(const ExtPtrArray& emails, int i) {
    return static_cast<_clsEmailContainer*>(emails.elementAt(i));
}

}  // namespace

// ---- Searching ----

// Knows where the values are of each field that was searched for, as far as a search had to go. An e-mail that the
// application holds, too, may change at any time: it is read in each search, until it is the bundle's alone again.
class ClsEmailBundle::Finder {
  public:
    explicit Finder(const ClsEmailBundle& bundle) : m_bundle(bundle) {}

    int find(const char* field, const StringBuffer& value);  // the first, or -1
    void lend(_clsEmailContainer& email);                    // somebody is about to get a reference
    void remove(_clsEmailContainer& email) {                 // it is about to leave the bundle
        if (!m_lent.erase(&email)) forget(email);
    }

  private:
    struct Index {
        StringBuffer field;
        uint64_t end = 0;                               // what has a lower place is known
        std::set<std::pair<uint64_t, uint64_t>> known;  // the value's hash, and the place
    };

    uint64_t hashOf(_clsEmailContainer& email, const Index& index) const {
        return email.hashOf(index.field, m_bundle.getSystemCertsPtr());
    }
    Index& indexOf(const char* field);
    int positionOf(uint64_t place) const;  // of the first that isn't before it
    void forget(_clsEmailContainer& email);
    void takeBack();

    const ClsEmailBundle& m_bundle;
    std::list<Index> m_indexes;
    std::set<_clsEmailContainer*> m_lent;
};

ClsEmailBundle::Finder::Index& ClsEmailBundle::Finder::indexOf(const char* field) {
    for (Index& index : m_indexes)
        if (index.field.equalsIgnoreCase(field)) return index;
    m_indexes.emplace_back();
    m_indexes.back().field.setString(field);
    return m_indexes.back();
}

int ClsEmailBundle::Finder::positionOf(uint64_t place) const {
    int first = 0;
    for (int end = m_bundle.m_emails.getSize(); first < end;) {
        const int middle = first + (end - first) / 2;
        if (containerAt(m_bundle.m_emails, middle)->m_place < place) {
            first = middle + 1;
        } else {
            end = middle;
        }
    }
    return first;
}

void ClsEmailBundle::Finder::forget(_clsEmailContainer& email) {
    for (Index& index : m_indexes)
        if (email.m_place < index.end) index.known.erase({hashOf(email, index), email.m_place});
}

void ClsEmailBundle::Finder::lend(_clsEmailContainer& email) {
    if (m_lent.insert(&email).second) forget(email);
}

void ClsEmailBundle::Finder::takeBack() {
    for (auto lent = m_lent.begin(); lent != m_lent.end();) {
        _clsEmailContainer& email = **lent;
        if (email.isShared()) {
            ++lent;
            continue;
        }
        for (Index& index : m_indexes)
            if (email.m_place < index.end) index.known.emplace(hashOf(email, index), email.m_place);
        lent = m_lent.erase(lent);
    }
}

int ClsEmailBundle::Finder::find(const char* field, const StringBuffer& value) {
    takeBack();
    Index& index = indexOf(field);
    const uint64_t wanted = zvKeyedHash(value.getString(), value.getSize());
    const auto known = index.known.lower_bound({wanted, 0});
    uint64_t place = known != index.known.end() && known->first == wanted ? known->second : index.end;
    for (_clsEmailContainer* lent : m_lent)
        if (lent->m_place < place && hashOf(*lent, index) == wanted) place = lent->m_place;
    if (place < index.end) return positionOf(place);

    for (int i = positionOf(index.end); i < m_bundle.m_emails.getSize(); i++) {
        _clsEmailContainer& email = *containerAt(m_bundle.m_emails, i);
        const uint64_t hash = hashOf(email, index);
        if (email.isShared()) lend(email);
        if (!m_lent.count(&email)) index.known.emplace(hash, email.m_place);
        index.end = email.m_place + 1;
        if (hash == wanted) return i;
    }
    return -1;
}

ClsEmailBundle::ClsEmailBundle() {
    m_clsType = 9;
    m_emails.m_ownsObjects = true;
}

ClsEmailBundle::~ClsEmailBundle() = default;

ClsEmailBundle* ClsEmailBundle::createNewCls() { return new (std::nothrow) ClsEmailBundle; }

// ---- Adding and removing ----

bool ClsEmailBundle::append(ClsEmail* email, StringBuffer* mime, const char* notes) {
    CritSecExitor lock(this);
    std::unique_ptr<ZelvaneObject> container(new (std::nothrow) _clsEmailContainer(email, mime, notes, m_nextPlace++));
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
    m_finder.reset();
    m_emails.removeAllObjects();
}

bool ClsEmailBundle::remove(int index) {
    if (_clsEmailContainer* const email = m_finder ? containerAt(m_emails, index) : nullptr) m_finder->remove(*email);
    return std::unique_ptr<ZelvaneObject>(m_emails.removeAt(index)) != nullptr;
}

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
        if (m_finder) m_finder->lend(*containerAt(m_emails, index));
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

int ClsEmailBundle::findByField(const char* name, const StringBuffer& value) {
    if (!m_finder) m_finder.reset(new (std::nothrow) Finder(*this));
    return m_finder ? m_finder->find(name, value) : -1;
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
    m_finder.reset();
    for (int i = 0; i < m_emails.getSize(); i++) {
        m_emails.setAt(i, entries[i].second);
        containerAt(m_emails, i)->m_place = i;
    }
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
    // The last one first, as in the files that applications have.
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
