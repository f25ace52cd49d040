#!/usr/bin/env python3
"""Writes PdfGlyphs.inc from the Adobe Glyph List and the metrics of Nimbus Sans, whose letters are as wide as those of
Helvetica (Debian's packages aglfn and fonts-urw-base35).

    glyphs.py > PdfGlyphs.inc
"""
import re
import textwrap
import unicodedata

FIRST, LAST = 0x20, 0x2122
# What has no picture of its own.
CHOSEN = {0xA0: "space", 0xAD: "hyphen", 0x2002: "space", 0x2009: "space", 0x2010: "hyphen", 0x2011: "hyphen",
          0x202F: "space"}
LEFT_OUT = {0x20DD}  # a combining sign
CIRCUMFLEX, BREVE, HORN = "\u0302", "\u0306", "\u031B"
# What the tone marks of Vietnamese are drawn with.
TONES = {"\u0300": "`", "\u0301": "\u00B4", "\u0303": "\u02DC", "\u0309": "\u2019", "\u0323": "."}


def rows(path):
    return (line.strip() for line in open(path) if line[0] != "#")


codes = {}
for row in rows("/usr/share/aglfn/glyphlist.txt"):
    name, code = row.split(";")
    if " " not in code:
        codes[name] = int(code, 16)
widths, glyphs = {}, {}
for row in rows("/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.afm"):
    if found := re.match(r"C -?\d+ ; WX (\d+) ; N (\S+)", row):
        width, name = found.groups()
        widths[name] = width
        code = codes.get(name) or (int(name[3:], 16) if re.fullmatch("uni[0-9A-F]{4}", name) else 0)
        if FIRST <= code <= LAST and code not in LEFT_OUT:
            glyphs[code] = name
glyphs.update(CHOSEN)


def composed(code):
    base, *marks = unicodedata.normalize("NFD", chr(code))
    tones = [mark for mark in marks if mark in TONES]
    shape = [mark for mark in marks if mark in (CIRCUMFLEX, BREVE)]
    letter = ord(unicodedata.normalize("NFC", base + "".join(shape)))
    if code in glyphs or len(marks) != len(tones) + len(shape) + marks.count(HORN) or letter not in glyphs:
        return None
    tone = f"0x{ord(TONES[tones[0]]):X}" if tones else "0"
    return f"{{0x{code:X}, 0x{letter:X}, {tone}, {str(HORN in marks).lower()}}}"


def table(declaration, items):
    print(f"{declaration} = {{")
    print(textwrap.fill(", ".join(item.replace(" ", "\0") for item in items), 120, initial_indent="    ",
                        subsequent_indent="    ").replace("\0", " ") + "};")


print("// Made by glyphs.py.")
table("constexpr PdfGlyph kGlyphs[]",
      [f'{{0x{code:X}, {widths[name]}, "{name}"}}' for code, name in sorted(glyphs.items())])
table("constexpr PdfComposedLetter kComposedLetters[]",
      filter(None, map(composed, [0x1A0, 0x1A1, 0x1AF, 0x1B0, *range(0x1EA0, 0x1EFA)])))
