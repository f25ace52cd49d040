/*
 * Refuses each request for a system key at once and leaves the outputs as they were. As has is
 * false, signForCard stops there and doesn't get as far as sign.
 */
#include "pki/system/SystemKeys.h"

namespace SystemKeys {

bool isLinked(const Certificate&) { return false; }
bool has(const Certificate&, LogBase&) { return false; }
bool exportKey(const Certificate&, _zvPublicKey&, LogBase&) { return false; }
bool isInHardware(const Certificate&, LogBase&) { return false; }
bool serves(const Certificate&, LogBase&) { return false; }
bool sign(const Certificate&, const Signing&, const DataBuffer&, DataBuffer&, LogBase&, EcdsaForm) { return false; }
bool decrypt(const Certificate&, const Decrypting&, const DataBuffer&, DataBuffer&, LogBase&) { return false; }
void release(MsCertificate*) {}

}  // namespace SystemKeys
