/*
 * Holds dotted object identifiers as compile-time strings, to be compared with what is read from a
 * certificate or handed to a lookup such as extension().
 */
#pragma once

// The object identifiers that certificates are read by.
struct X509Oids {
    // An attribute within a name, not the serial number that the issuer gives a certificate.
    static constexpr char kSerialNumberAttribute[] = "2.5.4.5";

    // Extensions
    static constexpr char kSubjectKeyId[] = "2.5.29.14";
    static constexpr char kKeyUsage[] = "2.5.29.15";
    static constexpr char kSubjectAltName[] = "2.5.29.17";
    static constexpr char kBasicConstraints[] = "2.5.29.19";
    static constexpr char kCrlNumber[] = "2.5.29.20";
    static constexpr char kCrlDistributionPoints[] = "2.5.29.31";
    static constexpr char kAuthorityKeyId[] = "2.5.29.35";
    static constexpr char kExtendedKeyUsage[] = "2.5.29.37";
    static constexpr char kAuthorityInfoAccess[] = "1.3.6.1.5.5.7.1.1";

    // Extended key usages
    static constexpr char kServerAuth[] = "1.3.6.1.5.5.7.3.1";
    static constexpr char kClientAuth[] = "1.3.6.1.5.5.7.3.2";
    static constexpr char kCodeSigning[] = "1.3.6.1.5.5.7.3.3";
    static constexpr char kEmailProtection[] = "1.3.6.1.5.5.7.3.4";
    static constexpr char kTimeStamping[] = "1.3.6.1.5.5.7.3.8";
    static constexpr char kOcspSigning[] = "1.3.6.1.5.5.7.3.9";

    // OCSP
    static constexpr char kOcsp[] = "1.3.6.1.5.5.7.48.1";
    static constexpr char kOcspBasic[] = "1.3.6.1.5.5.7.48.1.1";
    static constexpr char kOcspNonce[] = "1.3.6.1.5.5.7.48.1.2";

    // Keys and signatures
    static constexpr char kDsaKey[] = "1.2.840.10040.4.1";
    static constexpr char kEcKey[] = "1.2.840.10045.2.1";
    // One identifier for key and signature alike.
    static constexpr char kEd25519[] = "1.3.101.112";
    static constexpr char kGostKey[] = "1.2.804.2.1.1.1.1.3.1.1";
    // Names no hash, so SignatureOids has no row for it; the parameters tell it.
    static constexpr char kRsaPss[] = "1.2.840.113549.1.1.10";
};
