#!/usr/bin/env python3
"""What input from strangers costs: hostile inputs in two sizes each, read through the exported library.

    tools/build release zelvane && bench/strangers.py [PART OF A NAME ...]

Time (the processor's) and memory should grow no faster than the input. A "!" marks what grows faster, takes more than a
second, or takes more than 50 times its bytes and more than the few megabytes that src/core/base/InputLimits.h allows to
any input. The exit code is 1 then. Honest inputs stand at the end; to compare them with those of another build:

    LIBRARY=/path/to/libzelvane.so bench/strangers.py honest
"""
import base64
import ctypes
import gc
import hashlib
import os
import resource
import signal
import socket
import struct
import sys
import zlib

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
lib = ctypes.CDLL(os.environ.get("LIBRARY", ROOT + "/build/release/src/api/libzelvane.so"))
libc = ctypes.CDLL(None)


# ---- The exported classes, through their C functions ----

def pointer(function, *args):
    function = getattr(lib, function)
    function.restype = ctypes.c_void_p
    return ctypes.c_void_p(function(*args))


class Text:
    def __init__(self, text):
        self.size = len(text)
        self.utf16 = text.encode("utf-16-le") + b"\0\0"

    def __len__(self):
        return self.size


class Bytes:
    def __init__(self, content=b""):
        self.size = len(content)
        self.handle = pointer("ZvByteData_CreateA")
        lib.ZvByteData_append2(self.handle, content, len(content))

    def __len__(self):
        return self.size


class String:
    def __init__(self):
        self.handle = pointer("ZvString_CreateA")

    def __len__(self):
        return lib.ZvString_getSizeUtf8(self.handle)


class Object:
    def __init__(self, name, handle=None):
        self.name, self.handle = name, handle or pointer(name + "_CreateW")

    def __del__(self):
        if self.handle:
            getattr(lib, self.name + "_DisposeW")(self.handle)

    def call(self, member, *args, gives=None):
        """A number, or an object of the class that it gives."""
        plain = [self.handle]
        for arg in args:
            arg = Text(arg) if isinstance(arg, str) else arg
            plain.append(arg.utf16 if isinstance(arg, Text) else getattr(arg, "handle", arg))
        name = f"{self.name}_{member}W"
        return Object(gives, pointer(name, *plain)) if gives else getattr(lib, name)(*plain)

    def get(self, member, *args):
        """The length of a text that a member gives."""
        out = String()
        self.call(member, *args, out)
        return len(out)


# ---- Cases: a name, two sizes, what makes an input of a size, and what reads it ----

CASES = []


def case(name, sizes, make, read, free_megabytes=8):
    CASES.append((name, sizes, make, read, free_megabytes))


def repeated(start, middle="", end=""):
    """Makes texts with so many of the middle piece, or of the only one."""
    if not middle:
        start, middle = "", start
    return lambda n: Text(start + middle * n + end)


def loading(name, member, *after, also=()):
    """Loads with one member, and gets the texts of others."""
    def read(content):
        reader = Object(name)
        return [reader.call(member, content, *after)] + [reader.get(getter) for getter in also]
    return read


# ---- Mail ----

HEADER = "From: a@b.test\r\nMIME-Version: 1.0\r\n"
MIXED = HEADER + "Content-Type: multipart/mixed; boundary=b\r\n\r\n"
read_mail = loading("ZvEmailU", "SetFromMimeText")
rewrite_mail = loading("ZvEmailU", "SetFromMimeText", also=["GetMime"])


def reply(mime):
    email = Object("ZvEmailU")
    email.call("SetFromMimeText", mime)
    return email.call("CreateReply", gives="ZvEmailU").get("GetMime")


case("mail: parts of 11 bytes", (100000, 200000), repeated(MIXED, "--b\r\n\r\na\r\n"), read_mail)
case("mail: attachments", (20000, 40000), repeated(MIXED, "--b\r\nContent-Disposition: attachment\r\n\r\na\r\n"), read_mail)
case("mail: recipients", (100000, 200000), repeated(HEADER + "To: ", "a@b,", "\r\n\r\nx"), read_mail)
case("mail: recipients, written again", (100000, 200000), repeated(HEADER + "To: ", '"a"<a@b>,', "\r\n\r\nx"), rewrite_mail)
case("mail: header fields", (100000, 200000), repeated(HEADER, "a:b\r\n", "\r\nx"), read_mail)
case("mail: encoded words", (40000, 80000), repeated(HEADER + "Subject: a", " =?utf-8?Q?a?=", "\r\n\r\nx"), rewrite_mail)
case("mail: reply to a long domain", (100000, 200000), repeated("From: a@", "\xe4", ".test\r\nMIME-Version: 1.0\r\n\r\nx"), reply)


