#include <map>
#include <set>

#include "core/containers/_zvParamSet.h"
#include "core/log/LogContextExitor.h"
#include "http/auth/ClsAuthAzureStorage.h"
#include "http/HttpText.h"
#include "http/rest/RestRequest.h"
#include "http/rest/RestSigners.h"
#include "http/signing/SigningText.h"

namespace {

// What a shared key signs: items with a line feed between them.
class StringToSign {
  public:
    StringToSign(const RestRequest& request, const char* account) : m_request(request), m_account(account) {
        m_query.loadUrlQueryParamString(request.query, true);
    }

    void makeForTable(bool isLite) {
        if (!isLite) addVerbAnd({"Content-MD5", "Content-Type"});
        addFields({"x-ms-date"});
        addResource(true);
    }

    void makeForOthers(bool isLite) {
        if (isLite) {
            addVerbAnd({"Content-MD5", "Content-Type", kNoDate});
        } else {
            addVerbAnd({"Content-Encoding", "Content-Language"});
            addLength();
            addFields({"Content-MD5", "Content-Type", kNoDate, "If-Modified-Since", "If-Match", "If-None-Match",
                       "If-Unmodified-Since", "Range"});
        }
        addMsFields();
        addResource(isLite);
    }

    StringBuffer text;

  private:
    static constexpr const char* kNoDate = "";  // x-ms-date stands in for Date

    void addFields(std::initializer_list<const char*> names) {
        for (const char* name : names) {
            m_request.getField(name, text);
            text.appendChar('\n');
        }
    }

    void addVerbAnd(std::initializer_list<const char*> names) {
        text.append2(m_request.verb.getString(), "\n");
        addFields(names);
    }

    void addLength() {
        StringBuffer length, version;
        m_request.getField("Content-Length", length);
        m_request.getField("x-ms-version", version);
        text.append2(length.equals("0") && version.compare("2015-02-21") >= 0 ? "" : length.getString(), "\n");
    }

    void addMsFields() {
        std::set<std::string> names;
        for (int i = 0; i < m_request.fields.getNumFields(); ++i) {
            StringBuffer name(m_request.fields.getMimeField(i)->getName());
            name.toLowerCase();
            if (name.beginsWith("x-ms-")) names.insert(name.getString());
        }
        for (const std::string& name : names) {
            text.append2(name.c_str(), ":");
            addFields({name.c_str()});
        }
    }

    void addResource(bool isShort) {
        text.append3("/", m_account, m_request.path.getString());
        if (isShort) {
            if (m_query.hasParam("comp") >= 0 && text.append("?comp=")) m_query.getParam("comp", text);
            return;
        }
        std::map<std::string, std::multiset<std::string>> sorted;
        for (int i = 0; i < m_query.getNumParams(); ++i) {
            StringBuffer name, value;
            m_query.getParamByIndex(i, name, value);
            sorted[name.getString()].insert(value.getString());
        }
        for (const auto& [name, values] : sorted) {
            text.append2("\n", name.c_str());
            const char* separator = ":";
            for (const std::string& value : values) text.append2(std::exchange(separator, ","), value.c_str());
        }
    }

    const RestRequest& m_request;
    const char* const m_account;
    _zvParamSet m_query;
};

void addMissingFields(const ClsAuthAzureStorage& settings, MimeHeader& fields, LogBase& log) {
    StringBuffer now;
    getHttpDate(now);
    if (!fields.hasField("x-ms-date")) fields.addMimeField("x-ms-date", now.getString(), false, log);
    XString version;
    settings.get_XMsVersion(version);
    if (!fields.hasField("x-ms-version")) fields.replaceMimeFieldUtf8("x-ms-version", version.getUtf8(), log);
}

}  // namespace

bool signForAzureStorage(const ClsAuthAzureStorage& settings, RestRequest& request, StringBuffer& value,
                         SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "signForAzureStorage");
    XString scheme, service, account;
    XBurnAfterUsing encodedKey;
    settings.get_Scheme(scheme);
    settings.get_Service(service);
    settings.get_Account(account);
    settings.get_AccessKey(encodedKey);
    DataBuffer key, mac;
    key.m_secure = true;
    ContentCoding::decodeBase64ToDb(encodedKey.getUtf8(), encodedKey.getSizeUtf8(), key);
    if (key.empty()) return failWith(log, "No Azure storage access key.");
    if (!request.forceLength(params, log)) return false;
    request.forbidFolding();
    addMissingFields(settings, request.fields, log);

    StringToSign items(request, account.getUtf8());
    const bool isLite = !scheme.equalsIgnoreCaseUtf8("SharedKey");
    const bool isTable = !service.equalsIgnoreCaseUtf8("blob") && !service.equalsIgnoreCaseUtf8("queue") &&
                         !service.equalsIgnoreCaseUtf8("file");
    if (isTable) {
        items.makeForTable(isLite);
    } else {
        items.makeForOthers(isLite);
    }
    Hmac::doHMAC(items.text.getString(), items.text.getSize(), key.getData2(), key.getSize(), _zvHash::idSha256, mac,
                 log);
    return value.append3(scheme.isEmpty() ? "SharedKeyLite" : scheme.getUtf8(), " ", account.getUtf8()) &&
           value.appendChar(':') && appendPlainBase64(mac, value);
}
