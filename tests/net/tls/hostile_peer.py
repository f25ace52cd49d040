"""A TLS peer that does everything right but for the changes it is told to make. It shares no code with the library.

    hostile_peer.py PORT KEY CERT OTHER_KEY OTHER_CERT

Each line of its input is one connection: "NUMBER server CHANGE…" accepts one on PORT, "NUMBER client port=N CHANGE…"
makes one. Straight after its Finished it sends "ping", and then prints "NUMBER: " and the alerts and data it received.

    omit:M  twice:M  late:M (behind the next)  flip:M (its last bit)  before:M:X  instead:M:X  glue:M:X (same record)
    name=value     a setting; see the uses of `self.setting`
    renegotiate    what follows is for a second handshake

M is a name of TYPES, "CCS" or "Ping"; X is one of these or of Peer.EXTRAS.
"""
import hashlib
import hmac
import os
import socket
import sys
import time

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec, padding, x25519
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM

TYPES = dict(HelloRequest=0, ClientHello=1, ServerHello=2, Ticket=4, Extensions=8, Certificate=11, ServerKey=12,
             CertRequest=13, Done=14, Verify=15, ClientKey=16, Finished=20, Status=22, KeyUpdate=24)
SUITES = dict(ecdhe=0xC02F, dhe=0x009E, rsa=0x002F, tls13=0x1301)
CCS, ALERT, HANDSHAKE, DATA = 20, 21, 22, 23
P256, X25519 = 23, 29
RETRY_RANDOM = hashlib.sha256(b"HelloRetryRequest").digest()


def num(value, size):
    return value.to_bytes(size, "big")


def vec(size, data):
    return num(len(data), size) + data


def take(data, size):
    """The vector at the start, and the rest."""
    end = size + int.from_bytes(data[:size], "big")
    return data[size:end], data[end:]


def extension(kind, data):
    return num(kind, 2) + vec(2, data)


def flipped(data, at=-1):
    changed = bytearray(data)
    changed[at] ^= 1
    return bytes(changed)


def mac256(key, data):
    return hmac.digest(key, data, "sha256")


def prf(secret, seed, size):
    out, a = b"", seed
    while len(out) < size:
        a = mac256(secret, a)
        out += mac256(secret, a + seed)
    return out[:size]


def expand(secret, label, context=b"", size=32):
    return mac256(secret, num(size, 2) + vec(1, b"tls13 " + label) + vec(1, context) + b"\1")[:size]


class Keys:
    sequence = -1

    def next(self):
        self.sequence += 1
        return num(self.sequence, 8)


class Gcm12(Keys):
    def __init__(self, key, salt):
        self.cipher, self.salt = AESGCM(key), salt

    def seal(self, kind, data, damage):
        n = self.next()
        return kind, n + self.cipher.encrypt(self.salt + n, data, n + bytes([kind, 3, 3]) + num(len(data), 2))

    def open(self, kind, data):
        header = self.next() + bytes([kind, 3, 3]) + num(len(data) - 24, 2)
        return kind, self.cipher.decrypt(self.salt + data[:8], data[8:], header)


class Cbc12(Keys):
    def __init__(self, key, mac_key):
        self.key, self.mac_key = algorithms.AES(key), mac_key

    def seal(self, kind, data, damage):
        mac = hmac.digest(self.mac_key, self.next() + bytes([kind, 3, 3]) + vec(2, data), "sha1")
        data += flipped(mac) if damage == "mac" else mac
        count = 32 - len(data) % 16
        pad = bytes([255 if damage == "padding-length" else count - 1]) * count
        iv = os.urandom(16)
        data += flipped(pad, 0) if damage == "padding" else pad
        return kind, iv + Cipher(self.key, modes.CBC(iv)).encryptor().update(data)

    def open(self, kind, data):
        plain = Cipher(self.key, modes.CBC(data[:16])).decryptor().update(data[16:])
        return kind, plain[:-plain[-1] - 21]


