/*
 * Computes the HMAC-MD5 of the challenge, keyed with the password, and appends the user name, a
 * blank and the digest as 32 hex digits.
 */
#include "mail/common/_zvCramMD5.h"

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/Hmac.h"

void _zvCramMD5::generateData(const StringBuffer& username, const StringBuffer& password, const DataBuffer& challenge,
                              StringBuffer& out) {
    unsigned char digest[16];
    Hmac::md5_hmac(password.getString(), password.getSize(), challenge.getData2(), challenge.getSize(), digest);
    out.append2(username.getString(), " ");
    DataBuffer::toHexString2(digest, sizeof digest, false, out, true);
}
