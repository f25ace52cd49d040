/*
 * Turns the codes in a font's strings into UTF-16, through tables read from a ToUnicode map or,
 * while both tables are empty, through a code page. Loading clears the tables and parses a copy of
 * the text without blanks. Destinations go one after another into a shared buffer, and the table
 * entry of a code keeps offset and length of its stretch. Converting walks the string code by code
 * and copies those stretches out. Sections are stored while they are read, so a load that fails
 * can leave the tables partly filled.
 */
#include "pdf/text/_zvPdfCmap.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/HexDigit.h"
#include "core/text/EncodingConvert.h"
#include "pdf/syntax/PdfStrings.h"

static constexpr int kUtf16BigEndian = 1201;

// Works on the text without blanks. Its steps answer 0, or the number of what is wrong.
class _zvPdfCmap::Parser {
  public:
    Parser(_zvPdfCmap& map, PdfText text) : m_map(map), m_rest(text) {}

    int parse() {
        if (!skipBehind("begincodespacerange")) return 1000;
        const bool hasRange = m_rest.find('<') != PdfText::npos;
        if (!skipBehind("endcodespacerange")) return 1001;
        if (!hasRange) return 1002;
        int error = 0;
        // From here on a "begin" has to open a bfchar or bfrange section. Something like
        // beginnotdefrange ends the parse with 1004.
        while (!error && skipBehind("begin")) {
            if (beginsWith(m_rest, "bfchar"))
                error = parseSection("endbfchar", 1000, &Parser::parseChar);
            else if (beginsWith(m_rest, "bfrange"))
                error = parseSection("endbfrange", 2000, &Parser::parseRange);
            else
                error = 1004;
        }
        return error;
    }

  private:
    struct Code {
        uint32_t value = 0;
        bool oneByte = false;
    };

    bool skipBehind(PdfText word) {
        const size_t at = m_rest.find(word);
        if (at != PdfText::npos) m_rest.remove_prefix(at + word.size());
        return at != PdfText::npos;
    }
    bool skip(char c) { return !m_rest.empty() && m_rest[0] == c && skipBehind({&c, 1}); }

    // Narrows m_rest to the section while its lines are read, so that a damaged line can't run on
    // into the next section. Without the ending the answer is 1015 or 2015, depending on the
    // section.
    int parseSection(PdfText ending, int errors, int (Parser::*parseLine)()) {
        const size_t end = m_rest.find(ending);
        if (end == PdfText::npos) return errors + 15;
        const PdfText behind = m_rest.substr(end + ending.size());
        m_rest = m_rest.substr(0, end);
        int error = 0;
        while (!error && skipBehind("<")) error = (this->*parseLine)();
        m_rest = behind;
        return error;
    }

    PdfText takeDigits() {
        size_t n = 0;
        while (n < m_rest.size() && hexDigitValue(m_rest[n]) >= 0) ++n;
        const PdfText digits = m_rest.substr(0, n);
        m_rest.remove_prefix(n);
        return digits;
    }

    // These two begin behind the "<". There are two numbers for what may be wrong, from `errors` on.
    int readCode(int errors, Code& code) {
        const PdfText digits = takeDigits();
        if (digits.empty()) return errors;
        // The number of digits picks the table: <41> and <0041> have the same value, but the first
        // is a code of one byte and the second one of two.
        code = {0, digits.size() <= 2};
        // Seven digits give at most 28 bits, so neither this value nor the counter in parseRange
        // can wrap around. Codes beyond the table's limit are refused later, in define.
        for (const char c : digits.substr(0, 7)) code.value = code.value << 4 | static_cast<uint32_t>(hexDigitValue(c));
        return skip('>') ? 0 : errors + 1;
    }
    int readDestination(int errors, DataBuffer& bytes) {
        const PdfText digits = takeDigits();
        if (digits.empty() || !skip('>')) return errors;
        if (digits.size() % 2) return errors + 1;
        for (size_t i = 0; i < digits.size(); i += 2)
            bytes.appendChar(static_cast<unsigned char>(hexDigitValue(digits[i]) << 4 | hexDigitValue(digits[i + 1])));
        return 0;
    }

    int parseChar() {
        Code code;
        DataBuffer destination;
        if (const int error = readCode(1006, code)) return error;
        // The destination must follow at once, as in <01><0041>. Blanks are gone by now, but a
        // line break here gives 1008.
        if (!skip('<')) return 1008;
        if (const int error = readDestination(1012, destination)) return error;
        return m_map.define(code.oneByte, code.value, textOf(destination)) ? 0 : 1010;
    }

    int parseRange() {
        constexpr unsigned int kLongestDestination = 256;
        Code first, last;
        DataBuffer destination;
        if (const int error = readCode(2006, first)) return error;
        if (!skip('<')) return 2008;
        if (const int error = readCode(2026, last)) return error;
        const bool isArray = skip('[');
        if (!isArray && !skip('<')) return 2208;
        if (last.value < first.value) return 2209;
        if (isArray) return parseArray(first);
        if (const int error = readDestination(2012, destination)) return error;
        // Each code of a range stores its own copy. With 65536 codes, 256 bytes each already make
        // 16 MB.
        if (destination.getSize() > kLongestDestination) return 2213;
        for (uint32_t code = first.value; code <= last.value; ++code) {
            if (!m_map.define(first.oneByte, code, textOf(destination))) return 2010;
            // Counts up the last byte for the next code: <20><22><0041> maps 20 to 0041, 21 to
            // 0042 and 22 to 0043. That byte exists, since readDestination refuses an empty
            // destination.
            ++destination.getData2()[destination.getSize() - 1];
        }
        return 0;
    }

