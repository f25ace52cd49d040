#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <random>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

// Every decoder on damaged text of every coding: the sanitizers see what it touches, and the output stays in
// proportion.
TEST(Codings, SurviveMutatedInput) {
    LogNull log;
    std::mt19937 random(1);
    auto below = [&random](size_t n) { return random() % n; };
    const char* const count = getenv("MUTATIONS");
    const int rounds = count ? atoi(count) : 20000;
    for (int round = 0; round < rounds; round++) {
        std::string data(below(60), '\0');
        for (char& c : data) c = static_cast<char>(random());
        StringBuffer encoded;
        switch (below(4)) {
            case 0:
                ContentCoding::bEncodeData2(data.data(), data.size(), "iso-8859-1", encoded);
                break;
            case 1:
                ContentCoding().qEncodeData2(data.data(), data.size(), "shift_jis", encoded);
                break;
            case 2:
                DataBuffer::encodeDB2("uu", data.data(), data.size(), encoded);
                break;
            default:
                binaryToText(1 + below(26), data.data(), data.size(), encoded);
        }
        std::string text = encoded.getString();
        for (size_t i = below(5); i > 0 && !text.empty(); i--) {
            const size_t at = below(text.size());
            if (below(3)) {
                text[at] = "=?\r\n %\\u'z~\xFF"[below(12)];
            } else {
                text.erase(at, below(10));
            }
        }

        // On the heap and no longer than it must be, so that reading past the end is noticed.
        const std::unique_ptr<char[]> exact(new char[text.size() + 1]);
        memcpy(exact.get(), text.c_str(), text.size() + 1);
        const unsigned int n = static_cast<unsigned int>(text.size());
        const size_t limit = 20 * text.size() + 100;
        for (int encoding = 1; encoding <= 28; encoding++) {
            DataBuffer out;
            textToBinary(encoding, exact.get(), out, log);
            ASSERT_LE(out.getSize(), limit);
        }
        DataBuffer out;
        ContentCoding coding;
        coding.m_entityEscapes = true;
        coding.decodeQuotedPrintable(exact.get(), n, out);
        ContentCoding::decodeDkimQuotedPrintable(exact.get(), n, out);
        StringBuffer value(exact.get()), valueOut, charset;
        ContentCoding::decodeStarEncoded(value, "utf-8", valueOut, charset, log);
        Uu().uu_decode2(exact.get(), below(2), out, log);
        ASSERT_LE(out.getSize(), limit);
    }
}
