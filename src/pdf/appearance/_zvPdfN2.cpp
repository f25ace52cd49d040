/*
 * Turns text templates into the lines of a visible signature, fits them and an optional image or
 * icon into a box, and writes the operators that paint both. doTextSubstitutions has to run first,
 * since the layout measures the lines it stores, and doN2Calcs next, since the operators use the
 * sizes and positions it leaves in the members. Either the box grows from a given font size, or
 * the font shrinks until the text fits a given box. The image and the text are written separately
 * but share the box, so their positions have to come from the same layout.
 */
#include "pdf/appearance/_zvPdfN2.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "core/text/Accents.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "pdf/appearance/PdfIcons.h"
#include "pki/x509/Certificate.h"

namespace {

using Decimal = PdfSyntax::Decimal;
constexpr double kLeading = 1.2, kDescent = 0.25;  // in font sizes
constexpr double kGap = 5, kInset = 2;

// ---- Keywords ----

void replaceTimes(StringBuffer& line, const ZelvaneSysTime& signingTime) {
    using Time = ZelvaneSysTime;
    static constexpr struct {
        const char* keyword;
        void (*format)(Time&, StringBuffer&);
    } kTimes[] = {
        {"current_timestamp_gmt", [](Time& t, StringBuffer& out) { _zvDateParser::SysTimeToAtomDate(t, out, false); }},
        {"current_dt", _zvDateParser::generatePdfVisibleSigDate},
        {"current_datetime", _zvDateParser::generatePdfPropBuildDate},
        {"current_dateTime", _zvDateParser::generatePdfPropBuildDate},
        {"current_timestamp_local",
         [](Time& t, StringBuffer& out) { _zvDateParser::SysTimeToRfc3339(t, true, false, out, true); }},
        {"current_rfc822_dt_local", _zvDateParser::generateDateRFC822},
        {"current_rfc822_dt_gmt",
         [](Time& t, StringBuffer& out) {
             t.toGmtSysTime();
             t.getRfc822String(out);
         }},
    };
    for (const auto& row : kTimes) {
        if (!line.containsSubstring(row.keyword)) continue;
        Time time;
        StringBuffer text;
        // Each format gets a fresh copy, because it may change the time: the GMT one converts it
        // in place.
        time.copyFrom(signingTime);
        row.format(time, text);
        line.replaceAllOccurances(row.keyword, text.getString());
    }
}

void replaceCertificateValues(StringBuffer& line, const Certificate& cert, LogBase& log) {
    // The certificate is asked for a value only if the line has its keyword.
    auto replace = [&](const char* keyword, auto get) {
        if (!line.containsSubstring(keyword)) return;
        XString value;
        get(value);
        line.replaceAllOccurances(keyword, value.getUtf8());
    };
    // No keyword here is part of another, so their order is free. One that begins with an existing
    // keyword would have to be replaced before it.
    static constexpr const char* kSubjectParts[][2] = {
        {"cert_cn", "CN"}, {"cert_org_id", "2.5.4.97"}, {"cert_email", "E"},   {"cert_organization", "O"},
        {"cert_ou", "OU"}, {"cert_state", "S"},         {"cert_country", "C"}, {"cert_locality", "L"}};
    replace("cert_san_rfc822name", [&](XString& out) { cert.getRfc822Name(out, log); });
    replace("cert_dn", [&](XString& out) { cert.getSubjectDN(out, log); });
    for (const auto& part : kSubjectParts)
        replace(part[0], [&](XString& out) { cert.getSubjectPart(part[1], out, log); });
    replace("cert_serial_hex", [&](XString& out) { cert.getSerialNumber(out, log); });
    replace("cert_serial_dec", [&](XString& out) { cert.getSerialDecimal(out); });
    replace("cert_thumbprint", [&](XString& out) { cert.getSha1ThumbprintX(out); });
    replace("cert_issuer_cn", [&](XString& out) { cert.getIssuerPart("CN", out, log); });
}

// ---- Widths ----

// Widths are whole units. Those of the special characters are the table's own; the rest follow from Helvetica's.
struct WidthTable {
    // The order matches that of `special`: in the Arial table a space is 15 units and an A 25.
    static constexpr PdfText kSpecial = " AWaim0@";
    int unitsPerFontSize, unknown, special[kSpecial.size()];

