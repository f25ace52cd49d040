/*
 * Checks key files against ssh-keygen and puttygen, in both directions. A key is generated and
 * written in each private format, the other programs read or convert these files, and the results
 * are loaded again. The public key line is the measure throughout: it has to be the same after
 * every route.
 */
#include "SshTesting.h"
#include "support/Command.h"

namespace {

// A failing command is recorded with its output, but the test goes on.
std::string output(const std::string& command) {
    std::string printed;
    EXPECT_EQ(runCommand(command, &printed), 0) << command << "\n" << printed;
    return printed;
}

// Whatever isn't rsa, dsa or ed25519 is taken for the name of a curve.
bool generate(ClsSshKey& key, const std::string& type) {
    if (type == "rsa") return key.GenerateRsaKey(1024, 65537);
    if (type == "dsa") return key.GenerateDsaKey(1024);
    return type == "ed25519" ? key.GenerateEd25519Key() : key.GenerateEcdsaKey(Text(type));
}

void expectPeersAgree(const std::string& type, bool encrypts) {
    SCOPED_TRACE(type);
    const TempDir dir;
    // The ä makes the test fail if the programs turn the password into different bytes.
    const std::string password = encrypts ? "pässword" : "";
    // Some builds of OpenSSH have no DSA. The checks with ssh-keygen are left out then, and those
    // with puttygen remain.
    const bool isKnownToSsh = type != "dsa" || openSshKnowsDsa();
    const auto key = make<ClsSshKey>(), again = make<ClsSshKey>();
    ASSERT_TRUE(generate(*key, type));
    // A public key is a single line, so the line break has to come out as a space.
    key->put_Comment(Text("jo\nat home"));
    key->put_Password(Text(password));
    again->put_Password(Text(password));
    Text line, text, lineAgain;
    ASSERT_TRUE(key->ToOpenSshPublicKey(line));
    EXPECT_PRED2(has, line.str(), " jo at home");

    ASSERT_TRUE(key->ToOpenSshPrivateKey(encrypts, text));
    ASSERT_TRUE(key->SaveText(text, Text(dir.path("ours"))));
    if (isKnownToSsh) {
        EXPECT_EQ(output("ssh-keygen -y -P '" + password + "' -f " + dir.path("ours")), line.str() + "\n");
    }
    ASSERT_TRUE(key->ToPuttyPrivateKey(encrypts, text));
    // The same file serves as old and new passphrase, so a converted key stays encrypted just as
    // ours was.
    const std::string convert =
        "puttygen --old-passphrase " + dir.write("pw", password) + " --new-passphrase " + dir.path("pw");
    // The formats are crossed: our PuTTY file becomes their OpenSSH file, and our OpenSSH file
    // becomes their PuTTY file.
    output(convert + " " + dir.write("ours.ppk", text.str()) + " -O private-openssh-new -o " + dir.path("theirs"));
    output(convert + " " + dir.path("ours") + " -O private -o " + dir.path("theirs.ppk"));

    ASSERT_TRUE(again->LoadText(Text(dir.path("theirs")), text)) << logOf(again);
    ASSERT_TRUE(again->FromOpenSshPrivateKey(text)) << logOf(again);
    EXPECT_TRUE(again->get_IsPrivateKey());
    EXPECT_TRUE(again->ToOpenSshPublicKey(lineAgain));
    EXPECT_EQ(lineAgain.str(), line.str());
    ASSERT_TRUE(again->FromPuttyPrivateKey(Text(TempDir::read(dir.path("theirs.ppk"))))) << logOf(again);
    EXPECT_TRUE(again->ToOpenSshPublicKey(lineAgain));
    EXPECT_EQ(lineAgain.str(), line.str());

    ASSERT_TRUE(key->GenFingerprint(text));
    // Takes what follows the last space, which is the hash without the type and the size.
    const std::string digits = text.str().substr(text.str().rfind(' ') + 1);
    if (isKnownToSsh) {
        EXPECT_PRED2(has, output("ssh-keygen -l -E md5 -f " + dir.write("pub", line.str())), "MD5:" + digits);
    }
}

TEST(SshKeyPeer, OtherProgramsReadOurFilesAndWeTheirs) { expectPeersAgree("ed25519", false); }

TEST(SlowSshKeyPeer, EveryTypeAlsoEncrypted) {
    for (const char* type : {"rsa", "dsa", "P-256", "secp384r1", "nistp521", "ed25519"}) {
        expectPeersAgree(type, false);
        expectPeersAgree(type, true);
    }
}

TEST(SshKeyPeer, LongCommentInRfc4716) {
    const TempDir dir;
    const auto key = make<ClsSshKey>();
    // "grüße " has 8 bytes, as ü and ß take two each, so 25 rounds make exactly 200.
    std::string comment;
    while (comment.size() < 200) comment += "grüße ";
    ASSERT_TRUE(key->GenerateEd25519Key());
    key->put_Comment(Text(comment));
    Text text, line;
    ASSERT_TRUE(key->ToRfc4716PublicKey(text));
    // awk prints lines that are too long, so no output is right. LC_ALL=C makes it count bytes
    // rather than characters, and the CR is removed so that it doesn't count.
    EXPECT_EQ(output("tr -d '\\r' <" + dir.write("pub", text.str()) + " | LC_ALL=C awk 'length > 72'"), "");
    ASSERT_TRUE(key->FromRfc4716PublicKey(text));
    ASSERT_FALSE(key->get_IsPrivateKey());
    EXPECT_EQ(textOf(key, &ClsSshKey::get_Comment), comment);
    // ssh-keygen prints an imported key without its comment, so ours has to go before the lines
    // are compared.
    key->put_Comment(Text());
    ASSERT_TRUE(key->ToOpenSshPublicKey(line));
    EXPECT_EQ(output("ssh-keygen -i -f " + dir.path("pub")), line.str() + "\n");
}

TEST(SshKeyPeer, OlderPemForm) {
    const TempDir dir;
    output("ssh-keygen -q -t ecdsa -m PEM -N secret -f " + dir.path("key"));
    const auto key = make<ClsSshKey>();
    EXPECT_FALSE(key->FromOpenSshPrivateKey(Text(TempDir::read(dir.path("key")))));
    key->put_Password(Text("secret"));
    EXPECT_TRUE(key->FromOpenSshPrivateKey(Text(TempDir::read(dir.path("key")))));
    // A public key isn't accepted as a private one, and the failed load also drops the key that
    // was there, as the next line shows.
    EXPECT_FALSE(key->FromOpenSshPrivateKey(Text(output("ssh-keygen -e -m PKCS8 -f " + dir.path("key.pub")))));
    EXPECT_EQ(textOf(key, &ClsSshKey::get_KeyType), "empty");
}

TEST(SshKey, RefusesWhatSshCannotUse) {
    const auto key = make<ClsSshKey>();
    Text text;
    ASSERT_TRUE(key->GenerateEd25519Key());
    EXPECT_FALSE(key->ToOpenSshPrivateKey(true, text) || key->ToPuttyPrivateKey(true, text));  // no password
    // The failed call leaves no key behind, not even the Ed25519 key from before.
    EXPECT_FALSE(key->GenerateEcdsaKey(Text("secp256k1")) || key->get_IsPrivateKey());
    EXPECT_FALSE(key->GenerateRsaKey(512, 65537) || key->GenerateRsaKey(1024, 4) || key->GenerateDsaKey(1000));
    EXPECT_FALSE(key->ToOpenSshPublicKey(text) || key->GenFingerprint(text));
}

}  // namespace
