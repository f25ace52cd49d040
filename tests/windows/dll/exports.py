#!/usr/bin/env python3
"""The DLL imports only what every Windows has, exports exactly the listed C functions, and tells installers the version
that is in its name.

    exports.py OBJDUMP DLL
"""
import re
import struct
import subprocess
import sys
from pathlib import Path

SYSTEM = {'kernel32.dll', 'advapi32.dll', 'ws2_32.dll', 'msvcrt.dll'}
RANDOM_ADDRESSES_AND_NX = 0x160
VERSION_SIGNATURE = bytes.fromhex('bd04effe 00000100')

objdump, dll = sys.argv[1:]
dump = subprocess.run([objdump, '-p', dll], check=True, capture_output=True, text=True).stdout
imported = {name.lower() for name in re.findall(r'DLL Name: (\S+)', dump)}
exported = set(re.findall(r'^\t\[ *\d+\](?: \+base\[ *\d+\] +\w+)? (\w+)$', dump.partition('[Ordinal/Name Pointer]')[2], re.M))
characteristics = int(re.search(r'DllCharacteristics\s+(\w+)', dump)[1], 16)

expected = set()
for line in (Path(__file__).parents[2] / 'api/c-functions.txt').read_text().splitlines():
    name, _, build = line.partition('\t')
    if build != 'linux':
        expected.add(name)

faults = [f'imports {name}' for name in imported - SYSTEM]
faults += [f'lacks {name}' for name in expected - exported]
faults += [f'exports {name}' for name in exported - expected]
if 'ZvDateTimeU_GetAsDosDateW' not in exported:
    faults.append('has no member that Windows alone has')
if characteristics & RANDOM_ADDRESSES_AND_NX != RANDOM_ADDRESSES_AND_NX:
    faults.append('runs at a fixed address or with executable data')
content = Path(dll).read_bytes()
minor, major, _, patch = struct.unpack_from('<4H', content, content.find(VERSION_SIGNATURE) + len(VERSION_SIGNATURE))
if not dll.endswith(f'-{major}_{minor}_{patch}.dll'):
    faults.append('tells installers another version than its name')
sys.exit('\n'.join(f'The DLL {fault}' for fault in sorted(faults)) or None)
