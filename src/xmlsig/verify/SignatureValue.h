#pragma once

#include "core/buffers/DataBuffer.h"
#include "xmlsig/XmlSigAlgorithms.h"

class _zvPublicKey;

// A SignatureValue with what it should sign, to try keys on.
struct SignatureValue {
    // False, with the reason in the log, for a method that isn't known.
    bool setMethod(const StringBuffer& uri, LogBase& log);
    bool isMadeWith(const _zvPublicKey& key, LogBase& log) const;
    bool isMacWith(const DataBuffer& key, LogBase& log) const;
    void logFailure(LogBase& log) const;  // when no public key fits

    DataBuffer value;
    StringBuffer signedInfo;  // canonical
    xmlsig::KeyKind kind = xmlsig::KeyKind::kUnknown;
    int hashId = 0;
    DataBuffer digest;
};
