// Signs a PDF file visibly, with the certificate and key of a PFX file and its PASSWORD from the environment.
//
//     c++ sign_pdf.cpp -o sign_pdf $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvCertU.h>
#include <zelvane/ZvJsonObjectU.h>
#include <zelvane/ZvPdfU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvText.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

static int fail(const ZvHandle& object) {
    ZvString log;
    object.LastErrorText(log);
    std::fputs(log.getUtf8(), stderr);
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fputs("sign_pdf PFX_FILE PDF_FILE SIGNED_FILE\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvCertU cert;
    if (!cert.LoadPfxFile(arg[1].getUtf16(), password.getUtf16())) return fail(cert);

    ZvJsonObjectU options;
    options.Load(
        zvText(uR"({
        "page": 1,
        "appearance": {"x": "left", "y": "bottom", "text": ["Signed by cert_cn", "current_dt"]}
    })"));

    ZvPdfU pdf;
    if (!pdf.LoadFile(arg[2].getUtf16()) || !pdf.SetSigningCert(cert) || !pdf.SignPdf(options, arg[3].getUtf16()))
        return fail(pdf);
}
