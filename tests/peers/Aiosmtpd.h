/*
 * Runs a Python script as the mail server and lets a test look at what reached it. The constructor
 * writes the script, with the port placeholders filled in, and starts it in the server's folder.
 * For each message it accepts, the script leaves two files there, which envelope() and message()
 * read back by number. The numbers begin at 0 and run on over both ports.
 */
#pragma once

#include <gtest/gtest.h>

#include "peers/PeerServer.h"
#include "peers/TestCa.h"

// Python's SMTP server. It refuses recipients with "bad" in them, and has TLS from the start on its second port.
class Aiosmtpd : public PeerServer {
  public:
    Aiosmtpd() {
        const TestCert& cert = TestCa::shared().rsaLeaf();
        // {port2} is opened before {port}, because start() waits for the first port alone: once
        // that is listened on, both are. `check` passes the mechanism on as auth_data, so the .txt
        // file can read "tls PLAIN a@x b@x".
        write("server.py", R"(
import asyncio, itertools, ssl, sys
from aiosmtpd.smtp import SMTP, AuthResult
tls, numbers = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER), itertools.count()
tls.load_cert_chain(*sys.argv[1:])
class Handler:
    async def handle_EHLO(self, server, session, envelope, name, replies):
        session.host_name = name
        return replies[:1] + ['250-PIPELINING'] + replies[1:]
    async def handle_RCPT(self, server, session, envelope, address, options):
        if 'bad' in address: return '550 no'
        envelope.rcpt_tos.append(address)
        return '250 ok'
    async def handle_DATA(self, server, session, envelope):
        number, secure = next(numbers), server.transport.get_extra_info('ssl_object')
        open(f'{number}.eml', 'wb').write(envelope.content)
        print('tls' if secure else 'plain', session.auth_data, envelope.mail_from, *envelope.rcpt_tos, end='',
              file=open(f'{number}.txt', 'w'))
        return '250 ok'
def check(server, session, envelope, mechanism, data):
    return AuthResult(success=tuple(data) == (b'user', b'secret-pw'), handled=False, auth_data=mechanism)
def session(**more):
    return SMTP(Handler(), hostname='peer', authenticator=check, auth_require_tls=False, **more)
async def main():
    loop = asyncio.get_running_loop()
    await loop.create_server(session, '127.0.0.1', {port2}, ssl=tls)
    await (await loop.create_server(lambda: session(tls_context=tls), '127.0.0.1', {port})).serve_forever()
asyncio.run(main())
)");
        EXPECT_TRUE(start("/usr/bin/python3 server.py " + cert.chainFile + " " + cert.keyFile));
    }

    // How it came, the kind of login, the sender and the recipients.
    std::string envelope(int number) const { return TempDir::read(path(std::to_string(number) + ".txt")); }
    // Both files are written before the reply to DATA, so a client that has its 250 can read them
    // at once.
    std::string message(int number) const { return TempDir::read(path(std::to_string(number) + ".eml")); }
};
