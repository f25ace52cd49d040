/*
 * Converts between Shift-JIS, EUC-JP and ISO-2022-JP by arithmetic, with JIS rows and cells as the
 * common ground. The functions for the IBM extensions serve only the way to and from ISO-2022-JP.
 * Three of the converters widen katakana through HanToZen. The ISO-2022-JP decoder and the
 * character search share readEscape and readShift, which change a State that the caller owns,
 * while Iso2022Writer tracks the state of the output. Nothing is remembered between calls, so each
 * text starts in ASCII and has to be passed whole.
 */
#include "core/text/Japanese.h"

#include <iterator>

#include "core/buffers/DataBuffer.h"

namespace {

constexpr unsigned char kEsc = 0x1B;
constexpr unsigned char kShiftOut = 0x0E;
constexpr unsigned char kShiftIn = 0x0F;
constexpr unsigned char kEucKatakana = 0x8E;  // announces a half-width katakana in EUC-JP

struct Pair {
    unsigned char first, second;
};

bool isKatakana(unsigned char b) { return b >= 0xA1 && b <= 0xDF; }
bool isEucByte(unsigned char b) { return b >= 0xA1 && b <= 0xFE; }
bool isLead(unsigned char b) { return (b >= 0x81 && b <= 0x9F) || (b >= 0xE0 && b <= 0xEF); }
bool isTrail(unsigned char b) { return b >= 0x40 && b <= 0xFC; }
bool isLineEnd(unsigned char b) { return b == '\r' || b == '\n'; }

// ---- Between the rows and cells of JIS X 0208 and the Shift-JIS codes ----

Pair toJis(Pair sjis) {
    // Each lead byte covers two rows, and a trail byte from 9F on means the second of them. So 82
    // A0 starts at row 23, moves on to 24 and gets the cell A0 - 7E = 22.
    int row = 2 * (sjis.first - (sjis.first >= 0xE0 ? 0xC1 : 0x81)) + 0x21;
    int cell = sjis.second - (sjis.second >= 0x80 ? 0x20 : 0x1F);
    if (sjis.second >= 0x9F) {
        ++row;
        cell = sjis.second - 0x7E;
    }
    return {static_cast<unsigned char>(row), static_cast<unsigned char>(cell)};
}

Pair toShiftJis(Pair jis) {
    int lead = (jis.first - 0x21) / 2 + 0x81;
    // Lead bytes jump from 9F to E0, because the half-width katakana lie between.
    if (lead > 0x9F) lead += 0x40;
    int trail = jis.second + 0x7E;
    // Odd rows take the lower trail bytes, with a step over 7F. Row 24 is even, so 24 22 goes back
    // to 82 A0.
    if (jis.first & 1) trail = jis.second + (jis.second >= 0x60 ? 0x20 : 0x1F);
    return {static_cast<unsigned char>(lead), static_cast<unsigned char>(trail)};
}

// The IBM extension characters have codes from FA40 on in Shift-JIS, and rows 79 to 7C in ISO-2022-JP: 360 kanji, then
// a few signs. Both are counted through here.
constexpr int kNumKanji = 360;
constexpr int kFirstKanji = 0x5C - 0x40;  // FA5C

// A lead byte has 188 trail bytes, 40 to 7E and 80 to FC, hence one less to count above 7F.
int extensionIndex(Pair sjis) { return (sjis.first - 0xFA) * 188 + sjis.second - (sjis.second > 0x7F ? 0x41 : 0x40); }

// False for the codes without a place in ISO-2022-JP.
bool extensionToJis(Pair sjis, Pair& jis) {
    if (sjis.first < 0xFA || sjis.first > 0xFC || !isTrail(sjis.second)) return false;
    // FA5C has the index 28, so it is kanji 0 and becomes 7921; the last one, 359, lands on 7C6E.
    // The signs before FA5C give a negative index here.
    const int index = extensionIndex(sjis) - kFirstKanji;
    if (index >= 0 && index < kNumKanji) {
        jis = {static_cast<unsigned char>(0x79 + index / 94), static_cast<unsigned char>(0x21 + index % 94)};
        return true;
    }
    const bool isNumeral = sjis.second <= 0x49;
    // isTrail has ruled out second bytes below 40, so the numerals are FA40 to FA49 and become
    // 7C71 to 7C7A. FA55 to FA57 become 7C7C to 7C7E.
    if (sjis.first != 0xFA || !(isNumeral || (sjis.second >= 0x55 && sjis.second <= 0x57))) return false;
    jis = {0x7C, static_cast<unsigned char>(sjis.second + (isNumeral ? 0x71 - 0x40 : 0x7C - 0x55))};
    return true;
}

Pair jisToShiftJis(Pair jis) {
    if (jis.first < 0x79 || jis.first > 0x7C || jis.second < 0x21 || jis.second > 0x7E) return toShiftJis(jis);
    int index = (jis.first - 0x79) * 94 + jis.second - 0x21;
    // Behind this branch the row can only be 7C and the cell at least 6F, which is why the tests
    // further down look at the second byte alone.
    if (index < kNumKanji) {
        index += kFirstKanji;
        const int trail = index % 188 + 0x40;
        return {static_cast<unsigned char>(0xFA + index / 188), static_cast<unsigned char>(trail + (trail >= 0x7F))};
    }
    if (jis.second == 0x7B) return {0x81, 0xCA};  // the not sign, which has an older code
    if (jis.second >= 0x7C) return {0xFA, static_cast<unsigned char>(jis.second - 0x7C + 0x55)};
    if (jis.second >= 0x71) return {0xFA, static_cast<unsigned char>(jis.second - 0x71 + 0x40)};
    return toShiftJis(jis);
}

// ---- The shift states of ISO-2022-JP ----

enum State { kAscii, kKanji, kHalfWidth };

// Behind the escape sequence at p, or null when the text ends inside it.
const unsigned char* readEscape(const unsigned char* p, const unsigned char* end, State& state) {
    while (p < end && *p == kEsc) ++p;
    if (p == end) return nullptr;
    // An unknown sequence loses the byte behind ESC, and a third one if it began with "$" or "(".
    // The state then stays as it was.
    if (*p != '$' && *p != '(') return p + 1;
    if (end - p < 2) return nullptr;
    if (*p == '$') {
        if (p[1] == '@' || p[1] == 'B') state = kKanji;
    } else if (p[1] == 'B' || p[1] == 'J') {
        state = kAscii;
    } else if (p[1] == 'I') {
        state = kHalfWidth;
    }
    return p + 2;
}

// Shift-out counts only in ASCII and shift-in only in half-width text. Otherwise the answer is
// false, and the caller treats the byte as text.
bool readShift(unsigned char c, State& state) {
    if (c == kShiftOut && state == kAscii) {
        state = kHalfWidth;
    } else if (c == kShiftIn && state == kHalfWidth) {
        state = kAscii;
    } else {
        return false;
    }
    return true;
}

// Remembers which character set the output is in, so that an escape sequence is written only at a
// change. Call finish() once, behind the last character, to leave the output in ASCII.
class Iso2022Writer {
  public:
    explicit Iso2022Writer(DataBuffer& out) : m_out(out) {}
    void writeByte(unsigned char b) {
        if (m_inKanji) m_out.append("\x1B(B", 3);
        m_inKanji = false;
        m_out.appendChar(b);
    }
    void writePair(Pair jis) {
        if (!m_inKanji) m_out.append("\x1B$B", 3);
        m_inKanji = true;
        m_out.appendChar2(jis.first, jis.second);
    }
    void finish() {
        if (m_inKanji) m_out.append("\x1B(B", 3);
    }

