#pragma once

// The fields that TLS messages are made of: big-endian numbers, and byte strings behind their length. Widths are in
// bytes, 1 to 3.

#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "net/tls/TlsCodes.h"

// Bytes that somebody else keeps.
struct TlsBytes {
    TlsBytes() = default;
    TlsBytes(const void* bytes, unsigned int n) : data(static_cast<const unsigned char*>(bytes)), size(n) {}
    TlsBytes(const DataBuffer& buffer) : data(buffer.getData2()), size(buffer.getSize()) {}
    static TlsBytes ofText(const char* text) { return {text, static_cast<unsigned int>(strlen(text))}; }

    bool empty() const { return size == 0; }
    bool equals(TlsBytes other) const { return size == other.size && (!size || !memcmp(data, other.data, size)); }
    bool appendTo(DataBuffer& out) const { return out.append(data, size); }

    const unsigned char* data = nullptr;
    unsigned int size = 0;
};

// Every field from a peer is read through this. A read past the end gives 0 or no bytes, and so do all after it: read
// on, and ask ok() before the values count.
class TlsReader {
  public:
    explicit TlsReader(TlsBytes bytes) : m_rest(bytes) {}

    bool ok() const { return m_ok; }
    bool atEnd() const { return m_rest.empty(); }
    bool isComplete() const { return m_ok && atEnd(); }  // all was there, and nothing more
    TlsBytes rest() const { return m_rest; }

    TlsBytes bytes(unsigned int n) {
        if (n > m_rest.size) {
            m_ok = false;
            return m_rest = {};
        }
        const TlsBytes taken(m_rest.data, n);
        m_rest = {m_rest.data + n, m_rest.size - n};
        return taken;
    }
    unsigned int number(unsigned int width) {
        const TlsBytes digits = bytes(width);
        unsigned int value = 0;
        for (unsigned int i = 0; i < digits.size; ++i) value = value << 8 | digits.data[i];
        return value;
    }
    TlsBytes field(unsigned int lengthWidth) { return bytes(number(lengthWidth)); }

  private:
    TlsBytes m_rest;
    bool m_ok = true;
};

// Whether a list of two-byte codes has this one.
inline bool tlsListHas(TlsBytes list, unsigned int code) {
    for (TlsReader reader(list); reader.rest().size >= 2;) {
        if (reader.number(2) == code) return true;
    }
    return false;
}

// Appends fields. Ask ok() at the end: memory may have been short, or a field too long for its length.
class TlsWriter {
  public:
    explicit TlsWriter(DataBuffer& out) : m_out(out) {}

    bool ok() const { return m_ok; }
    unsigned int size() const { return m_out.getSize(); }

    void bytes(TlsBytes bytes) { m_ok = bytes.appendTo(m_out) && m_ok; }
    void zeros(unsigned int n) { m_ok = (!n || m_out.appendCharN(0, n)) && m_ok; }
    void number(unsigned int width, unsigned int value) {
        while (width--) m_ok = m_out.appendChar(static_cast<unsigned char>(value >> 8 * width)) && m_ok;
    }
    void field(unsigned int lengthWidth, TlsBytes content) {
        nested(lengthWidth, [&] { bytes(content); });
    }
    void list(unsigned int lengthWidth, unsigned int itemWidth, std::initializer_list<unsigned int> items) {
        nested(lengthWidth, [&] {
            for (unsigned int item : items) number(itemWidth, item);
        });
    }
    // A field whose content the function writes.
    template <class Function>
    void nested(unsigned int lengthWidth, Function writeContent) {
        number(lengthWidth, 0);
        const unsigned int start = size();
        writeContent();
        const unsigned int length = size() - start;
        if (length >> 8 * lengthWidth) m_ok = false;
        for (unsigned int i = 0; m_ok && i < lengthWidth; ++i) {
            m_out.getData2()[start - 1 - i] = static_cast<unsigned char>(length >> 8 * i);
        }
    }
    template <class Function>
    void extension(TlsExtension type, Function writeContent) {
        number(2, type);
        nested(2, writeContent);
    }
    template <class Function>
    void message(TlsMessage type, Function writeBody) {
        number(1, static_cast<unsigned int>(type));
        nested(3, writeBody);
    }

  private:
    DataBuffer& m_out;
    bool m_ok = true;
};
