/*
 * Takes a mail as an object, as MIME text or from a file, and turns it into a bounce type, an
 * address and the examined text. The three public methods all end in examineEmail, which hands the
 * message to a fresh BounceCheck and keeps its answers in the members. The getters copy them out
 * later.
 */
#include "mail/bounce/ClsBounce.h"

#include <iterator>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "mail/bounce/BounceCheck.h"
#include "mail/email/object/ClsEmail.h"

// Null when memory runs out, so callers have to test the result.
ClsBounce* ClsBounce::createNewCls() { return new (std::nothrow) ClsBounce; }

// The type is the index, so 4, 8 and 13 need their texts to keep the later ones in place: 9 gives
// "Unsubscribe request". Negative values and those from 16 up give "Undefined".
const char* ClsBounce::getBounceTypeDescrip(int type) {
    static constexpr const char* kTexts[] = {
        "Not a bounce.",
        "Hard bounce",
        "Soft bounce",
        "General bounce, email address not available",
        "General bounce, email address is available",
        "Sender blocked",
        "Auto-reply or out-of-office",
        "Transient status message",
        "Subscribe request",
        "Unsubscribe request",
        "Virus notification",
        "Suspected bounce.",
        "Challenge/response",
        "Address change notification",
        "DSN relay success notification",
        "Abuse/fraud feedback report",
    };
    return type >= 0 && static_cast<size_t>(type) < std::size(kTexts) ? kTexts[type] : "Undefined";
}

void ClsBounce::get_BounceAddress(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_bounceAddress);
}

void ClsBounce::get_BounceData(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_bounceData);
}

bool ClsBounce::examineEmail(ClsEmail& email) {
    // Held throughout, because the check works on the message inside `email`.
    CritSecExitor lock(&email);
    Email2* const message = email.get_email2_careful();
    // Comes before the two texts are emptied, so a failure leaves the previous results standing.
    if (!message) return failWith(m_log, "Email is empty");
    m_bounceType = BounceCheck(*message, m_log).checkEmail(emptiedText(m_bounceAddress), emptiedText(m_bounceData));
    m_log.LogDataLong("BounceType", m_bounceType);
    m_log.LogDataX("BounceAddress", m_bounceAddress);
    m_log.LogData("BounceTypeDescrip", getBounceTypeDescrip(m_bounceType));
    return true;
}

bool ClsBounce::ExamineEmail(ClsEmail& email) {
    MethodCall call(*this, "ExamineEmail");
    return call.ends(examineEmail(email));
}

bool ClsBounce::ExamineMime(const XString& mime) {
    MethodCall call(*this, "ExamineMime");
    const ClsRef<ClsEmail> email(ClsEmail::createNewCls());
    if (email) email->SetFromMimeText(mime);
    return call.ends(email && examineEmail(*email));
}

bool ClsBounce::ExamineEml(const XString& path) {
    MethodCall call(*this, "ExamineEml");
    StringBuffer mime;
    if (!mime.loadFromFile(path, &m_log)) return false;
    const ClsRef<ClsEmail> email(ClsEmail::createNewCls());
    SystemCerts* const certs = email ? email->getSystemCertsPtr() : nullptr;
    // `certs` is null as well when the object couldn't be created, so testing it first keeps
    // `email` from being dereferenced.
    return call.ends(certs && email->setFromMimeText(mime, true, *certs, false, m_log) && examineEmail(*email));
}
