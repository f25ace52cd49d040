// Encoded words of mail headers (RFC 2047) and extended parameter values (RFC 2231).
#include <algorithm>
#include <cstring>
#include <string_view>

#include "core/buffers/DataBuffer.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/WholeCharacters.h"

// Writes header text as encoded words and reads such words back, and it also reads extended
// parameter values. To encode, the functions for header fields first settle whether the value may
// stay raw, then write one word or let encodeWords cut it into pieces that each fit a word. To
// decode, scanWords splits a value into plain stretches and words and passes them on in order.
// QB_Decode joins their raw bytes, while QB_DecodeToUtf8 collects neighbouring words in a
// WordsToUtf8, which has to be flushed before plain text is added and once more at the end.
static bool isBlank(unsigned char c) { return c == ' ' || c == '\t'; }

static bool allBlank(const char* p, const char* end) { return std::all_of(p, end, isBlank); }

// ---- One word ----

char* ContentCoding::B_Encode(const void* data, unsigned int n, unsigned int* outLen) {
    // Null comes back for empty input and for failure alike, so a caller that must tell them apart
    // tests the input first, as bEncodeData2 does.
    if (!outLen) return nullptr;
    *outLen = 0;
    StringBuffer text;
    if (!data || n == 0 || !encodeBase64_noCrLf(data, n, text)) return nullptr;
    return text.extractString(outLen);
}

// What Q encoding escapes besides white space, control bytes and 8-bit bytes.
static constexpr char kEscapedAlways[] = "=?_";
// Each longer set contains the shorter one, so a stricter choice still escapes the three
// characters that have a meaning inside a word.
static constexpr char kEscapedWithCommas[] = "=?_,";
static constexpr char kEscapedInNames[] = "=?_,\"#$%&'().:;<>@[\\]^`{|}~";

// A space isn't plain here although it takes one character as "_"; encodeQ and numBytesThatFit
// therefore test for it separately.
static bool isPlainInQ(unsigned char c, const char* escaped) { return c > ' ' && c < 0x7F && !strchr(escaped, c); }

// With kEscapedInNames, the five characters "a b" (quotes included) become =22a_b=22: the quotes
// are escaped and the space turns into an underscore.
static char* encodeQ(const void* data, unsigned int n, const char* escaped, unsigned int* outLen) {
    if (!outLen) return nullptr;
    *outLen = 0;
    if (!data || n == 0) return nullptr;
    StringBuffer text;
    const unsigned char* p = static_cast<const unsigned char*>(data);
    for (const unsigned char* const end = p + n; p < end; p++) {
        bool ok;
        if (isPlainInQ(*p, escaped)) {
            ok = text.appendUChar(*p);
        } else if (*p == ' ') {
            ok = text.appendChar('_');
        } else {
            ok = text.appendChar('=') && text.appendHexDataNoWS(p, 1, false);
        }
        if (!ok) return nullptr;
    }
    return text.extractString(outLen);
}

char* ContentCoding::Q_Encode(const void* data, unsigned int n, unsigned int* outLen) {
    return encodeQ(data, n, kEscapedAlways, outLen);
}

char* ContentCoding::Q_EncodeCommaToo(const void* data, unsigned int n, unsigned int* outLen) {
    return encodeQ(data, n, kEscapedWithCommas, outLen);
}

// Takes the encoded text over.
static bool appendWord(const char* charset, char encoding, char* text, StringBuffer& out) {
    const char marker[] = {'?', encoding, '?', 0};
    // A null text means that encoding it failed; nothing is written then, and the delete[] below
    // does no harm.
    const bool ok = text && out.append3("=?", charset, marker) && out.append2(text, "?=");
    delete[] text;
    return ok;
}

bool ContentCoding::bEncodeData2(const void* data, unsigned int n, const char* charset, StringBuffer& out) {
    // A missing charset gives no output here but still counts as success; qEncodeData2 falls back
    // to utf-8 instead. Empty data must be answered here, since appendWord takes the null that
    // B_Encode gives for it as a failure.
    if (!data || !charset || n == 0) return true;
    unsigned int length;
    return appendWord(charset, 'B', B_Encode(data, n, &length), out);
}

