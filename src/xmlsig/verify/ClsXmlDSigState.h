#pragma once

#include <map>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "pki/keys/ClsPublicKey.h"
#include "xml/ClsXml.h"
#include "xmlsig/SignedText.h"
#include "xmlsig/verify/ClsXmlDSig.h"

// What a SignedInfo says, read from its canonical form: the bytes that are signed.
struct ClsXmlDSig::SignedInfo {
    int signature = XmlSigMap::kNone;  // whose it is
    bool isCanonical = false;
    StringBuffer signatureMethod;
    std::vector<DSigReference> references;
};

struct DSigRefExternalData {
    bool isFile = false;
    DataBuffer m_data;
    XString m_filePath;
};

struct ClsXmlDSig::State {
    explicit State(const XmlSigQuirks& quirks) : document(quirks) {}

    StringBuffer text;  // as it was loaded
    SignedText document;
    SignedInfo signedInfo;  // the last one that was read
    ClsRef<ClsXml> tree;    // made for GetKeyInfo

    std::map<int, ClsRef<ClsPublicKey>> explicitKeys;                 // by signature
    std::map<std::pair<int, int>, DSigRefExternalData> externalData;  // by signature and reference
};

class ClsXmlDSig::Call : public MethodCall {
  public:
    Call(ClsXmlDSig& object, const char* name) : MethodCall(object, name) { object.m_log.clearLastJsonData(); }
};
