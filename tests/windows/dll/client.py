#!/usr/bin/env python3
"""Starts real servers on Linux, and has client.c talk to them through the DLL.

    client.py WINE PROGRAM
"""
import contextlib
import grp
import http.server
import os
import pwd
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time
import unittest
from pathlib import Path

CLIENT = sys.argv[1:]
PATIENT = 120
# Servers that root starts go on as nobody, who must reach all that they use.
UID, GID = (65534, 65534) if os.getuid() == 0 else (os.getuid(), os.getgid())
ACCOUNT = dict(user=UID, group=GID, extra_groups=[]) if os.getuid() == 0 else {}
TOP = tempfile.TemporaryDirectory()
UNPACKED = Path(TOP.name, 'unpacked')


def setUpModule():
    os.chmod(TOP.name, 0o755)
    built = Path(__file__).resolve().parents[3] / 'build/unpacked'
    if subprocess.run(['cp', '-al', built, UNPACKED], stderr=subprocess.DEVNULL).returncode != 0:
        shutil.copytree(built, UNPACKED, symlinks=True, dirs_exist_ok=True)
    libraries = [*UNPACKED.glob('usr/lib/*-linux-*'), *UNPACKED.glob('usr/lib/*-linux-*/samba'), UNPACKED / 'usr/lib']
    os.environ['LD_LIBRARY_PATH'] = ':'.join(map(str, libraries))
    os.environ['PATH'] += f':{UNPACKED}/usr/bin'  # Wine has NTLM only where it finds ntlm_auth


def tearDownModule():
    TOP.cleanup()


