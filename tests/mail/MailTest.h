#pragma once

// What the tests of e-mails and of their protocols share.
#include <memory>

#include "mail/email/object/ClsEmail.h"
#include "mime/MimeTest.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "support/Certs.h"
#include "support/Texts.h"

// What a member gets through its last argument; "(false)" when it fails.
template <typename Object, typename Result, typename... Parameters, typename... Arguments>
std::string got(const Ref<Object>& object, Result (Object::*member)(Parameters...), const Arguments&... arguments) {
    using Last = std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>;
    std::remove_reference_t<Last> out;
    if constexpr (std::is_void_v<Result>) {
        (*object.*member)(arguments..., out);
    } else if (!(*object.*member)(arguments..., out)) {
        return "(false)";
    }
    if constexpr (std::is_same_v<Last, XString&>) {
        return out.getUtf8();
    } else {
        return stringOf(out);
    }
}

inline Ref<ClsEmail> newEmail() { return Ref<ClsEmail>(ClsEmail::createNewCls()); }

inline bool load(const Ref<ClsEmail>& email, const std::string& mime) {
    Bytes bytes(mime);
    return email->SetFromMimeBytes(bytes);
}

inline Ref<ClsEmail> loaded(const std::string& mime) {
    Ref<ClsEmail> email = newEmail();
    EXPECT_TRUE(load(email, mime));
    return email;
}

inline std::string mimeOf(const Ref<ClsEmail>& email) { return got(email, &ClsEmail::GetMimeBinary); }

// Such as "mixed[alternative[plain,html],pdf]".
inline std::string shapeOf(const Email2& node) {
    const std::string type = node.getContentType();
    std::string shape = type.substr(type.find('/') + 1);
    for (int i = 0; i < node.getNumParts(); i++) shape += (i ? "," : "[") + shapeOf(*node.getPart(i));
    return node.getNumParts() ? shape + "]" : shape;
}
inline std::string shapeOf(const Ref<ClsEmail>& email) { return shapeOf(*email->get_email2_careful()); }

// With its key.
inline Ref<ClsCert> certObject(const TestCert& cert) {
    Ref<ClsCert> object(ClsCert::createNewCls());
    Bytes pfx(cert.pfx("pw"));
    EXPECT_TRUE(object->LoadPfxData(pfx, Text("pw")));
    return object;
}
