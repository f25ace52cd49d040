/*
 * Reads the identifier and length octets at the start of a BER element, and builds the shortest
 * such octets for DER. parseAsnHeader resets the object, then moves `at` forward through tag and
 * length; a failure leaves a message in `error` and returns false, so the other fields count after
 * true alone. DerHeader goes the opposite way in its constructor.
 */
#include "asn1/BerHeader.h"

#include "core/log/LogBase.h"

const char BerHeader::kLengthTooLong[] = "ASN.1 length should not be more than 4 bytes in definite long-form.";

void BerHeader::explainLengthTooLong(LogBase& log) {
    log.LogError("This error typically occurs when trying to decode data that is not ASN.1");
    log.LogError("A common cause is when decrypting ASN.1 data with an invalid password,");
    log.LogError("which results in garbage data. An attempt is made to decode the garbage bytes");
    log.LogError("as ASN.1, and this error occurs...");
}

bool BerHeader::parseAsnHeader(const unsigned char* data, unsigned int n) {
    constexpr unsigned char kLongTag = 0x1F, kMore = 0x80, kConstructed = 0x20;
    constexpr unsigned int kMostTagOctets = 4, kMostLengthOctets = 4;
    *this = BerHeader();
    auto fail = [this](const char* message) {
        error = message;
        return false;
    };
    if (data[0] == 0) {
        if (n < 2) return fail("The data end within an ASN.1 element, or are no ASN.1.");
        if (data[1] != 0) return fail("Error in BER encoding: tag is zero but length is not.");
        endOfContents = true;
        headerLength = 2;
        return true;
    }
    asnClass = data[0] >> 6;
    constructed = data[0] & kConstructed;
    tag = data[0] & kLongTag;
    unsigned int at = 1;
    if (tag == kLongTag) {
        if (n < 2) return fail("The data end within an ASN.1 element, or are no ASN.1.");
        // High tag form: seven bits an octet, highest first, for as long as the top bit is set. 1F
        // 81 01 gives 1 << 7 | 1 = 129. Four octets make 28 bits, so the shift can't overflow.
        tag = 0;
        do {
            if (at > kMostTagOctets) return fail("cannot parse BER tag > 4 octets");
            if (at == n) return fail("The data end within an ASN.1 element, or are no ASN.1.");
            tag = tag << 7 | (data[at] & 0x7F);
        } while (data[at++] & kMore);
    }

    if (at == n) return fail("The data end within an ASN.1 element, or are no ASN.1.");
    const unsigned char first = data[at++];
    if (first == kMore) {
        indefinite = true;
    } else if (first < kMore) {
        contentLength = first;
    } else {
        const unsigned int octets = first & 0x7Fu;
        if (octets > kMostLengthOctets) return fail(kLengthTooLong);
        if (octets > n - at) return fail("The data end within an ASN.1 element, or are no ASN.1.");
        longForm = true;
        // 82 01 0A gives 1 << 8 | 10 = 266; four octets just fill the 32 bits.
        for (unsigned int i = 0; i < octets; ++i) contentLength = contentLength << 8 | data[at++];
    }
    // Content that is cut short still passes, so whoever steps over it has to compare
    // contentLength with the octets left.
    if (contentLength && at == n) return fail("The data end within an ASN.1 element, or are no ASN.1.");
    headerLength = at;
    return true;
}

DerHeader::DerHeader(unsigned char identifier, unsigned int length) {
    constexpr unsigned int kLongForm = 0x80;  // with the number of octets that the length takes
    bytes[size++] = identifier;
    if (length < kLongForm) {
        bytes[size++] = static_cast<unsigned char>(length);
        return;
    }
    // The size test comes first, since a shift by 32 bits would be undefined. A length of 300
    // takes two octets and is written 82 01 2C. Four length octets, their count and the identifier
    // fill `bytes` exactly.
    unsigned int octets = 1;
    while (octets < sizeof length && length >> 8 * octets) ++octets;
    bytes[size++] = static_cast<unsigned char>(kLongForm | octets);
    while (octets-- > 0) bytes[size++] = static_cast<unsigned char>(length >> 8 * octets);
}
