/*
 * Runs through the content stream of a page and collects its text as paragraphs. step() gathers
 * operands until an operator uses them. Shown strings pass through three buffers: m_accumOnDeck
 * holds those whose place is not yet judged, m_accumRaw holds codes of the current font, and
 * m_accumUtf16 holds converted text, which becomes a paragraph when it is pushed. Whether a string
 * begins a new line or paragraph follows from comparing m_current with m_committed, the state at
 * the last commit(). Text has to move on in this order before a blank, a line end or another font
 * comes in.
 */
#include "pdf/text/PdfContentStream.h"

#include <algorithm>
#include <cmath>

#include "asn1/Asn1.h"
#include "asn1/BerSlice.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"
#include "pdf/text/_zvPdfCmap.h"

static constexpr char kNotConverted[] = "Failed to convert raw bytes to utf-16";

PdfContentStream::PdfContentStream(_zvPdf& doc, _zvPdfPage& page, LogBase& log) : m_doc(doc), m_page(page), m_log(log) {
    m_paragraphs.m_ownsObjects = true;
}

bool PdfContentStream::loadContentStream(PdfText content) {
    LogContextExitor context(m_log, "loadContentStream");
    if (content.empty()) m_log.LogInfo("The content stream is empty.");
    m_content = content;
    m_scanner = PdfScanner(content);
    bool ok = true;
    // `content` must stay valid during the run, since the scanner and the messages of stop() read
    // from it.
    for (m_scanner.skipWs_Only(); ok && !m_scanner.atEnd(); m_scanner.skipWs_Only()) ok = step();
    // Runs after a failed step too, so that the text up to the error is kept. Text lost on the way
    // makes the result false even if the scan reached the end.
    ok &= pushRawToUtf16();
    pushUtf16ToNewParagraph();
    return ok && !m_lostText;
}

// ---- Steps ----

bool PdfContentStream::stop(const char* message) {
    constexpr size_t kShown = 40;
    // std::min keeps the start from going below 0: at position 12 the excerpt begins at 0, at
    // position 100 it begins at 60.
    const size_t at = m_scanner.position(), from = at - std::min(at, kShown);
    const PdfText rest = m_scanner.rest();
    // At the end of the content `rest` is empty, and a start of 1 would be out of range;
    // !rest.empty() then gives 0.
    const PdfSyntax proximity(m_content.substr(from, at - from), "-->", rest.substr(0, 1), "<--",
                              rest.substr(!rest.empty(), kShown));
    m_log.LogError(message);
    logRawPdfBytesQP("error", proximity, PdfText::npos, m_log);
    return false;
}

bool PdfContentStream::step() {
    const char c = m_scanner.peek();
    if ((c >= '0' && c <= '9') || c == '-' || c == '.') return pushNumber();
    switch (c) {
        case '(':
            return showLiteralString();
        case '<':
            if (!beginsWith(m_scanner.rest(), "<<")) return showHexString();
            // A property list ends the run in both cases; m_sawName just selects the message.
            return stop(m_sawName ? "Failed to parse tag property list." : "No tag exists for these properties.");
        case '[':
            ++m_arrayDepth;
            return m_scanner.advance(1);
        case ']':
            return endArray();
        case '/':
            m_sawName = true;
            return m_args.consumeArg(m_scanner, m_log) || failWith(m_log, "Failed to consume name value.");
        default:
            const bool ok = c == 'T' ? runTextOperator() : runOtherOperator();
            // Operands belong to one operator, so they go whether it succeeded or not.
            m_args.clear();
            return ok;
    }
}

// Text is taken when the string is met, not at the operator behind it. Inside an array the check
// waits for the "]", so that the pieces of "[(Hel) -20 (lo)] TJ" are judged together.
bool PdfContentStream::showLiteralString() {
    m_args.clear();
    const size_t length = unescapeShownString(m_scanner.rest(), m_accumOnDeck);
    if (!length) return stop("Failed to consume string in content stream.");
    if (!m_arrayDepth) checkNewParagraph();
    return m_scanner.advance(length);
}

