/*
 * Helpers that turn out-parameters, owned responses and raw HTTP messages into plain strings,
 * which a test can compare directly.
 */
#pragma once

#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpResponse.h"
#include "http/TestClient.h"
#include "support/Certs.h"
#include "support/Texts.h"

// What the tests of the client objects share.

using std::string;

using X = Text;

// A text property.
template <class Object, class Getter>
string get(Object& object, Getter getter) {
    X text;
    (object.*getter)(text);
    return text.str();
}

// Releases the response.
inline string bodyOf(ClsHttpResponse* given) {
    const Ref<ClsHttpResponse> response(given);
    return response ? stringOf(response->getBody()) : "no response";
}

// Takes the text between the first before and the next after, or up to the end if after is empty.
// If after isn't found, npos - start still exceeds what is left, so substr also runs to the end.
inline string between(const string& text, const string& before, const string& after) {
    const size_t at = text.find(before);
    if (at == text.npos) return "missing";
    const size_t start = at + before.size();
    return text.substr(start, after.empty() ? text.npos : text.find(after, start) - start);
}
inline string fieldOf(const string& message, const string& name) { return between(message, "\n" + name + ": ", "\r"); }
inline string payloadOf(const string& message) { return between(message, "\r\n\r\n", ""); }