class Gcm13(Keys):
    def __init__(self, secret):
        self.secret = secret
        self.cipher, self.iv = AESGCM(expand(secret, b"key", size=16)), expand(secret, b"iv", size=12)

    def nonce(self):
        return bytes(a ^ b for a, b in zip(self.iv, bytes(4) + self.next()))

    def seal(self, kind, data, damage):
        inner = bytes(9) if damage == "no-type" else data + bytes([kind]) + bytes(99 if damage == "padded" else 0)
        return DATA, self.cipher.encrypt(self.nonce(), inner, b"\x17\3\3" + num(len(inner) + 16, 2))

    def open(self, kind, data):
        inner = self.cipher.decrypt(self.nonce(), data, b"\x17\3\3" + num(len(data), 2)).rstrip(b"\0")
        return inner[-1], inner[:-1]


class Ended(Exception):
    pass


class Declined(Exception):
    pass


class Peer:
    EXTRAS = dict(Data=(DATA, b"evil"), Empty=(DATA, b""), Warning=(ALERT, b"\1\x5a"), LongAlert=(ALERT, b"\1\x5a\0"),
                  CCS=(CCS, b"\1"), LongCCS=(CCS, b"\1\1"), Piece=(HANDSHAKE, b"\x14\0"), Unknown=(99, b"?"),
                  Huge=(HANDSHAKE, b"\x0b\xff\xff\xff"), Oversized=(DATA, bytes(16385)), Giant=(DATA, bytes(40000)),
                  KeyUpdate=(HANDSHAKE, b"\x18\0\0\1\0"), BadKeyUpdate=(HANDSHAKE, b"\x18\0\0\1\2"),
                  Ticket=(HANDSHAKE, b"\4" + vec(3, bytes(9) + vec(2, b"ticket") + vec(2, b""))),
                  Certificate=(HANDSHAKE, b"\x0b" + vec(3, vec(3, b""))))

    def __init__(self, connection, identities):
        self.connection, self.identities = connection, identities
        self.input = connection.makefile("rb")
        self.reading = self.writing = self.held = None
        self.seen, self.unread, self.joined, self.verify_data = [], b"", b"", []

    def setting(self, name, usual=None):
        return next((c.split("=")[1] for c in self.changes if c.startswith(name + "=")), usual)

    def number(self, name, usual):
        return int(self.setting(name, "%x" % usual), 16)

    def write(self, kind, data, damage=None):
        keys = self.writing
        if keys and damage != "clear" and (kind != CCS or not isinstance(keys, Gcm13) or damage == "sealed"):
            kind, data = keys.seal(kind, data, damage)
        record = bytes([kind, 3, 3]) + vec(2, flipped(data) if damage == "tag" else data)
        try:
            self.connection.sendall(record[:7])
            if damage == "pause":
                time.sleep(0.1)
            if damage == "cut":
                self.connection.shutdown(socket.SHUT_WR)
            self.connection.sendall(record[7:] + (record if damage == "replay" else b""))
        except OSError:
            pass  # the alert may still be there to read

    def flush(self):
        joined, self.joined = self.joined, b""
        if joined:
            self.write(HANDSHAKE, joined)

    def emit(self, kind, data, damage=None):
        if kind == HANDSHAKE and data[0] != TYPES["HelloRequest"]:
            self.transcript += data
        if kind == HANDSHAKE and self.setting("records") == "joined":
            self.joined += data
            return
        self.flush()
        one_byte = self.setting("records") == "bytes" and kind in (HANDSHAKE, DATA)
        for piece in [data[i:i + 1] for i in range(len(data))] if one_byte else [data]:
            self.write(kind, piece, damage)
        if kind == HANDSHAKE and data == self.EXTRAS["KeyUpdate"][1] and isinstance(self.writing, Gcm13):
            self.writing = Gcm13(expand(self.writing.secret, b"traffic upd"))

    def extras(self, how, name):
        for change in self.changes:
            if change.startswith(f"{how}:{name}:"):
                extra, _, count = change.split(":")[2].partition("*")
                yield from [self.EXTRAS.get(extra) or (HANDSHAKE, num(TYPES[extra], 1) + bytes(3))] * int(count or 1)

    def send(self, name, body):
        kind = dict(CCS=CCS, Ping=DATA).get(name, HANDSHAKE)
        if f"flip:{name}" in self.changes:
            body = flipped(body)
        data = num(TYPES[name], 1) + vec(3, body) if kind == HANDSHAKE else body
        if f"late:{name}" in self.changes:
            self.held = kind, data
            return
        others = list(self.extras("instead", name))
        for extra in [*self.extras("before", name), *others]:
            self.emit(*extra)
        keyed_by = self.transcript + data
        data += b"".join(extra for _, extra in self.extras("glue", name))
        for _ in range(0 if others or f"omit:{name}" in self.changes else 2 if f"twice:{name}" in self.changes else 1):
            self.emit(kind, data, self.setting(name))
        if name in ("ServerHello", "Finished") and self.exchange == "tls13":
            self.transcript = keyed_by  # the alert comes under these keys, whatever followed
        if self.held:
            self.emit(*self.held)
            self.held = None

    def write_with(self, keys):
        self.flush()
        self.writing = keys

    def read_record(self):
        self.flush()
        header = self.input.read(5)
        if len(header) < 5:
            raise Ended
        kind, data = header[0], self.input.read(int.from_bytes(header[3:], "big"))
        if self.reading and (kind == DATA or not isinstance(self.reading, Gcm13)):
            kind, data = self.reading.open(kind, data)
        if kind == CCS and self.next_reading:
            self.reading = self.next_reading
        elif kind == HANDSHAKE:
            self.unread += data
        elif kind == DATA:
            self.seen.append(data.decode())
        elif kind == ALERT and data[1] != 0:
            self.seen.append(("warning %d" if data[0] == 1 else "%d") % data[1])
            if data[1] == 100:
                raise Declined

    def receive(self):
        while len(self.unread) < 4 + int.from_bytes(self.unread[1:4], "big"):
            self.read_record()
        body, rest = take(self.unread[1:], 3)
        self.kind = self.unread[0]
        self.transcript += self.unread[:4] + body
        self.unread = rest
        return body

    def digest(self):
        return hashlib.sha256(self.transcript).digest()

    def run(self, handshake, words):
        try:
            for count, changes in enumerate(" ".join(words).split("renegotiate")):
                self.changes, self.transcript, self.next_reading = changes.split(), b"", None
                self.key, self.cert = self.identities[self.setting("identity") == "other"]
                self.exchange = self.setting("exchange", "ecdhe")
                is_last = count == words.count("renegotiate")
                try:
                    handshake(self, lambda: is_last and self.send("Ping", b"ping"))
                except Declined:
                    self.send("Ping", b"ping")
            while True:
                self.read_record()
        except (Ended, ConnectionError):
            pass
        return ", ".join(self.seen) or "nothing"

    # ---- Both roles ----
    def share(self, group):
        """Our public value, and a function from theirs to the secret."""
        if group == X25519:
            key = x25519.X25519PrivateKey.generate()
            public = key.public_key().public_bytes(serialization.Encoding.Raw, serialization.PublicFormat.Raw)
            agree = lambda theirs: key.exchange(x25519.X25519PublicKey.from_public_bytes(theirs))
        else:
            key = ec.generate_private_key(ec.SECP256R1())
            public = key.public_key().public_bytes(serialization.Encoding.X962,
                                                   serialization.PublicFormat.UncompressedPoint)
            agree = lambda theirs: key.exchange(ec.ECDH(),
                                                ec.EllipticCurvePublicKey.from_encoded_point(ec.SECP256R1(), theirs))
        wrong = dict(off=flipped(public), zero=bytes(len(public)), infinity=b"\0", short=public[:-1])
        return wrong.get(self.setting("point"), public), agree

    def dh_share(self, p, g):
        x = int.from_bytes(os.urandom(32), "big")
        y = {"0": 0, "1": 1, "p-1": p - 1, "p": p}.get(self.setting("y"), pow(g, x, p))
        size = (p.bit_length() + 7) // 8
        return num(y, size), lambda theirs: num(pow(int.from_bytes(theirs, "big"), x, p), size).lstrip(b"\0")

    def renegotiation_info(self, count):
        how = self.setting("info")
        data = dict(wrong=bytes(12 * count), empty=b"").get(how, b"".join(self.verify_data[:count]))
        return b"" if how == "none" else extension(0xFF01, vec(1, data))

    def make_keys(self, pre_master, client_random, server_random):
        self.master = prf(pre_master, b"master secret" + client_random + server_random, 48)
        k = prf(self.master, b"key expansion" + server_random + client_random, 72)
        if self.exchange == "rsa":
            return Cbc12(k[40:56], k[:20]), Cbc12(k[56:72], k[20:40])
        return Gcm12(k[:16], k[32:36]), Gcm12(k[16:32], k[36:40])

    def finish(self, label, keys):
        self.send("CCS", b"\1")
        if "omit:CCS" not in self.changes:
            self.write_with(keys)
        verify_data = prf(self.master, label + self.digest(), 12)
        self.send("Finished", verify_data)
        return verify_data

    # ---- As a server ----
    def read_client_hello(self):
        hello = self.receive()
        self.client_random = hello[2:34]
        self.session, rest = take(hello[34:], 1)
        rest = take(take(take(rest, 2)[1], 1)[1], 2)[0]
        extensions = {}
        while rest:
            kind = int.from_bytes(rest[:2], "big")
            extensions[kind], rest = take(rest[2:], 2)
        return extensions

    def send_server_hello(self, random, session, extensions, suite):
        extensions += bytes.fromhex(self.setting("extension", ""))
        self.send("ServerHello", num(self.number("version", 0x0303), 2) + random + vec(1, session) + num(suite, 2) +
                  num(self.number("compression", 0), 1) + vec(2, extensions))

    def signature(self, data, usual):
        scheme = self.number("scheme", usual)
        algorithm = {0x0101: hashes.MD5(), 0x0201: hashes.SHA1()}.get(scheme, hashes.SHA256())
        pad = padding.PSS(padding.MGF1(algorithm), 32) if scheme >> 8 == 8 else padding.PKCS1v15()
        key = self.identities[1][0] if self.setting("signer") == "other" else self.key
        return num(scheme, 2) + vec(2, key.sign(data, pad, algorithm))

    def serve(self, ping):
        if self.verify_data:
            self.send("HelloRequest", b"")
        extensions = self.read_client_hello()
        if self.exchange == "tls13":
            return self.serve13(extensions, ping)
        marker = self.setting("marker")
        random = os.urandom(24) + (b"DOWNGRD" + num(int(marker), 1) if marker else os.urandom(8))
        self.send_server_hello(random, b"", self.renegotiation_info(2), self.number("suite", SUITES[self.exchange]))
        self.send("Certificate", vec(3, vec(3, self.cert)))
        if self.exchange == "dhe":
            p = self.key.private_numbers().p >> 1024 - int(self.setting("bits", 1024)) | 1
            public, agree = self.dh_share(p, 2)
            params = vec(2, num(p, len(public))) + vec(2, b"\2") + vec(2, public)
        elif self.exchange == "ecdhe":
            group = self.number("group", P256)
            public, agree = self.share(group)
            params = b"\3" + num(group, 2) + vec(1, public)
        else:
            params, agree = None, lambda block: self.key.decrypt(block, padding.PKCS1v15())
        if params:
            self.send("ServerKey", params + self.signature(self.client_random + random + params, 0x0401))
        self.send("Done", b"")
        secret = agree(take(self.receive(), 1 if self.exchange == "ecdhe" else 2)[0])
        self.next_reading, keys = self.make_keys(secret, self.client_random, random)
        self.verify_data = [self.receive(), self.finish(b"server finished", keys)]
        ping()

    def serve13(self, extensions, ping):
        versions = extension(43, num(self.number("selected", 0x0304), 2))
        for group in filter(None, self.setting("retry", "").split(",")):
            self.transcript = b"\xfe" + vec(3, self.digest())
            self.send_server_hello(RETRY_RANDOM, self.session, versions + extension(51, bytes.fromhex(group)), 0x1301)
            extensions = self.read_client_hello()
        group = int.from_bytes(extensions[51][2:4], "big")
        public, agree = self.share(group)
        share = extension(51, num(self.number("group", group), 2) + vec(2, public))
        self.send_server_hello(os.urandom(32), b"other" if self.setting("session") else self.session,
                               versions + (b"" if self.setting("point") == "none" else share),
                               self.number("suite", 0x1301))
        self.send("CCS", b"\1")

        def extract(before, data):
            return mac256(expand(before, b"derived", hashlib.sha256().digest()), data)

        secret = extract(mac256(bytes(32), bytes(32)), agree(take(extensions[51][4:], 2)[0]))
        self.reading = Gcm13(expand(secret, b"c hs traffic", self.digest()))
        self.write_with(Gcm13(expand(secret, b"s hs traffic", self.digest())))
        self.send("Extensions", vec(2, bytes.fromhex(self.setting("encrypted", ""))))
        self.send("Certificate", b"\0" + vec(3, b"" if self.setting("chain") else vec(3, self.cert) + vec(2, b"")))
        self.send("Verify", self.signature(b" " * 64 + b"TLS 1.3, server CertificateVerify\0" + self.digest(), 0x0804))
        self.send("Finished", mac256(expand(self.writing.secret, b"finished"), self.digest()))
        secret, digest = extract(secret, bytes(32)), self.digest()
        if "omit:Finished" not in self.changes:
            self.write_with(Gcm13(expand(secret, b"s ap traffic", digest)))
        ping()
        self.receive()
        self.reading = Gcm13(expand(secret, b"c ap traffic", digest))

    # ---- As a client ----
    def rsa_block(self, pre_master):
        key = self.key.public_key().public_numbers()
        size = self.key.key_size // 8
        good = b"\0\2" + b"\x55" * (size - 51) + b"\0" + pre_master
        block = dict(first=b"\x41" + good[1:], type=b"\0\1" + good[2:], unended=good[:-49] + b"\x55" * 49,
                     early=good[:5] + b"\0" + good[6:], long=good[:-60] + b"\0" + good[-59:],
                     short=good[:-49] + b"\x55" * 46 + b"\0\3\3", version=good[:-48] + b"\2\2" + good[-46:],
                     zero=bytes(size)).get(self.setting("block"), good)
        return num(pow(int.from_bytes(block, "big"), key.e, key.n), size)

    def connect(self, ping):
        random = os.urandom(32)
        extensions = extension(10, vec(2, num(self.number("group", P256), 2))) + extension(13, vec(2, b"\4\1"))
        self.send("ClientHello", num(self.number("version", 0x0303), 2) + random + vec(1, b"") +
                  vec(2, num(self.number("suite", SUITES[self.exchange]), 2)) +
                  vec(1, num(self.number("compression", 0), 1)) + vec(2, extensions + self.renegotiation_info(1)))
        messages = {}
        while TYPES["Done"] not in messages:
            body = self.receive()
            messages[self.kind] = body
        params = messages.get(TYPES["ServerKey"])
        if self.exchange == "dhe":
            p, rest = take(params, 2)
            g, rest = take(rest, 2)
            public, agree = self.dh_share(int.from_bytes(p, "big"), int.from_bytes(g, "big"))
            secret, body = agree(take(rest, 2)[0]), vec(2, public)
        elif self.exchange == "ecdhe":
            public, agree = self.share(P256)
            secret, body = agree(take(params[3:], 1)[0]), vec(1, public)
        else:
            secret = (b"\2\2" if self.setting("block") == "version" else b"\3\3") + os.urandom(46)
            body = vec(2, self.rsa_block(secret))
        if TYPES["CertRequest"] in messages:
            self.send("Certificate", vec(3, vec(3, self.cert)))
        self.send("ClientKey", body)
        if TYPES["CertRequest"] in messages:
            self.send("Verify", self.signature(self.transcript, 0x0401))
        keys, self.next_reading = self.make_keys(secret, random, messages[TYPES["ServerHello"]][2:34])
        ours = self.finish(b"client finished", keys)
        ping()
        self.verify_data = [ours, self.receive()]


def identity(key_file, cert_file):
    with open(key_file, "rb") as key, open(cert_file, "rb") as cert:
        return (serialization.load_pem_private_key(key.read(), None),
                x509.load_pem_x509_certificate(cert.read()).public_bytes(serialization.Encoding.DER))


def main():
    identities = [identity(*sys.argv[2:4]), identity(*sys.argv[4:6])]
    listener = socket.create_server(("127.0.0.1", int(sys.argv[1])))
    print("ready", flush=True)
    for line in sys.stdin:
        number, role, *words = line.split()
        is_server = role == "server"
        connection = listener.accept()[0] if is_server else socket.create_connection(("127.0.0.1", int(words[0][5:])))
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        peer = Peer(connection, identities)
        with connection, peer.input:
            seen = peer.run(Peer.serve if is_server else Peer.connect, words)
        print(f"{number}: {seen} (end of {number})", flush=True)


main()
