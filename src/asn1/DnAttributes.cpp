/*
 * Translates attribute identifiers into labels and back, with one table that both directions
 * search from the top. Comparison is exact, so upper and lower case matter.
 */
#include "asn1/DnAttributes.h"

#include <cstring>

// An attribute without a lower-case form repeats its label, as the lookup by label compares both
// strings of an entry.
static const DnAttribute kAttributes[] = {
    {"1.2.840.113549.1.9.1", "E", "e"},
    {"2.5.4.3", "CN", "cn"},
    {"2.5.4.11", "OU", "ou"},
    {"2.5.4.10", "O", "o"},
    {"2.5.4.7", "L", "l"},
    {"2.5.4.8", "ST", "st"},
    {"2.5.4.9", "STREET", "street"},
    {"2.5.4.6", "C", "c"},
    {"2.5.4.17", "PostalCode", "PostalCode"},
    {"2.5.4.97", "OrganizationID", "OrganizationID"},
    {"2.5.4.4", "SN", "sn"},
    {"2.5.4.5", "SERIALNUMBER", "SERIALNUMBER"},
    {"2.5.4.12", "Title", "Title"},
    {"2.5.4.13", "Description", "Description"},
    {"2.5.4.14", "SearchGuide", "SearchGuide"},
    {"2.5.4.15", "BusinessCategory", "BusinessCategory"},
    {"2.5.4.16", "PostalAddress", "PostalAddress"},
    {"2.5.4.18", "PostOfficeBox", "PostOfficeBox"},
    {"2.5.4.19", "PhysicalDeliveryOfficeName", "PhysicalDeliveryOfficeName"},
    {"2.5.4.20", "TelephoneNumber", "TelephoneNumber"},
    {"2.5.4.23", "FaxNumber", "FaxNumber"},
    {"2.5.4.42", "G", "g"},
    {"0.9.2342.19200300.100.1.25", "DC", "DC"},
};

const DnAttribute* DnAttribute::byOid(const char* oid) {
    for (const DnAttribute& attribute : kAttributes)
        if (!strcmp(attribute.oid, oid)) return &attribute;
    return nullptr;
}

const char* dnAttributeOid(const char* label) {
    static const char kPrefix[] = "OID.";
    // sizeof counts the closing zero, hence the 1 less: for "OID.1.2.3" the answer points 4
    // characters into the label, at "1.2.3".
    if (!strncmp(label, kPrefix, sizeof kPrefix - 1)) return label + sizeof kPrefix - 1;
    // "S" and "T" aren't labels in the table, which has "ST" and "Title" for these attributes, so
    // they are accepted here.
    if (!strcmp(label, "S")) return "2.5.4.8";
    if (!strcmp(label, "T")) return "2.5.4.12";
    for (const DnAttribute& attribute : kAttributes)
        if (!strcmp(attribute.label, label) || !strcmp(attribute.lowerCase, label)) return attribute.oid;
    return nullptr;
}