  private:
    DataBuffer& m_out;
    bool m_inKanji = false;
};

}  // namespace

// When `first` is no half-width katakana, both bytes stay untouched and the answer is 0, the same
// as for a katakana without a mark.
unsigned int Japanese::HanToZen(const unsigned char* following, unsigned int n, unsigned char& first,
                                unsigned char& second, int inputKind) {
    static constexpr uint16_t fullWidth[] = {
        0x8142, 0x8175, 0x8176, 0x8141, 0x8145, 0x8392, 0x8340, 0x8342, 0x8344, 0x8346, 0x8348, 0x8383, 0x8385,
        0x8387, 0x8362, 0x815B, 0x8341, 0x8343, 0x8345, 0x8347, 0x8349, 0x834A, 0x834C, 0x834E, 0x8350, 0x8352,
        0x8354, 0x8356, 0x8358, 0x835A, 0x835C, 0x835E, 0x8360, 0x8363, 0x8365, 0x8367, 0x8369, 0x836A, 0x836B,
        0x836C, 0x836D, 0x836E, 0x8371, 0x8374, 0x8377, 0x837A, 0x837D, 0x837E, 0x8380, 0x8381, 0x8382, 0x8384,
        0x8386, 0x8388, 0x8389, 0x838A, 0x838B, 0x838C, 0x838D, 0x838F, 0x8393, 0x814A, 0x814B};
    static_assert(std::size(fullWidth) == 0xDF - 0xA1 + 1, "a form for each katakana");
    const unsigned char katakana = first;
    if (!isKatakana(katakana)) return 0;
    unsigned int code = fullWidth[katakana - 0xA1];

    const unsigned int markLength = inputKind == kEuc ? 2 : 1;
    unsigned char mark = 0;
    // In EUC-JP the mark has an 8E of its own in front and takes two bytes. With too few bytes
    // left, mark stays 0 and nothing is combined.
    if (n >= markLength && (markLength == 1 || following[0] == kEucKatakana)) mark = following[markLength - 1];
    const bool takesPart = katakana >= 0xCA && katakana <= 0xCE;  // the row of HA, which has a semi-voiced form, too
    const bool isU = katakana == 0xB3;
    bool combined = false;
    // The voiced form directly follows the plain one, and the semi-voiced form follows that: B6 DE
    // gives 834A + 1 = 834B, CA DF gives 836E + 2 = 8370. U is the exception, with its voiced form
    // at 8394.
    if (mark == 0xDE && (takesPart || isU || (katakana >= 0xB6 && katakana <= 0xC4))) {
        code = isU ? 0x8394 : code + 1;
        combined = true;
    } else if (mark == 0xDF && takesPart) {
        code += 2;
        combined = true;
    }
    first = static_cast<unsigned char>(code >> 8);
    second = static_cast<unsigned char>(code);
    return combined ? markLength : 0;
}