const char* ContentCoding::escapedInQ() const {
    // m_encodeSpecials wins over m_encodeCommas without losing anything, because its set has the
    // comma too.
    return m_encodeSpecials ? kEscapedInNames : m_encodeCommas ? kEscapedWithCommas : kEscapedAlways;
}

bool ContentCoding::qEncodeData2(const void* data, unsigned int n, const char* charset, StringBuffer& out) const {
    if (!data || n == 0) return true;
    unsigned int length;
    return appendWord(charset && *charset ? charset : "utf-8", 'Q', encodeQ(data, n, escapedInQ(), &length), out);
}

// ---- Header values ----

// Whether a raw value would end its header field: a line break that isn't followed by white space.
static bool endsField(const char* p, unsigned int n) {
    const char* const end = p + n;
    while ((p = std::find_if(p, end, [](char c) { return c == '\r' || c == '\n'; })) < end) {
        // CRLF counts as one break, a lone CR or LF as one too. So "a\r\n b" passes, while
        // "a\r\nb" and "a\r\n\r\n b" end the field.
        p += end - p >= 2 && p[0] == '\r' && p[1] == '\n' ? 2 : 1;
        // A break at the very end counts as well: nothing follows it that could continue the
        // field.
        if (p == end || !isBlank(*p)) return true;
    }
    return false;
}

// How many of the bytes an encoded word holds when there are `room` characters for them. In base64 `escaped` is null.
static unsigned int numBytesThatFit(const unsigned char* p, unsigned int n, const char* escaped, unsigned int room) {
    // Every four characters carry three bytes, and an unfinished group takes four too. Dividing
    // first drops the incomplete group: a room of 63 gives 15 groups, which is 45 bytes.
    if (!escaped) return std::min(n, room / 4 * 3);
    unsigned int count = 0;
    for (unsigned int size = 0; count < n; ++count) {
        size += p[count] == ' ' || isPlainInQ(p[count], escaped) ? 1 : 3;
        // Leaving here skips the increment, so the byte that went over the room isn't counted.
        if (size > room) break;
    }
    return count;
}

// Both give the beginning of a text that fits into a word, with whole characters, and answer how much of it that is.
static unsigned int firstPiece(const unsigned char* p, unsigned int n, int codePage, const char* escaped,
                               unsigned int room, DataBuffer& piece) {
    unsigned int size = numBytesThatFit(p, n, escaped, room);
    // Only a cut needs care; a text that fits entirely is taken as it is.
    if (size < n) {
        // Some readers show a space where one word follows another in a name: better between words of the text.
        const std::string_view text(reinterpret_cast<const char*>(p), size);
        const size_t space = text.rfind(' ');
        // The space stays in this piece, and only one in the latter half is used, so that words
        // don't become too short. Of 45 bytes, a space at index 30 gives a piece of 31; one at
        // index 10 is ignored, and the cut goes to the last whole character.
        const unsigned int whole = space != text.npos && space >= size / 2 ? static_cast<unsigned int>(space + 1)
                                                                           : wholeCharacters(p, size, codePage);
        // With no whole character in the piece, the plain cut stays: a size of 0 would keep
        // encodeWords from ever advancing.
        if (whole) size = whole;
    }
    piece.borrowData(p, size);
    return size;
}

// Of a text in UTF-32 for a code page that shifts between character sets: each word needs shifts of its own.
static unsigned int firstShiftedPiece(const unsigned char* p, unsigned int n, int codePage, const char* escaped,
                                      unsigned int room, DataBuffer& piece) {
    constexpr unsigned int kCharSize = 4;
    // A first guess from above, lowered until the piece fits. At two bytes a character and six for
    // the shifts, in base64 with a room of 57 (42 bytes): 57 characters make 120 bytes, the next
    // guess is 57 * 42 / 120 = 19, these make 44 bytes, and then 18 make exactly 42.
    for (unsigned int numChars = std::min(n / kCharSize, room);;) {
        piece.clear();
        // Converted afresh in each attempt, so that the piece has its own shifts; cutting the
        // converted bytes could leave a word without them.
        convertText(kUtf32, codePage, p, numChars * kCharSize, piece);
        const unsigned int fitting = numBytesThatFit(piece.getData2(), piece.getSize(), escaped, room);
        // A single character is accepted even if it is too long, or the loop would not end. An
        // empty conversion leaves here too, before the division by its size. The answer counts
        // bytes of the UTF-32 input, not of the piece.
        if (numChars <= 1 || fitting == piece.getSize()) return numChars * kCharSize;
        // The upper bound makes each guess smaller than the last, the lower one keeps at least one
        // character.
        numChars = std::clamp(numChars * fitting / piece.getSize(), 1u, numChars - 1);
    }
}