// It stays on the line of the text before.
bool PdfContentStream::showHexString() {
    PdfText token;
    m_args.clear();
    // Strings on deck come earlier in the text, so they have to reach m_accumRaw before the hex
    // string is added there.
    if (!m_accumOnDeck.empty()) checkNewParagraph();
    return m_scanner.parseDirectObject(token, m_log) && unescapePdfString(token, m_accumRaw, m_log);
}

bool PdfContentStream::endArray() {
    // A stray "]" leaves the depth at 0.
    m_arrayDepth = std::max(m_arrayDepth - 1, 0);
    if (!m_arrayDepth && !m_accumOnDeck.empty()) checkNewParagraph();
    return m_scanner.advance(1);
}

bool PdfContentStream::pushNumber() {
    constexpr float kAdjustmentForSpace = 200;
    if (!m_args.consumeArg(m_scanner, m_log)) return failWith(m_log, "Failed to consume numeric value.");
    // Within an array of shown text a large shift stands for a blank between words, whichever its
    // sign: "[(a) -250 (b)]" gives "a b", while -20 is mere kerning.
    if (m_arrayDepth && m_textDepth && std::fabs(m_args.floatArgAt(m_args.stackSize() - 1)) >= kAdjustmentForSpace)
        injectSpace();
    return true;
}

bool PdfContentStream::runTextOperator() {
    const PdfText word = m_scanner.rest().substr(0, 2);
    // At the end of the content the second letter may be absent. It is then a zero byte, which the
    // list of known letters doesn't contain, so the run stops.
    const char op[] = {'T', word.size() == 2 ? word[1] : '\0', '\0'};
    if (PdfText("cwzLfmdD*jJrs").find(op[1]) == PdfText::npos) return stop("Unrecognized operator in content stream.");
    m_args.logOpWithArgs(op, m_log);
    if (op[1] == 'c') setTextStateItem(op, m_current.m_charSpacing);
    if (op[1] == 'w') setTextStateItem(op, m_current.m_wordSpacing);
    if (op[1] == 'z') setTextStateItem(op, m_current.m_horizScaling);
    if (op[1] == 'L') setTextStateItem(op, m_current.m_leading);
    // With a leading of 12 this moves by (0, -12).
    if (op[1] == '*') m_current.moveToStartOfNextLine(0, -m_current.m_leading);
    if (op[1] == 'm') setMatrix();
    if (op[1] == 'f' && !setFont()) return false;
    if ((op[1] == 'd' || op[1] == 'D') && !moveLine(op[1] == 'D')) return false;
    // Skipped last, so that a message from stop() still shows the operator at the scanner's
    // position.
    return m_scanner.advance(2);
}

// Operators are recognised by how the text goes on, so a name has to come before its own beginning: "BMC" before "B".
bool PdfContentStream::runOtherOperator() {
    static constexpr const char* kRefused[][2] = {{"BDC", "BDC encountered without preceding property list."},
                                                  {"DP", "DP encountered without preceding property list."},
                                                  {"BI", "Need to implement BI"},
                                                  {"BX", "Need to implement BX"}};
    // What only draws, the longer names first.
    static constexpr const char* kIgnored[] = {"scn", "SCN", "MP", "Do", "d0", "d1", "EX", "ID", "cm", "cs",
                                               "CS",  "rg",  "RG", "sc", "SC", "sh", "W*", "b*", "f*", "B*"};
    constexpr PdfText kIgnoredLetters = "nqQJKghijkFGwMSscdWbfBlmvy";
    // Tested first, as "BI" and "BX" would otherwise pass as the ignored letter "B".
    for (const auto& refused : kRefused) {
        if (beginsWith(m_scanner.rest(), refused[0])) return stop(refused[1]);
    }
    if (m_scanner.skip("BT")) return beginText();
    if (m_scanner.skip("ET")) {
        --m_textDepth;
        // The depth must come back to exactly 0, so one ET after two BTs stops the run as well.
        return m_textDepth == 0 || stop("End-text (ET) marker encountered without being within a BT.");
    }
    if (m_scanner.skip("BMC")) {
        ++m_openSections;
        return true;
    }
    if (m_scanner.skip("EMC")) {
        --m_openSections;
        return m_openSections >= 0 || stop("EMC without matching BDC or BMC.");
    }
    if (m_scanner.skip("re")) {
        m_sawRectangle = true;
        return true;
    }
    for (const char* op : kIgnored) {
        if (m_scanner.skip(op)) return true;
    }
    const char c = m_scanner.peek();
    // A name that is not listed can pass as single letters: "gs" is taken as "g" and then "s" in
    // two steps.
    if (kIgnoredLetters.find(c) != PdfText::npos) return m_scanner.advance(1);
    if (c == 'D') return stop("Unrecognized token beginning with 'D' in PDF content stream");
    if (c == 'E') return stop("Unrecognized token beginning with 'E' in PDF content stream");
    return stop("Unrecognized token in PDF content stream");
}

