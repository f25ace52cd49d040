/*
 * Signs mail with DKIM and DomainKeys and verifies it again, first against our own code and then
 * against dkimpy, dkimproxy and a real name server. A helper derived from ClsDkim holds a private
 * key for both schemes and the matching public key, so that most checks need no DNS; signedCopy
 * makes the text that verifies then judges, often after a change. Signatures our signer would
 * refuse to make are built by hand from the lower hashing functions. The tests with outside
 * programs need Python, dnsmasq, dkimproxy and the right to open a network namespace.
 */
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "mail/dkim/ClsDkim.h"
#include "mail/dkim/DkimDigests.h"
#include "mime/header/MimeParser.h"
#include "mime/MimeTest.h"
#include "objects/ClsBinData.h"
#include "peers/PeerServer.h"
#include "peers/TestCa.h"
#include "publickey/rsa/Rsa2.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// Each | stands for a CRLF. The header has what canonicalization treats differently: two blanks
// after a colon, a folded line with a tab, a field name twice in different case, and raw UTF-8.
// The body adds blanks at line ends, a line of a lone tab, and empty lines at the end.
const std::string kHeader = lines("Received: r|From: A <a@example.org>|To:  b@x,|\t c@x |X: 1|x: 2|Subject: Grüße||");
const std::string kMessage = kHeader + lines(" one \t two  |\t|three||  ||");

struct Key {
    explicit Key(unsigned int bits) {
        LogNull log;
        _zvPublicKey key;
        key.initNewKey(_zvPublicKey::kRsa);
        // make_key wants the size in bytes, so 1024 bits are passed as 128.
        Rsa2::make_key(bits / 8, 65537, *key.getRsaKey_careful(), log);
        key.toPrivateKeyPem(true, privatePem.getUtf8Sb_rw(), log);
        key.toPublicKeyPem(false, publicPem.getUtf8Sb_rw(), log);
        DataBuffer der;
        key.toPubKeyDer(false, der, log);
        StringBuffer base64;
        base64.appendBase64(der.getData2(), der.getSize());
        record = "v=DKIM1; k=rsa; p="s + base64.getString();
    }
    // Made once at the first call and then shared, since generating an RSA key for each test would
    // be slow.
    static const Key& usual() {
        static const Key key(1024);
        return key;
    }
    XString privatePem, publicPem;
    std::string record;
};

struct Dkim : ClsDkim {
    explicit Dkim(const Key& key = Key::usual()) {
        const XString selector("s"), domain("example.org");
        put_DkimDomain(domain);
        put_DkimSelector(selector);
        put_DomainKeyDomain(domain);
        put_DomainKeySelector(selector);
        EXPECT_TRUE(LoadDkimPk(key.privatePem, XString()));
        EXPECT_TRUE(LoadDomainKeyPk(key.privatePem, XString()));
        // The blanks around the selector are deliberate: the key must still be found for s=s. With
        // it loaded, verifying a signature of s at example.org needs no DNS.
        EXPECT_TRUE(LoadPublicKey(XString(" s "), domain, key.publicPem));
    }
    std::string signedCopy(const std::string& text, bool domainKeys = false) {
        ClsBinData message;
        message.m_data.append(text.data(), text.size());
        EXPECT_TRUE(domainKeys ? DomainKeySign(message) : DkimSign(message));
        return stringOf(message.m_data);
    }
    // Index 0 is the topmost signature field, which is the one added last, because signing puts
    // its field in front.
    bool verifies(const std::string& text, bool domainKeys = false, int index = 0) {
        DataBuffer message;
        message.borrowData(text.data(), text.size());
        return domainKeys ? VerifyDomainKeySignature(index, message, nullptr)
                          : VerifyDkimSignature(index, message, nullptr);
    }
    std::string info() const {
        XString text;
        get_VerifyInfo(text);
        return text.getUtf8();
    }
};

