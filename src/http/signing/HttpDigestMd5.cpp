#include "http/signing/HttpDigestMd5.h"

#include <cstdio>
#include <initializer_list>

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/Pieces.h"
#include "http/signing/SigningText.h"
#include "net/proxy/LoginChallenges.h"

namespace {

void hexMd5(std::initializer_list<const char*> pieces, StringBuffer& out) {
    StringBuffer text;
    text.setSecureBuf(true);
    for (const char* piece : pieces) text.append2(piece, ":");
    out.clear();
    appendHexDigest(text.getString(), text.getSize() - 1, _zvHash::idMd5, out);
}

void unquote(StringBuffer& value) {
    if (value.charAt(0) != '"') return;
    StringBuffer plain;
    for (const char* p = value.getString() + 1; *p && *p != '"'; ++p) plain.appendChar(*p == '\\' && p[1] ? *++p : *p);
    value.takeSb(plain);
}

void appendQuoted(const char* name, const char* value, StringBuffer& out) {
    out.append2(name, "=\"");
    for (; *value; ++value) {
        if (*value == '"' || *value == '\\') out.appendChar('\\');
        out.appendChar(*value);
    }
    out.appendChar('"');
}

struct Challenge {
    explicit Challenge(const char* text) {
        for (const StringBuffer& piece : Pieces(text + strcspn(text, " \t"), ',', Pieces::kOutsideQuotes)) {
            NameAndValue parameter(piece);
            parameter.trim();
            unquote(parameter.value);
            if (parameter.name.equalsIgnoreCase("realm")) realm = parameter.value;
            if (parameter.name.equalsIgnoreCase("nonce")) nonce = parameter.value;
            if (parameter.name.equalsIgnoreCase("algorithm")) algorithm = parameter.value;
            if (parameter.name.equalsIgnoreCase("qop")) qop = parameter.value;
            if (parameter.name.equalsIgnoreCase("opaque")) opaque = parameter.value;
        }
        algorithm.trim2();
    }

    bool isMd5() const {
        return algorithm.getSize() == 0 || algorithm.equalsIgnoreCase("md5") || algorithm.equalsIgnoreCase("md5-sess");
    }
    bool offersAuth() const {
        for (StringBuffer& offered : Pieces(qop, ',')) {
            offered.trim2();
            if (offered.equalsIgnoreCase("auth")) return true;
        }
        return false;
    }

    StringBuffer realm, nonce, algorithm, qop, opaque;
};

}  // namespace

const StringBuffer* HttpDigestMd5::findChallenge(const LoginChallenges& offered) {
    for (int i = 0; i < offered.getSize(); ++i) {
        const StringBuffer& challenge = *offered.sbAt(i);
        if (challenge.beginsWithIgnoreCase("Digest ") && Challenge(challenge.getString()).isMd5()) return &challenge;
    }
    return nullptr;
}

bool HttpDigestMd5::calculateResponseHdr(const char* login, const char* password, const char* verb, const char* uri,
                                         const char* challenge, StringBuffer& value, LogBase& log, unsigned int n) {
    LogContextExitor context(log, "calcDigestAuthHeader");
    {
        LogContextExitor params(log, "params");
        log.LogData("login", login);
        log.LogData("httpMethod", verb);
        log.LogData("httpUri", uri);
    }
    value.clear();
    log.LogData("WwwAuthenticate", challenge);
    const Challenge asked(challenge);
    log.LogDataSb("realm", asked.realm);
    log.LogDataSb("nonce", asked.nonce);
    log.LogDataSb("algorithm", asked.algorithm);
    log.LogDataSb("qop", asked.qop);
    if (asked.qop.getSize() > 0 && !asked.offersAuth())
        return failWith(log, "Unsupported qop for HTTP digest authentication.");
    if (strpbrk(login, "\r\n")) return failWith(log, "The login has a line end.");

    const char* const qop = asked.qop.getSize() > 0 ? "auth" : "";
    char count[9];
    snprintf(count, sizeof count, "%08x", n);
    StringBuffer cnonce, response;
    if (!calculateResponse(asked.algorithm.getString(), asked.nonce.getString(), login, asked.realm.getString(),
                           password, verb, qop, uri, cnonce, response, count))
        return false;
    appendQuoted("Digest username", login, value);
    appendQuoted(", realm", asked.realm.getString(), value);
    appendQuoted(", nonce", asked.nonce.getString(), value);
    appendQuoted(", uri", uri, value);
    if (asked.algorithm.getSize() > 0) appendQuoted(", algorithm", asked.algorithm.getString(), value);
    if (*qop) value.append2(", qop=auth, nc=", count);
    if (*qop || asked.algorithm.equalsIgnoreCase("md5-sess")) appendQuoted(", cnonce", cnonce.getString(), value);
    appendQuoted(", response", response.getString(), value);
    if (asked.opaque.getSize() > 0) appendQuoted(", opaque", asked.opaque.getString(), value);
    return true;
}

bool HttpDigestMd5::calculateResponse(const char* algorithm, const char* nonce, const char* login, const char* realm,
                                      const char* password, const char* verb, const char* qop, const char* uri,
                                      StringBuffer& cnonce, StringBuffer& response, const char* nc) {
    DataBuffer random;
    if (!ZelvaneRand::randomBytes(4, random)) return false;
    cnonce.clear();
    appendLowerHex(random, cnonce);
    StringBuffer ha1;
    ha1.setSecureBuf(true);
    digestCalcHA1(algorithm, login, realm, password, nonce, cnonce.getString(), ha1);
    digestCalcResponse(ha1.getString(), nonce, nc, cnonce.getString(), qop, verb, uri, response);
    return true;
}

void HttpDigestMd5::digestCalcHA1(const char* algorithm, const char* login, const char* realm, const char* password,
                                  const char* nonce, const char* cnonce, StringBuffer& ha1) {
    hexMd5({login, realm, password}, ha1);
    if (zvStrICmp(algorithm, "md5-sess") == 0) hexMd5({ha1.getString(), nonce, cnonce}, ha1);
}

void HttpDigestMd5::digestCalcResponse(const char* ha1, const char* nonce, const char* nc, const char* cnonce,
                                       const char* qop, const char* verb, const char* uri, StringBuffer& response) {
    StringBuffer ha2;
    hexMd5({verb, uri}, ha2);
    if (*qop) return hexMd5({ha1, nonce, nc, cnonce, qop, ha2.getString()}, response);
    hexMd5({ha1, nonce, ha2.getString()}, response);
}