bool PdfContentStream::setFont() {
    if (m_args.stackSize() != 2) return stop("Invalid number of operands for Tf.");
    m_current.m_fontSize = m_args.floatArgAt(1);
    // The bytes gathered so far are codes of the old font, so they must be converted before m_map
    // is replaced.
    if (!pushRawToUtf16()) return stop(kNotConverted);
    StringBuffer name;
    PdfSyntax(m_args.argAt(0)).appendTo(name);
    m_log.LogDataSb("installingFont", name);
    m_map = m_page.loadCMap(m_doc, name.getString(), m_log);
    m_sawName = false;
    return m_map || stop("Failed to load the Cmap.");
}

void PdfContentStream::setMatrix() {
    constexpr float kMoveForSpace = 8, kSameLine = 0.1f;
    const float x = m_current.m_tm[PdfTextState::kX], y = m_current.m_tm[PdfTextState::kY];
    if (!m_current.setMatrix(m_args)) stop("Invalid num args for text matrix");  // logged only: the text goes on
    // A jump to the right on the same line stands for a blank: from x 100 to x 120 is 20, more
    // than 8. The old position is saved above because setMatrix() overwrites it.
    if (m_current.m_tm[PdfTextState::kX] - x > kMoveForSpace && m_current.m_tm[PdfTextState::kY] - y < kSameLine)
        injectSpace();
}

bool PdfContentStream::moveLine(bool setsLeading) {
    if (m_args.stackSize() != 2) return stop("TD/Td does not have 2 args.");
    // "0 -14 TD" sets the leading to 14, so that a later T* moves down by 14 again.
    if (setsLeading) m_current.m_leading = -m_args.floatArgAt(1);
    m_current.moveToStartOfNextLine(m_args.floatArgAt(0), m_args.floatArgAt(1));
    return true;
}

// With a wrong number of operands the old value stays and the run goes on; the problem is just
// logged.
void PdfContentStream::setTextStateItem(const char* op, float& target) {
    if (m_args.stackSize() == 1) {
        target = m_args.floatArgAt(0);
        return;
    }
    stop("Invalid num args for text state update");
    m_log.LogData("textStateOp", op);
}

// A rectangle, as of a table's cell, ends the paragraph.
bool PdfContentStream::beginText() {
    ++m_textDepth;
    if (!m_sawRectangle) return true;
    m_sawRectangle = false;
    // This needs a check of its own, because pushRawToUtf16() reports success when there is no
    // map.
    if (!m_map && !m_accumRaw.empty()) return stop("End-of-text object (ET) found without an active CMap installed");
    if (!pushRawToUtf16()) return stop(kNotConverted);
    if (m_accumOnDeck.empty() && m_accumUtf16.empty()) return true;
    m_log.LogInfo("Forced push of new paragraph...");
    pushUtf16ToNewParagraph();
    // Makes the present state the base for the next comparison, so the finished paragraph no
    // longer counts.
    commit();
    return true;
}

// ---- The text ----

// Before the strings on deck: they begin the new line or paragraph.
void PdfContentStream::checkNewParagraph() {
    if (!m_map) m_log.LogError("No CMap!");
    // Has to come before m_lineMoves is read, as it may raise it. The earlier text is then
    // converted before the line end is added, and commit() lets the strings on deck follow.
    const bool isNew = startsParagraph();
    if (m_map && (isNew || m_current.m_lineMoves)) m_lostText |= !pushRawToUtf16();
    if (m_map && m_current.m_lineMoves) startLine();
    if (m_map && isNew) pushUtf16ToNewParagraph();
    commit();
}

