// Files of the mail queue: header fields with the envelope and all settings, and right behind them the message.
#include <algorithm>
#include <map>
#include <string>

#include "core/platform/Psdk.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/hash/_zvMd5.h"
#include "mail/common/SecretText.h"
#include "mail/manager/ClsRadiZivCall.h"
#include "mime/entity/MimeMessage2.h"

using namespace mimetext;

namespace {

constexpr char kVersionField[] = "x-SENDQUAY-Version";
constexpr const char* kEncipheredFields[] = {"x-smtpPort",      "x-smtpHost",         "x-smtpUsername",
                                             "x-smtpPassword",  "x-smtpDomain",       "x-smtpAuthMethod",
                                             "x-socksPassword", "x-httpProxyPassword"};
constexpr const char* kOtherFields[] = {"x-sendMime",
                                        "x-from",
                                        "x-bounceAddr",
                                        "x-recipients",
                                        "x-sendIndividual",
                                        "x-startTls",
                                        "x-ssl",
                                        "x-autoGenMsgId",
                                        "x-clientIpAddr",
                                        "x-heloHostname",
                                        "x-dsnNotify",
                                        "x-dsnEnvid",
                                        "x-dsnRet",
                                        "x-socksVersion",
                                        "x-socksPort",
                                        "x-socksUsername",
                                        "x-socksHostname",
                                        "x-httpProxyPort",
                                        "x-httpProxyAuthMethod",
                                        "x-httpProxyUsername",
                                        "x-httpProxyHostname",
                                        kVersionField,
                                        "x-accessToken",
                                        "x-zvBcc"};

// The queue's service and existing files have the built-in key text, which is no secret.
struct FieldCipher {
    FieldCipher() {
        SecretText keyText;
        if (!zvGetEnv("ZELVANE_SENDQUAY_KEY", keyText) || keyText.getSize() == 0) keyText.setString("k7rdmue");
        unsigned char key[16], zeros[16] = {};
        _zvMd5::digestString(keyText, key);
        settings.setKeyLength(128, _zvCrypt::kAes);
        settings.m_secretKey.copyData(key, sizeof key);
        settings.setIV2(zeros, sizeof zeros);
    }

    _zvCryptAes2 aes;
    _zvSymSettings settings;
};

// Both replace the text; an empty one stays so.
bool sendquayEncryptString(StringBuffer& text, LogBase& log) {
    if (text.getSize() == 0) return true;
    FieldCipher cipher;
    SecretBytes plain;
    DataBuffer encrypted;
    const bool ok = plain.append(text) && cipher.aes.encryptAll(cipher.settings, plain, encrypted, log);
    text.secureClear();
    return ok && encrypted.encodeDB("base64", text);
}

bool sendquayDecryptString(StringBuffer& text, LogBase& log) {
    if (text.getSize() == 0) return true;
    FieldCipher cipher;
    SecretBytes plain;
    DataBuffer encrypted;
    encrypted.appendEncoded(text.getString(), "base64");
    // The cipher leaves padding that is wrong where it is.
    return encrypted.getSize() % cipher.aes.m_blockSize == 0 &&
           cipher.aes.decryptAll(cipher.settings, encrypted, plain, log) && plain.getSize() < encrypted.getSize() &&
           isUnicodeText(textOf(plain)) && assign(text, textOf(plain));
}

// Of the fields with which a queue file begins; 0 for anything else, such as a mail that merely mentions them.
size_t queueBlockSize(Text file) {
    if (!beginsWith(file, "x-sendMime:")) return 0;
    for (size_t start = 0, end; (end = file.find('\n', start)) != npos; start = end + 1) {
        const Text line = file.substr(start, end - start);
        if (line.empty() || line == "\r") break;
        if (beginsWith(line, kVersionField)) return end + 1;
    }
    return 0;
}

}  // namespace

// Their values, deciphered; empty for those that are missing.
class ClsRadiZiv::QueueFields {
  public:
    bool read(const MimeHeader& header, LogBase& log) {
        for (const char* name : kOtherFields) header.getMimeFieldUtf8(name, m_values[name].getUtf8Sb_rw());
        for (const char* name : kEncipheredFields) {
            StringBuffer& value = emptiedSecret(m_values[name]);
            header.getMimeFieldUtf8(name, value);
            if (sendquayDecryptString(value, log)) continue;
            log.LogData("field", name);
            return failWith(log, "A field of the queue file cannot be deciphered.");
        }
        return true;
    }

