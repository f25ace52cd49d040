#!/usr/bin/env python3
"""Writes the mapping tables of the code pages, and the accented letters: python3 src/core/text/tables/generate.py

Each page follows the source that PAGES names: the C library's iconv, a codec of Python, or one of Perl's Encode. They
were taken from glibc 2.36, Python 3.11 and Perl 5.36. The tests hold every table against iconv, and list the differences.
"""
import ctypes
import subprocess
import unicodedata
from pathlib import Path


class Mapping:
    """to: the unit of each code. back: the code of each unit, which may have units that no code leads to."""

    def __init__(self, to, back=None):
        self.to = to
        self.back = dict(back or {})
        if back is None:
            for code in sorted(to):
                self.back.setdefault(to[code], code)

    def change(self, to=None, back=None):
        """Changes codes both ways, and adds what is only written."""
        for code, unit in (to or {}).items():
            self.back = {u: c for u, c in self.back.items() if c != code}
            self.to[code] = unit
            self.back[unit] = code
        for unit, code in (back or {}).items():
            self.back.setdefault(unit, code)
        return self


# ---- Sources ----

libc = ctypes.CDLL(None)
libc.iconv_open.restype = ctypes.c_void_p
libc.iconv_open.argtypes = [ctypes.c_char_p] * 2
libc.iconv.restype = ctypes.c_size_t
libc.iconv.argtypes = [ctypes.c_void_p] * 5
FAILED = ctypes.c_size_t(-1).value


def run_iconv(descriptor, data):
    source, target = ctypes.create_string_buffer(data, len(data)), ctypes.create_string_buffer(64)
    read, left = ctypes.c_void_p(ctypes.addressof(source)), ctypes.c_size_t(len(data))
    write, room = ctypes.c_void_p(ctypes.addressof(target)), ctypes.c_size_t(64)
    libc.iconv(descriptor, None, None, None, None)
    if libc.iconv(descriptor, *map(ctypes.byref, (read, left, write, room))) == FAILED:
        return None
    libc.iconv(descriptor, None, None, ctypes.byref(write), ctypes.byref(room))
    return target.raw[:64 - room.value]


def iconv(name, double_byte=False, prefix=b""):
    """With a prefix: the codes of two bytes that stand behind it."""
    decoder = libc.iconv_open(b"UTF-16LE", name.encode())
    encoder = libc.iconv_open(name.encode(), b"UTF-16LE")
    to, back = {}, {}

    def decode(code, data):
        units = run_iconv(decoder, prefix + data)
        if units and len(units) == 2:
            to[code] = int.from_bytes(units, "little")

    for code in range(256) if not prefix else ():
        decode(code, bytes([code]))
    for lead in range(0x80, 256) if double_byte else ():
        for trail in range(0x20, 256) if lead not in to else ():
            decode(lead << 8 | trail, bytes([lead, trail]))
    for unit in [*range(0xD800), *range(0xE000, 0x10000)]:
        data = run_iconv(encoder, unit.to_bytes(2, "little"))
        if data and data.startswith(prefix) and len(data) <= 2 + len(prefix):
            back[unit] = int.from_bytes(data[len(prefix):], "big")
    return Mapping(to, back)


def python(name):
    to = {}
    for code in range(256):
        text = bytes([code]).decode(name, "replace")
        if text != "\ufffd":
            to[code] = ord(text)
    return Mapping(to)


def perl(name, double_byte=False):
    """Of a code that stands for several units, only the first counts when the others are hints for Apple's fonts."""
    script = r"""
        use Encode; my $e = find_encoding($ARGV[0]); my @codes = (0..255);
        if ($ARGV[1]) { for my $lead (0x81..0x9F, 0xE0..0xFC) { push @codes, map { $lead << 8 | $_ } 0x40..0xFC } }
        for my $code (@codes) {
            my $bytes = $code > 255 ? pack("n", $code) : chr $code;
            my $text = eval { $e->decode($bytes, Encode::FB_CROAK) };
            print "$code ", join(" ", map { ord } split //, $text), "\n" if length $text;
        }"""
    lines = subprocess.run(["perl", "-e", script, name, str(int(double_byte))], capture_output=True, text=True, check=True)
    to = {}
    for line in lines.stdout.splitlines():
        code, first, *others = map(int, line.split())
        if all(0xF860 <= unit < 0xF880 for unit in others) and not (double_byte and others):
            to[code] = first
    return Mapping(to)


# ---- The pages ----

def ibm290():
    """The katakana of a single-byte page are half-width."""
    half_width = {unicodedata.normalize("NFKC", chr(unit)): unit for unit in range(0xFF61, 0xFFA0)}
    full = iconv("IBM290").to
    return Mapping({code: half_width.get(chr(unit), unit) for code, unit in full.items()})


