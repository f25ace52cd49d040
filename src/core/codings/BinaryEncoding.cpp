/*
 * Turns bytes into text and back by an encoding that is chosen by number, and finds that number
 * from a name. A name is first compared with the table of exact spellings and then, in a simpler
 * form, with looser rules. With the number, binaryToText and textToBinary pick the coder, mostly
 * one of ContentCoding, and append its result to the caller's buffer. Decoders that need a trimmed
 * or changed text get a copy of it through decodeCopy. Buffers in between that can hold the data
 * mostly take over the secure setting of the output.
 */
#include "core/codings/BinaryEncoding.h"

#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Numerals.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

// Serves as the digits for the conversions of numbers and as the set of characters that
// decodeDecimal accepts.
static constexpr char kDecimal[] = "0123456789";

// ---- Names ----

static constexpr struct {
    // The table is searched in both directions. An encoding that is left out here can't be found
    // by its exact spelling, and binaryEncodingName would call it "base64".
    int encoding;
    const char* name;
} kNames[] = {
    {kEncodingBase64, "base64"},
    {kEncodingQp, "qp"},
    {kEncodingHex, "hex"},
    {kEncodingUrl, "url"},
    {kEncodingAnsi, "ansi"},
    {kEncodingBase32, "base32"},
    {kEncodingUu, "uu"},
    {kEncodingModBase64, "modBase64"},
    {kEncodingUrlRfc1738, "url_rfc1738"},
    {kEncodingUrlRfc2396, "url_rfc2396"},
    {kEncodingUrlRfc3986, "url_rfc3986"},
    {kEncodingUrlOAuth, "url_oauth"},
    {kEncodingQ, "q"},
    {kEncodingB, "b"},
    {kEncodingBase58, "base58"},
    {kEncodingFingerprint, "fingerprint"},
    {kEncodingDecimal, "decimal"},
    {kEncodingBase64Url, "base64url"},
    {kEncodingEda, "eda"},
    {kEncodingJson, "json"},
    {kEncodingDecList, "declist"},
    {kEncodingBase64Mime, "base64_mime"},
    {kEncodingHexLower, "hexlower"},
    {kEncodingAscii85, "ascii85"},
    {kEncodingUnicodeEscapeAll, "unicodeescapeall"},
    {kEncodingUnicodeEscape, "unicodeescape"},
};

// Compares exactly, with case, and needs a name that isn't null.
int binaryEncodingBySpelling(const char* name) {
    for (const auto& known : kNames) {
        if (!strcmp(known.name, name)) return known.encoding;
    }
    return kEncodingNone;
}

