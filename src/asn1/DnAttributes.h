#pragma once

// The attributes that names consist of, and how they are labelled in text.
struct DnAttribute {
    const char* oid;
    const char* label;
    const char* lowerCase;  // the label with the option "DN_Lowercase"

    static const DnAttribute* byOid(const char* oid);  // null for one without a label
};

// By any label that names are written with, "OID.1.2.3" included. Null for an unknown one; good as long as the label.
const char* dnAttributeOid(const char* label);
