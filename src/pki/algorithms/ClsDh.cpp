/*
 * Runs one side of a Diffie-Hellman exchange on a single ZelvaneDh, which holds the group, E and K
 * between calls. UseKnownPrime, GenPG or SetPG chooses the group; CreateE then makes the value to
 * send, and FindK combines the peer's value with it.
 */
#include "pki/algorithms/ClsDh.h"

#include <new>

#include "core/base/MethodCall.h"
#include "crypto/bigint/ZelvaneMp.h"

ClsDh* ClsDh::createNewCls() { return new (std::nothrow) ClsDh; }

bool ClsDh::fail(const char* message) { return failWith(m_log, message); }

// The number 5 has three bits, so it is written as the bytes 00 03 05.
static bool writeHex(const ZelvaneBignum& number, StringBuffer& out) {
    SecretBytes bytes;
    return number.ssh1_write_bignum(bytes) && bytes.encodeDB("hex", out);
}

static bool decodeHex(const XString& text, DataBuffer& out) {
    StringBuffer hex(text.getUtf8());
    hex.removeFws();
    return hex.isHexidecimal() && out.appendEncoded(hex.getString(), "hex");
}

void ClsDh::get_P(XString& out) const {
    CritSecExitor lock(this);
    writeHex(m_dh.getP(), emptiedText(out));
}

int ClsDh::get_G() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_dh.getG().bignum_to_uint32());
}

void ClsDh::UseKnownPrime(int index) {
    MethodCall call(*this, "UseKnownPrime");
    m_dh.useKnownPrime(index);
}

bool ClsDh::GenPG(int numBits, int g) {
    MethodCall call(*this, "GenPG");
    return call.ends(m_dh.genPG(numBits, g, nullptr) || fail("There is no safe prime of that size."));
}

bool ClsDh::SetPG(const XString& p, int g) {
    MethodCall call(*this, "SetPG");
    DataBuffer bytes;
    ZelvaneBignum prime, generator;
    if (!decodeHex(p, bytes)) return call.ends(fail("Invalid hex input."));
    if (!prime.ssh1_read_bignum(bytes.getData2(), bytes.getSize())) return call.ends(fail("Invalid P."));
    if (!ZelvaneMp::mp_set_int(generator.m_number, static_cast<unsigned int>(g))) return call.ends(fail("Invalid G."));
    // The group is replaced only after both numbers have been read, so a failed call keeps the
    // former one.
    m_dh.replacePG(prime, generator);
    return call.ends(true);
}

bool ClsDh::CreateE(int numBits, XString& out) {
    MethodCall call(*this, "CreateE");
    StringBuffer& hex = emptiedText(out);
    return call.ends(m_dh.create_E(static_cast<unsigned int>(numBits), m_log) && writeHex(m_dh.getE(), hex));
}

bool ClsDh::FindK(const XString& e, XString& out) {
    MethodCall call(*this, "FindK");
    DataBuffer bytes;
    ZelvaneBignum peer;
    const bool isNumber = decodeHex(e, bytes) && peer.ssh1_read_bignum(bytes.getData2(), bytes.getSize());
    // `e` has been decoded by now, so it may be the same object as `out`. Emptying comes before
    // the error returns, so that no earlier secret stays in `out` after a failure.
    StringBuffer& hex = emptiedSecret(out);
    if (!isNumber) return call.ends(fail("Input is not a bignum."));
    if (!m_dh.find_K(peer)) return call.ends(fail("Failed to find K."));
    return call.ends(writeHex(m_dh.getK(), hex) || fail("Failed to write output bignum."));
}
