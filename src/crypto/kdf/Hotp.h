#pragma once

#include <cstdint>

class DataBuffer;
class StringBuffer;

// Appends the one-time password of RFC 4226 for a counter: 1 to 8 digits, with a hash by its id of _zvHash. A
// truncOffset that doesn't lie within the MAC, such as -1, lets the MAC choose it. False for an id without an HMAC.
bool appendHotp(const DataBuffer& secret, uint64_t counter, int hashId, int numDigits, int truncOffset,
                StringBuffer& out);
