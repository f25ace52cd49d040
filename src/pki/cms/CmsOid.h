/*
 * Holds object identifiers as dotted text, ready for building ASN.1 nodes and for comparing with
 * identifiers decoded to text. The values are assigned by public standards, so a changed digit
 * would make messages unreadable elsewhere.
 */
#pragma once

// The object identifiers that several parts of the CMS code share.
struct CmsOid {
    // Content types
    static constexpr char kData[] = "1.2.840.113549.1.7.1";
    static constexpr char kSignedData[] = "1.2.840.113549.1.7.2";
    static constexpr char kEnvelopedData[] = "1.2.840.113549.1.7.3";
    static constexpr char kSignedAndEnvelopedData[] = "1.2.840.113549.1.7.4";
    static constexpr char kDigestedData[] = "1.2.840.113549.1.7.5";
    static constexpr char kEncryptedData[] = "1.2.840.113549.1.7.6";
    // S/MIME identifiers share the prefix 1.2.840.113549.1.9.16; the next number separates content
    // types (1) from attributes (2).
    static constexpr char kTstInfo[] = "1.2.840.113549.1.9.16.1.4";

    // Attributes
    static constexpr char kContentType[] = "1.2.840.113549.1.9.3";
    static constexpr char kMessageDigest[] = "1.2.840.113549.1.9.4";
    static constexpr char kSigningTime[] = "1.2.840.113549.1.9.5";
    static constexpr char kSmimeCapabilities[] = "1.2.840.113549.1.9.15";
    static constexpr char kContentHint[] = "1.2.840.113549.1.9.16.2.4";
    static constexpr char kSigningCertificate[] = "1.2.840.113549.1.9.16.2.12";
    static constexpr char kTimestampToken[] = "1.2.840.113549.1.9.16.2.14";
    static constexpr char kPolicyId[] = "1.2.840.113549.1.9.16.2.15";
    // Can name the certificate by a hash of the signer's choice, where the older attribute is
    // bound to SHA-1.
    static constexpr char kSigningCertificateV2[] = "1.2.840.113549.1.9.16.2.47";

    // A qualifier inside a signature policy, so neither a content type nor an attribute.
    static constexpr char kPolicyUri[] = "1.2.840.113549.1.9.16.5.1";
};