# ---- ASN.1: signers, certificates and keys ----

def der(tag, *parts):
    content = b"".join(parts)
    size = len(content)
    length = size.to_bytes((size.bit_length() + 7) // 8, "big")
    return bytes([tag, size] if size < 128 else [tag, 0x80 | len(length)]) + (length if size > 127 else b"") + content


def sequence(*parts):
    return der(0x30, *parts)


def integer(number):
    return der(2, number.to_bytes(number.bit_length() // 8 + 1, "big"))


def oid(dotted):
    first, second, *rest = map(int, dotted.split("."))
    out = bytes([first * 40 + second])
    for number in rest:
        piece = bytes([number & 127])
        while number > 127:
            number >>= 7
            piece = bytes([128 | number & 127]) + piece
        out += piece
    return der(6, out)


RSA, SHA256, DATA = "1.2.840.113549.1.1.1", "2.16.840.1.101.3.4.2.1", "1.2.840.113549.1.7.1"
NAME = sequence(der(0x31, sequence(oid("2.5.4.3"), der(12, b"a"))))


def rsa_key(bits, exponent):
    return sequence(sequence(oid(RSA), der(5)), der(3, b"\0", sequence(integer((1 << bits) - 1), integer(exponent))))


def dsa_key(p, q, g, y):
    return sequence(sequence(oid("1.2.840.10040.4.1"), sequence(integer(p), integer(q), integer(g))), der(3, b"\0", integer(y)))


def certificate(key, serial):
    algorithm = sequence(oid("1.2.840.113549.1.1.11"), der(5))
    dates = sequence(der(23, b"200101000000Z"), der(23, b"400101000000Z"))
    return sequence(sequence(der(0xA0, integer(2)), integer(serial), algorithm, NAME, dates, NAME, key), algorithm, der(3, b"\0" * 257))


def signed_mail(keys, signers, signature, algorithm=RSA):
    """A message whose signers take turns with the keys. Only the signatures are wrong."""
    content = b"Content-Type: text/plain\r\n\r\nhello"
    attributes = der(0xA0, sequence(oid("1.2.840.113549.1.9.3"), der(0x31, oid(DATA))),
                     sequence(oid("1.2.840.113549.1.9.4"), der(0x31, der(4, hashlib.sha256(content).digest()))))
    infos = [sequence(integer(1), sequence(NAME, integer(i % len(keys) + 1)), sequence(oid(SHA256), der(5)), attributes,
                      sequence(oid(algorithm), der(5)), der(4, signature)) for i in range(signers)]
    certs = [certificate(key, i + 1) for i, key in enumerate(keys)]
    cms = sequence(oid("1.2.840.113549.1.7.2"), der(0xA0, sequence(
        integer(1), der(0x31, sequence(oid(SHA256), der(5))), sequence(oid(DATA), der(0xA0, der(4, content))),
        der(0xA0, *certs), der(0x31, *infos))))
    return Text(HEADER + "Content-Type: application/pkcs7-mime; smime-type=signed-data\r\nContent-Transfer-Encoding: base64"
                "\r\n\r\n" + base64.encodebytes(cms).decode())


for bits, exponent in ((2048, 65537), (8192, 65537), (8192, (1 << 8192) - 3)):
    case(f"mail: signers of {bits} bits, exponent of {exponent.bit_length()}", (200, 400),
         lambda n, bits=bits, e=exponent: signed_mail([rsa_key(bits, e)], n, b"a" * (bits // 8)), read_mail)
case("mail: signers with a certificate each", (1000, 2000), lambda n: signed_mail([rsa_key(1024, 3)] * n, n, b"a" * 128), read_mail)
case("mail: a DSA key with a long y", (400000, 800000), lambda n: signed_mail(
    [dsa_key((1 << 2047) + 9, (1 << 255) + 1, (8 << n) - 3, (8 << n) - 5)], 1,
    sequence(integer(5 << 240), integer(7 << 240)), "2.16.840.1.101.3.4.3.2"), read_mail)
case("ASN.1: many strings", (100000, 200000), lambda n: Bytes(sequence(b"\x0c\x01a" * n)), loading("ZvAsnU", "LoadBinary", also=["AsnToXml"]))


# ---- Keys whose files name their own cost. The sizes are numbers of keys ----

def shrouded(rounds, hmac="1.2.840.113549.2.9"):
    derivation = sequence(oid("1.2.840.113549.1.5.12"), sequence(der(4, b"saltsalt"), integer(rounds), sequence(oid(hmac), der(5))))
    cipher = sequence(oid("2.16.840.1.101.3.4.1.42"), der(4, b"i" * 16))
    return sequence(sequence(oid("1.2.840.113549.1.5.13"), sequence(derivation, cipher)), der(4, b"x" * 64))


def pfx(key, count, mac_rounds=0):
    bags = sequence(*[sequence(oid("1.2.840.113549.1.12.10.1.2"), der(0xA0, key))] * count)
    safe = sequence(sequence(oid(DATA), der(0xA0, der(4, bags))))
    mac = sequence(sequence(sequence(oid(SHA256), der(5)), der(4, b"x" * 32)), der(4, b"saltsalt"), integer(mac_rounds))
    return Bytes(sequence(integer(3), sequence(oid(DATA), der(0xA0, der(4, safe))), mac if mac_rounds else b""))


def openssh_key(rounds):
    def string(content):
        return struct.pack(">I", len(content)) + content
    blob = (b"openssh-key-v1\0" + string(b"aes256-ctr") + string(b"bcrypt") + string(string(b"s" * 16) + struct.pack(">I", rounds))
            + struct.pack(">I", 1) + string(string(b"ssh-ed25519") + string(b"k" * 32)) + string(b"x" * 160))
    return Text("-----BEGIN OPENSSH PRIVATE KEY-----\n" + base64.encodebytes(blob).decode() + "-----END OPENSSH PRIVATE KEY-----\n")


def putty_key(kilobytes, passes):
    return Text("PuTTY-User-Key-File-3: ssh-ed25519\nEncryption: aes256-cbc\nComment: a\nPublic-Lines: 1\n"
                + base64.b64encode(b"\0\0\0\x0bssh-ed25519\0\0\0 " + b"k" * 32).decode()
                + f"\nKey-Derivation: Argon2id\nArgon2-Memory: {kilobytes}\nArgon2-Passes: {passes}\nArgon2-Parallelism: 1\n"
                "Argon2-Salt: 00112233445566778899aabbccddeeff\nPrivate-Lines: 1\n" + base64.b64encode(b"x" * 48).decode()
                + "\nPrivate-MAC: " + "0" * 64 + "\n")


def ssh_key(member):
    def read(text):
        key = Object("ZvSshKeyU")
        key.call("putPassword", "password")
        return key.call(member, text)
    return read


read_pfx = loading("ZvPfxU", "LoadPfxBytes", "password")
case("PFX: 100 million rounds", (1, 10), lambda n: pfx(shrouded(100000000), n), read_pfx)
case("PFX: 2 million rounds", (10, 100), lambda n: pfx(shrouded(2000000), n), read_pfx)
case("PFX: a MAC of 100 million rounds", (1, 10), lambda n: pfx(shrouded(1), n, 100000000), read_pfx)
case("PKCS #8: 100 million rounds", (1, 1), lambda n: Bytes(shrouded(100000000)), loading("ZvPrivateKeyU", "LoadPkcs8Encrypted", "password"))
case("PEM: keys of 2 million rounds", (10, 100), lambda n: Text(
    ("-----BEGIN ENCRYPTED PRIVATE KEY-----\n" + base64.encodebytes(shrouded(2000000)).decode() + "-----END ENCRYPTED PRIVATE KEY-----\n") * n),
    loading("ZvPemU", "LoadPem", "password"))
case("OpenSSH: 2,000 rounds", (1, 1), lambda n: openssh_key(2000), ssh_key("FromOpenSshPrivateKey"))
case("PuTTY: 1 GB in 50 passes", (1, 1), lambda n: putty_key(1 << 20, 50), ssh_key("FromPuttyPrivateKey"))


# ---- Documents ----

def html_to_xml(html):
    converter = Object("ZvHtmlToXmlU")
    converter.call("putHtml", html)
    return converter.get("ToXml")


def read_json(json):
    reader = Object("ZvJsonObjectU")
    reader.call("putEmitCompact", 0)
    return reader.call("Load", json), reader.get("Emit")


def read_pdf(content):
    data, reader = Object("ZvBinDataU"), Object("ZvPdfU")
    data.call("AppendBinary", content)
    return reader.call("LoadBd", data), reader.call("getNumPages")


def pdf_with_entries(count):
    rows = zlib.compress(b"\0" * (4 * count), 9)
    return Bytes(b"%%PDF-1.7\n1 0 obj\n<</Type/XRef/Size %d/W[1 2 1]/Root 2 0 R/Filter/FlateDecode/Length %d>>stream\n" % (count, len(rows))
                 + rows + b"\nendstream\nendobj\nstartxref\n9\n%%EOF")


def zip_of(count):
    """All entries share one file."""
    local = struct.pack("<IHHHHHIIIHH", 0x04034B50, 20, 0, 0, 0, 33, 0, 0, 0, 1, 0) + b"a"
    entry = struct.pack("<IHHHHHHIIIHHHHHII", 0x02014B50, 20, 20, 0, 0, 0, 33, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0) + b"a"
    end = struct.pack("<IHHHHIIH", 0x06054B50, 0, 0, count, count, len(entry) * count, len(local), 0)
    return Bytes(local + entry * count + end)


xml = loading("ZvXmlU", "LoadXml", also=["GetXml"])
for piece in ("<p>a", "<x>", "<ul><li>"):
    case("HTML to XML: " + piece, (100000, 200000), repeated(piece), html_to_xml)
    case("HTML to text: " + piece, (100000, 200000), repeated(piece), lambda html: Object("ZvHtmlToTextU").get("ToText", html))
case("XML: nested elements", (500000, 1000000), repeated("<a>"), xml)
case("XML: siblings in 50 elements", (500000, 1000000), repeated("<a>" * 50, "<b/>"), xml)
case("JSON: nested arrays", (500000, 1000000), lambda n: Text('{"a":' + "[" * n + "]" * n + "}"), read_json)
case("JSON: numbers in 90 arrays", (500000, 1000000), repeated('{"a":' + "[" * 90, "1,", "1" + "]" * 90 + "}"), read_json)
case("CSV: quotes", (500000, 1000000), repeated('"'), loading("ZvCsvU", "LoadFromString", also=["SaveToString"]))
case("ZIP: entries of one name", (20000, 40000), zip_of, loading("ZvZipU", "OpenFromMemory", also=["GetDirectoryAsXML"]))
case("PDF: cross-references, packed", (1000000, 8000000), pdf_with_entries, read_pdf, 80)
case("RSS: items", (50000, 100000), repeated("<rss><channel>", "<item/>", "</channel></rss>"), loading("ZvRssU", "LoadRssString"))


# ---- Servers ----

class Server:
    """Greets, and answers each line by the first key that is in it."""

    def __init__(self, greeting, answers, segment=1 << 30):
        self.size = len(greeting) + max(map(len, answers.values()))
        listener = socket.create_server(("127.0.0.1", 0))
        self.port = listener.getsockname()[1]
        self.child = os.fork()
        if self.child:
            return listener.close()
        signal.alarm(600)
        while True:
            try:
                connection = listener.accept()[0]
                connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                connection.sendall(greeting)
                for line in connection.makefile("rb"):
                    answer = next((a for key, a in answers.items() if key in line.lower()), b"").replace(b"TAG", line.split(b" ")[0])
                    for i in range(0, len(answer), segment):
                        connection.sendall(answer[i:i + segment])
            except OSError:
                pass

    def __len__(self):
        return self.size

    def stop(self):
        os.kill(self.child, signal.SIGKILL)
        os.waitpid(self.child, 0)


def http(head, body=b"", segment=1 << 30):
    return Server(b"", {b"host:": b"HTTP/1.1 200 OK\r\n" + head + b"Content-Length: %d\r\n\r\n" % len(body) + body}, segment)


def http_get(server):
    client = Object("ZvHttpU")
    client.call("putCookieDir", "memory")
    client.call("putSaveCookies", 1)
    return client.get("QuickGetStr", f"http://127.0.0.1:{server.port}/")


def pop3_list(server):
    client = Object("ZvRadiZivU")
    for member, value in (("MailHost", "127.0.0.1"), ("MailPort", server.port), ("PopUsername", "a"), ("PopPassword", "a")):
        client.call("put" + member, value)
    return client.call("GetUidls", gives="ZvStringArrayU").call("getCount")


def imap_search(server):
    client = Object("ZvImapU")
    client.call("putPort", server.port)
    steps = client.call("Connect", "127.0.0.1"), client.call("Login", "a", "b"), client.call("SelectMailbox", "inbox")
    return steps, client.call("Search", "ALL", 1, gives="ZvMessageSetU").call("getCount")


def gzip_of(megabytes):
    packer = zlib.compressobj(9, zlib.DEFLATED, 31)
    return b"".join([packer.compress(b"\0" * (1 << 20)) for _ in range(megabytes)]) + packer.flush()


case("HTTP: header in 10-byte segments", (20000, 40000), lambda n: http(b"a: 567890\r\n" * n, segment=10), http_get)
case("HTTP: cookies", (20000, 40000), lambda n: http(b"".join(b"Set-Cookie: a%d=b\r\n" % i for i in range(n))), http_get)
case("HTTP: zeros in gzip", (100, 400), lambda n: http(b"Content-Encoding: gzip\r\n", gzip_of(n)), http_get, 40)
case("POP3: list in 10-byte segments", (20000, 40000), lambda n: Server(
    b"+OK\r\n", {b"uidl": b"+OK\r\n" + b"".join(b"%d u%d\r\n" % (i, i) for i in range(1, n)) + b".\r\n", b"": b"+OK 1 1\r\n"}, 10), pop3_list)
case("IMAP: numbers", (100000, 200000), lambda n: Server(
    b"* OK\r\n", {b"search": b"* SEARCH" + b" 1" * n + b"\r\nTAG OK\r\n", b"select": b"* 1 EXISTS\r\nTAG OK\r\n", b"": b"TAG OK\r\n"}), imap_search)

# ---- Honest inputs ----

case("honest: mail with 20 signers", (20, 20), lambda n: signed_mail([rsa_key(2048, 65537)] * n, n, b"a" * 256), read_mail)
case("honest: mail with 5,000 parts", (5000, 5000), repeated(MIXED, "--b\r\nContent-Type: text/plain\r\n\r\nSome words.\r\n"), read_mail)
ITEM = '<item id="12345"><name>Some name</name><value>12.5</value><text>Some more words here.</text></item>\n'
case("honest: XML of 100 MB", (1000000, 1000000), repeated("<list>", ITEM, "</list>"), xml)


# ---- Measuring ----

def memory(name):
    with open("/proc/self/status") as status:
        return next(int(line.split()[1]) * 1024 for line in status if line.startswith(name))


def processor_time():
    usage = resource.getrusage(resource.RUSAGE_SELF)
    return usage.ru_utime + usage.ru_stime


def measure(size, make, read):
    """Seconds, memory, bytes of input, from a process of its own; None when that dies."""
    reader, writer = os.pipe()
    child = os.fork()
    if child == 0:
        signal.setitimer(signal.ITIMER_PROF, 60)
        for n in (1, size):  # the first loads tables
            content = make(n)
            gc.collect()
            libc.malloc_trim(0)
            with open("/proc/self/clear_refs", "w") as peak:
                peak.write("5")
            before, start = memory("VmRSS:"), processor_time()
            read(content)
            seconds, most = processor_time() - start, memory("VmHWM:")
            if isinstance(content, Server):
                content.stop()
        os.write(writer, struct.pack("ddd", seconds, most - before, len(content)))
        os._exit(0)
    os.close(writer)
    with os.fdopen(reader, "rb") as answer:
        figures = answer.read()
    os.waitpid(child, 0)
    return struct.unpack("ddd", figures) if figures else None


def main():
    found = False
    print(f"{'':50}{'bytes':>11}{'seconds':>9}{'MB':>8}{'times':>7}")
    for name, sizes, make, read, free_megabytes in CASES:
        if sys.argv[1:] and not any(word.lower() in name.lower() for word in sys.argv[1:]):
            continue
        former = None
        for size in sizes:
            figures = measure(size, make, read)
            if not figures:
                print(f"{name:50} ended by a signal !")
                found = True
                break
            seconds, used, length = figures
            growth = length / former[2] if former else 0
            is_too_much = seconds > 1 or used > max(50 * length, free_megabytes * 1e6)
            grows = former and seconds > 0.2 and seconds > 2 * growth * former[0]
            mark = "" if name.startswith("honest") else "!" * bool(is_too_much or grows)
            found = found or bool(mark)
            print(f"{name:50}{length:11.0f}{seconds:9.2f}{used / 1e6:8.1f}{used / length:7.0f} {mark}", flush=True)
            former = figures
    return found


if __name__ == "__main__":
    sys.exit(main())