bool ContentCoding::encodeWords(const void* data, unsigned int n, bool base64, int codePage, const char* charset,
                                StringBuffer& out) const {
    constexpr unsigned int kLongestWord = 75, kLongestLine = 76, kLeastRoom = 16;  // for any one character
    // Two each for "=?" and "?=", one for the encoding letter, and one for each of the two
    // question marks around it.
    constexpr unsigned int kNumMarks = 7;                                          // what isn't charset or text
    const unsigned int frame = kNumMarks + zvStrLen(charset);
    // For utf-8 the frame is 12 and the room 63. A very long charset name still leaves 16
    // characters, at the price of a word above 75; taking the maximum first also keeps the
    // unsigned subtraction from wrapping.
    const unsigned int fullRoom = std::max(kLongestWord, frame + kLeastRoom) - frame;
    const unsigned int taken = m_firstColumn + frame;
    // The first word shares its line with what precedes it: with m_firstColumn at 20 and utf-8, 32
    // characters are taken and 44 remain. When fewer than 16 would remain, the word gets the full
    // room and runs past the line, since no break is written before it.
    unsigned int room = taken + kLeastRoom > kLongestLine ? fullRoom : std::min(fullRoom, kLongestLine - taken);

    DataBuffer wide, piece;
    const unsigned char* p = static_cast<const unsigned char*>(data);
    auto* nextPiece = firstPiece;
    if (isConvertedByLines(codePage)) {
        convertText(codePage, kUtf32, data, n, wide);
        // When the text can't be converted, it goes out whole as one base64 word, even if Q was
        // asked for.
        if (wide.empty()) return bEncodeData2(data, n, charset, out);
        p = wide.getData2();
        // From here on p and n count UTF-32 bytes, which is also what firstShiftedPiece answers
        // in.
        n = wide.getSize();
        nextPiece = firstShiftedPiece;
    }
    // Only the first word has the reduced room. Later ones begin a line behind a single space, so
    // 75 characters make a line of 76.
    for (; n; room = fullRoom) {
        // `size` is what was used up of the input. It can differ from the size of the piece, so p
        // and n must move by `size`.
        const unsigned int size = nextPiece(p, n, codePage, base64 ? nullptr : escapedInQ(), room, piece);
        const bool ok = base64 ? bEncodeData2(piece.getData2(), piece.getSize(), charset, out)
                               : qEncodeData2(piece.getData2(), piece.getSize(), charset, out);
        p += size;
        n -= size;
        // The break goes only between words; scanWords drops it again when decoding.
        if (!ok || (n && !out.append("\r\n "))) return false;
    }
    return true;
}

bool ContentCoding::bEncodeForMimeField(const void* data, unsigned int n, bool fold, int codePage, const char* charset,
                                        StringBuffer& out) const {
    if (!data || n == 0) return true;
    // The two must describe the same encoding, so if either is missing both are replaced.
    if (codePage == 0 || !charset) {
        codePage = kUtf8;
        charset = "utf-8";
    }
    const char* text = static_cast<const char*>(data);
    // Line breaks are left out, so a value that has any is encoded and can't split the header.
    auto isAscii = [](unsigned char c) { return c < 0x80 && c != '\r' && c != '\n'; };
    auto isPlainIso2022 = [](unsigned char c) { return c < 0x80 && c != 0x1B && c != '[' && c != '$'; };
    // Text in these code pages consists of 7-bit bytes even where it isn't ASCII, so isAscii alone
    // would let shifted characters through raw.
    const bool isIso2022 = codePage >= 50220 && codePage <= 50225;
    // The ISO-2022 branch has no limit on length and accepts line breaks that merely fold the
    // field. Otherwise a value above 900 bytes is encoded even if it is plain ASCII.
    const bool needsNoEncoding = isIso2022 ? std::all_of(text, text + n, isPlainIso2022) && !endsField(text, n)
                                           : n <= 900 && std::all_of(text, text + n, isAscii);
    if (needsNoEncoding || allBlank(text, text + n)) return out.appendN(text, n);

    return fold ? encodeWords(data, n, true, codePage, charset, out) : bEncodeData2(data, n, charset, out);
}

