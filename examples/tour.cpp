// A tour of the library, which ./demo runs: a letter is signed, packed, fetched over HTTPS, unpacked and verified.
// It works in the current folder, and expects there letter.pdf, and in me.pem a certificate for "localhost" with its
// key, which tools/tour makes.
//
//     c++ tour.cpp -o tour -pthread $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvBinDataU.h>
#include <zelvane/ZvCertU.h>
#include <zelvane/ZvHttpU.h>
#include <zelvane/ZvJsonObjectU.h>
#include <zelvane/ZvPdfU.h>
#include <zelvane/ZvPrngU.h>
#include <zelvane/ZvSocketU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>
#include <zelvane/ZvTrustedRootsU.h>
#include <zelvane/ZvZipU.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

// Callers join their calls with &&, so the first failure skips the rest and the log printed here
// is still that of the call that failed.
static void need(bool success, const ZvHandle& object) {
    if (success) return;
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    // _Exit need not write out buffered output, so without this the lines of the finished steps
    // could be lost when stdout is a pipe or a file.
    std::fflush(stdout);
    // Ends the process without running destructors, from whichever thread gets here: serve calls
    // need too, while main may be waiting in fetch.
    std::_Exit(1);
}

static void sign(ZvCertU& cert) {
    ZvJsonObjectU options;
    options.Load(
        zvText(uR"({"page": 1, "appearance": {"x": "left", "y": "bottom", "image": "green-check-grey-circle",
                                                       "text": ["Signed by cert_cn", "current_dt"]}})"));
    ZvPdfU pdf;
    need(pdf.LoadFile(zvText(u"letter.pdf")) && pdf.SetSigningCert(cert) && pdf.SignPdf(options, zvText(u"signed.pdf")),
         pdf);
    std::puts("1. Signed letter.pdf: signed.pdf");
}

static void pack(const ZvString& password) {
    ZvZipU zip;
    zip.NewZip(zvText(u"sent.zip"));
    zip.put_Encryption(4);  // AES
    zip.put_EncryptKeyLength(256);
    zip.SetPassword(password.getUtf16());
    need(zip.AppendOneFileOrDir(zvText(u"signed.pdf"), false) && zip.WriteZipAndClose(), zip);
    std::printf("2. Packed it, encrypted by AES-256 with the password %s: sent.zip\n", password.getUtf8());
}

// Answers one request, whatever it asks for.
static void serve(ZvSocketU* listener) {
    ZvBinDataU file;
    need(file.LoadFile(zvText(u"sent.zip")), file);
    // The accepted connection belongs to the caller, so the unique_ptr deletes it on return.
    const std::unique_ptr<ZvSocketU> client(listener->AcceptNextConnection(60000));
    // Without a client there is no object to ask, so the listener's log tells why.
    need(client != nullptr, *listener);
    // The client learns from this where the body ends: a file of 5000 bytes gives "Content-Length:
    // 5000".
    const std::string length = std::to_string(file.get_NumBytes());
    const ZvString head(("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + length + "\r\n\r\n").c_str());
    ZvString request;
    // Reads up to the empty line that ends the request's header, and only then sends the answer's
    // header and the file.
    need(client->ReceiveUntilMatch(zvText(u"\r\n\r\n"), request) && client->SendString(head.getUtf16()) &&
             client->SendBd(file, 0, 0),
         *client);
    client->Close(1000);
}

static void fetch(ZvCertU& cert) {
    ZvSocketU listener;
    listener.put_ClientIpAddress(zvText(u"127.0.0.1"));
    // Port 0 lets the system pick a free port, which can be read only once the socket is bound.
    // Listening starts before the thread does, so a client that connects early waits in the queue
    // until serve accepts it.
    need(listener.InitSslServer(cert) && listener.BindAndListen(0, 1), listener);
    const ZvString url(("https://localhost:" + std::to_string(listener.get_ListenPort()) + "/sent.zip").c_str());
    // The thread uses the local listener through a pointer, so it must be joined before this
    // function returns.
    std::thread server(serve, &listener);

    ZvTrustedRootsU roots;
    // Makes the server's own certificate a trusted root, before the download that has to verify
    // it.
    need(roots.AddCert(cert) && roots.Activate(), roots);
    ZvHttpU http;
    need(http.Download(url.getUtf16(), zvText(u"received.zip")), http);
    server.join();

    ZvString version;
    http.get_TlsVersion(version);
    std::printf("3. Fetched %s by %s, with the server's certificate verified: received.zip\n", url.getUtf8(),
                version.getUtf8());
}

static void unpack(const ZvString& password) {
    ZvZipU zip;
    zip.SetPassword(password.getUtf16());
    // Unzip returns a count, and pack put exactly one file in the archive, so any other number is
    // a failure.
    need(zip.OpenZip(zvText(u"received.zip")) && zip.Unzip(zvText(u"received")) == 1, zip);
    std::puts("4. Unpacked it: received/signed.pdf");
}

static void verify(ZvCertU& expected) {
    ZvPdfU pdf;
    ZvJsonObjectU details;
    ZvCertU signer;
    need(
        pdf.LoadFile(zvText(u"received/signed.pdf")) && pdf.VerifySignature(0, details) && pdf.GetSignerCert(0, signer),
        pdf);

    // Anybody can make a signature that fits. Whose it is, is a second question.
    ZvString theirs, ours;
    // Compares the two certificates whole, in their encoded form, rather than by a name that
    // another certificate could also carry.
    need(signer.GetEncoded(theirs) && expected.GetEncoded(ours) && theirs.equalsStr(ours), signer);
    std::puts("5. Verified the signature, and that the expected certificate made it");
}

int main() {
    ZvCertU cert;
    need(cert.LoadFromFile(zvText(u"me.pem")), cert);
    ZvPrngU random;
    ZvString password;
    need(random.RandomString(16, true, true, true, password), random);

    // The order matters: each step reads the file that the one before it wrote, from signed.pdf
    // through sent.zip and received.zip to received/signed.pdf. pack and unpack must get the same
    // password.
    sign(cert);
    pack(password);
    fetch(cert);
    unpack(password);
    verify(cert);
}
