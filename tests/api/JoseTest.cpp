#include <gtest/gtest.h>

#include "zelvane/ZvJsonObjectU.h"
#include "zelvane/ZvJweU.h"
#include "zelvane/ZvJwsU.h"
#include "zelvane/ZvJwtU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvText.h"

TEST(Tokens, OneIsSignedEncryptedAndReadAgain) {
    ZvJwtU jwt;
    ZvString token, sealed, opened;
    ASSERT_TRUE(jwt.CreateJwt(zvText(u"HS256"), zvText(u"{\"sub\":\"\u00e9\"}"), zvText(u"secret"), token));

    ZvJsonObjectU header;
    header.Load(zvText(u"{\"alg\":\"dir\",\"enc\":\"A128GCM\"}"));
    ZvJweU jwe;
    ASSERT_TRUE(jwe.SetProtectedHeader(header) && jwe.SetWrappingKey(0, zvText(u"0123456789abcdef"), zvText(u"utf-8")));
    ASSERT_TRUE(jwe.Encrypt(token.getUtf16(), zvText(u"utf-8"), sealed));
    ASSERT_TRUE(jwe.LoadJwe(sealed.getUtf16()) && jwe.Decrypt(0, zvText(u"utf-8"), opened));

    ZvJwsU jws;
    ASSERT_TRUE(jws.LoadJws(opened.getUtf16()) && jws.SetMacKey(0, zvText(u"secret"), zvText(u"utf-8")));
    EXPECT_EQ(jws.Validate(0), 1);
    ASSERT_TRUE(jws.GetPayload(zvText(u"utf-8"), opened));
    EXPECT_STREQ(opened.getUtf8(), "{\"sub\":\"\xC3\xA9\"}");
}