bool ContentCoding::qEncodeForMimeField(const void* data, unsigned int n, bool fold, int codePage, const char* charset,
                                        StringBuffer& out) const {
    if (!data || n == 0) return true;
    if (codePage == 0 || !charset) {
        codePage = kUtf8;
        charset = "utf-8";
    }
    const char* text = static_cast<const char*>(data);
    // Unlike bEncodeForMimeField, this doesn't keep plain ASCII raw: "abc" becomes
    // =?utf-8?Q?abc?=. Only blanks are copied, so the caller decides whether encoding is needed.
    if (allBlank(text, text + n)) return out.appendN(text, n);

    return fold ? encodeWords(data, n, false, codePage, charset, out) : qEncodeData2(data, n, charset, out);
}

// Whether the value looks as if it held encoded words already.
static bool isEncodedAlready(const void* data, unsigned int n) {
    // Only the first 100 bytes are searched, and a marker such as ?Q? is enough; a complete word
    // isn't required.
    DataBuffer start;
    start.borrowData(data, std::min(n, 100u));
    return start.containsSubstring("?Q?") || start.containsSubstring("?B?") || start.containsSubstring("?q?") ||
           start.containsSubstring("?b?");
}

bool ContentCoding::qbEncodeData(const void* data, unsigned int n, const char* charset, StringBuffer& out) const {
    if (!data || n == 0) return true;
    const char* text = static_cast<const char*>(data);
    // Copying raw is allowed only if no line break ends the field; otherwise the value is encoded
    // as a whole, its words included.
    if (isEncodedAlready(data, n) && !endsField(text, n)) return out.appendN(text, n);

    // Those in which most characters of a text would have to be escaped.
    static const char* const base64Charsets[] = {
        "shift_jis",   "shift-jis",    "Windows-31J", "iso-2022-jp",  "euc-jp",  "euc-kr",
        "iso-2022-kr", "gb2312",       "gbk",         "hz-gb-2312",   "euc-cn",  "cp-936",
        "euc-tw",      "big5",         "cp-950",      "cp-932",       "tis-620", "windows-874",
        "iso-8859-9",  "windows-1254", "iso-8859-6",  "windows-1256", "cp-1256"};
    // Names are compared without regard to case but otherwise exactly. A null charset goes to Q,
    // where qEncodeData2 names it utf-8.
    const bool useBase64 =
        charset && std::any_of(base64Charsets, base64Charsets + sizeof base64Charsets / sizeof *base64Charsets,
                               [charset](const char* name) { return !zvStrICmp(name, charset); });
    return useBase64 ? bEncodeData2(data, n, charset, out) : qEncodeData2(data, n, charset, out);
}

// ---- Decoding ----

char* ContentCoding::Q_Decode(const char* text, unsigned int n, unsigned int* outLen) {
    if (outLen) *outLen = 0;
    if (!text) return nullptr;
    // A length of 0 means text that ends with a zero, not empty text; whoever has a slice must
    // handle an empty one first.
    const size_t length = n ? n : strlen(text);
    // The upper limit keeps n + 1 below from wrapping to 0.
    if (length == 0 || length >= UINT32_MAX) return nullptr;
    n = static_cast<unsigned int>(length);
    // Each step writes at most one byte for each character read, so the input's length is enough,
    // plus the final zero.
    char* decoded = StringBuffer::allocBuffer(n + 1);
    if (!decoded) return nullptr;
    char* to = decoded;
    for (const char* const end = text + n; text < end; text++) {
        const unsigned char c = static_cast<unsigned char>(*text);
        // The check of the distance to the end keeps both digits inside the text. An "=" without
        // two hexadecimal digits falls through to the last branch and stays: "=4" at the end
        // remains "=4".
        const int high = c == '=' && end - text >= 3 ? hexDigitValue(text[1]) : -1;
        const int low = high >= 0 ? hexDigitValue(text[2]) : -1;
        if (low >= 0) {
            *to++ = static_cast<char>(high << 4 | low);
            text += 2;
        } else if (c == '_' || c == ' ') {
            *to++ = ' ';
        } else if (c > ' ' && c != '?' && c != 0x7F) {
            *to++ = static_cast<char>(c);
        }
    }
    *to = 0;
    if (outLen) *outLen = static_cast<unsigned int>(to - decoded);
    return decoded;
}

