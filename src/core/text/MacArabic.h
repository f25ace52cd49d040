#pragma once

// Turns Mac Arabic text, in place, into the order and the forms that its mapping table knows: runs of right-to-left
// digits and punctuation are reversed, and become their ASCII counterparts.
void reorderMacArabic(unsigned char* text, unsigned int n);
