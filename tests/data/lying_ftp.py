# An FTP server that breaks off transfers, and says what it likes of them. The name of a file tells it what to do, in
# words between dots:
#   says     the reply before a download names the size
#   size     SIZE answers: before a download the true size, after an upload that of what has come
#   half     only half of the data is sent, or read
#   none     nothing is
#   reset    the data connection is reset then
#   fin      it ends without a farewell in TLS, and what still comes finds nobody
#   early    the final reply comes before the data connection ends
# The last word is the final reply's code, or "gone" when the control connection ends in its place.
import socket, ssl, struct, sys, threading, time

port, pem = int(sys.argv[1]), sys.argv[2]
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.maximum_version = ssl.TLSVersion.TLSv1_2
tls.load_cert_chain(pem)
content = b"0123456789" * 30000


def end(data, words):
    raw = data
    if "reset" in words:
        data.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    elif "fin" in words:
        raw = socket.socket(fileno=data.detach())
        raw.shutdown(socket.SHUT_WR)
        time.sleep(0.02)
    elif isinstance(data, ssl.SSLSocket):
        try:
            raw = data.unwrap()
        except (OSError, ValueError):
            pass
    raw.close()


def serve(control):
    protected, stored, passive = False, {}, None
    control.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    lines = control.makefile("rb")

    def say(text):
        control.sendall(text.encode() + b"\r\n")

    say("220 ready")
    while line := lines.readline():
        command, _, name = line.decode().strip().partition(" ")
        words = name.split(".")
        part = 0 if "none" in words else len(content) // 2 if "half" in words else len(content)
        if command == "AUTH":
            say("234 go on")
            control = tls.wrap_socket(control, server_side=True)
            lines = control.makefile("rb")
        elif command in ("PASV", "EPSV"):
            passive = socket.create_server(("127.0.0.1", 0))
            p = passive.getsockname()[1]
            say(f"229 (|||{p}|)" if command == "EPSV" else f"227 (127,0,0,1,{p // 256},{p % 256})")
        elif command == "PROT":
            protected = name == "P"
            say("200 fine")
        elif command == "SIZE":
            say(f"213 {stored.get(name, len(content))}" if "size" in words else "500 what")
        elif command in ("RETR", "STOR", "APPE"):
            say(f"150 here ({len(content)} bytes)" if "says" in words else "150 here")
            data = passive.accept()[0]
            try:
                if protected:
                    data = tls.wrap_socket(data, server_side=True)
                if command == "RETR":
                    data.sendall(content[:part])
                else:
                    stored[name] = 0
                    while stored[name] < part and (got := data.recv(min(16384, part - stored[name]))):
                        stored[name] += len(got)
                    while part == len(content) and data.recv(16384):
                        pass
            except OSError:
                pass
            if "early" in words:
                say(words[-1] + " done")
            end(data, words)
            if words[-1] == "gone":
                break
            if "early" not in words:
                say(words[-1] + " done")
        elif command == "PWD":
            say('257 "/"')
        else:
            say("331 more" if command == "USER" else "221 bye" if command == "QUIT" else "200 fine")
    control.close()


listener = socket.create_server(("127.0.0.1", port))
print("ready", flush=True)
while True:
    threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