class Servers(unittest.TestCase):
    def setUp(self):
        self.dir = Path(tempfile.mkdtemp(dir=TOP.name))
        with socket.create_server(('127.0.0.1', 0)) as probe:
            self.port = probe.getsockname()[1]
        for name in 'server', 'stranger':
            self.shell('openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost '
                       f'-addext subjectAltName=DNS:localhost -keyout {name}.key -out {name}.pem')

    def shell(self, command):
        subprocess.run(command, shell=True, cwd=self.dir, check=True, capture_output=True)

    def start(self, command, **files):
        for name, text in files.items():
            (self.dir / name).write_text(text)
        self.shell(f'chown -R {UID}:{GID} .')
        server = subprocess.Popen(command, shell=True, cwd=self.dir, start_new_session=True, **ACCOUNT)
        self.addCleanup(server.wait)
        self.addCleanup(os.killpg, server.pid, signal.SIGTERM)
        deadline = time.monotonic() + PATIENT
        while server.poll() is None and time.monotonic() < deadline:
            with contextlib.suppress(OSError), socket.create_connection(('127.0.0.1', self.port)):
                return
            time.sleep(0.02)
        self.fail(f'{command} does not listen')

    def client(self, *arguments, fails=False):
        done = subprocess.run([*CLIENT, *map(str, arguments)], cwd=self.dir, stdout=subprocess.PIPE, text=True,
                              errors='replace', timeout=PATIENT)
        self.assertEqual(done.returncode, int(fails), done.stdout)
        return done.stdout

    def test_https(self):
        temporary = ''.join(f'{kind}_temp_path .;' for kind in ('client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'))
        page = 'a line\n' * 100000
        self.start(f'exec {UNPACKED}/usr/sbin/nginx -p {self.dir} -e stderr -c conf', page=page, conf=f'''
            daemon off; master_process off; pid pid; error_log stderr crit; events {{}}
            http {{ access_log off; {temporary}
                    server {{ listen 127.0.0.1:{self.port} ssl; root .;
                              ssl_certificate server.pem; ssl_certificate_key server.key; }} }}''')
        url = f'https://localhost:{self.port}/page'
        self.assertTrue(self.client('http', url, 'server.pem', '', '') == page)
        self.client('http', url, 'stranger.pem', '', '', fails=True)

    def there_and_back(self, *arguments):
        content = os.urandom(1 << 20)
        (self.dir / 'here').write_bytes(content)
        names = ['a.txt', 'A.txt', 'a?.txt', 'a*.txt', 'B::L', 'con', 'd/f', 'D/f']  # Windows can't have all of them
        for name in names:
            (self.dir / 'tree' / name).parent.mkdir(parents=True, exist_ok=True)
            (self.dir / 'tree' / name).write_text(name)
        self.client(*arguments)
        self.assertTrue((self.dir / 'there').read_bytes() == content == (self.dir / 'back').read_bytes())
        copies = [file.read_text() for file in (self.dir / 'copy').rglob('*') if file.is_file()]
        self.assertCountEqual(copies, names)

    def test_ftp(self):
        self.start(f'exec {UNPACKED}/usr/sbin/vsftpd conf', conf='\n'.join(f'''
            listen=YES listen_address=127.0.0.1 listen_port={self.port} run_as_launching_user=YES ftp_username=nobody
            seccomp_sandbox=NO isolate=NO isolate_network=NO anonymous_enable=YES anon_root={self.dir} anon_umask=022
            write_enable=YES anon_upload_enable=YES ssl_enable=YES allow_anon_ssl=YES ssl_ciphers=HIGH
            strict_ssl_read_eof=YES rsa_cert_file=server.pem rsa_private_key_file=server.key'''.split()))
        self.there_and_back('ftp', self.port, 'server.pem')

    def test_sftp(self):
        self.shell('openssl genpkey -algorithm rsa -out host.key')
        self.start('LD_PRELOAD=libnss_wrapper.so NSS_WRAPPER_PASSWD=$PWD/passwd NSS_WRAPPER_GROUP=$PWD/group '
                   f'exec {UNPACKED}/usr/sbin/sshd -D -e -f {self.dir}/conf',
                   passwd=f'bob:$1$s$g6MVG540q1A9FJTwmPkOH0:{UID}:{GID}::{self.dir}:/bin/sh\n',  # "secret"
                   group=f'testers:x:{GID}:\n', conf=f'''
                       ListenAddress 127.0.0.1:{self.port}
                       HostKey {self.dir}/host.key
                       PidFile none
                       LogLevel QUIET
                       Subsystem sftp internal-sftp''')
        self.there_and_back('sftp', self.port)

    def test_smtp(self):
        self.start(f'exec /usr/bin/python3 -m aiosmtpd -n -l 127.0.0.1:{self.port} --tlscert server.pem '
                   '--tlskey server.key -c aiosmtpd.handlers.Mailbox mail')
        self.client('smtp', self.port, 'server.pem')
        [mail] = self.dir.glob('mail/new/*')
        self.assertRegex(mail.read_text(), r'(?s)^Subject: hello\n.*X-RcptTo: b@x.test\n\n\.a line\n$')

    def test_imap(self):
        # Its programs know where they would be installed.
        overlay = f"unshare -rm sh -c 'mount -t overlay overlay -o lowerdir={UNPACKED}/usr:/usr /usr"
        if subprocess.run(overlay + "'", shell=True, cwd='/', **ACCOUNT).returncode != 0:
            self.skipTest('This machine allows no overlay in a user namespace.')
        user, group = pwd.getpwuid(UID).pw_name, grp.getgrgid(GID).gr_name
        self.start(f"exec {overlay} && exec unshare --map-user={UID} --map-group={GID} /usr/sbin/dovecot -F -c conf'",
                   passwd=f'bob:{{PLAIN}}secret:{UID}:{GID}::{self.dir}\n', conf=f'''
            protocols = imap
            listen = 127.0.0.1
            base_dir = {self.dir}/run
            state_dir = {self.dir}/state
            log_path = /dev/null
            default_login_user = {user}
            default_internal_user = {user}
            default_internal_group = {group}
            first_valid_uid = 1
            mail_location = maildir:{self.dir}/mail
            ssl_cert = <{self.dir}/server.pem
            ssl_key = <{self.dir}/server.key
            passdb {{
              driver = passwd-file
              args = {self.dir}/passwd
            }}
            userdb {{
              driver = passwd-file
              args = {self.dir}/passwd
            }}
            service anvil {{
              chroot =
            }}
            service imap-login {{
              chroot =
              inet_listener imap {{
                port = 0
              }}
              inet_listener imaps {{
                port = {self.port}
              }}
            }}
            ''')
        self.client('imap', self.port, 'server.pem')
        self.assertEqual(len([*self.dir.glob('mail/cur/*'), *self.dir.glob('mail/new/*')]), 1)

    def test_ntlm_by_the_system(self):
        class Handler(http.server.BaseHTTPRequestHandler):
            protocol_version = 'HTTP/1.1'

            def handle(self):
                with NtlmJudge() as self.judge:
                    super().handle()

            def do_GET(self):
                token = self.headers.get('Authorization', '').partition(' ')[2]
                verdict, text = self.judge.take(token) if token else ('', '')
                body = text.encode() if verdict == 'AF' else b''
                self.send_response_only(200 if body else 401)
                self.send_header('WWW-Authenticate', f'Negotiate {text}' if verdict == 'TT' else 'Negotiate')
                self.send_header('Content-Length', len(body))
                self.end_headers()
                self.wfile.write(body)

        with http.server.ThreadingHTTPServer(('127.0.0.1', 0), Handler) as server:
            threading.Thread(target=server.serve_forever, daemon=True).start()
            url = f'http://127.0.0.1:{server.server_port}/'
            self.assertEqual(self.client('http', url, 'server.pem', 'bob', 'secret'), 'DOM\\bob')
            self.assertIn('SSPI finished.', self.client('http', url, 'server.pem', 'bob', 'wrong', fails=True))
            server.shutdown()


class NtlmJudge(subprocess.Popen):
    """Judges one login. Its verdicts are "TT" with a challenge, "AF" with the user, and "NA"."""

    def __init__(self):
        super().__init__('ntlm_auth --configfile=/dev/null --helper-protocol=squid-2.5-ntlmssp --username=bob '
                         '--domain=DOM --password=secret'.split(), stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.request = 'YR'

    def take(self, token):
        print(self.request, token, file=self.stdin, flush=True)
        self.request = 'KK'
        return self.stdout.readline().strip().partition(' ')[::2]


unittest.main(argv=sys.argv[:1])
