#include "net/proxy/LoginChallenges.h"

#include <initializer_list>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "net/proxy/ProxyDigest.h"

// Challenges and their parameters are both set apart by commas. Only a parameter has "=" behind its first word.
static bool isParameter(const char* piece) {
    piece += strcspn(piece, " \t=");
    piece += strspn(piece, " \t");
    return *piece == '=';
}

void LoginChallenges::addField(const char* value) {
    ExtPtrArraySb pieces;
    pieces.m_ownsObjects = true;
    StringBuffer(value).splitAndTrim(pieces, ',', true, true);
    bool isFirst = true;
    for (int i = 0; i < pieces.getSize(); ++i) {
        const StringBuffer& piece = *pieces.sbAt(i);
        if (piece.getSize() == 0) continue;
        if (isFirst || !isParameter(piece.getString())) {
            appendString(piece.getString());
        } else if (StringBuffer* const challenge = sbAt(getSize() - 1)) {
            challenge->append2(", ", piece.getString());
        }
        isFirst = false;
    }
}

static bool isOf(const StringBuffer& challenge, const char* scheme) {
    return challenge.beginsWithIgnoreCase(scheme) && strchr(" \t", challenge.charAt(zvStrLen(scheme)));
}

const char* LoginChallenges::firstOf(const char* scheme, const char* other) const {
    for (int i = 0; i < getSize(); ++i) {
        if (isOf(*sbAt(i), scheme)) return scheme;
        if (isOf(*sbAt(i), other)) return other;
    }
    return nullptr;
}

bool LoginChallenges::getToken(const char* scheme, StringBuffer& token) const {
    token.clear();
    for (int i = 0; i < getSize() && token.getSize() == 0; ++i) {
        if (!isOf(*sbAt(i), scheme)) continue;
        token.setString(sbAt(i)->getString() + zvStrLen(scheme));
        token.trim2();
    }
    return token.getSize() > 0;
}

void LoginChallenges::appendMethods(StringBuffer& out) const {
    for (int i = 0; i < getSize(); ++i) {
        StringBuffer method(*sbAt(i));
        method.chopAtFirstChar(' ');
        out.append2(i > 0 ? ", " : "", method.getString());
        StringBuffer challenge(*sbAt(i));
        challenge.removeCharOccurances('"');
        for (const char* hash : {"SHA-256", "SHA-512-256"}) {
            StringBuffer parameter("algorithm=");
            parameter.append(hash);
            if (challenge.containsSubstringNoCase(parameter.getString())) out.append2(" with ", hash);
        }
    }
}

void LoginChallenges::explainFailure(const char* who, bool hasLogin, const char* method, StringBuffer& out) const {
    const bool takesDigest = findProxyDigest(*this);
    const bool isSet = *method != 0;
    const bool takesSet = zvStrICmp(method, "digest") == 0 ? takesDigest : isSet && has(method);
    out.setString(who);
    if (has("Bearer")) {
        out.append(" wants a bearer token: AuthToken takes one.");
    } else if (getSize() > 0 && !takesDigest && !firstOf("Basic", "NTLM")) {
        out.append(" offers only logins that aren't possible here: ");
        appendMethods(out);
    } else if (!hasLogin) {
        out.append(" wants a login name and a password.");
    } else if (getSize() > 0 && isSet && !takesSet) {
        out.append3(" doesn't offer the login method that is set, ", method, ", but these: ");
        appendMethods(out);
    } else {
        out.append(" has refused the login name or the password.");
    }
}
