#include "ssh/transport/SshMessage.h"

#include <algorithm>

#include "core/base/ClsBase.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/NameBytes.h"
#include "crypto/ByteOrder.h"

const char* SshMessage::msgTypeName(int type) {
    static constexpr struct {
        int type;
        const char* name;
    } kNames[] = {
        {kDisconnect, "DISCONNECT"},
        {kIgnore, "IGNORE"},
        {kUnimplemented, "UNIMPLEMENTED"},
        {kDebug, "DEBUG"},
        {kServiceRequest, "SERVICE_REQUEST"},
        {kServiceAccept, "SERVICE_ACCEPT"},
        {kExtInfo, "EXT_INFO"},
        {kKexInit, "KEXINIT"},
        {kNewKeys, "NEWKEYS"},
        {kKexDhInit, "KEXDH_INIT/KEX_DH_GEX_REQUEST_OLD"},
        {kKexDhReply, "KEXDH_REPLY/KEX_DH_GEX_GROUP"},
        {kKexGexInit, "KEX_DH_GEX_INIT"},
        {kKexGexReply, "KEX_DH_GEX_REPLY"},
        {kKexGexRequest, "KEX_DH_GEX_REQUEST"},
        {kUserAuthRequest, "USERAUTH_REQUEST"},
        {kUserAuthFailure, "USERAUTH_FAILURE"},
        {kUserAuthSuccess, "USERAUTH_SUCCESS"},
        {kUserAuthBanner, "USERAUTH_BANNER"},
        {kUserAuthInfoRequest, "USERAUTH_INFO_REQUEST/USERAUTH_PASSWD_CHANGEREQ"},
        {kUserAuthInfoResponse, "USERAUTH_INFO_RESPONSE"},
        {kGlobalRequest, "GLOBAL_REQUEST"},
        {kRequestSuccess, "REQUEST_SUCCESS"},
        {kRequestFailure, "REQUEST_FAILURE"},
        {kChannelOpen, "CHANNEL_OPEN"},
        {kChannelOpenConfirmation, "CHANNEL_OPEN_CONFIRMATION"},
        {kChannelOpenFailure, "CHANNEL_OPEN_FAILURE"},
        {kChannelWindowAdjust, "CHANNEL_WINDOW_ADJUST"},
        {kChannelData, "CHANNEL_DATA"},
        {kChannelExtendedData, "CHANNEL_EXTENDED_DATA"},
        {kChannelEof, "CHANNEL_EOF"},
        {kChannelClose, "CHANNEL_CLOSE"},
        {kChannelRequest, "CHANNEL_REQUEST"},
        {kChannelSuccess, "CHANNEL_SUCCESS"},
        {kChannelFailure, "CHANNEL_FAILURE"},
    };
    for (const auto& row : kNames) {
        if (row.type == type) return row.name;
    }
    return "UNKNOWN";
}

static SshBytes bytesOf(const StringBuffer& text) { return {text.getString(), text.getSize()}; }

void SshMessage::pack_binString(const void* bytes, unsigned int n, DataBuffer& out) {
    pack_uint32(n, out);
    out.append(bytes, n);
}

void SshMessage::pack_string(const char* text, DataBuffer& out) {
    pack_binString(text, static_cast<unsigned int>(strlen(text)), out);
}

void SshMessage::pack_sb(const StringBuffer& text, DataBuffer& out) { pack_db(bytesOf(text), out); }

int SshMessage::codePageOf(const char* charset) {
    _zvCharset named;
    return *charset && named.setByName(charset) && named.getCodePage() ? named.getCodePage() : kUtf8;
}

// A stand-in for a character would name another file, or be a wildcard for the shell.
bool SshMessage::encodeText(const XString& text, int codePage, DataBuffer& out) {
    if (codePage == kUtf8) return out.append(text.getUtf8Sb());
    const unsigned int start = out.getSize();
    XBurnAfterUsing again;
    return text.getConverted_cp(codePage, out) &&
           decodeText({out.getData2() + start, out.getSize() - start}, codePage, again) && again.equalsX(text);
}

bool SshMessage::decodeText(SshBytes bytes, int codePage, XString& out) {
    if (bytes.size == 0) return true;
    DataBuffer borrowed;
    borrowed.borrowData(bytes.data, bytes.size);
    LogNull quiet;
    return ClsBase::dbToXStringLossy_cp(codePage, borrowed, out, quiet);
}

static const char* charsetOfPaths(const char* name) { return *name ? name : "utf-8"; }

bool SshMessage::encodePath(const XString& path, const char* charset, DataBuffer& out) {
    charset = charsetOfPaths(charset);
    const StringBuffer& text = path.getUtf8Sb();
    StringBuffer bytes, shown;
    return (appendPathBytes(text, charset, bytes) || (appendPathText(bytes, charset, shown) && shown.equals(text))) &&
           out.append(bytes);
}

bool SshMessage::decodePath(SshBytes bytes, const char* charset, StringBuffer& out) {
    StringBuffer path;
    return path.appendN(bytes.chars(), bytes.size) && appendPathText(path, charsetOfPaths(charset), out);
}

bool SshMessage::listContains(SshBytes list, const char* name) {
    for (unsigned int start = 0, end = 0; start < list.size; start = ++end) {
        while (end < list.size && list.data[end] != ',') ++end;
        if (SshBytes(list.data + start, end - start).equals(name)) return true;
    }
    return false;
}

void SshMessage::logPeerText(const char* name, SshBytes text, LogBase& log) {
    constexpr unsigned int kMostLogged = 4000;
    if (log.isDiscarding()) return;
    StringBuffer shown;
    for (unsigned int i = 0; i < std::min(text.size, kMostLogged); ++i) {
        const unsigned char c = text.data[i];
        if (c >= ' ' && c != 0x7F) {
            shown.appendUChar(c);
        } else {
            shown.append("\\x");
            shown.appendHex(c, false, 2);
        }
    }
    log.LogDataSb(name, shown);
}

void SshMessage::logPeerText(const char* name, const StringBuffer& text, LogBase& log) {
    logPeerText(name, bytesOf(text), log);
}

// ---- Reading ----

bool SshMessage::Reader::skip(unsigned int n) {
    if (n > m_rest.size) return false;
    m_rest = {m_rest.data + n, m_rest.size - n};
    return true;
}

bool SshMessage::Reader::parseByte(unsigned char& out) {
    out = atEnd() ? 0 : m_rest.data[0];
    return skip(1);
}

bool SshMessage::Reader::parseBool(bool& out) {
    out = !atEnd() && m_rest.data[0];
    return skip(1);
}

bool SshMessage::Reader::parseUint32(unsigned int& out) {
    out = m_rest.size < 4 ? 0 : loadBe32(m_rest.data);
    return skip(4);
}

bool SshMessage::Reader::parseInt64(int64_t& out) {
    out = m_rest.size < 8 ? 0 : static_cast<int64_t>(loadBe64(m_rest.data));
    return skip(8);
}

bool SshMessage::Reader::parseBytes(SshBytes& out) {
    out = {};
    if (m_rest.size < 4 || loadBe32(m_rest.data) > m_rest.size - 4) return false;
    out = {m_rest.data + 4, loadBe32(m_rest.data)};
    return skip(4 + out.size);
}

bool SshMessage::Reader::parseString(StringBuffer& out) {
    constexpr unsigned int kLongestText = 65000;
    out.weakClear();
    Reader ahead(*this);
    SshBytes text;
    if (!ahead.parseBytes(text) || text.size > kLongestText || !out.appendN(text.chars(), text.size)) return false;
    *this = ahead;
    return true;
}
