/*
 * Answers a DIGEST-MD5 challenge and checks the proof that the server sends back. digestMd5 splits
 * the decoded challenge into directives, fills an Exchange from them, derives its ha1 and writes
 * the reply around the resulting hash. It must run before checkRspauth on the same object, since
 * it leaves in m_rspauth the value that the second challenge has to show. Without a session key
 * that member stays empty, and there is nothing to compare.
 */
#include "mail/common/_zvDigestMD5.h"

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvMd5.h"
#include "crypto/random/ZelvaneRand.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

namespace {

constexpr unsigned int kDigestSize = 16;
// The count goes into both the hash and the reply, and the two must agree.
constexpr char kNonceCount[] = "00000001";

// Owns the strings that it is split into. `quotes` is set for a whole challenge, where a quoted
// value such as "auth,auth-int" may contain a comma, and clear for the qop list once its quotes
// are gone.
struct Pieces : ExtPtrArraySb {
    Pieces(const StringBuffer& text, bool quotes) {
        m_ownsObjects = true;
        text.splitAndTrim(*this, ',', quotes, quotes);
    }
};

class Directives {
  public:
    explicit Directives(const char* base64) : m_pieces(decoded(base64), true) {}

    // The last one of exactly that name; empty when there is none.
    StringBuffer operator[](Text name) const {
        StringBuffer value;
        for (int i = 0; i < m_pieces.getSize(); i++) {
            const Text piece = textOf(*m_pieces.sbAt(i));
            // The first '=' ends the name, so a value such as "abc==" keeps its own.
            const size_t equals = piece.find('=');
            // The search goes on after a match, and unquote clears `value` first, so a later
            // duplicate replaces the earlier one.
            if (equals != npos && trimmed(piece.substr(0, equals)) == name) unquote(piece.substr(equals + 1), value);
        }
        return value;
    }

  private:
    static StringBuffer decoded(const char* base64) {
        StringBuffer text;
        ContentCoding::appendBase64(text, base64);
        return text;
    }
    static void unquote(Text raw, StringBuffer& value) {
        raw = trimmed(raw);
        value.clear();
        for (size_t i = 0; i < raw.size(); i++) {
            // Bare quotes are dropped and a backslash yields the character behind it: "a\"b" in
            // quotes becomes a"b. A backslash at the very end has nothing to escape and is kept.
            if (raw[i] != '"') value.appendChar(raw[i] == '\\' && i + 1 < raw.size() ? raw[++i] : raw[i]);
        }
    }

    Pieces m_pieces;
};

// The digest is 16 bytes.
void hashJoined(std::initializer_list<Text> pieces, unsigned char* digest) {
    DataBuffer joined;
    // Set before the first piece goes in, because the pieces can include the password.
    joined.m_secure = true;
    for (Text piece : pieces) {
        append(joined, piece);
        joined.appendChar(':');
    }
    // Each piece brought a colon, and the last one is surplus. Empty pieces still count: "a", "",
    // "b" are hashed as "a::b".
    joined.shorten(1);
    _zvMd5::digestData(joined, digest);
}

StringBuffer hexHashJoined(std::initializer_list<Text> pieces) {
    unsigned char digest[kDigestSize];
    hashJoined(pieces, digest);
    StringBuffer hex;
    // The result can be ha1, which takes the place of the password in the response.
    hex.setSecureBuf(true);
    DataBuffer::toHexString2(digest, sizeof digest, false, hex, true);
    wipeMemory(digest, sizeof digest);
    return hex;
}

// What both sides prove that they know. The names are those of RFC 2831, 2.1.2.1.
struct Exchange {
    Exchange() { ha1.setSecureBuf(true); }

