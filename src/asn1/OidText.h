#pragma once

class DataBuffer;
class StringBuffer;

// Object identifiers as dotted text and as the octets that DER has for them. Arcs may have any size, as those made from
// a UUID do; the octets of a whole identifier are limited. Both append, and are false for what can't be read.

constexpr unsigned int kMostOidOctets = 511;

bool oidTextToOctets(const char* text, DataBuffer& out);
// In a relative identifier the first number is an arc like the others, not two in one. An unfinished last number is
// dropped.
bool oidOctetsToText(const unsigned char* octets, unsigned int n, bool relative, StringBuffer& out);
