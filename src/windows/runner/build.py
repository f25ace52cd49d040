#!/usr/bin/env python3
"""The two generated files of the self-extractor's runtime.

    build.py icon OUT.ico
    build.py embed PROGRAM OUT.c    checks the program, and writes it deflated for the library to hold
"""
import re
import struct
import sys
import zlib
from pathlib import Path

WINDOWS = Path(__file__).resolve().parent.parent


def pixel(x, y):
    """Of an open box with an arrow that leaves it; x and y from 0 to 1, y upwards. Blue, green, red, opacity."""
    off_centre = abs(x - 0.5)
    if (0.3 < y <= 0.7 and off_centre < 0.08) or (y > 0.7 and off_centre < 0.95 - y):
        return 60, 150, 40, 255
    if 0.06 < y < 0.5 and off_centre < 0.42:
        return (40, 110, 170, 255) if y > 0.38 else (70, 160, 220, 255)
    return 0, 0, 0, 0


def icon(sizes=(16, 32, 48)):
    entries, images = b'', b''
    for size in sizes:
        image = struct.pack('<IiiHH24x', 40, size, 2 * size, 1, 32)
        image += bytes(v for y in range(size) for x in range(size) for v in pixel((x + .5) / size, (y + .5) / size))
        image += bytes((size + 31) // 32 * 4 * size)  # the mask, which the opacity overrules
        entries += struct.pack('<BB2xHHII', size, size, 1, 32, len(image), 6 + 16 * len(sizes) + len(images))
        images += image
    return struct.pack('<HHH', 0, 1, len(sizes)) + entries + images


def check(program):
    halves = re.findall(r'kMarker\w+\[\] = \{(\w+), (\w+)\}', (WINDOWS / 'sfx/SimpleArchive.cpp').read_text())
    marker = b''.join(struct.pack('<I', int(top, 16) | int(rest, 16)) for top, rest in zip(*halves))
    if marker in program:
        sys.exit('The runtime holds the marker of its archive.')
    for placeholder in re.findall(r'"(\[--.*?--\])"', (WINDOWS / 'zip/SfxRuntime.cpp').read_text()):
        if placeholder.encode('utf-16-le') not in program:
            sys.exit(f'The runtime lacks {placeholder}.')


def source(program):
    deflater = zlib.compressobj(9, wbits=-15)
    data = deflater.compress(program) + deflater.flush()
    lines = ('"\\x' + data[at:at + 64].hex(' ').replace(' ', '\\x') + '"\n' for at in range(0, len(data), 64))
    return (f'const unsigned int zvSfxRuntimeDeflatedSize = {len(data)};\n'
            f'const char zvSfxRuntimeDeflated[] =\n{"".join(lines)};\n')


if sys.argv[1] == 'icon':
    Path(sys.argv[2]).write_bytes(icon())
else:
    image = Path(sys.argv[2]).read_bytes()
    check(image)
    Path(sys.argv[3]).write_text(source(image))
