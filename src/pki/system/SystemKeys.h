#pragma once

#include "pki/token/ClsPkcs11.h"

class _zvPublicKey;
class MsCertificate;

// The private key that the operating system keeps for a certificate, and may refuse to hand out. Only Windows keeps
// any: elsewhere every answer is false, and nothing is logged. Outputs are replaced.
namespace SystemKeys {

// Whether the certificate is known to have one. Nothing is searched for, and no provider is asked.
bool isLinked(const Certificate& cert);
// These look for the certificate in the system's stores, once. The first shows no dialog.
bool has(const Certificate& cert, LogBase& log);
bool exportKey(const Certificate& cert, _zvPublicKey& out, LogBase& log);  // with the names of where it is kept
bool isInHardware(const Certificate& cert, LogBase& log);                  // by the name of its provider

// Whether signing falls to the system: it has the key, and no token's session does.
bool serves(const Certificate& cert, LogBase& log);
using Signing = ClsPkcs11::Signing;
enum EcdsaForm { kDer, kSideBySide };  // also of DSA
bool sign(const Certificate& cert, const Signing& how, const DataBuffer& digest, DataBuffer& signature, LogBase& log,
          EcdsaForm form = kDer);

// The same after a card has failed. A PIN that it has refused mustn't reach it on this road, too: don't call it then.
inline bool signForCard(const Certificate& cert, const Signing& how, const DataBuffer& digest, DataBuffer& signature,
                        LogBase& log, EcdsaForm form) {
    return has(cert, log) && sign(cert, how, digest, signature, log, form);
}

struct Decrypting {
    bool isOaep;
    int oaepHashId;
    const DataBuffer* label = nullptr;
};
// One RSA block, most significant byte first.
bool decrypt(const Certificate& cert, const Decrypting& how, const DataBuffer& block, DataBuffer& out, LogBase& log);

// The end of what a certificate has kept of all this. Null is ignored.
void release(MsCertificate* half);

}  // namespace SystemKeys
