/*
 * Checks that base64 and quoted-printable text comes out the same whether ContentCoding writes it
 * to a string or to an output stream, for sizes around one line and for long data.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/StringBuffer.h"

// The sinks get the text that the strings get, but for the empty line after a full last line of base64.
TEST(CodingStreams, WriteWhatTheStringsHold) {
    LogNull log;
    _zvIoParams io;
    const ContentCoding coding;
    for (size_t n : {0u, 56u, 57u, 58u, 30000u, 57u * 100}) {
        const std::string data(n, '\xE9');
        StringBuffer base64, qp;
        coding.encodeBase64(data.data(), n, base64);
        coding.encodeQuotedPrintable(data.data(), n, qp);
        // 57 bytes fill a line of 76 digits exactly, and there the stream output has one more line
        // break. Empty data gets none, hence the test for n.
        if (n && n % 57 == 0) base64.append("\r\n");

        DataBuffer base64Out, qpOut;
        OutputDataBuffer base64Sink(&base64Out), qpSink(&qpOut);
        EXPECT_TRUE(coding.encodeBase64ToOutput(data.data(), n, base64Sink, io, log));
        EXPECT_TRUE(coding.encodeQpToOutput(data.data(), n, qpSink, io, log));
        EXPECT_TRUE(base64Out.equals2(base64.getString(), base64.getSize())) << n;
        EXPECT_TRUE(qpOut.equals2(qp.getString(), qp.getSize())) << n;
    }
}
