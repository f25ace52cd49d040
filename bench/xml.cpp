// XML documents beside libxml2's tree, and beside pugixml's where that is installed. "MB" is what the tree holds,
// "peakMB" the most that was in use on the way, the text aside; "peer_" stands before libxml2's.

#include <benchmark/benchmark.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>
#include <libxml/tree.h>
#include <libxml/xmlsave.h>
#include <malloc.h>
#if __has_include(<pugixml.hpp>)
#include <pugixml.hpp>
#define HAS_PUGIXML
#endif

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "Beside.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "Memory.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXml.h"
#include "xml/text/XmlCanon.h"
#include "xml/tree/TreeNode.h"

namespace {

// kNumCorpora must stay last, as eachCorpus runs through the numbers below it.
enum Corpus { kRecords, kRecordsInLines, kSmall, kNumCorpora };

constexpr size_t kRecordsSize = 100000000;
constexpr int kNumSmall = 5000;

unsigned int s_seed = 1;
// A linear congruential generator whose lowest 8 bits, the least random ones, are dropped. From
// seed 1 the first value is 1103527590 >> 8 = 4310654.
unsigned int next() { return (s_seed = s_seed * 1103515245 + 12345) >> 8; }

// Appends one record. % 7 leaves out the last word, whose character reference is meant for element
// text and not for the type or the address. The arguments call next() in an order that the
// language leaves open, so another compiler may produce other text, but one build repeats its own.
void addRecord(std::string& text, bool lines) {
    static const char* words[] = {"alpha", "river", "Monday", "invoice", "customer", "x", "quarterly", "Z&#252;rich"};
    // snprintf would cut off a longer record and leave broken XML. The longest that these words
    // and numbers can give is about 320 characters.
    char buffer[600];
    const char* b = lines ? "\r\n        " : "";
    snprintf(
        buffer, sizeof buffer,
        "%s<record id=\"%u\" type=\"%s\">%s<name>%s %s</name>%s<email>%s.%u@example.com</email>%s<active>%s</active>%s"
        "<balance currency=\"EUR\">%u.%02u</balance>%s<note>%s &amp; %s %s %s</note>%s</record>",
        lines ? "\r\n    " : "", next(), words[next() % 7], b, words[next() % 8], words[next() % 8], b,
        words[next() % 7], next(), b, next() % 2 ? "true" : "false", b, next() % 100000, next() % 100, b,
        words[next() % 8], words[next() % 8], words[next() % 8], words[next() % 8], lines ? "\r\n    " : "");
    text += buffer;
}

std::vector<std::string> makeTexts(int corpus) {
    std::vector<std::string> texts;
    // Starting again from 1 makes a corpus the same whichever was made before it.
    s_seed = 1;
    for (int i = 0; i < (corpus == kSmall ? kNumSmall : 1); ++i) {
        // The first small document aims at 500 + 4310654 % 5000 = 1154 bytes. Records are added
        // until the size is reached, so a text ends up somewhat longer.
        size_t size = corpus == kSmall ? 500 + next() % 5000 : kRecordsSize;
        std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<records>";
        while (text.size() < size) addRecord(text, corpus == kRecordsInLines);
        texts.push_back(text + (corpus == kRecordsInLines ? "\r\n</records>" : "</records>"));
    }
    return texts;
}

// Keeps just the corpus asked for last, so that two texts of 100 MB are not held at once. The
// reference is to that one store: asking for another corpus replaces what an earlier caller sees.
const std::vector<std::string>& texts(int corpus) {
    static std::vector<std::string> made;
    static int madeCorpus = -1;
    if (corpus != madeCorpus) made = makeTexts(corpus);
    madeCorpus = corpus;
    return made;
}

double heapMb() {
    struct mallinfo2 info = mallinfo2();
    // malloc maps large blocks on their own and counts them in hblkhd, not in uordblks, so both
    // are needed.
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// The templates below work with any struct that has Tree, parse, write and free. A null tree means
// a failed parse, and write returns the number of bytes, with 0 as failure.
struct Ours {
    using Tree = TreeNode*;
    static Tree parse(const std::string& text) { return TreeNode::customParse(text.data(), text.size(), {}); }
    static size_t write(Tree tree) {
        StringBuffer out;
        tree->createXML(true, out);
        return out.getSize();
    }
    // Destroying what getInfo returns releases the whole tree, so no node may be used afterwards.
    static void free(Tree tree) { tree->getInfo()->destroy(); }
};

struct Libxml2 {
    using Tree = xmlDocPtr;
    static Tree parse(const std::string& text) {
        // HUGE lifts the parser's fixed limits, NOBLANKS drops text nodes of white space, and
        // COMPACT stores short texts inside their nodes. The size is passed as an int, which 100
        // MB fits.
        return xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                             XML_PARSE_COMPACT | XML_PARSE_NOBLANKS | XML_PARSE_HUGE);
    }
    static size_t write(Tree tree) {
        xmlChar* text = nullptr;
        // Stays 0 if the dump fails, which the caller takes as failure. The text belongs to the
        // caller and goes back through xmlFree.
        int size = 0;
        xmlDocDumpMemoryEnc(tree, &text, &size, "UTF-8");
        xmlFree(text);
        return static_cast<size_t>(size);
    }
    static void free(Tree tree) { xmlFreeDoc(tree); }
};

#ifdef HAS_PUGIXML
struct Pugixml {
    using Tree = pugi::xml_document*;
    static Tree parse(const std::string& text) {
        auto* document = new pugi::xml_document;
        // load_buffer parses a copy of its own, so the source stays unchanged for the other
        // libraries.
        document->load_buffer(text.data(), text.size());
        return document;
    }
    struct Writer : pugi::xml_writer {
        void write(const void* data, size_t size) override { text.append(static_cast<const char*>(data), size); }
        std::string text;
    };
    static size_t write(Tree tree) {
        Writer writer;
        // Raw format writes no indentation or line breaks, so the time goes into the content.
        tree->save(writer, "", pugi::format_raw);
        return writer.text.size();
    }
    static void free(Tree tree) { delete tree; }
};
#endif

template <class Library>
void measureMemory(benchmark::State& state, const std::vector<std::string>& sources, const std::string& prefix) {
    // Allocated before the first reading, so that the list itself does not count.
    std::vector<typename Library::Tree> trees(sources.size());
    // Gives free pages back to the system first; otherwise the trees could move into memory that
    // is still resident, and the peak would come out too low.
    malloc_trim(0);
    double before = heapMb();
    // VmHWM is the highest resident size so far. It is reset after the trim and read again, so the
    // difference below covers just the parsing.
    resetPeak();
    double peakBefore = memoryMb("VmHWM:");
    for (size_t i = 0; i < sources.size(); ++i) trees[i] = Library::parse(sources[i]);
    state.counters[prefix + "MB"] = heapMb() - before;
    state.counters[prefix + "peakMB"] = memoryMb("VmHWM:") - peakBefore;
    // The trees stay alive until both readings are taken.
    for (auto tree : trees) Library::free(tree);
}

// One document after the other, as a server sees them.
template <class Library>
bool parseAndFree(const std::vector<std::string>& sources) {
    for (const std::string& source : sources) {
        typename Library::Tree tree = Library::parse(source);
        if (!tree) return false;
        Library::free(tree);
    }
    // malloc puts off joining small free blocks until somebody wants a large one; whoever left them pays.
    void* large = malloc(100000);
    // Keeps the compiler from removing the malloc and free as a pair without effect.
    benchmark::DoNotOptimize(large);
    free(large);
    return true;
}

template <class Theirs>
void parse(benchmark::State& state) {
    const std::vector<std::string>& sources = texts(static_cast<int>(state.range(0)));
    beside(
        state, [&] { return parseAndFree<Ours>(sources); }, [&] { return parseAndFree<Theirs>(sources); });
    // Measured after the timed runs, one library after the other, with its trees freed in between.
    measureMemory<Ours>(state, sources, "");
    measureMemory<Theirs>(state, sources, "peer_");
}
void eachCorpus(benchmark::internal::Benchmark* b) {
    b->DenseRange(0, kNumCorpora - 1)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_TEMPLATE(parse, Libxml2)->Apply(eachCorpus);

// Parses all texts up front and frees the trees at the end, so that write can be timed without
// either. An object must not be copied, since both copies would free the same trees.
template <class Library>
class Trees {
  public:
    explicit Trees(const std::vector<std::string>& sources) {
        for (const std::string& source : sources) m_trees.push_back(Library::parse(source));
    }
    ~Trees() {
        for (auto tree : m_trees) Library::free(tree);
    }
    bool write() const {
        for (auto tree : m_trees) {
            // No document here can be written as 0 bytes, so 0 is a failure and ends the run.
            if (Library::write(tree) == 0) return false;
        }
        return true;
    }

  private:
    std::vector<typename Library::Tree> m_trees;
};

template <class Theirs>
void write(benchmark::State& state) {
    const std::vector<std::string>& sources = texts(static_cast<int>(state.range(0)));
    Trees<Ours> ours(sources);
    Trees<Theirs> theirs(sources);
    beside(
        state, [&] { return ours.write(); }, [&] { return theirs.write(); });
}
BENCHMARK_TEMPLATE(write, Libxml2)->Apply(eachCorpus);

#ifdef HAS_PUGIXML
BENCHMARK_TEMPLATE(parse, Pugixml)->Apply(eachCorpus);
BENCHMARK_TEMPLATE(write, Pugixml)->Apply(eachCorpus);

// ---- Reading: of each record some fields by their tags, with an attribute ----

size_t readOurs(const TreeNode* root) {
    size_t size = 0;
    for (const TreeNode* record = root->getFirstChild(); record; record = record->getNextSibling()) {
        size += strlen(record->attributeValue("id"));
        // getChild is used without a test for null, which holds because addRecord gives each
        // record all three tags.
        for (const char* tag : {"name", "balance", "note"}) size += record->getChild(tag)->getContentSize();
    }
    return size;
}

size_t readTheirs(const pugi::xml_document& document) {
    size_t size = 0;
    // document_element skips the XML declaration, which is a node of the document as well.
    for (pugi::xml_node record : document.document_element().children()) {
        size += strlen(record.attribute("id").value());
        for (const char* tag : {"name", "balance", "note"}) size += strlen(record.child_value(tag));
    }
    return size;
}

void readFields(benchmark::State& state) {
    const std::vector<std::string>& sources = texts(static_cast<int>(state.range(0)));
    std::vector<TreeNode*> ours;
    std::vector<pugi::xml_document*> theirs;
    for (const std::string& source : sources) {
        ours.push_back(Ours::parse(source));
        theirs.push_back(Pugixml::parse(source));
    }
    auto sum = [](const auto& trees, auto read) {
        size_t size = 0;
        for (auto* tree : trees) size += read(*tree);
        // Using the sum keeps the reads from being optimized away, and a sum of 0 reports a
        // failure.
        return size > 0;
    };
    beside(
        state, [&] { return sum(ours, [](const TreeNode& root) { return readOurs(&root); }); },
        [&] { return sum(theirs, readTheirs); });
    for (TreeNode* tree : ours) Ours::free(tree);
    for (auto* tree : theirs) Pugixml::free(tree);
}
BENCHMARK(readFields)->Apply(eachCorpus);

// Through handles, as programs do it: every field becomes a string of the caller's.
void readByHandle(benchmark::State& state) {
    constexpr int kRecords = 10000;
    // One document of about 2 MB; the number of records follows from their lengths.
    std::string text = "<records>";
    while (text.size() < kRecords * 200) addRecord(text, false);
    text += "</records>";
    ClsXml xml;
    xml.loadXml(StringBuffer(text.c_str()), true);
    pugi::xml_document* document = Pugixml::parse(text);
    // Made once, so that building the tag strings is not part of the time.
    const XString tags[] = {XString("name"), XString("balance"), XString("note")};
    auto ours = [&] {
        XString value;
        size_t size = 0;
        // FirstChild2 and NextSibling2 move xml itself instead of returning a new handle.
        if (!xml.FirstChild2()) return false;
        do {
            for (const XString& tag : tags) {
                value.clear();
                xml.GetChildContent(tag, value);
                size += value.getSizeUtf8();
            }
        } while (xml.NextSibling2());
        // Back to the root, or the next run would start at the last record and find the wrong
        // children.
        xml.GetRoot2();
        return size > 0;
    };
    auto theirs = [&] {
        std::string value;
        size_t size = 0;
        for (pugi::xml_node record : document->document_element().children()) {
            for (const char* tag : {"name", "balance", "note"}) {
                value = record.child_value(tag);
                size += value.size();
            }
        }
        return size > 0;
    };
    beside(state, ours, theirs);
    Pugixml::free(document);
}
BENCHMARK(readByHandle)->UseManualTime()->Unit(benchmark::kMicrosecond);
#endif

// ---- Canonical forms; libxml2's time has no parsing in it ----

enum Shape { kFlat, kDeep };

std::string makeShape(int shape) {
    std::string text;
    // The flat text uses next(), so the seed is reset to give the same numbers each time.
    s_seed = 1;
    if (shape == kFlat) {
        text = "<r xmlns:a='urn:a' xmlns:b='urn:b'>";
        while (text.size() < 50000000) {
            std::string n = std::to_string(next());
            text +=
                "<a:item b:id='" + n + "' kind='x'><name>Some text &amp; more</name><b:n>" + n + "</b:n></a:item>\n";
        }
        return text + "</r>";
    }
    constexpr int kDepth = 100000;
    // Each element is nested in the one before and declares its prefix again, with ten prefixes in
    // turn: for i = 12 it is <p2:a xmlns:p2='u'>. A canonicalizer has to know what is in scope at
    // a depth of 100,000.
    for (int i = 0; i < kDepth; ++i)
        text += "<p" + std::to_string(i % 10) + ":a xmlns:p" + std::to_string(i % 10) + "='u'>";
    // Closes from the inside out, hence the count downwards.
    for (int i = kDepth - 1; i >= 0; --i) text += "</p" + std::to_string(i % 10) + ":a>";
    return text;
}

// Takes the text, so parsing is part of its time.
bool canonicalize(const StringBuffer& xml, int method) {
    XmlCanon canon;
    canon.m_method = method;
    StringBuffer out;
    LogNull log;
    return canon.xmlCanonicalize(xml, nullptr, 0, out, log);
}

bool canonicalizeByLibxml2(xmlDocPtr doc, int method) {
    xmlChar* out = nullptr;
    int mode = method == XmlCanon::kInclusive ? XML_C14N_1_0 : XML_C14N_EXCLUSIVE_1_0;
    // Null for the nodes means the whole document. The result is the length, or negative on
    // failure, so the test below covers both.
    int size = xmlC14NDocDumpMemory(doc, nullptr, mode, nullptr, 0, &out);
    xmlFree(out);
    return size > 0;
}

void canonical(benchmark::State& state) {
    std::string text = makeShape(kFlat);
    StringBuffer xml(text.c_str());
    auto method = static_cast<int>(state.range(0));
    xmlDocPtr doc = Libxml2::parse(text);
    beside(
        state, [&] { return canonicalize(xml, method); }, [&] { return canonicalizeByLibxml2(doc, method); });
    xmlFreeDoc(doc);
}
BENCHMARK(canonical)
    ->Arg(XmlCanon::kInclusive)
    ->Arg(XmlCanon::kExclusive)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// The peer refuses such a document.
void canonicalDeep(benchmark::State& state) {
    StringBuffer xml(makeShape(kDeep).c_str());
    for (auto _ : state) {
        if (!canonicalize(xml, static_cast<int>(state.range(0)))) state.SkipWithError("failed");
    }
    // Lets the library report bytes per second; the product is taken in 64 bits.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * xml.getSize());
}
BENCHMARK(canonicalDeep)->Arg(XmlCanon::kInclusive)->Arg(XmlCanon::kExclusive)->Unit(benchmark::kMillisecond);

// ---- Work on many siblings: the time for each must stay the same ----

void siblings(benchmark::State& state) {
    auto count = static_cast<int>(state.range(0));
    std::string text = "<r>";
    // 7919 is prime and shares no factor with the counts below, so each number from 0 to count - 1
    // comes up once, in mixed order: for 1000 it begins 0, 919, 838. The product passes the range
    // of int for a million, hence int64_t.
    for (int i = 0; i < count; ++i) text += "<x>" + std::to_string(int64_t{i} * 7919 % count) + "</x>";
    double index = 0, search = 0, sort = 0, remove = 0;
    auto seconds = [](auto work) {
        auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    for (auto _ : state) {
        TreeNode* root = Ours::parse(text);
        index += seconds([=] {
            // If each lookup walked from the first child, the time for one would grow with the
            // count.
            for (int i = 0; i < count; ++i) benchmark::DoNotOptimize(root->getNthChildWithTag(i, "x"));
        });
        search += seconds([=] {
            // Null starts the search at the beginning; after that it goes on from the last hit
            // until null comes back.
            for (TreeNode* x = nullptr; (x = root->searchForTag(x, "x"));) benchmark::DoNotOptimize(x);
        });
        sort += seconds([=] { root->sortByContent(true, false); });
        // Comes last, as it leaves nothing for the other three to work on.
        remove += seconds([=] { root->removeAllChildren(); });
        Ours::free(root);
    }
    // Turns the summed seconds into nanoseconds for one sibling in one iteration: 0.02 s over 2
    // iterations of 100,000 siblings is 100 ns.
    double per = 1e9 / count / static_cast<double>(state.iterations());
    state.counters["index_ns"] = index * per;
    state.counters["search_ns"] = search * per;
    state.counters["sort_ns"] = sort * per;
    state.counters["remove_ns"] = remove * per;
}
BENCHMARK(siblings)->Arg(1000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

// ---- Through handles, as programs do it: the time for each must stay the same, whatever the number ----

void walk(ClsXml& xml, int) {
    XString tag;
    xml.FirstChild2();
    do xml.get_Tag(tag);
    while (xml.NextSibling2());
    // The handle itself has moved along the children, and the next function expects it at the
    // root.
    xml.GetParent2();
}

void newHandles(ClsXml& xml, int) {
    for (ClsXml* child = xml.FirstChild(); child;) {
        // The next handle is taken before this one is released, as it is found through it. The
        // caller owns each handle and has to release it.
        ClsXml* next = child->NextSibling();
        child->deleteSelf();
        child = next;
    }
}

void fieldsByPath(ClsXml& xml, int count) {
    // One path object serves all lookups, so the loop builds no strings.
    XString path("record[i]|name"), name;
    for (int i = 0; i < count; ++i) {
        xml.put_I(i);
        xml.GetChildContent(path, name);
    }
}

void searches(ClsXml& xml, int) {
    XString tag("name");
    for (ClsXml* found = xml.SearchForTag(nullptr, tag); found;) {
        // found is where the next search starts, so it is released after that.
        ClsXml* next = xml.SearchForTag(found, tag);
        found->deleteSelf();
        found = next;
    }
}

void traversal(ClsXml& xml, int) {
    // The place in the traversal is kept here between calls, so the same object must be passed
    // each time.
    ClsStringBuilder walk;
    while (xml.NextInTraversal2(walk)) {
    }
}

// Runs the five functions one after the other on the same handle, so their order in the table
// matters: each but the last must leave the handle where it found it. A new document is loaded for
// each iteration, outside the measured parts.
void handles(benchmark::State& state) {
    static const struct {
        const char* name;
        void (*work)(ClsXml&, int);
    } works[] = {{"walk_ns", walk},
                 {"newHandles_ns", newHandles},
                 {"fieldsByPath_ns", fieldsByPath},
                 {"searches_ns", searches},
                 {"traversal_ns", traversal}};
    auto count = static_cast<int>(state.range(0));
    StringBuffer text("<records>");
    for (int i = 0; i < count; ++i) text.append("<record><id>17</id><name>alpha river</name></record>");
    text.append("</records>");
    for (auto _ : state) {
        ClsXml xml;
        xml.loadXml(text, true);
        for (const auto& [name, work] : works) {
            auto start = std::chrono::steady_clock::now();
            work(xml, count);
            std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
            // Adds up nanoseconds for one record over all iterations; the flag set at the end
            // makes the library divide by their number.
            state.counters[name] += seconds.count() * 1e9 / count;
        }
    }
    for (const auto& item : works) state.counters[item.name].flags = benchmark::Counter::kAvgIterations;
}
BENCHMARK(handles)->Arg(1000)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

}  // namespace
