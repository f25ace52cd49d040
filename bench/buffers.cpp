// Byte buffers and base64 beside the standard vector and libcrypto.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <cstring>
#include <vector>

#include "core/buffers/DataBufferView.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/StringBuffer.h"

// ---- One GiB in pieces of 16 KiB ----

static constexpr size_t kTotal = size_t{1} << 30;
// Divides kTotal and kQueued without a rest: 65536 pieces make the GiB, and 16384 empty the queue.
static constexpr size_t kPiece = 16384;

static void AppendToDataBuffer(benchmark::State& state) {
    const std::vector<unsigned char> piece(kPiece, 'x');
    for (auto _ : state) {
        // A new buffer in each round, so the time includes its growth from nothing to 1 GiB and
        // its release.
        DataBuffer buffer;
        for (size_t n = 0; n < kTotal; n += kPiece) buffer.append(piece.data(), kPiece);
        benchmark::DoNotOptimize(buffer.getData2());
    }
    state.SetBytesProcessed(state.iterations() * kTotal);
}
BENCHMARK(AppendToDataBuffer)->Unit(benchmark::kMillisecond);

static void AppendToVector(benchmark::State& state) {
    const std::vector<char> piece(kPiece, 'x');
    for (auto _ : state) {
        std::vector<char> buffer;
        // Appends a range without reserving first, so that the vector also has to grow on its own,
        // as the buffer above does.
        for (size_t n = 0; n < kTotal; n += kPiece) buffer.insert(buffer.end(), piece.begin(), piece.end());
        benchmark::DoNotOptimize(buffer.data());
    }
    state.SetBytesProcessed(state.iterations() * kTotal);
}
BENCHMARK(AppendToVector)->Unit(benchmark::kMillisecond);

// ---- Draining a byte queue of 256 MiB in pieces, beside one copy of the same bytes ----

static constexpr size_t kQueued = size_t{256} << 20;

static void DrainView(benchmark::State& state) {
    const std::vector<unsigned char> bytes(kQueued, 'x');
    std::vector<unsigned char> piece(kPiece);
    for (auto _ : state) {
        state.PauseTiming();
        // Making and filling the view happens while the clock stands. The view ends with the
        // round, after the clock has resumed, so its release is counted.
        DataBufferView view;
        view.append(bytes.data(), kQueued);
        state.ResumeTiming();
        while (view.takeNBytesP(kPiece, piece.data())) benchmark::DoNotOptimize(piece.data());
    }
    state.SetBytesProcessed(state.iterations() * kQueued);
}
BENCHMARK(DrainView)->Unit(benchmark::kMillisecond);

static void CopyOnce(benchmark::State& state) {
    const std::vector<unsigned char> bytes(kQueued, 'x');
    // The vector's constructor writes zeros, so the pages of the target are already in memory when
    // the timing starts.
    std::vector<unsigned char> copy(kQueued);
    for (auto _ : state) {
        memcpy(copy.data(), bytes.data(), kQueued);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(state.iterations() * kQueued);
}
BENCHMARK(CopyOnce)->Unit(benchmark::kMillisecond);

// ---- Base64 of a short and a long input ----

static std::vector<unsigned char> sample(size_t n) {
    std::vector<unsigned char> bytes(n);
    unsigned int x = 1;
    // A linear congruential generator modulo 2^32 with a fixed start, so each run gets the same
    // bytes. The top eight bits are taken because the low ones repeat after short periods. The
    // first state is 1664525 + 1013904223 = 1015568748, which gives the byte 60.
    for (unsigned char& b : bytes) b = static_cast<unsigned char>((x = x * 1664525 + 1013904223) >> 24);
    return bytes;
}

// With lines: 76 characters each, as in mail.
static void encodeBase64(benchmark::State& state, bool lines) {
    const std::vector<unsigned char> bytes = sample(state.range(0));
    const unsigned int n = static_cast<unsigned int>(bytes.size());
    StringBuffer out;
    for (auto _ : state) {
        // One output serves all rounds, and emptying it is part of the measured time.
        out.weakClear();
        if (lines) {
            ContentCoding().encodeBase64(bytes.data(), n, out);
        } else {
            ContentCoding::encodeBase64_noCrLf(bytes.data(), n, out);
        }
        benchmark::DoNotOptimize(out.getString());
    }
    state.SetBytesProcessed(state.iterations() * bytes.size());
}
static void EncodeBase64(benchmark::State& state) { encodeBase64(state, false); }
static void EncodeBase64Lines(benchmark::State& state) { encodeBase64(state, true); }

static void EncodeBase64Libcrypto(benchmark::State& state) {
    const std::vector<unsigned char> bytes = sample(state.range(0));
    // EVP_EncodeBlock writes 4 characters for every 3 bytes begun, and a terminating zero: 48
    // bytes need 65, and twice the input is 96.
    std::vector<unsigned char> out(bytes.size() * 2);
    for (auto _ : state) {
        EVP_EncodeBlock(out.data(), bytes.data(), static_cast<int>(bytes.size()));
        benchmark::DoNotOptimize(out.data());
    }
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

static void decodeBase64(benchmark::State& state, bool lines) {
    const std::vector<unsigned char> bytes = sample(state.range(0));
    const unsigned int n = static_cast<unsigned int>(bytes.size());
    // The text is encoded once, before the timing, and in the same form, with lines or without,
    // that the case is to decode.
    StringBuffer text;
    if (lines) {
        ContentCoding().encodeBase64(bytes.data(), n, text);
    } else {
        ContentCoding::encodeBase64_noCrLf(bytes.data(), n, text);
    }
    DataBuffer out;
    for (auto _ : state) {
        ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), out);
        benchmark::DoNotOptimize(out.getData2());
    }
    // Counts the decoded bytes, not the characters of the text, so that the rate can be compared
    // with that of encoding.
    state.SetBytesProcessed(state.iterations() * bytes.size());
}
static void DecodeBase64(benchmark::State& state) { decodeBase64(state, false); }
static void DecodeBase64Lines(benchmark::State& state) { decodeBase64(state, true); }

static void DecodeBase64Libcrypto(benchmark::State& state) {
    const std::vector<unsigned char> bytes = sample(state.range(0));
    // The output needs room for the padding too, which EVP_DecodeBlock turns into zero bytes:
    // 1048576 bytes become 1398104 characters, and these decode to 1048578 bytes.
    std::vector<unsigned char> text(bytes.size() * 2 + 4), out(bytes.size() * 2);
    // The length leaves out the terminating zero, so it is a multiple of 4, as EVP_DecodeBlock
    // requires.
    const int length = EVP_EncodeBlock(text.data(), bytes.data(), static_cast<int>(bytes.size()));
    for (auto _ : state) {
        EVP_DecodeBlock(out.data(), text.data(), length);
        benchmark::DoNotOptimize(out.data());
    }
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

// 48 bytes become 64 characters, less than one line of 76, so the cases with lines run only on the
// long input.
BENCHMARK(EncodeBase64)->Arg(48)->Arg(1 << 20);
BENCHMARK(EncodeBase64Lines)->Arg(1 << 20);
BENCHMARK(EncodeBase64Libcrypto)->Arg(48)->Arg(1 << 20);
BENCHMARK(DecodeBase64)->Arg(48)->Arg(1 << 20);
BENCHMARK(DecodeBase64Lines)->Arg(1 << 20);
BENCHMARK(DecodeBase64Libcrypto)->Arg(48)->Arg(1 << 20);
