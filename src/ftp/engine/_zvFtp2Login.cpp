// Logging in: at the server, or through an FTP proxy.

#include <cstring>

#include "core/log/LogNull.h"
#include "core/strings/parse/_zvStdio.h"
#include "core/text/NameBytes.h"
#include "crypto/kdf/OneTimePassword.h"
#include "ftp/engine/_zvFtp2.h"

namespace {

// Replaces the password by the one-time password (RFC 2289) that the reply asks for, if it does.
bool answerChallenge(const FtpReply& reply, XString& password, LogBase& log) {
    constexpr unsigned int kMostOfAlgorithm = 39, kMostOfSeed = 195;
    constexpr int kMostRounds = 100000;
    const char* challenge = reply.text.findSubstr("otp-md");
    if (!challenge) challenge = reply.text.findSubstr("otp-sha1");
    StringBuffer algorithm, digits, seed;
    if (!challenge || !reply.says("required for skey") ||
        _zvStdio::_zvSscanf3(challenge, "%s %s %s", &algorithm, &digits, &seed) != 3 || !digits.isDecimalNumber(false))
        return true;
    const int count = digits.getSize() > 9 ? -1 : digits.intValue();
    if (algorithm.getSize() > kMostOfAlgorithm || seed.getSize() > kMostOfSeed || count < 0 || count > kMostRounds)
        return failWith(log, "The one-time password challenge is not acceptable.");

    log.LogDataSb("OtpAlgorithm", algorithm);
    log.LogDataLong("OtpCount", count);
    log.LogDataSb("OtpSeed", seed);
    log.LogInfo("Using OTP...");
    const char* hash = "md5";
    if (algorithm.equalsIgnoreCase("otp-sha1")) hash = "sha1";
    if (algorithm.equalsIgnoreCase("otp-md4")) hash = "md4";
    StringBuffer answer;
    answer.setSecureBuf(true);
    OneTimePassword::calculateOtp(password.getAnsi(), seed.getString(), count, hash, answer);
    return password.setFromSbUtf8(answer);
}

StringBuffer trimmed(StringBuffer text) {
    text.trim2();
    return text;
}

StringBuffer joined(const StringBuffer& first, const char* between, const StringBuffer& second) {
    StringBuffer text(first);
    text.append2(between, second.getString());
    return text;
}

}  // namespace

void _zvFtp2::put_FtpPassword(const XString& password, LogBase& log) {
    m_password.setSecString(m_secretKey, password.getUtf8(), log);
    m_loginVerified = false;
}

void _zvFtp2::get_FtpPassword(XString& out) {
    LogNull quiet;
    out.setSecureX(true);
    m_password.getSecStringX(m_secretKey, out, quiet);
}

bool _zvFtp2::afterSuccessfulLogin(const FtpIo& io) {
    m_loginVerified = true;
    io.log.LogInfo("FTP authentication successful.");
    if (!hasQuirk(kNoTypeAfterLogin)) return setTransferMode(m_binaryMode, true, io);
    io.log.LogInfo("Skipping mode selection, authentication is successful.");
    m_typeIsBinary = true;
    return true;
}

// Otherwise the environment's charset decides whether a name with an accent is let in.
void _zvFtp2::chooseLoginCharset(const StringBuffer& user, const StringBuffer& password, const FtpIo& io) {
    if (user.is7bit(0) && password.is7bit(0)) return;
    FtpReply features;
    const bool mayAsk = m_chosenCharset.copy().getSize() == 0 && m_autoFeat && !hasQuirk(kNoFeat);
    if (mayAsk && simpleCommandUtf8("FEAT", nullptr, features, io) && features.text.containsSubstringNoCase("UTF8"))
        m_commandCharset.setString("utf-8");

    StringBuffer bytes;
    bytes.setSecureBuf(true);
    const StringBuffer charset = m_commandCharset.copy();
    if (appendNameBytes(user, charset.getString(), bytes) && appendNameBytes(password, charset.getString(), bytes))
        return;
    io.log.LogInfo("Auto-setting command charset to utf-8 because it lacks a letter of the username or password.");
    m_commandCharset.setString("utf-8");
}

bool _zvFtp2::Login(const FtpIo& io) {
    LogContextExitor context(io.log, "Login");
    m_loginVerified = false;
    const StringBuffer user = m_username.copy();
    XString password;
    get_FtpPassword(password);
    chooseLoginCharset(user, password.getUtf8Sb(), io);

    FtpReply reply;
    if (!exchange("USER", user.getString(), reply, io)) return false;
    if (reply.wantsMore()) {
        if (!answerChallenge(reply, password, io.log) || !exchange("PASS", password.getUtf8(), reply, io)) return false;
    }
    if (reply.wantsMore() && !exchange("ACCT", m_account.copy().getString(), reply, io)) return false;
    return reply.isSuccess() && afterSuccessfulLogin(io);
}

bool _zvFtp2::sendUserPassUtf8(const char* user, const char* pass, const char* acct, const FtpIo& io) {
    LogContextExitor context(io.log, "sendUserPass");
    m_lastReply.clear();
    FtpReply reply;
    if (exchange("USER", user, reply, io) && reply.wantsMore() && exchange("PASS", pass, reply, io) &&
        reply.wantsMore())
        exchange("ACCT", acct, reply, io);
    return reply.isSuccess();
}

bool _zvFtp2::LoginProxy(const FtpProxy& proxy, const FtpIo& io) {
    StringBuffer name("LoginProxy");
    name.append(proxy.method);
    LogContextExitor context(io.log, name.getString());
    m_loginVerified = false;
    return tellProxy(proxy, io) && afterSuccessfulLogin(io);
}

bool _zvFtp2::tellProxy(const FtpProxy& proxy, const FtpIo& io) {
    constexpr int kUsualPort = 21;
    XString password;
    get_FtpPassword(password);
    const StringBuffer user = m_username.copy(), host = m_hostname.copy(), &proxyUser = proxy.username.getUtf8Sb();
    StringBuffer port;
    port.append(m_port.load());
    const StringBuffer hostAndPort = joined(host, ":", port), &target = m_port == kUsualPort ? host : hostAndPort;

    const auto atProxy = [&] { return sendUserPassUtf8(proxyUser.getString(), proxy.password.getUtf8(), nullptr, io); };
    const auto as = [&](const StringBuffer& name, const char* account = nullptr) {
        return sendUserPassUtf8(name.getString(), password.getUtf8(), account, io);
    };
    FtpReply reply;
    switch (proxy.method) {
        case 1:
            return atProxy() && site(host.getString(), io) && as(user);
        case 2:
            return as(joined(user, "@", target));
        case 3:
            return atProxy() && as(trimmed(joined(trimmed(user), "@", target)));
        case 4:
            return as(trimmed(joined(joined(trimmed(user), "@", target), " ", proxyUser)), proxy.password.getUtf8());
        case 5:
            return atProxy() && exchange("OPEN", host.getString(), reply, io) &&
                   (reply.isSuccess() || reply.wantsMore()) && as(user);
        case 6:
            return sendUserPassUtf8(trimmed(joined(trimmed(proxyUser), "@", host)).getString(), nullptr, nullptr, io) &&
                   as(user);
        case 7:
            return atProxy() && site(hostAndPort.getString(), io) && as(user);
        case 8:
            return password.appendUtf8("@") && password.appendX(proxy.password) &&
                   as(joined(joined(user, "@", proxyUser), "@", target));
        case 9:
            return atProxy() && as(user);
        default:
            return failWith(io.log, "Invalid ProxyMethod.");
    }
}
