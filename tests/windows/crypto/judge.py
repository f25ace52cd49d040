#!/usr/bin/env python3
"""Has keys that Windows or a card holds sign, and the programs of others judge what came of it.

    judge.py WINE PROGRAM
"""
import os
import socket
import subprocess
import sys
import tempfile
from pathlib import Path

DATA = Path(__file__).resolve().parents[2] / 'data/windows'
JUDGES = {
    'p7s': f'openssl cms -verify -binary -inform DER -content content -CAfile {DATA}/root.pem -in',
    'xml': f'xmlsec1 --verify --trusted-pem {DATA}/root.pem',
    'pdf': 'pdfsig -nocert',
}


def judge(file):
    done = subprocess.run([*JUDGES[file.suffix[1:]].split(), file.name], cwd=file.parent, text=True,
                          stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    accepted = done.returncode == 0 and (file.suffix != '.pdf' or 'Signature is Valid' in done.stdout)
    print(file.name, 'accepted' if accepted else done.stdout)
    return accepted


with tempfile.TemporaryDirectory() as name:
    folder = Path(name)
    (folder / 'content').write_text('content')
    with socket.create_server(('127.0.0.1', 0)) as probe:
        port = probe.getsockname()[1]
    server = subprocess.Popen(
        ['openssl', 's_server', '-accept', f'127.0.0.1:{port}', '-cert', DATA / 'rsa.pem', '-key', DATA / 'rsa.key', '-rev',
         '-Verify', '1', '-verify_return_error', '-CAfile', DATA / 'root.pem', '-cipher', 'ALL:@SECLEVEL=0'],
        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
    try:
        while 'ACCEPT' not in server.stdout.readline():
            assert server.poll() is None
        subprocess.run([*sys.argv[1:], '--gtest_brief=1', '--gtest_filter=JudgedKeysPeer.*'], cwd=folder, check=True,
                       env={**os.environ, 'TLS_PORT': str(port)})
    finally:
        server.terminate()
        server.wait()
    files = sorted(file for file in folder.iterdir() if file.suffix)
    verdicts = [judge(file) for file in files]
    assert len(files) == 20 and all(verdicts)
