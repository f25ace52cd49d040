#pragma once

#include "core/containers/_zvHashMap.h"
#include "core/containers/_zvParamSet.h"
#include "http/auth/_clsAuth.h"

// Makes shared access signatures for any Azure service whose string to sign the application describes.
class ClsAuthAzureSAS : public _clsAuth {
  public:
    static ClsAuthAzureSAS* createNewCls();

    void get_AccessKey(XString& out) const;
    void put_AccessKey(const XString& key) { copyText(key, m_accessKey); }
    // Names of parameters, with commas between them: each stands for a line.
    void get_StringToSign(XString& out) const { copyText(m_stringToSign, out); }
    void put_StringToSign(const XString& format) { copyText(format, m_stringToSign); }

    bool SetTokenParam(const XString& name, const XString& tokenName, const XString& value);
    bool SetNonTokenParam(const XString& name, const XString& value);
    void Clear();
    bool GenerateToken(XString& out);

    // For the REST object. Takes the lock, and replaces `out`.
    bool generateSasToken(XString& out, LogBase& log);

  private:
    bool setParam(const XString& name, const XString& value);
    void buildStringToSign(StringBuffer& out) const;
    void appendTokenParams(StringBuffer& out, LogBase& log) const;
    bool useDecodedKey() const;

    XBurnAfterUsing m_accessKey;
    XString m_stringToSign;
    _zvParamSet m_names;  // in the order in which they were first given; without values
    _zvHashMap m_tokenNames;
    _zvHashMap m_values;
};
