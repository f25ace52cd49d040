#pragma once

class BerSlice;
class JsonReport;
struct CmsAttribute;
struct TstInfo;

// What the last-JSON data tells of a signer's attributes. Each report is the place of one attribute.

void reportSignedAttribute(const CmsAttribute& attribute, const JsonReport& report);
void reportUnsignedAttribute(const CmsAttribute& attribute, const JsonReport& report);
void reportTstInfo(const TstInfo& info, bool digestMatches, const JsonReport& report);
