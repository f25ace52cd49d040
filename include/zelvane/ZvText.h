#pragma once

#include <cstdint>

// Texts of the classes whose names end in U are UTF-16, in uint16_t units and ended by a zero unit. This makes one from
// a C++ literal or a std::u16string:
//
//     zip.OpenZip(zvText(u"letters.zip"));
inline const uint16_t* zvText(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }
