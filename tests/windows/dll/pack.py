#!/usr/bin/env python3
"""Runs pack.c on files that Linux has made, and reads what it wrote.

    pack.py WINE PROGRAM
"""
import gzip
import subprocess
import sys
import tempfile
from pathlib import Path

TEXTS = {'текст-文字-😀.txt': 'ein Text, größer', '/'.join(['long' * 20] * 4) + '/two.txt': '<&>'}

with tempfile.TemporaryDirectory() as name:
    folder = Path(name)
    for path, text in TEXTS.items():
        (folder / path).parent.mkdir(parents=True, exist_ok=True)
        (folder / path).write_text(text, encoding='utf-8')
    printed = subprocess.run([*sys.argv[1:], 'missing.txt', *TEXTS], cwd=folder, check=True, stdout=subprocess.PIPE,
                             text=True).stdout
    print(printed)
    for expected in 'WindowsErrorCode: 0x3', '100 %', '{"packed":true,"texts":2}', 'still loaded':
        assert expected in printed, expected
    assert gzip.decompress((folder / 'texts.xml.gz').read_bytes()) == (folder / 'texts.xml').read_bytes()
    rows = (folder / 'texts.csv').read_text(encoding='utf-8-sig').splitlines()
    assert rows == [f'{path},{len(text)}' for path, text in TEXTS.items()], rows
