// Signing and verifying XML beside xmlsec1, and tokens beside python3-jwt, which must be installed.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "jose/ClsJwt.h"
#include "xmlsig/create/ClsXmlDSigGen.h"
#include "xmlsig/verify/ClsXmlDSig.h"

namespace {

// An item takes 94 bytes plus the digits of its number, so the 540000 items of kItemsOf50Mb make
// about 54 million bytes.
std::string document(int items) {
    std::string xml = "<r xmlns=\"urn:r\">";
    for (int i = 0; i < items; ++i)
        xml += "<item Id=\"i" + std::to_string(i) +
               "\"><name>An article &amp; its name</name><price currency=\"EUR\">12.50</price></item>\n";
    return xml + "</r>";
}

// Without references to items, the whole document is covered.
bool sign(const XString& xml, int references, XString& out) {
    ClsXmlDSigGen generator;
    const XString none, digest("sha256"), method("EXCL_C14N");
    // "r" is the root element that document() writes, so the two must change together.
    generator.put_SigLocation(XString("r"));
    generator.SetHmacKey(XString("key"), XString("ascii"));
    if (!references) generator.AddSameDocRef(none, digest, method, none, none);
    // The names i0, i1 and so on are the Ids that document() gives its items, so xml needs at
    // least as many items as there are references.
    for (int i = 0; i < references; ++i)
        generator.AddSameDocRef(XString(("i" + std::to_string(i)).c_str()), digest, method, none, none);
    return generator.CreateXmlDSig(xml, out);
}

bool verify(const XString& xml) {
    ClsXmlDSig verifier;
    return verifier.SetHmacKey(XString("key"), XString("ascii")) && verifier.LoadSignature(xml) &&
           verifier.VerifySignature(true);
}

constexpr int kItemsOf50Mb = 540000;

// ru_maxrss is in KiB on Linux and is a high-water mark: it never falls, so it also reflects what
// ran earlier in the process. For RUSAGE_CHILDREN it is that of the largest child that was waited
// for, not a sum.
void noteUsage(benchmark::State& state, int who) {
    rusage usage;
    getrusage(who, &usage);
    state.counters["peakMB"] = static_cast<double>(usage.ru_maxrss) / 1024;
    // Whole milliseconds: 2 s and 345678 us give 2000 + 345 = 2345.
    const auto ms = [](const timeval& t) { return static_cast<double>(t.tv_sec * 1000 + t.tv_usec / 1000); };
    if (who == RUSAGE_CHILDREN) state.counters["cpuMs"] = ms(usage.ru_utime) + ms(usage.ru_stime);
}

void signAndVerify(benchmark::State& state) {
    const int references = static_cast<int>(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        XString xml(document(references ? references : kItemsOf50Mb).c_str());
        state.ResumeTiming();
        // The signed text replaces xml, which verify() then reads. That is why each iteration
        // needs a new document.
        if (!sign(xml, references, xml) || !verify(xml)) state.SkipWithError("failed");
    }
    noteUsage(state, RUSAGE_SELF);
}
BENCHMARK(signAndVerify)->Arg(0)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond)->UseRealTime();

void signAndVerifyByXmlsec(benchmark::State& state) {
    const std::string dir = std::filesystem::temp_directory_path() / "bench_xmlsig";
    std::filesystem::create_directory(dir);
    XString out;
    // xmlsec1 --sign fills in a Signature element that is already there, so our own signature
    // serves as its template.
    sign(XString(document(kItemsOf50Mb).c_str()), 0, out);
    std::ofstream(dir + "/in.xml") << out.getUtf8();
    // No newline may follow, as xmlsec1 takes every byte of the file as the key, and it has to
    // equal the one in sign().
    std::ofstream(dir + "/key") << "key";
    const std::string command = "cd " + dir +
                                " && xmlsec1 --sign --hmackey key --output out.xml in.xml && xmlsec1 --verify "
                                "--hmackey key out.xml 2>/dev/null";
    for (auto _ : state) {
        if (system(command.c_str()) != 0) state.SkipWithError("xmlsec1 failed");
    }
    noteUsage(state, RUSAGE_CHILDREN);
    std::filesystem::remove_all(dir);
}
// Real time is needed because the work happens in child processes, whose CPU time the benchmark's
// own clock leaves out.
BENCHMARK(signAndVerifyByXmlsec)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

constexpr int kTokens = 100000;

void verifyTokens(benchmark::State& state) {
    ClsJwt jwt;
    XString token, secret("secret");
    jwt.CreateJwt(XString("HS256"), XString(R"({"sub":"somebody","n":1})"), secret, token);
    for (auto _ : state) {
        // One iteration is a batch of kTokens, as in the Python loop, so the two times compare
        // directly.
        for (int i = 0; i < kTokens; ++i) {
            if (!jwt.VerifyJwt(token, secret)) state.SkipWithError("failed");
        }
    }
}
BENCHMARK(verifyTokens)->Unit(benchmark::kMillisecond)->UseRealTime();

void verifyTokensByPython(benchmark::State& state) {
    // The line breaks reach Python as they are, within the shell's double quotes, so the script
    // may use only single quotes. The time includes starting the interpreter.
    const std::string command =
        "/usr/bin/python3 -c \"import jwt\nt = jwt.encode({'sub': 'somebody', 'n': 1}, 'secret')\nfor i in range(" +
        std::to_string(kTokens) + "): jwt.decode(t, 'secret', ['HS256'])\"";
    for (auto _ : state) {
        if (system(command.c_str()) != 0) state.SkipWithError("python3-jwt failed");
    }
}
BENCHMARK(verifyTokensByPython)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