    bool readBlock(Text block, LogBase& log) {
        StringBuffer text = stringOf(block);
        for (const char* fold : {"\r\n ", "\r\n\t"})
            text.replaceAllOccurances(fold, "");  // it may be inside an address
        MimeHeader header;
        header.loadWholeText(text.getString(), text.getSize(), 0, nullptr, log);
        return read(header, log);
    }

    const XString& operator[](const char* name) const { return m_values[name]; }
    bool says(const char* name, const char* value) const { return m_values[name].equalsUtf8(value); }

  private:
    mutable std::map<std::string, XString> m_values;
};

// ---- Writing ----

void ClsRadiZiv::addSendquayHeadersM(MimeMessage2& header, LogBase& log) {
    LogContextExitor context(log, "addSendquayHeadersM");
    const auto add = [&](const char* name, const char* text) {
        SecretText value(text);
        if (std::find(std::begin(kEncipheredFields), std::end(kEncipheredFields), Text(name)) !=
            std::end(kEncipheredFields))
            sendquayEncryptString(value, log);
        header.addReplaceHeaderFieldUtf8(name, value.getString(), log);
    };
    const auto addNumber = [&](const char* name, int number) { add(name, std::to_string(number).c_str()); };
    const auto addSwitch = [&](const char* name, bool on) { add(name, on ? "yes" : "no"); };
    XString text;
    addNumber("x-smtpPort", m_smtp.m_smtpPort);
    add("x-smtpHost", m_smtp.m_smtpHost.getString());
    add("x-smtpUsername", m_smtp.m_smtpUsername.getUtf8());
    m_smtp.m_smtpPassword.get(text);
    add("x-smtpPassword", text.getUtf8());
    add("x-smtpDomain", m_smtp.m_smtpLoginDomain.getUtf8());
    add("x-smtpAuthMethod", m_smtp.m_smtpAuthMethod.getString());
    addSwitch("x-sendIndividual", m_sendIndividual);
    addSwitch("x-startTls", m_smtp.m_startTls);
    addSwitch("x-ssl", m_smtp.m_smtpSsl);
    addSwitch("x-autoGenMsgId", m_autoGenMessageId);
    add("x-clientIpAddr", m_clientIpAddress.getString());
    add("x-heloHostname", m_smtp.m_heloHostname.getString());
    add("x-dsnNotify", m_smtp.m_dsnNotify.getString());
    add("x-dsnEnvid", m_smtp.m_dsnEnvid.getString());
    add("x-dsnRet", m_smtp.m_dsnRet.getString());
    if (get_SocksVersion()) {
        addNumber("x-socksVersion", get_SocksVersion());
        addNumber("x-socksPort", get_SocksPort());
        get_SocksUsername(text);
        add("x-socksUsername", text.getUtf8());
        get_SocksPassword(text);
        add("x-socksPassword", text.getUtf8());
        get_SocksHostname(text);
        add("x-socksHostname", text.getUtf8());
    }
    if (hasHttpProxy()) {
        addNumber("x-httpProxyPort", m_httpProxyPort);
        add("x-httpProxyAuthMethod", m_httpProxyAuthMethod.getUtf8());
        add("x-httpProxyUsername", m_httpProxyUsername.getUtf8());
        add("x-httpProxyHostname", m_httpProxyHostname.getUtf8());
        add("x-httpProxyPassword", m_httpProxyPassword.getUtf8());
    }
    add(kVersionField, "9.5.0.90");
}

// ---- Reading: the settings become the object's, and stay ----

void ClsRadiZiv::applySmtpAccount(const QueueFields& fields) {
    const StringBuffer formerHost(m_smtp.m_smtpHost);
    put_SmtpHost(fields["x-smtpHost"]);
    // A token goes before a password, and isn't for others.
    if (!m_smtp.m_smtpHost.equals(formerHost) || !m_smtp.m_smtpUsername.equalsX(fields["x-smtpUsername"]))
        m_smtp.m_oauth2AccessToken.secureClear();
    put_SmtpPort(fields["x-smtpPort"].intValue());
    put_SmtpUsername(fields["x-smtpUsername"]);
    put_SmtpPassword(fields["x-smtpPassword"]);
    put_SmtpLoginDomain(fields["x-smtpDomain"]);
    put_SmtpAuthMethod(fields["x-smtpAuthMethod"]);
    m_log.LogDataSb("SmtpHost", m_smtp.m_smtpHost);
    m_log.LogDataLong("SmtpPort", m_smtp.m_smtpPort);
    m_log.LogDataX("SmtpLogin", m_smtp.m_smtpUsername);
}

