#include <vector>

#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/keys/KeyTest.h"
#include "support/Mutations.h"

namespace {

// A damaged file is refused, or gives a key that can be written again; never a crash or half a key.
TEST(SlowMutatedKeyFiles, FromPeers) {
    Workshop shop;
    std::vector<std::string> files, openSshBodies;
    for (const std::string type : {"rsa -b 1024", "dsa", "ecdsa", "ed25519"}) {
        if (type == "dsa" && !openSshKnowsDsa()) continue;
        shop.run("rm -f key; ssh-keygen -q -N '' -f key -t " + type);
        openSshBodies.push_back(shop.run("grep -v -e ----- key | base64 -d"));
        for (const char* command : {"cat key.pub", "ssh-keygen -e -f key", "puttygen key -o ppk && cat ppk"})
            files.push_back(shop.run(command));
    }
    shop.run("openssl ecparam -genkey -name prime256v1 -noout -out ec");
    for (const std::string options : {"-v2 aes128", "-v2 rc2", "-v1 PBE-SHA1-3DES", "-v1 PBE-MD5-DES"})
        files.push_back(shop.run(
            "openssl pkcs8 -provider legacy -provider default -topk8 -in ec -iter 1 -passout pass:word -outform DER " +
            options));
    files.push_back("Bag Attributes\n localKeyID: 01\n 1.2.3: 04\nKey Attributes\n X509v3 Key Usage: 10\n" +
                    shop.run("openssl ec -in ec -aes128 -passout pass:word"));

    ClsPrivateKey key;
    ClsPublicKey half;
    key.put_VerboseLogging(true);
    Mutations damaged(12000);
    damaged.m_most = 3;
    while (damaged.next()) {
        const bool isOpenSsh = damaged.below(4) == 0;
        std::string bytes = damaged.copyOf(damaged.anyOf(isOpenSsh ? openSshBodies : files));
        if (isOpenSsh) bytes = pemBlock("OPENSSH PRIVATE KEY", bytes);
        Bytes der;
        const bool loaded = key.LoadPkcs8Encrypted(Bytes(bytes), Text("word"));
        ASSERT_EQ(loaded, key.get_IsLoaded()) << toHex(bytes);
        ASSERT_EQ(loaded, key.getPublicKeyDer(true, der, key.mlog())) << toHex(bytes);
        const bool loadedHalf = half.LoadFromString(Text(bytes));
        ASSERT_NE(loadedHalf, half.get_Empty()) << toHex(bytes);
    }
}

}  // namespace
