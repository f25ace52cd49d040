#pragma once

#include "core/strings/StringBuffer.h"

class _zvHashMap;
class _zvPublicKey;
class DataBuffer;
class LogBase;

// DKIM (RFC 6376) and DomainKeys (RFC 4870) signatures with RSA, on the raw bytes of a message with CR LF line ends.
//
// A signature that verifies says that the domain in it has signed the fields that it names, and the body as far as an
// l= tag reaches. It says nothing about the domain in From. Of a key record only p= is read.
class ZelvaneDkim {
  public:
    virtual ~ZelvaneDkim() = default;

    enum Scheme { kDkim, kDomainKeys };
    static const char* fieldName(Scheme scheme) { return scheme == kDkim ? "DKIM-Signature" : "DomainKey-Signature"; }
    static int countSignatures(Scheme scheme, const DataBuffer& message);

    struct Settings {
        StringBuffer canon;      // all but "simple" is the scheme's other form
        StringBuffer algorithm;  // SHA-256 unless it names SHA-1
        StringBuffer domain;
        StringBuffer selector;
        StringBuffer headers;        // names, with colons between them; DKIM always signs From
        unsigned int bodyLimit = 0;  // of DKIM; 0 for all
    };
    // Replace `field` by the signature field with its line end; by as much of it as there is when they fail.
    static bool addDkimSig(const DataBuffer& message, const Settings& settings, const _zvPublicKey& key,
                           StringBuffer& field, LogBase& log);
    static bool addDomainKeySig(const DataBuffer& message, const Settings& settings, const _zvPublicKey& key,
                                StringBuffer& field, LogBase& log);

    // The field at the index, from the top. The key comes from the table, which holds _zvPublicKeys under their names
    // in the DNS, or else from there. What was found out goes to the end of the report, as members of a JSON object.
    static bool verifyDkimSignedMime(int index, const DataBuffer& message, StringBuffer& report, const _zvHashMap& keys,
                                     LogBase& log);
    static bool verifyDomainKeySignedMime(int index, const DataBuffer& message, StringBuffer& report,
                                          const _zvHashMap& keys, LogBase& log);

    static void keyName(const StringBuffer& selector, const StringBuffer& domain, StringBuffer& out);  // replaces
    // Replaces `base64` by the p= tag of the record of that name: by nothing when it has none.
    static bool lookUpKey(const StringBuffer& name, StringBuffer& base64, LogBase& log);
};
