#pragma once

#include "core/base/MethodCall.h"
#include "pki/algorithms/ClsRsa.h"

// A public member of ClsRsa. They differ in how bytes come in and go out, so each is three steps:
//
//     Call call(*this, "EncryptStringENC");
//     return call.endsWithEncoded(call.readText(text) && rsaEncryptBytes(call.input, …, call.result, m_log), out);
//
// The result is made apart from the output, which may therefore be the input too.
class ClsRsa::Call : public MethodCall {
  public:
    Call(ClsRsa& rsa, const char* name) : MethodCall(rsa, name), m_rsa(rsa) {}

    // ---- Into `input` ----
    bool readText(const XString& text);
    bool readSignedText(const XString& text);  // in a charset that isn't known, too
    bool readEncoded(const XString& encoded) { return decode(encoded, input); }
    bool decode(const XString& encoded, DataBuffer& out);  // false when a text that isn't blank gives no bytes

    // ---- From `result`, if all went well. Otherwise the output is emptied, but for the one that is changed in place.
    bool endsWithBytes(bool ok, DataBuffer& out);
    bool endsInPlace(bool ok, DataBuffer& data) { return ok ? endsWithBytes(true, data) : ends(false); }
    bool endsWithEncoded(bool ok, XString& out, const char* logName = nullptr);
    bool endsWithText(bool ok, XString& out);  // it ends at a zero character

    SecretBytes input, result;

  private:
    ClsRsa& m_rsa;
};
