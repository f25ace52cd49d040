#include <gtest/gtest.h>

#include <memory>

#include "support/SystemStandIns.h"
#include "zelvane/ZvCertStoreU.h"
#include "zelvane/ZvCertU.h"
#include "zelvane/ZvCreateCSU.h"
#include "zelvane/ZvCspU.h"
#include "zelvane/ZvJsonObjectU.h"
#include "zelvane/ZvKeyContainerU.h"
#include "zelvane/ZvPrivateKeyU.h"
#include "zelvane/ZvPublicKeyU.h"
#include "zelvane/ZvText.h"

// Wine's ends the process when it is asked for its providers.
static const StandInLibrary kWithoutCng("ncrypt.dll", StandInLibrary::kMissing);

TEST(WindowsKeys, AKeyFromAPvkFileGoesIntoAContainer) {
    ZvPrivateKeyU key;
    ASSERT_TRUE(key.LoadPvkFile(zvText(u"" TEST_DATA_DIR "/windows/strong.pvk"), zvText(u"secret")));
    ZvKeyContainerU container;
    ASSERT_TRUE(container.CreateContainer(zvText(u"Zelvane Exported Test"), true));
    EXPECT_TRUE(container.ImportPrivateKey(key, true));
    EXPECT_TRUE(std::unique_ptr<ZvPublicKeyU>(container.GetPublicKey(true)));
    ZvJsonObjectU providers;
    EXPECT_TRUE(container.GetStorageProviders(providers));
    EXPECT_GT(providers.SizeOfArray(zvText(u"legacy")), 0);
    EXPECT_TRUE(container.DeleteContainer());
    EXPECT_EQ(ZvCspU().SetHashAlgorithm(zvText(u"sha1")), 160);
}

TEST(WindowsKeys, AStoreFromTheFactoryTakesACertificate) {
    const std::unique_ptr<ZvCertStoreU> store(ZvCreateCSU().CreateMemoryStore());
    ZvCertU cert;
    ASSERT_TRUE(store && cert.LoadFromFile(zvText(u"" TEST_DATA_DIR "/windows/ec.pem")));
    EXPECT_TRUE(store->AddCertificate(cert));
    EXPECT_EQ(store->get_NumEmailCerts(), 1);
}
