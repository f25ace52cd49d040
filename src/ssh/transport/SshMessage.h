#pragma once

#include <cstdint>

#include "core/buffers/DataBuffer.h"
#include "core/text/CodePages.h"

// Bytes that somebody else keeps.
struct SshBytes {
    SshBytes() = default;
    SshBytes(const void* bytes, unsigned int n) : data(static_cast<const unsigned char*>(bytes)), size(n) {}
    SshBytes(const DataBuffer& bytes) : data(bytes.getData2()), size(bytes.getSize()) {}

    const char* chars() const { return reinterpret_cast<const char*>(data); }
    bool equals(const char* text) const { return strlen(text) == size && (size == 0 || !memcmp(data, text, size)); }
    bool appendTo(DataBuffer& out) const { return out.append(data, size); }

    const unsigned char* data = nullptr;
    unsigned int size = 0;
};

// The numbers of SSH messages, and their fields as RFC 4251 writes them. What packs appends; DataBuffer::isIncomplete
// tells at the end whether memory was short.
class SshMessage {
  public:
    enum Type : unsigned char {
        kDisconnect = 1,
        kIgnore = 2,
        kUnimplemented = 3,
        kDebug = 4,
        kServiceRequest = 5,
        kServiceAccept = 6,
        kExtInfo = 7,
        kKexInit = 20,
        kNewKeys = 21,
        kKexDhInit = 30,  // in a group exchange 30 is the old request, and 31 the group
        kKexDhReply = 31,
        kKexGexInit = 32,
        kKexGexReply = 33,
        kKexGexRequest = 34,
        kLastOfExchange = 49,
        kUserAuthRequest = 50,
        kUserAuthFailure = 51,
        kUserAuthSuccess = 52,
        kUserAuthBanner = 53,
        kUserAuthInfoRequest = 60,  // to a password: it must be changed
        kUserAuthInfoResponse = 61,
        kGlobalRequest = 80,
        kRequestSuccess = 81,
        kRequestFailure = 82,
        kChannelOpen = 90,
        kChannelOpenConfirmation = 91,
        kChannelOpenFailure = 92,
        kChannelWindowAdjust = 93,
        kChannelData = 94,
        kChannelExtendedData = 95,
        kChannelEof = 96,
        kChannelClose = 97,
        kChannelRequest = 98,
        kChannelSuccess = 99,
        kChannelFailure = 100,
    };
    static const char* msgTypeName(int type);

    static void pack_byte(unsigned int value, DataBuffer& out) { out.appendChar(static_cast<unsigned char>(value)); }
    static void pack_bool(bool value, DataBuffer& out) { pack_byte(value, out); }
    static void pack_uint32(unsigned int value, DataBuffer& out) { out.appendUint32_be(value); }
    static void pack_int64(int64_t value, DataBuffer& out) { out.appendInt64_be(value); }
    static void pack_binString(const void* bytes, unsigned int n, DataBuffer& out);
    static void pack_db(SshBytes bytes, DataBuffer& out) { pack_binString(bytes.data, bytes.size, out); }
    static void pack_string(const char* text, DataBuffer& out);
    static void pack_sb(const StringBuffer& text, DataBuffer& out);
    // ---- Texts in the peer's charset ----
    static int codePageOf(const char* charset);  // UTF-8 when the name is empty or unknown
    // Both append. The first is false when the charset lacks a character, the second only when memory is short.
    static bool encodeText(const XString& text, int codePage, DataBuffer& out);
    static bool decodeText(SshBytes bytes, int codePage, XString& out);
    // Paths and names of files, which lead back to the same bytes (core/text/NameBytes.h); UTF-8 without a charset. The
    // first is false when the charset lacks a character, and no listing would show the name so.
    static bool encodePath(const XString& path, const char* charset, DataBuffer& out);
    static bool decodePath(SshBytes bytes, const char* charset, StringBuffer& out);

    // Whether the name is one of a list with commas.
    static bool listContains(SshBytes list, const char* name);
    // A peer's text, with its control characters as "\x1B" and cut at 4,000 bytes.
    static void logPeerText(const char* name, SshBytes text, LogBase& log);
    static void logPeerText(const char* name, const StringBuffer& text, LogBase& log);

    class Reader;
};

// Reads the fields of a message in turn. False, with nothing consumed, when the bytes don't hold the field.
class SshMessage::Reader {
  public:
    explicit Reader(SshBytes bytes) : m_rest(bytes) {}

    bool skip(unsigned int n);
    bool parseByte(unsigned char& out);
    bool parseBool(bool& out);
    bool parseUint32(unsigned int& out);
    bool parseInt64(int64_t& out);
    bool parseBytes(SshBytes& out);  // a string, where it lies
    // A copy, which replaces `out`; it has 65,000 bytes at most.
    bool parseString(StringBuffer& out);

    SshBytes rest() const { return m_rest; }
    bool atEnd() const { return m_rest.size == 0; }

  private:
    SshBytes m_rest;
};
