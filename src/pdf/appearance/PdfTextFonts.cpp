/*
 * Lets Helvetica show more than ASCII: it collects the letters in use, writes font objects that
 * give them codes, and writes the operators that show lines of them. All texts have to go through
 * `add` first, because a letter's position in m_letters settles both its font and its code, and
 * `create` and `showLine` each work these out from that list. A letter that PdfComposedLetter
 * takes apart is entered as its parts and shown as a plain letter with marks moved onto it.
 * Letters entered after `create` would get codes that the written fonts don't define.
 */
#include "pdf/appearance/PdfTextFonts.h"

#include <algorithm>
#include <cstdio>

#include "core/strings/chars/Utf8Char.h"

using Decimal = PdfSyntax::Decimal;

static constexpr uint32_t kLastAscii = 0x7E;

// ---- The letters ----

bool PdfTextFonts::enter(uint32_t letter) {
    if (letter >= ' ' && letter <= kLastAscii) return true;
    // The glyph is looked up first, so m_letters holds only what PdfGlyph knows, and createFont
    // may dereference `find` untested. For a letter not yet listed `indexOf` answers the list's
    // size; only then is it appended, which keeps one code per letter.
    return PdfGlyph::find(letter) &&
           (indexOf(letter) < m_letters.size() || m_letters.append(static_cast<uint16_t>(letter)));
}

uint32_t PdfTextFonts::indexOf(uint32_t letter) const {
    return static_cast<uint32_t>(std::find(m_letters.begin(), m_letters.end(), letter) - m_letters.begin());
}

// In place of a horn and of the hook above a letter an apostrophe has to do.
static constexpr uint32_t kApostrophe = 0x2019;

bool PdfTextFonts::enterParts(uint32_t letter) {
    const PdfComposedLetter* const composed = PdfComposedLetter::find(letter);
    if (!composed) return enter(letter);
    if (!enter(composed->letter)) return false;
    if (composed->tone && !enter(composed->tone)) return false;
    return !composed->hasHorn || enter(kApostrophe);
}

// Such as "漢 (U+6F22)", once each.
static void addToMissing(uint32_t letter, StringBuffer& missing) {
    StringBuffer name;
    char number[16];
    snprintf(number, sizeof number, " (U+%04X)", letter);
    appendUtf8Char(name, letter);
    name.append(number);
    if (!missing.containsSubstring(name.getString())) missing.append2(missing.getSize() ? ", " : "", name.getString());
}

bool PdfTextFonts::add(PdfText utf8, StringBuffer& missing) {
    bool ok = true;
    forEachLetter(utf8, [&](uint32_t letter) {
        // Set even when the letter then proves to be missing, so fonts can be needed while
        // m_letters is empty.
        if (letter > kLastAscii) m_isNeeded = true;
        if (enterParts(letter)) return;
        addToMissing(letter, missing);
        ok = false;
    });
    return ok;
}

// ---- The fonts ----

bool PdfTextFonts::create(_zvPdf& doc, PdfSyntax& resources, LogBase& log) const {
    const PdfOwnedObject descriptor = doc.newPdfDataObject(
        "<</Ascent 718/CapHeight 718/Descent -207/Flags 32/FontBBox[-166 -225 1000 931]/FontName/Helvetica"
        "/ItalicAngle 0/StemV 88/Type/FontDescriptor/XHeight 523>>",
        log);
    if (!doc.addPdfObjectToUpdates(descriptor)) return false;
    // The first font is made even without letters, since content streams start with /T1_0. It
    // takes 128 letters; the 129th starts /T1_1.
    for (uint32_t font = 0; font == 0 || font * kCodesPerFont < m_letters.size(); ++font) {
        PdfId id;
        if (!createFont(doc, font, descriptor->id(), id, log)) return false;
        resources.add("/T1_", font, ' ', id);
    }
    return true;
}

