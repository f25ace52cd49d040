#include <cxxabi.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <set>
#include <sstream>
#include <string>

namespace {

std::set<std::string> exportedSymbols() {
    std::set<std::string> names;
    FILE* nm = popen("nm -D --defined-only -P '" LIBRARY "'", "r");
    for (char line[4096]; nm && fgets(line, sizeof line, nm);) names.insert(std::string(line, strcspn(line, " ")));
    if (nm) pclose(nm);
    return names;
}

// Whether a C++ symbol is a member, the type or the table of an exported class.
bool isOfExportedClass(const std::string& symbol) {
    char* name = abi::__cxa_demangle(symbol.c_str(), nullptr, nullptr, nullptr);
    const char* table = name ? strstr(name, " for ") : nullptr;
    const bool isOne = name && strncmp(table ? table + 5 : name, "Zv", 2) == 0;
    free(name);
    return isOne;
}

// The library exports the listed C functions, the classes, and nothing else.
TEST(Exports, AreTheListedOnes) {
    const std::set<std::string> symbols = exportedSymbols();
    std::set<std::string> functions;
    for (const std::string& symbol : symbols) {
        if (symbol.compare(0, 2, "_Z") != 0) {
            functions.insert(symbol);
        } else {
            EXPECT_TRUE(isOfExportedClass(symbol)) << symbol;
        }
    }
    ASSERT_FALSE(functions.empty()) << "no library?";

    std::ifstream list(API_TEST_DIR "/c-functions.txt");
    for (std::string line; std::getline(list, line);) {
        std::string function, build;
        std::istringstream(line) >> function >> build;
        EXPECT_TRUE(build == "windows" || functions.erase(function)) << function;
    }
    for (const std::string& function : functions) ADD_FAILURE() << function << " isn't in the list";

    // Whatever the headers offer is there: in the linker's list, those of one symbol have no "*".
    std::ifstream offered(API_DIR "/exports.map");
    for (std::string line; std::getline(offered, line);) {
        const size_t end = line.find(';');
        if (line.compare(0, 4, "    ") != 0 || line.find('*') != std::string::npos) continue;
        EXPECT_TRUE(symbols.count(line.substr(4, end - 4))) << line;
    }
}

}  // namespace