namespace {

// =?charset?encoding?text?=
struct EncodedWord {
    StringBuffer charset;
    bool isBase64 = false;
    // This and `next` point into the scanned text, which therefore has to stay unchanged while the
    // word is in use.
    const char* text = nullptr;
    unsigned int length = 0;
    const char* next = nullptr;  // behind the word
    bool noneCloses = false;     // a search has reached the end: no later word can be complete either

    // `start` is at the "=?". False when the word isn't complete.
    bool parse(const char* start, const char* end) {
        const char* const name = start + 2;
        const char* mark = std::find(name, end, '?');
        // The distance is 0 when no mark was found, so this also covers that case. The encoding
        // must be exactly one character between two question marks.
        if (end - mark < 3 || mark[1] == '?' || mark[2] != '?') return false;
        charset.clear();
        charset.appendN(name, static_cast<unsigned int>(mark - name));
        if (charset.equalsIgnoreCase("8bit")) charset.setString("utf-8");
        // Any other letter is read as Q.
        isBase64 = mark[1] == 'B' || mark[1] == 'b';
        text = mark + 3;
        const char close[] = {'?', '='};
        // The search begins behind the third question mark. In =?utf-8?Q?=41?= that mark and the
        // "=" of the first escape would otherwise pass for the end of the word.
        const char* const textEnd = std::search(text, end, close, close + 2);
        noneCloses = textEnd == end;
        if (noneCloses) return false;
        length = static_cast<unsigned int>(textEnd - text);
        next = textEnd + 2;
        return true;
    }

    void decode(DataBuffer& out) const {
        // Both ways replace what `out` held; callers that collect several words need a buffer in
        // between.
        if (isBase64) {
            ContentCoding::decodeBase64ToDb(text, length, out);
            return;
        }
        unsigned int n = 0;
        // An empty word must not reach Q_Decode, which would take the 0 as a request to measure
        // the string and read on behind the word.
        char* bytes = length ? ContentCoding::Q_Decode(text, length, &n) : nullptr;
        if (bytes) {
            out.takeData(bytes, n);
        } else {
            out.clear();
        }
    }
};

}  // namespace

// White space, which isn't part of the text between two words, nor are the line breaks that fold a header field.
static bool isSpacing(const char* p, const char* end) {
    auto isSpace = [](char c) { return isBlank(c) || c == '\r' || c == '\n'; };
    // An empty range passes as spacing, so words that touch have no text between them.
    return std::all_of(p, end, isSpace) && !endsField(p, static_cast<unsigned int>(end - p));
}

// Gives the plain text between the words and the words themselves, in order, to their functions. What is no whole word
// is text.
template <typename OnText, typename OnWord>
static void scanWords(const char* p, const char* end, OnText onText, OnWord onWord) {
    const char open[] = {'=', '?'};
    EncodedWord word;
    while (p < end) {
        const char* start = std::search(p, end, open, open + 2);
        while (start != end && !word.parse(start, end)) {
            // An incomplete "=?" is passed over while p stays, so it becomes part of the plain
            // text. Giving up once no "?=" follows spares a search to the end for every further
            // opening.
            start = word.noneCloses ? end : std::search(start + 2, end, open, open + 2);
        }
        // Spacing isn't reported, which matters to QB_DecodeToUtf8: its onText flushes, and that
        // would part neighbouring words that belong together.
        if (!isSpacing(p, start)) onText(p, start);
        if (start == end) return;
        // A word with empty text is skipped but still consumed, so its markup doesn't show up in
        // the result.
        if (word.length) onWord(word);
        p = word.next;
    }
}