    int widthOf(uint32_t c) const {
        const char key = c >= '0' && c <= '9' ? '0' : static_cast<char>(c);  // all digits are as wide
        // The range is tested since the cast above cuts off high bits: U+0141 would otherwise pass
        // for an A.
        const size_t index = c <= '~' ? kSpecial.find(key) : PdfText::npos;
        if (index != PdfText::npos) return special[index];
        const int width = pdfLetterWidth(c);
        // Rounds up, so that text is rather measured too wide than too narrow: 556 at 36 units is
        // 20.016 and counts as 21.
        return width ? (width * unitsPerFontSize + 999) / 1000 : unknown;
    }
};
constexpr WidthTable arialWidths = {36, 21, {15, 25, 35, 20, 8, 30, 21, 38}};
constexpr WidthTable myriadProWidths = {30, 20, {15, 19, 26, 15, 7, 26, 16, 23}};

double textLineWidth(const StringBuffer& line, const WidthTable& table) {
    int units = 0;
    forEachLetter({line.getString(), line.getSize()}, [&](uint32_t letter) { units += table.widthOf(letter); });
    return static_cast<double>(units) / table.unitsPerFontSize;
}

}  // namespace

bool _zvPdfN2::doTextSubstitutions(const ZelvaneSysTime& time, const Certificate& cert, LogBase& log) {
    LogContextExitor context(log, "doTextSubstitutions");
    m_textLines.removeAllObjects();
    StringBuffer missing;
    for (int i = 0; i < m_textTemplates.getSize(); ++i) {
        // A copy, so the templates keep their keywords for another call.
        StringBuffer line(m_textTemplates.strAt(i));
        replaceTimes(line, time);
        replaceCertificateValues(line, cert, log);
        if (!addLines(composedText(line.getString()), missing)) return false;
    }
    if (!missing.getSize()) return true;
    missing.prepend("Lines of the visible signature are left out, since its font lacks characters of theirs: ");
    log.LogDataSb("warning", missing);
    return true;
}

// A name may have line ends, too.
bool _zvPdfN2::addLines(StringBuffer text, StringBuffer& missing) {
    // Pairs go first; otherwise the next step would make two line ends of one and add an empty
    // line.
    text.replaceAllOccurances("\r\n", "\n");
    text.replaceCharAnsi('\r', '\n');
    text.replaceCharAnsi('\t', ' ');
    const PdfText all(text.getString(), text.getSize());
    for (size_t start = 0, end = 0; end != PdfText::npos; start = end + 1) {
        end = all.find('\n', start);
        // "a\nb\n" gives two lines, not three. An empty text still gives one empty line, as do
        // empty lines in the middle.
        if (start == all.size() && start > 0) break;  // behind the last line's end
        const PdfText line = all.substr(start, end - start);
        StringBuffer copy;
        // Drops just this line and goes on, so that `missing` gathers the characters of all lines
        // for one warning.
        if (!m_fonts.add(line, missing)) continue;
        if (!copy.appendN(line.data(), sizeOf(line)) || !m_textLines.appendString(copy.getString())) return false;
    }
    return true;
}

// ---- Layout ----

double _zvPdfN2::calcLongestTextWidth(double fontSize) const {
    // The added fonts are Helvetica, so text that needs them is measured with the Arial table
    // whatever m_fontKind says.
    const WidthTable& table = m_fontKind == kMyriadPro && !m_fonts.areNeeded() ? myriadProWidths : arialWidths;
    double longest = 0;
    for (int i = 0; i < m_textLines.getSize(); ++i)
        longest = std::max(longest, textLineWidth(*m_textLines.sbAt(i), table));
    return longest * fontSize;
}

