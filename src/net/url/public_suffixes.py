#!/usr/bin/env python3
"""Writes PublicSuffixTable.cpp from the list of Debian's package publicsuffix: python3 src/net/url/public_suffixes.py

The table stands for version 20230209.2326. Top-level names are left out, since every one is a public suffix.
"""
import textwrap
from pathlib import Path

LIST = Path("/usr/share/publicsuffix/public_suffix_list.dat")
HEADER = """// Written by public_suffixes.py.
#include "net/url/PublicSuffixes.h"

const char kPublicSuffixRules[] =
"""


def to_ascii(rule):
    return ".".join(label if label.isascii() else label.encode("idna").decode() for label in rule.split("."))


groups = {}
for line in LIST.read_text(encoding="utf-8").splitlines():
    rule = line.split(" ")[0]
    if "." not in rule or rule.startswith("//"):
        continue
    rest, top = to_ascii(rule).rsplit(".", 1)
    groups.setdefault(top, set()).add(rest)

lines = []
for top, rules in sorted(groups.items()):
    text = " ".join([top, *sorted(rules)])
    pieces = textwrap.wrap(text, 110, break_on_hyphens=False, break_long_words=False)
    lines += [f'    "{"" if i else chr(92) + "n"}{piece} "' for i, piece in enumerate(pieces)]
(Path(__file__).parent / "PublicSuffixTable.cpp").write_text(HEADER + "\n".join(lines) + ";\n")
