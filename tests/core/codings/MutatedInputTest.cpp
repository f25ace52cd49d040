/*
 * Encodes random bytes in one of several ways, damages the text and gives it to decoders,
 * whichever coding it came from. Mutations supplies the random numbers as well as the damage, so
 * one generator drives the whole run. Most decoder output is held to a limit that grows with the
 * input; the rest of the check is that nothing crashes or reads out of bounds.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "support/Mutations.h"

// Every decoder on damaged text of every coding: the sanitizers see what it touches, and the output stays in
// proportion.
TEST(Codings, SurviveMutatedInput) {
    LogNull log;
    Mutations damaged(25000, "=?\r\n %\\u'z~\xFF");
    damaged.m_fewest = 0;
    while (damaged.next()) {
        std::string data(damaged.below(60), '\0');
        for (char& c : data) c = static_cast<char>(damaged.below(256));
        StringBuffer encoded;
        switch (damaged.below(4)) {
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
                binaryToText(1 + damaged.below(26), data.data(), data.size(), encoded);
        }
        const std::string text = damaged.copyOf(encoded.getString());

        // On the heap and no longer than it must be, so that reading past the end is noticed.
        const std::unique_ptr<char[]> exact(new char[text.size() + 1]);
        // The copy includes the terminating zero, since textToBinary and uu_decode2 get no length
        // and can stop only there. The other calls on this buffer are given n.
        memcpy(exact.get(), text.c_str(), text.size() + 1);
        const unsigned int n = static_cast<unsigned int>(text.size());
        // The fixed 100 leaves room when the text is tiny or empty; a text of 50 bytes may give
        // 1100.
        const size_t limit = 20 * text.size() + 100;
        // A fresh buffer for each encoding, so the limit applies to one decoder at a time.
        for (int encoding = 1; encoding <= 28; encoding++) {
            DataBuffer out;
            textToBinary(encoding, exact.get(), out, log);
            ASSERT_LE(out.getSize(), limit);
        }
        // This buffer passes through three decoders and is measured once, after the last of them.
        DataBuffer out;
        ContentCoding coding;
        // Switches on the longer "=0000E9;" escapes, so that their parsing meets damaged text too.
        coding.m_entityEscapes = true;
        coding.decodeQuotedPrintable(exact.get(), n, out);
        ContentCoding::decodeDkimQuotedPrintable(exact.get(), n, out);
        StringBuffer value(exact.get()), valueOut, charset;
        // Its result goes to a separate buffer that isn't measured; the call is made for the
        // memory it touches.
        ContentCoding::decodeStarEncoded(value, "utf-8", valueOut, charset, log);
        Uu().uu_decode2(exact.get(), damaged.below(2), out);
        ASSERT_LE(out.getSize(), limit);
    }
}
