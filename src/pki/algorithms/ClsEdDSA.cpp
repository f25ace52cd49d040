/*
 * Makes Ed25519 key pairs, signs and verifies with them, and derives shared secrets. Members that
 * use a key copy it from the caller's object into a local _zvPublicKey, check its kind, and then
 * pass raw byte pointers to the curve functions. These get no lengths for keys or signatures, so
 * the checks of kind and size have to come first. Text outputs are emptied before the work starts.
 */
#include "pki/algorithms/ClsEdDSA.h"

#include <new>

#include "core/base/MethodCall.h"
#include "objects/ClsBinData.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPrng.h"
#include "pki/keys/ClsPublicKey.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"

static constexpr unsigned int kKeySize = 32, kSignatureSize = 64;

ClsEdDSA* ClsEdDSA::createNewCls() { return new (std::nothrow) ClsEdDSA; }

bool ClsEdDSA::fail(const char* message) { return failWith(m_log, message); }

bool ClsEdDSA::GenEd25519Key(ClsPrng& prng, ClsPrivateKey& out) {
    MethodCall call(*this, "GenEd25519Key");
    // Emptied before the first step that can fail, so an early return doesn't leave the former key
    // with the caller.
    out.Clear();
    SecretBytes seed;
    if (!prng.genRandom(kKeySize, seed, m_log)) return call.ends(fail("Failed to generate 32 random bytes."));
    unsigned char publicKey[kKeySize];
    // The seed is the private key. The public half is computed from it, so the two match.
    _zvSignEd25519::publicKey(seed.getData2(), publicKey);
    _zvPublicKey key;
    return call.ends(key.loadEd25519(publicKey, seed.getData2()) && out.setFromPrivateKey(key, m_log));
}

bool ClsEdDSA::SignBdENC(const ClsBinData& data, const XString& encoding, ClsPrivateKey& source, XString& out) {
    MethodCall call(*this, "SignBdENC");
    StringBuffer& text = emptiedText(out);
    _zvPublicKey key;
    if (!source.toPrivateKey(key) || !key.isEd25519()) return call.ends(fail("Private key is not ED25519"));
    if (!key.isPrivateKey()) return call.ends(fail("No EdDSA private key."));
    const _zvEd25519Key& pair = *key.getEd25519Key_careful();
    unsigned char signature[kSignatureSize];
    // The message itself is signed, with no hash made beforehand. Both halves are needed, as
    // Ed25519 mixes the public key into what it hashes.
    return call.ends(_zvSignEd25519::ed25519_sign_2(signature, data.m_data.getData2(), data.m_data.getSize(),
                                                    pair.m_private.getData2(), pair.m_public.getData2()) &&
                     (DataBuffer::encodeDB2(encoding.getUtf8(), signature, sizeof signature, text) ||
                      fail("Failed to encode result.")));
}

bool ClsEdDSA::VerifyBdENC(const ClsBinData& data, const XString& signature, const XString& encoding,
                           ClsPublicKey& source) {
    MethodCall call(*this, "VerifyBdENC");
    DataBuffer bytes;
    if (!bytes.appendEncoded(signature.getUtf8(), encoding.getUtf8(), m_log))
        return call.ends(fail("Signature is not encodeded as per the specified encoding."));
    _zvPublicKey key;
    if (!source.copyTo(key, m_log) || !key.isEd25519()) {
        if (key.isEmpty()) fail("No public key has been loaded.");
        return call.ends(fail("Public key is not ED25519"));
    }
    // The verifier takes a bare pointer, so the length must be right before it reads. A wrong
    // encoding can show up here as well: 128 hex digits read as base64 give 96 bytes.
    if (bytes.getSize() != kSignatureSize)
        return call.ends(failWith(m_log, "Ed25519 signature should be 64 bytes.",
                                  "This is no Ed25519 signature, which has 64 bytes, or it isn't in this encoding."));
    return call.ends(_zvSignEd25519::ed25519_verify_signature(bytes.getData2(), data.m_data.getData2(),
                                                              data.m_data.getSize(),
                                                              key.getEd25519Key_careful()->m_public.getData2()) ||
                     failWith(m_log, "Signature is not valid for the given data.",
                              "The signature was made with another key, or of other data."));
}

bool ClsEdDSA::SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding,
                               XString& out) {
    MethodCall call(*this, "SharedSecretENC");
    StringBuffer& text = emptiedSecret(out);
    _zvPublicKey ours, theirs;
    if (!privateKey.toPrivateKey(ours) || !ours.isEd25519()) return call.ends(fail("Private key is not ed25519"));
    if (!publicKey.copyTo(theirs, m_log) || !theirs.isEd25519()) return call.ends(fail("Public key is not ed25519"));
    const _zvEd25519Key &own = *ours.getEd25519Key_careful(), &peer = *theirs.getEd25519Key_careful();
    if (!own.isPrivate()) return call.ends(fail("No EdDSA private key."));
    // X25519 is used when both keys may be of that kind, or when our own halves aren't an Ed25519
    // pair, whatever the flags say. If ours are such a pair and just one key has the flag, the
    // other function is chosen.
    const bool isX25519 = (own.m_mayBeX25519 && peer.m_mayBeX25519) || !own.isEd25519Pair();
    const auto agree = isX25519 ? _zvCurve25519b::genSharedSecret : _zvCurve25519b::genSharedSecretOfEd25519;
    SecretBytes shared;
    // The buffer gets its 32 bytes first, because the agreement writes through a plain pointer.
    return call.ends(shared.resize(kKeySize) &&
                     agree(own.m_private.getData2(), peer.m_public.getData2(), shared.getData2(), m_log) &&
                     shared.encodeDB(encoding.getUtf8(), text, m_log));
}
