"""Stands between sshd and a real SFTP server, and misbehaves as the file "fault" in the home folder says."""
import os
import queue
import struct
import subprocess
import sys
import threading

OPEN, CLOSE, READ, WRITE, STAT, STATUS, DATA, NAME = 3, 4, 5, 6, 17, 101, 103, 104
fault = open('fault').read()
server = subprocess.Popen(sys.argv[1:], stdin=subprocess.PIPE, stdout=subprocess.PIPE)


def read(stream):
    head = stream.read(4)
    if not head:
        os._exit(0)
    return stream.read(struct.unpack('>I', head)[0])


def string(data):
    return struct.pack('>I', len(data)) + data


def write(stream, packet):
    stream.write(string(packet))
    stream.flush()


def ask(request):
    write(server.stdin, request)
    return read(server.stdout)


def answer(request):
    kind, number = request[0], request[1:5]
    failure = bytes([STATUS]) + number + struct.pack('>I', 4) + string(b'Failure') + string(b'')
    offset = 0
    if kind in (READ, WRITE):
        offset = struct.unpack_from('>Q', request, 9 + struct.unpack_from('>I', request, 5)[0])[0]
    if (fault, kind) == ('close fails', CLOSE) or (fault, kind) == ('read fails', READ) and offset > 100000:
        return failure
    if (fault, kind) == ('last write fails', WRITE) and len(request) < 30000:
        return failure
    if (fault, kind) == ('one write fails', WRITE) and offset == 64000:
        return failure
    if (fault, kind) == ('denies', OPEN) and request[9:10] == b'/':
        return failure[:8] + bytes([3]) + string(b'Permission denied') + string(b'')
    if (fault, kind) == ('minds attributes', OPEN) and any(request[-4:]):
        return failure[:8] + bytes([5]) + failure[9:]
    if (fault, kind) == ('ends early', READ) and offset > 100000:
        return failure[:8] + bytes([1]) + failure[9:]
    if (fault, kind) == ('dies', READ) and offset > 100000:
        os._exit(1)
    if (fault, kind) == ('stalls', READ) and offset > 100000:
        threading.Event().wait()
    reply = ask(request)
    if reply[0] == DATA:
        data = reply[9:]
        bent = {'short and reordered': data[:len(data) * 2 // 3 + 1], 'too long': data + b'x', 'empty': b''}
        return reply[:5] + string(bent.get(fault, data))
    if (fault, reply[0]) == ('bad names', NAME):
        attrs = struct.pack('>II', 4, 0o100644)
        names = [b'../out', b'', b'a\tb', b'good\0x', b'..', b'good']
        return reply[:5] + struct.pack('>I', len(names)) + b''.join(string(n) + string(b'') + attrs for n in names)
    return reply


if fault == 'greets':
    print('Welcome to this server!', flush=True)
requests = queue.Queue()
threading.Thread(target=lambda: [requests.put(read(sys.stdin.buffer)) for _ in iter(int, 1)], daemon=True).start()
held = []
while True:
    request = requests.get()
    held.append(answer(request))
    if 'four under way' in fault and request[0] == WRITE and len(request) > 12288:
        if len(held) == 4:
            write(sys.stdout.buffer, held.pop(0))
        continue
    if (fault, request[0]) == ('late', STAT) or 'reordered' in fault and not requests.empty():
        continue
    for reply in held if fault == 'late' else reversed(held):
        write(sys.stdout.buffer, reply)
    held = []
