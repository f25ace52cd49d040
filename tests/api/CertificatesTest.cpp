/*
 * Takes one certificate with its private key through a PFX, an XML vault and a store, then signs
 * and encrypts with it and undoes both with what came out of the vault. Each step feeds the next,
 * so the steps that others depend on are asserted.
 */
#include <gtest/gtest.h>

#include <memory>

#include "zelvane/ZvBinDataU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCertChainU.h"
#include "zelvane/ZvCertStoreU.h"
#include "zelvane/ZvCertU.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvPfxU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTrustedRootsU.h"
#include "zelvane/ZvXmlCertVaultU.h"

TEST(Certificates, AKeyTravelsThroughPfxAndVaultAndOpensWhatItSigned) {
    const ZvString file(TEST_DATA_DIR "/pdf/signer.pem"), password("password"), other("other"), name("Ann (Signer)");
    ZvCertU cert;
    ZvPfxU pfx;
    ZvByteData bytes;
    ASSERT_TRUE(cert.LoadFromFile(file.getUtf16()) && pfx.AddCert(cert, true) &&
                pfx.ToBinary(password.getUtf16(), bytes));
    // A wrong password is refused, and the same object can then load the bytes with the right one.
    EXPECT_FALSE(pfx.LoadPfxBytes(bytes, other.getUtf16()));
    ASSERT_TRUE(pfx.LoadPfxBytes(bytes, password.getUtf16()));

    ZvXmlCertVaultU vault, loaded;
    ZvString xml;
    ASSERT_TRUE(vault.AddPfx(pfx) && vault.GetXml(xml) && loaded.LoadXml(xml.getUtf16()));
    ZvCertStoreU store;
    ASSERT_TRUE(store.LoadPfxData(bytes, password.getUtf16()));
    const std::unique_ptr<ZvCertU> found(store.FindCertBySubjectCN(name.getUtf16()));
    ASSERT_TRUE(found && found->HasPrivateKey());

    ZvCrypt2U sender, receiver;
    ZvBinDataU message;
    for (ZvCrypt2U* crypt : {&sender, &receiver}) crypt->put_CryptAlgorithm(ZvString("pki").getUtf16());
    // The message is changed in place: signed, then encrypted. The receiver has to undo this in
    // reverse order, with a key that it has only from the reloaded vault.
    ASSERT_TRUE(message.AppendBinary(bytes) && sender.SetSigningCert(*found) && sender.SetEncryptCert(cert) &&
                sender.OpaqueSignBd(message) && sender.EncryptBd(message));
    ASSERT_TRUE(receiver.UseCertVault(loaded) && receiver.DecryptBd(message) && receiver.OpaqueVerifyBd(message));
    EXPECT_EQ(message.get_NumBytes(), static_cast<int>(bytes.getSize()));

    const std::unique_ptr<ZvCertChainU> chain(receiver.GetSignerCertChain(0));
    ZvTrustedRootsU roots;
    ASSERT_TRUE(chain && chain->get_ReachesRoot() && chain->VerifyCertSignatures());
    // Reaching a root isn't enough: the chain is trusted only once the certificate has been added
    // to the roots.
    EXPECT_FALSE(chain->IsRootTrusted(roots));
    EXPECT_TRUE(roots.AddCert(cert) && chain->IsRootTrusted(roots));
}
