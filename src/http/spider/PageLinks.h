#pragma once

class ExtPtrArraySb;
class StringBuffer;

// Appends where the anchors of a page lead, as whole http and https URLs without fragments. What stands in comments
// and scripts is no link.
void findPageLinks(const char* html, const StringBuffer& pageUrl, ExtPtrArraySb& out);
