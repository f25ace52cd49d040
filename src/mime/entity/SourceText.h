#pragma once

#include <memory>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class _zvContentType;

// How a text came whose charset we lack, or which has bytes that its charset lacks. As long as it is what we have made
// of it, it is written as it came: others may read more in it.
class SourceText {
  public:
    // Takes the bytes, which have no transfer encoding any more. The charset is as the message names it, or empty.
    static std::unique_ptr<SourceText> create(DataBuffer& bytes, const StringBuffer& charset, const DataBuffer& utf8);
    std::unique_ptr<SourceText> clone() const;

    bool isOf(const DataBuffer& utf8) const { return m_utf8.equals(utf8); }
    const DataBuffer& bytes() const { return m_bytes; }
    // The value of a Content-Type field that names the charset again. Replaces `out`; false where it named none.
    bool buildTypeField(const _zvContentType& type, StringBuffer& out) const;

  private:
    DataBuffer m_bytes, m_utf8;
    StringBuffer m_charset;
};