def ibm924():
    """Latin-9's characters in the places of those of Latin-1."""
    page = iconv("IBM1047")
    return page.change({page.back[unit]: ord(new) for unit, new in zip(b"\xa4\xa6\xa8\xb4\xb8\xbc\xbd\xbe", "€ŠšŽžŒœŸ")})


def without_euro(name):
    """The older of two pages that differ by one sign."""
    page = iconv(name)
    return page.change({page.back[0x20AC]: 0xA4})


def mac_japanese():
    """With a backslash in the yen sign's place, as in Shift-JIS, whose other forms of some signs are written, too."""
    page = perl("MacJapanese", True)
    page.change({0x5C: 0x5C, 0x7F: 0x7F}, {0xA5: 0x5C})
    del page.to[0x80]
    shift_jis = iconv("CP932", True)
    return page.change(back={unit: code for unit, code in shift_jis.back.items() if code in page.to})


def jis_x_0212():
    """What EUC-JP writes in two bytes is in this table, too, since it is asked second."""
    page = iconv("EUC-JP-MS", True, b"\x8F")
    return Mapping(page.to, {**Mapping(page.to).back, **page.back})


def euc_kr():
    """Without control characters: most of those bytes begin syllables that the charset lacks."""
    page = iconv("EUC-KR", True)
    return Mapping({code: unit for code, unit in page.to.items() if not 0x80 <= code < 0xA0},
                   {unit: code for unit, code in page.back.items() if not 0x80 <= code < 0xA0})


def gb18030():
    """The codes of two bytes. Private characters that once had such a code are written in it. 80 is the euro sign as in
    GBK, also in texts that are called GB18030."""
    page = iconv("GB18030", True)
    page.to[0x80] = 0x20AC
    old = {unit: int.from_bytes(chr(unit).encode("gb18030"), "big") for unit in range(0xE000, 0xF900) if unit != 0xE7C7}
    return page.change(back={unit: code for unit, code in old.items() if code < 0x10000})


ARABIC_DIGITS = {first + i: 0x30 + i for first in (0x660, 0x6F0) for i in range(10)}

