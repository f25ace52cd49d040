#pragma once

// The character entities of HTML, most of them by the Windows-1252 byte of their character. p stands behind the "&".

// -1 when no entity that ends in ";" begins there.
int htmlEntityByte(const char* p);
// The character of an entity that Windows-1252 lacks, such as "&rarr;"; 0 when none begins there.
char16_t otherHtmlEntity(const char* p);
// Without "&" and ";"; null for a byte without a name.
const char* htmlEntityName(unsigned char byte);
// Whether text that is being escaped has an entity there, so that its "&" stays.
bool isWrittenEntity(const char* p);