// A right signature over whatever the tags say, as our signer would never make it.
std::string signedWithTags(const std::string& tags, const std::string& names, const std::string& text, uint64_t limit) {
    LogNull log;
    DataBuffer bytes, digest, signature;
    bytes.borrowData(text.data(), text.size());
    const DkimMessage message(bytes);
    StringBuffer field, bodyHash;
    // The text must contain an empty line; the body starts 4 bytes after it is found. The limit is
    // hashed independently of any l= in the tags, so a test can make the two disagree.
    dkim::computeBodyHash(std::string_view(text).substr(text.find("\r\n\r\n") + 4), dkim::Canon::Simple, 7, limit,
                          bodyHash);
    // There is no c= tag, which means simple/simple, hence Canon::Simple in both hashes. The
    // blanks around a= are allowed by the tag syntax and must be tolerated.
    field.append(("DKIM-Signature: a = rsa-sha256 ; d=example.org; s=s; h=" + names + "; " + tags + " bh=").c_str());
    field.append2(bodyHash.getString(), "; b=");
    // The order is fixed: the body hash has to be in the field before the header hash is taken,
    // and that hash covers the field with its b= still empty. Only then may the signature be
    // appended.
    dkim::computeDkimMessageHash(message, dkim::Canon::Simple, 7, names, field.getString(), nullptr, digest, log);
    _zvPublicKey key;
    key.loadAnyString(true, Key::usual().privatePem, log);
    Rsa2::signPss(digest.getData2(), digest.getSize(), *key.getRsaKey_careful(), 7, -1, signature, log);
    field.appendBase64(signature.getData2(), signature.getSize());
    return field.getString() + "\r\n"s + text;
}

}  // namespace

TEST(Dkim, RelaxedBodies) {
    struct Collector : MimeParser::Sink {
        void take(const char* bytes, size_t n) override { text.append(bytes, n); }
        std::string text;
    };
    const std::string longLine = std::string(32767, 'a');
    // Lines of blanks alone count as empty and vanish at the end, and a last line without CRLF
    // gets one. In the fourth case a bare CR keeps the blank before it, while the blank before a
    // bare LF goes. In the last case the two blanks lie at offsets 32767 and 32768, on both sides
    // of a power of two, and must still shrink to one.
    const std::string cases[][2] = {{"", ""},
                                    {" |\t||", ""},
                                    {"a  b\t", "a b|"},
                                    {"  a \r b \n \0 |||"s, " a \r b\n \0|"s},
                                    {longLine + "  " + longLine + " b", longLine + " " + longLine + " b|"}};
    for (const auto& c : cases) {
        Collector out;
        const std::string body = lines(c[0]);
        MimeParser::dkimRelaxedBodyCanon(body.data(), body.size(), out);
        EXPECT_EQ(out.text, lines(c[1]));
    }
}