PAGES = {
    37: ("iconv IBM037", lambda: iconv("IBM037")),
    **{page: (f"iconv IBM{page}", lambda page=page: iconv(f"IBM{page}"))
       for page in (437, 500, 850, 852, 855, 857, 860, 861, 862, 863, 865, 866, 869, 1047, *range(1140, 1150))},
    708: ("iconv ASMO-708", lambda: iconv("ASMO-708")),
    720: ("Python cp720", lambda: python("cp720")),
    **{page: (f"iconv CP{page}", lambda page=page: iconv(f"CP{page}"))
       for page in (737, 775, 858, *range(1250, 1256), 1257, 1258)},
    864: ("iconv IBM864, and the percent sign is written", lambda: iconv("IBM864").change(back={0x25: 0x25})),
    870: ("iconv IBM870, with a dot above at B0", lambda: iconv("IBM870").change({0xB0: 0x2D9})),
    874: ("Python cp874", lambda: python("cp874")),
    875: ("iconv IBM875, with a bar, a no-break space and an ano teleia",
          lambda: iconv("IBM875").change({0x6A: 0x7C, 0x74: 0xA0, 0xDD: 0x387})),
    1026: ("Python cp1026", lambda: python("cp1026")),
    1256: ("iconv CP1256, and Arabic digits are written as ASCII", lambda: iconv("CP1256").change(back=ARABIC_DIGITS)),
    10000: ("Python mac_roman", lambda: python("mac_roman")),
    10004: ("Python mac_arabic", lambda: python("mac_arabic")),
    10005: ("Perl MacHebrew", lambda: perl("MacHebrew")),
    10006: ("Python mac_greek", lambda: python("mac_greek")),
    10007: ("Python mac_cyrillic", lambda: python("mac_cyrillic")),
    10010: ("Python mac_romanian", lambda: python("mac_romanian")),
    10017: ("Python mac_cyrillic", lambda: python("mac_cyrillic")),
    10021: ("Perl MacThai", lambda: perl("MacThai")),
    10029: ("Python mac_latin2", lambda: python("mac_latin2")),
    10079: ("Python mac_iceland", lambda: python("mac_iceland")),
    10081: ("Python mac_turkish", lambda: python("mac_turkish")),
    10082: ("Python mac_croatian", lambda: python("mac_croatian")),
    20105: ("ISO 646:1983: ASCII with a currency sign and an overline",
            lambda: iconv("ASCII").change({0x24: 0xA4, 0x7E: 0x203E})),
    20106: ("iconv ISO646-DE", lambda: iconv("ISO646-DE")),
    20107: ("iconv ISO646-SE", lambda: iconv("ISO646-SE")),
    20108: ("iconv ISO646-NO", lambda: iconv("ISO646-NO")),
    20127: ("iconv ASCII", lambda: iconv("ASCII")),
    20261: ("iconv T.61-8BIT", lambda: iconv("T.61-8BIT", True)),
    20269: ("iconv ISO6937", lambda: iconv("ISO6937", True)),
    **{20000 + page: (f"iconv IBM{page}", lambda page=page: iconv(f"IBM{page}"))
       for page in (273, 277, 280, 284, 297, 420, 423, 880, 905)},
    20278: ("iconv IBM1143, without the euro sign", lambda: without_euro("IBM1143")),
    20285: ("iconv IBM1146, without the euro sign", lambda: without_euro("IBM1146")),
    20290: ("iconv IBM290, with half-width katakana", ibm290),
    20424: ("Python cp424", lambda: python("cp424")),
    20838: ("iconv IBM9030", lambda: iconv("IBM9030")),
    20866: ("iconv KOI8-R", lambda: iconv("KOI8-R")),
    20871: ("iconv IBM1149, without the euro sign", lambda: without_euro("IBM1149")),
    20924: ("iconv IBM1047, with the characters of ISO-8859-15", ibm924),
    21025: ("iconv IBM1025", lambda: iconv("IBM1025")),
    21866: ("iconv KOI8-U", lambda: iconv("KOI8-U")),
    **{28590 + part: (f"iconv ISO-8859-{part}", lambda part=part: iconv(f"ISO-8859-{part}"))
       for part in (1, 2, 3, 4, 5, 7, 8, 9, 10, 13, 14, 15, 16)},
    28596: ("iconv ISO-8859-6, and Arabic digits are written as ASCII",
            lambda: iconv("ISO-8859-6").change(back=ARABIC_DIGITS)),
    38598: ("iconv ISO-8859-8", lambda: iconv("ISO-8859-8")),

    932: ("iconv CP932", lambda: iconv("CP932", True)),
    10001: ("Perl MacJapanese", mac_japanese),
    51932: ("iconv EUC-JP-MS, without the codes of three bytes", lambda: iconv("EUC-JP-MS", True)),
    990212: ("iconv EUC-JP-MS, the codes of three bytes, without their first one", jis_x_0212),
    936: ("iconv GBK", lambda: iconv("GBK", True)),
    950: ("iconv BIG5", lambda: iconv("BIG5", True)),
    51936: ("iconv EUC-CN, and GBK's forms of two signs are written",
            lambda: iconv("EUC-CN", True).change(back={0xB7: 0xA1A4, 0x2014: 0xA1AA})),
    949: ("iconv UHC", lambda: iconv("UHC", True)),
    1361: ("iconv JOHAB, with a backslash in the won sign's place",
           lambda: iconv("JOHAB", True).change({0x5C: 0x5C}, {0x20A9: 0x5C})),
    51949: ("iconv EUC-KR, without control characters", euc_kr),
    54936: ("iconv GB18030, the codes of up to two bytes", gb18030),
}
RESTS = {10017: 10007, 38598: 28598, 54936: 936}  # the page that has the rest of another one's mapping