double _zvPdfN2::heightOfText(double fontSize) const {
    // Three lines at size 10 take 36 + 2.5 = 38.5. Without lines the descent remains, so
    // fitTextToBox never divides by zero.
    return m_textLines.getSize() * (kLeading * fontSize) + kDescent * fontSize;
}

double _zvPdfN2::imageWidthFor(double height) const {
    // An image of 600 by 100 pixels counts as 5 times as wide as high, not 6: 200 at a height of
    // 40. The divisor is at least 10 once doN2Calcs has raised it.
    return height * std::clamp(static_cast<double>(m_imagePixelWidth) / m_imagePixelHeight, 0.1, 5.0);
}

void _zvPdfN2::doN2Calcs() {
    constexpr uint32_t kLeastPixels = 10;
    m_imagePixelWidth = std::max(m_imagePixelWidth, kLeastPixels);
    m_imagePixelHeight = std::max(m_imagePixelHeight, kLeastPixels);
    if (m_sizeAuto)
        fitBoxToText();
    else
        fitTextToBox();
}

void _zvPdfN2::fitBoxToText() {
    m_fontSize = std::max(m_fontSize, 1.0);
    const double text = calcLongestTextWidth(m_fontSize);
    m_bboxHeight = heightOfText(m_fontSize);
    m_imageWidth = m_hasImage ? imageWidthFor(m_bboxHeight) : 0;
    // A centred image lies behind the text and takes no width of its own. Beside 80 of text, a
    // square image in a box 26.5 high makes the width 80 + 5 + 26.5 = 111.5.
    const bool isBeside = m_hasImage && m_imagePlacement != kCenter;
    m_bboxWidth = isBeside ? text + kGap + m_imageWidth : text;
    m_textX = isBeside && m_imagePlacement == kLeft ? m_imageWidth + kGap : 0;
    m_textWidth = text;
}

// The layout at one font size; answers its width.
double _zvPdfN2::bboxWidthCalc(double fontSize, double height) {
    // Overwrites the box width, the image width and the text's place on each call, so the layout
    // that counts is that of the last size tried.
    constexpr double kWidthOfNothing = 72;
    const double text = calcLongestTextWidth(std::max(fontSize, 1.0));
    const bool isBeside = m_hasImage && m_imagePlacement != kCenter;
    m_imageWidth = m_hasImage ? imageWidthFor(height) : 0;
    if (isBeside)
        m_bboxWidth = text + kGap + m_imageWidth;
    else if (text != 0)
        m_bboxWidth = text;
    else
        m_bboxWidth = m_hasImage ? m_imageWidth : kWidthOfNothing;
    m_textX = isBeside && m_imagePlacement == kLeft ? m_imageWidth + kGap : 0;
    m_textWidth = isBeside ? text : m_bboxWidth;
    return m_bboxWidth;
}

// From the largest font that fills the height downward: in twentieths of that, then in hundredths.
void _zvPdfN2::fitTextToBox() {
    constexpr int kCoarseSteps = 20, kFineSteps = 10;
    // The given width is saved because every trial overwrites m_bboxWidth.
    const double givenWidth = m_bboxWidth, largest = m_bboxHeight / heightOfText(1);
    const double coarse = largest / kCoarseSteps, fine = largest / 100;
    m_fontSize = largest;
    if (bboxWidthCalc(largest, m_bboxHeight) <= givenWidth) return;

    // Height follows the size tried, so a smaller font makes the image narrower, too.
    auto fits = [&](double size) { return bboxWidthCalc(size, heightOfText(size)) <= givenWidth; };
    int k = 1;
    while (k < kCoarseSteps && !fits(largest - k * coarse)) ++k;
    // Stands if no coarse step fits, in which case k has reached 20 and the fine steps are
    // skipped.
    m_fontSize = coarse;
    for (int j = 1; k < kCoarseSteps && j <= kFineSteps; ++j) {
        // Starts two coarse steps above the size that fitted and ends on it. With a largest size
        // of 20 and k = 4, it tries 17.8, 17.6 and so on down to 16.
        m_fontSize = largest - std::max(k - 2, 0) * coarse - j * fine;
        if (fits(m_fontSize)) break;
    }
    // In a box as high as the page, even a twentieth may be too large.
    while (!fits(m_fontSize) && m_fontSize > 1) m_fontSize *= 0.98;
    // The loop above ended with a trial of this very size, so the height now matches the widths it
    // left.
    m_bboxHeight = heightOfText(m_fontSize);
}