TEST(Dkim, SignsAndReports) {
    Dkim dkim;
    // The list omits from, which the signer has to add by itself, as the h= below shows.
    dkim.put_DkimHeaders(XString("subject:dkim-signature"));
    const std::string once = dkim.signedCopy(kMessage);
    EXPECT_EQ(once.find(lines("DKIM-Signature: v=1; a=rsa-sha256; c=relaxed/relaxed; q=dns/txt;| d=example.org; s=s;|"
                              " h=subject:dkim-signature:from;| bh=")),
              0u);
    // Signing also leaves one more CRLF at the end. That does no harm to the signature, as both
    // body canonicalizations ignore empty lines there.
    EXPECT_EQ(once.substr(once.find("Received")), kMessage + "\r\n");
    EXPECT_TRUE(dkim.verifies(replaced(once, "one \t", "one ")));
    EXPECT_EQ(dkim.info(),
              R"({"domain":"example.org","selector":"s","canonicalization":"relaxed/relaxed",)"
              R"("algorithm":"rsa-sha256","signedHeaders":"subject:dkim-signature:from","verified":"yes"})");

    // The second signature is strict about the header but covers only 4 bytes of the body. So text
    // added at the end passes, while one blank less after To: breaks it. The canonicalization is
    // given in capitals with blanks around it, and the algorithm is left empty; both must still
    // work.
    dkim.put_DkimHeaders(XString("to"));
    dkim.put_DkimCanon(XString(" SIMPLE "));
    dkim.put_DkimAlg(XString(""));
    dkim.put_DkimBodyLengthCount(4);
    const std::string twice = dkim.signedCopy(once);
    EXPECT_TRUE(dkim.verifies(twice + "more"));
    EXPECT_FALSE(dkim.verifies(replaced(twice, "To:  b", "To: b")));
    EXPECT_TRUE(dkim.verifies(once + "\r\n", false, 0));
    // Only two signatures exist, 0 and 1.
    EXPECT_FALSE(dkim.verifies(twice, false, 2));
    EXPECT_EQ(dkim.info(), "");
    EXPECT_FALSE(dkim.verifies(twice, false, -1));
    EXPECT_EQ(dkim.info(), "{}");

    ClsBinData bare;
    // A header with bare LF line ends is refused, and the message must come back untouched.
    bare.m_data.appendStr("From: a@x\n\nbody");
    EXPECT_FALSE(dkim.DkimSign(bare));
    EXPECT_EQ(stringOf(bare.m_data), "From: a@x\n\nbody");

    // An elliptic curve key, where RSA is needed.
    EXPECT_FALSE(dkim.LoadDkimPkFile(XString(TestCa::shared().ecLeaf().keyFile.c_str()), XString()));

    // Nobody could look up the key.
    ClsBinData message;
    message.m_data.append(kMessage.data(), kMessage.size());
    DataBuffer out;
    // The bad name serves as the domain for DKIM and as the selector for DomainKeys, so each
    // signer meets it once. The last one would smuggle an l= tag into the signature field.
    for (const char* name : {"", " ", "a b", "a; l=0"}) {
        dkim.put_DkimDomain(XString(name));
        dkim.put_DomainKeySelector(XString(name));
        for (const auto sign : {&ClsDkim::AddDkimSignature, &ClsDkim::AddDomainKeySignature}) {
            // Old bytes in the output must be gone after a failure, or a caller could send them as
            // a signature.
            out.appendStr("old");
            EXPECT_FALSE((dkim.*sign)(message.m_data, out)) << name;
            EXPECT_TRUE(out.empty()) << name;
        }
    }
}

TEST(Dkim, ForgeriesFail) {
    Dkim dkim;
    for (bool domainKeys : {false, true}) {
        const std::string good = dkim.signedCopy(kMessage, domainKeys);
        // Relays put such fields on top, so this must not hurt.
        EXPECT_TRUE(dkim.verifies("Received: later\r\n" + good, domainKeys));
        // Each text would show some reader another sender or content than the one signed: a second
        // From, also hidden behind a bare CR, an mbox line or an escape sequence, a header ended
        // early by bare LFs, text after a NUL, or a d= given twice. The s suffix keeps that NUL
        // from ending the literal.
        for (const std::string& forged :
             {"From: e@e\r\n" + good, "from\t: e@e\r\n" + good, "X: 1\rFrom: e@e\r\n" + good, "X: 1\n\nbody\r\n" + good,
              "\r\n" + good, "From x 1:2\r\n From: e@e\r\n" + good, "\x1B(BFrom: e@e\r\n" + good, good + "\0more"s,
              replaced(good, "three", "four"), replaced(good, "To:", "From x\r\n , e@e\r\nTo:"),
              "From: e@e\r\n" + replaced(good, "From:", "F rom:"), replaced(good, "Grüße", "Hi"),
              replaced(good, "; s=s;", "; s=s; d=bank;")}) {
            EXPECT_FALSE(dkim.verifies(forged, domainKeys)) << forged;
        }
    }

    const std::string message = kHeader + "body\r\n";
    EXPECT_TRUE(dkim.verifies(signedWithTags("", "from", message, dkim::kWholeBody)));
    EXPECT_TRUE(dkim.verifies(signedWithTags("l=0;", "from", message, 0)));
    // The signature is right, but it leaves From open to change and so must not count.
    EXPECT_FALSE(dkim.verifies(signedWithTags("", "subject", message, dkim::kWholeBody)));
    // The body has 6 bytes and is hashed whole, so a careless reading of these lengths would pass.
    // The last is 2^64 + 6, which wraps round to 6 in 64 bits; 7 would pass if it were cut to the
    // body's size.
    for (const char* length : {"l=7;", "l=6x;", "l=-1;", "l=;", "l=18446744073709551622;"}) {
        EXPECT_FALSE(dkim.verifies(signedWithTags(length, "from", message, dkim::kWholeBody))) << length;
    }
    // Signing with 512 bits works; it is the verifier that must refuse so short a key.
    Dkim weak{Key(512)};
    EXPECT_FALSE(weak.verifies(weak.signedCopy(kMessage)));
}

