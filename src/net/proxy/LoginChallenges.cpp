#include "net/proxy/LoginChallenges.h"

#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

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

void LoginChallenges::logRefusal(const char* who, LogBase& log) const {
    if (getSize() == 0) return;
    StringBuffer cause(who);
    cause.append(" wants a valid login: ");
    for (int i = 0; i < getSize(); ++i) cause.append2(i > 0 ? ", " : "", strAt(i));
    log.LogDataSb("cause", cause);
}

bool appendBasicLogin(const char* name, const char* password, StringBuffer& value) {
    StringBuffer both;
    both.setSecureBuf(true);
    both.append3(name, ":", password);
    value.append("Basic ");
    return ContentCoding::encodeBase64_noCrLf(both.getString(), both.getSize(), value);
}
