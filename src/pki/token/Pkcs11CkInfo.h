#pragma once

#include "core/strings/StringBuffer.h"
#include "pki/token/Cryptoki.h"

// What a module says about itself.
struct Pkcs11CkInfo {
    void loadCkInfo(const cryptoki::Info& info, LogBase& log);

    cryptoki::Version m_cryptoki{}, m_library{};
    StringBuffer m_manufacturerId, m_libraryDescription;
};

// A text field of PKCS #11 without its padding, which some modules make of zeros.
template <size_t N>
StringBuffer unpadded(const char (&field)[N]) {
    StringBuffer text;
    text.appendN(field, static_cast<unsigned int>(strnlen(field, N)));
    text.trim2();
    return text;
}
