/*
 * Decides by name whether a value is a secret, and masks such values in URLs. Names are first
 * reduced to small letters and digits, so that spelling variants meet the same word lists.
 * appendMaskedUrl handles the password before the host, then leaves the rest to
 * appendMaskedParams, which copies the text piece by piece.
 */
#include "core/log/SecretNames.h"

#include <algorithm>
#include <string>

#include "core/strings/StringBuffer.h"

using Text = std::string_view;

// In small letters, without what stands between words.
static std::string plainName(Text name) {
    std::string plain;
    for (char c : name) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) plain += c;
    }
    return plain;
}

static bool containsSecretWord(const std::string& plain) {
    constexpr const char* kWords[] = {"token",  "secret",  "password",        "passwd",
                                      "apikey", "authkey", "subscriptionkey", "passphrase"};
    return std::any_of(std::begin(kWords), std::end(kWords),
                       [&](const char* word) { return plain.find(word) != plain.npos; });
}

bool SecretNames::isSecret(Text name) { return containsSecretWord(plainName(name)); }

// Whoever has a signed URL has what it gives access to.
static bool isSecretParam(Text name) {
    // These short names must match as a whole, since they also occur inside harmless words: "code"
    // is hidden, "zipcode" isn't. The longer words are looked for anywhere in the name.
    constexpr const char* kNames[] = {"key", "sig",  "code", "auth", "authorization",
                                      "pwd", "pass", "pin",  "jwt",  "assertion"};
    const std::string plain = plainName(name);
    return containsSecretWord(plain) || plain.find("signature") != plain.npos ||
           std::find(std::begin(kNames), std::end(kNames), plain) != std::end(kNames);
}

static void append(Text text, StringBuffer& out) { out.appendN(text.data(), static_cast<unsigned int>(text.size())); }

static void appendMaskedParams(Text text, StringBuffer& out) {
    const size_t begin = std::min(text.find_first_of("?#"), text.size());
    append(text.substr(0, begin), out);
    for (text.remove_prefix(begin); !text.empty();) {
        // The search starts at 1 because the separator stays at the front of its parameter; so
        // each round also consumes something and the loop ends. Blanks and line ends separate too:
        // "?sig=x HTTP/1.1" becomes "?sig=*** HTTP/1.1".
        const Text param = text.substr(0, text.find_first_of("?#& \r\n", 1));
        text.remove_prefix(param.size());
        const size_t equals = param.find('=');
        const bool hides = equals != param.npos && isSecretParam(param.substr(0, equals));
        append(hides ? param.substr(0, equals + 1) : param, out);
        if (hides) out.append("***");
    }
}

void SecretNames::appendMaskedUrl(Text text, StringBuffer& out) {
    const size_t slashes = text.find("//");
    // The "//" counts as the start of the host part only if no single slash, '?', '#' or '@' comes
    // before it; one inside a query is thus ignored.
    const size_t begin = slashes != text.npos && slashes == text.find_first_of("/?#@") ? slashes + 2 : 0;
    const size_t at = text.substr(0, text.find('/', begin)).rfind('@');
    const size_t colon = text.find(':', begin);
    if (at != text.npos && colon < at) {
        append(text.substr(0, colon + 1), out);
        out.append("***");
        text.remove_prefix(at);
    }
    appendMaskedParams(text, out);
}