TEST(SlowDkim, MutatedInput) {
    Dkim dkim;
    const std::string both = dkim.signedCopy(dkim.signedCopy(kMessage), true);
    forMutationsOf(both, [&dkim](const std::string& text) {
        // Another name would send us to the DNS.
        DataBuffer bytes;
        bytes.borrowData(text.data(), text.size());
        const DkimMessage message(bytes);
        for (bool domainKeys : {false, true}) {
            const auto* field = message.nth(domainKeys ? "DomainKey-Signature" : "DKIM-Signature", 0);
            const TagList tags(field ? field->value() : "");
            // A mutation may hit something unsigned and still verify, so success alone is no
            // error. It is one only if a word of the signed body has gone.
            if (tags["d"] == "example.org" && tags["s"] == "s" && dkim.verifies(text, domainKeys)) {
                EXPECT_NE(text.find("three"), std::string::npos);
            }
        }
    });
}

TEST(SlowDkimPeer, AgreesWithDkimpy) {
    TempDir dir;
    dir.write("key", replacedAll(Key::usual().privatePem.getUtf8(), "\r", ""));
    dir.write("record", Key::usual().record);
    // The script verifies each of our files with the record from disk instead of the DNS, then
    // signs each plain message in four ways. divmod(i, 2) gives header and body form: 0 is
    // simple/simple, 1 simple/relaxed, 2 relaxed/simple, 3 relaxed/relaxed; 1 also gets an l= tag.
    // Some names are listed more often than the fields occur, which both sides must hash alike.
    dir.write("judge.py", R"(import dkim, glob
read = lambda name: open(name, 'rb').read()
for name in glob.glob('ours*'):
    assert dkim.verify(read(name), dnsfunc=lambda *a, **k: read('record')), name
for name in glob.glob('plain*'):
    for i in range(4):
        forms = [(b'simple', b'relaxed')[bit] for bit in divmod(i, 2)]
        field = dkim.sign(read(name), b's', b'example.org', read('key'), canonicalize=forms, length=i == 1,
                          include_headers=[b'from', b'from', b'to', b'x', b'x', b'x', b'subject'])
        open('theirs%s-%d' % (name[5:], i), 'wb').write(field + read(name))
)");
    Dkim dkim;
    dkim.put_DkimHeaders(XString("From:from:To : x:x:x:subject"));
    // A usual body, an empty one, and one with a NUL and no CRLF at its end. The last is signed
    // with a limit of 1000, far more than its 15 bytes.
    const std::string messages[] = {kMessage, kHeader, kHeader + "no line end \0 "s + "x"};
    for (size_t i = 0; i < std::size(messages); i++) {
        dir.write("plain" + std::to_string(i), messages[i]);
        for (const char* canon : {"simple", "relaxed"}) {
            dkim.put_DkimCanon(XString(canon));
            dkim.put_DkimBodyLengthCount(i == 2 ? 1000 : 0);
            dir.write("ours" + std::to_string(i) + canon, dkim.signedCopy(messages[i]));
        }
    }
    std::string output;
    ASSERT_EQ(runCommand("cd " + dir.dir() + " && /usr/bin/python3 judge.py 2>&1", &output), 0) << output;
    for (size_t i = 0; i < 4 * std::size(messages); i++) {
        EXPECT_TRUE(
            dkim.verifies(TempDir::read(dir.path("theirs" + std::to_string(i / 4) + "-" + std::to_string(i % 4)))))
            << i;
    }
}

