// Puts a signature into the root element of an XML file, with the certificate and key of a PFX file and its PASSWORD
// from the environment.
//
//     c++ sign_xml.cpp -o sign_xml $(pkg-config --cflags --libs zelvane)
#include <zelvane/ZvCertU.h>
#include <zelvane/ZvString.h>
#include <zelvane/ZvStringBuilderU.h>
#include <zelvane/ZvText.h>
#include <zelvane/ZvXmlDSigGenU.h>
#include <zelvane/ZvXmlU.h>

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
        std::fputs("sign_xml PFX_FILE XML_FILE SIGNED_FILE\n", stderr);
        return 2;
    }
    std::vector<ZvString> arg;  // turns UTF-8 into the library's UTF-16
    for (int i = 0; i < argc; ++i) arg.emplace_back(argv[i], true);
    const ZvString password(std::getenv("PASSWORD"), true);

    ZvCertU cert;
    if (!cert.LoadPfxFile(arg[1].getUtf16(), password.getUtf16())) return fail(cert);

    // What is signed is the text, as it stands; the tree only tells the root's name and the charset.
    ZvXmlU tree;
    if (!tree.LoadXmlFile(arg[2].getUtf16())) return fail(tree);
    ZvString charset;
    tree.get_Encoding(charset);
    charset.append("-verify");  // refuses a file that isn't valid in it
    ZvStringBuilderU text;
    if (!text.LoadFile(arg[2].getUtf16(), charset.getUtf16())) return fail(text);

    ZvXmlDSigGenU signer;
    signer.put_SigLocation(tree.tag());
    signer.put_KeyInfoType(zvText(u"X509Data"));
    if (!signer.AddSameDocRef(nullptr, zvText(u"sha256"), zvText(u"EXCL_C14N"), nullptr, nullptr) ||
        !signer.SetX509Cert(cert, true) || !signer.CreateXmlDSigSb(text))
        return fail(signer);
    return text.WriteFile(arg[3].getUtf16(), tree.encoding(), false) ? 0 : fail(text);
}
