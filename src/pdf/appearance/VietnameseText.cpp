#include "pdf/appearance/VietnameseText.h"

#include <string>

namespace {

using Decimal = PdfSyntax::Decimal;

// All lengths are in thousandths of the font size, from Adobe's metrics of Helvetica.
struct Mark {
    char byte;  // in the code page; its glyph name in the font's encoding is that of the accent
    int width, bottom;
    double scale;
};
constexpr Mark kToneMarks[] = {{'\xCC', 333, 593, 1},    // grave
                               {'\xD2', 222, 463, 0.7},  // hook above, for which an apostrophe has to do
                               {'\xDE', 333, 606, 1},    // tilde
                               {'\xEC', 333, 593, 1},    // acute
                               {'\xF2', 278, 0, 1}};     // dot below
constexpr Mark kHorn = {'\xD2', 222, 463, 0.8};
constexpr char kDotBelow = '\xF2';

const Mark* findToneMark(PdfText rest) {
    for (const Mark& mark : kToneMarks) {
        if (!rest.empty() && rest[0] == mark.byte) return &mark;
    }
    return nullptr;
}

struct Letter {
    explicit Letter(char byte) : drawn(byte) {
        constexpr PdfText kHorned = "\xF5\xFD\xD5\xDD", kPlain = "ouOU",
                          kAccented = "\xE2\xE3\xEA\xF4\xC2\xC3\xCA\xD4i";
        constexpr PdfText kLetters = "iI\xF4oau\xE2\xE3\xEA\x65yYAE\xC2\xC3\xCAUO\xD4";
        constexpr int kWidths[] = {222, 278, 556, 556, 556, 556, 556, 556, 556, 556,
                                   500, 667, 667, 667, 667, 667, 667, 722, 778, 778};
        const size_t horned = kHorned.find(byte);
        hasHorn = horned != PdfText::npos;
        if (hasHorn) drawn = kPlain[horned];
        hasAccent = kAccented.find(drawn) != PdfText::npos;
        const size_t known = kLetters.find(drawn);
        width = known == PdfText::npos ? 556 : kWidths[known];
        isCapital = (drawn & 0x5F) == (drawn & 0x7F);
    }
    int top() const { return isCapital ? (hasAccent ? 929 : 718) : (hasAccent ? 734 : 523); }

    char drawn;
    int width;
    bool hasHorn, hasAccent, isCapital;
};

class Line {
  public:
    Line(double fontSize, PdfSyntax& out) : m_fontSize(fontSize), m_out(out) {}

    void add(char c) { m_plain += c; }
    void flush() {
        if (!m_plain.empty()) m_out.add(PdfSyntax::Literal{m_plain}, " Tj\n");
        m_plain.clear();
    }
    // Around `centre` of the letter that was added last, from `bottom` upward; what follows goes on behind the letter.
    void putMark(const Mark& mark, const Letter& letter, int centre, int bottom) {
        flush();
        const double width = mark.width * mark.scale, start = centre - width / 2;
        m_out.add('[', Decimal{letter.width - start}, "] TJ /T1_0 ", Decimal{m_fontSize * mark.scale}, " Tf ");
        m_out.add(Decimal{(bottom - mark.bottom * mark.scale) * m_fontSize / 1000}, " Ts ");
        m_out.add(PdfSyntax::Literal{PdfText(&mark.byte, 1)}, " Tj 0 Ts /T1_0 ", Decimal{m_fontSize}, " Tf [");
        m_out.add(Decimal{start + width - letter.width}, "] TJ\n");
    }

  private:
    const double m_fontSize;
    PdfSyntax& m_out;
    std::string m_plain;
};

}  // namespace

void showVietnamese(PdfText text, double fontSize, PdfSyntax& out) {
    constexpr int kGap = 50, kBelow = -200;
    Line line(fontSize, out);
    for (size_t i = 0; i < text.size(); ++i) {
        const Letter letter(text[i]);
        line.add(letter.drawn);
        if (letter.hasHorn) line.putMark(kHorn, letter, letter.width - 10, letter.top() - 130);
        const Mark* mark = findToneMark(text.substr(i + 1));
        if (!mark) continue;
        line.putMark(*mark, letter, letter.width / 2, mark->byte == kDotBelow ? kBelow : letter.top() + kGap);
        ++i;
    }
    line.flush();
}
