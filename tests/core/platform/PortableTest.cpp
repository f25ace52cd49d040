#include <gtest/gtest.h>

#include <random>
#include <string>

#include "core/platform/Portable.h"
#include "core/platform/SharedLibrary.h"
#include "core/strings/StringBuffer.h"

static size_t placeOf(const std::string& wanted, const std::string& text) {
    const void* found = findBytes(text.data(), text.size(), wanted.data(), wanted.size());
    return found ? static_cast<const char*>(found) - text.data() : std::string::npos;
}

// Texts of few letters that repeat themselves are where a search that skips goes wrong.
TEST(Portable, FindsBytesWhereAPlainSearchDoes) {
    std::mt19937 random(1);
    auto repetitive = [&](const std::string& unit, size_t size) {
        std::string text;
        while (text.size() < size) text += random() % 5 ? unit : std::string(1, "ab\xff"[random() % 3]);
        return text.substr(0, size);
    };
    for (int round = 0; round < 20000; ++round) {
        std::string unit(1 + random() % 5, 'a');
        for (char& c : unit) c = "ab\xff"[random() % 3];
        const std::string text = repetitive(unit, random() % 120), wanted = repetitive(unit, random() % 24);
        ASSERT_EQ(placeOf(wanted, text), text.find(wanted)) << wanted << " in " << text;
    }
}

// A search that starts over at every byte would take hours here.
TEST(Portable, FindsBytesInLinearTime) {
    const std::string wanted = std::string(1 << 21, 'a') + 'b';
    EXPECT_EQ(placeOf(wanted, std::string(1 << 22, 'a') + wanted), 1u << 22);
}

TEST(SharedLibrary, BindsByNameAndSaysWhyItCannotLoad) {
#ifdef _WIN32
    const char* const name = "msvcrt.dll";
#else
    const char* const name = "libc.so.6";
#endif
    SharedLibrary library;
    StringBuffer reason;
    int (*toNumber)(const char*) = nullptr;
    ASSERT_TRUE(library.loadFromSystem(name, reason)) << reason.getString();
    ASSERT_TRUE(library.bind("atoi", toNumber));
    EXPECT_EQ(toNumber("42"), 42);
    EXPECT_FALSE(library.bind("noSuchFunction", toNumber));

    for (const char* path : {"no/such/library", ""}) {
        EXPECT_FALSE(library.load(path, reason));
        EXPECT_GT(reason.getSize(), 0u);
        EXPECT_EQ(library.find("atoi"), nullptr);
    }
}
