/*
 * Splits, encodes and decodes the texts of tokens, writes JSON members and reads header
 * parameters. Both decoders run through decodeWith: decode accepts only the canonical base64url of
 * some bytes, while decodeAny takes either alphabet and skips the rest. Parsed headers come back
 * as owned objects, null after a failure, and the readers accept null.
 */
#include "jose/JoseText.h"

#include "core/base/Lasting.h"
#include "core/codings/Base64.h"
#include "core/codings/BinaryEncoding.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"

namespace jose {

// Returns a view into `text`, so that must outlive it unchanged. Text of blanks alone gives an
// empty view.
std::string_view trimmed(const StringBuffer& text) {
    constexpr char kBlanks[] = " \t\r\n";
    const std::string_view all = viewOf(text);
    const size_t first = all.find_first_not_of(kBlanks);
    return first == all.npos ? std::string_view() : all.substr(first, all.find_last_not_of(kBlanks) + 1 - first);
}

bool appendText(std::string_view text, StringBuffer& out) {
    return out.appendN(text.data(), static_cast<unsigned int>(text.size()));
}

// With a count of 3, "a..c" gives "a", "" and "c". "a.b" fails for want of a second dot, and
// "a.b.c.d" because the last part still holds one. After a failure some parts may be set already.
bool splitAtDots(std::string_view text, std::string_view* parts, unsigned int count) {
    for (unsigned int i = 0; i + 1 < count; ++i) {
        const size_t dot = text.find('.');
        if (dot == text.npos) return false;
        parts[i] = text.substr(0, dot);
        text.remove_prefix(dot + 1);
    }
    parts[count - 1] = text;
    return text.find('.') == text.npos;
}

bool appendEncoded(const DataBuffer& bytes, StringBuffer& out) {
    return binaryToText(kEncodingBase64Url, bytes.getData2(), bytes.getSize(), out);
}

// The last character decides about the comma, so `out` must end with the opening brace or with a
// finished member.
bool appendMemberName(const char* name, StringBuffer& out) {
    return out.append3(out.lastChar() == '{' ? "\"" : ",\"", name, "\":");
}

bool appendEncodedMember(const char* name, const DataBuffer& bytes, StringBuffer& out) {
    return appendMemberName(name, out) && out.appendChar('"') && appendEncoded(bytes, out) && out.appendChar('"');
}

// The text goes in unescaped, so it must hold nothing that JSON would escape, as base64url does.
bool appendTextMember(const char* name, const StringBuffer& encoded, StringBuffer& out) {
    return appendMemberName(name, out) && out.appendChar('"') && out.append(encoded) && out.appendChar('"');
}

bool appendObjectMember(const char* name, ClsJsonObject& object, StringBuffer& out, LogBase& log) {
    return appendMemberName(name, out) && object.emitToSb(out, log);
}

struct BothAlphabets : Base64Values {
    BothAlphabets() : Base64Values(kBase64StandardValues) {
        of[int{'-'}] = of[int{'+'}];
        of[int{'_'}] = of[int{'/'}];
    }
};
// With these two skipped, standard base64 yields too few bytes, and decode notices that by the
// size.
struct UrlAlphabet : BothAlphabets {
    UrlAlphabet() { of[int{'+'}] = of[int{'/'}] = kBase64Skip; }
};

static bool decodeWith(const Base64Values& values, std::string_view encoded, DataBuffer& out) {
    out.clear();
    // Four digits make three bytes, and a few bytes are spare. The product is formed in 64 bits,
    // so it can't wrap.
    unsigned char* room = out.getAppendPtr(static_cast<unsigned int>(uint64_t{encoded.size()} * 3 / 4 + 8));
    if (!room) return false;
    const auto* text = reinterpret_cast<const unsigned char*>(encoded.data());
    out.addToSize(static_cast<unsigned int>(base64Decode(text, encoded.size(), values, room)));
    return true;
}

bool decodeAny(std::string_view encoded, DataBuffer& out) { return decodeWith(lasting<BothAlphabets>(), encoded, out); }

bool decode(std::string_view encoded, DataBuffer& out) {
    const Base64Values& alphabet = lasting<UrlAlphabet>();
    static constexpr unsigned char kUnusedBits[] = {0, 0x3F, 0x0F, 0x03};  // of the last digit, by the size modulo 4
    // Text of "=" alone becomes empty here, as npos + 1 is 0, and decodes to no bytes.
    encoded = encoded.substr(0, encoded.find_last_not_of('=') + 1);
    if (!decodeWith(alphabet, encoded, out)) return false;
    const size_t rest = encoded.size() % 4;
    // A skipped character makes the result shorter than three quarters of the text. Unused bits
    // must be zero: "QQ" is the byte 0x41, and "QR" would give the same byte, but its last digit
    // is 17, and 17 & 0x0F is 1, so it is refused. A single digit left over can't make a byte.
    if (rest != 1 && out.getSize() == uint64_t{encoded.size()} * 3 / 4 &&
        !(rest && alphabet.of[static_cast<unsigned char>(encoded.back())] & kUnusedBits[rest]))
        return true;
    out.clear();
    return false;
}

static Header parseBytes(DataBuffer& json, LogBase& log) {
    Header object(ClsJsonObject::createNewCls());
    if (object && !object->loadJson(json, log)) object.reset();
    return object;
}

Header parse(std::string_view json, LogBase& log) {
    DataBuffer bytes;
    return bytes.append(json.data(), static_cast<unsigned int>(json.size())) ? parseBytes(bytes, log) : Header();
}

Header parseEncoded(std::string_view encoded, LogBase& log) {
    DataBuffer bytes;
    Header header = decode(encoded, bytes) ? parseBytes(bytes, log) : Header();
    if (!header) log.LogError("The protected header is not JSON in base64url.");
    return header;
}

Header copyOfMember(ClsJsonObject& parent, const char* path) {
    LogNull quiet;
    const Header member(parent.objectOf(path, quiet));
    return Header(member ? member->Clone() : nullptr);
}

bool readParam(ClsJsonObject* header, const char* path, StringBuffer& out) {
    LogNull quiet;
    out.clear();
    return header && header->sbOfPathUtf8(path, out, quiet);
}

bool readEncodedParam(ClsJsonObject* header, const char* path, DataBuffer& out) {
    StringBuffer text;
    out.clear();
    return readParam(header, path, text) && decode(viewOf(text), out);
}

bool demandsNothing(ClsJsonObject* header, LogBase& log) {
    LogNull quiet;
    // Its presence alone counts, whatever its value, so an empty list is refused too.
    if (!header || !header->hasMember("crit", quiet)) return true;
    StringBuffer names;
    readParam(header, "crit", names);
    log.LogError("The header has extensions that must be understood (\"crit\"), and they aren't supported.");
    log.LogDataSb("crit", names);
    return false;
}

}  // namespace jose