bool ContentCoding::QB_Decode(const StringBuffer& in, DataBuffer& out) {
    DataBuffer bytes;
    auto onText = [&out](const char* p, const char* end) {
        // Blanks at the beginning of a plain stretch are dropped here, those at its end kept;
        // QB_DecodeToUtf8 keeps both.
        p = std::find_if_not(p, end, isBlank);
        out.append(p, static_cast<unsigned int>(end - p));
    };
    auto onWord = [&](const EncodedWord& word) {
        word.decode(bytes);
        out.append(bytes);
    };
    scanWords(in.getString(), in.getString() + in.getSize(), onText, onWord);
    return true;
}

namespace {

// Some senders cut inside a character, or between a switch of alphabets and what follows it: neighbours in the same
// charset are converted together.
class WordsToUtf8 {
  public:
    WordsToUtf8(StringBuffer& out, LogBase& log) : m_out(out), m_log(log) {}

    void add(const EncodedWord& word) {
        // Joining needs the same charset name, whatever its case, and an open run that mayContinue
        // accepts. Otherwise the run is written out and this word starts a new one.
        if (word.charset.equalsIgnoreCase(m_charset.getString()) && mayContinue()) {
            DataBuffer bytes;
            word.decode(bytes);
            m_bytes.append(bytes);
            return;
        }
        // Must come before the members below change: flush still needs the code page of the
        // earlier run.
        flush();
        word.decode(m_bytes);
        m_charset.setString(word.charset);
        const char* const name = word.charset.getString();
        m_codePage = word.charset.equalsIgnoreCase("utf-8") ? kUtf8 : CharsetNaming::GetCodePage_p(name);
        if (m_codePage == kUsAscii) m_codePage = kUtf8;  // which some of it may be
        // Code pages up to this bound count as unknown. It is only logged here; flush applies the
        // same bound and leaves such bytes to appendUnlabelled.
        if (m_codePage <= kEncodingUnicodeEscape && m_log.m_verboseLogging)
            m_log.LogDataSb(word.isBase64 ? "invalidBCharset" : "invalidQCharset", word.charset);
    }

    void flush() {
        if (m_bytes.empty()) return;
        // UTF-8 goes the other way although it is known: it needs no conversion, but its bytes
        // have yet to be checked.
        if (m_codePage > kEncodingUnicodeEscape && m_codePage != kUtf8) {
            DataBuffer utf8;
            if (!convertAsMeant(m_codePage, m_bytes.getData2(), m_bytes.getSize(), utf8, m_log)) {
                m_isWhole = false;
                m_log.LogError("Errors in decoding from the specified charset.");
                m_log.LogDataSb("charset", m_charset);
            }
            // What could be converted is kept even after errors; the caller learns of them through
            // isWhole.
            m_out.append(utf8);
        } else {
            m_bytes.removeByteValue(0);
            appendUnlabelled();
        }
        // An empty buffer means that no run is open. Without this the next flush would write the
        // same bytes again.
        m_bytes.clear();
        m_codePage = 0;
    }

    bool isWhole() const { return m_isWhole; }  // whether all that is flushed was in a charset that we know

  private:
    bool mayContinue() const {
        // Each word of these begins anew, some with a byte-order mark.
        if (m_bytes.empty() || m_codePage == kUtf7 || isWideCodePage(m_codePage)) return false;
        // One word that is no UTF-8 shouldn't spoil the others.
        return m_codePage != kUtf8 || wholeCharacters(m_bytes.getData2(), m_bytes.getSize(), kUtf8) < m_bytes.getSize();
    }

    // Of a charset that isn't known, or of UTF-8 that is none, a wrong letter is better than none.
    void appendUnlabelled() {
        const unsigned char* const data = m_bytes.getData2();
        const unsigned int n = m_bytes.getSize();
        // Bytes that are UTF-8, or nearly so, are passed on unchanged whatever the label said;
        // only the rest is read as Latin-1.
        const bool isUtf8 = _zvUtf::isValidUtf8(data, n, n);
        if (isUtf8 || _zvUtf::isMostlyUtf8(data, n)) {
            m_out.append(m_bytes);
            m_isWhole = m_isWhole && isUtf8;
        } else {
            DataBuffer utf8;
            convertAsMeant(kLatin1, data, n, utf8, m_log);
            m_out.append(utf8);
            m_isWhole = m_isWhole && m_codePage == kUtf8;
        }
    }

