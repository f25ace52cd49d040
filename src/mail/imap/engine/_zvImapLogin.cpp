// LOGIN, and AUTHENTICATE with its mechanisms. Nothing that is made from the password is shown to anybody.

#include "core/base/ClsRef.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "http/ntlm/ClsNtlm.h"
#include "mail/common/_zvCramMD5.h"
#include "mail/common/_zvDigestMD5.h"
#include "mail/common/SecretText.h"
#include "mail/common/XOAuth2.h"
#include "mail/imap/engine/_zvImap.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mail/imap/parse/ImapResultSet.h"
#include "net/system/ZelvaneSSPI.h"

namespace {

constexpr char kHidden[] = "{PasswordOrCredentials}";

struct Secret : SecretText {
    Secret() = default;
    explicit Secret(const XString& text) : SecretText(text.getUtf8()) {}

    std::string_view view() const { return {getString(), getSize()}; }
    void appendQuoted(const StringBuffer& text) {
        appendChar('"');
        for (const char* p = text.getString(); *p; ++p) {
            if (*p == '"' || *p == '\\') appendChar('\\');
            appendChar(*p);
        }
        appendChar('"');
    }
};

struct Base64Of : Secret {
    Base64Of(const void* bytes, unsigned int n) { ContentCoding::encodeBase64_noCrLf(bytes, n, *this); }
    explicit Base64Of(const StringBuffer& text) : Base64Of(text.getString(), text.getSize()) {}
};

}  // namespace

bool _zvImap::loginImap(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "loginImap");
    Secret line;
    line.append("LOGIN ");
    line.appendQuoted(Secret(login.user));
    const std::string shown = "LOGIN " + quotedString(login.user.getUtf8()) + " \"<password>\"";
    line.append(" ");
    line.appendQuoted(Secret(login.password));
    if (line.containsAnyOf("\r\n")) return failWith(io.log, "A login name or password cannot contain a line break.");
    return !line.isIncomplete() && beginCommand(line.view(), shown, io) && getCompleteResponse(io) &&
           io.response.isOK(io.log);
}

// ---- The steps of an exchange ----

bool _zvImap::readToken(StringBuffer& token, const ImapIo& io) {
    if (awaitContinuation(io) != kContinuation) return false;
    return token.setString(std::string(trimmedView(io.response.entry(io.response.size() - 1).substr(1))).c_str());
}

bool _zvImap::sendToken(const StringBuffer& token, const ImapIo& io) {
    io.response.begin(m_tagLetters);  // the challenge is no part of the result
    return sendLine({token.getString(), token.getSize()}, token.getSize() > 1 ? kHidden : token.getString(), io);
}

bool _zvImap::beginAuthenticate(const char* mechanism, StringBuffer& challenge, const ImapIo& io) {
    const std::string text = std::string("AUTHENTICATE ") + mechanism;
    return beginCommand(text, text, io) && (readToken(challenge, io) || refuses(mechanism, io));
}

// Always false.
bool _zvImap::refuses(const char* mechanism, const ImapIo& io) {
    if (!m_seemsConnected) return false;
    io.response.isOK(io.log);  // logs what it says
    if (strcmp(mechanism, "PLAIN") == 0)
        return failWith(io.log, "Unexpected response from AUTHENTICATE PLAIN command.");
    return failWith(io.log, (std::string(mechanism) + " not implemented by this IMAP server.").c_str());
}

bool _zvImap::endAuthenticate(const ImapIo& io) {
    const Answer answer = awaitContinuation(io);
    return answer == kContinuation ? cancelAuthenticate(io) : answer == kTagged && io.response.isOK(io.log);
}

bool _zvImap::cancelAuthenticate(const ImapIo& io) {
    if (sendToken("*", io) && awaitContinuation(io) == kContinuation) handleSocketFailure();
    return false;
}

// ---- The mechanisms ----

bool _zvImap::authenticatePlain(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "authenticatePlain");
    DataBuffer message;
    message.m_secure = true;
    StringBuffer challenge;
    return message.append(login.authzId.getUtf8Sb()) && message.appendChar(0) &&
           message.append(login.user.getUtf8Sb()) && message.appendChar(0) &&
           message.append(login.password.getUtf8Sb()) && beginAuthenticate("PLAIN", challenge, io) &&
           sendToken(Base64Of(message.getData2(), message.getSize()), io) && endAuthenticate(io);
}

