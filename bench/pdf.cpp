// A PDF of 200 MB and one of 50,000 pages, verified beside mutool and signed beside pdfsig.

#include <fstream>
#include <string>

#include "Beside.h"
#include "json/ClsJsonObject.h"
#include "Memory.h"
#include "pdf/ClsPdf.h"
#include "pki/cert/ClsCert.h"

namespace {

using std::string;
using std::to_string;

// Writes a synthetic PDF into a temporary folder and times the library's signing and verifying of
// it against command-line programs. The folder comes first: it holds a fresh key and certificate,
// as PEM for the library and in a certificate database for pdfsig, and it is removed with the
// object. Signing gives each side its own output; verifying first signs once, outside the timing,
// so that both sides read the same ours.pdf.
struct Folder {
    Folder() {
        char name[] = "/tmp/pdfbenchXXXXXX";
        path = mkdtemp(name);
        run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=me -keyout k.pem -out c.pem && cat c.pem k.pem > "
            "me.pem && "
            "openssl pkcs12 -export -in me.pem -name me -passout pass:x -out me.p12 && "
            "certutil -N -d sql:. --empty-password && pk12util -i me.p12 -d sql:. -W x");
    }
    ~Folder() { run("rm -r " + path); }
    bool run(const string& command) const {
        // The parentheses put the whole command chain under the redirection; without them just its
        // last command would be silent.
        return system(("cd " + path + " && (" + command + ") >/dev/null 2>&1").c_str()) == 0;
    }
    string path;
};

void writeDocument(const string& path, int numPages, int contentSize) {
    std::ofstream file(path, std::ios::binary);
    string table = "0000000000 65535 f \n", kids;
    int count = 0;
    auto add = [&](const string& object) {
        // The offset is taken before the object is written and padded to ten digits, as the
        // cross-reference table wants entries of 20 bytes: the first object follows the 9 bytes of
        // the header, so its entry begins 0000000009.
        const string offset = to_string(file.tellp());
        table += string(10 - offset.size(), '0') + offset + " 00000 n \n";
        file << ++count << " 0 obj\n" << object << "\nendobj\n";
    };
    // Objects 1 and 2 are the catalog and the page tree, and each page is followed by its content,
    // so the pages have the odd numbers 3, 5, 7 and so on.
    for (int i = 0; i < numPages; ++i) kids += to_string(3 + 2 * i) + " 0 R ";
    file << "%PDF-1.7\n";
    add("<</Type/Catalog/Pages 2 0 R>>");
    add("<</Type/Pages/MediaBox[0 0 612 792]/Count " + to_string(numPages) + "/Kids[" + kids + "]>>");
    string content(contentSize, ' ');
    uint32_t state = 1;
    for (char& c : content) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    for (int i = 0; i < numPages; ++i) {
        // count is still the number of objects written so far: at the first page it is 2, the page
        // becomes 3 and its content 4.
        add("<</Type/Page/Parent 2 0 R/Contents " + to_string(count + 2) + " 0 R>>");
        add("<</Length " + to_string(contentSize) + ">>stream\n" + content + "\nendstream");
    }
    const auto start = file.tellp();
    file << "xref\n0 " << count + 1 << "\n"
         << table << "trailer<</Root 1 0 R/Size " << count + 1 << ">>\nstartxref\n"
         << start << "\n%%EOF\n";
}

bool sign(const string& folder) {
    ClsPdf pdf;
    ClsCert cert;
    ClsJsonObject options;
    return cert.LoadFromFile(XString((folder + "/me.pem").c_str())) && pdf.SetSigningCert(cert) &&
           pdf.LoadFile(XString((folder + "/in.pdf").c_str())) &&
           pdf.SignPdf(options, XString((folder + "/ours.pdf").c_str()), nullptr);
}

void Sign(benchmark::State& state) {
    const Folder folder;
    writeDocument(folder.path + "/in.pdf", state.range(0), state.range(1));
    resetPeak();
    beside(
        state, [&] { return sign(folder.path); },
        [&] { return folder.run("pdfsig -nssdir sql:. -add-signature -nick me in.pdf theirs.pdf"); }, 0,
        [&] { folder.run("rm ours.pdf theirs.pdf"); });
    state.counters["peak_MB"] = memoryMb("VmHWM:");
}

void Verify(benchmark::State& state) {
    const Folder folder;
    writeDocument(folder.path + "/in.pdf", state.range(0), state.range(1));
    sign(folder.path);
    resetPeak();
    auto verify = [&] {
        ClsPdf pdf;
        ClsJsonObject findings;
        return pdf.LoadFile(XString((folder.path + "/ours.pdf").c_str())) && pdf.VerifySignature(0, findings);
    };
    // The pipe's exit status is that of grep, so success depends on the printed verdict.
    beside(state, verify, [&] { return folder.run("mutool sign -v ours.pdf | grep 'document is unchanged'"); });
    state.counters["peak_MB"] = memoryMb("VmHWM:");
}

void sizes(benchmark::internal::Benchmark* b) {
    b->Args({200, 1000000})->Args({50000, 100})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK(Sign)->Apply(sizes);
BENCHMARK(Verify)->Apply(sizes);

}  // namespace