// ---- Operators ----

void _zvPdfN2::generateN0Ops(PdfSyntax& out) const {
    if (m_hasImage) return generateImageOps(out);
    // A PDF comment: the layer has content but paints nothing.
    out.add("% DSBlank\n");
}

void _zvPdfN2::generateImageOps(PdfSyntax& out) const {
    // Not below zero, so an image wider than the box starts at its left edge. With 85 to spare it
    // starts at 85 on the right and at 42.5 in the centre.
    const double spare = std::max(m_bboxWidth - m_imageWidth, 0.0), height = m_bboxHeight - kInset;
    const PdfSyntax x =
        m_imagePlacement == kLeft ? PdfSyntax('0') : PdfSyntax(Decimal{m_imagePlacement == kRight ? spare : spare / 2});
    out.add("q\n", x, " 0 ", Decimal{m_imageWidth}, ' ', Decimal{m_bboxHeight}, " re\nW* n\nq\n");
    if (m_icon) {
        const Decimal scale{height / m_icon->height};
        // Flips the icon, whose y runs downward: its 0 lands at `height` and its full height at 0.
        out.add(scale, " 0 0 -", scale, ' ', x, ' ', Decimal{height}, " cm\n");
    } else {
        // Uses the pixels' own ratio, so nothing is distorted; what exceeds the clamped
        // m_imageWidth is cut off by the clip above.
        out.add(Decimal{height * m_imagePixelWidth / m_imagePixelHeight}, " 0 0 ", Decimal{height}, ' ', x, " 0 cm\n");
    }
    // GS0, like Im0 below, has to be defined in the layer's resources.
    if (m_imageOpacity < 100) out.add("/GS0 gs\n");
    if (m_icon) m_icon->appendOperators(out);
    out.add(m_icon ? "" : "/Im0 Do\n", "Q\nQ\n");
}

void _zvPdfN2::generateN2Ops(PdfSyntax& out, LogBase& log) const {
    if (m_textLines.getSize() == 0) return;
    const double leading = kLeading * m_fontSize;
    const PdfSyntax x = m_hasImage ? PdfSyntax(Decimal{m_textX}) : PdfSyntax('0');
    // The clip is set before BT, since paths aren't allowed inside a text object.
    out.add("q ", x, " 0 ", Decimal{m_textWidth}, ' ', Decimal{m_bboxHeight}, " re W n BT\n");
    // Selects the font and size that showLine counts on. Two lines at size 10 in a box 26.5 high
    // have baselines at 14.5 and 2.5, which leaves the descent free.
    out.add("/T1_0 ", Decimal{m_fontSize}, " Tf\n0 g\n", x, ' ', Decimal{m_bboxHeight - leading}, " Td\n");
    for (int i = 0; i < m_textLines.getSize(); ++i) {
        // Td counts from the start of the previous line, so it doesn't matter where showLine left
        // the pen.
        if (i) out.add("0 ", Decimal{-leading}, " Td\n");
        m_fonts.showLine(*m_textLines.sbAt(i), m_fontSize, out);
    }
    out.add("ET\nQ\n");
    if (log.m_verboseLogging) log.LogDataQP2("n2_ops", out.text().data(), sizeOf(out));
}