bool _zvImap::authenticateCramMd5(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "authenticateCramMd5");
    StringBuffer challenge;
    if (!beginAuthenticate("CRAM-MD5", challenge, io)) return false;
    DataBuffer decoded;
    ContentCoding::decodeBase64ToDb(challenge.getString(), challenge.getSize(), decoded);
    Secret answer;
    _zvCramMD5::generateData(Secret(login.user), Secret(login.password), decoded, answer);
    return sendToken(Base64Of(answer), io) && endAuthenticate(io);
}

bool _zvImap::authenticateDigestMd5(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "authenticateDigestMd5");
    StringBuffer challenge;
    if (!beginAuthenticate("DIGEST-MD5", challenge, io)) return false;
    _zvDigestMD5 digest;
    Secret answer;
    if (!digest.digestMd5(Secret(login.user), Secret(login.password), "AUTHENTICATE", "imap", challenge.getString(),
                          answer, io.log))
        return cancelAuthenticate(io);
    if (!sendToken(Base64Of(answer), io)) return false;
    // A server that doesn't know the password would leave its proof out.
    if (!readToken(challenge, io)) return io.response.isOK(io.log) && digest.checkRspauth("", io.log);
    if (!digest.checkRspauth(challenge.getString(), io.log)) return cancelAuthenticate(io);
    return sendToken("", io) && endAuthenticate(io);
}

bool _zvImap::authenticateNTLM(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "authenticateNTLM");
    const ClsRef<ClsNtlm> ntlm(ClsNtlm::createNewCls());
    if (!ntlm) return false;
    ntlm->prepareLogin(login.user, login.password, login.domain);
    XBurnAfterUsing type1, type3;
    StringBuffer challenge;
    if (!ntlm->genType1(type1, io.log) || !beginAuthenticate("NTLM", challenge, io) ||
        !sendToken(type1.getUtf8Sb(), io))
        return false;
    if (!readToken(challenge, io)) return refuses("NTLM", io);
    if (!ntlm->genType3(XString(challenge.getString()), type3, io.log)) {
        io.log.LogError("Failed to generate NTLM Type 3 message.");
        return cancelAuthenticate(io);
    }
    return sendToken(type3.getUtf8Sb(), io) && endAuthenticate(io);
}

bool _zvImap::authenticateNtlmSspi(const ImapLogin& login, const ImapIo& io) {
    struct Exchange : PackageExchange3 {
        Exchange(_zvImap& imap, const ImapIo& io) : imap(imap), io(io) {}
        bool send(const DataBuffer& token) { return imap.sendToken(Base64Of(token.getData2(), token.getSize()), io); }
        bool exchangePackage(DataBuffer& serverToken, const DataBuffer& clientToken) override {
            StringBuffer text;
            if (!send(clientToken) || !imap.readToken(text, io)) return false;
            ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), serverToken);
            return true;
        }
        bool sendFinal(const DataBuffer& clientToken) override { return send(clientToken) && imap.endAuthenticate(io); }
        void giveUp() override { imap.cancelAuthenticate(io); }

        _zvImap& imap;
        const ImapIo& io;
    } exchange(*this, io);
    StringBuffer challenge;
    if (!beginAuthenticate("NTLM", challenge, io)) return false;
    return ZelvaneSSPI::authenticate("NTLM", {login.domain, login.user, login.password}, exchange, io.log) ||
           failWith(io.log, "NTLM authentication failed");
}

bool _zvImap::xoauth2Imap(const ImapLogin& login, const ImapIo& io) {
    LogContextExitor context(io.log, "xoauth2Imap");
    Secret line;
    line.append("AUTHENTICATE XOAUTH2 ");
    if (!appendXOAuth2Response(login.user.getUtf8(), login.password.getUtf8(), line) ||
        !beginCommand(line.view(), "AUTHENTICATE XOAUTH2 <base64_token>", io))
        return false;
    const Answer answer = awaitContinuation(io);
    if (answer != kContinuation) return answer == kTagged && io.response.isOK(io.log);
    // A refusal comes as a challenge, and wants an empty answer.
    logXOAuth2Refusal(std::string(io.response.entry(io.response.size() - 1).substr(1)).c_str(), io.log);
    return sendLine("", "", io) && endAuthenticate(io);
}
