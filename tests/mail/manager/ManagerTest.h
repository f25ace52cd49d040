/*
 * Helpers that the tests of the mail manager share: one makes a manager for a local server, others
 * send a small message and turn results and logs into strings that can be compared in one line.
 * Making a manager only fills in settings, so tests without a server pass an arbitrary port.
 */
#pragma once

#include <vector>

#include "mail/email/object/ClsEmailBundle.h"
#include "mail/MailTest.h"
#include "mail/manager/ClsRadiZiv.h"
#include "objects/ClsStringArray.h"

using Manager = ClsRadiZiv;

// For a server of either kind.
inline Ref<Manager> managerFor(int port, const std::string& user = "", const std::string& password = "") {
    Ref<Manager> manager(Manager::createNewCls());
    manager->put_SmtpHost(Text("127.0.0.1"));
    manager->put_MailHost(Text("127.0.0.1"));
    manager->put_SmtpPort(port);
    manager->put_MailPort(port);
    // A fixed name, as the scripted SMTP tests expect exactly "EHLO me" instead of a name that
    // depends on the computer.
    manager->put_HeloHostname(Text("me"));
    manager->put_SmtpUsername(Text(user));
    manager->put_PopUsername(Text(user));
    manager->put_SmtpPassword(Text(password));
    manager->put_PopPassword(Text(password));
    return manager;
}

inline bool sendMime(const Ref<Manager>& manager, const std::string& to = "b@x.test", const std::string& mime = "hi") {
    return manager->SendMimeBytes(Text("a@x.test"), Text(to), Bytes(mime), nullptr);
}

inline std::string failReason(const Ref<Manager>& manager) { return got(manager, &Manager::get_SmtpFailReason); }

inline std::string allLogsOf(const Ref<Manager>& manager) {
    return lastErrorText(*manager) + got(manager, &Manager::get_SmtpSessionLog) +
           got(manager, &Manager::get_Pop3SessionLog);
}

inline Ref<ClsStringArray> arrayOf(const std::vector<std::string>& texts) {
    Ref<ClsStringArray> array(ClsStringArray::createNewCls());
    for (const std::string& text : texts) array->appendUtf8(text.c_str());
    return array;
}

// Both take their argument over, and put a comma behind each item.
inline std::string joined(ClsStringArray* array) {
    // Frees the array on return. Null becomes "(null)" and an empty array "", so that a test can
    // tell a failed call from one without results.
    const Ref<ClsStringArray> owned(array);
    std::string all = array ? "" : "(null)";
    for (int i = 0; array && i < array->get_Count(); i++) all += array->getStringUtf8(i) + ","s;
    return all;
}
inline std::string subjectsOf(ClsEmailBundle* bundle) {
    const Ref<ClsEmailBundle> owned(bundle);
    std::string all = bundle ? "" : "(null)";
    for (int i = 0; bundle && i < bundle->get_MessageCount(); i++)
        all += got(Ref<ClsEmail>(bundle->GetEmail(i)), &ClsEmail::get_Subject) + ",";
    return all;
}