// Counts smaller moves as new lines, in m_lineMoves.
bool PdfContentStream::startsParagraph() {
    constexpr float kLeadings = 1.5f, kFontSizes = 1.85f, kFontSizesAcross = 40;
    auto distance = [&](int element) { return std::fabs(m_current.m_tm[element] - m_committed.m_tm[element]); };
    auto isRescaled = [&](int element) {
        // An earlier scale of 0 counts as unchanged, which avoids a division by zero.
        const float ratio = m_committed.m_tm[element] != 0 ? m_current.m_tm[element] / m_committed.m_tm[element] : 1;
        return ratio < 0.9f || ratio > 1.1f;
    };
    const float dy = distance(PdfTextState::kY);
    // With a leading of 12 a vertical distance of 18 is enough for a paragraph.
    if (m_committed.m_leading != 0 && dy / std::fabs(m_committed.m_leading) >= kLeadings) return true;
    // Tried with the old and the new font size. At size 10, a distance of 20 begins a paragraph
    // and one of 12 a line. Both sizes may count the same move, which does no harm, as callers
    // just test for a value other than 0.
    for (const float size : {m_committed.m_fontSize, m_current.m_fontSize}) {
        if (m_committed.m_fontSize == 0 || size == 0) break;
        if (dy / size >= kFontSizes) return true;
        if (dy / size >= 1) ++m_current.m_lineMoves;
    }
    if (m_committed.m_fontSize != 0 && distance(PdfTextState::kX) / m_committed.m_fontSize >= kFontSizesAcross)
        ++m_current.m_lineMoves;
    // Both scales must differ by more than a tenth, as from 10 to 12. A change in one direction
    // alone is not enough.
    return m_current.m_tmChanges && isRescaled(PdfTextState::kScaleX) && isRescaled(PdfTextState::kScaleY);
}

void PdfContentStream::startLine() {
    auto endsWithBlank = [&] {
        const unsigned char last = m_accumUtf16.lastByte();
        // The text is big-endian, so the high byte must be 0 as well; otherwise U+0120, stored as
        // 01 20, would pass for a blank.
        return (last == ' ' || last == '\t') && m_accumUtf16.byteAt(m_accumUtf16.getSize() - 2) == 0;
    };
    while (endsWithBlank()) m_accumUtf16.shorten(2);
    m_accumUtf16.appendUint16_be('\n');
}

void PdfContentStream::commit() {
    m_accumRaw.append(m_accumOnDeck);
    m_accumOnDeck.clear();
    // Reset before the copy, so that m_committed starts with zero counts too.
    m_current.m_tmChanges = m_current.m_lineMoves = 0;
    m_committed = m_current;
}

void PdfContentStream::injectSpace() {
    // Earlier text has to leave both buffers first, or the blank would land in front of it.
    // Without a map no blank is added, since the text before it is still raw.
    if (!m_accumOnDeck.empty()) checkNewParagraph();
    m_lostText |= !pushRawToUtf16();
    if (m_map) m_accumUtf16.appendUint16_be(' ');
}

bool PdfContentStream::pushRawToUtf16() {
    // Without a map the bytes are kept for a later font, and this is no error.
    if (!m_map || m_accumRaw.empty()) return true;
    const bool converted = m_map->convertRawToUtf16(textOf(m_accumRaw), m_accumUtf16, m_log);
    // Cleared after a failure too, so that bad bytes are not tried again with the text that
    // follows.
    m_accumRaw.clear();
    return converted || failWith(m_log, "Failed to convert raw to utf16");
}

void PdfContentStream::pushUtf16ToNewParagraph() {
    StringBuffer text;
    if (!m_accumUtf16.empty())
        BerSlice::appendString(Asn1::kBmpString, m_accumUtf16.getData2(), m_accumUtf16.getSize() & ~1u, text);
    m_accumUtf16.clear();
    text.trim2();
    // A paragraph that is empty after trimming is not added.
    if (text.getSize()) m_paragraphs.appendString(text.getString());
}