    // The array decides how many codes are defined, not the end of the range: with 5 as the first
    // code, [<0041><0042>] defines 5 and 6. If the section ends before the "]", the answer is
    // 3033.
    int parseArray(Code code) {
        for (size_t at; (at = m_rest.find_first_of("<]")) != PdfText::npos; ++code.value) {
            m_rest.remove_prefix(at);
            if (skip(']')) return 0;
            skip('<');
            DataBuffer destination;
            if (const int error = readDestination(3012, destination)) return error;
            if (!m_map.define(code.oneByte, code.value, textOf(destination))) return 3010;
        }
        return 3033;
    }

    _zvPdfCmap& m_map;
    PdfText m_rest;
};

void _zvPdfCmap::clear() {
    m_oneByte.clear();
    m_twoByte.clear();
    m_destinations.clear();
}

bool _zvPdfCmap::define(bool oneByte, uint32_t code, PdfText destination) {
    constexpr unsigned int kMostBytes = 32 << 20;  // ranges may be defined again and again
    PdfList<Entry>& table = oneByte ? m_oneByte : m_twoByte;
    // The offset has to be taken before the destination is appended. Two zero bytes as destination
    // give length 0, which appendMapped treats like a code without a mapping.
    const Entry entry{m_destinations.getSize(), destination == PdfText("\0\0", 2) ? 0 : sizeOf(destination)};
    // A code that is defined again gets a new entry, but its old bytes stay in the buffer. So the
    // limit has to be on the buffer, as the size of the tables says nothing about it.
    if (code > (oneByte ? 0xFFu : 0xFFFFu) || entry.offset > kMostBytes || !appendText(m_destinations, destination) ||
        (code >= table.size() && !table.resize(code + 1)))
        return false;
    table[code] = entry;
    return true;
}

bool _zvPdfCmap::loadPdfCmap(const DataBuffer& cmapText, LogBase& log) {
    LogContextExitor context(log, "loadPdfCmap");
    clear();
    // Only the copy loses its blanks, which puts the parts of a line side by side for the parser.
    // The log below shows the text as it came.
    DataBuffer text(cmapText);
    text.removeByteValue(' ');
    text.removeByteValue('\t');
    const int error = Parser(*this, textOf(text)).parse();
    if (!error) return true;
    log.LogDataLong("cmapParseError", error);
    logRawPdfBytesQP("cmap", textOf(cmapText), 1 << 16, log);
    return false;
}

bool _zvPdfCmap::setEncoding(PdfText name, LogBase& log) {
    constexpr int kWindows1252 = 1252, kMacRoman = 10000;
    int codePage = 0;
    // With the two Identity names the codes themselves are taken for UTF-16. A name that isn't
    // known leaves the earlier code page in force.
    if (name == "/Identity-H" || name == "/Identity-V") codePage = kUtf16BigEndian;
    if (name == "/WinAnsiEncoding") codePage = kWindows1252;
    if (name == "/MacRomanEncoding") codePage = kMacRoman;
    if (codePage) {
        m_codePage = codePage;
        return true;
    }
    log.LogError("Unhandled CMap encoding.");
    logRawPdfBytesQP("cmap_encoding", name, 64, log);
    return false;
}

bool _zvPdfCmap::appendMapped(const PdfList<Entry>& table, uint32_t code, DataBuffer& out) const {
    return code < table.size() && table[code].length &&
           out.appendRange2(m_destinations, table[code].offset, table[code].length);
}

bool _zvPdfCmap::convertRawToUtf16(PdfText raw, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "convertRawToUtf16");
    if (raw.empty()) return true;
    if (m_oneByte.empty() && m_twoByte.empty()) {
        if (!m_codePage) return failWith(log, "Invalid cmap.");
        EncodingConvert converter;
        converter.m_copyPdf = false;
        return converter.EncConvert(m_codePage, kUtf16BigEndian, bytesOf(raw), sizeOf(raw), out, log);
    }
    const bool oneByte = !m_oneByte.empty();
    // With two bytes per code, 00 41 is looked up as 65. A single byte left over at the end is not
    // converted.
    for (const unsigned int width = oneByte ? 1 : 2; raw.size() >= width; raw.remove_prefix(width)) {
        const unsigned char* code = bytesOf(raw);
        if (oneByte ? appendMapped(m_oneByte, code[0], out) : appendMapped(m_twoByte, code[0] << 8 | code[1], out))
            continue;
        log.LogError(oneByte ? "No one-byte mapping from char code" : "No two-byte mapping from char code");
        log.LogDataHex("charCode", code, width);
        // What was converted before this code stays in `out`.
        return false;
    }
    return true;
}