bool Japanese::ShiftJisToIso2022(const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data || !n) return false;
    const unsigned char* const end = data + n;
    Iso2022Writer writer(out);
    while (data < end) {
        Pair code = {*data, 0};
        // No lead byte lies in the range of the katakana, so this test can come first. What
        // HanToZen answers steps over a sound mark that is already merged.
        if (isKatakana(code.first)) {
            ++data;
            data += HanToZen(data, static_cast<unsigned int>(end - data), code.first, code.second, kShiftJis);
            writer.writePair(toJis(code));
            continue;
        }
        if (isLead(code.first) && end - data < 2) break;
        if (end - data >= 2) {
            code.second = data[1];
            Pair jis;
            const bool isDouble = isLead(code.first) && isTrail(code.second);
            if (isDouble) jis = toJis(code);
            // The extension codes begin with FA to FC, which isLead doesn't accept, so they get a
            // try of their own.
            if (isDouble || extensionToJis(code, jis)) {
                writer.writePair(jis);
                data += 2;
                continue;
            }
        }
        // Only one byte is taken, so whatever follows a lead byte without a valid trail byte is
        // looked at afresh.
        writer.writeByte(*data++);
    }
    writer.finish();
    return true;
}

bool Japanese::Iso2022ToShiftJis(const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data || !n) return false;
    const unsigned char* const end = data + n;
    State state = kAscii;
    bool isWhole = true;
    // readEscape makes data null when the text ends inside an escape sequence. That ends the loop
    // and turns the answer to false.
    while (data && data < end) {
        const unsigned char c = *data;
        if (c == kEsc) {
            data = readEscape(data, end, state);
            continue;
        }
        ++data;
        if (readShift(c, state)) continue;
        if (isLineEnd(c)) {
            // A kanji run ends with its line, so a missing return to ASCII can't garble the lines
            // behind it.
            if (state == kKanji) state = kAscii;
            out.appendChar(c);
        } else if (state == kAscii) {
            out.appendChar(c);
        } else if (state == kHalfWidth) {
            out.appendChar(c | 0x80);
        } else if (data < end && *data >= 0x20) {
            // A control character isn't taken for a second byte. It stays for the next round, so a
            // line end behind half a character still has its effect.
            const Pair code = jisToShiftJis({c, *data++});
            out.appendChar2(code.first, code.second);
        } else {
            isWhole = false;
        }
    }
    return isWhole && data;
}