def gb18030_quads():
    """GB18030's codes of four bytes for characters of one unit, by number, as runs: code, character and length. Both
    ascend, but for one character, which the code has."""
    decoder = libc.iconv_open(b"UTF-16LE", b"GB18030")
    found = []
    for i in range(39420):
        units = run_iconv(decoder, bytes([0x81 + i // 12600, 0x30 + i // 1260 % 10, 0x81 + i // 10 % 126, 0x30 + i % 10]))
        unit = int.from_bytes(units, "little") if units and len(units) == 2 else 0
        if not unit or unit == 0xE7C7:
            continue
        if found and (i, unit) == (found[-1][0] + found[-1][2], found[-1][1] + found[-1][2]):
            found[-1][2] += 1
        else:
            found.append([i, unit, 1])
    assert all(a[1] < b[1] for a, b in zip(found, found[1:]))
    return found


# ---- The text of a page ----

def is_lower_ascii(page):
    return all(page.to.get(code) == code for code in range(0x80))


def runs(pairs):
    """Pairs of code and unit as runs: the first code, and the units of it and those behind it."""
    result = []
    for code, unit in pairs:
        if result and code == result[-1][0] + len(result[-1][1]):
            result[-1][1].append(unit)
        else:
            result.append((code, [unit]))
    return result


def mapping_runs(page, rest):
    """What the page has beyond another one: the runs of the mapping, and those of what is only written."""
    known = set(range(0x80)) if is_lower_ascii(page) else {0}
    changed = {unit for unit, code in page.back.items() if rest.back.get(unit) != code}
    codes = [code for code in sorted(page.to)
             if code not in known and (rest.to.get(code) != page.to[code] or page.to[code] in changed)]
    first = [code for code in codes if page.back.get(page.to[code]) == code]
    doubles = [code for code in codes if page.back.get(page.to[code]) != code]
    written = sorted((page.back[unit], unit) for unit in changed if page.to.get(page.back[unit]) != unit)
    return runs((code, page.to[code]) for code in first + doubles), runs(written)


def check(page, mapping, written, rest):
    """Builds the two directions as the library does."""
    ascii_part = {c: c for c in range(1, 0x80)} if is_lower_ascii(page) else {}
    to, back = dict(ascii_part), dict(ascii_part)
    for code, units in mapping:
        for i, unit in enumerate(units):
            to.setdefault(code + i, unit)
            back.setdefault(unit, code + i)
    for code, units in written:
        for i, unit in enumerate(units):
            back.setdefault(unit, code + i)
    for built, wanted in ({**rest.to, **to}, page.to), ({**rest.back, **back}, page.back):
        assert {**built, 0: 0} == {**wanted, 0: 0}


def literal(units):
    """Characters that a reader or an editor may mistake are written as numbers."""
    text, after_hex = "", False
    for unit in units:
        c = chr(unit)
        plain = (unicodedata.category(c)[0] in "LNPS" and unicodedata.bidirectional(c) not in ("R", "AL", "AN")
                 and unicodedata.normalize("NFC", c) == c) or c == " "
        if unit < 0xA0 and not plain:
            text, after_hex = text + f"\\x{unit:02X}", True
            continue
        if after_hex and c in "0123456789abcdefABCDEF":
            text += '" u"'
        after_hex = False
        text += "\\" + c if c in '"\\' else c if plain else f"\\u{unit:04X}"
    return text


def page_text(number, source, page, rest):
    mapping, written = mapping_runs(page, rest)
    check(page, mapping, written, rest)
    lines = [f"    // {source}", f"    {{{number}, {str(is_lower_ascii(page)).lower()}, {RESTS.get(number, 0)},"]
    for part in mapping, written:
        for code, units in part:
            lines.append(f'     u"\\x{code:X}\\x{len(units):X}" u"{literal(units[:64])}"')
            lines += [f'     u"{literal(units[i:i + 64])}"' for i in range(64, len(units), 64)]
        lines.append('     u"\\0"')
    return "\n".join(lines) + "},\n"


def accented_letters():
    """By accent, each letter and what it is without it. Whole syllables and signs that look like letters stay out."""
    letters = {}
    for code in range(0x80, 0x10000):
        if (0x2000 <= code < 0x3000 or 0xAC00 <= code < 0xD7B0 or 0xF900 <= code
                or unicodedata.category(chr(code))[0] != "L"):
            continue
        parts = unicodedata.decomposition(chr(code)).split()
        if len(parts) == 2 and parts[0][0] != "<":
            base, accent = (chr(int(part, 16)) for part in parts)
            letters[accent] = letters.get(accent, "") + chr(code) + base
    rows = []
    for accent, pairs in sorted(letters.items()):
        lines = [f'u"{pairs[i:i + 96]}"' for i in range(0, len(pairs), 96)]
        rows.append(f"    {{0x{ord(accent):04X}, " + "\n             ".join(lines) + "},\n")
    return ("// Written by generate.py.\n\n#include \"core/text/tables/AccentedLetters.h\"\n\n"
            f"const AccentedLetters accentedLetters[] = {{\n{''.join(rows)}}};\n"
            "const int numAccentedLetters = sizeof accentedLetters / sizeof accentedLetters[0];\n")


def main():
    folder = Path(__file__).parent
    (folder / "AccentedLetters.cpp").write_text(accented_letters())
    pages = {number: (source, make()) for number, (source, make) in sorted(PAGES.items())}
    texts = "".join(page_text(number, source, page, pages[RESTS[number]][1] if number in RESTS else Mapping({}))
                    for number, (source, page) in pages.items())
    (folder / "CodePages.cpp").write_text(
        '// Written by generate.py.\n#include "core/text/tables/CodePages.h"\n\n'
        f"const CodePageText codePageTexts[] = {{\n{texts}}};\n"
        "const int numCodePageTexts = sizeof codePageTexts / sizeof codePageTexts[0];\n"
        'static_assert(sizeof codePageTexts / sizeof codePageTexts[0] <= kMaxCodePageTexts, "too many");\n')
    rows = [f"{{0x{code:X}, 0x{unit:X}, {n}}}" for code, unit, n in gb18030_quads()]
    lines = ",\n".join("    " + ", ".join(rows[i:i + 5]) for i in range(0, len(rows), 5))
    text = (f"// Written by generate.py.\n\n#include \"core/text/LongCodes.h\"\n\nconst Gb18030Run gb18030Quads[] = {{\n"
            f"{lines}}};\nconst int numGb18030Quads = {len(rows)};\n")
    (folder / "Gb18030Codes.cpp").write_text(text)


if __name__ == "__main__":
    main()
