#include "pki/token/CardKey.h"

bool CardKey::serves(const Certificate&, LogBase&) { return false; }

bool CardKey::sign(const Certificate&, const ClsPkcs11::Signing&, EcdsaForm, const DataBuffer&, DataBuffer&, LogBase&) {
    return false;
}