// The test runs itself once more, in a network of its own, where the system's resolver asks our name server.
TEST(SlowDkimPeer, KeysFromTheDnsAndDomainKeysOfOthers) {
    TempDir dir;
    std::string output;
    if (!getenv("IN_OWN_NETWORK")) {
        // The string ends inside an open quote, which the two uses below close. The new user
        // namespace gives the rights to bring up loopback and to mount over /etc/resolv.conf, and
        // the mount namespace keeps that change from the rest of the system.
        const std::string enter = "unshare -rmn sh -c 'PATH=$PATH:/usr/sbin:/sbin; ip link set lo up && mount --bind " +
                                  dir.write("resolv.conf", "nameserver 127.0.0.1\n") + " /etc/resolv.conf && ";
        // A trial run, so that a system which forbids namespaces skips the test instead of failing
        // it.
        if (runCommand(enter + "true' 2>&1", &output) != 0) GTEST_SKIP() << "no network namespaces: " << output;
        EXPECT_EQ(runCommand(enter + "IN_OWN_NETWORK=1 \"" + testing::internal::GetArgvs()[0] +
                                 "\" --gtest_filter=*KeysFromTheDns*' 2>&1",
                             &output),
                  0)
            << output;
        return;
    }
    // A 256-byte modulus takes more than 340 characters in base64, and one string of a TXT record
    // holds at most 255 bytes.
    const Key key(2048);  // whose record comes in two pieces
    PeerServer dns;
    ASSERT_TRUE(
        dns.start("dnsmasq -d -C /dev/null --listen-address=127.0.0.1 --bind-interfaces --no-resolv --no-hosts "
                  "--local=/example.org/ '--txt-record=s._domainkey.example.org," +
                      key.record + "' '--txt-record=gone._domainkey.example.org,v=DKIM1; p='",
                  "started"));
    Dkim signer(key), dkim(key);
    // This has to drop the public key that the constructor loaded, or the DNS would not be asked.
    dkim.dotNetDispose();
    const std::string good = signer.signedCopy(kMessage);
    EXPECT_TRUE(dkim.verifies(good));
    // This entry is absent when the key was loaded by hand, so it shows where the key came from.
    EXPECT_NE(dkim.info().find("\"publicKey\":\"MII"), std::string::npos);
    // An empty p= in the record means that the key was revoked.
    EXPECT_FALSE(dkim.verifies(replaced(good, "s=s;", "s=gone;")));
    EXPECT_EQ(dkim.info(), R"({"domain":"example.org","selector":"gone","publicKey":""})");
    EXPECT_FALSE(dkim.PrefetchPublicKey(XString("gone"), XString("example.org"), nullptr));

    // The key of a subdomain doesn't speak for its parent.
    dkim.LoadPublicKey(XString("s"), XString("sub.example.org"), key.publicPem);
    // Selector s.sub at example.org and selector s at sub.example.org both join to
    // s.sub.example.org, so a store that kept keys under the joined name would mix them up.
    signer.put_DkimSelector(XString("s.sub"));
    EXPECT_FALSE(dkim.verifies(signer.signedCopy(kMessage)));

    dir.write("key", key.privatePem.getUtf8());
    signer.put_DomainKeyHeaders(XString("x:subject:from:to"));
    for (const std::string& message : {kMessage, kHeader}) {
        for (const std::string canon : {"nofws", "simple"}) {
            signer.put_DomainKeyCanon(XString(canon.c_str()));
            runCommand("dkimproxy-verify 2>&1 <" + dir.write("ours", signer.signedCopy(message, true)), &output);
            EXPECT_NE(output.find("verify result: pass"), std::string::npos) << canon << output;
            output.clear();
            // Errors are not redirected here, because the output becomes the header field put
            // before the message.
            runCommand(
                "dkimproxy-sign --type=domainkeys --algorithm=rsa-sha1 --domain=example.org --selector=s --method=" +
                    canon + " --key=" + dir.path("key") + " <" + dir.write("plain", message),
                &output);
            EXPECT_TRUE(dkim.verifies(output.substr(0, output.find_last_not_of("\r\n") + 1) + "\r\n" + message, true))
                << output;
            output.clear();
        }
    }
    // Fetched while the server still runs; after the stop only a key kept in the object can
    // verify.
    EXPECT_TRUE(dkim.PrefetchPublicKey(XString(" s"), XString("example.org "), nullptr));
    dns.stop();
    EXPECT_TRUE(dkim.verifies(good));
}
