#pragma once

#include "core/buffers/DataBuffer.h"
#include "pki/cms/Pkcs7_EncryptedData.h"

// What the reader and the writer of PFX files share.

constexpr char kKeyBagOid[] = "1.2.840.113549.1.12.10.1.1";
constexpr char kShroudedKeyBagOid[] = "1.2.840.113549.1.12.10.1.2";
constexpr char kCertBagOid[] = "1.2.840.113549.1.12.10.1.3";
constexpr char kPkcs12TripleDesOid[] = "1.2.840.113549.1.12.1.3";

// The MAC over a file's authenticated safe.
struct Pkcs12Mac {
    bool compute(const Pkcs7_EncryptedData::Password& password, const DataBuffer& authSafe, DataBuffer& out,
                 LogBase& log) const;

    int hashId = 1;
    DataBuffer salt;
    int iterations = 1;
};

// Takes ".NO_TRUNCATE_64" off the password's end; true when it was there.
bool removeNoTruncateSuffix(XString& password);