void ClsRadiZiv::applyRoute(const QueueFields& fields) {
    m_smtp.m_smtpPort = fields["x-smtpPort"].intValue();
    put_StartTLS(fields.says("x-startTls", "yes"));
    put_SmtpSsl(fields.says("x-ssl", "yes"));
    put_ClientIpAddress(fields["x-clientIpAddr"]);
    put_HeloHostname(fields["x-heloHostname"]);
    put_DsnNotify(fields["x-dsnNotify"]);
    put_DsnEnvid(fields["x-dsnEnvid"]);
    put_DsnRet(fields["x-dsnRet"]);
    put_SocksVersion(fields["x-socksVersion"].intValue());
    put_SocksPort(fields["x-socksPort"].intValue());
    put_SocksHostname(fields["x-socksHostname"]);
    put_SocksUsername(fields["x-socksUsername"]);
    put_SocksPassword(XString(fields["x-socksPassword"].getUtf8()));
    put_HttpProxyHostname(fields["x-httpProxyHostname"]);
    put_HttpProxyPort(fields["x-httpProxyPort"].intValue());
    put_HttpProxyAuthMethod(fields["x-httpProxyAuthMethod"]);
    put_HttpProxyUsername(fields["x-httpProxyUsername"]);
    put_HttpProxyPassword(fields["x-httpProxyPassword"]);
}

bool ClsRadiZiv::sendMimeOrQueued(const XString& from, const XString& recipients, const DataBuffer& mime,
                                  SocketParams& params) {
    constexpr size_t kShortestMessage = 20;
    const Text file = textOf(mime);
    const size_t blockSize = from.isEmpty() && recipients.isEmpty() ? queueBlockSize(file) : 0;
    if (blockSize == 0)
        return sendMimeBytes(from.getUtf8(), recipients.getUtf8(), file.data(), sizeOf(file), false, params);

    m_log.LogInfo("Found SENDQUAY headers...");
    LogContextExitor context(m_log, "sendquay_send");
    clearGoodBadAddrs();
    const Text message = file.substr(blockSize);
    QueueFields fields;
    if (message.size() < kShortestMessage || !fields.readBlock(file.substr(0, blockSize), m_log)) return false;
    applySmtpAccount(fields);
    applyRoute(fields);
    const XString& reversePath = fields[fields["x-bounceAddr"].isEmpty() ? "x-from" : "x-bounceAddr"];
    return sendMimeBytes(reversePath.getUtf8(), fields["x-recipients"].getUtf8(), message.data(), sizeOf(message),
                         false, params);
}

static void restoreBcc(ClsEmail& email, const XString& recipients, LogBase& log) {
    ExtPtrArray mailboxes;
    mailboxes.m_ownsObjects = true;
    _zvEmailAddress::parseAndLoadList(recipients.getUtf8(), mailboxes, 0, log);
    LogNull quiet;
    for (int i = 0; i < mailboxes.getSize(); i++) {
        const auto& mailbox = *static_cast<const _zvEmailAddress*>(mailboxes.elementAt(i));
        if (email.hasRecipient(StringBuffer(mailbox.m_address.getString()))) continue;
        if (log.m_verboseLogging) log.LogData("restoreBcc", mailbox.m_address.getString());
        email.addBccUtf8(mailbox.m_friendlyName.getString(), mailbox.m_address.getString(), quiet);
    }
}

ClsEmail* ClsRadiZiv::LoadQueuedEmail(const XString& path) {
    MethodCall call(*this, "LoadQueuedEmail");
    ClsRef<ClsEmail> email(loadEml(path));
    DataBuffer file;
    if (!email || !file.loadFileX(path, m_log)) return call.ends(kNoEmail);
    const Text block = textOf(file).substr(0, queueBlockSize(textOf(file)));
    if (block.empty() && !email->get_email2_careful()->hasHeaderField("x-smtpHost")) {
        m_log.LogInfo("This file isn't from the mail queue. The SMTP settings stay as they are.");
        return call.ends(email.release());
    }
    QueueFields fields;
    if (!(block.empty() ? fields.read(email->get_email2_careful()->header(), m_log) : fields.readBlock(block, m_log)))
        return call.ends(kNoEmail);

    applySmtpAccount(fields);
    if (fields.says("x-startTls", "yes")) put_StartTLS(true);
    if (fields.says("x-ssl", "yes")) put_SmtpSsl(true);
    if (fields.says("x-autoGenMsgId", "no")) put_AutoGenMessageId(false);
    for (const char* name : kEncipheredFields) email->removeHeaderField(name);
    for (const char* name : kOtherFields) email->removeHeaderField(name);
    if (!fields["x-bounceAddr"].isEmpty()) email->put_BounceAddress(fields["x-bounceAddr"]);
    restoreBcc(*email, fields["x-recipients"], m_log);
    return call.ends(email.release());
}
