// A page of 11 MB with 100,000 links, from file to file: to XML beside xmllint, and to text beside w3m.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "Beside.h"
#include "html/ClsHtmlToText.h"
#include "html/ClsHtmlToXml.h"

namespace {

// Writes a large HTML page into a temporary folder and times its conversion by our classes against
// command-line programs. Both benchmarks build a Page first, pass one lambda for our side and one
// for the peer to beside(), and read the same page.html. Our result goes to "ours" and the peer's
// to "theirs" in that folder, so both sides read from and write to files. The folder goes away
// with the Page object, which therefore has to outlive the measuring.
class Page {
  public:
    Page() {
        std::filesystem::create_directory(m_dir);
        std::ofstream out(m_dir + "/page.html");
        out << "<!DOCTYPE html><html><head><meta charset=\"utf-8\"><title>Page</title></head><body>\n";
        for (int i = 0; i < 50000; ++i) {
            out << "<div class=\"item\"><p>Some <b>words</b> &amp; a <a href=\"https://example.test/page/" << i
                << "\">link</a>, caf&eacute; and more text that is long enough to wrap.</p>\n<ul><li><a href=\"/x?n="
                << i << "\">another</a></li></ul></div>\n";
        }
        out << "</body></html>\n";
    }
    ~Page() { std::filesystem::remove_all(m_dir); }

    XString path(const char* name) const { return XString((m_dir + "/" + name).c_str()); }
    // The command runs inside the folder, so it can use bare file names. With HOME set to that
    // folder, whatever a program writes to its home is removed with the page.
    bool run(const char* command) const { return system(("cd " + m_dir + " && HOME=. " + command).c_str()) == 0; }

  private:
    // The process number keeps two runs at the same time out of each other's folder.
    const std::string m_dir = std::filesystem::temp_directory_path() / ("zelvane-html-" + std::to_string(getpid()));
};

void toXml(benchmark::State& state) {
    const Page page;
    ClsHtmlToXml converter;
    converter.UndropTextFormattingTags();
    beside(
        state, [&] { return converter.ConvertFile(page.path("page.html"), page.path("ours")); },
        [&] { return page.run("xmllint --html --xmlout page.html > theirs"); });
}
BENCHMARK(toXml)->Iterations(7)->UseManualTime()->Unit(benchmark::kMillisecond);

void toText(benchmark::State& state) {
    const Page page;
    const XString utf8("utf-8");
    ClsHtmlToText converter;
    converter.put_RightMargin(static_cast<int>(state.range(0)));
    // A failed read or conversion ends the chain, and the round then returns false.
    const auto ours = [&] {
        XString html, text;
        return converter.ReadFileToString(page.path("page.html"), utf8, html) && converter.ToText(html, text) &&
               converter.WriteStringToFile(text, page.path("ours"), utf8);
    };
    beside(state, ours, [&] { return page.run("w3m -dump -T text/html -cols 80 page.html > theirs"); });
}
// The argument is our right margin; the peer is given 80 columns in both rows.
BENCHMARK(toText)->Arg(80)->Arg(0)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
