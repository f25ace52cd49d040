#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "publickey/_zvPublicKey.h"

// A key for SSH, public or private, with its comment. A From or Generate member that fails leaves the object empty; a
// From member sets the comment.
class ClsSshKey : public ClsBase {
  public:
    static ClsSshKey* createNewCls();

    void get_Comment(XString& out) const;
    void put_Comment(const XString& comment);
    void get_Password(XString& out) const;
    void put_Password(const XString& password);
    void get_KeyType(XString& out) const;
    bool get_IsRsaKey() const;
    bool get_IsDsaKey() const;
    bool get_IsPrivateKey() const;

    bool FromOpenSshPrivateKey(const XString& text);  // also the older PEM forms
    bool FromPuttyPrivateKey(const XString& text);
    bool FromOpenSshPublicKey(const XString& text);
    bool FromRfc4716PublicKey(const XString& text);
    bool FromXml(const XString& text);

    bool GenerateRsaKey(int numBits, int exponent);
    bool GenerateDsaKey(int numBits);
    bool GenerateEcdsaKey(const XString& curve);
    bool GenerateEd25519Key();

    // To encrypt without a Password fails.
    bool ToOpenSshPrivateKey(bool encrypt, XString& out);
    bool ToPuttyPrivateKey(bool encrypt, XString& out);
    bool ToOpenSshPublicKey(XString& out);
    bool ToRfc4716PublicKey(XString& out);
    bool ToXml(XString& out);
    bool GenFingerprint(XString& out);

    // In the ANSI code page. A new file with a private key is its owner's alone.
    bool LoadText(const XString& path, XString& out);
    bool SaveText(const XString& text, const XString& path);

    // ---- For other objects ----
    bool toKey(_zvPublicKey& out, LogBase& log) const;  // a copy; false when there is none

  private:
    static constexpr int kClassId = 22;
    using PrivateWriter = bool (*)(const _zvPublicKey&, const char*, const XString&, StringBuffer&, LogBase&);

    ClsSshKey() { m_clsType = kClassId; }
    bool keepIf(bool ok);
    bool loadOpenSshPrivateKey(const XString& text);
    bool generateRsa(int numBits, int exponent);
    bool generateDsa(int numBits);
    bool writePrivate(PrivateWriter write, bool encrypt, XString& out);

    _zvPublicKey m_key;
    StringBuffer m_comment;
    XBurnAfterUsing m_password;
};