bool PdfTextFonts::createFont(_zvPdf& doc, uint32_t font, PdfId descriptor, PdfId& id, LogBase& log) const {
    constexpr uint32_t kMostInSection = 100;
    const uint32_t first = font * kCodesPerFont, count = std::min(m_letters.size() - first, kCodesPerFont);
    PdfSyntax widths, names,
        toUnicode(
            "/CIDInit/ProcSet findresource begin\n12 dict begin\nbegincmap\n/CMapName/Letters def\n/CMapType 2 def\n"
            "1 begincodespacerange\n<00><FF>\nendcodespacerange\n1 beginbfrange\n<20><7E><0020>\nendbfrange\n");
    for (uint32_t code = ' '; code <= kLastAscii; ++code) widths.add(uint32_t{PdfGlyph::find(code)->width}, ' ');
    // Keeps the array in step with the codes: from FirstChar 32 on, the width of code 128 has to
    // be the 97th entry.
    widths.add('0');  // that of 127, which isn't used
    for (uint32_t i = 0; i < count; ++i) {
        const PdfGlyph& glyph = *PdfGlyph::find(m_letters[first + i]);
        // The code is one byte and the character two, high byte first: U+20AC at code 128 becomes
        // <80><20AC>.
        const char code[] = {static_cast<char>(kFirstCode + i)},
                   unicode[] = {static_cast<char>(glyph.code >> 8), static_cast<char>(glyph.code)};
        widths.add(' ', uint32_t{glyph.width});
        names.add('/', glyph.name);
        // A bfchar section may hold 100 entries at most, so 128 letters make one of 100 and one of
        // 28. The test that closes a section must match this one.
        if (i % kMostInSection == 0) toUnicode.add(std::min(count - i, kMostInSection), " beginbfchar\n");
        toUnicode.add('<', PdfSyntax::Hex{{code, 1}}, "><", PdfSyntax::Hex{{unicode, 2}}, ">\n");
        if (i + 1 == count || (i + 1) % kMostInSection == 0) toUnicode.add("endbfchar\n");
    }
    toUnicode.add("endcmap\nCMapName currentdict/CMap defineresource pop\nend\nend\n");

    const PdfOwnedObject map = doc.newStreamObject(toUnicode, _zvPdf::kFlate, "", log);
    if (!doc.addPdfObjectToUpdates(map)) return false;
    // Differences numbers the names consecutively from 128, so they have to stand in the order of
    // m_letters. Without letters LastChar is 127, which the 96 widths still match.
    const PdfOwnedObject object = doc.newPdfDataObject(
        PdfSyntax("<</BaseFont/Helvetica/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[128", names,
                  "]/Type/Encoding>>/FirstChar 32/FontDescriptor ", descriptor, "/LastChar ", kFirstCode + count - 1,
                  "/Subtype/Type1/ToUnicode ", map->id(), "/Type/Font/Widths[", widths, "]>>"),
        log);
    id = object ? object->id() : PdfId();
    return doc.addPdfObjectToUpdates(object);
}

// ---- Lines ----

namespace {

// Above the baseline, in thousandths of the font size, from Adobe's metrics of Helvetica.
int topOf(uint32_t letter) {
    // Accented letters are listed since a tone goes above their accent: on Â it starts at 929 + 50
    // = 979, on A at 768.
    constexpr std::u16string_view kAccentedSmall = u"iâăêô", kAccentedCapitals = u"ÂĂÊÔ";
    const auto unit = static_cast<char16_t>(letter);
    if (kAccentedCapitals.find(unit) != std::u16string_view::npos) return 929;
    if (kAccentedSmall.find(unit) != std::u16string_view::npos) return 734;
    return letter >= 'A' && letter <= 'Z' ? 718 : 523;
}

// `bottom` is where the glyph itself begins above the baseline at full size; putMark subtracts it,
// scaled, to get the rise.
struct Mark {
    uint32_t character;
    int bottom;
    double scale;
};

Mark toneMark(uint32_t character) {
    constexpr int kGrave = 593, kTilde = 606, kApostropheBottom = 463, kPeriod = 0;
    switch (character) {
        case kApostrophe:
            return {character, kApostropheBottom, 0.7};
        case '.':
            return {character, kPeriod, 1};
        case 0x2DC:
            return {character, kTilde, 1};
        default:
            return {character, kGrave, 1};
    }
}

}  // namespace