int binaryEncodingFromName(const char* nameArg, int& escapeStyle, bool& upperCaseEscapes) {
    // Set before the first return, so callers can read both whatever the name was.
    escapeStyle = 0;
    upperCaseEscapes = false;
    if (!nameArg) return kEncodingBase64;
    // kEncodingNone is 0, so a name that isn't in the table goes on to the looser rules.
    if (const int encoding = binaryEncodingBySpelling(nameArg)) return encoding;
    StringBuffer name(nameArg);
    // "Base-64 URL" becomes "base64url". Underscores stay, and some of the comparisons below count
    // on them.
    name.removeCharOccurances('-');
    name.removeCharOccurances(' ');
    name.trim2();
    name.toLowerCase();
    auto begins = [&name](const char* s) { return name.beginsWith(s); };
    auto has = [&name](const char* s) { return name.containsSubstring(s); };
    auto is = [&name](const char* s) { return name.equals(s); };

    // The order decides when several parts match. The hex variant of base32 is refused instead of
    // being taken for the usual one, and "url" and "mime" are looked for before "64", which
    // "base64url" contains too.
    if (begins("base")) {
        if (has("32")) return has("hex") ? kEncodingNone : kEncodingBase32;
        if (has("58")) return kEncodingBase58;
        if (has("url")) return kEncodingBase64Url;
        if (has("mime")) return kEncodingBase64Mime;
        if (is("base16")) return kEncodingHex;
        return is("base") || has("64") ? kEncodingBase64 : kEncodingNone;
    }
    if (is("q")) return kEncodingQ;
    if (is("b")) return kEncodingB;
    if (is("qp") || begins("quoted")) return kEncodingQp;
    // Must come before the test for "hex", which would take these names as well.
    if (is("hexlower") || is("hex_lower")) return kEncodingHexLower;
    if (begins("hex")) return kEncodingHex;
    if (begins("url")) {
        if (is("url_rfc1738")) return kEncodingUrlRfc1738;
        if (is("url_rfc2396")) return kEncodingUrlRfc2396;
        if (is("url_rfc3986")) return kEncodingUrlRfc3986;
        // Other names that begin with "url" mean the plain encoding.
        return is("url_oauth") ? kEncodingUrlOAuth : kEncodingUrl;
    }
    // Must come before the test for "asc", or it would be taken for kEncodingAnsi.
    if (is("ascii85")) return kEncodingAscii85;
    if (begins("ansi") || begins("asc") || begins("usasc")) return kEncodingAnsi;
    if (begins("modbase")) return kEncodingModBase64;
    if (begins("finger") || begins("thumb")) return kEncodingFingerprint;
    // These three may stand anywhere in the name. "declist" has to be tried before "dec", which
    // would make it kEncodingDecimal.
    if (has("json")) return kEncodingJson;
    if (has("declist")) return kEncodingDecList;
    if (has("uu")) return kEncodingUu;
    if (begins("dec")) return kEncodingDecimal;
    if (begins("eda")) return kEncodingEda;
    if (!begins("unicodeescape")) return kEncodingNone;

    upperCaseEscapes = has("upper");
    const char* const styles[] = {"curly", "plus", "htmlhex", "htmldec", "angle"};
    // The style is the place in the list, counted from 1, and the first match wins; 0 means that
    // none was named. "unicodeescape-htmldec-upper" gives style 4 with upper case.
    for (int i = 0; i < 5 && escapeStyle == 0; i++) {
        if (has(styles[i])) escapeStyle = i + 1;
    }
    return begins("unicodeescapeall") ? kEncodingUnicodeEscapeAll : kEncodingUnicodeEscape;
}

int binaryEncodingFromName(const char* name) {
    int escapeStyle;
    bool upperCaseEscapes;
    return binaryEncodingFromName(name, escapeStyle, upperCaseEscapes);
}

bool failWithUnknownEncoding(LogBase& log) {
    return failWith(log,
                    "No encoding of bytes is known here by this name. Taken are \"base64\", \"base64url\", \"hex\", "
                    "\"hexlower\", \"base32\", \"base58\", \"qp\", \"url\", \"decimal\", \"declist\", \"ascii85\", "
                    "\"json\", \"ansi\", \"uu\" and others.");
}

// The answer points to a literal, so it stays valid and isn't the caller's to free.
const char* binaryEncodingName(int encoding) {
    for (const auto& known : kNames) {
        if (known.encoding == encoding) return known.name;
    }
    return "base64";
}

// ---- Encoding ----

static bool encodeBase64Url(const void* data, unsigned int n, StringBuffer& out) {
    if (!ContentCoding::encodeModBase64_noCrLf(data, n, out)) return false;
    // Base64 fills its last group with "=", which this variant leaves out: 4 bytes give 8
    // characters, of which 3 - 4 % 3 = 2 are padding.
    const unsigned int padding = n % 3 ? 3 - n % 3 : 0;
    // With null data there is no padding to remove, and shortening would cut into what `out` held
    // before.
    out.shorten(data ? padding : 0);
    return true;
}

static bool encodeDecList(const unsigned char* data, unsigned int n, StringBuffer& out) {
    for (unsigned int i = 0; i < n; i++) {
        // Commas stand between the numbers alone: 01 FF gives "1,255". The cast has the byte
        // appended as a number and not as a character.
        if ((i && !out.appendChar(',')) || !out.append(static_cast<unsigned int>(data[i]))) return false;
    }
    return true;
}

