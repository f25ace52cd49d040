#pragma once

#include "core/buffers/DataBuffer.h"
#include "xmlsig/XmlSigAlgorithms.h"

class _zvPublicKey;

// A SignatureValue with what it should sign, to try keys on.
struct SignatureValue {
    // False, with the reason in the log, for a method that isn't known.
    bool setMethod(const StringBuffer& uri, LogBase& log);
    bool isMadeWith(const _zvPublicKey& key, LogBase& log) const {
        return isMadeWith(key, digest, log) || (!formerDigest.empty() && isMadeWith(key, formerDigest, log));
    }
    bool isMacWith(const DataBuffer& key, LogBase& log) const;
    void logFailure(LogBase& log) const;  // when no public key fits

    DataBuffer value;
    StringBuffer signedInfo;        // canonical
    StringBuffer formerSignedInfo;  // as this library wrote it before; empty when that's the same
    xmlsig::KeyKind kind = xmlsig::KeyKind::kUnknown;
    int hashId = 0;
    DataBuffer digest, formerDigest;

  private:
    bool isMadeWith(const _zvPublicKey& key, const DataBuffer& signedDigest, LogBase& log) const;
    bool isMacOf(const StringBuffer& text, const DataBuffer& key) const;
};