// Gathers codes in m_pending and writes them as one string when the font changes, a mark follows
// or the line ends. m_font has to mirror the font that the stream has selected, because `select`
// writes nothing when they agree.
class PdfTextFonts::Line {
  public:
    Line(const PdfTextFonts& fonts, double fontSize, PdfSyntax& out)
        : m_fonts(fonts), m_fontSize(fontSize), m_out(out) {}

    void add(uint32_t letter) {
        if (letter > kLastAscii) {
            // Needs a letter that was entered. Index 300 gives font 2 and code 128 + 44 = 172.
            const uint32_t index = m_fonts.indexOf(letter);
            select(index / kCodesPerFont);
            letter = kFirstCode + index % kCodesPerFont;
        }
        m_pending.appendChar(static_cast<unsigned char>(letter));
    }
    void addComposed(const PdfComposedLetter& composed) {
        constexpr int kHornBottom = 463, kGap = 50, kBelow = -200;
        const int width = pdfLetterWidth(composed.letter), top = topOf(composed.letter);
        add(composed.letter);
        // The horn sits at the letter's upper right: on a letter 556 wide and 523 high its centre
        // is 546 and its bottom 393.
        if (composed.hasHorn) putMark({kApostrophe, kHornBottom, 0.8}, width, width - 10, top - 130);
        if (composed.tone)
            putMark(toneMark(composed.tone), width, width / 2, composed.tone == '.' ? kBelow : top + kGap);
    }
    void finish() {
        // Leaves /T1_0 selected for the next line; if it already is, only the flush below writes
        // what is pending.
        select(0);
        flush();
    }

  private:
    void flush() {
        if (!m_pending.empty()) m_out.add(PdfSyntax::Literal{textOf(m_pending)}, " Tj\n");
        m_pending.clear();
    }
    void select(uint32_t font) {
        if (font == m_font) return;
        flush();
        m_font = font;
        setFont(m_fontSize);
    }
    void setFont(double size) { m_out.add("/T1_", m_font, ' ', Decimal{size}, " Tf\n"); }

    // Around `centre` of the letter that was added last, from `bottom` upward. What follows goes on behind the letter.
    void putMark(const Mark& mark, int letterWidth, int centre, int bottom) {
        flush();
        const double width = pdfLetterWidth(mark.character) * mark.scale, start = centre - width / 2;
        // Positive TJ numbers move left. A mark of 222 at scale 0.8 is 177.6 wide; centred on 546
        // of a letter 556 wide it starts at 457.2, so this goes back 98.8.
        m_out.add('[', Decimal{letterWidth - start}, "] TJ\n",
                  Decimal{(bottom - mark.bottom * mark.scale) * m_fontSize / 1000}, " Ts\n");
        const uint32_t before = m_font;
        // May switch fonts, which sets the full size, so the smaller size has to be set after it.
        add(mark.character);
        setFont(m_fontSize * mark.scale);
        flush();
        m_font = before;
        setFont(m_fontSize);
        // Written at full size again, as the first move was, so that both use the same units; the
        // pen ends exactly behind the letter.
        m_out.add("0 Ts\n[", Decimal{start + width - letterWidth}, "] TJ\n");
    }

    const PdfTextFonts& m_fonts;
    const double m_fontSize;
    PdfSyntax& m_out;
    DataBuffer m_pending;
    uint32_t m_font = 0;
};

void PdfTextFonts::showLine(const StringBuffer& utf8, double fontSize, PdfSyntax& out) const {
    const PdfText text(utf8.getString(), utf8.getSize());
    bool isComposed = false;
    forEachLetter(text, [&](uint32_t letter) { isComposed |= PdfComposedLetter::find(letter) != nullptr; });
    if (isComposed) out.add("/Span<</ActualText", PdfSyntax::TextString{utf8}, ">>BDC\n");  // for who copies it
    // Starts out assuming /T1_0 and writes no Tf for it, so the caller must have selected it at
    // this same size.
    Line line(*this, fontSize, out);
    forEachLetter(text, [&](uint32_t letter) {
        const PdfComposedLetter* const composed = PdfComposedLetter::find(letter);
        if (composed)
            line.addComposed(*composed);
        else
            line.add(letter);
    });
    line.finish();
    if (isComposed) out.add("EMC\n");
}
