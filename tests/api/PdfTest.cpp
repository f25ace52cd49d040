#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "support/TempDir.h"
#include "zelvane/ZvCertU.h"
#include "zelvane/ZvJsonObjectU.h"
#include "zelvane/ZvPdfU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"

TEST(Pdf, SignedInTheBackgroundAndVerified) {
    const TempDir dir;
    const ZvString in(TEST_DATA_DIR "/pdf/pdftex.pdf"), key(TEST_DATA_DIR "/pdf/signer.pem"),
        out(dir.path("a.pdf").c_str());
    ZvPdfU pdf;
    ZvCertU cert, signer;
    ZvJsonObjectU json;
    ASSERT_TRUE(cert.LoadFromFile(key.getUtf16()) && pdf.SetSigningCert(cert) && pdf.LoadFile(in.getUtf16()));
    const std::unique_ptr<ZvTaskU> task(pdf.SignPdfAsync(json, out.getUtf16()));
    ASSERT_TRUE(task && task->Run() && task->Wait(60000) && task->GetResultBool());

    ASSERT_TRUE(pdf.LoadFile(out.getUtf16()));
    EXPECT_EQ(pdf.get_NumPages(), 1);
    EXPECT_EQ(pdf.get_NumSignatures(), 1);
    EXPECT_FALSE(pdf.GetSignerCert(0, signer));
    EXPECT_FALSE(pdf.VerifySignature(1, json));
    EXPECT_TRUE(pdf.VerifySignature(0, json) && pdf.GetSignerCert(0, signer));
    ZvString name;
    signer.get_SubjectCN(name);
    EXPECT_STREQ(name.getAnsi(), "Ann (Signer)");
}