static bool encodeDecimal(const unsigned char* data, unsigned int n, StringBuffer& out) {
    const unsigned int start = out.getSize();
    // A number of zero may add no digits, which the size before and after shows; then "0" is
    // written. 00 00 gives "0" and 01 00 gives "256", while no bytes at all give no text.
    return bytesToNumeral(data, n, kDecimal, out) && (n == 0 || out.getSize() > start || out.appendChar('0'));
}

static bool encodeJson(const char* data, unsigned int n, StringBuffer& out) {
    // Escaping changes a whole buffer, so it is done on a separate one; what `out` already holds
    // must not be escaped again.
    StringBuffer text;
    text.setSecureBuf(out.getSecureBuf());
    return text.appendN(data, n) && text.jsonEscape() && out.append(text);
}

bool binaryToText(int encoding, const void* data, unsigned int n, StringBuffer& out) {
    // Null counts as no data, whatever length came with it, so the helpers below never read
    // through it.
    if (!data) n = 0;
    const unsigned char* bytes = static_cast<const unsigned char*>(data);
    const char* text = static_cast<const char*>(data);
    switch (encoding) {
        case kEncodingBase64:
            return ContentCoding::encodeBase64_noCrLf(data, n, out);
        case kEncodingBase64Mime:
            return ContentCoding().encodeBase64(data, n, out);
        case kEncodingModBase64:
            return ContentCoding::encodeModBase64_noCrLf(data, n, out);
        case kEncodingBase64Url:
            return encodeBase64Url(data, n, out);
        case kEncodingBase32:
            return ContentCoding::encodeBase32_noCrLf(data, n, out);
        case kEncodingBase58:
            return ContentCoding::encodeBase58(data, n, out);
        case kEncodingAscii85:
            return ContentCoding::encodeAscii85(data, n, out);
        case kEncodingEda:
            return ContentCoding::encodeEda(data, n, out);
        case kEncodingQp:
            return ContentCoding().encodeQuotedPrintable(data, n, out);
        case kEncodingHex:
        case kEncodingHexLower:
        case kEncodingFingerprint:
            // The first flag is set for the fingerprint alone, the second for all but
            // kEncodingHex.
            return DataBuffer::toHexString2(data, n, encoding == kEncodingFingerprint, out, encoding != kEncodingHex);
        case kEncodingDecimal:
            return encodeDecimal(bytes, n, out);
        case kEncodingDecList:
            return encodeDecList(bytes, n, out);
        case kEncodingJson:
            return encodeJson(text, n, out);
        case kEncodingAnsi:
            // The bytes are taken over unchanged.
            return out.appendN(text, n);
        case kEncodingUrl:
        case kEncodingUrlRfc3986:
        case kEncodingUrlOAuth:
            // The comma stays, unlike in the signatures of OAuth: callers compare such texts with those that they have.
            _zvUrlEncode::urlEncodeRfc3986(data, n, out);
            return true;
        case kEncodingUrlRfc1738:
            _zvUrlEncode::urlEncodeRfc1738(data, n, out);
            return true;
        case kEncodingUrlRfc2396:
            _zvUrlEncode::urlEncodeRfc2396(data, n, out);
            return true;
        default:
            return false;
    }
}

// ---- Decoding ----

// The base64 decoder replaces what a buffer holds.
bool base64ToBinary(const char* text, unsigned int n, DataBuffer& out) {
    // An empty buffer can be decoded into directly. Otherwise the bytes go through a buffer of
    // their own, so that the old content stays in front of them, and stays alone if decoding
    // fails.
    if (out.empty()) return ContentCoding::decodeBase64ToDb(text, n, out);
    DataBuffer bytes;
    bytes.m_secure = out.m_secure;
    return ContentCoding::decodeBase64ToDb(text, n, bytes) && out.append(bytes);
}

