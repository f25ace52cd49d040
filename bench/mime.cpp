// MIME from memory to a tree with decoded bodies, beside GMime. Built only where libgmime-3.0-dev is installed.
#include <malloc.h>

#include <random>
#include <string>

#include "Beside.h"
#include "core/log/LogNull.h"
#include "Gmime.h"
#include "Memory.h"
#include "mime/entity/MimeMessage2.h"

namespace {

// The type goes into the last field, and the blank line after it ends the header, so a caller
// appends the body directly. The second line of each Received field starts with a tab, which makes
// it a folded field.
std::string header(const char* type) {
    std::string text;
    for (int hop = 0; hop < 4; ++hop) {
        text +=
            "Received: from relay.example.test (relay.example.test [192.0.2.1])\r\n\tby mx.example.test with ESMTPS id "
            "4F2A81C0; Tue, 3 Mar 2026 10:15:00 +0100\r\n";
    }
    return text +
           "From: Ann Lee <ann@example.test>\r\nTo: bob@example.test\r\nSubject: =?utf-8?Q?Caf=C3=A9?= figures\r\n"
           "Date: Tue, 3 Mar 2026 10:15:00 +0100\r\nMessage-ID: <1@example.test>\r\nMIME-Version: 1.0\r\n"
           "Content-Type: " +
           type + "\r\n\r\n";
}

std::string lines(int count) {
    std::string text;
    while (count-- > 0) text += "This is a line of the text, about as long as people write them in mail.\r\n";
    return text;
}

// 51 MB
std::string attachments() {
    static const char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::minstd_rand random;
    std::string text = header("multipart/mixed; boundary=\"=_next_part\"");
    for (int part = 0; part < 5; ++part) {
        text +=
            "--=_next_part\r\nContent-Type: application/octet-stream\r\nContent-Transfer-Encoding: base64\r\n"
            "Content-Disposition: attachment; filename=\"data.bin\"\r\n\r\n";
        // 131,000 lines of 78 bytes are 10,218,000 bytes a part. The 76 digits of a line are a
        // multiple of four, so no padding is needed, and each line decodes to 57 bytes.
        for (int line = 0; line < 131000; ++line) {
            for (int i = 0; i < 76; ++i) text += kDigits[random() % 64];
            text += "\r\n";
        }
    }
    return text + "--=_next_part--\r\n";
}

// 5 KB
std::string bounce() {
    // Three parts: a text, the delivery status and the returned message. The last has a full
    // header of its own, so the parser has to descend into a nested message.
    return header("multipart/report; report-type=delivery-status; boundary=\"=_next_part\"") +
           "--=_next_part\r\nContent-Type: text/plain; charset=us-ascii\r\n\r\n" + lines(10) +
           "--=_next_part\r\nContent-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; mx.example.test\r\n\r\n"
           "Final-Recipient: rfc822; bob@example.test\r\nAction: failed\r\nStatus: 5.1.1\r\n"
           "--=_next_part\r\nContent-Type: message/rfc822\r\n\r\n" +
           header("text/plain; charset=utf-8") + lines(32) + "--=_next_part--\r\n";
}

enum Form { kBytes, kText, kBytesWithBareLf };

// Removing each carriage return leaves lines that end in a bare line feed. The other two forms
// have the same characters and differ in the flag that ours() passes on.
std::string inForm(std::string text, Form form) {
    if (form == kBytesWithBareLf) text.erase(std::remove(text.begin(), text.end(), '\r'), text.end());
    return text;
}

bool ours(const std::string& text, Form form) {
    LogNull log;
    MimeMessage2 message;
    // The large input has five parts and the bounce three, so fewer than three means that the text
    // wasn't split. The message is destroyed on return, which puts freeing the tree into the
    // measured time.
    return message.loadMimeComplete2(text.data(), static_cast<unsigned int>(text.size()), form == kText, log, false) &&
           message.getNumParts() >= 3;
}

bool theirs(const std::string& text) {
    // The array on the stack points straight at the caller's text, so nothing is copied here. The
    // cast is there because the field isn't const.
    GByteArray bytes{reinterpret_cast<guint8*>(const_cast<char*>(text.data())), static_cast<guint>(text.size())};
    GMimeStream* const stream = g_mime_stream_mem_new_with_byte_array(&bytes);
    // Without this the stream would free the array when it is destroyed, though neither the struct
    // nor the text came from GLib's allocator.
    g_mime_stream_mem_set_owner(GMIME_STREAM_MEM(stream), FALSE);
    return gmimeDecodes(stream);
}

void measure(benchmark::State& state, const std::string& text, Form form) {
    // GMime has to be initialized before its other functions are used; it counts repeated calls,
    // so each benchmark can make one.
    g_mime_init();
    beside(
        state, [&] { return ours(text, form); }, [&] { return theirs(text); });
}

// "peak" is the most memory that parsing takes besides the caller's input, by the input's size.
void large(benchmark::State& state, Form form) {
    const std::string text = inForm(attachments(), form);
    // The input is built before the baseline is read, so it isn't counted. Trimming gives back
    // what building it left free, which the parser could otherwise reuse unnoticed.
    malloc_trim(0);
    const double before = memoryMb("VmRSS:");
    resetPeak();
    ours(text, form);
    // For an input of 51 MB, a peak 102 MB above the baseline gives 2.0.
    state.counters["peak"] = (memoryMb("VmHWM:") - before) * 1e6 / static_cast<double>(text.size());
    measure(state, text, form);
}
BENCHMARK_CAPTURE(large, bytes, kBytes)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(large, text, kText)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(large, bareLf, kBytesWithBareLf)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);

void small(benchmark::State& state, Form form) { measure(state, inForm(bounce(), form), form); }
BENCHMARK_CAPTURE(small, bytes, kBytes)->Iterations(5000)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(small, text, kText)->Iterations(5000)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(small, bareLf, kBytesWithBareLf)->Iterations(5000)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
