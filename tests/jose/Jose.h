#pragma once

#include <gtest/gtest.h>

#include <string>

#include "jose/ClsJwe.h"
#include "jose/ClsJws.h"
#include "jose/ClsJwt.h"
#include "json/ClsJsonObject.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "support/Certs.h"
#include "support/Texts.h"

using X = Text;

inline std::string base64url(const std::string& bytes) {
    StringBuffer text;
    DataBuffer::encodeDB2("base64url", bytes.data(), static_cast<unsigned int>(bytes.size()), text);
    return text.getString();
}

inline Ref<ClsJsonObject> json(const std::string& text) {
    Ref<ClsJsonObject> object(ClsJsonObject::createNewCls());
    EXPECT_TRUE(object->Load(X(text))) << text;
    return object;
}

struct KeyPair {
    explicit KeyPair(const std::string& text) {
        EXPECT_TRUE(secret->LoadPem(X(text)) || secret->LoadJwk(X(text)));
        open.reset(secret->GetPublicKey());
    }
    Ref<ClsPrivateKey> secret{ClsPrivateKey::createNewCls()};
    Ref<ClsPublicKey> open;
};

inline bool logs(const ClsBase& object, const char* text) { return has(lastErrorText(object), text); }

// What a loaded JWE holds for a recipient, or "refused".
inline std::string decrypted(ClsJwe& jwe, const std::string& token, int index = 0) {
    XString text;
    return jwe.LoadJwe(X(token)) && jwe.Decrypt(index, X("utf-8"), text) ? text.getUtf8() : "refused";
}