    StringBuffer& m_out;
    LogBase& m_log;
    // Decoded from base64 or Q but not yet converted; m_charset and m_codePage describe these
    // bytes.
    DataBuffer m_bytes;
    StringBuffer m_charset;
    int m_codePage = 0;
    bool m_isWhole = true;
};

}  // namespace

bool ContentCoding::QB_DecodeToUtf8(StringBuffer& text, LogBase& log, bool* isWhole) {
    if (log.m_verboseLogging) log.LogDataSb("QB_DecodeToUtf8_input", text);
    // The result is built apart because the words point into `text`, which may be replaced only
    // after the scan.
    StringBuffer decoded;
    WordsToUtf8 words(decoded, log);
    auto onText = [&](const char* p, const char* end) {
        // The run before this text has to be written first, or the order would change.
        words.flush();
        decoded.appendN(p, static_cast<unsigned int>(end - p));
    };
    scanWords(text.getString(), text.getString() + text.getSize(), onText,
              [&](const EncodedWord& word) { words.add(word); });
    // The last run is still waiting; isWhole and the result are complete only after this.
    words.flush();
    if (isWhole) *isWhole = words.isWhole();
    text.takeSb(decoded);
    if (log.m_verboseLogging) log.LogDataSb("QB_DecodeToUtf8_output", text);
    return true;
}

// The second quote of charset'language'; null when the value doesn't begin like that, as "rock'n'roll" doesn't.
static const char* findEndOfLanguage(const StringBuffer& value) {
    const char* first = value.findFirstChar('\'');
    const char* second = first ? strchr(first + 1, '\'') : nullptr;
    // With an empty language, as in utf-8''abc, the two quotes together are proof enough. With
    // something between them, the part before must be a known charset of more than two characters.
    if (!second || second == first + 1) return second;
    StringBuffer charset;
    charset.appendN(value.getString(), static_cast<unsigned int>(first - value.getString()));
    return charset.getSize() > 2 && CharsetNaming::CharsetValid(charset) ? second : nullptr;
}

bool ContentCoding::decodeStarEncoded(const StringBuffer& value, const char* defaultCharset, StringBuffer& out,
                                      StringBuffer& charsetOut, LogBase& log) {
    LogContextExitor context(log, "decodeStarEncoded");
    charsetOut.clear();
    StringBuffer charset(defaultCharset ? defaultCharset : "utf-8");
    StringBuffer text;
    if (const char* quotes = findEndOfLanguage(value)) {
        // Filled only from the value itself; when defaultCharset or utf-8 is used, charsetOut
        // stays empty.
        charsetOut.appendN(value.getString(), static_cast<unsigned int>(value.findFirstChar('\'') - value.getString()));
        charsetOut.toLowerCase();
        charset.setString(charsetOut);
        text.append(quotes + 1);
    } else {
        text.setString(value);
    }
    if (text.containsChar('%')) {
        // Must precede the decoding, which would turn "+" into a space: "a+b%20c" becomes
        // "a%2Bb%20c" and then "a+b c".
        text.replaceAllOccurances("+", "%2B");  // a space in URLs, but not here
        _zvUrlEncode::urlDecodeSb(text);
    }
    const int codePage = CharsetNaming::GetCodePage(charset);
    // With an unknown charset the bytes stay as they are and pass only if they are valid UTF-8.
    if (codePage != 0 && codePage != kUtf8) text.convertEncoding(codePage, kUtf8, log);
    // The parameter is unsigned because, where char is signed, the bytes of non-ASCII characters
    // would be negative and count as control bytes. Tabs and line breaks do count.
    const auto isControl = [](unsigned char c) { return c < 0x20; };
    const char* const begin = text.getString();
    // The text is appended before it is checked, so after a false answer `out` may already hold
    // the rejected text.
    return out.append(text) && text.getSize() && text.isValidUtf8() &&
           std::none_of(begin, begin + text.getSize(), isControl);
}
