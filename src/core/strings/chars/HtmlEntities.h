#pragma once

// The character entities of HTML, by the Windows-1252 byte of their character. p stands behind the "&".

// -1 when no entity that ends in ";" begins there.
int htmlEntityByte(const char* p);
// Without "&" and ";"; null for a byte without a name.
const char* htmlEntityName(unsigned char byte);
// Whether text that is being escaped has an entity there, so that its "&" stays.
bool isWrittenEntity(const char* p);
