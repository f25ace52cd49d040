#include <gtest/gtest.h>

#include <random>
#include <string>

#include "json/_zvJsonDecimal.h"

namespace {

std::string unpacked(const std::string& text) {
    uint64_t code;
    char out[kDecimalRoom];
    if (!zvPackDecimal(text.data(), static_cast<unsigned int>(text.size()), code)) return "";
    EXPECT_LT(code, uint64_t{1} << kDecimalBits);
    return std::string(out, zvUnpackDecimal(code, out));
}

TEST(JsonDecimal, ComesBackAsItWas) {
    for (const char* text : {"-122.4194155", "0.000001", "-0.00000", "10.00000", "1234567890123456",
                             "-9999999999999999", "0.0000000000000001", "0.12345678901234567", "999.99999999999999",
                             "-100.00000000000000", "9999999999999999", "65.613616999999977"}) {
        EXPECT_EQ(unpacked(text), text);
    }
    for (const char* text : {"012345.5", "1.", "-", "-.5", ".55", "1e5", "1.5e3", "+1.5", "12,5", "1.2.3",
                             "12345678901234567", "1000.0000000000000000", "0.000000000000000001",
                             "1234.5678901234567890", "12345x78", "--1.51234", "1234.567890123456", "00.12345"}) {
        std::string result = unpacked(text);
        EXPECT_TRUE(result.empty() || result == text) << text << " " << result;
    }
    EXPECT_EQ(unpacked("12345678901234567"), "");
    EXPECT_EQ(unpacked("00.12345"), "");
}

TEST(JsonDecimal, RandomTexts) {
    std::mt19937 random(1);
    int packed = 0;
    for (int i = 0; i < 200000; ++i) {
        std::string text(random() % 14 + 8, '0');
        for (char& c : text) c = "0123456789"[random() % 10];
        if (random() % 2) text[random() % text.size()] = '.';
        if (random() % 2) text[0] = '-';
        if (random() % 9 == 0) text[random() % text.size()] = static_cast<char>(random());
        std::string result = unpacked(text);
        packed += !result.empty();
        EXPECT_TRUE(result.empty() || result == text) << text << " " << result;
    }
    EXPECT_GT(packed, 50000);
}

}  // namespace
