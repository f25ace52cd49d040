#pragma once

#include "core/buffers/DataBuffer.h"

// Decrypts what may have been encrypted under either of two keys, `first` being the likelier one. Both append to the
// buffer that they are given. Which one is right shows in the padding that came off, or in the failure. One byte of
// padding may be there by chance, so then both are compared.
template <typename First, typename Second>
bool decryptWithEither(const DataBuffer& in, DataBuffer& out, const First& first, const Second& second) {
    const bool ok = first(out);
    if (ok && in.getSize() > out.getSize() + 1) return true;
    DataBuffer other;
    other.m_secure = true;
    if (!second(other) || (ok && other.getSize() >= out.getSize())) return ok;
    out.takeData(other);
    return true;
}
