#include "http/rest/RestAuth.h"

#include "core/base/ClsBase.h"
#include "core/codings/ContentCoding.h"
#include "core/log/FailWith.h"
#include "http/HttpText.h"
#include "http/rest/RestRequest.h"

void RestAuth::clear() {
    if (m_object) m_object->decRefCount();
    m_object = nullptr;
    m_basic.secureClear();
    m_kind = kNone;
}

bool RestAuth::setBasic(const XString& user, const XString& password, LogBase& log) {
    clear();
    XBurnAfterUsing both;
    if (!both.appendX(user) || !both.appendUtf8(":") || !both.appendX(password) ||
        !m_basic.setSecString(m_basicKey, both.getUtf8(), log))
        return false;
    m_kind = kBasic;
    return true;
}

void RestAuth::set(Kind kind, ClsBase& object) {
    object.incRefCount();
    clear();
    m_object = &object;
    m_kind = kind;
}

bool RestAuth::makeValue(RestRequest&, StringBuffer& value, SocketParams&, LogBase& log) {
    XBurnAfterUsing both;
    return m_basic.getSecStringX(m_basicKey, both, log) && value.append("Basic ") &&
           ContentCoding::encodeBase64_noCrLf(both.getUtf8(), both.getSizeUtf8(), value);
}

bool RestAuth::sign(RestRequest& request, SocketParams& params, LogBase& log) {
    if (m_kind == kNone || (m_kind != kOAuth1InQuery && request.fields.hasField("Authorization"))) return true;
    StringBuffer value;
    value.setSecureBuf(true);
    if (!makeValue(request, value, params, log) || !checkFieldValue("Authorization", value, log)) return false;
    if (value.getSize() > 0) request.fields.addMimeField("Authorization", value.getString(), false, log);
    return true;
}
