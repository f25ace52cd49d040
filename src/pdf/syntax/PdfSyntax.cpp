#include "pdf/syntax/PdfSyntax.h"

#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/XString.h"
#include "pdf/syntax/PdfScanner.h"
#include "pdf/syntax/PdfStrings.h"

bool PdfSyntax::appendTo(StringBuffer& out) const { return isComplete() && out.appendN(text().data(), sizeOf(text())); }

void PdfSyntax::put(int number) {
    char digits[12];
    zv_int_to_str(number, digits);
    put(digits);
}

void PdfSyntax::put(uint32_t number) {
    char digits[11];
    zv_uint32_to_str(number, digits);
    put(digits);
}

void PdfSyntax::put(const Decimal& number) {
    StringBuffer digits;
    zv_ftoa(number.value, number.decimals, digits);
    put(digits);
}

void PdfSyntax::put(const Literal& string) {
    put('(');
    pdfEscapeString(string.bytes, false, m_bytes);
    put(')');
}

void PdfSyntax::put(const Hex& digits) {
    for (const char byte : digits.bytes) {
        char pair[2];
        writeHexByte(pair, static_cast<unsigned char>(byte), digits.lowerCase);
        m_bytes.append(pair, sizeof pair);
    }
}

void PdfSyntax::put(const TextString& string) {
    if (string.utf8.is7bit(0)) return put(Literal{string.utf8.getString()});
    DataBuffer units;
    if (!XString(string.utf8.getString()).getUtf16_be(false, units) || !units.prepend("\xFE\xFF", 2)) m_bytes.fail();
    put(Literal{textOf(units)});
}

void PdfSyntax::put(const Name& name) {
    PdfText rest = name.utf8.getString();
    if (beginsWith(rest, "/")) rest.remove_prefix(1);
    put('/');
    for (size_t i = 0; i < rest.size(); ++i) {
        const auto c = static_cast<unsigned char>(rest[i]);
        const bool isEscape = c == '#' && i + 2 < rest.size() && hexDigitValue(rest[i + 1]) >= 0 &&
                              hexDigitValue(rest[i + 2]) >= 0;  // the caller's own
        if (isEscape || (c > ' ' && c < 0x7F && c != '#' && !PdfScanner::endsName(rest[i]))) {
            put(rest[i]);
        } else {
            add('#', Hex{rest.substr(i, 1)});
        }
    }
}
