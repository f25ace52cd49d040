#pragma once

#include <cstdint>

class StringBuffer;

// An IPv4 or IPv6 address with a port. The bytes are in network order; all zero means "any".
struct NetAddress {
    enum Family { kAnyFamily, kIpv4, kIpv6 };

    Family family = kIpv4;
    unsigned char bytes[16] = {};  // IPv4 uses the first four
    uint32_t scope = 0;            // the interface of a link-local IPv6 address
    int port = 0;

    // Takes the text form of either family and leaves the port alone. False for a name.
    bool parse(const char* text);
    void appendText(StringBuffer& out) const;  // without the port
};

// What a name stands for, in the system's order. Addresses beyond the first 32 are never tried.
struct NetAddressList {
    static constexpr int kMost = 32;

    NetAddress items[kMost];
    int count = 0;

    void add(const NetAddress& address) {
        if (count < kMost) items[count++] = address;
    }
    NetAddress* begin() { return items; }
    NetAddress* end() { return items + count; }
};

// Text to 4 or 16 bytes. Leading zeros are decimal: 010 is ten.
bool inet_pton4(const char* text, unsigned char* out);
bool inet_pton6(const char* text, unsigned char* out);
// These append. The longest run of zero groups is shortened, even a single one.
void inet_ntop4(const unsigned char* address, StringBuffer& out);
void inet_ntop6(const unsigned char* address, StringBuffer& out);