bool Japanese::ShiftJisToEuc(const unsigned char* data, unsigned int n, DataBuffer& out, bool toFullWidth) {
    if (!data || !n) return false;
    const unsigned char* const end = data + n;
    while (data < end) {
        Pair code = {*data++, 0};
        if (isLead(code.first)) {
            if (data == end) break;
            if (!isTrail(*data)) {
                out.appendChar(code.first);
                continue;
            }
            code.second = *data++;
        } else if (isKatakana(code.first) && toFullWidth) {
            data += HanToZen(data, static_cast<unsigned int>(end - data), code.first, code.second, kShiftJis);
        } else {
            // Half-width katakana need two bytes in EUC-JP: B1 becomes 8E B1.
            if (isKatakana(code.first)) out.appendChar(kEucKatakana);
            out.appendChar(code.first);
            continue;
        }
        // Double-byte codes and widened katakana both arrive here: 82 A0 is 24 22 in JIS and A4 A2
        // in EUC-JP.
        const Pair jis = toJis(code);
        out.appendChar2(jis.first | 0x80, jis.second | 0x80);
    }
    return true;
}

bool Japanese::EucToShiftJis(const unsigned char* data, unsigned int n, DataBuffer& out, bool toFullWidth) {
    if (!data || !n) return false;
    const unsigned char* const end = data + n;
    while (data < end) {
        Pair code = {*data++, 0};
        if (!isEucByte(code.first) && code.first != kEucKatakana) {
            out.appendChar(code.first);
            continue;
        }
        if (data == end) break;
        if (isEucByte(code.first)) {
            // The next byte isn't consumed, as it may be a character of its own.
            if (!isEucByte(*data)) {
                out.appendChar(code.first);
                continue;
            }
            code =
                toShiftJis({static_cast<unsigned char>(code.first & 0x7F), static_cast<unsigned char>(*data++ & 0x7F)});
        } else if (isKatakana(*data)) {
            code.first = *data++;
            if (!toFullWidth) {
                out.appendChar(code.first);
                continue;
            }
            // With kEuc the mark is expected as 8E DE or 8E DF, and both of its bytes are skipped.
            data += HanToZen(data, static_cast<unsigned int>(end - data), code.first, code.second, kEuc);
        } else {
            code.second = *data++;
        }
        out.appendChar2(code.first, code.second);
    }
    return true;
}

const unsigned char* Japanese::findAsciiCharInIso2022(char c1, char c2, const unsigned char* data, unsigned int n) {
    if (!data) return nullptr;
    const unsigned char* const end = data + n;
    State state = kAscii;
    bool quoted = false;
    while (data && data < end) {
        const unsigned char c = *data;
        if (c == kEsc) {
            data = readEscape(data, end, state);
        } else if (readShift(c, state)) {
            ++data;
        } else if (isLineEnd(c) && state != kAscii) {
            state = kAscii;  // the line end itself is looked at next
        } else if (state != kAscii) {
            // Bytes in these runs aren't compared, though they can look like ASCII: the second
            // byte of 24 22 is the code of a quotation mark.
            ++data;
            if (state == kKanji && data < end && *data >= 0x20) ++data;
        } else {
            if (c == '"') quoted = !quoted;
            // Plain char may be signed, so both are cast to compare as bytes.
            if (!quoted && (c == static_cast<unsigned char>(c1) || c == static_cast<unsigned char>(c2))) return data;
            ++data;
        }
    }
    return nullptr;
}
