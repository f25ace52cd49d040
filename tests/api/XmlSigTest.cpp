#include <gtest/gtest.h>

#include "zelvane/ZvString.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvXmlDSigGenU.h"
#include "zelvane/ZvXmlDSigU.h"

TEST(XmlSignatures, OneIsMadeAndVerified) {
    ZvXmlDSigGenU generator;
    generator.put_SigLocation(zvText(u"r"));
    ZvString signedXml;
    ASSERT_TRUE(generator.SetHmacKey(zvText(u"6b6579"), zvText(u"hex")));
    ASSERT_TRUE(
        generator.AddSameDocRef(zvText(u""), zvText(u"sha256"), zvText(u"EXCL_C14N"), zvText(u""), zvText(u"")));
    ASSERT_TRUE(generator.CreateXmlDSig(zvText(u"<r>\u00e9</r>"), signedXml));

    ZvXmlDSigU verifier;
    ASSERT_TRUE(verifier.LoadSignature(signedXml.getUtf16()));
    EXPECT_FALSE(verifier.VerifySignature(true));
    ASSERT_TRUE(verifier.SetHmacKey(zvText(u"a2V5"), zvText(u"base64")));
    EXPECT_TRUE(verifier.VerifySignature(true));
}
