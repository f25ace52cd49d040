#include "pdf/appearance/VietnameseText.h"

#include <string>

namespace {

using Decimal = PdfSyntax::Decimal;

// Lengths are in thousandths of the font size, from Adobe's metrics of Helvetica.
struct Mark {
    char byte;  // in the code page, and in the font's encoding, which has the accent's glyph there
    int width, bottom;
    double scale;
};
constexpr Mark kToneMarks[] = {{'\xCC', 333, 593, 1},    // grave
                               {'\xD2', 222, 463, 0.7},  // the hook, for which an apostrophe has to do
                               {'\xDE', 333, 606, 1},    // tilde
                               {'\xEC', 333, 593, 1},    // acute
                               {'\xF2', 278, 0, 1}};     // the dot below
constexpr Mark kHorn = {'\xD2', 222, 463, 0.8};
constexpr char kDotBelow = '\xF2';

const Mark* findToneMark(PdfText rest) {
    for (const Mark& mark : kToneMarks) {
        if (!rest.empty() && rest[0] == mark.byte) return &mark;
    }
    return nullptr;
}

struct Size {
    int width, top;
};

Size measure(char letter) {
    static constexpr struct {
        PdfText letters;
        Size size;
    } kVowels[] = {{"i", {222, 734}},
                   {"y", {500, 523}},
                   {"\xE2\xE3\xEA\xF4", {556, 734}},
                   {"AEY", {667, 718}},
                   {"\xC2\xC3\xCA", {667, 929}},
                   {"I", {278, 718}},
                   {"U", {722, 718}},
                   {"O", {778, 718}},
                   {"\xD4", {778, 929}}};
    for (const auto& row : kVowels) {
        if (row.letters.find(letter) != PdfText::npos) return row.size;
    }
    return {556, 523};
}

class Line {
  public:
    Line(double fontSize, PdfSyntax& out) : m_fontSize(fontSize), m_out(out) {}

    void add(char c) { m_plain += c; }
    void flush() {
        if (!m_plain.empty()) m_out.add(PdfSyntax::Literal{m_plain}, " Tj\n");
        m_plain.clear();
    }
    // Around `centre` of the letter that was added last, from `bottom` upward. What follows goes on behind the letter.
    void putMark(const Mark& mark, int letterWidth, int centre, int bottom) {
        flush();
        const double width = mark.width * mark.scale, start = centre - width / 2;
        const Decimal back{letterWidth - start}, again{start + width - letterWidth};
        const Decimal size{m_fontSize * mark.scale}, rise{(bottom - mark.bottom * mark.scale) * m_fontSize / 1000};
        m_out.add('[', back, "] TJ /T1_0 ", size, " Tf ", rise, " Ts ", PdfSyntax::Literal{{&mark.byte, 1}});
        m_out.add(" Tj 0 Ts /T1_0 ", Decimal{m_fontSize}, " Tf [", again, "] TJ\n");
    }

  private:
    const double m_fontSize;
    PdfSyntax& m_out;
    std::string m_plain;
};

}  // namespace

void showVietnamese(PdfText text, double fontSize, PdfSyntax& out) {
    constexpr PdfText kHorned = "\xF5\xFD\xD5\xDD", kWithoutHorn = "ouOU";
    constexpr int kGap = 50, kBelow = -200;
    Line line(fontSize, out);
    for (size_t i = 0; i < text.size(); ++i) {
        const size_t horned = kHorned.find(text[i]);
        const char letter = horned == PdfText::npos ? text[i] : kWithoutHorn[horned];
        const Size size = measure(letter);
        line.add(letter);
        if (letter != text[i]) line.putMark(kHorn, size.width, size.width - 10, size.top - 130);
        const Mark* tone = findToneMark(text.substr(i + 1));
        if (!tone) continue;
        line.putMark(*tone, size.width, size.width / 2, tone->byte == kDotBelow ? kBelow : size.top + kGap);
        ++i;
    }
    line.flush();
}
