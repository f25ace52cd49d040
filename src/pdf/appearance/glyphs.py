#!/usr/bin/env python3
"""Writes GlyphNames.cpp from the Adobe Glyph List (Debian's package aglfn) and Python's code pages.

    glyphs.py > GlyphNames.cpp
"""
import textwrap
from collections import defaultdict

CODE_PAGES = [1252, 1250, 1251, 1253, 1254, 1255, 1256, 1257, 1258]
# Where the list has several names, or viewers draw only another one.
CHOSEN = {0xA0: "space", 0xAD: "hyphen", 0xAF: "macron", 0xB5: "mu", 0x394: "Delta", 0x3A9: "Omega", 0x3BC: "mu",
          0x162: "Tcommaaccent", 0x163: "tcommaaccent", 0x2015: "horizontalbar", 0x2116: "numero",
          0x20AA: "sheqelhebrew", 0x200C: "zerowidthnonjoiner", 0x200D: "afii301",
          0x200E: "afii299", 0x200F: "afii300"}
# The tone marks of Vietnamese: what VietnameseText.cpp draws for them.
CHOSEN.update({0x300: "grave", 0x301: "acute", 0x303: "tilde", 0x309: "quoteright", 0x323: "period"})
LEFT_OUT = {(1256, 0x98), (1256, 0xAA)}


def rows(name):
    return [line.strip().split(";") for line in open("/usr/share/aglfn/" + name) if line[0] != "#"]


usual = {int(row[0], 16): row[1] for row in rows("aglfn.txt")}
names = defaultdict(list)
for name, codes in rows("glyphlist.txt"):
    if " " not in codes:
        names[int(codes, 16)].append(name)


def glyph(code_page, byte):
    char = bytes([byte]).decode(f"cp{code_page}", "ignore")
    if not char or (code_page, byte) in LEFT_OUT:
        return ".notdef"
    code = ord(char)
    if 0x400 <= code < 0x500:
        fitting = [name for name in names[code] if name.startswith("afii")]
    else:
        fitting = sorted((name for name in names[code] if name.endswith(("hebrew", "arabic"))), key=len)
    return CHOSEN.get(code) or (fitting or [usual.get(code) or (names[code] or [".notdef"])[0]])[0]


print('// Made by glyphs.py.\n\n#include "pdf/appearance/GlyphNames.h"\n')
print("const char* pdfGlyphNames(int codePage) {\n    switch (codePage) {")
for code_page in CODE_PAGES[1:] + CODE_PAGES[:1]:
    print("        default:" if code_page == 1252 else f"        case {code_page}:")
    lines = textwrap.wrap(" ".join("/" + glyph(code_page, byte) for byte in range(128, 256)), 104)
    print("            return " + "\n                   ".join('"' + line.replace(" ", "") + '"' for line in lines) + ";")
print("    }\n}")