    // "MD5-sess" hashes the password's hash once more with both nonces, so that it serves this login alone.
    void setSessionKey(const StringBuffer& username, const StringBuffer& password) {
        unsigned char secret[kDigestSize];
        hashJoined({textOf(username), textOf(realm), textOf(password)}, secret);
        // The inner hash goes in as 16 raw bytes, not as hex, and with an explicit length because
        // it may contain zeros.
        ha1 = hexHashJoined({Text(reinterpret_cast<char*>(secret), sizeof secret), textOf(nonce), textOf(cnonce)});
        wipeMemory(secret, sizeof secret);
    }
    StringBuffer responseFor(Text method) const {
        const StringBuffer ha2 = hexHashJoined({method, textOf(uri)});
        // Without qop, the count, the cnonce and "auth" stay out of the hash, just as digestMd5
        // then leaves qop out of the reply.
        if (!hasQop) return hexHashJoined({textOf(ha1), textOf(nonce), textOf(ha2)});
        return hexHashJoined({textOf(ha1), textOf(nonce), kNonceCount, textOf(cnonce), "auth", textOf(ha2)});
    }

    StringBuffer realm, nonce, cnonce, uri;
    StringBuffer ha1;
    bool hasQop = false;
};

void appendQuotedDirective(const char* name, StringBuffer value, StringBuffer& out) {
    // Backslashes are doubled first; the other way round, those added for the quotes would be
    // doubled too.
    value.replaceAllOccurances("\\", "\\\\");
    value.replaceAllOccurances("\"", "\\\"");
    out.append2(name, "=\"");
    out.append2(value.getString(), "\",");
}

}  // namespace

bool _zvDigestMD5::digestMd5(const StringBuffer& username, const StringBuffer& password, const char* method,
                             const char* service, const char* challenge, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "digestMd5_calc");
    out.clear();
    m_rspauth.clear();
    const Directives directives(challenge);
    const StringBuffer charset = directives["charset"], algorithm = directives["algorithm"], qop = directives["qop"];
    const bool isSession = algorithm.equalsIgnoreCase("MD5-sess");
    if (qop.getSize() && !Pieces(qop, false).containsString("auth", true))
        return failWith(log, "auth-int not supported.");
    if (!isSession && !isOneOf(textOf(algorithm), {"", "MD5"})) return failWith(log, "Unknown digest algorithm.");

    // Some servers name the plain "MD5" of HTTP, or nothing. Such a login has no cnonce, and hashes an empty one.
    if (!isSession) m_cnonce.clear();
    if (isSession && m_cnonce.getSize() == 0 && !ZelvaneRand::randomEncoded(16, "base64", m_cnonce)) return false;
    // Trimmed before it is copied, so that the hash and the directive hold the same text.
    m_cnonce.trim2();

    Exchange exchange;
    exchange.realm = directives["realm"];
    exchange.nonce = directives["nonce"];
    exchange.cnonce = m_cnonce;
    exchange.hasQop = qop.getSize() != 0;
    if (textOf(service) == "imap") exchange.uri.append("imap/");
    // The realm stands in the place of a host: with the service "imap", realm "example.org" gives
    // "imap/example.org".
    exchange.uri.append(exchange.realm);
    if (isSession) {
        exchange.setSessionKey(username, password);
        // The server's proof is the same hash with an empty method. It needs ha1, so the session
        // key comes first.
        m_rspauth = exchange.responseFor("");
    } else {
        exchange.ha1 = hexHashJoined({textOf(username), textOf(exchange.realm), textOf(password)});
    }

    if (charset.getSize()) out.append3("charset=", charset.getString(), ",");
    appendQuotedDirective("username", username, out);
    if (exchange.realm.getSize()) appendQuotedDirective("realm", exchange.realm, out);
    if (exchange.nonce.getSize()) appendQuotedDirective("nonce", exchange.nonce, out);
    out.append3("nc=", kNonceCount, ",");
    if (isSession) appendQuotedDirective("cnonce", m_cnonce, out);
    if (exchange.uri.getSize()) appendQuotedDirective("digest-uri", exchange.uri, out);
    return out.append3("response=", exchange.responseFor(method).getString(), exchange.hasQop ? ",qop=auth" : "");
}

bool _zvDigestMD5::checkRspauth(const char* challenge, LogBase& log) const {
    return m_rspauth.getSize() == 0 || m_rspauth.equalsIgnoreCase(Directives(challenge)["rspauth"]) ||
           failWith(log, "The server has not shown that it knows the password.");
}
