/*
 * Drives a ClsImap in tests and turns its results into plain strings, so that one comparison
 * covers both success and content. Connecting, logging in and selecting have to run in that order;
 * open chains them and stops at the first failure. Failed calls come back as "(false)" and missing
 * objects as "(null)", which keeps both apart from an empty result. The free functions hold the
 * library's raw pointers in a Ref while they read them.
 */
#pragma once

#include "mail/email/object/ClsEmailBundle.h"
#include "mail/imap/object/ClsImap.h"
#include "mail/imap/object/ClsMessageSet.h"
#include "mail/MailTest.h"

// A client for a server on this machine.
class ImapClient {
  public:
    explicit ImapClient(int port) {
        m_imap->put_Port(port);
        m_imap->put_KeepSessionLog(true);
    }
    ~ImapClient() {
        // HasFailure looks at the whole running test, so a passing test prints nothing and a
        // failing one shows the logs of its clients.
        if (!testing::Test::HasFailure()) return;
        const std::string session = text(&ClsImap::get_SessionLog);
        printf("%s\n%s\n", log().c_str(),
               session.substr(session.size() - std::min<size_t>(session.size(), 2000)).c_str());
    }
    ClsImap* operator->() const { return m_imap.get(); }

    bool connect() const { return m_imap->Connect(Text("127.0.0.1"), nullptr); }
    bool login(const std::string& password = "secret-pw") const {
        return m_imap->Login(Text("user"), Text(password), nullptr);
    }
    bool select(const char* mailbox = "INBOX") const { return m_imap->SelectMailbox(Text(mailbox), nullptr); }
    bool open() const { return connect() && login() && select(); }

    template <class Getter>
    std::string text(Getter get) const {
        XString out;
        (*m_imap.*get)(out);
        return out.getUtf8();
    }
    // What a member that talks to the server gets; "(false)" when it fails.
    template <class Member, class... Arguments>
    std::string ask(Member member, Arguments&&... arguments) const {
        XString out;
        // The output string and then the progress event come last, which is the parameter order a
        // member needs to be usable here.
        return (*m_imap.*member)(arguments..., out, nullptr) ? out.getUtf8() : "(false)";
    }
    std::string log() const { return text(&ClsImap::get_LastErrorText); }
    bool said(const std::string& part) const { return has(text(&ClsImap::get_SessionLog), part); }

  private:
    Ref<ClsImap> m_imap{ClsImap::createNewCls()};
};

template <class Object, class... Parameters, class... Arguments>
std::string got(const Ref<Object>& object, bool (Object::*member)(Parameters...) const, const Arguments&... arguments) {
    XString out;
    return (*object.*member)(arguments..., out) ? out.getUtf8() : "(false)";
}

// Takes the set over.
inline std::string idsOf(ClsMessageSet* set) {
    return set ? got(Ref<ClsMessageSet>(set), &ClsMessageSet::ToCommaSeparatedStr) : "(null)";
}

inline Ref<ClsMessageSet> setOf(const char* compact, bool areUids = true) {
    Ref<ClsMessageSet> set(ClsMessageSet::createNewCls());
    set->put_HasUids(areUids);
    // A refused list marks the test as failed, but the set is still returned.
    EXPECT_TRUE(set->FromCompactString(Text(compact)));
    return set;
}

inline std::string fieldOf(const Ref<ClsEmail>& email, const char* name) {
    return email ? got(email, &ClsEmail::GetHeaderField, Text(name)) : "(null)";
}

// One field of each e-mail. Takes the bundle over.
inline std::string fieldsOf(ClsEmailBundle* bundle, const char* name = "Subject") {
    // Tells a missing bundle from an empty one, which gives an empty string.
    if (!bundle) return "(null)";
    const Ref<ClsEmailBundle> owner(bundle);
    std::string all;
    for (int i = 0; i < bundle->get_MessageCount(); ++i)
        all += (i ? "," : "") + fieldOf(Ref<ClsEmail>(bundle->GetEmail(i)), name);
    return all;
}
