#pragma once

#include "core/strings/XString.h"

class AlgorithmIdentifier;
class BerSlice;

// Content under a password, as PFX files have it. Their shrouded keys are encrypted in the same way.
class Pkcs7_EncryptedData {
  public:
    // What opens the parts of one file.
    struct Password {
        explicit Password(const char* utf8);  // null is "absent"

        XBurnAfterUsing text;
        bool truncateLongPassword = false;  // what is tried first
    };
    // How something was encrypted; the names are those of PBES2.
    struct Protection {
        StringBuffer oid, prfName, cipherName;
    };

    // Decrypts. The plaintext must be one SEQUENCE: nothing else shows a wrong password.
    bool load(const BerSlice& encryptedData, Password& password, LogBase& log);
    // An EncryptedContentInfo or an EncryptedPrivateKeyInfo, under PBES2 or a scheme of PKCS #12. Replaces `out`.
    static bool passwordDecryptData(const BerSlice& info, Password& password, DataBuffer& out, Protection& protection,
                                    LogBase& log);

    static bool passwordEncryptData(const AlgorithmIdentifier& algorithm, const DataBuffer& in,
                                    const Password& password, DataBuffer& out, LogBase& log);
    // The whole ContentInfo; replaces `out`.
    static bool createPkcs7EncryptedData(const Password& password, AlgorithmIdentifier& algorithm,
                                         const DataBuffer& plaintext, DataBuffer& out, LogBase& log);

    DataBuffer m_content;
};
