/*
 * Checks how a ClsSecureString takes text in, gives it back and proves it by a hash. Appending
 * from a plain string or a builder moves the text: the source is emptied once it has been taken,
 * while another ClsSecureString keeps its own. The hash follows the content through later appends
 * and loads, so each step in a test builds on the one before.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "objects/ClsSecureString.h"
#include "objects/ClsStringBuilder.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

using X = XString;

constexpr char kSha256OfAbc[] = "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD";

std::string textOf(ClsSecureString& s) {
    X out("old");
    EXPECT_TRUE(s.Access(out));
    return out.getUtf8();
}

bool verifies(ClsSecureString& s, const char* hash) {
    X given(hash);
    return s.VerifyHash(given, X("hex"));
}

TEST(SecureString, TakesTextOver) {
    ClsSecureString secret, other;
    EXPECT_EQ(textOf(secret), "");
    X text("a\xC3\xA9");
    ClsStringBuilder sb;
    sb.SetString(X("b"));
    EXPECT_TRUE(secret.Append(text));
    EXPECT_TRUE(secret.AppendSb(sb));
    EXPECT_TRUE(secret.AppendSecure(other));
    EXPECT_TRUE(text.isEmpty() && sb.m_str.isEmpty()) << "what was appended stays in memory";
    EXPECT_EQ(textOf(secret),
              "a\xC3\xA9"
              "b");
    EXPECT_TRUE(other.AppendSecure(secret));
    EXPECT_TRUE(other.SecStrEquals(secret));
    EXPECT_TRUE(secret.SecStrEquals(secret));
    // Source and target are the same object: the old text must come out exactly twice.
    EXPECT_TRUE(other.AppendSecure(other));
    EXPECT_EQ(textOf(other),
              "a\xC3\xA9"
              "ba\xC3\xA9"
              "b");
    EXPECT_FALSE(other.SecStrEquals(secret));
    EXPECT_TRUE(ClsSecureString().SecStrEquals(ClsSecureString()));

    secret.put_ReadOnly(true);
    text.setFromUtf8("x");
    // A refused append leaves its source as it was, so the caller doesn't lose the text.
    EXPECT_FALSE(secret.Append(text));
    EXPECT_STREQ(text.getUtf8(), "x");
    X none;
    EXPECT_TRUE(secret.Append(none));
}

TEST(SecureString, MaintainsAHash) {
    TempDir dir;
    ClsSecureString secret;
    X text("ab"), out;
    EXPECT_TRUE(secret.HashVal(X("hex"), out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_FALSE(verifies(secret, ""));
    secret.Append(text);
    // Set when ab is already there. The hash must cover that too, since ab and a later c have to
    // give the digest of abc. Spaces around the name are ignored.
    secret.put_MaintainHash(X(" sha256 "));
    text.setFromUtf8("c");
    secret.Append(text);
    EXPECT_TRUE(secret.HashVal(X("hex"), out));
    EXPECT_STREQ(out.getUtf8(), kSha256OfAbc);
    EXPECT_TRUE(verifies(secret, kSha256OfAbc));
    // A true beginning such as BA78 isn't enough; the whole digest has to match.
    for (const char* wrong : {"", "BA78", "00"}) EXPECT_FALSE(verifies(secret, wrong)) << wrong;
    EXPECT_NE(lastErrorText(secret).find("Hashes not equal."), std::string::npos);

    // After a load the old text no longer passes.
    X path(dir.write("x", "new").c_str());
    secret.put_ReadOnly(true);
    EXPECT_FALSE(secret.LoadFile(path, X("utf-8")));
    secret.put_ReadOnly(false);
    // /dev/null is no directory, so opening fails; the old text and its hash then stay valid.
    EXPECT_FALSE(secret.LoadFile(X("/dev/null/nowhere/x"), X("utf-8")));
    EXPECT_TRUE(verifies(secret, kSha256OfAbc));
    EXPECT_TRUE(secret.LoadFile(path, X("utf-8")));
    EXPECT_FALSE(verifies(secret, kSha256OfAbc));
    EXPECT_EQ(textOf(secret), "new");

    secret.put_MaintainHash(X("none"));
    EXPECT_TRUE(secret.HashVal(X("hex"), out));
    EXPECT_TRUE(out.isEmpty());
}

}  // namespace
