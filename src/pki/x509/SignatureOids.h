#pragma once

class StringBuffer;

// The identifiers of signatures that name their hash. Ed25519 and PSS aren't here: the one has none, the other has it
// in its parameters. Keys and hashes go by the ids of _zvPublicKey and _zvHash.
namespace SignatureOids {

const char* of(int keyType, int hashId);    // null where there is none
int hashOf(const StringBuffer& signature);  // 0 where it isn't known

}  // namespace SignatureOids
