#include <gtest/gtest.h>

#include <string>

#include "core/platform/CpuFeatures.h"
#include "core/strings/chars/AsciiText.h"

namespace {

// Texts of all lengths that the loops treat apart, plain or with one character that isn't. What stands behind them is
// no part of them, and nothing is written there.
TEST(AsciiText, PlainTextIsToldFromOther) {
    const std::string digits = "0123456789abcdef";
    for (const bool portable : {false, true}) {
        CpuFeatures::forcePortable(portable);
        for (const size_t n : {1, 7, 8, 15, 16, 17, 40, 1023, 1024, 1087, 1088, 1100, 3000}) {
            std::string text;
            while (text.size() < n) text += digits;
            text.resize(n);
            const std::u16string units(text.begin(), text.end());
            for (const size_t shift : {0, 1, 5, 31, 62}) {
                const std::u16string shifted = std::u16string(shift, u'x') + units + u'\0' + u"more of it";
                ASSERT_EQ(units16Length(shifted.data() + shift), n);
            }
            for (const size_t bad : {n, size_t{0}, n / 2, n - 1}) {
                std::string bytes = text, narrowed(n + 1, '#');
                std::u16string other = units, widened(n + 1, u'#');
                if (bad < n) {
                    bytes[bad] = '\x80';
                    other[bad] = u'\u4E80';
                }
                ASSERT_EQ(units16ToAscii(other.data(), n, narrowed.data()), bad == n) << n;
                ASSERT_EQ(asciiOnly(bytes.data(), n), bad == n) << n;
                ASSERT_EQ(asciiToUnits16(bytes.data(), n, widened.data()), bad == n) << n;
                ASSERT_TRUE(narrowed[n] == '#' && widened[n] == u'#') << n;
                ASSERT_TRUE(bad < n || (narrowed == text + '#' && widened == units + u'#')) << n;

                // The short way may leave a text to the others, but not take one for another.
                for (const unsigned int room : {kShortUnits, 5 * kShortUnits}) {
                    std::string few(room + 1, '#');
                    const int length = shortUnits16ToAscii(other.data(), &few[0], room);
                    ASSERT_EQ(few[room], '#');
                    ASSERT_TRUE(length < 0 || (bad == n && few.substr(0, static_cast<size_t>(length)) == text)) << n;
                }
            }
        }
    }
    CpuFeatures::forcePortable(false);
}

}  // namespace