static bool decodeJson(const char* text, size_t n, DataBuffer& out) {
    StringBuffer decoded;
    decoded.setSecureBuf(out.m_secure);
    // The cast loses nothing, since textToBinary has refused longer texts.
    return StringBuffer::jsonDecode(text, static_cast<unsigned int>(n), decoded) && out.append(decoded);
}

// The magnitude of the number at the start of the text.
static bool decodeDecimal(const char* text, DataBuffer& out) {
    // The sign is passed over, and the number ends at the first character that isn't a digit:
    // "-256 x" gives 01 00.
    if (*text == '-') text++;
    const size_t digits = strspn(text, kDecimal);
    // Zero becomes one zero byte, however many zeros were written, which matches the "0" of
    // encodeDecimal.
    if (digits && strspn(text, "0") == digits) return out.appendChar(0);
    return numeralToBytes(text, digits, kDecimal, out);
}

// These want their text without white space around it, or change it.
static bool decodeCopy(int encoding, StringBuffer& text, DataBuffer& out, LogBase& log) {
    // Changes the text in place, which is why textToBinary hands over a copy.
    text.trim2();
    switch (encoding) {
        case kEncodingModBase64:
        case kEncodingBase64Url:
            // Brings the text to the form that the common base64 decoder reads.
            text.replaceModBase64Chars();
            return base64ToBinary(text.getString(), text.getSize(), out);
        case kEncodingFingerprint:
            // "AA:BB" is read as "AABB".
            text.removeCharOccurances(':');
            return text.hexStringToBinary(out);
        case kEncodingHex:
        case kEncodingHexLower:
            return text.hexStringToBinary(out);
        case kEncodingBase32:
            return ContentCoding::decodeBase32(text.getString(), out);
        case kEncodingBase58:
            return ContentCoding::decodeBase58(text.getString(), out, log);
        case kEncodingAscii85:
            return ContentCoding::decodeAscii85(text, out, log);
        case kEncodingDecimal:
            return decodeDecimal(text.getString(), out);
        default:
            return false;
    }
}

static bool decodeEncodedWords(const char* text, DataBuffer& out) {
    // Messages of the decoder go nowhere; the caller learns of a failure by the result alone.
    LogNull log;
    StringBuffer decoded(text);
    return ContentCoding::QB_DecodeToUtf8(decoded, log) && out.append(decoded);
}

bool textToBinary(int encoding, const char* text, DataBuffer& out, LogBase& log) {
    // Null is no error and adds nothing.
    if (!text) return true;
    const size_t n = strlen(text);
    // The decoders take 32-bit lengths, so a longer text is refused instead of being cut by the
    // cast.
    if (n > UINT32_MAX) return false;
    const unsigned int length = static_cast<unsigned int>(n);
    switch (encoding) {
        case kEncodingBase64:
        case kEncodingBase64Mime:
            return base64ToBinary(text, length, out);
        case kEncodingQp:
            // An empty text succeeds without asking the decoder.
            return n == 0 || ContentCoding().decodeQuotedPrintable(text, length, out);
        case kEncodingAnsi:
            return out.append(text, length);
        case kEncodingUrl:
        case kEncodingUrlRfc1738:
        case kEncodingUrlRfc2396:
        case kEncodingUrlRfc3986:
        case kEncodingUrlOAuth:
            // No result is looked at here, so this branch always reports success.
            _zvUrlEncode::urlDecode(text, out);
            return true;
        case kEncodingJson:
            return decodeJson(text, n, out);
        case kEncodingDecList:
            return out.appendDecList(text) || failWith(log, "The decimal values of bytes go from 0 to 255.");
        case kEncodingEda:
            return ContentCoding::decodeEda(text, length, out);
        case kEncodingQ:
        case kEncodingB:
            return decodeEncodedWords(text, out);
        default:
            break;
    }
    // The caller's text is const, and decodeCopy trims and rewrites what it gets. Numbers that
    // aren't known end up there too and are answered with false.
    StringBuffer copy(text);
    copy.setSecureBuf(out.m_secure);
    return decodeCopy(encoding, copy, out, log);
}
